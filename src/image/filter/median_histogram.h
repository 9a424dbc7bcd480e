// Medians of bytes under any mask, from running counts: their cost hardly grows with the mask.
#pragma once

#include "image/region.h"

#include <algorithm>

namespace zelto::LEVEL {

// A byte is taken as two digits of 4 bits. Lane i of a digit's totals counts the bytes in which it is i or
// less, so that the median's digit shows at once, without a search.
template <class Count>
struct DigitTotals {
    static constexpr int vectors = sizeof(Count);
    Vector<Count> v[vectors];

    [[gnu::always_inline]] DigitTotals& operator+=(const DigitTotals& other) {
        for (int i = 0; i < vectors; ++i) {
            v[i] += other.v[i];
        }
        return *this;
    }
    [[gnu::always_inline]] DigitTotals& operator-=(const DigitTotals& other) {
        for (int i = 0; i < vectors; ++i) {
            v[i] -= other.v[i];
        }
        return *this;
    }

    // Moves a window's totals by a column, whose totals may have narrower lanes.
    template <class ColumnCount>
    [[gnu::always_inline]] void move(const DigitTotals<ColumnCount>& entering,
                                     const DigitTotals<ColumnCount>& leaving) {
        if constexpr (sizeof(ColumnCount) == sizeof(Count)) {
            for (int i = 0; i < vectors; ++i) {
                v[i] += entering.v[i] - leaving.v[i];
            }
        } else if constexpr (targetLevel >= levelU8) {
            const auto [low, high] = interleave(entering.v[0], leaving.v[0]);
            const i8x16 signs = i8x16(broadcast<u16x8>(0xFF01));
            v[0] += u16x8(mulAddPairs(low, signs));
            v[1] += u16x8(mulAddPairs(high, signs));
        } else {
            v[0] += widenLow<u16x8>(entering.v[0]) - widenLow<u16x8>(leaving.v[0]);
            v[1] += widenHigh<u16x8>(entering.v[0]) - widenHigh<u16x8>(leaving.v[0]);
        }
    }

    // The digit of the byte that has `rank` others before it.
    [[gnu::always_inline]] int digitOf(Count rank) const {
        const auto ranks = broadcast<Vector<Count>>(rank);
        i8x16 notAbove;
        if constexpr (vectors == 1) {
            notAbove = min(v[0], ranks) == v[0];
        } else if constexpr (vectors == 2) {
            notAbove = pack<i8x16>(subSaturate(v[0], ranks) == 0, subSaturate(v[1], ranks) == 0);
        } else {
            auto both = [&](int i) {
                return pack<i16x8>(i32x4(v[i]) <= i32x4(ranks), i32x4(v[i + 1]) <= i32x4(ranks));
            };
            notAbove = pack<i8x16>(both(0), both(2));
        }
        return __builtin_ctz(~_mm_movemask_epi8(__m128i(notAbove)));
    }
};

// What one byte with each digit adds.
template <class Count>
struct ByDigit {
    DigitTotals<Count> of[16];
};
template <class Count>
constexpr ByDigit<Count> oneByte = [] {
    Count totals[16][16] = {};
    for (int i = 0; i < 256; ++i) {
        totals[i / 16][i % 16] = i % 16 >= i / 16;
    }
    return __builtin_bit_cast(ByDigit<Count>, totals);
}();

// The bytes of one column of the mask: all of them by their upper digit, and those of each upper digit by the
// lower one.
template <class Count>
struct Column {
    DigitTotals<Count> upper, lower[16];

    [[gnu::always_inline]] void add(int byte) {
        upper += oneByte<Count>.of[byte >> 4];
        lower[byte >> 4] += oneByte<Count>.of[byte & 15];
    }
    [[gnu::always_inline]] void remove(int byte) {
        upper -= oneByte<Count>.of[byte >> 4];
        lower[byte >> 4] -= oneByte<Count>.of[byte & 15];
    }
};

// Bytes `stride` apart, a row of at most `widest` windows and the rows below it.
struct ByteWindows {
    static constexpr int64_t widest = 960; // their columns stay in the second cache

