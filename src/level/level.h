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

// The level's entry points: for each export the function that does its work. Its signature is the header's,
// so the compiler finds the element types of a template by itself and refuses what doesn't fit:
//     EXPORT(veksAnd_16u) = combine<bitAnd>;
// Level code that calls an export gets that of its own level.
#define EXPORT(name) constinit const decltype(&::name) name

#define LEVEL_SYMBOL_OF(tag, name) #tag "_" #name
#define LEVEL_SYMBOL(tag, name) LEVEL_SYMBOL_OF(tag, name)
#define PLAIN(name)
#define DISPATCHED(name) extern const decltype(&::name) name asm(LEVEL_SYMBOL(LEVEL, name));
#include "core/exports.inc"
#undef DISPATCHED
#undef PLAIN

} // namespace zelto::LEVEL
