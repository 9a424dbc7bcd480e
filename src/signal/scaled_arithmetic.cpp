// Sums, differences and products, exact until they are scaled by a power of two (scale.h) and saturated.
#include "level/checks.h"
#include "level/rounding.h"
#include "signal/scale.h"
#include "simd/map.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>

namespace zelto::LEVEL {

// ---- Operations: how many bits their exact results have, these saturated, and these scaled down ----

struct Addition {
    template <class T>
    static constexpr int bits = std::numeric_limits<T>::digits + 1;

    template <class V>
    static V saturated(V a, V b) {
        return addSaturate(a, b);
    }

    template <class V>
    static V scaledDown(V a, V b, int scaleFactor) {
        const V odd = a ^ b;
        const Unsigned<V> sum = Unsigned<V>(a) + Unsigned<V>(b);
        if constexpr (std::is_signed_v<LaneOf<V>>) {
            return scaleDownSum((a & b) + (odd >> 1), odd, sum, scaleFactor);
        } else {
            return scaleDownSum(average(a, b), odd, sum, scaleFactor);
        }
    }
};

// b - a
struct Subtraction {
    template <class T>
    static constexpr int bits = std::numeric_limits<T>::digits + 1;

    template <class V>
    static V saturated(V a, V b) {
        return subSaturate(b, a);
    }

    template <class V>
    static V scaledDown(V a, V b, int scaleFactor) {
        if constexpr (std::is_signed_v<LaneOf<V>>) {
            const V odd = a ^ b;
            return scaleDownSum((odd >> 1) - (a & ~b), odd, Unsigned<V>(b) - Unsigned<V>(a), scaleFactor);
        } else {
            return scaleDown(subSaturate(b, a), scaleFactor);
        }
    }
};

struct Multiplication {
    template <class T>
    static constexpr int bits = 2 * std::numeric_limits<T>::digits;

    template <class V>
    static V saturated(V a, V b) {
        if constexpr (std::is_same_v<V, u16x8>) {
            return mulHigh(a, b) == 0 ? a * b : broadcast<V>(0xFFFF);
        } else {
            return ofProducts(a, b, [](auto product) { return product; });
        }
    }

