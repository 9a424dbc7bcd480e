// Networks of minimums and maximums that find medians. The compiler works them out.
#pragma once

#include "level/constants.h"
#include "simd/vector.h"

#include <algorithm>

namespace zelto::LEVEL {

// ---- Sorting ----------------------------------------------------------------------------------------------

// Which elements of a network ascend.
struct Sequence {
    int count = 0;
    short elements[128] = {};

    constexpr void append(int element) { elements[count++] = short(element); }
    constexpr Sequence everySecond(int first) const {
        Sequence part;
        for (int i = first; i < count; i += 2) {
            part.append(elements[i]);
        }
        return part;
    }
};

// Pairs of elements that are put in order, one after the other.
struct Network {
    int count = 0;
    short low[1024] = {}, high[1024] = {};

    constexpr void order(int a, int b) {
        low[count] = short(a);
        high[count++] = short(b);
    }

    // Batcher's odd-even merge.
    constexpr Sequence merge(const Sequence& a, const Sequence& b) {
        if (a.count == 0 || b.count == 0) {
            return a.count ? a : b;
        }
        if (a.count == 1 && b.count == 1) {
            order(a.elements[0], b.elements[0]);
            return {2, {a.elements[0], b.elements[0]}};
        }
        const Sequence even = merge(a.everySecond(0), b.everySecond(0)),
                       odd = merge(a.everySecond(1), b.everySecond(1));
        Sequence all;
        all.append(even.elements[0]);
        for (int i = 0; i < odd.count || i + 1 < even.count; ++i) {
            if (i < odd.count && i + 1 < even.count) {
                order(odd.elements[i], even.elements[i + 1]);
            }
            if (i < odd.count) {
                all.append(odd.elements[i]);
            }
            if (i + 1 < even.count) {
                all.append(even.elements[i + 1]);
            }
        }
        return all;
    }

    constexpr Sequence sort(int first, int many) {
        if (many == 1) {
            return {1, {short(first)}};
        }
        const Sequence lower = sort(first, many / 2);
        return merge(lower, sort(first + many / 2, many - many / 2));
    }
};

template <int count>
struct Sorter {
    Network network;
    Sequence result;

    constexpr Sorter() { result = network.sort(0, count); }
};
template <int count>
constexpr Sorter<count> sorter;

// Where the caller needs few of the sorted elements, the compiler leaves out what only the others need.
template <int count, class V>
[[gnu::always_inline]] inline void sortVectors(V (&v)[count]) {
    unrolled<sorter<count>.network.count>([&] [[gnu::always_inline]] (auto i) {
        V &low = v[sorter<count>.network.low[i]], &high = v[sorter<count>.network.high[i]];
        const V least = min(low, high);
        high = max(low, high);
        low = least;
    });
    V sorted[count];
    unrolled<count>([&] [[gnu::always_inline]] (auto i) { sorted[i] = v[sorter<count>.result.elements[i]]; });
    unrolled<count>([&] [[gnu::always_inline]] (auto i) { v[i] = sorted[i]; });
}

// ---- The median of a square -------------------------------------------------------------------------------

// In a square whose rows and columns ascend, an element has (row + 1) * (column + 1) of them that aren't
// larger and (side - row) * (side - column) that aren't smaller. Those few are left that both allow to be the
// median. They are merged to two sequences.
template <int side>
struct Candidates {
    static constexpr int half = (side * side + 1) / 2;
    int first[side] = {}, end[side] = {}; // in each row
    int before[side] = {};                // the candidates of the rows above
    int count = 0, smaller = 0;           // elements that are known to be smaller than the median
    Network network;
    Sequence merged[2];

    constexpr Candidates() {
        Sequence rows[side];
        for (int row = 0; row < side; ++row) {
            first[row] = side;
            before[row] = count;
            for (int column = 0; column < side; ++column) {
                if ((side - row) * (side - column) > half) {
                    ++smaller;
                } else if ((row + 1) * (column + 1) <= half) {
                    first[row] = column < first[row] ? column : first[row];
                    end[row] = column + 1;
                    rows[row].append(count++);
                }
            }
        }
        // Even and odd rows each by themselves: the order between neighbouring rows then spares most steps.
        for (int gap = 2; gap < side; gap *= 2) {
            for (int row = 0; row + gap < side; row += row % 2 ? 2 * gap - 1 : 1) {
                rows[row] = network.merge(rows[row], rows[row + gap]);
            }
        }
        merged[0] = rows[0];
        merged[1] = rows[1];
    }
};
template <int side>
constexpr Candidates<side> candidates;

// The minimums and maximums that lead from the candidates to the median, without those that the order of the
// candidates makes needless: with those, medians of 7 x 7 pixels take 1.42 times as long. A network of
// minimums and maximums is right for all numbers if it is for zeros and ones; and of these it is enough to
// try the orders in which the median just is or just isn't a zero.
template <int side>
struct MedianSteps {
    static constexpr Candidates<side> from = {};
    static constexpr int inputs = from.count, most = 2 * from.network.count + from.merged[0].count * 2 + 4;

