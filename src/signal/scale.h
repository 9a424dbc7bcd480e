// Scaling by powers of two: to the nearest integer, a tie to the even one, and saturated.
#pragma once

#include "simd/vector.h"

#include <limits>

namespace zelto::LEVEL {

[[gnu::always_inline]] inline double powerOfTwo(int exponent) {
    const int64_t bits = int64_t(1023 + exponent) << 52;
    return load<double>(&bits);
}

// value * 2^n, n from 0 to the lanes' width
template <class V>
[[gnu::always_inline]] inline V scaleUp(V value, int n) {
    using Lane = LaneOf<V>;
    const V scaled = shiftLeft(value, n);
    V limit = broadcast<V>(std::numeric_limits<Lane>::max());
    if constexpr (std::is_signed_v<Lane>) {
        limit ^= value >> (8 * sizeof(Lane) - 1);
    }
    return shiftRight(scaled, n) == value ? scaled : limit;
}

// (value + 2^(n-1)) >> n without overflow
template <class V>
[[gnu::always_inline]] inline V shiftRounded(V value, int n) {
    return shiftRight(average(value, broadcast<V>((1 << (n - 1)) - 1)), n - 1);
}

[[gnu::always_inline]] inline i16x8 shiftRounded(i16x8 value, int n) {
#ifdef __SSSE3__
    return i16x8(_mm_mulhrs_epi16(__m128i(value), __m128i(broadcast<i16x8>(0x8000 >> n))));
#else
    return i16x8(shiftRounded(u16x8(value) ^ 0x8000, n) - broadcast<u16x8>(0x8000 >> n));
#endif
}

// Bit n of each lane as bit 0. The other bits are anything, which spares bytes a step.
template <class V>
[[gnu::always_inline]] inline V bitAt(V value, int n) {
    if constexpr (std::is_same_v<V, u8x16>) {
        return V(shiftRight(u16x8(value), n < 8 ? n : 16));
    } else {
        return shiftRight(value, n);
    }
}

// -1 where value ends in the n + 1 bits of tie
template <class V>
[[gnu::always_inline]] inline V endsIn(V value, int64_t tie, int n) {
    return V((value & broadcast<V>((int64_t(2) << n) - 1)) == broadcast<V>(tie));
}

// value / 2^n. Results with one bit more than a lane come halved: where bit 0 of odd is set, the half that
// value lacks makes it half a unit too large (unsigned lanes) or too small (signed ones).
template <class V>
[[gnu::always_inline]] inline V scaleDown(V value, V odd, int n) {
    constexpr bool isSigned = std::is_signed_v<LaneOf<V>>;
    const V one = broadcast<V>(1), toEven = value & odd & one;
    if constexpr (std::is_same_v<V, i32x4>) { // which has no average and no cheap saturation
        if (n == 0) {
            const V up = i32x4(u32x4(value) + u32x4(toEven));
            return up ^ (up < value); // the largest value stays
        }
        const V quotient = shiftRight(value, n), remainder = value & broadcast<V>((1u << n) - 1);
        return quotient - (remainder > broadcast<V>(1u << (n - 1)) - ((quotient | odd) & one));
    } else {
        if (n == 0) {
            return isSigned ? addSaturate(value, toEven) : value - toEven;
        }
        // What is a tie, or looks like one, goes up. Where it mustn't, it is made a little less.
        const V up = isSigned ? bitAt(value, n) | odd : bitAt(value, n) & ~odd;
        return shiftRounded(subSaturate(value, ~up & one), n);
    }
}

// The same for unsigned lanes that lack nothing, n from 1 on.
template <class V>
[[gnu::always_inline]] inline V scaleDown(V value, int n) {
    return shiftRounded(value + endsIn(value, int64_t(1) << (n - 1), n), n); // a tie to go down becomes less
}

// (2 * half + odd) / 2^n, n from 1 on, where half has come as above. sum is the same number without its
// highest bit: mostly that is enough to see the ties, and faster.
template <class V>
[[gnu::always_inline]] inline V scaleDownSum(V half, V odd, Unsigned<V> sum, int n) {
    constexpr int width = 8 * sizeof(LaneOf<V>);
    if constexpr (width == 32) {
        return scaleDown(half, odd, n - 1);
    } else if (n <= 2 || n >= width) {
        return scaleDown(half, odd, n - 1);
    } else if constexpr (std::is_signed_v<LaneOf<V>>) { // half is rounded down: ties go up but for these
        return shiftRounded(half + V(endsIn(sum, 1 << (n - 1), n)), n - 1);
    } else { // half is rounded up: ties go down but for these
        const V bias = broadcast<V>((1 << (n - 2)) - 2) - endsIn(sum, 3 << (n - 1), n);
        return shiftRight(average(half, bias), n - 2);
    }
}

} // namespace zelto::LEVEL
