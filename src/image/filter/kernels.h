#pragma once

#include "core/internals.h"

namespace zelto {

template <class T>
struct MeansOf {
    Layouts<T> gauss3x3, gauss5x5, lowpass3x3, lowpass5x5;
};
template <class T>
struct DifferencesOf {
    Layouts<T> hipass3x3, hipass5x5, laplace5x5, sharpen3x3, prewittHoriz, prewittVert, sobelHoriz, sobelVert;
};
// A column of weights times a row of them, for one channel: derivatives down the columns (Horiz) or along the
// rows (Vert), and derivatives of those.
template <class S, class D>
struct DerivativesOf {
    ImageFunction<S, D> scharrHoriz, scharrVert, secondHoriz3x3, secondVert3x3;
};
template <class S, class D>
struct WideDerivativesOf {
    ImageFunction<S, D> firstHoriz5x5, firstVert5x5, secondHoriz5x5, secondVert5x5, cross5x5,
        firstHorizSecondVert5x5, secondHorizFirstVert5x5, secondHorizSecondVert5x5;
    ImageFunction<S, D> smooth5x5; // of uint8_t up to 65280, in the bits of an int16_t
};
// What differences are where elements have no room for them.
template <class S>
struct WideDifferencesOf {
    ImageFunction<S, int16_t> laplace3x3, laplace5x5, prewittVert, sobelHoriz, sobelVert, cross3x3;
};
struct FixedFilterKernels : MeansOf<uint8_t>,
                            MeansOf<int16_t>,
                            MeansOf<uint16_t>,
                            DifferencesOf<uint8_t>,
                            DifferencesOf<int16_t>,
                            DerivativesOf<uint8_t, int16_t>,
                            DerivativesOf<int8_t, int16_t>,
                            WideDerivativesOf<uint8_t, int16_t>,
                            WideDerivativesOf<int8_t, int16_t>,
                            WideDifferencesOf<uint8_t>,
                            WideDifferencesOf<int8_t> {};
// The baseline has none.
struct FixedFilterKernels32f : MeansOf<float>,
                               DifferencesOf<float>,
                               DerivativesOf<float, float>,
                               WideDerivativesOf<float, float> {};

template <class T>
struct BoxesOf {
    Layouts<T, RegionSize, RegionPoint> box; // mask, anchor
};
struct BoxKernels : BoxesOf<uint8_t>, BoxesOf<int16_t>, BoxesOf<uint16_t>, BoxesOf<float> {};

template <class T>
struct MorphologyOf {
    Layouts<T> dilate3x3, erode3x3;
};
struct MorphologyKernels : MorphologyOf<uint8_t>, MorphologyOf<uint16_t> {};

} // namespace zelto

ACCESSOR(BoxKernels, boxKernels)
ACCESSOR(FixedFilterKernels, fixedFilterKernels)
ACCESSOR(FixedFilterKernels32f, fixedFilterKernels32f)
ACCESSOR(MorphologyKernels, morphologyKernels)
