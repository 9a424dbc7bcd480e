// Linear interpolation. Source rows are filtered along x, kept, and blended in pairs.
#include "image/resize/gather.h"
#include "image/resize/halves.h"
#include "image/resize/kernels.h"
#include "image/resize/ring.h"
#include "level/arena.h"
#include "level/constants.h"

#include <algorithm>

namespace zelto::LEVEL {

// ---- Bytes -----------------------------------------------------------------------------------------------

// (a * b + 2^14) >> 15
[[gnu::always_inline]] static inline i16x8 mulRound(i16x8 a, i16x8 b) {
#ifdef __SSSE3__
    return i16x8(_mm_mulhrs_epi16(__m128i(a), __m128i(b)));
#else
    // Without that instruction the product is put together from halves: (high * 2^16 + low + 2^14)
    // >> 15 equals 2 * high + ((low + 2^14) >> 15). Averaging low >> 14 with zero, halves going
    // up, gives the last term: 0, 1, 2, 3 become 0, 1, 1, 2. The low half is unsigned so that its
    // shift brings in zeros.
    const u16x8 low = u16x8(a) * u16x8(b);
    const i16x8 high = mulHigh(a, b);
    return high + high + i16x8(average(low >> 14, u16x8{}));
#endif
}

// The columns of 8u images. Weights have 14 bits, and filtered rows keep 6 bits of fraction.
template <Layout layout>
class ByteColumns {
public:
    using Value = int16_t;
    // Lanes that a pixel takes in a filtered row. Three-channel pixels are spread over four, so
    // lanes and elements of an image are counted separately below.
    static constexpr int channels = pixelLanes<layout>;

    const int length; // of a filtered row, in whole vectors

    // The tables cover whole vectors, so that filterRow needs no code for a rest: five columns of
    // four lanes are 20 lanes, padded to 32, which is eight columns. The added ones repeat the
    // last real column; this needs x.count to be at least 1.
    ByteColumns(const ResizeAxis& x, Arena& arena)
        : length((x.count * channels + 15) / 16 * 16), single(x.size == 1) {
        const int padded = length / channels;
        weights = arena.take<i16x8>(length / 8);
        firstPixels = arena.take<int32_t>(padded);
        for (int i = 0; i < padded; ++i) {
            const SourcePlace place(centreOf(x, std::min(i, x.count - 1)), x.size);
            // Both pixels of a pair have to exist, so the first is kept within 0 and size - 2 and
            // the weight makes up for the move. With ten pixels, place 9 becomes pixel 8 with the
            // full weight 2^14 on pixel 9, and place -1 becomes pixel 0 with weight 0.
            const int32_t pixel = std::clamp(place.pixel, 0, std::max(x.size - 2, 0));
            const int weight = place.pixel < pixel   ? 0
                               : place.pixel > pixel ? 1 << 14
                                                     : weightOf(place.fraction);
            firstPixels[i] = pixel;
            for (int c = 0; c < channels; ++c) {
                const int lane = i * channels + c;
                // 2 * 2^14 doesn't fit in 16 bits. For the largest change, 255 * 64 = 16320,
                // (16320 * 32767 + 2^14) >> 15 is still 16320.
                weights[lane / 8][lane % 8] = int16_t(std::min(2 * weight, 32767)); // gives the same results
            }
        }
        // Elsewhere `vectors` stays 0, and then pairs() reads neither `places` nor `starts`.
        if constexpr (canShuffle) {
            places = arena.take<u8x16>(length / 8);
            starts = arena.take<int32_t>(length / 8);
            vectors = findWindows<1, 2>(firstPixels, length, x.size, places, starts);
        }
    }

    // Cuts off rather than rounds: 0.3 gives 4915. The small addend keeps a fraction that came out
    // a trace below a step, such as 4095.99999999 / 16384, from losing that step.
    static int weightOf(double fraction) { return int(fraction * 16384 + 1e-7); }

