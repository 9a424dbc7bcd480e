// The families' functions that no export reaches: other types, layouts and rules of what exports do. An
// accessor of internals.inc gives the running level's table of them, so that a further one costs a member
// here and an initialiser in its family's source. They check their arguments as exports do.
//
// The linker leaves out of a library or program what it doesn't call.
#pragma once

#include "image/resize/state.h"
#include "zelto.h"

#include <type_traits>

namespace zelto {

template <class S, class D, class... Parameters>
using ImageFunction = StatusCode (*)(const S* pSrc, int32_t srcStep, D* pDst, int32_t dstStep,
                                     RegionSize roiSize, Parameters... parameters);

// One function for each layout.
template <class Function>
struct EveryLayout {
    Function c1, c3, c4, ac4;
};
template <class T, class... Parameters>
using Layouts = EveryLayout<ImageFunction<T, T, Parameters...>>;

template <class T, class... Parameters>
using VectorFunction = StatusCode (*)(const T* pSrc, T* pDst, int32_t len, Parameters... parameters);

template <class T>
struct Complex {
    T re, im;
};

// What takes a pointer here takes a number for each channel, but for alpha.
template <class T>
struct ThresholdsOf {
    Layouts<T, const T*, const T*> gtVal, ltVal;                   // thresholds, values
    Layouts<T, const T*> gt, lt;                                   // thresholds, which replace what is beyond
    Layouts<T, const T*, const T*, const T*, const T*> ltValGTVal; // upper thresholds, values, lower ones
};
struct ThresholdKernels : ThresholdsOf<uint8_t>,
                          ThresholdsOf<int16_t>,
                          ThresholdsOf<uint16_t>,
                          ThresholdsOf<float> {};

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
template <class S, class D = int16_t>
struct WideDerivativesOf {
    ImageFunction<S, D> laplace3x3, laplace5x5, prewittVert, sobelHoriz, sobelVert, cross3x3, firstHoriz5x5,
        firstVert5x5, secondHoriz5x5, secondVert5x5, cross5x5;
};
struct FixedFilterKernels : MeansOf<uint8_t>,
                            MeansOf<int16_t>,
                            MeansOf<uint16_t>,
                            DifferencesOf<uint8_t>,
                            DifferencesOf<int16_t>,
                            DerivativesOf<uint8_t, int16_t>,
                            DerivativesOf<int8_t, int16_t>,
                            WideDerivativesOf<uint8_t>,
                            WideDerivativesOf<int8_t> {};
// The baseline has none.
struct FixedFilterKernels32f : MeansOf<float>, DifferencesOf<float>, DerivativesOf<float, float> {};

template <class T>
struct BoxesOf {
    Layouts<T, RegionSize, RegionPoint> box; // mask, anchor
};
struct BoxKernels : BoxesOf<uint8_t>, BoxesOf<int16_t>, BoxesOf<uint16_t>, BoxesOf<float> {};

struct ConvolutionKernels {
    Layouts<float, const float*, RegionSize, RegionPoint> filter; // taps, their number, anchor
};

// What one row of a source gives to sums in memory: the products of `count` elements with the first tap of a
// kernel's row, and of the same channels to their right with its others. They are added to the sums or,
// without `accumulate`, take their place.
template <class T>
struct KernelRowsOf {
    void (*accumulateKernelRow)(const T* pSrc, float* pSums, int64_t count, const float* pTaps,
                                int32_t kernelWidth, bool accumulate);
    // For the sums of two rows of a result, of which the upper ones are always added to. pTaps holds two rows
    // of the kernel: the first is for the lower sums.
    void (*accumulateKernelRowPair)(const T* pSrc, float* pUpperSums, float* pLowerSums, int64_t count,
                                    const float* pTaps, int32_t kernelWidth, bool accumulateLower);
};
template <class T>
struct EveryKernelRowOf {
    KernelRowsOf<T> c1, c3, c4;
};
struct KernelRows : EveryKernelRowOf<uint8_t>, EveryKernelRowOf<int16_t>, EveryKernelRowOf<uint16_t> {
    // Exact sums, for kernels of integers: along rows of `width` pixels...
    void (*intFilterRowAcc_8u_C3)(const uint8_t* pSrc, int32_t* pSums, int32_t width, const int16_t* pTaps,
                                  int32_t kernelWidth, bool accumulate);
    // ... and down columns, for one row of sums or two, whatever the layout.
    void (*intFilterColAcc_8u)(const uint8_t* pSrc, int32_t* pSums, int32_t width, const int16_t* pTaps,
                               int32_t kernelHeight, bool accumulate, int32_t srcStep);
    void (*intFilterColAcc2_8u)(const uint8_t* pSrc, int32_t* pSums, int32_t width, const int16_t* pTaps,
                                int32_t kernelHeight, bool accumulate, int32_t srcStep, int32_t sumsStep);
};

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

// The rules of thresholds for vectors.
template <class T>
struct VecThresholdsOf {
    VectorFunction<T, T> lt, gt, absLT, absGT; // a level, which replaces what is beyond
    VectorFunction<T, T, T> ltVal, gtVal;      // level, value
    VectorFunction<T, T, T, T, T> ltValGTVal;  // lower level, value, upper ones
};
// For vectors of complex elements, by their magnitudes.
template <class T>
struct ComplexThresholdsOf {
    VectorFunction<T, T> lt, gt;
    VectorFunction<T, T, Complex<T>> ltVal, gtVal;
};
struct VecThresholdKernels : VecThresholdsOf<int16_t>,
                             VecThresholdsOf<int32_t>,
                             VecThresholdsOf<float>,
                             VecThresholdsOf<double>,
                             ComplexThresholdsOf<int16_t>,
                             ComplexThresholdsOf<float>,
                             ComplexThresholdsOf<double> {};

// Takes each channel through its table, which all lie back to back, from the least value of a pixel on.
template <class T>
struct LookUpsOf {
    Layouts<T, const std::make_unsigned_t<T>*> lut;
};
struct LutObject : LookUpsOf<uint8_t>, LookUpsOf<int16_t>, LookUpsOf<uint16_t> {};

struct MinMaxObject {
    // A number for each channel, but for alpha.
    using Extreme = StatusCode (*)(const uint8_t* pSrc, int32_t srcStep, RegionSize roiSize,
                                   uint8_t* pExtreme);
    using Extremes = StatusCode (*)(const uint8_t* pSrc, int32_t srcStep, RegionSize roiSize, uint8_t* pMin,
                                    uint8_t* pMax);
    EveryLayout<Extreme> min, max;
    EveryLayout<Extremes> minMax;
    // Also where it is first.
    StatusCode (*minIndex)(const uint8_t* pSrc, int32_t srcStep, RegionSize roiSize, uint8_t* pMin,
                           int32_t* pIndexX, int32_t* pIndexY);
    decltype(minIndex) maxIndex;
    // The first pixel whose first channel has the value, or count.
    EveryLayout<StatusCode (*)(const uint8_t* pSrc, uint32_t count, uint8_t value, uint32_t* pIndex)>
        findValue;
};

template <class T>
struct NearestOf {
    EveryLayout<ResizeKernel> nearest;
};
struct NearestKernels : NearestOf<uint8_t>, NearestOf<uint16_t>, NearestOf<int16_t>, NearestOf<float> {};

template <class T>
struct LinearOf {
    EveryLayout<ResizeKernel> linear;
};
struct LinearKernels : LinearOf<uint8_t>, LinearOf<uint16_t>, LinearOf<int16_t>, LinearOf<float> {};

template <class T>
struct ResizeTapsOf {
    EveryLayout<ResizeKernel> cubic, lanczos;
};
struct ResizeTapKernels : ResizeTapsOf<uint8_t>,
                          ResizeTapsOf<uint16_t>,
                          ResizeTapsOf<int16_t>,
                          ResizeTapsOf<float> {};

template <class T>
struct LagrangeCubicOf {
    EveryLayout<ResizeKernel> lagrangeCubic;
};
struct LagrangeCubicKernels : LagrangeCubicOf<uint8_t>, LagrangeCubicOf<uint16_t>, LagrangeCubicOf<float> {};

template <class T>
struct BorderedLanczosOf {
    EveryLayout<ResizeKernel> borderedLanczos;
};
struct BorderedLanczosKernels : BorderedLanczosOf<uint8_t>,
                                BorderedLanczosOf<uint16_t>,
                                BorderedLanczosOf<float> {};

template <class T>
struct ReductionsOf {
    EveryLayout<ResizeKernel> byArea;
};
struct ReductionKernels : ReductionsOf<uint8_t>,
                          ReductionsOf<uint16_t>,
                          ReductionsOf<int16_t>,
                          ReductionsOf<float> {};

} // namespace zelto

