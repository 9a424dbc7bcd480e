// Images from one type of elements to another.
#include "image/convert/kernels.h"
#include "image/region.h"
#include "level/rounding.h"
#include "simd/map.h"

#include <limits>

namespace zelto::LEVEL {

// ---- From integers ----------------------------------------------------------------------------------------

// As many elements as V has lanes; those beyond the range of V's type become its least or greatest value.
template <class V, class S>
[[gnu::always_inline]] static inline V converted(const S* p) {
    // Widening needs no limits: the greatest source value, 65535, fits int32_t and is exact in a
    // float.
    if constexpr (sizeof(LaneOf<V>) > sizeof(S)) {
        return loadWidened<V>(p);
    } else if constexpr (sizeof(S) == 2) {
        return pack<V>(load<Vector<S>>(p), load<Vector<S>>(p + 8));
    } else {
        // int32_t reaches bytes by way of int16_t. Saturating twice loses nothing, as int16_t
        // holds both byte ranges: for uint8_t 70000 becomes 32767 and then 255, -70000 becomes
        // -32768 and then 0.
        auto eight = [](const S* q) { return pack<i16x8>(load<i32x4>(q), load<i32x4>(q + 4)); };
        return pack<V>(eight(p), eight(p + 8));
    }
}

// Checks nothing itself, so that convert and convertWithAnyStep can put different checks before
// it.
template <Layout layout, class S, class D>
static void convertRows(const S* pSrc, int32_t srcStep, D* pDst, int32_t dstStep, RegionSize roiSize) {
    // Narrowing stays at 16 bytes because converted() then packs exactly sixteen elements into one
    // vector. Only widening can use the widest vectors.
    constexpr bool wider = sizeof(D) > sizeof(S);
    using V = Vector<D, (wider ? widestVector : 16) / sizeof(D)>;
    regionOf(pSrc, srcStep, pDst, dstStep, roiSize, layout).forEachRow([](const S* src, D* dst, int64_t n) {
        mapFrom<V>(converted<V, S>, dst, n, src);
    });
}

template <Layout layout, class S, class D>
static StatusCode convert(const S* pSrc, int32_t srcStep, D* pDst, int32_t dstStep, RegionSize roiSize) {
    // The checks run from left to right and the first code that isn't zero is returned.
    if (StatusCode error = nullError(pSrc, pDst) ?: sizeError(roiSize) ?: stepError(srcStep, dstStep)) {
        return error;
    }
    convertRows<layout>(pSrc, srcStep, pDst, dstStep, roiSize);
    return vekStsNoErr;
}

// Three of four channels; the destination's alpha stays.
template <class S>
static StatusCode convertAC4(const S* pSrc, int32_t srcStep, float* pDst, int32_t dstStep,
                             RegionSize roiSize) {
    if (StatusCode error = nullError(pSrc, pDst) ?: sizeError(roiSize) ?: stepError(srcStep, dstStep)) {
        return error;
    }
    // In pictures larger than the faster caches the processor doesn't foresee what lies beyond a page.
    const bool isLarge = int64_t(roiSize.width) * roiSize.height > 1 << 18;
    auto prefetchNextPage = [](const void* p) {
        // The address may lie behind the picture. As an integer it can be computed without pointer
        // arithmetic beyond the array, and a prefetch of an unmapped address doesn't fault.
        __builtin_prefetch(reinterpret_cast<const char*>(uintptr_t(p) + 4096));
    };
    auto pixel = [=](const S* src, const float* dst) {
        constexpr i32x4 alpha = {0, 0, 0, -1};
        // Large means more than 262144 pixels: 512 by 512 is not yet large, 513 by 512 is.
        if (isLarge) {
            prefetchNextPage(src);
            prefetchNextPage(dst);
        }
        // A lane of -1 picks the old destination: source 10, 20, 30, 40 over an alpha of 0.5 gives
        // 10, 20, 30, 0.5. The alpha is thus written too, with the value just read.
        return alpha ? load<f32x4>(dst) : loadWidened<f32x4>(src);
    };
    regionOf(pSrc, srcStep, pDst, dstStep, roiSize, AC4).forEachRow([&](const S* src, float* dst, int64_t n) {
        // dst goes in twice, once to be written and once to be read for its alpha. A vector is
        // exactly one pixel, which is what keeps alpha in the last lane.
        mapFrom<f32x4>(pixel, dst, n, src, dst);
    });
    return vekStsNoErr;
}

EXPORT(vekiConvert_8u16s_C1R) = convert<C1>;
EXPORT(vekiConvert_8u16s_C4R) = convert<C4>;
EXPORT(vekiConvert_8u16u_C1R) = convert<C1>;
EXPORT(vekiConvert_8u32s_C1R) = convert<C1>;
EXPORT(vekiConvert_8u32f_C1R) = convert<C1>;
EXPORT(vekiConvert_8u32f_C4R) = convert<C4>;
EXPORT(vekiConvert_8u32f_AC4R) = convertAC4;
EXPORT(vekiConvert_16s8u_C1R) = convert<C1>;
EXPORT(vekiConvert_16s8u_C4R) = convert<C4>;
EXPORT(vekiConvert_16s32f_C1R) = convert<C1>;
EXPORT(vekiConvert_16s32f_C4R) = convert<C4>;
EXPORT(vekiConvert_16s32f_AC4R) = convertAC4;
EXPORT(vekiConvert_16u8u_C1R) = convert<C1>;
EXPORT(vekiConvert_16u32f_C1R) = convert<C1>;
EXPORT(vekiConvert_32s8u_C1R) = convert<C1>;

// Alone among the conversions it takes any step.
static StatusCode convertWithAnyStep(const uint16_t* pSrc, int32_t srcStep, int32_t* pDst, int32_t dstStep,
                                     RegionSize roiSize) {
    if (StatusCode error = nullError(pSrc, pDst) ?: sizeError(roiSize)) {
        return error;
    }
    convertRows<C1>(pSrc, srcStep, pDst, dstStep, roiSize);
    return vekStsNoErr;
}

EXPORT(vekiConvert_16u32s_C1R) = convertWithAnyStep;

// ---- From floats ------------------------------------------------------------------------------------------

// Integers that don't exceed T's range; what lies below it is left to the saturating pack.
template <class T, bool halfAway, bool nanIsZero, class V>
[[gnu::always_inline]] static inline auto rounded(V x) {
    // This limit must come before the conversion: x86 turns a float too large for int32_t into
    // INT32_MIN, which the pack would make the least value. Far below the range the same INT32_MIN
    // gives the right end.
    const V limited = min(x, broadcast<V>(std::numeric_limits<T>::max())); // this is also what a NaN becomes
    using Bits = decltype(x == x);
    // 0.5 with the sign of the value, so that truncation rounds away from zero on both sides: 2.5
    // becomes 3 and -2.5 becomes -3.
    const V half = V((Bits(limited) & INT32_MIN) | Bits(broadcast<V>(0.5f)));
    // The half can't lead past the limit, as 255 + 0.5 is cut to 255 again. roundToInt follows the
    // thread's rounding mode, which the caller must have set.
    const Bits n = halfAway ? truncateToInt(limited + half) : roundToInt(limited);
    // x == x has all bits set except for a NaN, where it is zero and clears the result. Without
    // the mask a NaN ends as T's greatest value.
    return nanIsZero ? n & (x == x) : n;
}

template <class T, bool halfAway,
          bool nanIsZero = targetLevel == levelMx || (halfAway && std::is_same_v<T, uint16_t>)>
[[gnu::always_inline]] static inline Vector<T> roundedVector(const float* p) {
    auto round = [](auto v) { return rounded<T, halfAway, nanIsZero>(v); };
    using Wide = std::conditional_t<std::is_same_v<T, uint16_t>, u16x8, i16x8>;
    // The middle type is unsigned for uint16_t, since int16_t would cut 40000 to 32767. For bytes
    // it is signed, so that -5 survives until the last pack makes it 0 or keeps it.
    auto eight = [&](const float* q) {
        if constexpr (floatLanes == 8) {
            return pack<Wide>(round(load<FloatVector>(q)));
        } else {
            return pack<Wide>(round(load<f32x4>(q)), round(load<f32x4>(q + 4)));
        }
    };
    if constexpr (sizeof(T) == 1) {
        return pack<Vector<T>>(eight(p), eight(p + 8));
    } else {
        return eight(p);
    }
}

// The destination's alpha stays in a layout that keeps it.
template <Layout layout, bool halfAway, class D>
static void roundRow(const float* src, D* dst, int64_t n) {
    using V = Vector<D>;
    if constexpr (layout.keepsAlpha) {
        auto pixels = [](const float* from, const D* old) {
            // The third argument replaces the default of roundedVector. With halves away from zero
            // and uint16_t, a NaN becomes 65535 here above or below levelMx, but 0 in layouts
            // without a kept alpha.
            return keepAlpha(roundedVector<D, halfAway, targetLevel == levelMx>(from), load<V>(old));
        };
        mapFrom<V>(pixels, dst, n, src, dst);
    } else {
        mapFrom<V>(roundedVector<D, halfAway>, dst, n, src);
    }
}

template <Layout layout, class D>
static StatusCode convert(const float* pSrc, int32_t srcStep, D* pDst, int32_t dstStep, RegionSize roiSize,
                          RoundingMode roundMode) {
    if (StatusCode error = nullError(pSrc, pDst) ?: sizeError(roiSize) ?: stepError(srcStep, dstStep)) {
        return error;
    }
    // Every mode but these two takes the path that adds a half and truncates.
    const bool halfAway = roundMode != roundTowardZero && roundMode != roundNearestEven;
    withRounding(roundMode, [&] {
        // The rows must run inside withRounding, because roundRow without halfAway rounds as the
        // thread does. The function is chosen once, so no row tests the mode.
        regionOf(pSrc, srcStep, pDst, dstStep, roiSize, layout)
            .forEachRow(halfAway ? roundRow<layout, true, D> : roundRow<layout, false, D>);
    });
    return vekStsNoErr;
}

EXPORT(vekiConvert_32f8u_C1R) = convert<C1>;
EXPORT(vekiConvert_32f8u_C4R) = convert<C4>;
EXPORT(vekiConvert_32f16s_C4R) = convert<C4>;
EXPORT(vekiConvert_32f16u_C1R) = convert<C1>;

// ---- Functions that no export reaches ---------------------------------------------------------------------

template <Layout layout, class S, class D>
static StatusCode convertEach(const S* pSrc, int32_t srcStep, D* pDst, int32_t dstStep, RegionSize roiSize) {
    if (StatusCode error = nullError(pSrc, pDst) ?: sizeError(roiSize) ?: stepError(srcStep, dstStep)) {
        return error;
    }
    regionOf(pSrc, srcStep, pDst, dstStep, roiSize, layout).forEachRow([](const S* src, D* dst, int64_t n) {
        for (int64_t i = 0; i < n; ++i) {
            // n counts elements, alpha included, and a row starts with a whole pixel, so indices
            // 3, 7, 11 are alphas.
            if (layout.keepsAlpha && i % 4 == 3) {
                continue;
            }
            S x = elements(src)[i];
            if constexpr (sizeof(D) < sizeof(S)) {
                using Limits = std::numeric_limits<D>;
                // The limits are compared in S, the wider type, before the cast could drop high
                // bits: for int8_t 300 becomes 127 and -300 becomes -128.
                x = max(S(Limits::min()), min(x, S(Limits::max())));
            }
            elements(dst)[i] = D(x);
        }
    });
    return vekStsNoErr;
}

// The functions are matched to layouts by position alone. All four have the same type, so a wrong
// order would still compile.
template <class S, class D>
constexpr ConversionsOf<S, D> conversionsOf = {
    {convertEach<C1, S, D>, convertEach<C3, S, D>, convertEach<C4, S, D>, convertEach<AC4, S, D>}};

// convert also names the template for integer sources. The RoundingMode in the member's type is
// what selects the one for floats.
template <class D>
constexpr RoundingsOf<D> roundingsOf = {{convert<C1, D>, convert<C3, D>, convert<C4, D>, convert<AC4, D>}};

// The table is static, so the pointer stays valid and the caller must not free it.
const ConvertKernels* convertKernels() {
    static constexpr ConvertKernels kernels = {conversionsOf<int32_t, int8_t>,
                                               conversionsOf<int32_t, uint8_t>,
                                               conversionsOf<int8_t, int32_t>,
                                               conversionsOf<uint8_t, int32_t>,
                                               conversionsOf<int8_t, float>,
                                               conversionsOf<uint16_t, float>,
                                               roundingsOf<int8_t>,
                                               roundingsOf<uint8_t>,
                                               roundingsOf<int16_t>,
                                               roundingsOf<uint16_t>};
    return &kernels;
}

} // namespace zelto::LEVEL