    // Rows beside the outermost source rows are rounded to whole levels at once.
    void filter(const uint8_t* row, int16_t* out, bool outside, int64_t ahead) const {
        uint8_t both[2 * layout.channels];
        // A lone pixel has no neighbour to load, so it is doubled here. Every first pixel is 0
        // then, the change between the two is 0, and the weights don't matter.
        if (single) {
            __builtin_memcpy(both, row, layout.channels);
            __builtin_memcpy(both + layout.channels, row, layout.channels);
            row = both;
        }
        // Makes the window size a constant of the loop in filterRow. Layouts that can't shuffle
        // get the version for 0 alone.
        withConstant<0, 1, 2, 3>(vectors, [&](auto count) {
            if constexpr (count == 0 || canShuffle) {
                outside ? filterRow<count, true>(row, out, ahead) : filterRow<count, false>(row, out, ahead);
            }
        });
    }

    void blend(const int16_t* upper, const int16_t* lower, int weight, uint8_t* dst, int pixels,
               int64_t ahead) const {
        // Twice this weight would overflow 16 bits, so the lower row takes the upper one's place.
        // weightOf gives it for fractions within about 1e-11 of 1.
        if (weight == 1 << 14) {
            upper = lower;
            weight = 0;
        }
        const i16x8 twice = broadcast<i16x8>(2 * weight);
        auto eight = [&](int i) {
            // Computes a + (change * weight >> 14), as both factors are doubled and the high half
            // drops 16 bits. Changes stay within 16320, so doubling them fits. For levels 10 and
            // 20 at weight 8192: 640 + (1280 * 16384 >> 16) = 960, and (960 + 32) >> 6 = 15.
            const i16x8 a = load<i16x8>(upper + i), change = load<i16x8>(lower + i) - a;
            const i16x8 sum = a + mulHigh(i16x8(change + change), twice);
#ifdef __SSSE3__
            // (sum * 512 + 2^14) >> 15 is the same as (sum + 32) >> 6.
            return mulRound(sum, broadcast<i16x8>(512));
#else
            return i16x8((sum + 32) >> 6);
#endif
        };
        const int lanes = pixels * channels;
        auto step = [&](int i, int count) {
            // `ahead` is the step of the destination here, not of the source as in filter().
            if constexpr (layout.keepsAlpha) {
                __builtin_prefetch(dst + i + ahead);
            }
            storePixels<layout>(dst + i / channels * layout.channels, pack<u8x16>(eight(i), eight(i + 8)),
                                count);
        };
        int i = 0;
        for (; i + 16 <= lanes; i += 16) {
            step(i, 16);
        }
        // Filtered rows are padded to 16 lanes, so whole vectors can still be loaded; the store
        // alone has to be cut short.
        if (i < lanes) {
            step(i, lanes - i);
        }
    }

private:
    static constexpr bool canShuffle = targetLevel >= levelU8 && channels == 1;

    // A pixel of several channels and the next one.
    [[gnu::always_inline]] static uint64_t twoPixels(const uint8_t* p) {
        // Loads six bytes, because eight could reach past the end of the last row. The second
        // pixel moves up a byte, so that each has 32 bits with a zero on top.
        if constexpr (layout.channels == 3) {
            uint64_t six = 0;
            __builtin_memcpy(&six, p, 6);
            return six >> 24 << 32 | (six & 0xFFFFFF);
        } else {
            return load<uint64_t>(p);
        }
    }

    [[gnu::always_inline]] const uint8_t* at(const uint8_t* row, int column) const {
        return row + int64_t(firstPixels[column]) * layout.channels;
    }

    // Both pixels' values for 8 lanes in turn.
    template <int windowVectors>
    [[gnu::always_inline]] u8x16 pairs(const uint8_t* row, int group) const {
        if constexpr (windowVectors > 0) {
            return gather<windowVectors>(row + starts[group], places[group]);
        } else if constexpr (channels == 4) {
            // Eight lanes are two columns here. Each 16-bit lane gets a channel of the first pixel
            // in its low byte and the same channel of the next pixel in its high byte, which is
            // what filterRow expects from every branch.
            const u64x2 v = {twoPixels(at(row, 2 * group)), twoPixels(at(row, 2 * group + 1))};
#ifdef __SSSE3__
            return shuffleBytes(u8x16(v), i8x16{0, 4, 1, 5, 2, 6, 3, 7, 8, 12, 9, 13, 10, 14, 11, 15});
#else
            // The shift puts each second pixel where its first one was. Interleaving then leaves
            // the wanted pairs in the lower eight bytes of both results, and these are joined.
            const auto [low, high] = interleave(u8x16(v), u8x16(v >> 32));
            return u8x16(interleave(u64x2(low), u64x2(high)).low);
#endif
        } else {
            u16x8 v;
            for (int i = 0; i < 8; ++i) {
                // One load takes both neighbours, the first in the low byte.
                v[i] = load<uint16_t>(at(row, 8 * group + i));
            }
            return u8x16(v);
        }
    }

