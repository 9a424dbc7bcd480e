// A checked call of a resize. Plain data, the same for every level: tests fill it, too, to call the kernels
// that no export reaches.
#pragma once

#include <cstdint>

namespace zelto {

// The columns or rows of a call.
struct ResizeAxis {
    int32_t size;             // of the whole source
    int64_t first;            // of those in the destination that are written
    int32_t count;            // of them
    double invFactor, offset; // from the destination to the source
    double min, max;          // where the source region lies in the destination
};

struct ResizeState {
    ResizeAxis x, y;
    int32_t mode;
    double superScale; // of a box's sum
    uint8_t* buffer;   // the caller's

    // Images of several planes share all but the addresses.
    int32_t planes;
    const void* src[4];
    void* dst[4]; // the first pixels that are written
    int64_t srcStep, dstStep;

    // For what serves several layouts.
    int32_t channelsInPixel, channelsProcessed;

    // Pixels that exist left of the source, and above the first row of it that is used, for the kernels that
    // ask: none, one, or more for any other number.
    int32_t leftColumns, topRows;
};

using ResizeKernel = void (*)(const ResizeState&);

} // namespace zelto
