// Scaling by powers of two: to the nearest integer, a tie to the even one, and saturated.
//
// The sum of two lanes has a bit more than a lane holds, so it comes halved, and bit 0 of `odd` = a ^ b tells
// whether that lost a half:
//     unsigned lanes, rounded up by their instruction for averages:  a + b = 2 * half - odd
//     signed lanes, rounded down:                                    a + b = 2 * half + odd
//
// To divide v by 2^n, add 2^(n-1) and shift, which takes what lies in the middle up. Only there, where v ends
// in the bits 10..0, is there anything to decide:
//     nothing lost:  a tie. It is right to go up where that gives an even number, which is where bit n of v
//                    is set; elsewhere v - 1 is shifted, which goes down there and changes nothing for
//                    others.
//     a half lost:   no tie. An unsigned v is half a unit too large and has to go down, a signed one up.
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

// (value - odd / 2) / 2^n in unsigned lanes, (value + odd / 2) / 2^n in signed ones; of odd bit 0 counts.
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
        const V up = isSigned ? bitAt(value, n) | odd : bitAt(value, n) & ~odd;
        return shiftRounded(subSaturate(value, ~up & one), n);
    }
}

// value / 2^n in unsigned lanes, n from 1 on.
template <class V>
[[gnu::always_inline]] inline V scaleDown(V value, int n) {
    return shiftRounded(value + endsIn(value, int64_t(1) << (n - 1), n), n); // a tie to go down becomes less
}

// (a + b) / 2^n, n from 1 on. sum is a + b without its highest bit: mostly that is enough to see the ties,
// and faster.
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