extern "C" {
const zelto::LinearKernels* linearKernels();
const zelto::NearestKernels* nearestKernels();

// A resize of any type and layout; what it doesn't know writes nothing. With planar 1, pSrc and pDst lead to
// the addresses of three or four planes. dataType: 0 8u, 1 16u, 2 32f, 3 16s.
StatusCode resizeMain(const void* pSrc, RegionSize srcSize, int32_t srcStep, void* pDst, int32_t dstStep,
                      int32_t x0, int32_t y0, int32_t width, int32_t height, double invXFactor,
                      double invYFactor, double xOffset, double yOffset, double superScale, int32_t mode,
                      uint8_t* pBuffer, int32_t channelsInPixel, int32_t channelsProcessed, int32_t dataType,
                      int32_t planar);
// Its 48 kernels, each for one type.
const zelto::ResizeKernel* resizeKernelTables();

const zelto::BorderedLanczosKernels* borderedLanczosKernels();
const zelto::LutObject* lutObject();
const zelto::MinMaxObject* minMaxObject();
const zelto::VecThresholdKernels* vecThresholdKernels();
const zelto::FixedFilterKernels* fixedFilterKernels();
const zelto::FixedFilterKernels32f* fixedFilterKernels32f();
const zelto::BoxKernels* boxKernels();
const zelto::LagrangeCubicKernels* lagrangeCubicKernels();
const zelto::ConvolutionKernels* convolutionKernels();
const zelto::KernelRows* kernelRows();
const zelto::MorphologyKernels* morphologyKernels();
const zelto::MedianKernels* medianKernels();
const zelto::ColourMedianKernels* colourMedianKernels();
const zelto::ResizeTapKernels* resizeTapKernels();
const zelto::ReductionKernels* reductionKernels();
const zelto::ThresholdKernels* thresholdKernels();
}
