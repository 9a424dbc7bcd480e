// Conversions from one type to another, which no export reaches.
#include "level/checks.h"
#include "level/rounding.h"
#include "signal/kernels.h"
#include "simd/element.h"
#include "simd/vector.h"

#include <bit>
#include <cmath>

namespace zelto::LEVEL {

// Runs op on one element after the other. The status tells of bad arguments alone: saturated or
// NaN elements leave it at vekStsNoErr.
template <class S, class D, class Op>
static StatusCode convertEach(const S* pSrc, D* pDst, int32_t len, Op op) {
    if (StatusCode error = nullError(pSrc, pDst) ?: sizeError(len)) {
        return error;
    }
    for (int64_t i = 0; i < len; ++i) {
        elements(pDst)[i] = op(S(elements(pSrc)[i]));
    }
    return vekStsNoErr;
}

template <class S, class D>
static StatusCode widen(const S* pSrc, D* pDst, int32_t len) {
    return convertEach(pSrc, pDst, len, [](S x) { return D(x); });
}

// ---- To integers ----

template <class D>
[[gnu::always_inline]] static inline double saturated(double x) {
    using Limits = std::numeric_limits<D>;
    return max(double(Limits::min()), min(x, double(Limits::max())));
}

// Under the processor's rounding mode, or with halves away from zero.
template <bool halfAway, class D, class S>
[[gnu::always_inline]] static inline D rounded(S x, S scale) {
    const S y = x * scale;
    // Besides a NaN x, infinity times a scale of 0 and zero times an infinite scale end here.
    // Casting NaN to an integer is undefined, so type and rounding choose the result.
    if (y != y) {
        constexpr bool bySign = std::is_same_v<S, float> && sizeof(D) == 4;
        const bool isZero = std::is_same_v<D, uint16_t> || (!halfAway && x != x);
        return isZero                      ? 0
               : bySign && std::signbit(y) ? std::numeric_limits<D>::min()
                                           : std::numeric_limits<D>::max();
    }
    if (halfAway) {
        // What is next to a half may count as one, but not in a type that holds every float's integer.
        using Sum = std::conditional_t<sizeof(D) == 4, double, S>;
        // Adds the half to the magnitude, puts the sign back and lets the cast cut off the
        // fraction: -2.5 becomes -3. Doubles keep 8388609 + 0.5 exact, where a float would round
        // it to 8388610.
        return D(saturated<D>(std::copysign(std::abs(Sum(y)) + Sum(0.5), Sum(y))));
    }
    return toInteger<D>(y);
}

template <class S, class D>
static StatusCode convertScaled(const S* pSrc, D* pDst, int32_t len, RoundingMode rndMode,
                                int32_t scaleFactor) {
    // The clamp comes before the minus sign, as INT32_MIN can't be negated.
    const S scale = std::ldexp(1.0f, -max(scaleFactor, -200)); // infinite already
    StatusCode status;
    withRounding(rndMode, [&] {
        status = rndMode == roundTowardZero || rndMode == roundNearestEven
                     ? convertEach(pSrc, pDst, len, [=](S x) { return rounded<false, D>(x, scale); })
                     : convertEach(pSrc, pDst, len, [=](S x) { return rounded<true, D>(x, scale); });
    });
    return status;
}

static StatusCode convertHalfAwaySfs_64s32s(const int64_t* pSrc, int32_t* pDst, int32_t len,
                                            int32_t scaleFactor) {
    // Tested before pointers and length, so a bad scaleFactor wins over a null pointer. From 1 to
    // 32 the shifts below are defined.
    if (scaleFactor < 1 || scaleFactor > 32) {
        return vekStsBadArgErr;
    }
    const int64_t half = int64_t(1) << (scaleFactor - 1);
    return convertEach(pSrc, pDst, len, [=](int64_t x) {
        const int64_t rest = x & (2 * half - 1);
        // The shift rounds down, and rest is what it cut off, never negative. A negative x needs
        // more than a half to go up: with scaleFactor 1, 5 gives 2 + 1 = 3 and -5 stays at -3.
        // Adding the half before the shift could overflow.
        const int64_t quotient = (x >> scaleFactor) + (rest >= half + (x < 0));
        return int32_t(max<int64_t>(INT32_MIN, min<int64_t>(quotient, INT32_MAX)));
    });
}

// ---- Floats of 16 bits ----

// They have 10 bits of fraction in place of 23 and count their exponents from 15 in place of 127.
constexpr int droppedBits = 23 - 10, exponentShift = 127 - 15;

// Drops the lower bits of a magnitude.
static uint32_t narrowed(uint32_t bits, RoundingMode rndMode) {
    // The addend is 4095, or 4096 if the lowest kept bit is set, so exactly a half (4096) carries
    // from odd values but not from even ones. A carry may run on into the exponent, which gives
    // the next power of two.
    const uint32_t toEven = (1 << (droppedBits - 1)) - 1 + (bits >> droppedBits & 1);
    return (rndMode == roundTowardZero ? bits : bits + toEven) >> droppedBits;
}

static StatusCode convert16sTo16f(const int16_t* pSrc, uint16_t* pDst, int32_t len, RoundingMode rndMode) {
    return convertEach(pSrc, pDst, len, [=](int16_t x) {
        // Taking 112 from the exponent turns 1.0 from 0x3F800000 into 0x07800000, which narrows to
        // 0x3C00. Zero has no exponent to lower and would wrap around, so it is handled apart.
        const uint32_t bits = std::bit_cast<uint32_t>(float(std::abs(x)));
        return uint16_t((x < 0 ? 0x8000 : 0) |
                        (x == 0 ? 0 : narrowed(bits - (exponentShift << 23), rndMode)));
    });
}

static StatusCode convert32fTo16f(const float* pSrc, uint16_t* pDst, int32_t len, RoundingMode rndMode) {
    return convertEach(pSrc, pDst, len, [=](float x) {
        const uint32_t sign = std::bit_cast<uint32_t>(x) >> 16 & 0x8000;
        float size = std::abs(x);
        // Where exponents end there is infinity, which only infinity reaches toward zero.
        const float most = rndMode == roundTowardZero && size < INFINITY ? 0x1.fffffep15f : 0x1p16f;
        size = size > most ? most : size;
        // The product lowers the exponent by 112 and also turns small numbers into subnormals,
        // with their bits where the shorter format has them: 2^-24 ends as 1.
        const uint32_t bits = narrowed(std::bit_cast<uint32_t>(size * 0x1p-112f), rndMode);
        // A NaN passes the clamp above and has bits beyond the lower 15. Toward zero the mask cuts
        // them off; otherwise min makes it 0x7FFF. Either way the sign bit is left alone.
        return uint16_t(sign | (rndMode == roundTowardZero ? bits & 0x7FFF : min(bits, 0x7FFFu)));
    });
}

static float widened(uint16_t half) {
    // The product below raises the exponent by 112 and normalizes subnormals. Infinity and NaN
    // need their exponent filled up first, or 0x7C00 would come out as 65536.
    const uint32_t infinite = (half & 0x7C00) == 0x7C00 ? 0x7F800000 : 0;
    const uint32_t bits = uint32_t(half & 0x8000) << 16 | uint32_t(half & 0x7FFF) << droppedBits | infinite;
    return std::bit_cast<float>(bits) * 0x1p112f;
}

static StatusCode convert16fTo32f(const uint16_t* pSrc, float* pDst, int32_t len) {
    return convertEach(pSrc, pDst, len, widened);
}

static StatusCode convert16fTo16s(const uint16_t* pSrc, int16_t* pDst, int32_t len, RoundingMode rndMode,
                                  int32_t scaleFactor) {
    // From 17 on all results are less than a half; from -40 on all but zeros are out of range.
    const double scale = scaleFactor > 16 ? 0 : std::ldexp(1.0, -max(scaleFactor, -40));
    return convertEach(pSrc, pDst, len, [=](uint16_t half) -> int16_t {
        const double x = widened(half);
        if (x != x) {
            return 0;
        }
        // Infinity skips the product, since times a scale of 0 it would become NaN. Saturated, y
        // is in range for the cast, which truncates.
        const double y = saturated<int16_t>(std::isinf(x) ? x : x * scale);
        return int16_t(rndMode == roundTowardZero ? y : toInteger<int16_t>(y));
    });
}

const VectorConversions* vectorConversions() {
    // The type of each field picks the template arguments of widen and convertScaled, so changing
    // a field's type changes the conversion.
    static constexpr VectorConversions conversions = {
        .convert8sTo32f = widen,
        .convert8uTo32f = widen,
        .convert16sTo32f = widen,
        .convert16uTo32f = widen,
        .convert32sTo32f = widen,
        .convert32sTo64f = widen,
        .convert32fTo8s = convertScaled,
        .convert32fTo8u = convertScaled,
        .convert32fTo16s = convertScaled,
        .convert32fTo16u = convertScaled,
        .convert32fTo32s = convertScaled,
        .convert64fTo32s = convertScaled,
        .convertHalfAwaySfs_64s32s = convertHalfAwaySfs_64s32s,
        .convert16sTo16f = convert16sTo16f,
        .convert16fTo16s = convert16fTo16s,
        .convert16fTo32f = convert16fTo32f,
        .convert32fTo16f = convert32fTo16f,
    };
    return &conversions;
}

} // namespace zelto::LEVEL
