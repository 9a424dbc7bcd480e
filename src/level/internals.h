// The level's accessors of functions that no export reaches. They are written like its entry points.
#pragma once

#include "core/internals.h"
#include "level/level.h"

namespace zelto::LEVEL {

#ifdef _WIN32
// There the linker keeps every function, so the compiler has to see that nobody calls these. Each source
// defines only its own.
#pragma GCC diagnostic ignored "-Wunused-function"
#define INTERNAL(name) static decltype(::name) name;
#else
#define INTERNAL(name) decltype(::name) name asm(LEVEL_SYMBOL(LEVEL, name));
#endif
#include "core/internals.inc"
#undef INTERNAL

} // namespace zelto::LEVEL
