#pragma once

#include "image/resize/state.h"
#include "level/internals.h"

#include <type_traits>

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

// The steps of reducing by area. Sums have 32 bits and lie like the pixels that they are of; with AC4 there
// is none of alpha.
template <class T>
struct RowAccumulatorsOf {
    using Sum = std::conditional_t<std::is_same_v<T, float>, float, int32_t>;
    EveryLayout<void (*)(const T* pSrc, int32_t srcStep, int32_t pixelCount, int32_t rowCount, Sum* pSums)>
        superAccumulateRows;
};
// Floats of one channel by boxes of a fixed size, each mean in one go. srcWidth counts the columns that boxes
// cover.
using SuperBox = void (*)(const float* pSrc, float* pDst, int32_t srcStep, int32_t dstStep, int32_t srcWidth,
                          int32_t dstHeight, double superScale);
struct SuperKernels : RowAccumulatorsOf<uint8_t>,
                      RowAccumulatorsOf<uint16_t>,
                      RowAccumulatorsOf<int16_t>,
                      RowAccumulatorsOf<float> {
    // Repeats the first pixel of a row of sums `left` times before it and the last one behind it, in place.
    EveryLayout<void (*)(void* pRow, int32_t width, int32_t left, int32_t right)> extendRow32;
    // 2, 4, 8 or 16 columns by 2, 4, 8 or 16 rows.
    const SuperBox* superPow2Table;
};

} // namespace zelto

ACCESSOR(ResizeOfAllTypes, nearestKernels)
ACCESSOR(ResizeOfAllTypes, linearKernels)
ACCESSOR(ResizeOfAllTypes, cubicKernels)
ACCESSOR(ResizeOfAllTypes, lanczosKernels)
ACCESSOR(ResizeOfAllTypes, areaKernels)
ACCESSOR(SuperKernels, superKernels)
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
