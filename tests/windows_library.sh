#!/usr/bin/env bash
# Runs the programs for Windows, which call ZELTO.dll, and expects what the native ones make. It runs in the native
# build's directory and gets that of the one for Windows.
set -euo pipefail
[ -e "$1" ] || exit 77 # nobody built it

# Programs that need only the C runtime do without an installed Windows, which takes 700 MB and 15 s.
export WINEPREFIX=$PWD/wine WINEDEBUG=-all WINEBOOTSTRAPMODE=1
mkdir -p wine made-here made-there
echo disable >wine/.update-timestamp

cd made-here
../picture
../all_calls | sort >calls.txt
cd ../made-there
/usr/lib/wine/wine64 "$1/picture.exe"
/usr/lib/wine/wine64 "$1/all_calls.exe" | tr -d '\r' | sort >calls.txt
cd ..
diff -r made-here made-there

# It may need only the C runtime that is part of Windows.
libraries=$(x86_64-w64-mingw32-objdump -p "$1/ZELTO.dll" | sed -n "s/.*DLL Name: //p" | sort -u)
[ "$libraries" = msvcrt.dll ]
