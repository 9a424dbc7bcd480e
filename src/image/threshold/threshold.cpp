#include "image/region.h"
#include "simd/map.h"

namespace zelto::LEVEL {

// Every pixel less than the threshold becomes value. The source may be the destination.
template <class T>
static StatusCode thresholdVal(const T* pSrc, int32_t srcStep, T* pDst, int32_t dstStep, RegionSize roiSize,
                               T threshold, T value) {
    if (StatusCode error = nullError(pSrc, pDst) ?: sizeError(roiSize) ?: stepError(srcStep, dstStep)) {
        return error;
    }
    using V = Vector<T>;
    const V thresholds = broadcast<V>(threshold), values = broadcast<V>(value);
    forEachRow(pSrc, srcStep, pDst, dstStep, roiSize.width, roiSize.height,
               [&](const T* src, T* dst, int64_t n) {
                   map([&](V x) { return x < thresholds ? values : x; }, dst, n, src);
               });
    return vekStsNoErr;
}

StatusCode vekiThreshold_LTVal_8u_C1R(const uint8_t* pSrc, int32_t srcStep, uint8_t* pDst, int32_t dstStep,
                                      RegionSize roiSize, uint8_t threshold, uint8_t value) {
    return thresholdVal(pSrc, srcStep, pDst, dstStep, roiSize, threshold, value);
}

} // namespace zelto::LEVEL