    template <class V>
    static V scaledDown(V a, V b, int scaleFactor) {
        if constexpr (std::is_same_v<V, u16x8>) {
            const V high = mulHigh(a, b), low = a * b;
            if (scaleFactor < 16) { // what high adds is even and decides no tie
                return addSaturate(scaleUp(high, 16 - scaleFactor), scaleDown(low, scaleFactor));
            }
            if (scaleFactor == 16) {
                return high + shiftRight(average(low, 0x7FFE + (high & 1)), 15);
            }
            const V more = V(low != 0); // any fraction does: it is no tie
            return scaleDown(high - more, more, scaleFactor - 16);
        } else {
            if constexpr (std::is_same_v<V, i16x8>) {
                if (1 < scaleFactor && scaleFactor < 16) {
                    // As above, but a product below the range may not get what low adds.
                    const V high = mulHigh(a, b), upper = shiftLeft(high, 16 - scaleFactor),
                            lower = V(scaleDown(u16x8(a) * u16x8(b), scaleFactor));
                    return shiftRight(upper, 16 - scaleFactor) == high ? addSaturate(upper, lower)
                                                                       : high >> 15 ^ INT16_MAX;
                }
            }
            return ofProducts(a, b, [=](auto product) {
                if constexpr (std::is_same_v<V, u8x16>) { // less than 2^15, which is packed faster
                    return i16x8(scaleDown(product, scaleFactor));
                } else {
                    return scaleDown(product, i32x4{}, scaleFactor);
                }
            });
        }
    }

private:
    // op's results for the exact products, saturated
    template <class V, class Op>
    static V ofProducts(V a, V b, Op op) {
        if constexpr (std::is_same_v<V, u8x16>) {
            // 256a * 256b / 2^16: from y8 on the compiler would widen a and b by an instruction that is
            // slower.
            const auto x = interleave(u8x16{}, a), y = interleave(u8x16{}, b);
            return pack<V>(op(mulHigh(u16x8(x.low), u16x8(y.low))),
                           op(mulHigh(u16x8(x.high), u16x8(y.high))));
        } else {
            const auto products = interleave(V(u16x8(a) * u16x8(b)), V(mulHigh(a, b)));
            return pack<V>(op(i32x4(products.low)), op(i32x4(products.high)));
        }
    }
};

// Calls forEach(op) with the op that the scale factor asks for.
template <class Operation, class T, class ForEach>
[[gnu::always_inline]] inline void calculate(int32_t scaleFactor, ForEach forEach) {
    using V = Vector<T>;
    constexpr int width = 8 * sizeof(T);
    if (scaleFactor == 0) {
        forEach([](V a, V b) { return Operation::saturated(a, b); });
    } else if (scaleFactor < 0) {
        const int n = -std::max(scaleFactor, -width); // there all but 0 saturates already
        forEach([=](V a, V b) { return scaleUp(Operation::saturated(a, b), n); });
    } else if (scaleFactor == 1) {
        forEach([](V a, V b) { return Operation::scaledDown(a, b, 1); });
    } else if (scaleFactor == width) {
        forEach([](V a, V b) { return Operation::scaledDown(a, b, width); });
    } else if (2 < scaleFactor && scaleFactor < width) {
        // The same as below, but the compiler knows the range: what operations choose by it leaves the loop.
        forEach([=](V a, V b) { return Operation::scaledDown(a, b, scaleFactor); });
    } else {
        forEach([=](V a, V b) { return Operation::scaledDown(a, b, scaleFactor); });
    }
}

// A constant takes the place of the first vector.
template <class Operation, class T>
static StatusCode withValue(const T* pSrc, T val, T* pDst, int32_t len, int32_t scaleFactor) {
    if (StatusCode error = nullError(pSrc, pDst) ?: sizeError(len)) {
        return error;
    }
    if (scaleFactor > Operation::template bits<T>) {
        memset(pDst, 0, sizeof(T) * len);
        return vekStsNoErr;
    }
    using V = Vector<T>;
    const V values = broadcast<V>(val);
    calculate<Operation, T>(scaleFactor,
                            [&](auto op) { map([=](V x) { return op(values, x); }, pDst, len, pSrc); });
    return vekStsNoErr;
}

template <class Operation, class T>
static StatusCode withVector(const T* pSrc1, const T* pSrc2, T* pDst, int32_t len, int32_t scaleFactor) {
    if (StatusCode error = nullError(pSrc1, pSrc2, pDst) ?: sizeError(len)) {
        return error;
    }
    if (scaleFactor > Operation::template bits<T>) {
        memset(pDst, 0, sizeof(T) * len);
        return vekStsNoErr;
    }
    calculate<Operation, T>(scaleFactor, [&](auto op) { map(op, pDst, len, pSrc1, pSrc2); });
    return vekStsNoErr;
}

EXPORT(veksAddC_8u_Sfs) = withValue<Addition>;
EXPORT(veksAddC_16u_Sfs) = withValue<Addition>;
EXPORT(veksAddC_16s_Sfs) = withValue<Addition>;
EXPORT(veksAddC_32s_Sfs) = withValue<Addition>;
EXPORT(veksSubC_8u_Sfs) = withValue<Subtraction>;
EXPORT(veksSubC_16u_Sfs) = withValue<Subtraction>;
EXPORT(veksSubC_16s_Sfs) = withValue<Subtraction>;
EXPORT(veksSubC_32s_Sfs) = withValue<Subtraction>;
EXPORT(veksMulC_8u_Sfs) = withValue<Multiplication>;
EXPORT(veksMulC_16u_Sfs) = withValue<Multiplication>;
EXPORT(veksMulC_16s_Sfs) = withValue<Multiplication>;
EXPORT(veksAdd_8u_Sfs) = withVector<Addition>;
EXPORT(veksAdd_16u_Sfs) = withVector<Addition>;
EXPORT(veksAdd_16s_Sfs) = withVector<Addition>;
EXPORT(veksAdd_32s_Sfs) = withVector<Addition>;
EXPORT(veksSub_8u_Sfs) = withVector<Subtraction>;
EXPORT(veksSub_16u_Sfs) = withVector<Subtraction>;
EXPORT(veksSub_16s_Sfs) = withVector<Subtraction>;
EXPORT(veksSub_32s_Sfs) = withVector<Subtraction>;
EXPORT(veksMul_8u_Sfs) = withVector<Multiplication>;
EXPORT(veksMul_16u_Sfs) = withVector<Multiplication>;
EXPORT(veksMul_16s_Sfs) = withVector<Multiplication>;

// ---- 32-bit products ----

// Multiplies doubles, which is fast, or exactly. The results are the same unless a product has more than 53
// bits and still doesn't saturate.
template <class ForEach>
[[gnu::always_inline]] inline void multiply(int32_t scaleFactor, bool asDoubles, ForEach forEach) {
    scaleFactor = std::clamp(scaleFactor, -31, 63); // beyond, nothing changes any more
    if (asDoubles || scaleFactor <= 22) {
        const double scale = powerOfTwo(-scaleFactor);
        auto product = [=](auto a, auto b) {
            using V = decltype(a);
            return max(min(a * b * scale, broadcast<V>(INT32_MAX)), broadcast<V>(INT32_MIN));
        };
        withRounding(roundNearestEven,
                     [&] { forEach([=](i32x4 a, i32x4 b) { return inDoubles(product, a, b); }); });
        return;
    }
#ifdef __AVX__
    if (scaleFactor <= 53) {
        // The products with a's upper and lower bits are exact in doubles, and so is all but the last sum. It
        // rounds to an integer, as doubles from 2^52 on have no fraction, and its lower half is the result.
        constexpr double bias = 0x1.8p52;
        const double scale = powerOfTwo(-scaleFactor);
        auto product = [=](i32x4 a, i32x4 b) {
            const f64x4 upper = toDouble(a & ~0x3FF) * scale * toDouble(b),
                        lower = toDouble(a & 0x3FF) * scale * toDouble(b), nearest = upper + bias,
                        sum = nearest + (upper - (nearest - bias) + lower);
            const i32x8 result =
                i32x8(max(min(sum, broadcast<f64x4>(bias + INT32_MAX)), broadcast<f64x4>(bias + INT32_MIN)));
            return separate(lowerHalf(result), upperHalf(result)).even;
        };
        withRounding(roundNearestEven, [&] { forEach(product); });
        return;
    }
#endif
    // Magnitudes, because a tie goes to the even number on either side of 0.
    const u64x2 belowHalf = broadcast<u64x2>((uint64_t(1) << (scaleFactor - 1)) - 1);
    auto scaledProduct = [=](u64x2 x, u64x2 y) { // of the lower halves
        const u64x2 product = u64x2(_mm_mul_epu32(__m128i(x), __m128i(y)));
        return (product + belowHalf + (product >> scaleFactor & 1)) >> scaleFactor;
    };
    forEach([=](i32x4 a, i32x4 b) {
        const u64x2 x = u64x2(abs(a)), y = u64x2(abs(b));
        const u64x2 even = scaledProduct(x, y), odd = scaledProduct(x >> 32, y >> 32);
        const i32x4 sign = (a ^ b) >> 31, magnitude = i32x4((even & 0xFFFFFFFF) | odd << 32),
                    beyond = i32x4(even >> 31 | odd >> 31 << 32);
        return beyond == 0 ? i32x4(u32x4(magnitude ^ sign) - u32x4(sign)) : INT32_MAX ^ sign;
    });
}

static StatusCode multiplyC_32s(const int32_t* pSrc, int32_t val, int32_t* pDst, int32_t len,
                                int32_t scaleFactor) {
    if (StatusCode error = nullError(pSrc, pDst) ?: sizeError(len)) {
        return error;
    }
    const i32x4 values = broadcast<i32x4>(val);
    const bool fitsDoubles = std::abs(int64_t(val)) <= 1 << 22;
    multiply(scaleFactor, fitsDoubles,
             [&](auto op) { map([=](i32x4 x) { return op(values, x); }, pDst, len, pSrc); });
    return vekStsNoErr;
}

// Only level mx gives the exact results here; the others always round products to doubles.
static StatusCode multiply_32s(const int32_t* pSrc1, const int32_t* pSrc2, int32_t* pDst, int32_t len,
                               int32_t scaleFactor) {
    if (StatusCode error = nullError(pSrc1, pSrc2, pDst) ?: sizeError(len)) {
        return error;
    }
    multiply(scaleFactor, targetLevel > levelMx, [&](auto op) { map(op, pDst, len, pSrc1, pSrc2); });
    return vekStsNoErr;
}

EXPORT(veksMulC_32s_Sfs) = multiplyC_32s;
EXPORT(veksMul_32s_Sfs) = multiply_32s;

} // namespace zelto::LEVEL
