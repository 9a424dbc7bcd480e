#pragma once

#include "core/internals.h"

namespace zelto {

// What is beyond the destination's range becomes its end.
template <class S, class D>
struct ConversionsOf {
    EveryLayout<ImageFunction<S, D>> convert;
};
template <class D>
struct RoundingsOf {
    EveryLayout<ImageFunction<float, D, RoundingMode>> convert;
};
struct ConvertKernels : ConversionsOf<int32_t, int8_t>,
                        ConversionsOf<int32_t, uint8_t>,
                        ConversionsOf<int8_t, int32_t>,
                        ConversionsOf<uint8_t, int32_t>,
                        ConversionsOf<int8_t, float>,
                        ConversionsOf<uint16_t, float>,
                        RoundingsOf<int8_t>,
                        RoundingsOf<uint8_t>,
                        RoundingsOf<int16_t>,
                        RoundingsOf<uint16_t> {};

// Integers take a rounding mode like the exports' and are scaled by 2 to the power of minus scaleFactor. 16f
// are floats of 16 bits, which know no halves away from zero.
struct VectorConversions {
    template <class S, class D, class... Parameters>
    using Function = StatusCode (*)(const S* pSrc, D* pDst, int32_t len, Parameters... parameters);
    template <class S, class D>
    using Scaled = Function<S, D, RoundingMode, int32_t>; // rndMode, scaleFactor

    Function<int8_t, float> convert8sTo32f;
    Function<uint8_t, float> convert8uTo32f;
    Function<int16_t, float> convert16sTo32f;
    Function<uint16_t, float> convert16uTo32f;
    Function<int32_t, float> convert32sTo32f;
    Function<int32_t, double> convert32sTo64f;

    Scaled<float, int8_t> convert32fTo8s;
    Scaled<float, uint8_t> convert32fTo8u;
    Scaled<float, int16_t> convert32fTo16s;
    Scaled<float, uint16_t> convert32fTo16u;
    Scaled<float, int32_t> convert32fTo32s;
    Scaled<double, int32_t> convert64fTo32s;
    Function<int64_t, int32_t, int32_t> convertHalfAwaySfs_64s32s; // scaleFactor from 1 to 32

    Function<int16_t, uint16_t, RoundingMode> convert16sTo16f;
    Scaled<uint16_t, int16_t> convert16fTo16s;
    Function<uint16_t, float> convert16fTo32f;
    Function<float, uint16_t, RoundingMode> convert32fTo16f;
};

template <class T>
using RowSetter = StatusCode (*)(const T* pSrc, T* pDst, int32_t len, const uint8_t* pMask);
template <class T>
struct RowsOf {
    EveryLayout<RowSetter<T>> set, copy; // one pixel's value, a row
};
struct CopyKernels : RowsOf<uint8_t>, RowsOf<uint16_t>, RowsOf<int32_t> {
    ImageFunction<uint8_t, uint8_t> copy_8u_AC4C3;
    ImageFunction<uint16_t, uint16_t> copy_16u_AC4C3, copy_16u_C3AC4;
};

// Pixels of three elements.
template <class T>
struct ColoursOf {
    ImageFunction<T, T> rgbToHls, hlsToRgb;
};
struct ColourKernels : ColoursOf<uint8_t>, ColoursOf<int16_t>, ColoursOf<float> {};
struct GrayKernels {
    ImageFunction<uint8_t, uint8_t, const float*> c3, ac4; // weights of red, green and blue, or null
};

} // namespace zelto

ACCESSOR(ColourKernels, colourKernels)
ACCESSOR(ConvertKernels, convertKernels)
ACCESSOR(CopyKernels, copyKernels)
ACCESSOR(GrayKernels, grayKernels)
ACCESSOR(VectorConversions, vectorConversions)
