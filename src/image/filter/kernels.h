#pragma once

#include "level/internals.h"

namespace zelto {

template <class T>
struct MeansOf {
    Layouts<T> gauss3x3, gauss5x5, lowpass3x3, lowpass5x5;
};
template <class T>
struct DifferencesOf {
    Layouts<T> hipass3x3, hipass5x5, laplace5x5, sharpen3x3, prewittHoriz, prewittVert, sobelHoriz, sobelVert;
};
// A column of weights times a row of them, for one channel: derivatives down the columns (Horiz) or along the
// rows (Vert), and derivatives of those.
template <class S, class D>
struct DerivativesOf {
    ImageFunction<S, D> scharrHoriz, scharrVert, secondHoriz3x3, secondVert3x3;
};
template <class S, class D>
struct WideDerivativesOf {
    ImageFunction<S, D> firstHoriz5x5, firstVert5x5, secondHoriz5x5, secondVert5x5, cross5x5,
        firstHorizSecondVert5x5, secondHorizFirstVert5x5, secondHorizSecondVert5x5;
    ImageFunction<S, D> smooth5x5; // of uint8_t up to 65280, in the bits of an int16_t
};
// What differences are where elements have no room for them.
template <class S>
struct WideDifferencesOf {
    ImageFunction<S, int16_t> laplace3x3, laplace5x5, prewittVert, sobelHoriz, sobelVert, cross3x3;
};
struct FixedFilterKernels : MeansOf<uint8_t>,
                            MeansOf<int16_t>,
                            MeansOf<uint16_t>,
                            DifferencesOf<uint8_t>,
                            DifferencesOf<int16_t>,
                            DerivativesOf<uint8_t, int16_t>,
                            DerivativesOf<int8_t, int16_t>,
                            WideDerivativesOf<uint8_t, int16_t>,
                            WideDerivativesOf<int8_t, int16_t>,
                            WideDifferencesOf<uint8_t>,
                            WideDifferencesOf<int8_t> {};
// The baseline has none.
struct FixedFilterKernels32f : MeansOf<float>,
                               DifferencesOf<float>,
                               DerivativesOf<float, float>,
                               WideDerivativesOf<float, float> {};

template <class T>
struct BoxesOf {
    Layouts<T, RegionSize, RegionPoint> box; // mask, anchor
};
struct BoxKernels : BoxesOf<uint8_t>, BoxesOf<int16_t>, BoxesOf<uint16_t>, BoxesOf<float> {};

template <class T>
struct MorphologyOf {
    Layouts<T> dilate3x3, erode3x3;
};
struct MorphologyKernels : MorphologyOf<uint8_t>, MorphologyOf<uint16_t> {};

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

struct ConvolutionKernels {
    Layouts<float, const float*, RegionSize, RegionPoint> filter; // taps, their number, anchor
};

// What one row of a source gives to sums in memory: the products of `count` elements with the first tap of a
// kernel's row, and of the same channels to their right with its others. They are added to the sums or,
// without `accumulate`, take their place.
template <class T>
struct KernelRowsOf {
    StatusCode (*accumulateKernelRow)(const T* pSrc, float* pSums, int32_t count, const float* pTaps,
                                      int32_t kernelWidth, bool accumulate);
    // For the sums of two rows of a result, of which the upper ones are always added to. pTaps holds two rows
    // of the kernel: the first is for the lower sums.
    StatusCode (*accumulateKernelRowPair)(const T* pSrc, float* pUpperSums, float* pLowerSums, int32_t count,
                                          const float* pTaps, int32_t kernelWidth, bool accumulateLower);
};
template <class T>
struct EveryKernelRowOf {
    KernelRowsOf<T> c1, c3, c4;
};
struct KernelRows : EveryKernelRowOf<uint8_t>, EveryKernelRowOf<int16_t>, EveryKernelRowOf<uint16_t> {
    // Exact sums, for kernels of integers: along rows of `width` pixels...
    StatusCode (*intFilterRowAcc_8u_C3)(const uint8_t* pSrc, int32_t* pSums, int32_t width,
                                        const int16_t* pTaps, int32_t kernelWidth, bool accumulate);
    // ... and down columns, for one row of sums or two, whatever the layout.
    StatusCode (*intFilterColAcc_8u)(const uint8_t* pSrc, int32_t* pSums, int32_t width, const int16_t* pTaps,
                                     int32_t kernelHeight, bool accumulate, int32_t srcStep);
    StatusCode (*intFilterColAcc2_8u)(const uint8_t* pSrc, int32_t* pSums, int32_t width,
                                      const int16_t* pTaps, int32_t kernelHeight, bool accumulate,
                                      int32_t srcStep, int32_t sumsStep);
};

} // namespace zelto

ACCESSOR(BoxKernels, boxKernels)
ACCESSOR(ColourMedianKernels, colourMedianKernels)
ACCESSOR(ConvolutionKernels, convolutionKernels)
ACCESSOR(FixedFilterKernels, fixedFilterKernels)
ACCESSOR(FixedFilterKernels32f, fixedFilterKernels32f)
ACCESSOR(KernelRows, kernelRows)
ACCESSOR(MedianKernels, medianKernels)
ACCESSOR(MorphologyKernels, morphologyKernels)
