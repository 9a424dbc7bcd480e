// The widths that filters refuse. Hosts meet them as a lack of memory, since each comes from sums that must
// fit a block of 2^31 - 1 bytes. They are part of what a filter promises, also where it keeps less.
#pragma once

#include "image/region.h"

namespace zelto::LEVEL {

// What a fixed filter's limit counts.
enum WidthLimit { noLimit, sumsOfOneRow, sumsOfTwoRows, sumsOfRing };

template <class T, Layout layout, int side, WidthLimit limit>
[[gnu::always_inline]] inline StatusCode widthLimitError(int64_t width) {
    auto roundUp = [](int64_t n, int64_t multiple) { return (n + multiple - 1) & -multiple; };
    constexpr int sumSize = sizeof(T) == 1 ? 2 : 4;
    int64_t bytes = 0;
    if (limit != noLimit && targetLevel == levelMx) {
        constexpr int ofPixel = 4 * (layout.keepsAlpha ? 3 : 1), ring = limit == sumsOfRing ? 12 : 6;
        bytes = (side == 3 ? 3 : ring) * ofPixel * width;
    } else if (limit == sumsOfOneRow || limit == sumsOfTwoRows) {
        constexpr int rows = limit == sumsOfTwoRows ? 2 : 1;
        const int64_t pixels = roundUp(roundUp(width, 16) + (side - 1) * layout.channels, 16 * rows);
        bytes = rows * sumSize * layout.channels * pixels;
    } else if (limit == sumsOfRing) {
        bytes = 12 * sumSize * roundUp(layout.channels * width, 16);
    }
    return errorIf(bytes > INT32_MAX, vekStsMemAllocErr);
}

template <class T, Layout layout>
[[gnu::always_inline]] inline StatusCode boxWidthLimitError(int64_t width, RegionSize mask) {
    constexpr bool is8u = sizeof(T) == 1, is32f = sizeof(T) == 4;
    if (is8u && targetLevel != levelMx && mask.width == 3 && mask.height == 3) {
        return vekStsNoErr;
    }
    const bool floats =
        is32f || std::is_same_v<T, uint16_t> || (is8u && int64_t(mask.width) * mask.height > 8100);
    const int sumsOfColumn = layout.channels == 1 ? 1 : floats || targetLevel == levelMx ? 3 : 4;
    const int64_t bytes = 4 * sumsOfColumn * (width + mask.width + (is32f ? 1 : 2));
    const int64_t blockSize = floats ? bytes : (bytes + 15) & -16;
    return errorIf(blockSize > INT32_MAX, vekStsMemAllocErr);
}

} // namespace zelto::LEVEL
