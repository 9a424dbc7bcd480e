// What the fixed filters of all element types check.
#pragma once

#include "image/filter/width_limits.h"

namespace zelto::LEVEL {

// Runs filter(region) if the arguments are good. Where hosts choose a mask, it has to be 33 or 55, as its
// side tells.
template <Layout layout, int side, WidthLimit limit, class S, class D, class Filter>
[[gnu::always_inline]] inline StatusCode checkedFilter(const S* pSrc, int64_t srcStep, D* pDst,
                                                       int64_t dstStep, RegionSize roiSize, Filter filter,
                                                       int32_t mask = 11 * side) {
    if (StatusCode error = nullError(pSrc, pDst) ?: sizeError(roiSize) ?: stepError(srcStep, dstStep)
                           ?: errorIf(mask != 11 * side, vekStsMaskSizeErr)
                           ?: widthLimitError<S, layout, side, limit>(roiSize.width)) {
        return error;
    }
    if (targetLevel == levelMx && !std::is_same_v<S, uint16_t>) {
        srcStep = wholeElements<S>(srcStep);
        dstStep = wholeElements<D>(dstStep);
    }
    return filter(regionOf(pSrc, srcStep, pDst, dstStep, roiSize, layout));
}

} // namespace zelto::LEVEL
