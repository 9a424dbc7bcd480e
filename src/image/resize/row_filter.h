// The first half of a cubic or Lanczos filter: source rows become sums of products, one for each column and
// channel of the destination.
#pragma once

#include "image/kept_rows.h"
#include "image/resize/orders.h"
#include "image/resize/taps.h"

#include <bit>

namespace zelto::LEVEL {

// The latest rows that were filtered, as many as there is room for: a power of 2, so that row y is found
// without a division.
struct FilteredRows {
    float* first;
    int64_t distance, count;

    FilteredRows(float* memory, int64_t room, int lanes)
        : first(memory), distance(KeptRowsSize<float>(1, lanes).distance),
          count(std::bit_floor(unsigned(room) / unsigned(distance))) {}

    [[gnu::always_inline]] float* operator[](int64_t y) const { return first + (y & (count - 1)) * distance; }
};

template <class T, Layout layout, int taps>
class RowFilter {
    static constexpr int perPixel = pixelLanes<layout>;
    static constexpr bool canShuffle = targetLevel >= levelU8 && layout.channels == 1 && sizeof(T) == 1;

    // Where four lanes have their pixels, in the sequence in which the products are added: places are in the
    // row, or in a vector of bytes that are loaded together from `starts` on.
    struct Four {
        int32_t places[taps][4 / perPixel];
        int32_t starts[canShuffle ? 4 : 0];
    };
    // All that a vector of sums is made with.
    struct Step {
        FloatVector weights[taps];
        Four fours[floatLanes / 4];
    };

public:
    // With these, steps and filtered rows take 30 KB of the stack. Half as many are up to 1.5 times as slow,
    // strips of whole cache lines up to 1.3 times.
    static constexpr int leastRows = std::bit_ceil(unsigned(taps));
    static constexpr int fitting = 30000 / (sizeof(Step) / floatLanes + leastRows * sizeof(float));
    static constexpr int lanes = (fitting - 16) / 64 * 64 + 16;
    static constexpr int strip = lanes / perPixel, stepCount = lanes / floatLanes;

    // Of a strip of columns. Two filters can share them, each for half as many.
    using Steps = Step[stepCount];

    explicit RowFilter(Step* itsSteps) : steps(itsSteps) {}

