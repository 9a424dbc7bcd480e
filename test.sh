#!/usr/bin/env bash
# Builds and runs all tests: optimised, with the sanitizers, and those of the Windows library.
set -euo pipefail
cd "$(dirname "$0")"

./build.sh
if [[ $(clang-format --version) == *"version 14."* ]]; then # others have other opinions
    find examples include src tests -name '*.[ch]*' | xargs clang-format --dry-run --Werror
fi

ctest --test-dir build/native --output-on-failure -j "$(nproc)"

cmake -S . -B build/sanitized -G Ninja -DCMAKE_MESSAGE_LOG_LEVEL=WARNING -DZELTO_SANITIZE=ON \
    -DCMAKE_C_COMPILER=clang-19 -DCMAKE_CXX_COMPILER=clang++-19
cmake --build build/sanitized -j "$(nproc)" --target zelto_test
ctest --test-dir build/sanitized --output-on-failure -j "$(nproc)"
