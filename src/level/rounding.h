// The processor's rounding mode, which belongs to the caller's thread.
#pragma once

#include "level/level.h"

#include <immintrin.h>

namespace zelto::LEVEL {

// Bits of the SSE control register.
constexpr uint32_t roundingBits = 0x6000, invalidOperation = 1;

// Sets the rounding bits, all others untouched, and returns what was in the register.
[[gnu::always_inline]] inline uint32_t setMxcsrRounding(uint32_t mode) {
    const uint32_t mxcsr = _mm_getcsr();
    if ((mxcsr & roundingBits) != mode) { // loading the register is slow
        _mm_setcsr((mxcsr & ~roundingBits) | mode);
    }
    return mxcsr;
}

// Runs work while the processor rounds toward zero or to nearest, or, for any other mode, as the caller has
// it. Neither the mode nor an invalid operation that work meets is left behind.
//
// The compiler moves floating-point operations across a change of the mode, so work runs as a function of its
// own; it must leave its results in memory.
template <class Work>
[[gnu::always_inline]] inline void withRounding(RoundingMode mode, Work work) {
    struct Apart {
        [[gnu::noipa]] static void run(Work& work) { work(); }
    };
    const uint32_t callers = mode == roundTowardZero    ? setMxcsrRounding(roundingBits)
                             : mode == roundNearestEven ? setMxcsrRounding(0)
                                                        : _mm_getcsr();
    Apart::run(work);
    constexpr uint32_t changed = roundingBits | invalidOperation;
    const uint32_t mxcsr = _mm_getcsr();
    if ((mxcsr ^ callers) & changed) {
        _mm_setcsr((mxcsr & ~changed) | (callers & changed));
    }
}

} // namespace zelto::LEVEL
