#pragma once

#include "core/internals.h"
#include "image/resize/state.h"

namespace zelto {

template <class T>
struct ReductionsOf {
    EveryLayout<ResizeKernel> byArea;
};
struct ReductionKernels : ReductionsOf<uint8_t>,
                          ReductionsOf<uint16_t>,
                          ReductionsOf<int16_t>,
                          ReductionsOf<float> {};

} // namespace zelto

ACCESSOR(ReductionKernels, reductionKernels)
