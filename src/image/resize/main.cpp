// Resizing images of every type and layout: the kernels in one table, and the call that picks one.
#include "image/resize/resize.h"
#include "level/internals.h"

namespace zelto::LEVEL {

// Slots for one channel or planes, for four channels, and for several in any layout. `kernels` is a member of
// the table that `table` gives.
template <auto table, auto kernels>
static void oneChannel(const ResizeState& state) {
    (table()->*kernels).c1(state);
}

// Just nearest neighbour has slots of this kind; for the other modes severalChannels finds the C4
// kernel itself.
template <auto table, auto kernels>
static void fourChannels(const ResizeState& state) {
    (table()->*kernels).c4(state);
}

template <auto table, auto kernels>
static void severalChannels(const ResizeState& state) {
    // The number of processed channels is asked first, since pixels of four channels can be C4 or
    // AC4. Four in a pixel but not all processed means AC4, and the rest is C3.
    const EveryLayout<ResizeKernel>& all = table()->*kernels;
    const bool isAC4 = state.channelsInPixel == 4;
    (state.channelsProcessed == 4 ? all.c4 : isAC4 ? all.ac4 : all.c3)(state);
}

// The sequence is that of dataType: 0 for uint8_t, 1 for uint16_t, 2 for float. EVERY_TYPE appends
// int16_t as 3, so that leaving it out moves none of the others.
#define ALL_BUT_16S(slot, table, KernelsOf, kernels)                                                         \
    slot<table, &KernelsOf<uint8_t>::kernels>, slot<table, &KernelsOf<uint16_t>::kernels>,                   \
        slot<table, &KernelsOf<float>::kernels>
#define EVERY_TYPE(slot, table, KernelsOf, kernels)                                                          \
    ALL_BUT_16S(slot, table, KernelsOf, kernels), slot<table, &KernelsOf<int16_t>::kernels>

// Positions matter, as kernelsFor and resizeMain reach slots by adding numbers. Groups have four
// slots up to 35 and three from 36 on; a new group in between would shift every start after it.
const ResizeKernel* resizeKernelTables() {
    static constexpr ResizeKernel slots[48] = {
        EVERY_TYPE(severalChannels, nearestKernels, NearestOf, nearest),                          // 0
        EVERY_TYPE(oneChannel, nearestKernels, NearestOf, nearest),                               // 4
        EVERY_TYPE(fourChannels, nearestKernels, NearestOf, nearest),                             // 8
        EVERY_TYPE(severalChannels, linearKernels, LinearOf, linear),                             // 12
        EVERY_TYPE(oneChannel, linearKernels, LinearOf, linear),                                  // 16
        EVERY_TYPE(severalChannels, resizeTapKernels, ResizeTapsOf, cubic),                       // 20
        EVERY_TYPE(oneChannel, resizeTapKernels, ResizeTapsOf, cubic),                            // 24
        EVERY_TYPE(severalChannels, resizeTapKernels, ResizeTapsOf, lanczos),                     // 28
        EVERY_TYPE(oneChannel, resizeTapKernels, ResizeTapsOf, lanczos),                          // 32
        ALL_BUT_16S(severalChannels, lagrangeCubicKernels, LagrangeCubicOf, lagrangeCubic),       // 36
        ALL_BUT_16S(oneChannel, lagrangeCubicKernels, LagrangeCubicOf, lagrangeCubic),            // 39
        ALL_BUT_16S(severalChannels, borderedLanczosKernels, BorderedLanczosOf, borderedLanczos), // 42
        ALL_BUT_16S(oneChannel, borderedLanczosKernels, BorderedLanczosOf, borderedLanczos),      // 45
    };
    return slots;
}

// Those of a mode, four for several channels and four for one; null if there is no such mode.
static const ResizeKernel* kernelsFor(int32_t mode) {
    // Laid out like the groups of the big table, several channels first and one channel four slots
    // later, so that resizeMain can index both alike.
    static constexpr ResizeKernel means[] = {
        EVERY_TYPE(severalChannels, reductionKernels, ReductionsOf, byArea),
        EVERY_TYPE(oneChannel, reductionKernels, ReductionsOf, byArea)};
    switch (mode) {
    case resizeModeNearest:
        return resizeKernelTables();
    case resizeModeLinear:
        return resizeKernelTables() + 12;
    // These modes share their kernels, which can tell them apart by the mode in ResizeState.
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

// Runs one kernel for a rectangle of the destination. An unknown type or mode or an empty
// rectangle writes nothing and also returns vekStsNoErr. Kernels may therefore count on at least
// one column and one row.
StatusCode resizeMain(const void* pSrc, RegionSize srcSize, int32_t srcStep, void* pDst, int32_t dstStep,
                      int32_t x0, int32_t y0, int32_t width, int32_t height, double invXFactor,
                      double invYFactor, double xOffset, double yOffset, double superScale, int32_t mode,
                      uint8_t* pBuffer, int32_t channelsInPixel, int32_t channelsProcessed, int32_t dataType,
                      int32_t planar) {
    if (dataType < 0 || dataType > 3 || width < 1 || height < 1) {
        return vekStsNoErr;
    }
    // Planes are treated as images of one channel, whatever channelsProcessed says; that only
    // decides how many planes there are.
    const bool isOne = planar == 1 || channelsProcessed == 1;
    const ResizeKernel* const kernels = kernelsFor(mode);
    if (!kernels) {
        return vekStsNoErr;
    }

    // Bytes in a channel: types 1 and 3 both have two.
    const int64_t size = dataType == 0 ? 1 : dataType == 2 ? 4 : 2;
    // x0 and y0 go into the axes as well, because a pixel's place in the source follows from its
    // position in the whole destination.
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
    // In bytes, and in 64 bits from the first product on. With y0 = 2, a step of 640, x0 = 5 and
    // three floats to a pixel it is 1280 + 5 * 4 * 3 = 1340. The source isn't moved.
    const int64_t first = int64_t(y0) * dstStep + x0 * size * (isOne ? 1 : channelsInPixel);
    for (int i = 0; i < state.planes; ++i) {
        // pSrc and pDst are arrays of plane pointers then, not pixels.
        if (planar == 1) {
            state.src[i] = static_cast<const void* const*>(pSrc)[i];
            state.dst[i] = static_cast<void* const*>(pDst)[i];
        }
        state.dst[i] = static_cast<char*>(state.dst[i]) + first;
    }
    const bool isFour = mode == resizeModeNearest && channelsProcessed == 4;
    // Adding 8 is right for nearest neighbour alone: from the start of linear, 12, it would lead
    // to the cubic slots at 20. Four float channels get slot 2 + 8 = 10 for nearest and 12 + 2 =
    // 14 for linear.
    kernels[dataType + (isOne ? 4 : isFour ? 8 : 0)](state);
    return vekStsNoErr;
}

} // namespace zelto::LEVEL
