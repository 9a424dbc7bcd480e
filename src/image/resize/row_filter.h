// The first half of a cubic or Lanczos filter: a source row becomes sums of products, one for each column and
// channel of the destination.
#pragma once

#include "image/resize/orders.h"
#include "image/resize/taps.h"

namespace zelto::LEVEL {

// Tables for a strip of columns. `sums` has `lanes` elements, a few of which may come after the last column.
template <class T, Layout layout, int taps>
class RowFilter {
public:
    static constexpr int lanes = 512, strip = lanes / pixelLanes<layout>;

    // orderOf(i) is the order of column i; they all have the same brackets.
    template <class OrderOf>
    void prepare(const Taps<taps>* columns, int count, int32_t srcWidth, OrderOf orderOf) {
        constexpr int perPixel = pixelLanes<layout>, perStep = 16 / perPixel;
        width = (count + perStep - 1) / perStep * perStep;
        for (int i = 0; i < width; ++i) {
            const int column = std::min(i, count - 1);
            const Order& order = orderOf(column);
            for (int k = 0; k < taps; ++k) {
                const int tap = order.taps[k];
                places[k][i] = std::clamp(columns[column].first + tap, 0, srcWidth - 1) * layout.channels;
                for (int c = 0; c < perPixel; ++c) {
                    weights[k][i * perPixel + c] = columns[column].weights[tap];
                }
            }
        }
        const Brackets brackets = orderOf(0).brackets;
        if constexpr (!canShuffle) {
            filter = filterFor<singly>(brackets);
        } else {
            filter = placeInParts(4, 16, srcWidth)     ? filterFor<fours>(brackets)
                     : placeInParts(1, part, srcWidth) ? filterFor<parts>(brackets)
                                                       : filterFor<singly>(brackets);
        }
    }

    void operator()(const T* row, float* sums) const { filter(this, row, sums); }

private:
    // How pixels of one channel get into a vector: one by one, or by a shuffle for each tap. Four columns
    // often find theirs within 16 bytes, else each column finds its own within a part of them.
    enum Source { singly, fours, parts };
    static constexpr bool canShuffle = targetLevel >= levelU8 && layout.channels == 1 && sizeof(T) == 1;
    static constexpr int part = taps == 4 ? 4 : 8;

    // Turns `places` into those in a vector that is put together from `bytes` bytes for each `columns`
    // columns. False if these don't hold all their pixels.
    bool placeInParts(int columns, int bytes, int32_t srcWidth) {
        if (srcWidth < bytes) {
            return false;
        }
        for (int i = 0; i < width; i += columns) {
            int32_t first = srcWidth, last = 0;
            for (int k = 0; k < taps; ++k) {
                first = std::min(first, places[k][i]);
                last = std::max(last, places[k][i + columns - 1]);
            }
            starts[i / columns] = std::min(first, srcWidth - bytes);
            if (last - starts[i / columns] >= bytes) {
                return false;
            }
        }
        for (auto& ofTap : places) {
            for (int i = 0; i < width; ++i) {
                const int at = i / columns;
                ofTap[i] = (ofTap[i] - starts[at] + at * bytes % 16) | -256; // the lane's other bytes are 0
            }
        }
        return true;
    }

    using Lanes = Vector<std::conditional_t<std::is_floating_point_v<T>, float, int32_t>, 4>;

    // What gives the pixels of tap k for four lanes from i on.
    template <Source source>
    [[gnu::always_inline]] auto pixelsAt(const T* row, int i) const {
        if constexpr (source == fours || (source == parts && taps == 4)) {
            u8x16 v;
            if constexpr (source == fours) {
                v = load<u8x16>(row + starts[i / 4]);
            } else {
                const int32_t* start = starts + i;
                v = u8x16(u32x4{load<uint32_t>(row + start[0]), load<uint32_t>(row + start[1]),
                                load<uint32_t>(row + start[2]), load<uint32_t>(row + start[3])});
            }
            return [=, this](int k) { return i32x4(shuffleBytes(v, load<i8x16>(places[k] + i))); };
        } else if constexpr (source == parts) {
            const int32_t* start = starts + i;
            const u64x2 low = {load<uint64_t>(row + start[0]), load<uint64_t>(row + start[1])};
            const u64x2 high = {load<uint64_t>(row + start[2]), load<uint64_t>(row + start[3])};
            return [=, this](int k) {
                const i8x16 order = load<i8x16>(places[k] + i);
                return i32x4(__builtin_shufflevector(u64x2(shuffleBytes(u8x16(low), order)),
                                                     u64x2(shuffleBytes(u8x16(high), order)), 0, 3));
            };
        } else if constexpr (layout.channels == 1) {
            return [=, this](int k) {
                const int32_t* place = places[k] + i;
                return Lanes{load<T>(row + place[0]), load<T>(row + place[1]), load<T>(row + place[2]),
                             load<T>(row + place[3])};
            };
        } else {
            return [=, this](int k) { return loadPixel<Lanes, layout>(row + places[k][i / 4]); };
        }
    }

    template <Source source, Brackets brackets>
    static void filterRow(const RowFilter* tables, const T* row, float* sums) {
        const RowFilter& self =
            *static_cast<const RowFilter*>(__builtin_assume_aligned(tables, alignof(RowFilter)));
        for (int i = 0, end = self.width * pixelLanes<layout>; i < end; i += floatLanes) {
            const auto low = self.template pixelsAt<source>(row, i);
            const auto high = self.template pixelsAt<source>(row, i + floatLanes - 4);
            FloatVector terms[taps];
            for (int k = 0; k < taps; ++k) {
                terms[k] = toFloats(low(k), high(k)) * load<FloatVector>(self.weights[k] + i);
            }
            store(sums + i, addUp<brackets>(terms));
        }
    }

    [[gnu::always_inline]] static FloatVector toFloats(Lanes low, [[maybe_unused]] Lanes high) {
#ifdef __AVX__
        const auto v = Vector<LaneOf<Lanes>, 8>(_mm256_set_m128i(__m128i(high), __m128i(low)));
#else
        const auto v = low;
#endif
        if constexpr (std::is_floating_point_v<T>) {
            return v;
        } else {
            return toFloat(v);
        }
    }

    using Filter = void (*)(const RowFilter*, const T*, float*);

    template <Source source>
    static Filter filterFor(Brackets brackets) {
        if constexpr (targetLevel > levelMx) {
            if (brackets == pairs) {
                return filterRow<source, pairs>;
            }
            if constexpr (taps == 6) {
                if (brackets != inTurn) {
                    return brackets == triples ? filterRow<source, triples>
                                               : filterRow<source, pairsThenRest>;
                }
            }
        }
        return filterRow<source, inTurn>;
    }

    Filter filter;
    int width;             // of the tables, in columns
    int32_t starts[strip]; // in the row, of the parts of vectors
    // In the sequence in which the products are added; the places are in the row or in a vector.
    alignas(32) int32_t places[taps][strip];
    alignas(32) float weights[taps][lanes];
};

} // namespace zelto::LEVEL
