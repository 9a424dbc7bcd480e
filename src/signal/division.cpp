// Quotients in floats where these tell them from the nearest half, else in doubles.
#include "level/checks.h"
#include "level/rounding.h"
#include "signal/scale.h"
#include "simd/map.h"

#include <algorithm>
#include <limits>

namespace zelto::LEVEL {

// Level mx rounds to nearest, the others as the caller's thread does.
template <class Work>
static void withLevelsRounding(Work work) {
    if constexpr (targetLevel == levelMx) {
        withRounding(roundNearestEven, work);
    } else {
        work();
    }
}

// 2^-scaleFactor, or a factor with the same results where that is out of bounds.
template <class T>
static double scaleOf(int32_t scaleFactor) {
    constexpr int bits = 8 * sizeof(T), last = std::is_same_v<T, int16_t> ? 15 : bits;
    if (scaleFactor > last) {
        return 0; // quotients of at most one half, which are 0 in every rounding mode
    }
    return powerOfTwo(-std::max(scaleFactor, -2 * bits)); // there all but 0 saturates already
}

template <class T, class V>
static V saturated(V q) {
    constexpr T lowest = std::numeric_limits<T>::min(), highest = std::numeric_limits<T>::max();
    q = min(q, broadcast<V>(highest));
    return lowest < 0 ? max(q, broadcast<V>(lowest)) : q;
}

// Level mx rounds 16-bit results twice, at first to a fraction of 8 bits (signed) or 15 (unsigned): what is
// next to a half counts as one.
template <class T, class V>
static V firstRounding(V q) {
    if constexpr (targetLevel == levelMx && std::is_same_v<T, int16_t>) {
        return (q + 32768) - 32768;
    }
    if constexpr (targetLevel == levelMx && std::is_same_v<T, uint16_t>) {
        return V(_mm_cvtepi32_pd(_mm_cvttpd_epi32(__m128d(q * 32768 + 0.5)))) / 32768;
    }
    return q;
}

// op's results for the lanes as numbers of type Real, saturated and rounded.
template <class Real, class Op, class V, class... Others>
[[gnu::always_inline]] inline V calculate(Op op, V v, Others... others) {
    using T = LaneOf<V>;
    auto number = [&](auto... x) { return firstRounding<T>(saturated<T>(op(x...))); };
    auto integer = [&](auto... x) {
        if constexpr (std::is_same_v<Real, float>) {
            return roundToInt(number(toFloat(x)...));
        } else {
            return inDoubles(number, x...);
        }
    };
    using Wide = Vector<int32_t, std::is_same_v<Real, float> ? floatLanes : 4>;
    return inWideLanes<Wide>(integer, v, others...);
}

template <class T>
static StatusCode divideC(const T* pSrc, T val, T* pDst, int32_t len, int32_t scaleFactor) {
    if (StatusCode error = nullError(pSrc, pDst) ?: sizeError(len) ?: errorIf(val == 0, vekStsDivByZeroErr)) {
        return error;
    }
    using V = Vector<T>;
    const double scale = scaleOf<T>(scaleFactor);
    withLevelsRounding([&] {
        if constexpr (targetLevel == levelMx && std::is_same_v<T, uint16_t>) {
            auto quotient = [&](f64x2 x) { return x * scale / double(val); };
            map([&](V x) { return calculate<double>(quotient, x); }, pDst, len, pSrc);
        } else {
            const float ratio = scale / val;
            auto quotient = [&](auto x) { return x * ratio; };
            map([&](V x) { return calculate<float>(quotient, x); }, pDst, len, pSrc);
        }
    });
    return vekStsNoErr;
}

// Tells whether there are zeros among the divisors.
template <class Real, class T>
static bool divideElements(const T* divisors, const T* dividends, T* dst, size_t len, Real scale) {
    using V = Vector<T>;
    const V lowest = broadcast<V>(std::numeric_limits<T>::min()),
            highest = broadcast<V>(std::numeric_limits<T>::max());
    V zeros = {};
    auto quotient = [&](auto x, auto d) { return x * scale / d; };
    auto divide = [&](V d, V x) {
        const V zero = V(d == 0);
        // Nearly always. 32-bit lanes lose more by the branch than it spares.
        if (sizeof(T) < 4 && _mm_movemask_epi8(__m128i(zero)) == 0) {
            return calculate<Real>(quotient, x, d);
        }
        zeros |= zero;
        const V q = calculate<Real>(quotient, x, V(d - zero)); // no division by 0: 1 in its place
        return zero ? (x == 0 ? x : x < 0 ? lowest : highest) : q;
    };
    map(divide, dst, len, divisors, dividends);
    if (len < lanesOf<V>) {
        zeros = loadPart<V>(&zeros, int(len)); // map fills short vectors up with zeros
    }
    const u64x2 halves = u64x2(zeros);
    return halves[0] | halves[1];
}

template <class T>
static bool floatsSuffice(int32_t scaleFactor) {
    if (targetLevel == levelMx && sizeof(T) == 2) {
        return std::is_signed_v<T>; // its way of rounding asks for the one or the other
    }
    // A float tells a quotient from the nearest half while the scaled dividend has no more than 23 bits.
    constexpr int digits = std::numeric_limits<T>::digits;
    return digits <= 23 && scaleFactor >= digits - 23;
}

template <class T>
static StatusCode divide(const T* pSrc1, const T* pSrc2, T* pDst, int32_t len, int32_t scaleFactor) {
    if (StatusCode error = nullError(pSrc1, pSrc2, pDst) ?: sizeError(len)) {
        return error;
    }
    const double scale = scaleOf<T>(scaleFactor);
    bool zeros;
    withLevelsRounding([&] {
        zeros = floatsSuffice<T>(scaleFactor) ? divideElements(pSrc1, pSrc2, pDst, len, float(scale))
                                              : divideElements(pSrc1, pSrc2, pDst, len, scale);
    });
    return zeros ? vekStsDivByZero : vekStsNoErr;
}

// By 1 it rounds to nearest in every mode.
static StatusCode divideC_16u(const uint16_t* pSrc, uint16_t val, uint16_t* pDst, int32_t len,
                              int32_t scaleFactor) {
    return (val == 1 ? veksMulC_16u_Sfs : divideC<uint16_t>)(pSrc, val, pDst, len, scaleFactor);
}

EXPORT(veksDivC_8u_Sfs) = divideC;
EXPORT(veksDivC_16s_Sfs) = divideC;
EXPORT(veksDivC_16u_Sfs) = divideC_16u;
EXPORT(veksDiv_8u_Sfs) = divide;
EXPORT(veksDiv_16u_Sfs) = divide;
EXPORT(veksDiv_16s_Sfs) = divide;
EXPORT(veksDiv_32s_Sfs) = divide;

} // namespace zelto::LEVEL
