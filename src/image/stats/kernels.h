#pragma once

#include "level/internals.h"

#include <type_traits>

namespace zelto {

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

} // namespace zelto

ACCESSOR(LutObject, lutObject)
ACCESSOR(MinMaxObject, minMaxObject)
