// Scaling by powers of two: to the nearest integer, a tie to the even one, and saturated.
#pragma once

#include "simd/vector.h"

namespace zelto::LEVEL {

[[gnu::always_inline]] inline double powerOfTwo(int exponent) {
    const int64_t bits = int64_t(1023 + exponent) << 52;
    return load<double>(&bits);
}

} // namespace zelto::LEVEL
