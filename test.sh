#!/usr/bin/env bash
# Builds and runs all tests: optimised, with the sanitizers, and those of the Windows library.
set -euo pipefail
cd "$(dirname "$0")"

./build.sh
git ls-files -co --exclude-standard '*.c' '*.h' '*.cpp' | xargs clang-format --dry-run --Werror

ctest --test-dir build/native --output-on-failure -j "$(nproc)"

cmake -S . -B build/sanitized -G Ninja -DCMAKE_MESSAGE_LOG_LEVEL=WARNING -DZELTO_SANITIZE=ON
cmake --build build/sanitized -j "$(nproc)"
ctest --test-dir build/sanitized --output-on-failure -j "$(nproc)"
