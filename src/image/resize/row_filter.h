// The first half of a cubic or Lanczos filter: a source row becomes sums of products, one for each column and
// channel of the destination.
#pragma once

#include "image/resize/orders.h"
#include "image/resize/taps.h"

namespace zelto::LEVEL {

template <class T, Layout layout, int taps>
class RowFilter {
    static constexpr int perPixel = pixelLanes<layout>;

public:
    // With these, tables and filtered rows take 30 KB of the stack. Half as many are up to 1.5 times as slow.
    static constexpr int lanes = 30000 / (4 * (taps + taps / perPixel + (taps + 1) + 1)) / 32 * 32;
    static constexpr int strip = lanes / perPixel;

    // Of a strip of columns. Two filters can share them, each for half as many.
    struct Tables {
        int32_t starts[strip]; // in the row, of the bytes that are loaded together
        // In the sequence in which the products are added; the places are in the row or in a vector.
        alignas(32) int32_t places[taps][strip];
        alignas(32) float weights[taps][lanes];
    };
    RowFilter(Tables& tables, int firstColumn)
        : starts(tables.starts + firstColumn), places(tables.places[0] + firstColumn),
          weights(tables.weights[0] + firstColumn * perPixel) {}

    // orderOf(i) is the order of column i; they all have the same brackets.
    template <class OrderOf>
    void prepare(const Taps<taps>* columns, int count, int32_t srcWidth, OrderOf orderOf) {
        constexpr int perStep = 16 / perPixel;
        const int padded = (count + perStep - 1) / perStep * perStep;
        width = padded;
        for (int i = 0; i < padded; ++i) {
            const int column = std::min(i, count - 1);
            const TapOrder& order = orderOf(column);
            for (int k = 0; k < taps; ++k) {
                const int tap = order.taps[k];
                placesOf(k)[i] = std::clamp(columns[column].first + tap, 0, srcWidth - 1) * layout.channels;
                const float weight = columns[column].weights[tap];
                for (int c = 0; c < perPixel; ++c) {
                    weightsOf(k)[i * perPixel + c] = weight;
                }
            }
        }
        const Brackets brackets = orderOf(0).brackets;
        if constexpr (!canShuffle) {
            filter = filterFor<singly>(brackets);
        } else {
            filter = placeInVectors<4, 16>(srcWidth)                      ? filterFor<fourColumns>(brackets)
                     : placeInVectors<1, sizeof(BytesOfColumn)>(srcWidth) ? filterFor<eachColumn>(brackets)
                                                                          : filterFor<singly>(brackets);
        }
    }

    // `sums` has `lanes` elements, a few of which may be written behind the last column.
    void operator()(const T* row, float* sums) const { filter(*this, row, sums); }

private:
    // Pixels get into a vector one by one or, up to twice as fast, by a shuffle for each tap: of 16 bytes
    // that hold those of four columns, or else of a few bytes for each column.
    enum Source { singly, fourColumns, eachColumn };
    static constexpr bool canShuffle = targetLevel >= levelU8 && layout.channels == 1 && sizeof(T) == 1;
    using BytesOfColumn = std::conditional_t<taps == 4, uint32_t, uint64_t>;

    [[gnu::always_inline]] int32_t* placesOf(int k) const { return places + k * strip; }
    [[gnu::always_inline]] float* weightsOf(int k) const {
        return static_cast<float*>(__builtin_assume_aligned(weights + k * lanes, 32));
    }

    // Turns places in the row into those in vectors that hold so many bytes for each `columns` columns. False
    // if some pixels lie farther apart.
    template <int columns, int bytes>
    bool placeInVectors(int32_t srcWidth) {
        if (srcWidth < bytes) {
            return false;
        }
        for (int i = 0; i < width; i += columns) {
            int32_t start = srcWidth - bytes, last = 0;
            for (int k = 0; k < taps; ++k) {
                start = std::min(start, placesOf(k)[i]);
                last = std::max(last, placesOf(k)[i + columns - 1]);
            }
            if (last - start >= bytes) {
                return false;
            }
            starts[i] = start;
        }
        for (int k = 0; k < taps; ++k) {
            for (int i = 0; i < width; ++i) {
                const int before = i / columns * bytes % 16, place = placesOf(k)[i] - starts[i - i % columns];
                placesOf(k)[i] = (before + place) | -256; // the lane's other bytes are 0
            }
        }
        return true;
    }

    using Lanes = Vector<std::conditional_t<std::is_floating_point_v<T>, float, int32_t>, 4>;

    // The pixels of tap k for four lanes from i on.
    template <Source source>
    [[gnu::always_inline]] Lanes pixelsAt(const T* row, int i, int k) const {
        const int32_t* const place = placesOf(k) + i / perPixel;
        auto shuffled = [=](auto v) { return i32x4(shuffleBytes(u8x16(v), load<i8x16>(place))); };
        auto bytes = [=, this](int column) { return load<BytesOfColumn>(row + starts[i + column]); };
        if constexpr (source == fourColumns) {
            return shuffled(load<u8x16>(row + starts[i]));
        } else if constexpr (source == eachColumn && taps == 4) {
            return shuffled(u32x4{bytes(0), bytes(1), bytes(2), bytes(3)});
        } else if constexpr (source == eachColumn) {
            const i32x4 low = shuffled(u64x2{bytes(0), bytes(1)}), high = shuffled(u64x2{bytes(2), bytes(3)});
            return __builtin_shufflevector(low, high, 0, 1, 6, 7);
        } else if constexpr (layout.channels == 1) {
            return Lanes{load<T>(row + place[0]), load<T>(row + place[1]), load<T>(row + place[2]),
                         load<T>(row + place[3])};
        } else {
            return loadPixel<Lanes, layout>(row + *place);
        }
    }

    template <Source source, Brackets brackets>
    static void filterRow(const RowFilter& tables, const T* row, float* sums) {
        const RowFilter self = tables; // whose pointers stay in registers
        for (int i = 0, end = self.width * perPixel; i < end; i += floatLanes) {
            FloatVector terms[taps];
            for (int k = 0; k < taps; ++k) {
                terms[k] = toFloats(self.template pixelsAt<source>(row, i, k),
                                    self.template pixelsAt<source>(row, i + floatLanes - 4, k)) *
                           load<FloatVector>(self.weightsOf(k) + i);
            }
            store(sums + i, addUp<brackets>(terms));
        }
    }

    [[gnu::always_inline]] static FloatVector toFloats(Lanes low, [[maybe_unused]] Lanes high) {
#ifdef __AVX__
        const auto v = joinHalves(low, high);
#else
        const auto v = low;
#endif
        if constexpr (std::is_floating_point_v<T>) {
            return v;
        } else {
            return toFloat(v);
        }
    }

    using Filter = void (*)(const RowFilter&, const T*, float*);

    template <Source source>
    static Filter filterFor(Brackets brackets) {
        if constexpr (targetLevel > levelMx) {
            if (brackets == pairs) {
                return filterRow<source, pairs>;
            }
            if constexpr (taps == 6) {
                if (brackets != noBrackets) {
                    return brackets == triples ? filterRow<source, triples>
                                               : filterRow<source, pairsThenRest>;
                }
            }
        }
        return filterRow<source, noBrackets>;
    }

    int32_t *starts, *places;
    float* weights;
    int width; // in columns
    Filter filter;
};

} // namespace zelto::LEVEL
