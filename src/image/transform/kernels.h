#pragma once

#include "core/internals.h"

struct FftSpec;
struct DctSpec;

namespace zelto {

// Transforms of vectors: of 2^order real values to their packed spectrum, as a row of an image, or of complex
// points, which are pairs of floats. A spec belongs to the level that made it.
struct FftKernels {
    StatusCode (*getSize)(int32_t order, int32_t flag, int32_t hint, int32_t* pSpecBytes, int32_t* pInitBytes,
                          int32_t* pWorkBytes);
    StatusCode (*init)(FftSpec** ppSpec, int32_t order, int32_t flag, int32_t hint, uint8_t* pSpecMemory,
                       uint8_t* pInitMemory);
    StatusCode (*initAlloc)(FftSpec** ppSpec, int32_t order, int32_t flag, int32_t hint);
    StatusCode (*free)(FftSpec* pSpec);
    StatusCode (*getBufSize)(const FftSpec* pSpec, int32_t* pBytes);
    StatusCode (*fwd)(const float* pSrc, float* pDst, const FftSpec* pSpec, uint8_t* pBuffer);
    decltype(fwd) inv;
};
struct DctKernels {
    StatusCode (*getSize)(int32_t len, int32_t hint, int32_t* pSpecBytes, int32_t* pInitBytes,
                          int32_t* pWorkBytes);
    StatusCode (*init)(DctSpec** ppSpec, int32_t len, int32_t hint, uint8_t* pSpecMemory,
                       uint8_t* pInitMemory);
    StatusCode (*initAlloc)(DctSpec** ppSpec, int32_t len, int32_t hint);
    StatusCode (*free)(DctSpec* pSpec);
    StatusCode (*getBufSize)(const DctSpec* pSpec, int32_t* pBytes);
    StatusCode (*fwd)(const float* pSrc, float* pDst, const DctSpec* pSpec, uint8_t* pBuffer);
};
// Of complex points in two planes, and in two steps: four transforms of every eighth point, in blocks of four
// real and four imaginary parts, then eight such transforms joined, for which the spec is that of all points.
// The functions for the two steps don't check their arguments.
struct SplitFftKernels {
    StatusCode (*planes)(const float* pSrcRe, const float* pSrcIm, float* pDstRe, float* pDstIm,
                         const FftSpec* pSpec, uint8_t* pBuffer);
    // From bit-reversed order.
    StatusCode (*corePlanes)(float* pSrcDstRe, float* pSrcDstIm, const FftSpec* pSpec, uint8_t* pBuffer);
    StatusCode (*stride8Columns)(const float* pSrc, float* pDst, const FftSpec* pSpec);
    StatusCode (*stride8ColumnsPlanes)(const float* pSrcRe, const float* pSrcIm, float* pDst,
                                       const FftSpec* pSpec);
    StatusCode (*radix8Combine)(const float* pSrc, float* pDst, int64_t count, const FftSpec* pSpec);
    StatusCode (*radix8CombinePlanes)(const float* pSrc, float* pDstRe, float* pDstIm, int64_t count,
                                      const FftSpec* pSpec);
};
template <class T>
struct BitReversalOf {
    void (*bitReverseInPlace)(T* pSrcDst, int64_t n);
    void (*bitReverseCopy)(const T* pSrc, T* pDst, int64_t n);
};
struct TransformKernels : BitReversalOf<float>, BitReversalOf<double>, BitReversalOf<Complex<double>> {
    FftKernels fftReal, fftComplex;
    SplitFftKernels fftFwd, fftInv;
    DctKernels dct;
    StatusCode (*mulConstInPlace32f)(float factor, float* pSrcDst, int32_t len);
};

// 8 x 8 pixels without gaps, from their cosine transform.
struct DctBlockKernels {
    StatusCode (*dct8x8Inv)(const float* pSrc, float* pDst);
};

} // namespace zelto

ACCESSOR(DctBlockKernels, dctBlockKernels)
ACCESSOR(TransformKernels, transformKernels)
