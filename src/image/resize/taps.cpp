// The four cubic kernels and Lanczos: 4 or 6 taps either way, in single precision. Results depend on the
// order in which products are added.
#include "image/resize/resize.h"
#include "image/resize/ring.h"

#include <algorithm>
#include <array>
#include <cmath>

namespace zelto::LEVEL {

// ---- Orders of addition ----------------------------------------------------------------------------------

enum Shape { inTurn, pairs, triples, pairsThenRest };

// An order written as its taps, added from left to right, brackets first. Terms stand in the order's own
// sequence, so that only the brackets matter to the code that adds them.
struct Order {
    int tap[6] = {};
    Shape shape = inTurn;

    constexpr Order(const char* text) {
        int count = 0;
        for (const char* p = text; *p; ++p) {
            if (*p >= '0') {
                tap[count++] = *p - '0';
            }
        }
        if (text[0] == '(') {
            shape = text[3] != ')' ? triples : count == 4 || text[8] == '(' ? pairs : pairsThenRest;
        }
    }
};

template <Shape shape, class V, size_t taps>
[[gnu::always_inline]] static inline V addUp(const V (&p)[taps]) {
    if constexpr (shape == triples) {
        return (p[0] + p[1] + p[2]) + (p[3] + p[4] + p[5]);
    } else if constexpr (shape == inTurn) {
        V sum = p[0];
        for (size_t k = 1; k < taps; ++k) {
            sum += p[k];
        }
        return sum;
    } else {
        const V sum = (p[0] + p[1]) + (p[2] + p[3]);
        if constexpr (taps == 4) {
            return sum;
        } else {
            return shape == pairs ? sum + (p[4] + p[5]) : (sum + p[4]) + p[5];
        }
    }
}

// How pixels of the border are added up. `top` and `rows` join the source rows: in the first destination
// rows, and elsewhere. `across` adds up one source row in the first and last destination rows, but `bottom1`
// that of tap 1 in the last ones; `left` and `right` add it up in the columns there.
struct BorderOrders {
    Order top, rows, across, bottom1, left, right;
};
struct InsideOrders {
    Order rows, across, other; // the last for some columns of one channel
};

// How a source row is added up. Some columns, or the odd ones of them, have another order.
struct RowOrders {
    Order usual, other = usual;
    int64_t from = 0, to = 0;
    bool onlyOdd = false;

