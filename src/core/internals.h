// The families' functions that no export reaches: other types, layouts and rules of what exports do. An
// accessor of internals.inc gives the running level's table of them, so that a further one costs a member
// here and an initialiser in its family's source. They check their arguments as exports do.
//
// The linker leaves out of a library or program what it doesn't call.
#pragma once

#include "zelto.h"

namespace zelto {

template <class S, class D, class... Parameters>
using ImageFunction = StatusCode (*)(const S* pSrc, int32_t srcStep, D* pDst, int32_t dstStep,
                                     RegionSize roiSize, Parameters... parameters);

template <class T, class... Parameters>
struct Layouts {
    ImageFunction<T, T, Parameters...> c1, c3, c4, ac4;
};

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

extern "C" {
const zelto::ThresholdKernels* thresholdKernels();
}
