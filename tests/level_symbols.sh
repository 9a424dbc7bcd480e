#!/usr/bin/env bash
# Where two objects hold a weak function of the same name, the linker keeps one for everybody, perhaps the one
# compiled for the newest processor. So a level's objects may hold only weak functions that name the level.
symbols=$(nm -C --defined-only "$@") || exit 1
leaked=$(awk '$2 == "W"' <<<"$symbols" | grep -vE '\b(mx|m7|u8|y8|e9)::')
if [ -n "$leaked" ]; then
    printf 'Functions that could replace those of other levels:\n%s\n' "$leaked"
    exit 1
fi
# What a function keeps in a variable of its own, a host's threads would share.
if nm -C -f sysv --defined-only "$@" | grep -E '\|\.(bss|data)' | grep -vF '.data.rel.ro'; then
    exit 1
fi
