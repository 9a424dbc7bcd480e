// Resizing images of every type and layout: the kernels in one table, and the call that picks one.
#include "image/resize/kernels.h"
#include "image/resize/resize.h"

namespace zelto::LEVEL {

// Picks and runs a resize kernel for any supported element type, layout and mode. Each slot is a
// plain function that looks up its kernel table when called and passes the state on, so the slots
// can stand in constant arrays. A mode selects a stretch of slots, and the data type plus the kind
// of channels selects one in it. The positions are fixed numbers, so the order of the arrays, the
// offsets and the data type codes must change together.
template <auto table, class T>
static const EveryLayout<ResizeKernel>& kernelsOf() {
    // One table serves all element types; the cast selects the part that holds the kernels of T.
    return static_cast<const ResizeKernelsOf<T>*>(table())->kernels;
}

// Slots for one channel or planes, for four channels, and for several in any layout.
template <auto table, class T>
static void oneChannel(const ResizeState& state) {
    kernelsOf<table, T>().c1(state);
}

template <auto table, class T>
static void fourChannels(const ResizeState& state) {
    kernelsOf<table, T>().c4(state);
}

// Four channels processed take c4; four in a pixel with fewer processed take ac4; the rest take
// c3. The first test must come first, because isAC4 is also true for plain four-channel pixels.
template <auto table, class T>
static void severalChannels(const ResizeState& state) {
    const EveryLayout<ResizeKernel>& all = kernelsOf<table, T>();
    const bool isAC4 = state.channelsInPixel == 4;
    (state.channelsProcessed == 4 ? all.c4 : isAC4 ? all.ac4 : all.c3)(state);
}

// The order is that of dataType: 0, 1, 2, then 3 for int16_t. It stands last so that groups
// without it keep the other positions.
#define MOST_TYPES(slot, table) slot<table, uint8_t>, slot<table, uint16_t>, slot<table, float>
#define ALL_TYPES(slot, table) MOST_TYPES(slot, table), slot<table, int16_t>

// Nearest has three groups of four, hence linear begins at 12, cubic at 20 and Lanczos at 28. The
// groups from 36 on have three types each, and kernelsFor doesn't return them.
const ResizeKernel* resizeKernelTables() {
    static constexpr ResizeKernel slots[48] = {
        ALL_TYPES(severalChannels, nearestKernels),          // 0
        ALL_TYPES(oneChannel, nearestKernels),               // 4
        ALL_TYPES(fourChannels, nearestKernels),             // 8
        ALL_TYPES(severalChannels, linearKernels),           // 12
        ALL_TYPES(oneChannel, linearKernels),                // 16
        ALL_TYPES(severalChannels, cubicKernels),            // 20
        ALL_TYPES(oneChannel, cubicKernels),                 // 24
        ALL_TYPES(severalChannels, lanczosKernels),          // 28
        ALL_TYPES(oneChannel, lanczosKernels),               // 32
        MOST_TYPES(severalChannels, lagrangeCubicKernels),   // 36
        MOST_TYPES(oneChannel, lagrangeCubicKernels),        // 39
        MOST_TYPES(severalChannels, borderedLanczosKernels), // 42
        MOST_TYPES(oneChannel, borderedLanczosKernels),      // 45
    };
    return slots;
}

// Those of a mode, four for several channels and four for one; null if there is no such mode.
static const ResizeKernel* kernelsFor(int32_t mode) {
    static constexpr ResizeKernel means[] = {ALL_TYPES(severalChannels, areaKernels),
                                             ALL_TYPES(oneChannel, areaKernels)};
    switch (mode) {
    case resizeModeNearest:
        return resizeKernelTables();
    case resizeModeLinear:
        return resizeKernelTables() + 12;
    case resizeModeCubic:
    case resizeModeBSpline:
    case resizeModeCatmullRom:
    case resizeModeB05C03:
        return resizeKernelTables() + 20;
    case resizeModeLanczos:
        return resizeKernelTables() + 28;
    case resizeModeSuper:
        return means;
    default:
        return nullptr;
    }
}

// Takes the inverse factors and offsets as they are and maps nothing itself. x0 and y0 are the
// first destination pixel, and the images are given by their origins.
StatusCode resizeMain(const void* pSrc, RegionSize srcSize, int32_t srcStep, void* pDst, int32_t dstStep,
                      int32_t x0, int32_t y0, int32_t width, int32_t height, double invXFactor,
                      double invYFactor, double xOffset, double yOffset, double superScale, int32_t mode,
                      uint8_t* pBuffer, int32_t channelsInPixel, int32_t channelsProcessed, int32_t dataType,
                      int32_t planar) {
    // An unknown type or an empty rectangle writes nothing and still returns vekStsNoErr, as does
    // an unknown mode below.
    if (dataType < 0 || dataType > 3 || width < 1 || height < 1) {
        return vekStsNoErr;
    }
    const bool isOne = planar == 1 || channelsProcessed == 1;
    const ResizeKernel* const kernels = kernelsFor(mode);
    if (!kernels) {
        return vekStsNoErr;
    }

    const int64_t size = dataType == 0 ? 1 : dataType == 2 ? 4 : 2;
    ResizeState state = {
        .x = {srcSize.width, x0, width, invXFactor, xOffset, 0, 0},
        .y = {srcSize.height, y0, height, invYFactor, yOffset, 0, 0},
        .mode = mode,
        .superScale = superScale,
        .buffer = pBuffer,
        .planes = planar != 1              ? 1
                  : channelsProcessed == 4 ? 4
                                           : 3,
        .src = {pSrc},
        .dst = {pDst},
        .srcStep = srcStep,
        .dstStep = dstStep,
        .channelsInPixel = channelsInPixel,
        .channelsProcessed = channelsProcessed,
        .leftColumns = 0,
        .topRows = 0,
    };
    // In bytes: y0 = 2, dstStep = 400 and x0 = 5 with four floats a pixel give 800 + 80 = 880. The
    // cast keeps the product of row and step from overflowing 32 bits.
    const int64_t first = int64_t(y0) * dstStep + x0 * size * (isOne ? 1 : channelsInPixel);
    for (int i = 0; i < state.planes; ++i) {
        // For planes, pSrc and pDst point to arrays of pointers, which replace the ones set above
        // before the offset is added.
        if (planar == 1) {
            state.src[i] = static_cast<const void* const*>(pSrc)[i];
            state.dst[i] = static_cast<void* const*>(pDst)[i];
        }
        state.dst[i] = static_cast<char*>(state.dst[i]) + first;
    }
    // Only nearest has a third group at 8; in linear that offset would land in the cubic slots.
    // Other modes find their four-channel kernel through severalChannels.
    const bool isFour = mode == resizeModeNearest && channelsProcessed == 4;
    kernels[dataType + (isOne ? 4 : isFour ? 8 : 0)](state);
    return vekStsNoErr;
}

} // namespace zelto::LEVEL