    const Order& of(int64_t column) const {
        return column >= from && column < to && (column % 2 || !onlyOdd) ? other : usual;
    }
};

template <int taps, int channels>
constexpr BorderOrders borderOrders() {
    constexpr bool e9 = targetLevel == levelE9, alpha = channels == 4;
    if (taps == 4) {
        return e9      ? BorderOrders{"0321", "(01)(23)", "(01)(23)", "(01)(23)", "0123", "0123"}
               : alpha ? BorderOrders{"1230", "1230", "3210", "1230", "0123", "0123"}
                       : BorderOrders{"1230", "1230", "3210", "1230", "1230", "1230"};
    }
    return e9      ? BorderOrders{"045321", "045321",    "(01)(23)45", alpha ? "045321" : "(01)(23)45",
                             "012345", "(01)(23)45"}
           : alpha ? BorderOrders{"123540", "123540", "543210", "123540", "012345", "012345"}
                   : BorderOrders{"123540", "123540", "012345", "012345", "012345", "012345"};
}

template <int taps, int channels>
constexpr InsideOrders insideOrders() {
    constexpr bool mx = targetLevel == levelMx, alpha = channels == 4;
    if (taps == 4) {
        return mx      ? InsideOrders{"0123", alpha ? "0123" : "3210", alpha ? "0123" : "3210"}
               : alpha ? InsideOrders{"(01)(23)", "(03)(12)", "(03)(12)"}
                       : InsideOrders{"(01)(23)", "(01)(23)", "(02)(13)"};
    }
    return mx      ? InsideOrders{"012345", alpha ? "012345" : "543210", alpha ? "012345" : "543210"}
           : alpha ? InsideOrders{"012345", "(01)(23)(45)", "(01)(23)(45)"}
                   : InsideOrders{"012345", "(042)(153)", "(024)(135)"};
}

// ---- Weights ---------------------------------------------------------------------------------------------

static double cubicWeight(int32_t mode, double a) { // at distance a
    if (a >= 2) {
        return 0;
    }
    const double q = a * a;
    switch (mode) {
    case 4:
        return a < 1 ? (a * q - a) * 0.5 + (1 - q) : (-1.0 / 6 * q - 11.0 / 6) * a + (q + 1);
    case 5:
        return a < 1 ? a * q * 0.5 + 2.0 / 3 - q : a * q * (-1.0 / 6) + 4.0 / 3 + q - a - a;
    case 6:
        return a < 1 ? (a * 1.5 - 2.5) * q + 1 : (-0.5 * a + 2.5) * q + (2 - a * 4);
    default:
        return a < 1 ? (a * 0.95 - 1.7) * q + 5.0 / 6 : (-23.0 / 60 * a + 2) * q + (28.0 / 15 - a * 3.4);
    }
}

constexpr std::array<float, 302> lanczos3Table = [] {
    std::array<float, 302> table{};
    table[0] = 1;
    for (int i = 1; i < 300; ++i) {
        const double x = 3.14159265358979323846 * i / 100;
        const double exact = i % 100 ? 3 * __builtin_sin(x) * __builtin_sin(x / 3) / (x * x) : 0;
        table[i] = float(double(int64_t(exact * 1e8 + (exact < 0 ? -0.5 : 0.5))) / 1e8);
    }
    constexpr struct {
        int i;
        double value;
    } given[] = {{1, 0.99981719},    {2, 0.99926907},     {10, 0.98183489},   {25, 0.89006704},
                 {50, 0.60792708},   {75, 0.27018979},    {99, 0.00838497},   {101, -0.00815418},
                 {125, -0.13287102}, {137, -0.147255003}, {150, -0.13509491}, {175, -0.06779135},
                 {199, -0.00210047}, {201, 0.00203415},   {225, 0.03002109},  {250, 0.02431709},
                 {275, 0.00735592},  {298, 0.00004501},   {299, 0.00001118}};
    for (auto [i, value] : given) {
        table[i] = float(value);
    }
    return table;
}();

// Of the index-th of `count` columns or rows.
static void lanczosWeights(float fraction, int64_t index, int64_t count, float* w) {
    for (int k = 0; k < 6; ++k) {
        const float place = std::min(std::fabs(-2 - fraction + float(k)), 3.0f) * 100;
        const int i = int(place);
        w[k] = (place - float(i)) * (lanczos3Table[i + 1] - lanczos3Table[i]) + lanczos3Table[i];
    }
    if constexpr (targetLevel == levelMx) {
        const float sum = addUp<inTurn>(reinterpret_cast<float(&)[6]>(*w));
        const float estimate = _mm_cvtss_f32(_mm_rcp_ss(_mm_set_ss(sum)));
        const float reciprocal = (estimate + estimate) - sum * estimate * estimate;
        for (int k = 0; k < 6; ++k) {
            w[k] = k < 4 ? w[k] * reciprocal : w[k] / sum;
        }
    } else {
        static constexpr Order even = "123054", odd = "013452", last = "013245";
        const Order& order = index % 2 ? odd : index == count - 1 ? last : even;
        float sum = w[order.tap[0]];
        for (int k = 1; k < 6; ++k) {
            sum += w[order.tap[k]];
        }
        for (int k = 0; k < 6; ++k) {
            w[k] /= sum;
        }
    }
}

// The source pixels of one destination column or row. Tap k reads pixel first + k, or the nearest in the
// image.
template <int taps>
struct Taps {
    int32_t first;
    float weights[taps];

