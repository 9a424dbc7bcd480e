// The processor's rounding mode, which belongs to the caller's thread.
#pragma once

#include "level/level.h"

#include <immintrin.h>
#include <limits>

namespace zelto::LEVEL {

// Bits of the SSE control register.
constexpr uint32_t roundingBits = 0x6000, exceptionMasks = 0x1F80, invalidOperation = 1;

// Sets the bits of mask as in value, all others untouched, and returns what was in the register.
[[gnu::always_inline]] inline uint32_t setMxcsrMasked(uint32_t value, uint32_t mask) {
    const uint32_t mxcsr = _mm_getcsr();
    if ((mxcsr ^ value) & mask) { // loading the register is slow
        _mm_setcsr((mxcsr & ~mask) | (value & mask));
    }
    return mxcsr;
}

// Runs work while the processor rounds toward zero or to nearest, or, for any other mode, as the caller has
// it. Neither the mode nor an invalid operation that work meets is left behind, and none ends the program:
// some languages let floating-point exceptions do so.
//
// The compiler moves floating-point operations across a change of the mode, so work runs as a function of its
// own; it must leave its results in memory.
template <class Work>
[[gnu::always_inline]] inline void withRounding(RoundingMode mode, Work work) {
    struct Apart {
        [[gnu::noinline, gnu::noipa]] static void run(Work& work) { work(); }
    };
    const uint32_t rounding = mode == roundTowardZero ? roundingBits : 0;
    const bool asCaller = mode != roundTowardZero && mode != roundNearestEven;
    const uint32_t callers =
        setMxcsrMasked(exceptionMasks | rounding, exceptionMasks | (asCaller ? 0 : roundingBits));
    Apart::run(work);
    setMxcsrMasked(callers, roundingBits | exceptionMasks | invalidOperation);
}

// The integer that a number becomes under the processor's rounding mode, within T's range.
template <class T>
[[gnu::always_inline]] inline T toInteger(double x) {
    constexpr double least = std::numeric_limits<T>::min(), greatest = std::numeric_limits<T>::max();
    return T(_mm_cvtsd_si32(_mm_set_sd(x < least ? least : x < greatest ? x : greatest)));
}

} // namespace zelto::LEVEL
