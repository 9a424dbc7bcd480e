#include "image/region.h"
#include "simd/map.h"

#include <bit>

namespace zelto::LEVEL {

enum ThresholdCmpCode { less, greater };

// The lanes of x that are less or greater than the threshold.
template <ThresholdCmpCode code, class V>
[[gnu::always_inline]] static inline auto beyond(V x, V threshold) {
    if constexpr (!std::is_same_v<V, f32x4>) {
        return code == greater ? x > threshold : x < threshold;
    } else if constexpr (targetLevel != levelMx) {
        // A pixel that is no number isn't greater, but counts as less.
        return code == greater ? threshold < x : ~(threshold <= x);
    } else {
        // The baseline compares the bits: as they are if the threshold is a positive number, else the other
        // way round, since more bits then make a lesser number.
        const i32x4 t = i32x4(threshold), turned = t < 0 || t > 0x7F800000 ? INT32_MAX : i32x4{};
        return beyond<code>(i32x4(x) ^ turned, t ^ turned);
    }
}

template <ThresholdCmpCode code, class T>
static StatusCode thresholdVal(const T* pSrc, int64_t srcStep, T* pDst, int64_t dstStep, RegionSize roiSize,
                               T threshold, T value) {
    if (StatusCode error = nullError(pSrc, pDst) ?: sizeError(roiSize) ?: stepError(srcStep, dstStep)) {
        return error;
    }
    if (targetLevel == levelMx) {
        srcStep = wholeElements<T>(srcStep);
        dstStep = wholeElements<T>(dstStep);
    }
    using V = Vector<T>;
    const V thresholds = broadcast<V>(threshold), values = broadcast<V>(value);
    auto replace = [&](V x) { return beyond<code>(x, thresholds) ? values : x; };
    forEachRow(pSrc, srcStep, pDst, dstStep, roiSize.width, roiSize.height,
               [&](const T* src, T* dst, int64_t n) { map(replace, dst, n, src); });
    return vekStsNoErr;
}

// Three channels with a threshold and a value each; the destination's fourth stays.
template <ThresholdCmpCode code>
static StatusCode thresholdVal_8u_AC4(const uint8_t* pSrc, int64_t srcStep, uint8_t* pDst, int64_t dstStep,
                                      RegionSize roiSize, const uint8_t threshold[3],
                                      const uint8_t value[3]) {
    if (StatusCode error = nullError(pSrc, pDst) ?: sizeError(roiSize) ?: stepError(srcStep, dstStep)
                                                ?: nullError(threshold, value)) {
        return error;
    }
    if (targetLevel == levelMx && (uintptr_t(pSrc) | uintptr_t(pDst)) % 4 == 0) {
        srcStep = wholeElements<uint32_t>(srcStep);
        dstStep = wholeElements<uint32_t>(dstStep);
    }
    auto pixels = [](const uint8_t channels[3]) {
        return u8x16(broadcast<u32x4>(channels[0] | channels[1] << 8 | channels[2] << 16));
    };
    const u8x16 thresholds = pixels(threshold), values = pixels(value);
    auto replace = [&](u8x16 src, u8x16 dst) {
        return keepAlpha(beyond<code>(src, thresholds) ? values : src, dst);
    };
    forEachRow(pSrc, srcStep, pDst, dstStep, int64_t(4) * roiSize.width, roiSize.height,
               [&](const uint8_t* src, uint8_t* dst, int64_t n) { map(replace, dst, n, src, dst); });
    return vekStsNoErr;
}

#define GREATER_IN_PLACE(name, T)                                                                            \
    StatusCode name(T* pSrcDst, int32_t srcDstStep, RegionSize roiSize, T threshold, T value) {              \
        return thresholdVal<greater>(pSrcDst, srcDstStep, pSrcDst, srcDstStep, roiSize, threshold, value);   \
    }
GREATER_IN_PLACE(vekiThreshold_GTVal_8u_C1IR, uint8_t)
GREATER_IN_PLACE(vekiThreshold_GTVal_16s_C1IR, int16_t)
GREATER_IN_PLACE(vekiThreshold_GTVal_16u_C1IR, uint16_t)
GREATER_IN_PLACE(vekiThreshold_GTVal_32f_C1IR, float)

#define LESS(name, T)                                                                                        \
    StatusCode name(const T* pSrc, int32_t srcStep, T* pDst, int32_t dstStep, RegionSize roiSize,            \
                    T threshold, T value) {                                                                  \
        return thresholdVal<less>(pSrc, srcStep, pDst, dstStep, roiSize, threshold, value);                  \
    }
LESS(vekiThreshold_LTVal_8u_C1R, uint8_t)
LESS(vekiThreshold_LTVal_16s_C1R, int16_t)
LESS(vekiThreshold_LTVal_16u_C1R, uint16_t)
LESS(vekiThreshold_LTVal_32f_C1R, float)

StatusCode vekiThreshold_LTVal_8u_AC4R(const uint8_t* pSrc, int32_t srcStep, uint8_t* pDst, int32_t dstStep,
                                       RegionSize roiSize, const uint8_t threshold[3],
                                       const uint8_t value[3]) {
    return thresholdVal_8u_AC4<less>(pSrc, srcStep, pDst, dstStep, roiSize, threshold, value);
}

#define AC4_IN_PLACE(name, code)                                                                             \
    StatusCode name(uint8_t* pSrcDst, int32_t srcDstStep, RegionSize roiSize, const uint8_t threshold[3],    \
                    const uint8_t value[3]) {                                                                \
        return thresholdVal_8u_AC4<code>(pSrcDst, srcDstStep, pSrcDst, srcDstStep, roiSize, threshold,       \
                                         value);                                                             \
    }
AC4_IN_PLACE(vekiThreshold_GTVal_8u_AC4IR, greater)
AC4_IN_PLACE(vekiThreshold_LTVal_8u_AC4IR, less)

} // namespace zelto::LEVEL