    const uint8_t* src; // where the first window begins
    int64_t srcStep, stride, width, height;
    RegionSize mask;

    // There must be room for width + mask.width columns. ColumnCount holds the mask's height and Count its
    // area. Calls finish(x, y, median, rank), where the rank is that among the bytes equal to the median.
    template <class Count, class ColumnCount, class Finish>
    void findMedians(Column<ColumnCount>* memory, Finish finish) const {
        const int64_t columnCount = width + mask.width - 1;
        std::fill_n(memory, columnCount + 1, Column<ColumnCount>{});
        Column<ColumnCount>* const columns = memory + 1; // columns[-1] stays empty
        for (int64_t y = 0; y < mask.height; ++y) {
            const uint8_t* row = rowAt(src, srcStep, y);
            for (int64_t x = 0; x < columnCount; ++x) {
                columns[x].add(row[x * stride]);
            }
        }

        uint8_t digits[widest + 1];
        Count ranks[widest];
        for (int64_t y = 0; y < height; ++y) {
            if (y > 0) {
                const uint8_t *leaving = rowAt(src, srcStep, y - 1),
                              *entering = rowAt(leaving, srcStep, mask.height);
                for (int64_t x = 0; x < columnCount; ++x) {
                    columns[x].add(entering[x * stride]);
                    columns[x].remove(leaving[x * stride]);
                }
            }
            findUpperDigits(columns, digits, ranks);
            findLowerDigits(columns, digits, ranks,
                            [=](int64_t x, int median, int rank) { finish(x, y, median, rank); });
        }
    }

private:
    // The upper digits of a row's medians, and their ranks among the bytes that have this digit.
    template <class Count, class ColumnCount>
    [[gnu::always_inline]] void findUpperDigits(const Column<ColumnCount>* columns, uint8_t* digits,
                                                Count* ranks) const {
        const int rank = int(int64_t(mask.width) * mask.height / 2);
        DigitTotals<Count> window = {};
        for (int64_t x = 0; x < mask.width - 1; ++x) {
            window.move(columns[x].upper, columns[-1].upper);
        }
        Count below[17] = {};
        for (int64_t x = 0; x < width; ++x) {
            window.move(columns[x + mask.width - 1].upper, columns[x - 1].upper);
            store(below + 1, window);
            const int digit = window.digitOf(Count(rank));
            digits[x] = uint8_t(digit);
            ranks[x] = Count(rank - below[digit]);
        }
        digits[width] = 16;
    }

    // Each upper digit has totals of its own, which wait while others are wanted.
    template <class Count, class ColumnCount, class Finish>
    [[gnu::always_inline]] void findLowerDigits(const Column<ColumnCount>* columns, const uint8_t* digits,
                                                const Count* ranks, Finish finish) const {
        struct {
            DigitTotals<Count> totals;
            int64_t next; // the window after the one that they are of
        } waiting[16];
        for (auto& w : waiting) {
            w.next = -mask.width;
        }
        Count below[17] = {};
        for (int64_t x = 0; x < width;) {
            const int digit = digits[x];
            int64_t next = waiting[digit].next;
            DigitTotals<Count> window = waiting[digit].totals;
            if (2 * (x - next) > mask.width) { // less work than to catch up
                window = {};
                for (int64_t i = -1; i < mask.width - 1; ++i) {
                    window.move(columns[x + i].lower[digit], columns[-1].lower[digit]);
                }
            } else {
                for (; next < x; ++next) {
                    window.move(columns[next + mask.width - 1].lower[digit], columns[next - 1].lower[digit]);
                }
            }
            for (; digits[x] == digit; ++x) {
                window.move(columns[x + mask.width - 1].lower[digit], columns[x - 1].lower[digit]);
                const int lower = window.digitOf(ranks[x]);
                store(below + 1, window);
                finish(x, digit << 4 | lower, ranks[x] - below[lower]);
            }
            waiting[digit] = {window, x};
        }
    }
};

} // namespace zelto::LEVEL
