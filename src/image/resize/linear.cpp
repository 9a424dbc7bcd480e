// Linear interpolation. Weights have 14 bits; rows are filtered along x first and keep 6 bits of fraction.
#include "image/resize/resize.h"
#include "image/resize/ring.h"

#include <algorithm>

namespace zelto::LEVEL {

// (a * b + 2^14) >> 15
[[gnu::always_inline]] static inline i16x8 mulRound(i16x8 a, i16x8 b) {
#ifdef __SSSE3__
    return i16x8(_mm_mulhrs_epi16(__m128i(a), __m128i(b)));
#else
    const u16x8 low = u16x8(a) * u16x8(b);
    const i16x8 high = mulHigh(a, b);
    return high + high + i16x8(average(low >> 14, u16x8{}));
#endif
}

// What filters a row: where the two pixels of each column lie and what the second weighs. The tables and two
// filtered rows fit the buffer that hosts are told to bring, also one for three channels.
template <int channels>
struct LinearColumns {
    static constexpr int most = 2;
    int lanes;        // whole vectors of them
    int windows = 0;  // vectors side by side that hold the pixels of 8 lanes; 0 if these are more than `most`
    bool single;      // the source has one column
    int32_t* offsets; // of the first pixel; with windows, of them for every 8 lanes
    i8x16* places;    // of the pixels in the windows
    i16x8* weights;   // of the second pixel, in 15 bits
    int16_t* free;    // behind the tables

    LinearColumns(const ResizeAxis& x, uint8_t* buffer)
        : lanes((x.count * channels + 15) / 16 * 16), single(x.size == 1) {
        uint8_t* next = reinterpret_cast<uint8_t*>((uintptr_t(buffer) + 15) & -16);
        auto take = [&]<class T>(T*& array, int64_t bytes) {
            array = reinterpret_cast<T*>(next);
            next += (bytes + 15) & -16;
        };
        take(weights, 2 * lanes);
        take(offsets, 4 * lanes / channels);
        int32_t* starts;
        take(starts, lanes / 2);
        take(free, 0);
        const int padded = lanes / channels;
        for (int i = 0; i < padded; ++i) {
            const SourcePlace place(centreOf(x, std::min(i, x.count - 1)), x.size);
            const int32_t pixel = std::clamp(place.pixel, 0, std::max(x.size - 2, 0));
            const int weight = place.pixel < pixel   ? 0
                               : place.pixel > pixel ? 1 << 14
                                                     : int(place.fraction * 16384 + 1e-7);
            offsets[i] = pixel * channels;
            for (int c = 0; c < channels; ++c) {
                const int lane = i * channels + c;
                weights[lane / 8][lane % 8] = int16_t(std::min(2 * weight, 32767)); // gives the same results
            }
        }
        if constexpr (targetLevel >= levelU8 && channels == 1) {
            int needed = 1;
            for (int i = 0; i < padded; i += 8) {
                needed = std::max(needed, (offsets[i + 7] + 2 - offsets[i] + 15) / 16);
            }
            if (needed > most || x.size < 16 * needed) {
                return;
            }
            windows = needed;
            places = reinterpret_cast<i8x16*>(offsets); // whose room is enough for them
            for (int i = 0; i < padded; i += 8) {
                int32_t pixels[8];
                __builtin_memcpy(pixels, offsets + i, sizeof pixels);
                const int start = std::min(pixels[0], x.size - 16 * windows);
                for (int b = 0; b < 16; ++b) {
                    const int at = pixels[b / 2] + b % 2 - start;
                    for (int k = 0; k < windows; ++k) {
                        places[i / 8 * windows + k][b] = int8_t(at / 16 == k ? at % 16 : -1);
                    }
                }
                starts[i / 8] = start;
            }
            offsets = starts;
        }
    }

    // Both pixels' values for 8 lanes in turn.
    template <int n>
    [[gnu::always_inline]] u8x16 pairs(const uint8_t* row, int group) const {
        if constexpr (n > 0) {
            const uint8_t* from = row + offsets[group];
            u8x16 bytes = shuffleBytes(load<u8x16>(from), places[group * n]);
            if constexpr (n == 2) {
                bytes |= shuffleBytes(load<u8x16>(from + 16), places[group * n + 1]);
            }
            return bytes;
        } else if constexpr (channels == 4) {
            const u64x2 two = {load<uint64_t>(row + offsets[2 * group]),
                               load<uint64_t>(row + offsets[2 * group + 1])};
#ifdef __SSSE3__
            return shuffleBytes(u8x16(two), i8x16{0, 4, 1, 5, 2, 6, 3, 7, 8, 12, 9, 13, 10, 14, 11, 15});
#else
            const __m128i v = __m128i(two), second = _mm_srli_epi64(v, 32);
            return u8x16(_mm_unpacklo_epi64(_mm_unpacklo_epi8(v, second), _mm_unpackhi_epi8(v, second)));
#endif
        } else {
            u16x8 v;
            for (int i = 0; i < 8; ++i) {
                v[i] = load<uint16_t>(row + offsets[8 * group + i]);
            }
            return u8x16(v);
        }
    }

