// Cubic and Lanczos filters work in zones, in each of which pixels are added up alike: source rows are
// filtered along x first, then blended.
#pragma once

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

// What a part of the destination's rows is made of.
template <int taps>
struct Blend {
    const Taps<taps>* rows;
    const TapOrder& order; // in which filtered rows are added
    FilteredRows filtered;
    int otherTap, otherSums; // this tap has sums of its own, which begin there in a filtered row
    int lanes;
    bool onlyFirstChannel;
};

// Makes the rows from y on.
template <class T, Layout layout, int taps, Brackets brackets, bool exact>
void blendRows(const Blend<taps>& self, int64_t y, int64_t end, T* dst, int64_t dstStep) {
    using Pixels = Vector<T>;
    using Floats = std::conditional_t<std::is_floating_point_v<T>, f32x4, FloatVector>;
    for (; y < end; ++y, dst = rowAt(dst, dstStep, 1)) {
        const float* sums[taps];
        Floats weights[taps];
        for (int k = 0; k < taps; ++k) {
            const int tap = self.order.taps[k];
            sums[k] = self.filtered[self.rows[y].first + tap] + (tap == self.otherTap ? self.otherSums : 0);
            weights[k] = broadcast<Floats>(self.rows[y].weights[tap]);
        }
        auto blend = [&](int i) {
            Floats terms[taps];
            for (int k = 0; k < taps; ++k) {
                terms[k] = load<Floats>(sums[k] + i) * weights[k];
            }
            return roundSum<T, taps, exact>(addUp<brackets>(terms));
        };
        // Where no more than `left` lanes are left, those behind them may have any value.
        auto blendEight = [&]<class Eight>(Eight, int i, int left) {
            const auto first = blend(i);
            if constexpr (floatLanes == 8) {
                return pack<Eight>(first);
            } else {
                return pack<Eight>(first, left > 4 ? blend(i + 4) : first);
            }
        };
        auto pixels = [&](int i, int left) {
            if constexpr (sizeof(T) == 4) {
                return blend(i);
            } else if constexpr (sizeof(T) == 2) {
                return blendEight(Pixels(), i, left);
            } else {
                const i16x8 first = blendEight(i16x8(), i, left);
                return pack<Pixels>(first, left > 8 ? blendEight(i16x8(), i + 8, left - 8) : first);
            }
        };
        auto write = [&](int i, Pixels v, int lanes) {
            T* const out = dst + i / pixelLanes<layout> * layout.channels;
            if (firstChannelDiffers<T, layout> && self.onlyFirstChannel) {
                for (int c = 0; c < lanes; c += 4) {
                    store(out + c, v[c]);
                }
            } else {
                storePixels<layout>(out, v, lanes);
            }
        };
        constexpr int most = lanesOf<Pixels>;
        int i = 0, left = self.lanes;
        for (; left > most; i += most, left -= most) {
            write(i, pixels(i, most), most);
        }
        write(i, pixels(i, left), left);
    }
}

// ---- Zones -----------------------------------------------------------------------------------------------

// The orders of a zone's columns, numbered from the rectangle's first.
struct ColumnOrders {
    const TapOrder &even, &odd = even, &last = even;
    int64_t lastFrom = INT64_MAX;

    const TapOrder& of(int64_t column) const { return column >= lastFrom ? last : column % 2 ? odd : even; }
};

// A part of the rectangle whose pixels are added up alike.
struct Zone {
    int64_t top, bottom, left, right;
    bool border;
    const TapOrder& rows;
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
    typename Filter::Steps steps;
    constexpr KeptRowsSize<float> size(Filter::leastRows, Filter::lanes);
    constexpr int64_t room = size.count * size.distance;
    alignas(64) float sums[room];
    const bool hasOther = zone.otherTap >= 0;
    const int strip = hasOther ? Filter::strip / 2 : Filter::strip;
    Filter filter(steps), otherFilter(steps + Filter::stepCount / 2);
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
        if (hasOther) {
            prepare(otherFilter, zone.otherRow);
        }
        const int length = filter.size(), all = hasOther ? 2 * length : length;
        const FilteredRows filtered(sums, room, all), others(sums + length, room, all);
        // Of narrow pictures many rows are filtered at once, unless some of them aren't needed.
        const int64_t ahead = state.y.invFactor <= taps ? filtered.count : taps;
        const Blend<taps> blending = {
            rows, zone.rows, filtered, zone.otherTap, length, count * pixelLanes<layout>, onlyFirstChannel};
        // What the next rows need is asked for early, unless it lies far apart.
        constexpr int64_t channels = layout.channels;
        const int64_t dstLeft = left * channels, srcLeft = columns[left].first * channels;
        const int64_t srcRight =
            state.x.invFactor <= 8 ? columns[left + count - 1].first * channels : srcLeft;
        forEachPlane<T, layout>(state, [&](const Region<T>& image) {
            const int64_t last = rows[zone.bottom - 1].first + taps;
            int64_t next = INT64_MIN; // source row to filter
            for (int64_t y = zone.top, end; y < zone.bottom; y = end) {
                const int64_t from = std::max<int64_t>(next, rows[y].first);
                next = std::min(rows[y].first + ahead, last);
                filter(image, from, next, state.y.size, filtered);
                if (hasOther) {
                    otherFilter(image, from, next, state.y.size, others);
                }
                for (end = y + 1; end < zone.bottom && rows[end].first + taps <= next; ++end) {
                }
                for (int i = 0; i < 4 && end < zone.bottom; ++i) {
                    prefetch(image.srcRow(std::max<int64_t>(next, rows[end].first) + i) + srcLeft,
                             srcRight - srcLeft);
                    prefetch(image.dstRow(end + i) + dstLeft, count * channels);
                }
                blend(blending, y, end, image.dstRow(y) + dstLeft, image.dstStep);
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
