#pragma once

#include "core/internals.h"

namespace zelto {

template <class T>
struct MediansOf {
    Layouts<T, RegionSize, RegionPoint> median; // mask, anchor
    // Of a pixel and its next one or two neighbours above, below, to the left and to the right.
    Layouts<T> cross3x3, cross5x5;
    // Of any number of channels, of which the last may be left as it is. pSrc is the mask's first pixel.
    ImageFunction<T, T, RegionSize, int32_t, int32_t> histogram; // mask, channels, skipLast
};
struct MedianKernels : MediansOf<uint8_t>, MediansOf<int16_t>, MediansOf<uint16_t> {};
struct ColourMedianKernels {
    ImageFunction<uint8_t, uint8_t, int32_t> median_8u_C3; // mask
    ImageFunction<int16_t, int16_t, int32_t> median_16s_C3;
};

} // namespace zelto

ACCESSOR(ColourMedianKernels, colourMedianKernels)
ACCESSOR(MedianKernels, medianKernels)
