// Sums of the products of a kernel's taps with the pixels under it. Here the window of pixel (x, y) of a
// region's destination begins at pixel (x, y) of its source, and the taps lie in the window's order: row by
// row from its top left pixel on.
#pragma once

#include "core/memory.h"
#include "image/kept_rows.h"
#include "image/region.h"
#include "simd/map.h"

#include <algorithm>

namespace zelto::LEVEL {

// ---- The order of additions -------------------------------------------------------------------------------

// The order shows in the last bits of floats. Some products are added up before they join a sum: `count` of
// them, from tap `first` on.
struct Group {
    int first, count;
};

// How the products of a window's row join a sum. "(23)(01)4" is about its last five taps: those in brackets
// are added up first. All before them join one by one.
struct Order {
    int taps = 0;
    Group groups[3] = {};

    constexpr Order(const char* text) {
        for (Group* group = groups; *text; ++group) {
            const bool inBrackets = *text == '(';
            text += inBrackets;
            group->first = *text - '0';
            do {
                ++group->count;
                ++text;
            } while (inBrackets && *text != ')');
            text += inBrackets;
            taps += group->count;
        }
    }
};
constexpr Order inTurn = "", firstThreeTogether = "(012)34";

// ---- Pixel by pixel ---------------------------------------------------------------------------------------

// For taps of any size, and without memory. tap(i) is the tap that the window's i-th pixel meets. A sum goes
// on from row to row, or each row has a sum of its own that joins it.
template <class Sum, Layout layout, class T, class Tap, class Result>
void sumPixels(const Region<T>& region, RegionSize kernel, Tap tap, Result result, bool rowsApart = false) {
    for (int64_t y = 0; y < region.height; ++y) {
        for (int64_t x = 0; x < region.width; ++x) {
            if (layout.keepsAlpha && x % layout.channels == 3) {
                continue;
            }
            Sum sum = 0;
            int64_t t = 0;
            for (int64_t i = 0; i < kernel.height; ++i) {
                const auto* pixels = elements(region.srcRow(y + i)) + x;
                Sum latest = rowsApart ? 0 : sum;
                for (int64_t j = 0; j < kernel.width; ++j) {
                    latest += Sum(pixels[j * layout.channels]) * Sum(tap(t++));
                }
                sum = rowsApart ? sum + latest : latest;
            }
            elements(region.dstRow(y))[x] = result(sum);
        }
    }
}

// ---- In vectors -------------------------------------------------------------------------------------------

// Rows of elements become rows of cells: floats or, for sums of integers, pairs of an element and the same
// channel of the next pixel, each half as wide as a sum. So one multiplication takes two taps:
//
//     elements    a    b    c    d ...                    taps    t0 t1  t2 0
//     cells      a b  b c  c d  d e ...      the first window    a*t0 + b*t1 + c*t2 + d*0
template <class Cell>
using SumsOf = std::conditional_t<std::is_same_v<Cell, float>, FloatVector, Vector<Cell>>;
template <class Sums>
constexpr int tapsAtOnce = std::is_integral_v<LaneOf<Sums>> ? 2 : 1;

template <class V>
[[gnu::always_inline]] inline V multiply(V pixels, V taps) {
    if constexpr (std::is_same_v<V, i32x4>) {
        return mulAddPairs(i16x8(pixels), i16x8(taps));
    } else if constexpr (std::is_same_v<V, i16x8>) {
        return mulAddPairs(u8x16(pixels), i8x16(taps));
    } else {
        return pixels * taps;
    }
}

template <Layout layout, class T>
void makeCells(float* cells, const T* row, int64_t len) {
    mapFrom<FloatVector>([](const T* p) { return AllLanes<FloatVector>::load(p); }, cells, len, row);
}

template <Layout layout, class Cell, class T>
void makeCells(Cell* cells, const T* row, int64_t len) {
    using Pairs = Interleaved<Vector<T>>;
    auto pairs = [](const T* pixels, const T* next) -> Pairs {
        if constexpr (sizeof(Cell) == 2 * sizeof(T)) {
            return interleave(load<Vector<T>>(pixels), load<Vector<T>>(next));
        } else {
            auto eight = [](const T* p) { return Vector<T>(u64x2{load<uint64_t>(p)}); };
            return interleave(interleave(eight(pixels), eight(next)).low, Vector<T>{});
        }
    };
    const int64_t paired = len - layout.channels;
    mapFrom<Pairs>(pairs, cells, paired, row, row + layout.channels);
    for (int64_t i = paired; i < len; ++i) {
        cells[i] = std::make_unsigned_t<T>(elements(row)[i]);
    }
}

// Adds up the products of `count` neighbouring taps and then adds them to sums: vectors side by side, or
// `apart` vectors from each other. A second row of sums takes the same cells times the row of taps before.
template <int count, int rows, Layout layout, int apart, class Cell, class Tap, class V, int vectors>
[[gnu::always_inline]] inline void addProducts(const Cell* cells, const Tap* taps, int64_t tapsInRow,
                                               V (*sums)[vectors]) {
    if constexpr (count > 0) {
        V t[rows][count];
        for (int row = 0; row < rows; ++row) {
            for (int i = 0; i < count; ++i) {
                t[row][i] = V(broadcast<Vector<Tap, sizeof(V) / sizeof(Tap)>>(taps[i - row * tapsInRow]));
            }
        }
        // Or the compiler keeps cells for later taps, and runs out of registers: up to 1.25 times as slow.
        asm("" : "+r"(cells));
#pragma GCC unroll 4
        for (int v = 0; v < vectors; ++v) {
            V pixels[count];
#pragma GCC unroll 3
            for (int i = 0; i < count; ++i) {
                pixels[i] =
                    AllLanes<V>::load(cells + v * apart * lanesOf<V> + i * tapsAtOnce<V> * layout.channels);
                if (rows > 1) {
                    // Or it is loaded for each row of sums: floats are up to 1.4 times as slow.
                    asm("" : "+x"(pixels[i]));
                }
            }
#pragma GCC unroll 2
            for (int row = 0; row < rows; ++row) {
                V sum = multiply(pixels[0], t[row][0]);
#pragma GCC unroll 3
                for (int i = 1; i < count; ++i) {
                    sum += multiply(pixels[i], t[row][i]);
                }
                sums[row][v] += sum;
            }
        }
    }
}

// Adds what one row under the kernel gives, to one or two rows of sums.
template <Order order, int rows, Layout layout, int apart = 1, class Cell, class Tap, class V, int vectors>
[[gnu::always_inline]] inline void addRow(const Cell* cells, const Tap* taps, int64_t tapsInRow,
                                          V (*sums)[vectors]) {
    auto add = [&]<int count> [[gnu::always_inline]] (std::integral_constant<int, count>, int64_t tap) {
        addProducts<count, rows, layout, apart>(cells + tap * tapsAtOnce<V> * layout.channels, taps + tap,
                                                tapsInRow, sums);
    };
    const int64_t grouped = tapsInRow - order.taps;
    for (int64_t tap = 0; tap < grouped; ++tap) {
        add(std::integral_constant<int, 1>(), tap);
    }
    add(std::integral_constant<int, order.groups[0].count>(), grouped + order.groups[0].first);
    add(std::integral_constant<int, order.groups[1].count>(), grouped + order.groups[1].first);
    add(std::integral_constant<int, order.groups[2].count>(), grouped + order.groups[2].first);
}

// Stores what result(sums, ...) makes of a row's sums, vectors of the destination's elements: `left` ones at
// most.
template <Layout layout, class T, class Result, class Sums, int vectors, class... Others>
[[gnu::always_inline]] inline void storeResults(T* out, int64_t left, Result result,
                                                const Sums (&sums)[vectors], const Others&... others) {
    using V = decltype(result(sums, others...));
#pragma GCC unroll 4
    for (int v = 0; v < vectors; v += lanesOf<V> / lanesOf<Sums>) {
        auto put = [&] [[gnu::always_inline]] (auto lanes) {
            storeByLayout(out, result(sums + v, (others + v)...), layout, lanes);
        };
        if (left >= lanesOf<V>) {
            put(AllLanes<V>());
        } else if (left > 0) {
            put(FirstLanes<V>{int(left)});
        }
        left -= lanesOf<V>;
        out += lanesOf<V>;
    }
}

// ---- Windows ----------------------------------------------------------------------------------------------

// Two rows of the result are worked out together, since they share most of what they read. Under a kernel of
// three rows, r0 to r2:
//
//     source    upper result    lower result
//       y            r0
//       y + 1        r1              r0
//       y + 2        r2              r1
//       y + 3                        r2
//
// The order holds for the rows that both read.
template <Layout layout, Order order, class Cell, class Tap, class Sums, int vectors>
[[gnu::always_inline]] inline void sumTwoRows(const KeptRows<Cell>& kept, const Cell* cells, const Tap* taps,
                                              int64_t tapsInRow, int64_t kernelHeight,
                                              Sums (&sums)[2][vectors]) {
    addRow<inTurn, 1, layout>(cells, taps, tapsInRow, sums);
    for (int64_t i = 1; i < kernelHeight; ++i) {
        cells = kept.below(cells);
        taps += tapsInRow;
        addRow<order, 2, layout>(cells, taps, tapsInRow, sums);
    }
    addRow<inTurn, 1, layout>(kept.below(cells), taps, tapsInRow, sums + 1);
}

// One row of the result, whose taps are too large for one sum: their upper parts make the first row of sums,
// their lower parts the second. In taps a row of lower parts stands before each row of upper ones.
template <Layout layout, class Cell, class Tap, class Sums, int vectors>
[[gnu::always_inline]] inline void sumInParts(const KeptRows<Cell>& kept, const Cell* cells, const Tap* taps,
                                              int64_t tapsInRow, int64_t kernelHeight,
                                              Sums (&sums)[2][vectors]) {
    for (int64_t i = 0; i < kernelHeight; ++i) {
        addRow<inTurn, 2, layout>(cells, taps + tapsInRow, tapsInRow, sums);
        taps += 2 * tapsInRow;
        cells = kept.below(cells);
    }
}

// Filters a region: result(sums) makes a vector of the destination's elements, or result(upper, lower) where
// taps are in parts. Each source row becomes cells once, which are kept while windows need them.
//
// False if there is no memory.
template <Layout layout, Order order = inTurn, class Cell = float, bool inParts = false, class Tap, class T,
          class Result>
bool sumWindows(const Region<T>& region, RegionSize kernel, const Tap* taps, Result result) {
    using Sums = SumsOf<Cell>;
    constexpr int vectors = 4; // in each of two rows of sums: they stay in registers
    constexpr int64_t block = vectors * lanesOf<Sums>, cellsInCache = 32768 / sizeof(Cell);
    constexpr int rowsAtOnce = inParts ? 1 : 2;
    const int64_t border = int64_t(kernel.width - 1) * layout.channels, keptRows = int64_t(kernel.height) + 1;
    const int64_t tapsInRow = (int64_t(kernel.width) + tapsAtOnce<Sums> - 1) / tapsAtOnce<Sums>;
    const int64_t fitting = std::clamp<int64_t>(cellsInCache / keptRows - border, 128, 1024);
    const int64_t stripLen = min(max(fitting, border), region.width + block - 1) & -block;

    // Sums behind the end of a row are formed too, but not stored.
    const KeptRowsSize<Cell> size(keptRows, stripLen + border);
    const Scratch<Cell> memory(size.elements);
    if (!memory) {
        return false;
    }
    std::fill_n(memory.data(), size.elements, 0);
    const KeptRows<Cell> kept(memory.data(), size);

    region.inStrips(stripLen, [&] [[gnu::always_inline]] (const Region<T>& strip) {
        int64_t made = 0;
        for (int64_t y = 0; y < strip.height; y += rowsAtOnce) {
            const int64_t rows = min<int64_t>(strip.height - y, rowsAtOnce);
            for (; made < y + rows + kernel.height - 1; ++made) {
                makeCells<layout>(kept[made], strip.srcRow(made), strip.width + border);
            }
            const Cell* const top = kept[y];
            for (int64_t x = 0; x < strip.width; x += block) {
                Sums sums[2][vectors] = {};
                if constexpr (inParts) {
                    sumInParts<layout>(kept, top + x, taps, tapsInRow, kernel.height, sums);
                    storeResults<layout>(strip.dstRow(y) + x, strip.width - x, result, sums[0], sums[1]);
                } else {
                    sumTwoRows<layout, order>(kept, top + x, taps, tapsInRow, kernel.height, sums);
                    storeResults<layout>(strip.dstRow(y) + x, strip.width - x, result, sums[0]);
                    if (rows == 2) {
                        storeResults<layout>(strip.dstRow(y + 1) + x, strip.width - x, result, sums[1]);
                    }
                }
            }
        }
    });
    return true;
}

} // namespace zelto::LEVEL