    template <int windowVectors, bool whole>
    void filterRow(const uint8_t* row, int16_t* out, int64_t ahead) const {
        // With `whole`, the filter works in levels and rounds once; otherwise it works in 64ths.
        constexpr int8_t unit = whole ? 1 : 64;
        const ByteColumns columns = *this; // whose pointers stay in registers
        for (int i = 0; i < columns.length; i += 16) {
            if (channels > 1 && ahead != 0) {
                __builtin_prefetch(columns.at(row, i / channels) + ahead);
            }
#pragma GCC unroll 2
            for (int half = 0; half < 2; ++half) {
                const int group = i / 8 + half;
                const u8x16 v = columns.template pairs<windowVectors>(row, group);
#ifdef __SSSE3__
                // The byte factors are (unit, 0) for the first pixel and (-unit, unit) for the
                // difference. At most 255 * 64 = 16320 results, so nothing saturates.
                const i16x8 first = mulAddPairs(v, i8x16(broadcast<i16x8>(unit)));
                const i16x8 change = mulAddPairs(v, i8x16(broadcast<i16x8>(unit * 256 + uint8_t(-unit))));
#else
                const i16x8 first = i16x8(v & u8x16(broadcast<i16x8>(255))) * unit;
                const i16x8 change = i16x8(u16x8(v) >> 8) * unit - first;
#endif
                // Rounding to 64ths first can change a result. Between levels 0 and 1 at weight
                // 8191, `whole` gives (16382 + 16384) >> 15 = 0, but 64ths give 32, which blend()
                // would round up to 1. Shifted by 6, whole levels pass through blend() unchanged.
                const i16x8 sum = first + mulRound(change, columns.weights[group]);
                store(out + 8 * group, whole ? sum << 6 : sum);
            }
        }
    }

    const bool single;    // the source has one column
    i16x8* weights;       // of the second pixel, in 15 bits
    int32_t* firstPixels; // of the two that make a column
    int vectors = 0;      // of a window, from which 8 lanes take their pixels, or 0
    u8x16* places;
    int32_t* starts;
};

// ---- Other types -----------------------------------------------------------------------------------------

// The columns of images of other types. Filtered rows hold the type's own values, without alpha.
template <class T, Layout layout>
class PlainColumns {
public:
    using Value = T;
    static constexpr int channels = layout.used();
    using Weight = std::conditional_t<std::is_same_v<T, float>, float, int32_t>;

    const int length;

    PlainColumns(const ResizeAxis& x, Arena& arena)
        : length(x.count * channels), pixels(arena.take<int32_t>(x.count)),
          weights(arena.take<Weight>(x.count)), last(x.size - 1) {
        for (int i = 0; i < x.count; ++i) {
            const SourcePlace place(centreOf(x, i), x.size);
            // Kept as it is, even if -1 or the last pixel; filter() limits both neighbours to the
            // source.
            pixels[i] = place.pixel;
            weights[i] = weightOf(place.fraction);
        }
    }

    static Weight weightOf(double fraction) {
        return std::is_same_v<T, float> ? Weight(fraction) : Weight(fraction * 16384 + 1e-7);
    }

    void filter(const T* row, T* out, bool outside, int64_t) const {
        for (int i = 0; i < length / channels; ++i) {
            // Beyond an edge both indices meet on the outermost pixel.
            const int32_t first = std::max(pixels[i], 0), second = std::min(pixels[i] + 1, last);
            const auto *a = elements(row) + int64_t(first) * layout.channels,
                       *b = elements(row) + int64_t(second) * layout.channels;
            for (int c = 0; c < channels; ++c, ++out) {
                // The two formulas for floats can differ in the last bit, so rows inside and
                // outside must keep their own. Taking a[c] directly where the indices meet also
                // avoids infinity minus infinity, which is NaN.
                if (std::is_same_v<T, float> && !outside) {
                    *out = first == second ? T(a[c]) : a[c] + (b[c] - a[c]) * weights[i];
                } else {
                    *out = mean(a[c], b[c], weights[i]);
                }
            }
        }
    }

