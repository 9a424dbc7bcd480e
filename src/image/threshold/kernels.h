#pragma once

#include "level/internals.h"

namespace zelto {

// What takes a pointer here takes a number for each channel, but for alpha.
template <class T>
struct ThresholdsOf {
    Layouts<T, const T*, const T*> gtVal, ltVal;                   // thresholds, values
    Layouts<T, const T*> gt, lt;                                   // thresholds, which replace what is beyond
    Layouts<T, const T*, const T*, const T*, const T*> ltValGTVal; // upper thresholds, values, lower ones
};
struct ThresholdKernels : ThresholdsOf<uint8_t>,
                          ThresholdsOf<int16_t>,
                          ThresholdsOf<uint16_t>,
                          ThresholdsOf<float> {};

} // namespace zelto

ACCESSOR(ThresholdKernels, thresholdKernels)
