#!/usr/bin/env bash
# Builds the library for Linux (build/native) and for Windows (build/windows), then runs the example.
set -euo pipefail
cd "$(dirname "$0")"

packages="g++ cmake ninja-build g++-mingw-w64-x86-64-win32 libgtest-dev libbenchmark-dev clang-19 clang-format wine64"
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

# More compilers than cores, or both builds side by side, take up to a quarter longer.
export CMAKE_BUILD_PARALLEL_LEVEL=${CMAKE_BUILD_PARALLEL_LEVEL:-$(nproc)}

cmake -S . -B build/native -G Ninja -DCMAKE_MESSAGE_LOG_LEVEL=WARNING
cmake --build build/native
cmake -S . -B build/windows -G Ninja -DCMAKE_MESSAGE_LOG_LEVEL=WARNING --no-warn-unused-cli \
    -DCMAKE_TOOLCHAIN_FILE=cmake/windows-toolchain.cmake
cmake --build build/windows

(cd build && native/picture)
