// The processor's rounding mode, which belongs to the caller's thread.
#pragma once

#include "core/level.h"

#include <immintrin.h>

namespace zelto::LEVEL {

// Values of the rounding bits in the SSE control register.
enum RoundingMode : uint32_t { roundNearestEven = 0, roundTowardZero = 0x6000 };

// Sets the mode, all other bits untouched, and returns the one before.
[[gnu::always_inline]] inline RoundingMode setMxcsrRounding(RoundingMode mode) {
    constexpr uint32_t roundingBits = 0x6000;
    const uint32_t mxcsr = _mm_getcsr();
    if ((mxcsr & roundingBits) != mode) { // loading the register is slow
        _mm_setcsr((mxcsr & ~roundingBits) | mode);
    }
    return RoundingMode(mxcsr & roundingBits);
}

// Runs work under the given mode. The compiler moves floating-point operations across a change of the mode,
// so work runs as a function of its own; it must leave its results in memory.
template <class Work>
[[gnu::always_inline]] inline void withRounding(RoundingMode mode, Work work) {
    struct Apart {
        [[gnu::noipa]] static void run(Work& work) { work(); }
    };
    const RoundingMode callers = setMxcsrRounding(mode);
    Apart::run(work);
    setMxcsrRounding(callers);
}

} // namespace zelto::LEVEL