    void blend(const T* upper, const T* lower, Weight weight, T* dst, int count, int64_t) const {
        for (int i = 0; i < count; ++i) {
            for (int c = 0; c < channels; ++c, ++upper, ++lower) {
                // Compares addresses, not values: the caller passes one row twice if it counts
                // alone, and its values are then copied without arithmetic. Stepping by
                // layout.channels leaves alpha untouched.
                elements(dst)[i * layout.channels + c] =
                    upper == lower ? *upper : mean(*upper, *lower, weight);
            }
        }
    }

private:
    [[gnu::always_inline]] static T mean(T a, T b, Weight weight) {
        if constexpr (std::is_same_v<T, float>) {
            return (1 - weight) * a + weight * b;
        } else {
            // Both weights add up to 2^14, so even 65535 * 16384 + 8192 fits in 32 bits.
            return T((a * (16384 - weight) + b * weight + 8192) >> 14); // halves go up
        }
    }

    int32_t* pixels; // at or before the centres
    Weight* weights; // of the next ones
    int32_t last;
};

// ---- All of it -------------------------------------------------------------------------------------------

template <class T, Layout layout>
void resizeRowsLinear(const ResizeState& state) {
    constexpr bool bytes = std::is_same_v<T, uint8_t>;
    if constexpr (bytes && (layout.channels == 1 || layout.keepsAlpha)) {
        // Only the first centres are compared here. If resizeByHalves returns false, the general
        // way below does the work.
        const SourcePlace column(centreOf(state.x, 0), state.x.size), row(centreOf(state.y, 0), state.y.size);
        if (column.fraction == 0.5 && row.fraction == 0.5 &&
            resizeByHalves<T, layout>(state, column.pixel, row.pixel)) {
            return;
        }
    }
    using Columns = std::conditional_t<bytes, ByteColumns<layout>, PlainColumns<T, layout>>;
    using Value = typename Columns::Value;
    Arena arena(state.buffer);
    const Columns columns(state.x, arena);
    using Ring = RowRing<Value, 2>;
    const auto ringSize = Ring::size(columns.length);
    Ring ring(arena.take<Value>(ringSize.elements), ringSize);
    forEachPlane<T, layout>(state, [&](const Region<T>& image) {
        // Rows are known by their numbers alone, so those of the previous plane would be taken for
        // this one's.
        ring.clear();
        // In pictures larger than the caches the processor doesn't foresee the rows to come.
        const int64_t ahead = state.y.size * image.srcStep > 1 << 24 ? 2 * image.srcStep : 0;
        for (int64_t y = 0; y < image.height; ++y) {
            const SourcePlace place(centreOf(state.y, y), state.y.size);
            // Before the first row or from the last one on there is no second row to blend with.
            const bool outside = place.pixel < 0 || place.pixel == state.y.size - 1;
            const int32_t row = std::max(place.pixel, 0);
            auto filtered = [&](int32_t r) {
                // Neighbouring rows differ in their lowest bit, so filtering the lower one can't
                // overwrite the upper one. The key also tells how a row was rounded: row 7 of
                // eight has key 14 as a lower row but 15 as the outermost, and is filtered again.
                return ring.find(r & 1, 2 * int64_t(r) + outside,
                                 [&](Value* out) { columns.filter(image.srcRow(r), out, outside, ahead); });
            };
            const auto weight = Columns::weightOf(place.fraction);
            const Value* upper = filtered(row);
            // A float that is infinite counts even without a weight.
            const bool alone = outside || (weight == 0 && !std::is_same_v<T, float>);
            columns.blend(upper, alone ? upper : filtered(row + 1), weight, image.dstRow(y), state.x.count,
                          image.dstStep);
        }
    });
}

template void resizeRowsLinear<uint8_t, C1>(const ResizeState&);
template void resizeRowsLinear<uint8_t, AC4>(const ResizeState&);

const ResizeOfAllTypes* linearKernels() {
    static constexpr auto kernels = ResizeOfAllTypes::from([]<class T>() -> ResizeKernelsOf<T> {
        return {{resizeRowsLinear<T, C1>, resizeRowsLinear<T, C3>, resizeRowsLinear<T, C4>,
                 resizeRowsLinear<T, AC4>}};
    });
    return &kernels;
}

} // namespace zelto::LEVEL
