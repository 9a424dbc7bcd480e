// What filters with a kernel of the caller's have in common.
#pragma once

#include "image/region.h"

namespace zelto::LEVEL {

// Levels have their own ways to add up and to round. But where a kernel, its sums or a region don't suit
// vectors, all give the baseline's results.
inline bool asBaseline(int64_t elementsInRow, RegionSize kernel) {
    return targetLevel == levelMx || kernel.width < 3 || elementsInRow < 16;
}

template <Layout layout, class T>
struct Convolution {
    const T* src;
    int64_t srcStep;
    T* dst;
    int64_t dstStep;
    RegionSize size, kernel;
    RegionPoint anchor;

    StatusCode stepError() const {
        constexpr int64_t pixel = layout.channels * sizeof(T);
        return errorIf(srcStep < (int64_t(size.width) + kernel.width - 1) * pixel ||
                           dstStep < size.width * pixel,
                       vekStsStepErr);
    }

    // The kernel is mirrored: its last tap meets the first pixel of a window.
    Region<T> region() const {
        const int64_t step = wholeElements<T>(srcStep), left = int64_t(anchor.x) - kernel.width + 1;
        const T* first = rowAt(src, step, int64_t(anchor.y) - kernel.height + 1) + left * layout.channels;
        return regionOf(first, step, dst, wholeElements<T>(dstStep), size, layout);
    }
    int64_t taps() const { return int64_t(kernel.width) * kernel.height; }
};

} // namespace zelto::LEVEL
