// Lanczos for a whole rectangle of the destination whose source has pixels around it, or some.
#include "image/resize/kernels.h"
#include "image/resize/tap_zones.h"
#include "level/arena.h"

namespace zelto::LEVEL {

// In which order a column's pixels are added up if `before` of its six taps lie before the source and
// `behind` behind it. What has merged there comes last; the taps that have are no terms any more.
template <class T, Layout layout>
static TapOrder edgeOrder(int before, int behind, int32_t leftColumns) {
    constexpr bool mx = targetLevel == levelMx, e9 = targetLevel == levelE9;
    constexpr bool floats = inFours<T, layout, 6>;
    switch (before) {
    case 0:
        break;
    case 1:
        return mx ? "234501" : e9 ? "(23)(45)01" : "235401";
    case 2:
        return mx ? "345012" : floats ? "(03)(45)(12)" : "354012";
    default:
        return "450123";
    }
    switch (behind) {
    case 1:
        return e9 ? "(01)(23)54" : "012354";
    case 2:
        return floats ? "(01)(25)(34)" : e9 && leftColumns == 0 ? "201534" : "012534";
    default:
        return "015234";
    }
}

template <class T, Layout layout>
static void resizeRowsLanczosBordered(const ResizeState& state) {
    const int64_t width = state.x.count, height = state.y.count;
    if (height < 1) {
        return;
    }
    Arena arena(state.buffer);
    auto *const columns = arena.take<Taps<6>>(width), *const rows = arena.take<Taps<6>>(height);
    findTaps(state.x, state.mode, columns);
    findTaps(state.y, state.mode, rows);

    // From here on the source begins with the first pixel that exists.
    auto existing = [](int32_t pixels) { return pixels == 0 || pixels == 1 ? pixels : 2; };
    const int32_t left = existing(state.leftColumns), firstRow = std::max(rows[0].first + 2, 0);
    const int32_t above = firstRow - existing(state.topRows);
    ResizeState whole = state;
    whole.x.size += left;
    whole.y.size -= above;
    for (int i = 0; i < state.planes; ++i) {
        const T* const src = static_cast<const T*>(state.src[i]);
        whole.src[i] = rowAt(src, state.srcStep, above) - left * layout.channels;
    }
    for (int64_t i = 0; i < height; ++i) {
        rows[i].first -= above;
    }
    for (int64_t i = 0; i < width; ++i) {
        columns[i].first += left;
    }

    // Here the baseline adds up one channel like several.
    constexpr Layout ordered = targetLevel == levelMx ? C4 : layout;
    constexpr InteriorOrders interior = interiorOrders<T, ordered, 6>();
    auto resize = [&](int64_t from, int64_t to, const ColumnOrders& orders) {
        resizeZone<T, layout, 6>(whole, rows, columns, {0, height, from, to, false, interior.rows, orders});
    };
    int64_t begin = 0, end = width;
    for (; begin < width && columns[begin].reachBefore(); ++begin) {
    }
    for (; end > begin && columns[end - 1].reachBehind(whole.x.size); --end) {
    }
    auto resizeBorder = [&](int64_t from, int64_t to) {
        const int before = std::max(-columns[from].first, 0);
        const int behind = std::max(columns[from].first + 6 - whole.x.size, 0);
        for (int64_t i = from; i < to; ++i) {
            if (behind > 1 && targetLevel > levelMx && targetLevel < levelE9) {
                std::swap(columns[i].weights[4], columns[i].weights[5]); // added in this order
            }
            columns[i].mergeAtEdges(whole.x.size);
        }
        resize(from, to, {edgeOrder<T, layout>(before, behind, state.leftColumns)});
    };
    forEachRun(columns, 0, begin, resizeBorder);
    forEachRun(columns, end, width, resizeBorder);
    divideInterior<T, layout, 6>(interior, begin, end, resize);
}

const ResizeOfMostTypes* borderedLanczosKernels() {
    static constexpr auto kernels = ResizeOfMostTypes::from([]<class T>() -> ResizeKernelsOf<T> {
        return {{resizeRowsLanczosBordered<T, C1>, resizeRowsLanczosBordered<T, C3>,
                 resizeRowsLanczosBordered<T, C4>, resizeRowsLanczosBordered<T, AC4>}};
    });
    return &kernels;
}

} // namespace zelto::LEVEL