    // orderOf(i) is the order of column i; they all have the same brackets.
    template <class OrderOf>
    void prepare(const Taps<taps>* columns, int count, int32_t srcWidth, OrderOf orderOf) {
        sums = (count * perPixel + floatLanes - 1) / floatLanes * floatLanes;
        for (int lane = 0; lane < sums; lane += perPixel) {
            const int i = std::min(lane / perPixel, count - 1);
            int32_t pixels[taps];
            for (int k = 0; k < taps; ++k) {
                pixels[k] = std::clamp(columns[i].first + k, 0, srcWidth - 1);
            }
            Step& step = steps[lane / floatLanes];
            const TapOrder& order = orderOf(i);
            for (int k = 0; k < taps; ++k) {
                step.fours[lane % floatLanes / 4].places[k][lane % 4 / perPixel] = pixels[order.taps[k]];
                // One store for each pixel: a vector of what many wrote would have to wait for them.
                using Weights = std::conditional_t<perPixel == 4, f32x4, float>;
                store(reinterpret_cast<float*>(&step.weights[k]) + lane % floatLanes,
                      columns[i].weights[order.taps[k]] - Weights{});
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

    // The sums of a row, a few more than the columns have.
    int size() const { return sums; }

    // Filters the source's rows from y on.
    void operator()(const Region<T>& image, int64_t y, int64_t end, int32_t height,
                    const FilteredRows& filtered) const {
        filter(*this, image, y, end, height, filtered);
    }

private:
    // Pixels get into a vector one by one or, up to twice as fast, by a shuffle for each tap: of 16 bytes
    // that hold those of four columns, or else of a few bytes for each column.
    enum Source { singly, fourColumns, eachColumn };
    using BytesOfColumn = std::conditional_t<taps == 4, uint32_t, uint64_t>;

    // Turns places in the row into those in vectors that hold so many bytes for each `columns` columns. False
    // if some pixels lie farther apart.
    template <int columns, int bytes>
    bool placeInVectors(int32_t srcWidth) {
        if (srcWidth < bytes) {
            return false;
        }
        auto forEachFour = [&](auto place) {
            for (int lane = 0; lane < sums; lane += 4) {
                if (!place(steps[lane / floatLanes].fours[lane % floatLanes / 4])) {
                    return false;
                }
            }
            return true;
        };
        const bool fit = forEachFour([=](Four& four) {
            for (int i = 0; i < 4; i += columns) {
                int32_t start = srcWidth - bytes, last = 0;
                for (int k = 0; k < taps; ++k) {
                    start = std::min(start, four.places[k][i]);
                    last = std::max(last, four.places[k][i + columns - 1]);
                }
                if (last - start >= bytes) {
                    return false;
                }
                for (int k = i; k < i + columns; ++k) {
                    four.starts[k] = start;
                }
            }
            return true;
        });
        return fit && forEachFour([](Four& four) {
                   const i32x4 begin =
                       i32x4{0, 1, 2, 3} / columns * bytes % 16; // of a column's bytes in a vector
                   for (auto& places : four.places) {
                       const i32x4 place = load<i32x4>(places) - load<i32x4>(four.starts) + begin;
                       store(places, place | -256); // the lane's other bytes are 0
                   }
                   return true;
               });
    }

    using Lanes = Vector<std::conditional_t<std::is_floating_point_v<T>, float, int32_t>, 4>;

    // The pixels of tap k for four lanes.
    template <Source source>
    [[gnu::always_inline]] static Lanes pixelsAt(const T* row, const Four& four, int k) {
        const auto& place = four.places[k];
        auto shuffled = [&](auto v) { return i32x4(shuffleBytes(u8x16(v), load<i8x16>(place))); };
        auto bytes = [&](int column) { return load<BytesOfColumn>(row + four.starts[column]); };
        if constexpr (source == fourColumns) {
            return shuffled(load<u8x16>(row + four.starts[0]));
        } else if constexpr (source == eachColumn && taps == 4) {
            return shuffled(u32x4{bytes(0), bytes(1), bytes(2), bytes(3)});
        } else if constexpr (source == eachColumn) {
            const i32x4 low = shuffled(u64x2{bytes(0), bytes(1)}), high = shuffled(u64x2{bytes(2), bytes(3)});
            return __builtin_shufflevector(low, high, 0, 1, 6, 7);
        } else if constexpr (layout.channels == 1) {
            return Lanes{load<T>(row + place[0]), load<T>(row + place[1]), load<T>(row + place[2]),
                         load<T>(row + place[3])};
        } else {
            return loadPixel<Lanes, layout>(row + int64_t(place[0]) * layout.channels);
        }
    }

    template <Source source, Brackets brackets>
    static void filterRows(const RowFilter& self, const Region<T>& image, int64_t y, int64_t end,
                           int32_t height, const FilteredRows& filtered) {
        const Step *const first = self.steps, *const last = first + self.sums / floatLanes;
        const T* before = nullptr;
        for (; y < end; ++y) {
            const T* const row = image.srcRow(std::clamp<int64_t>(y, 0, height - 1));
            float* out = filtered[y];
            if (row == before) { // above and below the source its outermost rows are repeated
                __builtin_memcpy(out, filtered[y - 1], self.sums * sizeof(float));
                continue;
            }
            before = row;
            for (const Step* step = first; step < last; ++step, out += floatLanes) {
                FloatVector terms[taps];
                for (int k = 0; k < taps; ++k) {
                    terms[k] = toFloats(pixelsAt<source>(row, step->fours[0], k),
                                        pixelsAt<source>(row, step->fours[floatLanes / 4 - 1], k)) *
                               step->weights[k];
                }
                store(out, addUp<brackets>(terms));
            }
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

    using Filter = void (*)(const RowFilter&, const Region<T>&, int64_t, int64_t, int32_t,
                            const FilteredRows&);

    template <Source source>
    static Filter filterFor(Brackets brackets) {
        if constexpr (targetLevel > levelMx) {
            if (brackets == pairs) {
                return filterRows<source, pairs>;
            }
            if constexpr (taps == 6) {
                if (brackets != noBrackets) {
                    return brackets == triples ? filterRows<source, triples>
                                               : filterRows<source, pairsThenRest>;
                }
            }
        }
        return filterRows<source, noBrackets>;
    }

    Step* steps;
    int sums;
    Filter filter;
};

} // namespace zelto::LEVEL
