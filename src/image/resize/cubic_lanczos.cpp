// Cubic and Lanczos: 4 or 6 taps either way, in single precision.
#include "image/resize/kernels.h"
#include "image/resize/tap_zones.h"
#include "level/arena.h"

namespace zelto::LEVEL {

// Works out the taps of each column and row once, then fills the top and bottom rows, the left and
// right columns between them and last the interior. The sides take their orders of adding up from
// `border`, the rest from `interior`.
template <class T, Layout layout, int taps>
static void resizeByZones(const ResizeState& state, const InteriorOrders& interior,
                          const BorderOrders& border, bool onlyFirstChannel = false) {
    const int64_t width = state.x.count, height = state.y.count;
    Arena arena(state.buffer);
    auto *const columns = arena.take<Taps<taps>>(width), *const rows = arena.take<Taps<taps>>(height);
    findTaps(state.x, state.mode, columns);
    findTaps(state.y, state.mode, rows);

    int64_t top = 0, bottom = height, left = 0, right = width;
    // Rows at the top merge their taps right here; those at the bottom are only counted. If each
    // row reaches before the source, top ends at height and the bottom zone is empty.
    for (; top < height && rows[top].reachBefore(); ++top) {
        rows[top].mergeAtEdges(state.y.size);
    }
    // Stopping at top keeps a row that reaches past both ends from being filled twice.
    for (; bottom > top && rows[bottom - 1].reachBehind(state.y.size); --bottom) {
    }
    for (; left < width && columns[left].reachBefore(); ++left) {
    }
    for (; right > left && columns[right - 1].reachBehind(state.x.size); --right) {
    }
    auto resize = [&](const Zone& zone) {
        resizeZone<T, layout, taps>(state, rows, columns, zone, onlyFirstChannel);
    };
    auto resizeSide = [&](int64_t fromRow, int64_t toRow, int64_t from, int64_t to, const SideOrders& orders,
                          int64_t otherFrom = 0) {
        const ColumnOrders other = {orders.row, orders.row, orders.other, otherFrom};
        resize({fromRow, toRow, from, to, true, orders.rows, {orders.row}, orders.otherTap, other});
    };
    // Both calls have to come before the loop that merges the columns: zones read `columns`
    // through the pointer, and the top and bottom rows need the taps as findTaps left them.
    resizeSide(0, top, 0, width, border.top);
    resizeSide(bottom, height, 0, width, border.bottom);

    // Between these rows, but not in them, columns merge their taps.
    int64_t lackingOne = left; // the first column that lacks one pixel only
    for (int64_t i = 0; i < width; ++i) {
        // Counts back from left: if the left columns begin at -3, -2, -2, -1 and -1, left is 5 and
        // this ends at 3.
        lackingOne -= columns[i].first == -1;
        columns[i].mergeAtEdges(state.x.size);
    }
    if constexpr (inFours<T, layout, taps>) {
        forEachRun(columns, 0, left, [&](int64_t from, int64_t to) {
            // `first` of a run's first column picks the order for the whole run: -1 takes entry 0,
            // -3 takes entry 2.
            resizeSide(top, bottom, from, to, {border.left.rows, leftInFours[-columns[from].first - 1]});
        });
    } else {
        // Six taps on one channel are the only case here that passes lackingOne; the others pass
        // 0, as the default does.
        resizeSide(top, bottom, 0, left, border.left, taps == 6 && layout.channels == 1 ? lackingOne : 0);
    }
    resizeSide(top, bottom, right, width, border.right);
    divideInterior<T, layout, taps>(interior, left, right,
                                    [&](int64_t from, int64_t to, const ColumnOrders& row) {
                                        resize({top, bottom, from, to, false, interior.rows, row});
                                    });
}

template <class T, Layout layout, int taps>
static void resizeByTaps(const ResizeState& state) {
    if constexpr (firstChannelDiffers<T, layout>) {
        resizeByZones<T, layout, taps>(state, interiorOrders<T, C4, taps>(), borderOrders<C4, taps>());
        // This pass has to be the second one: the pass before it runs without onlyFirstChannel and
        // would overwrite its results. Its interior orders are those of uint8_t, whatever T is.
        resizeByZones<T, layout, taps>(state, interiorOrders<uint8_t, AC4, taps>(), borderOrders<AC4, taps>(),
                                       true);
    } else {
        resizeByZones<T, layout, taps>(state, interiorOrders<T, layout, taps>(),
                                       borderOrders<layout, taps>());
    }
}

template <class T, Layout layout>
void resizeRowsCubic(const ResizeState& state) {
    resizeByTaps<T, layout, 4>(state);
}

template <class T, Layout layout>
void resizeRowsLanczos(const ResizeState& state) {
    resizeByTaps<T, layout, 6>(state);
}

// The templates are defined in a source file, so another one can link to them only if they are
// instantiated here. A further type or layout used from elsewhere needs its own line.
template void resizeRowsCubic<uint8_t, C1>(const ResizeState&);
template void resizeRowsCubic<uint8_t, AC4>(const ResizeState&);
template void resizeRowsLanczos<uint8_t, C1>(const ResizeState&);
template void resizeRowsLanczos<uint8_t, AC4>(const ResizeState&);

const ResizeOfAllTypes* cubicKernels() {
    static constexpr auto kernels = ResizeOfAllTypes::from([]<class T>() -> ResizeKernelsOf<T> {
        return {{resizeRowsCubic<T, C1>, resizeRowsCubic<T, C3>, resizeRowsCubic<T, C4>,
                 resizeRowsCubic<T, AC4>}};
    });
    return &kernels;
}

const ResizeOfAllTypes* lanczosKernels() {
    static constexpr auto kernels = ResizeOfAllTypes::from([]<class T>() -> ResizeKernelsOf<T> {
        return {{resizeRowsLanczos<T, C1>, resizeRowsLanczos<T, C3>, resizeRowsLanczos<T, C4>,
                 resizeRowsLanczos<T, AC4>}};
    });
    return &kernels;
}

} // namespace zelto::LEVEL
