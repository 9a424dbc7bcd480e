// Cubic and Lanczos: 4 or 6 taps either way, in single precision. Source rows are filtered along x first,
// then joined.
#include "image/resize/ring.h"
#include "image/resize/row_filter.h"

namespace zelto::LEVEL {

// ---- Joining rows ----------------------------------------------------------------------------------------

// `exact` rounds as double(sum) + 0.5000001 would.
template <bool exact, class V>
[[gnu::always_inline]] static inline auto roundSum(V sum) {
    if constexpr (exact) {
        const auto whole = truncateToInt(sum);
        return whole - (sum - toFloat(whole) >= 0x1.fffffap-2f);
    } else {
        return truncateToInt(sum + 0.50000012f);
    }
}

// A filtered row and its weight.
struct WeightedRow {
    const float* sums;
    float weight;
};

// Makes a row of pixels from filtered ones, which stand in the sequence in which they are added.
template <class T, Layout layout, int taps, Brackets brackets, bool exact>
static void joinRows(const WeightedRow* rows, T* dst, int lanes) {
    const float* sums[taps];
    FloatVector weights[taps];
    for (int k = 0; k < taps; ++k) {
        sums[k] = rows[k].sums;
        weights[k] = broadcast<FloatVector>(rows[k].weight);
    }
    auto join = [&](int i) {
        FloatVector terms[taps];
        for (int k = 0; k < taps; ++k) {
            terms[k] = load<FloatVector>(sums[k] + i) * weights[k];
        }
        return roundSum<exact>(addUp<brackets>(terms));
    };
    auto joinEight = [&](int i) {
        if constexpr (floatLanes == 8) {
            return pack<i16x8>(join(i));
        } else {
            return pack<i16x8>(join(i), join(i + 4));
        }
    };
    int i = 0;
    auto step = [&](int count) {
        const u8x16 pixels = pack<u8x16>(joinEight(i), joinEight(i + 8));
        storePixels<layout>(dst, pixels, count);
        dst += 16 / pixelLanes<layout> * layout.channels;
    };
    for (; i <= lanes - 16; i += 16) {
        step(16);
    }
    if (i < lanes) {
        step(lanes - i);
    }
}

// ---- Zones -----------------------------------------------------------------------------------------------

// The orders of a zone's columns, numbered from the rectangle's first.
struct ColumnOrders {
    Order even, odd = even, last = even;
    int64_t lastFrom = INT64_MAX;

    const Order& of(int64_t column) const { return column >= lastFrom ? last : column % 2 ? odd : even; }
};

// A part of the rectangle whose pixels are added up alike.
struct Zone {
    int64_t top, bottom, left, right;
    bool border;
    Order rows;
    ColumnOrders row;
    int otherTap = -1; // its source row has orders of its own
    ColumnOrders otherRow = row;
};

template <class T, Layout layout, int taps>
static void fillZone(const ResizeState& state, const Taps<taps>* rows, const Taps<taps>* columns,
                     const Zone& zone) {
    if (zone.top >= zone.bottom) {
        return;
    }
    using Filter = RowFilter<T, layout, taps>;
    using Ring = RowRing<float, taps + 1>;
    Filter filter, otherFilter;
    float filtered[Ring::room(Filter::lanes)];
    Ring ring(filtered, Filter::lanes);
    constexpr Brackets usual = taps == 4 && targetLevel > levelMx ? pairs : inTurn;
    const auto join = targetLevel > levelMx && !zone.border ? joinRows<T, layout, taps, usual, false>
                      : zone.rows.brackets == usual         ? joinRows<T, layout, taps, usual, true>
                                                            : joinRows<T, layout, taps, inTurn, true>;

    for (int64_t left = zone.left; left < zone.right; left += Filter::strip) {
        const int count = int(std::min<int64_t>(Filter::strip, zone.right - left));
        auto prepare = [&](Filter& f, const ColumnOrders& orders) {
            auto orderOf = [&](int i) -> const Order& { return orders.of(left + i); };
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
                join(terms, image.dstRow(y) + left * layout.channels, count * pixelLanes<layout>);
            }
        });
    }
}

template <class T, Layout layout, int taps>
static void resizeByTaps(const ResizeState& state) {
    const int64_t width = state.x.count, height = state.y.count;
    auto* const columns = reinterpret_cast<Taps<taps>*>((uintptr_t(state.buffer) + 3) & -4);
    Taps<taps>* const rows = columns + width;
    findTaps(state.x, state.mode, columns);
    findTaps(state.y, state.mode, rows);

    int64_t top = 0, bottom = height, left = 0, right = width;
    for (; top < height && rows[top].reachBefore(); ++top) {
        rows[top].mergeAtEdges(state.y.size);
    }
    for (; bottom > top && rows[bottom - 1].reachBehind(state.y.size); --bottom) {
    }
    for (; left < width && columns[left].reachBefore(); ++left) {
    }
    for (; right > left && columns[right - 1].reachBehind(state.x.size); --right) {
    }

    constexpr bool oneChannel = layout.channels == 1, lanczos = taps == 6;
    static constexpr BorderOrders border = borderOrders<taps, oneChannel>();
    static constexpr InteriorOrders interior = interiorOrders<taps, oneChannel>();
    auto fill = [&](const Zone& zone) { fillZone<T, layout, taps>(state, rows, columns, zone); };
    fill({0, top, 0, width, true, border.firstRows, {border.row}});
    fill({bottom, height, 0, width, true, border.rows, {border.row}, 1, {border.lastRow1}});

    // Between these rows, but not in them, columns merge their taps.
    int64_t lackingOne = left;
    for (int64_t i = 0; i < width; ++i) {
        lackingOne -= columns[i].first == -1;
        columns[i].mergeAtEdges(state.x.size);
    }
    const ColumnOrders otherLeft = lanczos
                                       ? ColumnOrders{border.left, border.left, border.sideRow, lackingOne}
                                       : ColumnOrders{border.sideRow};
    const ColumnOrders otherRight = {lanczos ? border.right : border.sideRow};
    fill({top, bottom, 0, left, true, border.rows, {border.left}, border.sideTap, otherLeft});
    fill({top, bottom, right, width, true, border.rows, {border.right}, border.sideTap, otherRight});

    const Order &row = interior.row, &others = interior.others;
    const int64_t inner = right - left;
    fill({top, bottom, left, right, false, interior.rows,
          lanczos ? ColumnOrders{row, others, row, right - inner % 2}
                  : ColumnOrders{row, row, others, right - inner % 4}});
}

template <class T, Layout layout>
void resizeRowsCubic(const ResizeState& state) {
    resizeByTaps<T, layout, 4>(state);
}

template <class T, Layout layout>
void resizeRowsLanczos(const ResizeState& state) {
    resizeByTaps<T, layout, 6>(state);
}

template void resizeRowsCubic<uint8_t, C1>(const ResizeState&);
template void resizeRowsCubic<uint8_t, AC4>(const ResizeState&);
template void resizeRowsLanczos<uint8_t, C1>(const ResizeState&);
template void resizeRowsLanczos<uint8_t, AC4>(const ResizeState&);

} // namespace zelto::LEVEL
