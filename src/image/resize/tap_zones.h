// Cubic and Lanczos filters work in zones, in each of which pixels are added up alike: source rows are
// filtered along x first, then blended.
#pragma once

#include "image/resize/ring.h"
#include "image/resize/row_filter.h"

namespace zelto::LEVEL {

// ---- Blending rows ---------------------------------------------------------------------------------------

// `exact` rounds as double(sum) + 0.5000001 would.
template <bool exact, class V>
[[gnu::always_inline]] inline auto roundPositive(V sum) {
    if constexpr (exact) {
        const auto whole = truncateToInt(sum);
        return whole - (sum - toFloat(whole) >= 0x1.fffffap-2f);
    } else {
        return truncateToInt(sum + 0.50000012f);
    }
}

// Numbers with a sign are rounded without it. What becomes of others below 0 is 0 in the end.
template <class T, int taps, bool exact, class V>
[[gnu::always_inline]] inline auto roundSum(V sum) {
    if constexpr (std::is_floating_point_v<T>) {
        return sum;
    } else if constexpr (std::is_signed_v<T>) {
        constexpr bool exactBelow0 = exact || (targetLevel == levelM7 && taps == 4);
        const V size = max(sum, -sum);
        return sum < 0 ? -roundPositive<exactBelow0>(size) : roundPositive<exact>(size);
    } else {
        return roundPositive<exact>(sum);
    }
}

// A filtered row and its weight.
struct WeightedRow {
    const float* sums;
    float weight;
};

// Makes a row of pixels from filtered ones, which stand in the sequence in which they are added.
template <class T, Layout layout, int taps, Brackets brackets, bool exact>
void blendRows(const WeightedRow* rows, T* dst, int lanes) {
    using Pixels = Vector<T>;
    using Floats = std::conditional_t<std::is_floating_point_v<T>, f32x4, FloatVector>;
    const float* sums[taps];
    Floats weights[taps];
    for (int k = 0; k < taps; ++k) {
        sums[k] = rows[k].sums;
        weights[k] = broadcast<Floats>(rows[k].weight);
    }
    auto blend = [&](int i) {
        Floats terms[taps];
        for (int k = 0; k < taps; ++k) {
            terms[k] = load<Floats>(sums[k] + i) * weights[k];
        }
        return roundSum<T, taps, exact>(addUp<brackets>(terms));
    };
    auto blendEight = [&]<class Eight>(Eight, int i) {
        if constexpr (floatLanes == 8) {
            return pack<Eight>(blend(i));
        } else {
            return pack<Eight>(blend(i), blend(i + 4));
        }
    };
    auto pixels = [&](int i) {
        if constexpr (sizeof(T) == 4) {
            return blend(i);
        } else if constexpr (sizeof(T) == 2) {
            return blendEight(Pixels(), i);
        } else {
            return pack<Pixels>(blendEight(i16x8(), i), blendEight(i16x8(), i + 8));
        }
    };
    constexpr int most = lanesOf<Pixels>;
    for (int i = 0; i < lanes; i += most) {
        storePixels<layout>(dst, pixels(i), std::min(lanes - i, most));
        dst += most / pixelLanes<layout> * layout.channels;
    }
}

// ---- Zones -----------------------------------------------------------------------------------------------

// The orders of a zone's columns, numbered from the rectangle's first.
struct ColumnOrders {
    TapOrder even, odd = even, last = even;
    int64_t lastFrom = INT64_MAX;

