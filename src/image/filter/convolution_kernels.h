#pragma once

#include "core/internals.h"

namespace zelto {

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

ACCESSOR(ConvolutionKernels, convolutionKernels)
ACCESSOR(KernelRows, kernelRows)
