#!/usr/bin/env bash
# Builds the library for Linux (build/native) and for Windows (build/windows), then runs the example.
set -euo pipefail
cd "$(dirname "$0")"

packages="g++ cmake ninja-build g++-mingw-w64-x86-64-win32 libgtest-dev libbenchmark-dev clang-format wine64"
missing=$(for package in $packages; do
    dpkg-query -W -f='${Status}' "$package" 2>/dev/null | grep -q 'ok installed' || echo "$package"
done)
if [ -n "$missing" ]; then
    if [ "$(id -u)" != 0 ]; then
        echo "Please install:" $missing >&2
        exit 1
    fi
    apt-get update -qq
    DEBIAN_FRONTEND=noninteractive apt-get install -y -qq $missing
fi

cmake -S . -B build/native -G Ninja -DCMAKE_MESSAGE_LOG_LEVEL=WARNING
cmake -S . -B build/windows -G Ninja -DCMAKE_MESSAGE_LOG_LEVEL=WARNING --no-warn-unused-cli \
    -DCMAKE_TOOLCHAIN_FILE=cmake/windows-toolchain.cmake
# Side by side, so that no core waits for the last files of one.
printf '%s\n' native windows | xargs -P 2 -I {} cmake --build build/{}

(cd build && native/picture)
