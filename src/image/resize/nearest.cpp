// Nearest neighbour.
#include "image/resize/resize.h"

#include <algorithm>

namespace zelto::LEVEL {

// 16 bytes of a row from places that lie in `windows` neighbouring vectors.
template <int windows>
[[gnu::always_inline]] static inline u8x16 gatherBytes(const uint8_t* from, const i8x16* places) {
    u8x16 bytes{};
    for (int k = 0; k < windows; ++k) {
        // What lies outside the vector has the highest bit set, which gives 0.
        bytes |= shuffleBytes(load<u8x16>(from + 16 * k), places[k]);
    }
    return bytes;
}

template <class T, Layout layout>
void resizeByNearest(const ResizeState& state) {
    constexpr int channels = layout.channels;
    constexpr int strip = 4096, stripBytes = strip * channels, most = 3;
    int32_t offsets[strip], starts[stripBytes / 16];
    i8x16 places[stripBytes / 16 * most];
    auto index = [](const ResizeAxis& axis, int64_t i) {
        const double place = ((double(axis.first + i) + 0.5) * axis.invFactor + axis.offset) - 1e-10;
        return int32_t(place > 0 ? place < axis.size - 1 ? place : axis.size - 1 : 0);
    };
    for (int64_t left = 0; left < state.x.count; left += strip) {
        const int count = int(std::min<int64_t>(strip, state.x.count - left)), bytes = count * channels;
        for (int i = 0; i < count; ++i) {
            offsets[i] = channels * index(state.x, left + i);
        }
        const int64_t rowBytes = int64_t(state.x.size) * channels;
        auto windowsNeeded = [&] {
            int needed = 1;
            for (int i = 0; i + 16 <= bytes; i += 16) {
                const int span = offsets[(i + 15) / channels] + channels - offsets[i / channels];
                needed = std::max(needed, (span + 15) / 16);
            }
            return needed <= most && 16 * needed <= rowBytes ? needed : 0;
        };
        const int windows = targetLevel >= levelU8 ? windowsNeeded() : 0;
        for (int i = 0; windows && i + 16 <= bytes; i += 16) {
            const int64_t start = std::min<int64_t>(offsets[i / channels], rowBytes - 16 * windows);
            starts[i / 16] = int32_t(start);
            for (int b = 0; b < 16; ++b) {
                const int64_t place = offsets[(i + b) / channels] + (i + b) % channels - start;
                for (int k = 0; k < windows; ++k) {
                    places[i / 16 * windows + k][b] = place / 16 == k ? place % 16 : -1;
                }
            }
        }
        auto gatherRow = [&]<int n>(std::integral_constant<int, n>, const uint8_t* src, uint8_t* dst) {
            int i = 0;
            for (; n && i + 16 <= bytes; i += 16) {
                u8x16 v = gatherBytes<n>(src + starts[i / 16], places + i / 16 * n);
                if (channels == 4) {
                    v = keepAlpha(v, load<u8x16>(dst + i));
                }
                store(dst + i, v);
            }
            for (i /= channels; i < count; ++i) {
                if constexpr (channels == 4) {
                    constexpr uint32_t alpha = 0xFF000000;
                    uint8_t* to = dst + 4 * i;
                    store(to, (load<uint32_t>(src + offsets[i]) & ~alpha) | (load<uint32_t>(to) & alpha));
                } else {
                    dst[i] = src[offsets[i]];
                }
            }
        };
        forEachPlane<T, layout>(state, [&](const Region<T>& image) {
            int32_t latest = -1;
            for (int64_t y = 0; y < state.y.count; ++y) {
                const int32_t row = index(state.y, y);
                const uint8_t* src = image.srcRow(row);
                uint8_t* dst = image.dstRow(y) + left * channels;
                if (channels == 1 && row == latest) {
                    __builtin_memcpy(dst, dst - image.dstStep, bytes);
                } else if (windows == 1) {
                    gatherRow(std::integral_constant<int, 1>(), src, dst);
                } else if (windows == 2) {
                    gatherRow(std::integral_constant<int, 2>(), src, dst);
                } else if (windows == 3) {
                    gatherRow(std::integral_constant<int, 3>(), src, dst);
                } else {
                    gatherRow(std::integral_constant<int, 0>(), src, dst);
                }
                latest = row;
            }
        });
    }
}

template void resizeByNearest<uint8_t, C1>(const ResizeState&);
template void resizeByNearest<uint8_t, AC4>(const ResizeState&);

} // namespace zelto::LEVEL
