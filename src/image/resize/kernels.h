#pragma once

#include "core/internals.h"
#include "image/resize/state.h"

namespace zelto {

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

ACCESSOR(BorderedLanczosKernels, borderedLanczosKernels)
ACCESSOR(LagrangeCubicKernels, lagrangeCubicKernels)
ACCESSOR(LinearKernels, linearKernels)
ACCESSOR(NearestKernels, nearestKernels)
ACCESSOR(ReductionKernels, reductionKernels)
ACCESSOR(ResizeTapKernels, resizeTapKernels)

// A resize of any type and layout; what it doesn't know writes nothing. With planar 1, pSrc and pDst lead to
// the addresses of three or four planes. dataType: 0 8u, 1 16u, 2 32f, 3 16s.
extern "C" StatusCode resizeMain(const void* pSrc, RegionSize srcSize, int32_t srcStep, void* pDst,
                                 int32_t dstStep, int32_t x0, int32_t y0, int32_t width, int32_t height,
                                 double invXFactor, double invYFactor, double xOffset, double yOffset,
                                 double superScale, int32_t mode, uint8_t* pBuffer, int32_t channelsInPixel,
                                 int32_t channelsProcessed, int32_t dataType, int32_t planar);
AT_LEVEL(resizeMain)

// Its 48 kernels, each for one type.
ACCESSOR(ResizeKernel, resizeKernelTables)
