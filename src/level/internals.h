// Functions that no export reaches: other types, layouts and rules of what exports do. Only tests call them,
// and the linker leaves them out of libraries and programs. Each family has a table of them in its kernels.h,
// and an accessor that gives the running level's. A further function costs a member there and an initialiser
// in the family's source. All check their arguments as exports do, unless their table says otherwise.
#pragma once

#include "zelto.h"

#ifdef LEVEL
#include "level/level.h"
#endif

// Declares a family's accessor.
#define ACCESSOR(Table, name)                                                                                \
    extern "C" const zelto::Table* name();                                                                   \
    AT_LEVEL(name)

// Declares, in sources for a level, the level's own of a function that internals.inc names. It is written
// under that name.
#if !defined LEVEL
#define AT_LEVEL(name)
#elif defined ONLY_EXPORTS
// The compiler sees that nobody calls these.
#define AT_LEVEL(name)                                                                                       \
    namespace zelto::LEVEL {                                                                                 \
    [[maybe_unused]] static decltype(::name) name;                                                           \
    }
#else
#define AT_LEVEL(name)                                                                                       \
    namespace zelto::LEVEL {                                                                                 \
    decltype(::name) name asm(LEVEL_SYMBOL(LEVEL, name));                                                    \
    }
#endif

namespace zelto {

template <class S, class D, class... Parameters>
using ImageFunction = StatusCode (*)(const S* pSrc, int32_t srcStep, D* pDst, int32_t dstStep,
                                     RegionSize roiSize, Parameters... parameters);

// One function for each layout.
template <class Function>
struct EveryLayout {
    Function c1, c3, c4, ac4;
};
template <class T, class... Parameters>
using Layouts = EveryLayout<ImageFunction<T, T, Parameters...>>;

template <class T, class... Parameters>
using VectorFunction = StatusCode (*)(const T* pSrc, T* pDst, int32_t len, Parameters... parameters);

template <class T>
struct Complex {
    T re, im;
};

} // namespace zelto