    Taps() = default;
    Taps(const ResizeAxis& axis, int32_t mode, int64_t i) {
        const SourcePlace place(centreOf(axis, i), axis.size);
        first = place.pixel - taps / 2 + 1;
        const float fraction = float(place.fraction);
        if constexpr (taps == 6) {
            lanczosWeights(fraction, i, axis.count, weights);
        } else {
            for (int k = 0; k < 4; ++k) {
                weights[k] = float(cubicWeight(mode, std::fabs(-1 - fraction + float(k))));
            }
        }
    }
    bool before() const { return first < 0; }
    bool behind(int32_t size) const { return first + taps > size; }

    // Taps on an edge pixel become one, the outermost, with the sum of their weights.
    void merge(int32_t size) {
        for (int k = 1; k <= -first; ++k) {
            weights[0] += weights[k];
            weights[k] = 0;
        }
        if (behind(size)) {
            float sum = 0;
            for (int k = size - 1 - first; k < taps; ++k) {
                sum = k == size - 1 - first ? weights[k] : sum + weights[k];
                weights[k] = 0;
            }
            weights[taps - 1] = sum;
        }
    }
};

// ---- Along the rows --------------------------------------------------------------------------------------

// What filters a row: for each value of the result the places of its taps and their weights, in the order in
// which they are added.
template <int taps, int channels>
struct TapColumns {
    static constexpr int lanes = 512, strip = lanes / channels;
    static constexpr bool canShuffle = targetLevel >= levelU8 && channels == 1;

    // How pixels become lanes.
    enum Source {
        singly,
        inWindows,   // one channel: the pixels of 4 columns lie in one vector
        inPieces,    // one channel: each column's pixels are a part of a vector
        inNeighbours // four channels: no tap is outside, and all columns have one order
    };
    static constexpr int piece = taps == 4 ? 4 : 8;

    Shape shape;
    Source source;
    int32_t shifts[taps];
    int32_t starts[strip]; // of windows, one for 4 columns, or of pieces
    union {
        int8_t places[taps][lanes][4]; // in the vector, and three that give 0
        int32_t offsets[taps][strip];
    };
    alignas(32) float weights[taps][lanes];

    // orderOf(i) is the order of column i, counted from `left`.
    void build(const Taps<taps>* columns, int count, int32_t size, bool merge, const RowOrders& orders,
               int64_t left) {
        auto orderOf = [&](int i) -> const Order& { return orders.of(left + i); };
        shape = orderOf(0).shape;
        const int padded = (count * channels + 15) / 16 * 16 / channels;
        auto column = [&](int i) -> const Taps<taps>& { return columns[std::min(i, count - 1)]; };
        auto inside = [&](int pixel) { return std::clamp(pixel, 0, size - 1); };
        auto choose = [&] {
            if (channels == 4) {
                return column(0).first >= 0 && column(count - 1).first + taps <= size ? inNeighbours : singly;
            }
            bool close = size >= 16;
            for (int i = 0; close && i < padded; i += 4) {
                starts[i / 4] = std::min(inside(column(i).first), size - 16);
                close = inside(column(i + 3).first + taps - 1) - starts[i / 4] < 16;
            }
            return !canShuffle || size < piece ? singly : close ? inWindows : inPieces;
        };
        source = choose();
        for (int k = 0; k < taps; ++k) {
            shifts[k] = 4 * (orderOf(0).tap[k] - orderOf(0).tap[0]);
        }
        for (int i = 0; i < padded; ++i) {
            Taps<taps> t = column(i);
            const Order& order = orderOf(std::min(i, count - 1));
            if (merge) {
                t.merge(size);
            }
            if (source == inPieces) {
                starts[i] = std::clamp(t.first, 0, size - piece);
            }
            for (int k = 0; k < taps; ++k) {
                const int pixel = inside(t.first + order.tap[k]);
                if (source == inWindows || source == inPieces) {
                    const int start = source == inWindows ? starts[i / 4] : starts[i] - i * piece % 16;
                    const int8_t place[4] = {int8_t(pixel - start), -1, -1, -1};
                    __builtin_memcpy(places[k][i], place, 4);
                } else {
                    offsets[k][i] = pixel * channels;
                }
                for (int c = 0; c < channels; ++c) {
                    weights[k][i * channels + c] = t.weights[order.tap[k]];
                }
            }
        }
    }

