// What a source that belongs to a processor level starts from. The build compiles such a source once for each
// level, with LEVEL as the level's tag and LEVEL_INDEX as its number.
//
// All code for a level, inline functions and templates of headers too, stands in the level's own namespace:
// the linker keeps one copy of equal names for everybody, and a copy made for AVX crashes an older processor.
#pragma once

#include "core/dispatch.h"
#include "zelto.h"

namespace zelto::LEVEL {

constexpr ProcessorLevel targetLevel = ProcessorLevel(LEVEL_INDEX);

// The level's entry points: written as plain functions with the export's own name and signature, which the
// compiler compares with these declarations. Level code that calls one gets that of its own level. (With a
// RegionSize among the arguments the call must say so, LEVEL::name(...), or the compiler finds the export
// too.)
#define LEVEL_SYMBOL_OF(tag, name) #tag "_" #name
#define LEVEL_SYMBOL(tag, name) LEVEL_SYMBOL_OF(tag, name)
#define PLAIN(name)
#define DISPATCHED(name) decltype(::name) name asm(LEVEL_SYMBOL(LEVEL, name));
#include "core/exports.inc"
#undef DISPATCHED
#undef PLAIN

} // namespace zelto::LEVEL
