// What the fixed filters of all element types check.
#pragma once

#include "image/region.h"

namespace zelto::LEVEL {

// The sums of rows that a filter may keep: of one or two rows, or a ring of three kinds of them.
enum SumRows { noRows, oneRow, twoRows, ringOfRows };

// Such sums may take 2^31 - 1 bytes. The limit holds for wide regions whether or not the sums are kept.
template <class T, int channels, int side, SumRows rows>
[[gnu::always_inline]] inline StatusCode widthError(int64_t width) {
    constexpr int sumSize = sizeof(T) == 1 ? 2 : 4;
    auto roundUp = [](int64_t n, int64_t multiple) { return (n + multiple - 1) & -multiple; };
    int64_t bytes;
    if (rows == noRows) {
        bytes = 0;
    } else if (targetLevel == levelMx) {
        constexpr int colours = channels == 4 ? 3 : channels, count = side == 3            ? 3
                                                                      : rows == ringOfRows ? 12
                                                                                           : 6;
        bytes = count * 4 * colours * width;
    } else if (rows == ringOfRows) {
        bytes = 12 * sumSize * roundUp(channels * width, 16);
    } else if (rows == twoRows) {
        bytes = 2 * sumSize * channels * roundUp(roundUp(width, 16) + 2 * channels, 32);
    } else {
        bytes = sumSize * channels * roundUp(roundUp(width, 16) + (side - 1) * channels, 16);
    }
    return errorIf(bytes > INT32_MAX, vekStsMemAllocErr);
}

// Runs filter(src, srcStep, dst, dstStep, size) if the arguments are good. A mask is 33 or 55.
template <int channels, int side, SumRows rows, class T, class Filter>
[[gnu::always_inline]] inline StatusCode checkedFilter(const T* pSrc, int64_t srcStep, T* pDst,
                                                       int64_t dstStep, RegionSize roiSize, int32_t mask,
                                                       Filter filter) {
    if (StatusCode error = nullError(pSrc, pDst) ?: sizeError(roiSize) ?: stepError(srcStep, dstStep)
                           ?: errorIf(mask != 11 * side, vekStsMaskSizeErr)
                           ?: widthError<T, channels, side, rows>(roiSize.width)) {
        return error;
    }
    if (targetLevel == levelMx && !std::is_same_v<T, uint16_t>) {
        srcStep = wholeElements<T>(srcStep);
        dstStep = wholeElements<T>(dstStep);
    }
    return filter(pSrc, srcStep, pDst, dstStep, roiSize);
}

} // namespace zelto::LEVEL
