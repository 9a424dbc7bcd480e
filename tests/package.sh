#!/usr/bin/env bash
# Installs the library from the build directory that this runs in, and builds the example on that.
set -euo pipefail
rm -rf package
cmake --install . --prefix package/installed
cmake -S "$1" -B package/build -G Ninja -DCMAKE_PREFIX_PATH="$PWD/package/installed"
cmake --build package/build
cd package
build/picture
