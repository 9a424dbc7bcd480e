// The first half of a cubic or Lanczos filter: a source row becomes sums of products, one for each column and
// channel of the destination.
#pragma once

#include "image/resize/gather.h"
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
        int32_t starts[strip / 4 + 1]; // of the windows
        // In the sequence in which the products are added; the places are in the row or in a window.
        alignas(32) int32_t places[taps][strip];
        alignas(32) float weights[taps][lanes];
    };
    RowFilter(Tables& tables, int firstColumn)
        : starts(tables.starts + firstColumn / 4), places(tables.places[0] + firstColumn),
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
            filter = filterFor<0>(brackets);
        } else {
            filter = findWindows(1, srcWidth)   ? filterFor<1>(brackets)
                     : findWindows(2, srcWidth) ? filterFor<2>(brackets)
                                                : filterFor<0>(brackets);
        }
    }

    // `sums` has `lanes` elements, a few of which may be written behind the last column.
    void operator()(const T* row, float* sums) const { filter(*this, row, sums); }

private:
    // Pixels of one channel get into a vector one by one or, 1.5 times as fast, by shuffles.
    static constexpr bool canShuffle = targetLevel >= levelU8 && layout.channels == 1 && sizeof(T) == 1;

    [[gnu::always_inline]] int32_t* placesOf(int k) const { return places + k * strip; }
    [[gnu::always_inline]] float* weightsOf(int k) const {
        return static_cast<float*>(__builtin_assume_aligned(weights + k * lanes, 32));
    }

    // Turns places in the row into those in windows of so many vectors, one for every four columns. False if
    // these don't hold all pixels.
    bool findWindows(int vectors, int32_t srcWidth) {
        const int bytes = 16 * vectors;
        if (srcWidth < bytes) {
            return false;
        }
        for (int i = 0; i < width; i += 4) {
            int32_t start = srcWidth - bytes, last = 0;
            for (int k = 0; k < taps; ++k) {
                start = std::min(start, placesOf(k)[i]);
                last = std::max(last, placesOf(k)[i + 3]);
            }
            if (last - start >= bytes) {
                return false;
            }
            starts[i / 4] = start;
        }
        for (int k = 0; k < taps; ++k) {
            for (int i = 0; i < width; ++i) {
                placesOf(k)[i] = (placesOf(k)[i] - starts[i / 4]) | -256; // the lane's other bytes are 0
            }
        }
        return true;
    }

    using Lanes = Vector<std::conditional_t<std::is_floating_point_v<T>, float, int32_t>, 4>;

    // The pixels of tap k for four lanes from i on, by windows of `vectors` vectors or, with 0, one by one.
    template <int vectors>
    [[gnu::always_inline]] Lanes pixelsAt(const T* row, int i, int k) const {
        const int32_t* const place = placesOf(k) + i / perPixel;
        if constexpr (vectors > 0) {
            return Lanes(gather<vectors>(row + starts[i / 4], load<u8x16>(place)));
        } else if constexpr (layout.channels == 1) {
            return Lanes{load<T>(row + place[0]), load<T>(row + place[1]), load<T>(row + place[2]),
                         load<T>(row + place[3])};
        } else {
            return loadPixel<Lanes, layout>(row + *place);
        }
    }

    template <int vectors, Brackets brackets>
    static void filterRow(const RowFilter& tables, const T* row, float* sums) {
        const RowFilter self = tables; // whose pointers stay in registers
        for (int i = 0, end = self.width * perPixel; i < end; i += floatLanes) {
            FloatVector terms[taps];
            for (int k = 0; k < taps; ++k) {
                terms[k] = toFloats(self.template pixelsAt<vectors>(row, i, k),
                                    self.template pixelsAt<vectors>(row, i + floatLanes - 4, k)) *
                           load<FloatVector>(self.weightsOf(k) + i);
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

    using Filter = void (*)(const RowFilter&, const T*, float*);

    template <int vectors>
    static Filter filterFor(Brackets brackets) {
        if constexpr (targetLevel > levelMx) {
            if (brackets == pairs) {
                return filterRow<vectors, pairs>;
            }
            if constexpr (taps == 6) {
                if (brackets != noBrackets) {
                    return brackets == triples ? filterRow<vectors, triples>
                                               : filterRow<vectors, pairsThenRest>;
                }
            }
        }
        return filterRow<vectors, noBrackets>;
    }

    int32_t *starts, *places;
    float* weights;
    int width; // in columns
    Filter filter;
};

} // namespace zelto::LEVEL
