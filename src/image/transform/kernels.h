#pragma once

#include "level/internals.h"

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
struct RealFftKernels : FftKernels {
    // With the value of point length / 2 in second place, not in the last.
    decltype(fwd) fwdDcNyquistFirst, invDcNyquistFirst;
};
// Of points in two planes, whose results are never scaled.
struct FftPlanesKernels {
    StatusCode (*planes)(const float* pSrcRe, const float* pSrcIm, float* pDstRe, float* pDstIm,
                         const FftSpec* pSpec, uint8_t* pBuffer);
    // From bit-reversed order.
    StatusCode (*corePlanes)(float* pSrcDstRe, float* pSrcDstIm, const FftSpec* pSpec, uint8_t* pBuffer);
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
struct TransformKernels {
    RealFftKernels fftReal;
    FftKernels fftComplex;
    FftPlanesKernels fftFwd, fftInv;
    DctKernels dct;
};

// What Fourier transforms of many points are made of. These passes neither scale nor check their arguments.
// Blocks are four real parts and the four imaginary ones.
struct FftPassKernels {
    // Of every eighth point, from each of the first four on: four transforms in blocks. Eight of them are
    // joined four points at a time, up to `count`, by the spec for all points.
    StatusCode (*stride8Columns)(const float* pSrc, float* pDst, const FftSpec* pSpec);
    StatusCode (*stride8ColumnsPlanes)(const float* pSrcRe, const float* pSrcIm, float* pDst,
                                       const FftSpec* pSpec);
    void (*radix8Combine)(const float* pSrc, float* pDst, int64_t count, const FftSpec* pSpec);
    void (*radix8CombinePlanes)(const float* pSrc, float* pDstRe, float* pDstIm, int64_t count,
                                const FftSpec* pSpec);
    // Joins neighbouring transforms, of 16 points each or more, until one is left, by the spec for that.
    void (*largeOrderPass)(float* pSrcDst, int64_t blockLength, const FftSpec* pSpec);
    // Joins each of `groups` pairs of transforms of `width` points, all in blocks, by the same factors.
    void (*largePassRadix2)(const float* pSrc, float* pDst, int64_t width, int64_t groups,
                            const float* pFactors);
};
template <class T>
struct BitReversalOf {
    void (*bitReverseInPlace)(T* pSrcDst, int64_t n);
    void (*bitReverseCopy)(const T* pSrc, T* pDst, int64_t n);
};
struct FftPieces : BitReversalOf<float>, BitReversalOf<double>, BitReversalOf<Complex<double>> {
    FftPassKernels fftFwd, fftInv;
    // Columns of two planes, a multiple of four, to blocks and back. The rows of planes lie `step` floats
    // apart.
    void (*fftTileGatherPlanes)(const float* pRe, const float* pIm, float* pTile, int64_t step, int64_t rows,
                                int64_t columns);
    void (*fftTileScatterPlanes)(float* pRe, float* pIm, const float* pTile, int64_t step, int64_t rows,
                                 int64_t columns);
    StatusCode (*mulConstInPlace32f)(float factor, float* pSrcDst, int32_t len);
};

// 8 x 8 pixels without gaps, from their cosine transform.
struct DctBlockKernels {
    StatusCode (*dct8x8Inv)(const float* pSrc, float* pDst);
};

} // namespace zelto

ACCESSOR(DctBlockKernels, dctBlockKernels)
ACCESSOR(FftPieces, fftPieces)
ACCESSOR(TransformKernels, transformKernels)