    template <Shape order, Source from>
    void filterRow(const uint8_t* row, float* out, int count) const {
        constexpr int quads = floatLanes / 4;
        const uint8_t* tapRow[taps];
        for (int k = 0; k < taps; ++k) {
            tapRow[k] = row + shifts[k];
        }
        for (int i = 0; i < count; i += floatLanes) {
            u8x16 windows[quads], others[quads];
            for (int q = 0; q < quads; ++q) {
                const int32_t* start = starts + i + 4 * q;
                if constexpr (from == inWindows) {
                    windows[q] = load<u8x16>(row + starts[i / 4 + q]);
                } else if constexpr (from == inPieces && taps == 4) {
                    windows[q] = u8x16(u32x4{load<uint32_t>(row + start[0]), load<uint32_t>(row + start[1]),
                                             load<uint32_t>(row + start[2]), load<uint32_t>(row + start[3])});
                } else if constexpr (from == inPieces) {
                    windows[q] = u8x16(u64x2{load<uint64_t>(row + start[0]), load<uint64_t>(row + start[1])});
                    others[q] = u8x16(u64x2{load<uint64_t>(row + start[2]), load<uint64_t>(row + start[3])});
                }
            }
            auto values = [&](int k, int q) {
                const int lane = i + 4 * q;
                if constexpr (from == inWindows || (from == inPieces && taps == 4)) {
                    return i32x4(shuffleBytes(windows[q], load<i8x16>(places[k][lane])));
                } else if constexpr (from == inPieces) {
                    const i8x16 place = load<i8x16>(places[k][lane]);
                    const f64x2 low = f64x2(shuffleBytes(windows[q], place)),
                                high = f64x2(shuffleBytes(others[q], place));
                    return i32x4(_mm_shuffle_pd(__m128d(low), __m128d(high), 2));
                } else if constexpr (from == inNeighbours) {
                    return loadWidened<i32x4>(tapRow[k] + offsets[0][lane / 4]);
                } else if constexpr (channels == 4) {
                    return loadWidened<i32x4>(row + offsets[k][lane / 4]);
                } else {
                    const int32_t* o = offsets[k] + lane;
                    return i32x4{row[o[0]], row[o[1]], row[o[2]], row[o[3]]};
                }
            };
            FloatVector products[taps];
            for (int k = 0; k < taps; ++k) {
                Vector<int32_t, floatLanes> v;
                if constexpr (quads == 2) {
                    v = Vector<int32_t, floatLanes>(
                        _mm256_set_m128i(__m128i(values(k, 1)), __m128i(values(k, 0))));
                } else {
                    v = values(k, 0);
                }
                products[k] = toFloat(v) * load<FloatVector>(weights[k] + i);
            }
            store(out + i, addUp<order>(products));
        }
    }

    template <Shape order>
    void filterAs(const uint8_t* row, float* out, int count) const {
        if constexpr (canShuffle) {
            if (source == inWindows) {
                return filterRow<order, inWindows>(row, out, count);
            }
            if (source == inPieces) {
                return filterRow<order, inPieces>(row, out, count);
            }
        }
        if constexpr (channels == 4) {
            if (source == inNeighbours) {
                return filterRow<order, inNeighbours>(row, out, count);
            }
        }
        filterRow<order, singly>(row, out, count);
    }

