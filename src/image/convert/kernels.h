/*
 * Groups pointers to image functions into tables, one struct for each kind of work. Tables that
 * serve several types inherit a small template base for each type or pair of types, and the base
 * holds the pointers. Code gets a table through its accessor, as convertKernels() returns the
 * address of a constant ConvertKernels.
 */
#pragma once

#include "level/internals.h"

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
// Each base brings its own member named convert, so the bare name is ambiguous and a caller must
// name the base it wants. convertKernels() initializes the bases by position, in this order.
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