    // Rows beside the outermost source rows are rounded to whole levels at once.
    template <int n, bool whole>
    void filterRow(const uint8_t* row, int16_t* out) const {
        constexpr int8_t u = whole ? 1 : 64;
        const LinearColumns columns = *this; // whose pointers stay in registers
        for (int i = 0; i < columns.lanes; i += 16) {
#pragma GCC unroll 2
            for (int group = i / 8; group < i / 8 + 2; ++group) {
                const u8x16 v = columns.template pairs<n>(row, group);
#ifdef __SSSE3__
                const i16x8 first = mulAddPairs(v, i8x16(broadcast<i16x8>(u)));
                const i16x8 change = mulAddPairs(v, i8x16(broadcast<i16x8>(u * 256 + uint8_t(-u))));
#else
                const i16x8 first = i16x8(v & u8x16(broadcast<i16x8>(255))) * u;
                const i16x8 change = i16x8(u16x8(v) >> 8) * u - first;
#endif
                const i16x8 sum = first + mulRound(change, columns.weights[group]);
                store(out + 8 * group, whole ? sum << 6 : sum);
            }
        }
    }

    void filter(const uint8_t* row, int16_t* out, bool whole) const {
        uint8_t both[2 * channels];
        if (single) {
            __builtin_memcpy(both, row, channels);
            __builtin_memcpy(both + channels, row, channels);
            row = both;
        }
        auto run = [&]<int n>(std::integral_constant<int, n>) {
            whole ? filterRow<n, true>(row, out) : filterRow<n, false>(row, out);
        };
        if constexpr (targetLevel >= levelU8 && channels == 1) {
            if (windows) {
                windows == 1 ? run(std::integral_constant<int, 1>()) : run(std::integral_constant<int, 2>());
                return;
            }
        }
        run(std::integral_constant<int, 0>());
    }
};

// The mean of two filtered rows, of which the second weighs weight / 2^14, less than 1.
template <int channels>
static void blendRows(const int16_t* first, const int16_t* second, int weight, uint8_t* dst, int lanes) {
    const i16x8 twice = broadcast<i16x8>(2 * weight);
    auto blend = [&](int i) {
        const i16x8 a = load<i16x8>(first + i), change = load<i16x8>(second + i) - a;
        const i16x8 sum = a + mulHigh(i16x8(change + change), twice);
#ifdef __SSSE3__
        return mulRound(sum, broadcast<i16x8>(512));
#else
        return i16x8((sum + 32) >> 6);
#endif
    };
    int i = 0;
    auto step = [&](int count) {
        u8x16 v = pack<u8x16>(blend(i), blend(i + 8));
        if (channels == 4) {
            v = keepAlpha(v, count < 16 ? loadPart<u8x16>(dst + i, count) : load<u8x16>(dst + i));
        }
        count < 16 ? storePart(dst + i, v, count) : store(dst + i, v);
    };
    for (; i + 16 <= lanes; i += 16) {
        step(16);
    }
    if (i < lanes) {
        step(lanes - i);
    }
}

template <class T, Layout layout>
void resizeByLinear(const ResizeState& state) {
    constexpr int channels = layout.channels;
    const SourcePlace column(centreOf(state.x, 0), state.x.size), first(centreOf(state.y, 0), state.y.size);
    if (column.fraction == 0.5 && first.fraction == 0.5 &&
        resizeByHalves<T, layout>(state, column.pixel, first.pixel)) {
        return;
    }
    LinearColumns<channels> columns(state.x, state.buffer);
    RowRing<int16_t, 2> ring(columns.free, columns.lanes);
    forEachPlane<T, layout>(state, [&](const Region<T>& image) {
        ring.clear();
        for (int64_t y = 0; y < state.y.count; ++y) {
            const SourcePlace place(centreOf(state.y, y), state.y.size);
            const bool outside = place.pixel < 0 || place.pixel == state.y.size - 1;
            int32_t row = std::max(place.pixel, 0);
            int weight = outside ? 0 : int(place.fraction * 16384 + 1e-7);
            if (weight == 1 << 14) {
                ++row;
                weight = 0;
            }
            auto filtered = [&](int32_t r) {
                return ring.find(r & 1, 2 * int64_t(r) + outside,
                                 [&](int16_t* out) { columns.filter(image.srcRow(r), out, outside); });
            };
            const int16_t* upper = filtered(row);
            const int16_t* second = weight ? filtered(row + 1) : upper;
            blendRows<channels>(upper, second, weight, image.dstRow(y), state.x.count * channels);
        }
    });
}

template void resizeByLinear<uint8_t, C1>(const ResizeState&);
template void resizeByLinear<uint8_t, AC4>(const ResizeState&);

} // namespace zelto::LEVEL