    void filter(const uint8_t* row, float* out, int count) const {
        if constexpr (targetLevel > levelMx) {
            if (shape == pairs) {
                return filterAs<pairs>(row, out, count);
            }
            if constexpr (taps == 6) {
                if (shape == triples) {
                    return filterAs<triples>(row, out, count);
                }
                if (shape == pairsThenRest) {
                    return filterAs<pairsThenRest>(row, out, count);
                }
            }
        }
        filterAs<inTurn>(row, out, count);
    }
};

// ---- Down the columns ------------------------------------------------------------------------------------

// `exact` rounds as double(v) + 0.5000001 would.
template <bool exact>
[[gnu::always_inline]] static inline i16x8 roundToLevels(const FloatVector* v) {
    auto round = [](FloatVector sums) {
        if constexpr (exact) {
            const auto whole = truncateToInt(sums);
            return whole - (sums - toFloat(whole) >= 0x1.fffffap-2f);
        } else {
            return truncateToInt(sums + 0.50000012f);
        }
    };
    if constexpr (floatLanes == 8) {
        return pack<i16x8>(round(v[0]));
    } else {
        return pack<i16x8>(round(v[0]), round(v[1]));
    }
}

template <int taps, int channels, Shape shape, bool exact>
static void joinRows(const float* const* rows, const float* weights, uint8_t* dst, int count) {
    constexpr int vectors = 16 / floatLanes;
    FloatVector w[taps];
    const float* row[taps];
    for (int k = 0; k < taps; ++k) {
        w[k] = broadcast<FloatVector>(weights[k]);
        row[k] = rows[k];
    }
    auto step = [&](int i, int bytes) {
        FloatVector sums[vectors];
        for (int j = 0; j < vectors; ++j) {
            FloatVector products[taps];
            for (int k = 0; k < taps; ++k) {
                products[k] = load<FloatVector>(row[k] + i + j * floatLanes) * w[k];
            }
            sums[j] = addUp<shape>(products);
        }
        u8x16 v = pack<u8x16>(roundToLevels<exact>(sums), roundToLevels<exact>(sums + vectors / 2));
        if (channels == 4) {
            v = keepAlpha(v, bytes < 16 ? loadPart<u8x16>(dst + i, bytes) : load<u8x16>(dst + i));
        }
        bytes < 16 ? storePart(dst + i, v, bytes) : store(dst + i, v);
    };
    int i = 0;
    for (; i + 16 <= count; i += 16) {
        step(i, 16);
    }
    if (i < count) {
        step(i, count - i);
    }
}

// ---- All of it -------------------------------------------------------------------------------------------

// A part of the destination whose pixels are added up in the same way. The source row of tap `specialTap` has
// orders of its own.
struct TapZone {
    int64_t top, bottom, left, right;
    bool border, mergeColumns, mergeRows;
    Order rows;
    RowOrders across;
    int specialTap = -1;
    RowOrders special = across;
};

template <int taps, int channels>
static void fillZone(const ResizeState& state, const Region<uint8_t>& image, const Taps<taps>* rowTaps,
                     const Taps<taps>* columnTaps, const TapZone& zone) {
    if (zone.top >= zone.bottom) {
        return;
    }
    using Columns = TapColumns<taps, channels>;
    Columns usual, special;
    using Ring = RowRing<float, taps + 1>;
    float filtered[Ring::room(Columns::lanes)];
    Ring ring(filtered, Columns::lanes);
    for (int64_t left = zone.left; left < zone.right; left += Columns::strip) {
        const int count = int(std::min<int64_t>(Columns::strip, zone.right - left)), lanes = count * channels;
        const int paddedLanes = (lanes + 15) / 16 * 16;
        usual.build(columnTaps + left, count, state.x.size, zone.mergeColumns, zone.across, left);
        if (zone.specialTap >= 0) {
            special.build(columnTaps + left, count, state.x.size, zone.mergeColumns, zone.special, left);
        }
        ring.clear();
        for (int64_t y = zone.top; y < zone.bottom; ++y) {
            Taps<taps> t = rowTaps[y];
            if (zone.mergeRows) {
                t.merge(state.y.size);
            }
            const float* rows[taps];
            float weights[taps];
            for (int k = 0; k < taps; ++k) {
                const int tap = zone.rows.tap[k];
                const int32_t row = std::clamp(t.first + tap, 0, state.y.size - 1);
                const bool isSpecial = tap == zone.specialTap;
                rows[k] = ring.find(isSpecial ? taps : row % taps, row, [&](float* out) {
                    (isSpecial ? special : usual).filter(image.srcRow(row), out, paddedLanes);
                });
                weights[k] = t.weights[tap];
            }
            uint8_t* dst = image.dstRow(y) + left * channels;
            auto join = [&]<Shape shape>(std::integral_constant<Shape, shape>) {
                if (targetLevel == levelMx || zone.border) {
                    joinRows<taps, channels, shape, true>(rows, weights, dst, lanes);
                } else {
                    joinRows<taps, channels, shape, false>(rows, weights, dst, lanes);
                }
            };
            if constexpr (taps == 4 && targetLevel > levelMx) {
                if (zone.rows.shape == pairs) {
                    join(std::integral_constant<Shape, pairs>());
                    continue;
                }
            }
            join(std::integral_constant<Shape, inTurn>());
        }
    }
}

template <int taps, int channels>
static void resizeByTaps(const ResizeState& state, const Region<uint8_t>& image) {
    const int64_t width = state.x.count, height = state.y.count;
    using T = Taps<taps>;
    T* const columns = reinterpret_cast<T*>((uintptr_t(state.buffer) + 3) & -4);
    T* const rows = columns + width;
    for (int64_t i = 0; i < width; ++i) {
        columns[i] = T(state.x, state.mode, i);
    }
    for (int64_t i = 0; i < height; ++i) {
        rows[i] = T(state.y, state.mode, i);
    }
    int64_t top = 0, bottom = height, left = 0, right = width;
    for (; top < height && rows[top].before(); ++top) {
    }
    for (; bottom > top && rows[bottom - 1].behind(state.y.size); --bottom) {
    }
    for (; left < width && columns[left].before(); ++left) {
    }
    for (; right > left && columns[right - 1].behind(state.x.size); --right) {
    }

    static constexpr BorderOrders border = borderOrders<taps, channels>();
    static constexpr InsideOrders inside = insideOrders<taps, channels>();
    auto fill = [&](const TapZone& zone) { fillZone<taps, channels>(state, image, rows, columns, zone); };
    fill({0, top, 0, width, true, false, true, border.top, {border.across}});
    fill({bottom, height, 0, width, true, false, false, border.rows, {border.across}, 1, {border.bottom1}});

    TapZone leftColumns = {top, bottom, 0, left, true, true, false, border.rows, {border.left}};
    TapZone rightColumns = {top, bottom, right, width, true, true, false, border.rows, {border.right}};
    if (channels == 1 && taps == 4 && targetLevel == levelE9) {
        leftColumns.specialTap = rightColumns.specialTap = 1;
        leftColumns.special = rightColumns.special = {"0321"};
    } else if (channels == 1 && taps == 6 && targetLevel < levelE9) {
        int64_t from = left; // of the columns that lack one tap only
        while (from > 0 && columns[from - 1].first == -1) {
            --from;
        }
        leftColumns.specialTap = 5;
        leftColumns.special = {border.left, "543210", from, left};
    }
    fill(leftColumns);
    fill(rightColumns);

    const int64_t inner = right - left;
    fill({top, bottom, left, right, false, false, false, inside.rows,
          taps == 4 ? RowOrders{inside.across, inside.other, right - inner % 4, right}
                    : RowOrders{inside.across, inside.other, left, right - inner % 2, true}});
}

template <class T, Layout layout>
void resizeByCubic(const ResizeState& state) {
    forEachPlane<T, layout>(state,
                            [&](const Region<T>& image) { resizeByTaps<4, layout.channels>(state, image); });
}

template <class T, Layout layout>
void resizeByLanczos(const ResizeState& state) {
    forEachPlane<T, layout>(state,
                            [&](const Region<T>& image) { resizeByTaps<6, layout.channels>(state, image); });
}

template void resizeByCubic<uint8_t, C1>(const ResizeState&);
template void resizeByCubic<uint8_t, AC4>(const ResizeState&);
template void resizeByLanczos<uint8_t, C1>(const ResizeState&);
template void resizeByLanczos<uint8_t, AC4>(const ResizeState&);

} // namespace zelto::LEVEL
