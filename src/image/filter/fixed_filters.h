// What the fixed filters of all element types check.
#pragma once

#include "image/region.h"

namespace zelto::LEVEL {

// What a filter counts on to keep: sums of one row or of two, or of a ring of rows.
enum SumRows { noRows, oneRow, twoRows, ringOfRows };

// The sums may take 2^31 - 1 bytes, a limit that holds whether or not they are kept.
template <class T, Layout layout, int side, SumRows rows>
[[gnu::always_inline]] inline StatusCode widthError(int64_t width) {
    auto roundUp = [](int64_t n, int64_t multiple) { return (n + multiple - 1) & -multiple; };
    constexpr int sumSize = sizeof(T) == 1 ? 2 : 4;
    int64_t bytes = 0;
    if (rows != noRows && targetLevel == levelMx) {
        constexpr int ofPixel = 4 * (layout.keepsAlpha ? 3 : 1), ring = rows == ringOfRows ? 12 : 6;
        bytes = (side == 3 ? 3 : ring) * ofPixel * width;
    } else if (rows == oneRow) {
        bytes = sumSize * layout.channels * roundUp(roundUp(width, 16) + (side - 1) * layout.channels, 16);
    } else if (rows == twoRows) {
        bytes =
            2 * sumSize * layout.channels * roundUp(roundUp(width, 16) + (side - 1) * layout.channels, 32);
    } else if (rows == ringOfRows) {
        bytes = 12 * sumSize * roundUp(layout.channels * width, 16);
    }
    return errorIf(bytes > INT32_MAX, vekStsMemAllocErr);
}

// Runs filter(src, srcStep, dst, dstStep, size) if the arguments are good. The mask is to be 33 or 55, as its
// side tells.
template <Layout layout, int side, SumRows rows, class T, class Filter>
[[gnu::always_inline]] inline StatusCode checkedFilter(const T* pSrc, int64_t srcStep, T* pDst,
                                                       int64_t dstStep, RegionSize roiSize, int32_t mask,
                                                       Filter filter) {
    if (StatusCode error = nullError(pSrc, pDst) ?: sizeError(roiSize) ?: stepError(srcStep, dstStep)
                           ?: errorIf(mask != 11 * side, vekStsMaskSizeErr)
                           ?: widthError<T, layout, side, rows>(roiSize.width)) {
        return error;
    }
    if (targetLevel == levelMx && !std::is_same_v<T, uint16_t>) {
        srcStep = wholeElements<T>(srcStep);
        dstStep = wholeElements<T>(dstStep);
    }
    return filter(pSrc, srcStep, pDst, dstStep, roiSize);
}

} // namespace zelto::LEVEL