    struct Step {
        bool isMaximum;
        int a, b; // an input or, from `inputs` on, the result of a step
    };
    int count = 0, result = -1;
    Step steps[most] = {};

    constexpr MedianSteps() {
        int element[inputs] = {};
        for (int i = 0; i < inputs; ++i) {
            element[i] = i;
        }
        for (int i = 0; i < from.network.count; ++i) {
            int &low = element[from.network.low[i]], &high = element[from.network.high[i]];
            const int a = low, b = high;
            low = add(false, a, b);
            high = add(true, a, b);
        }
        // The element of a rank in two sequences: the least of the maximums of i elements of one and the rest
        // of the other.
        const int rank = from.half - from.smaller;
        for (int i = 0; i <= from.merged[0].count; ++i) {
            const int j = rank - i;
            if (j < 0 || j > from.merged[1].count) {
                continue;
            }
            const int a = i > 0 ? element[from.merged[0].elements[i - 1]] : -1;
            const int b = j > 0 ? element[from.merged[1].elements[j - 1]] : -1;
            const int largest = a < 0 ? b : b < 0 ? a : add(true, a, b);
            result = result < 0 ? largest : add(false, result, largest);
        }
        leaveOut();
    }

private:
    // One bit for each order that is tried.
    static constexpr int words = side <= 5 ? 1 : 8;
    struct Cases {
        int count = 0;
        uint64_t inputs[MedianSteps::inputs][words] = {}, median[words] = {};

        // zeros[row] of the elements of each row are zeros, `left` of them in the rows from `row` on.
        constexpr void add(int (&zeros)[side], int row, int left, bool medianIsOne) {
            if (row < side) {
                for (int many = 0; many <= left && many <= (row ? zeros[row - 1] : side); ++many) {
                    zeros[row] = many;
                    add(zeros, row + 1, left - many, medianIsOne);
                }
            } else if (left == 0) {
                const uint64_t bit = uint64_t(1) << count % 64;
                for (int r = 0; r < side; ++r) {
                    for (int i = from.first[r]; i < from.end[r]; ++i) {
                        inputs[from.before[r] + i - from.first[r]][count / 64] |= i >= zeros[r] ? bit : 0;
                    }
                }
                median[count / 64] |= medianIsOne ? bit : 0;
                ++count;
            }
        }
    };

    constexpr int add(bool isMaximum, int a, int b) {
        steps[count] = {isMaximum, a, b};
        return inputs + count++;
    }

    // Puts one of its inputs in the place of each step that allows it.
    constexpr void leaveOut() {
        Cases cases;
        int zeros[side] = {};
        cases.add(zeros, 0, from.half, false);
        cases.add(zeros, 0, from.half - 1, true);
        uint64_t bits[inputs + most][words] = {};
        for (int i = 0; i < inputs; ++i) {
            std::copy_n(cases.inputs[i], words, bits[i]);
        }
        auto isRightFrom = [&](int first) {
            for (int i = first; i < count; ++i) {
                const Step step = steps[i];
                for (int w = 0; w < words; ++w) {
                    const uint64_t a = bits[step.a][w], b = bits[step.b][w];
                    bits[inputs + i][w] = step.isMaximum ? a | b : a & b;
                }
            }
            return std::equal(cases.median, cases.median + words, bits[result]);
        };
        isRightFrom(0);
        for (int i = 0; i < count; ++i) {
            const Step step = steps[i];
            steps[i].b = step.a;
            if (isRightFrom(i)) {
                continue;
            }
            steps[i].a = steps[i].b = step.b;
            if (isRightFrom(i)) {
                continue;
            }
            steps[i] = step;
            isRightFrom(i);
        }
    }
};
template <int side>
constexpr MedianSteps<side> medianSteps;

template <int side, class V>
[[gnu::always_inline]] inline V medianOfCandidates(const V (&all)[candidates<side>.count]) {
    constexpr int inputs = candidates<side>.count, count = medianSteps<side>.count;
    V v[inputs + count];
    unrolled<inputs>([&] [[gnu::always_inline]] (auto i) { v[i] = all[i]; });
    unrolled<count>([&] [[gnu::always_inline]] (auto i) {
        constexpr auto step = medianSteps<side>.steps[i];
        const V a = v[step.a], b = v[step.b];
        v[inputs + i] = step.a == step.b ? a : step.isMaximum ? max(a, b) : min(a, b);
    });
    return v[medianSteps<side>.result];
}

} // namespace zelto::LEVEL
