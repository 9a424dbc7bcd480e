/*
 * Limits or replaces elements beyond a threshold. The one export clamps floats in place; the rest
 * is reached through the table from vecThresholdKernels. Its real kernels map a lane operation,
 * from here or threshold.h, over the array. Its complex ones go through byMagnitude, one element
 * at a time, and compare squares, so that only a clamp that changes an element needs a root.
 */
#include "signal/threshold.h"
#include "level/checks.h"
#include "signal/kernels.h"
#include "simd/map.h"

#include <cmath>

namespace zelto::LEVEL {

static StatusCode clampInPlace(float* pSrcDst, int32_t len, float level, int32_t relOp) {
    enum { below = 0, above = 4 };
    if (StatusCode error = nullError(pSrcDst) ?: sizeError(len) ?:
                           errorIf(relOp != below && relOp != above, vekStsBadArgErr)) {
        return error;
    }
    // min and max give their second argument where one of the two is a NaN, or both are zeros.
    auto clamp = [&](auto limit) {
        auto limited = [=]<class V>(V x) {
            const V levels = broadcast<V>(level);
            // Hence a NaN element stays at level mx and becomes the level elsewhere. With a level
            // of 0, an element of -0 likewise keeps its sign only at level mx.
            return targetLevel == levelMx ? limit(levels, x) : limit(x, levels);
        };
        map<widestVector>(limited, pSrcDst, len, pSrcDst);
    };
    if (relOp == below) {
        clamp([](auto a, auto b) { return max(a, b); });
    } else {
        clamp([](auto a, auto b) { return min(a, b); });
    }
    return vekStsNoErr;
}

EXPORT(veksThreshold_32f_I) = clampInPlace;

// ---- Functions that no export reaches ----

// Makes op(x, numbers...) of each element x.
template <auto op, class T, class... Numbers>
static StatusCode threshold(const T* pSrc, T* pDst, int32_t len, Numbers... numbers) {
    if (StatusCode error = nullError(pSrc, pDst) ?: sizeError(len)) {
        return error;
    }
    map([=](Vector<T> x) { return op(x, broadcast<Vector<T>>(numbers)...); }, pDst, len, pSrc);
    return vekStsNoErr;
}

template <class V>
[[gnu::always_inline]] static inline V negative(V x) {
    if constexpr (std::is_integral_v<LaneOf<V>>) {
        // Unsigned, because the smallest integer has no positive counterpart: -32768 wraps to
        // itself instead of overflowing.
        return V(Unsigned<V>{} - Unsigned<V>(x));
    } else {
        return V{} - x;
    }
}

// Callers give the lower pair first, replaceOutside wants the upper one first. Where the ranges
// overlap, `below` wins.
constexpr auto replaceBelowAndAbove = [](auto x, auto least, auto below, auto greatest, auto above) {
    return replaceOutside(x, greatest, above, least, below);
};
// Magnitudes become at most or at least the level, signs stay.
constexpr auto clampAbsGreater = [](auto x, auto level) { return max(min(x, level), negative(level)); };
// With level 5, an integer -3 becomes -5, and 0 counts as positive and becomes 5. Floating-point
// lanes set the sign bit aside and put it back, so -0.0 becomes -5.
constexpr auto clampAbsLess = []<class V>(V x, V level) {
    if constexpr (std::is_integral_v<LaneOf<V>>) {
        return x < 0 ? min(x, negative(level)) : max(x, level);
    } else {
        using Bits = Vector<std::conditional_t<sizeof(LaneOf<V>) == 4, int32_t, int64_t>>;
        const Bits sign = Bits(broadcast<V>(-0.0));
        return V(Bits(max(V(Bits(x) & ~sign), level)) | (Bits(x) & sign));
    }
};

template <class T>
constexpr VecThresholdsOf<T> vecThresholdsOf = {
    .lt = threshold<clampBeyond<less>, T, T>,
    .gt = threshold<clampBeyond<greater>, T, T>,
    .absLT = threshold<clampAbsLess, T, T>,
    .absGT = threshold<clampAbsGreater, T, T>,
    .ltVal = threshold<replaceBeyond<less>, T, T, T>,
    .gtVal = threshold<replaceBeyond<greater>, T, T, T>,
    .ltValGTVal = threshold<replaceBelowAndAbove, T, T, T, T, T>,
};

// Complex elements go by their magnitude, whose square is exact for integers. op(z, its square, the level's).
template <class T, class Op>
static StatusCode byMagnitude(const T* pSrc, T* pDst, int32_t len, T level, Op op) {
    if (StatusCode error = nullError(pSrc, pDst) ?: sizeError(len)) {
        return error;
    }
    using Square = std::conditional_t<std::is_integral_v<T>, int64_t, T>;
    for (int64_t i = 0; i < len; ++i) {
        const Complex<T> z = load<Complex<T>>(pSrc + 2 * i);
        // The sum for 16-bit parts can reach 2^31, hence the 64-bit Square. z is loaded whole
        // before the store, so pDst may equal pSrc.
        store(pDst + 2 * i, op(z, Square(z.re) * z.re + Square(z.im) * z.im, Square(level) * level));
    }
    return vekStsNoErr;
}

template <ThresholdCmpCode code, class T>
static StatusCode replaceMagnitude(const T* pSrc, T* pDst, int32_t len, T level, Complex<T> value) {
    return byMagnitude(pSrc, pDst, len, level, [=](Complex<T> z, auto square, auto limit) {
        // Unlike in `beyond`, a NaN here counts as greater and not as less.
        return (code == less ? square < limit : !(square <= limit)) ? value : z;
    });
}

template <ThresholdCmpCode code, class T>
static StatusCode clampMagnitude(const T* pSrc, T* pDst, int32_t len, T level) {
    return byMagnitude(pSrc, pDst, len, level, [=](Complex<T> z, auto square, auto limit) {
        if (code == less ? square >= limit : !(square > limit)) {
            return z;
        }
        // Zero has no direction to scale along and would be a divisor below, so the real part
        // takes the level. Only `less` gets here with it.
        if (square == 0) {
            return Complex<T>{level, z.im};
        }
        const double factor = std::sqrt(double(limit) / double(square));
        auto scaled = [=](T part) {
            if constexpr (std::is_integral_v<T>) {
                // Away from the magnitude that isn't allowed, but for the errors of the root.
                constexpr double rounding = code == less ? 0.9999999999582077 : 1.25e-11;
                // For `less` this rounds up: 1 + 1i at level 10 has the factor 7.07 and becomes 8
                // + 8i. For `greater` it cuts off: 10 + 10i at level 5 gives 3.54 and becomes 3 +
                // 3i. The cap keeps a level of -32768, whose square acts like that of 32768,
                // within 16 bits.
                const int size = int(min(std::abs(part) * factor + rounding, 32767.0));
                return T(part < 0 ? -size : size);
            } else {
                return T(part * factor);
            }
        };
        return Complex<T>{scaled(z.re), scaled(z.im)};
    });
}

template <class T>
constexpr ComplexThresholdsOf<T> complexThresholdsOf = {
    .lt = clampMagnitude<less, T>,
    .gt = clampMagnitude<greater, T>,
    .ltVal = replaceMagnitude<less, T>,
    .gtVal = replaceMagnitude<greater, T>,
};

const VecThresholdKernels* vecThresholdKernels() {
    // These entries go by position, so their order has to follow the fields of
    // VecThresholdKernels.
    static constexpr VecThresholdKernels kernels = {
        vecThresholdsOf<int16_t>,    vecThresholdsOf<int32_t>,     vecThresholdsOf<float>,
        vecThresholdsOf<double>,     complexThresholdsOf<int16_t>, complexThresholdsOf<float>,
        complexThresholdsOf<double>,
    };
    return &kernels;
}

} // namespace zelto::LEVEL