    const TapOrder& of(int64_t column) const { return column >= lastFrom ? last : column % 2 ? odd : even; }
};

// A part of the rectangle whose pixels are added up alike.
struct Zone {
    int64_t top, bottom, left, right;
    bool border;
    TapOrder rows;
    ColumnOrders row;
    int otherTap = -1; // its source row has orders of its own
    ColumnOrders otherRow = row;
};

template <class T, Layout layout, int taps>
void resizeZone(const ResizeState& state, const Taps<taps>* rows, const Taps<taps>* columns, const Zone& zone,
                bool onlyFirstChannel = false) {
    if (zone.top >= zone.bottom) {
        return;
    }
    using Filter = RowFilter<T, layout, taps>;
    using Ring = RowRing<float, taps + 1>;
    typename Filter::Tables tables;
    const int strip = zone.otherTap < 0 ? Filter::strip : Filter::strip / 2;
    Filter filter(tables, 0), otherFilter(tables, strip);
    constexpr auto ringSize = Ring::size(Filter::lanes);
    float filtered[ringSize.elements];
    Ring ring(filtered, ringSize);
    constexpr Brackets usual = interiorOrders<T, layout, taps>().rows.brackets;
    const auto blend = targetLevel > levelMx && !zone.border ? blendRows<T, layout, taps, usual, false>
                       : zone.rows.brackets == usual         ? blendRows<T, layout, taps, usual, true>
                                                             : blendRows<T, layout, taps, noBrackets, true>;

    for (int64_t left = zone.left; left < zone.right; left += strip) {
        const int count = int(std::min<int64_t>(strip, zone.right - left));
        auto prepare = [&](Filter& f, const ColumnOrders& orders) {
            auto orderOf = [&](int i) -> const TapOrder& { return orders.of(left + i); };
            f.prepare(columns + left, count, state.x.size, orderOf);
        };
        prepare(filter, zone.row);
        if (zone.otherTap >= 0) {
            prepare(otherFilter, zone.otherRow);
        }
        forEachPlane<T, layout>(state, [&](const Region<T>& image) {
            ring.clear();
            for (int64_t y = zone.top; y < zone.bottom; ++y) {
                WeightedRow terms[taps];
                for (int k = 0; k < taps; ++k) {
                    const int tap = zone.rows.taps[k];
                    const int32_t srcY = std::clamp(rows[y].first + tap, 0, state.y.size - 1);
                    const bool other = tap == zone.otherTap;
                    terms[k].sums = ring.find(other ? taps : srcY % taps, srcY, [&](float* sums) {
                        (other ? otherFilter : filter)(image.srcRow(srcY), sums);
                    });
                    terms[k].weight = rows[y].weights[tap];
                }
                T* const dst = image.dstRow(y) + left * layout.channels;
                if (firstChannelDiffers<T, layout> && onlyFirstChannel) {
                    T pixels[Filter::lanes] = {};
                    blend(terms, pixels, count * 4);
                    for (int i = 0; i < count * 4; i += 4) {
                        store(dst + i, pixels[i]);
                    }
                } else {
                    blend(terms, dst, count * pixelLanes<layout>);
                }
            }
        });
    }
}

// Calls resize(from, to, orders) for the columns of the interior.
template <class T, Layout layout, int taps, class Resize>
void divideInterior(const InteriorOrders& interior, int64_t left, int64_t right, Resize resize) {
    const TapOrder &row = interior.row, &others = interior.others;
    const int64_t inner = right - left;
    if constexpr (inFours<T, layout, taps>) {
        resize(left, right - inner % 4, left % 2 ? ColumnOrders{others, row} : ColumnOrders{row, others});
        resize(right - inner % 4, right, ColumnOrders{restOfFours});
    } else if constexpr (taps == 4) {
        resize(left, right, ColumnOrders{row, row, others, right - inner % 4});
    } else {
        resize(left, right, ColumnOrders{row, others, row, right - inner % 2});
    }
}

// Calls run(from, to) for neighbours among the columns whose taps begin at the same pixel.
template <int taps, class Run>
void forEachRun(const Taps<taps>* columns, int64_t begin, int64_t end, Run run) {
    for (int64_t from = begin, to = begin; from < end; from = to) {
        while (to < end && columns[to].first == columns[from].first) {
            ++to;
        }
        run(from, to);
    }
}

} // namespace zelto::LEVEL
