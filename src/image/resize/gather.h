// Bytes that lie close together in a row get into a vector by shuffles: loading them one by one takes up to
// twice as long.
#pragma once

#include "simd/vector.h"

namespace zelto::LEVEL {

// The bytes at `places` of a window, `vectors` vectors side by side. Place 255 gives 0.
template <int vectors>
[[gnu::always_inline]] inline u8x16 gather(const uint8_t* window, u8x16 places) {
    u8x16 bytes{};
    for (int k = 0; k < vectors; ++k) {
        // Shuffles give 0 for the places of other vectors, whose highest bit is set here.
        const u8x16 here = vectors == 1 ? places : addSaturate(places - uint8_t(16 * k), u8x16{} + 0x70);
        bytes |= shuffleBytes(load<u8x16>(window + 16 * k), i8x16(here));
    }
    return bytes;
}

// Finds for each 16 bytes of a result their places and where in the row the window starts. The result is made
// of pieces of `pieceSize` bytes, which begin with the given pixels. These ascend, and there are enough for
// whole vectors. Gives the vectors of a window, or 0 if some bytes lie too far apart.
template <int pixelSize, int pieceSize>
int findWindows(const int32_t* pixels, int count, int64_t rowSize, u8x16* places, int32_t* starts) {
    constexpr int pieces = 16 / pieceSize;
    int64_t widest = 0;
    for (int i = 0; i < count; i += pieces) {
        widest = max(widest, int64_t(pixels[i + pieces - 1] - pixels[i]) * pixelSize + pieceSize);
    }
    const int64_t vectors = (widest + 15) / 16;
    if (vectors > 3 || 16 * vectors > rowSize || rowSize > INT32_MAX) {
        return 0;
    }
    for (int i = 0; i < count; i += pieces) {
        const int32_t first = pixels[i] * pixelSize,
                      start = int32_t(min<int64_t>(first, rowSize - 16 * vectors));
        auto four = [&](int k) { return load<i32x4>(pixels + i + k) * pixelSize - start; };
        if constexpr (pieceSize == 1) {
            *places++ = pack<u8x16>(pack<i16x8>(four(0), four(4)), pack<i16x8>(four(8), four(12)));
        } else if constexpr (pieceSize == 2) {
            *places++ = u8x16(pack<i16x8>(four(0), four(4)) * 0x0101 + 0x0100);
        } else {
            static_assert(pieceSize == 4);
            *places++ = u8x16(four(0) * 0x01010101 + 0x03020100);
        }
        *starts++ = start;
    }
    return int(vectors);
}

} // namespace zelto::LEVEL
