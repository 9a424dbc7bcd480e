#pragma once

#include "core/internals.h"
#include "image/resize/state.h"

namespace zelto {

// What fills the rectangle of a call by one method, for each type and layout.
template <class T>
struct ResizeKernelsOf {
    EveryLayout<ResizeKernel> kernels;
};
template <class... T>
struct ResizeKernels : ResizeKernelsOf<T>... {
    static constexpr ResizeKernels from(auto kernelsOf) { return {kernelsOf.template operator()<T>()...}; }
};
using ResizeOfAllTypes = ResizeKernels<uint8_t, uint16_t, float, int16_t>;
using ResizeOfMostTypes = ResizeKernels<uint8_t, uint16_t, float>;

} // namespace zelto

ACCESSOR(ResizeOfAllTypes, nearestKernels)
ACCESSOR(ResizeOfAllTypes, linearKernels)
ACCESSOR(ResizeOfAllTypes, cubicKernels)
ACCESSOR(ResizeOfAllTypes, lanczosKernels)
ACCESSOR(ResizeOfAllTypes, areaKernels)
ACCESSOR(ResizeOfMostTypes, lagrangeCubicKernels)
ACCESSOR(ResizeOfMostTypes, borderedLanczosKernels)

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
