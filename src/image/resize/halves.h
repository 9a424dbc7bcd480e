// Reducing to half the size, for several modes: 3.8 to 15 times as fast as they would be without.
#pragma once

#include "image/resize/resize.h"

namespace zelto::LEVEL {

// Means of two by two pixels; `count` bytes of them.
template <Layout layout>
void halve(const uint8_t* upper, const uint8_t* lower, uint8_t* dst, int64_t count) {
    using Two = Pixel<uint8_t, 2>; // for each byte of the result
    auto eight = [](const Two* up, const Two* low) {
        u8x16 a = load<u8x16>(up), b = load<u8x16>(low);
        if constexpr (layout.channels == 4 && targetLevel < levelU8) {
            const auto [left, right] = interleave(u64x2(widenLow<u16x8>(a) + widenLow<u16x8>(b)),
                                                  u64x2(widenHigh<u16x8>(a) + widenHigh<u16x8>(b)));
            return (i16x8(left) + i16x8(right) + 2) >> 2;
        }
        if constexpr (layout.channels == 4) {
            constexpr i8x16 pairs = {0, 4, 1, 5, 2, 6, 3, 7, 8, 12, 9, 13, 10, 14, 11, 15};
            a = shuffleBytes(a, pairs);
            b = shuffleBytes(b, pairs);
        }
        const i8x16 ones = broadcast<i8x16>(1);
        return (mulAddPairs(a, ones) + mulAddPairs(b, ones) + 2) >> 2;
    };
    auto sixteen = [=](const Two* up, const Two* low, const uint8_t* old) {
        const u8x16 v = pack<u8x16>(eight(up, low), eight(up + 8, low + 8));
        return layout.keepsAlpha ? keepAlpha(v, load<u8x16>(old)) : v;
    };
    mapFrom<u8x16>(sixteen, dst, count, pixels<2>(upper), pixels<2>(lower), dst);
}

// At half the size a pixel is often the plain mean of four, from (column, row) of the source on: by area, and
// by linear where centres lie between pixels. False when it isn't so.
template <class T, Layout layout>
bool resizeByHalves(const ResizeState& state, int64_t column, int64_t row) {
    static_assert(sizeof(T) == 1);
    auto fits = [](const ResizeAxis& axis, int64_t first) {
        return axis.invFactor == 2 && first >= 0 && first + 2 * int64_t(axis.count) <= axis.size;
    };
    const int64_t count = int64_t(state.x.count) * layout.channels;
    if (layout.channels == 3 || !fits(state.x, column) || !fits(state.y, row)) {
        return false;
    }
    forEachPlane<T, layout>(state, [&](const Region<T>& image) {
        for (int64_t y = 0; y < state.y.count; ++y) {
            const T* upper = image.srcRow(row + 2 * y) + column * layout.channels;
            halve<layout>(upper, upper + image.srcStep, image.dstRow(y), count);
        }
    });
    return true;
}

} // namespace zelto::LEVEL
