#pragma once

#include "level/internals.h"

namespace zelto {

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

struct SetKernels {
    StatusCode (*set32fWrapper)(float val, float* pDst, int32_t len);
    StatusCode (*set64Kernel)(uint64_t val, uint64_t* pDst, int32_t len);
    StatusCode (*set128Kernel)(const uint64_t val[2], uint64_t* pDst, int32_t len); // pairs
};
struct ShiftKernels {
    StatusCode (*rShiftCKernel_16s)(const int16_t* pSrc, int32_t val, int16_t* pDst, int32_t len);
};
struct AbsKernels {
    VectorFunction<float> absKernel_32f;
    VectorFunction<double> absKernel_64f;
};

// Sums of at least one element, and how they become integers: times 2^-scaleFactor, in the caller's rounding
// mode. Nothing is checked.
struct SumKernels {
    void (*sumKernel_64f)(const double* pSrc, int32_t len, double* pSum);
    void (*sumKernel_16s)(const int16_t* pSrc, double* pSum, int32_t len);
    void (*sumKernel_16sc)(const Complex<int16_t>* pSrc, Complex<double>* pSum, int32_t len);
    void (*sumKernel_32fc)(const Complex<float>* pSrc, int32_t len, Complex<double>* pSum);
    decltype(sumKernel_32fc) sumBlockedKernel_32fc; // in floats: faster, less exact
    void (*sumKernel_64fc)(const Complex<double>* pSrc, int32_t len, Complex<double>* pSum);
    int32_t (*scaleRound_64f32s)(const double* pSum, int32_t scaleFactor);
    void (*scaleRound_64fc32sc)(const Complex<double>* pSum, Complex<int32_t>* pResult, int32_t scaleFactor);
};

// pSrc1 has the divisors. With zeros among them the status is vekStsDivByZero.
struct DivisionKernels {
    template <class T, class... Parameters>
    using Function = StatusCode (*)(const T* pSrc1, const T* pSrc2, T* pDst, int32_t len, Parameters...);

    Function<float> divKernel_32f;
    Function<double> divKernel_64f;
    Function<Complex<float>> divKernel_32fc;
    Function<Complex<double>> divKernel_64fc;
    StatusCode (*constDivKernel_32f)(const float* pSrc, float value, float* pDst,
                                     int32_t len); // value / pSrc
    Function<Complex<int16_t>, int32_t> divKernel_16sc_Sfs;
    StatusCode (*divCKernel_16sc_Sfs)(const Complex<int16_t>* pSrc, Complex<int16_t> value,
                                      Complex<int16_t>* pDst, int32_t len, int32_t scaleFactor);
    StatusCode (*constDivKernel_16u)(const uint16_t* pSrc, uint16_t value, uint16_t* pDst, int32_t len);
    StatusCode (*divKernel_32s16s_Sfs)(const int16_t* pSrc1, const int32_t* pSrc2, int16_t* pDst, int32_t len,
                                       int32_t scaleFactor);
};

// Integers take a RoundingMode and are scaled by 2 to the power of minus scaleFactor. 16f are floats of 16
// bits, which know no halves away from zero.
struct VectorConversions {
    template <class S, class D, class... Parameters>
    using Function = StatusCode (*)(const S* pSrc, D* pDst, int32_t len, Parameters... parameters);
    template <class S, class D>
    using Scaled = Function<S, D, RoundingMode, int32_t>; // rndMode, scaleFactor

    Function<int8_t, float> convert8sTo32f;
    Function<uint8_t, float> convert8uTo32f;
    Function<int16_t, float> convert16sTo32f;
    Function<uint16_t, float> convert16uTo32f;
    Function<int32_t, float> convert32sTo32f;
    Function<int32_t, double> convert32sTo64f;

    Scaled<float, int8_t> convert32fTo8s;
    Scaled<float, uint8_t> convert32fTo8u;
    Scaled<float, int16_t> convert32fTo16s;
    Scaled<float, uint16_t> convert32fTo16u;
    Scaled<float, int32_t> convert32fTo32s;
    Scaled<double, int32_t> convert64fTo32s;
    Function<int64_t, int32_t, int32_t> convertHalfAwaySfs_64s32s; // scaleFactor from 1 to 32

    Function<int16_t, uint16_t, RoundingMode> convert16sTo16f;
    Scaled<uint16_t, int16_t> convert16fTo16s;
    Function<uint16_t, float> convert16fTo32f;
    Function<float, uint16_t, RoundingMode> convert32fTo16f;
};

} // namespace zelto

ACCESSOR(AbsKernels, absKernels)
ACCESSOR(DivisionKernels, divisionKernels)
ACCESSOR(SetKernels, setKernels)
ACCESSOR(ShiftKernels, shiftKernels)
ACCESSOR(SumKernels, sumKernels)
ACCESSOR(VecThresholdKernels, vecThresholdKernels)
ACCESSOR(VectorConversions, vectorConversions)
