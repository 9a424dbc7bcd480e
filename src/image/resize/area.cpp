// Reducing by area: a destination pixel is the mean of what it covers of the source, its box. Rows are added
// up first, then columns. A line, that is a row or a column, counts with its share where a box covers it in
// part.
#include "image/resize/boxes.h"
#include "image/resize/halves.h"
#include "image/resize/kernels.h"
#include "image/resize/powers_of_two.h"
#include "level/constants.h"
#include "simd/element.h"

#include <algorithm>
#include <limits>

namespace zelto::LEVEL {

// ---- Rows ------------------------------------------------------------------------------------------------

// The product in double precision, rounded to single.
template <class V>
[[gnu::always_inline]] static inline V share(V v, double part) {
    return inDoubles([=](auto x) { return x * part; }, v);
}

// The same for many elements of T. Bytes hardly ever need doubles: with most parts, the first 16 bits of the
// part and the rest as floats give the same products. Always in doubles, reductions take 1.4 times as long.
template <class T>
class Share {
public:
    Share(double value, bool floatsWillDo) : part(value), inFloats(floatsWillDo) {
        high = __builtin_bit_cast(float, __builtin_bit_cast(uint32_t, float(part)) & 0xFFFFFF00);
        low = float(part - double(high));
    }

    // Tried with all odd bytes; the others are multiples of these by a power of two.
    static bool fitsFloats(double part) {
        const Share parts(part, true);
        i32x4 wrong{};
        f32x4 v = {1, 3, 5, 7};
        for (int i = 0; i < 32; ++i, v += 8) {
            wrong |= share(v, part) != v * parts.high + v * parts.low;
        }
        return _mm_movemask_epi8(__m128i(wrong)) == 0;
    }

    [[gnu::always_inline]] FloatVector of(FloatVector v) const {
        if (std::is_same_v<T, float> && part == 0) {
            return broadcast<FloatVector>(-0.0f); // changes no sum, while v may be infinite
        }
        return inFloats ? v * high + v * low : share(v, part);
    }

private:
    double part;
    float high, low;
    bool inFloats;
};

// Calls add(rowCount), with a constant if it is one of `few`: boxes of that many rows then take up to a tenth
// less time.
template <int... few, class Add>
[[gnu::always_inline]] static inline void withRowCount(int rowCount, Add add) {
    if (!withConstant<few...>(rowCount, add)) {
        add(rowCount);
    }
}

// Adds whole rows of bytes, or starts with them.
[[gnu::always_inline]] static inline void addBytes(const uint8_t* const* rows, auto rowCount, int64_t count,
                                                   bool starts, float* sums) {
    forEachVector<u8x16>(count, [&](int64_t x, auto lanes) {
        u16x8 low{}, high{};
        for (int k = 0; k < rowCount; ++k) {
            const u8x16 v = lanes.load(rows[k] + x);
            low += widenLow<u16x8>(v);
            high += widenHigh<u16x8>(v);
        }
        const i32x4 parts[] = {widenLow<i32x4>(low), widenHigh<i32x4>(low), widenLow<i32x4>(high),
                               widenHigh<i32x4>(high)};
        for (int k = 0; k < 4; ++k) {
            float* sum = sums + x + 4 * k;
            store(sum, starts ? toFloat(parts[k]) : load<f32x4>(sum) + toFloat(parts[k]));
        }
    });
}

// Whether floats will do for what a box covers of its outermost rows.
struct InFloats {
    bool before, behind;
};

// What a box covers of `count` elements of a row, from `left` on.
template <class T>
static void sumRows(const Region<T>& image, int64_t height, const Box& box, InFloats inFloats, int64_t left,
                    int64_t count, float* sums) {
    auto row = [&](int64_t y) { return image.srcRow(std::clamp<int64_t>(y, 0, height - 1)) + left; };
    const T *before = row(box.first - 1), *behind = row(box.first + box.count);
    const Share<T> first(box.before, inFloats.before), last(box.behind, inFloats.behind);
    constexpr int most = 16; // at a time
    const T* rows[most];
    int64_t done = 0;
    do {
        const bool starts = done == 0;
        const int whole = int(std::min<int64_t>(most, box.count - done));
        for (int k = 0; k < whole; ++k) {
            rows[k] = row(box.first + done + k);
        }
        done += whole;
        const bool ends = done == box.count;
        if constexpr (sizeof(T) == 1) {
            if (box.before == 0 && box.behind == 0) {
                withRowCount<2, 3, 4>(whole, [&](auto n) { addBytes(rows, n, count, starts, sums); });
                continue;
            }
        }
        withRowCount<0, 1, 2>(whole, [&](auto rowCount) {
            forEachVector<FloatVector>(count, [&](int64_t x, auto lanes) {
                FloatVector sum =
                    starts ? FloatVector{} + first.of(lanes.load(before + x)) : load<FloatVector>(sums + x);
                for (int k = 0; k < rowCount; ++k) {
                    sum += lanes.load(rows[k] + x);
                }
                store(sums + x, ends ? sum + last.of(lanes.load(behind + x)) : sum);
            });
        });
    } while (done < box.count);
}

// ---- Columns ---------------------------------------------------------------------------------------------

// What a box covers of a row of columns, each of which holds four sums: columns(x, n) leads to those of n
// columns from x on. One channel adds long runs in eight parts, from a multiple of four columns behind the
// origin on.
template <bool inParts, class Columns>
[[gnu::always_inline]] static inline f32x4 sumColumns(const Box& box, int64_t origin, Columns columns) {
    auto column = [&](int64_t x) { return load<f32x4>(columns(x, 1)); };
    f32x4 sum = box.before > 0 ? share(column(box.first - 1), box.before) : f32x4{};
    int64_t i = box.first;
    const int64_t end = i + box.count, aligned = i + ((origin - i) & 3);
    if (inParts && end - aligned >= 8) {
        for (; i < aligned; ++i) {
            sum += column(i);
        }
        f32x4 parts[8] = {sum};
        for (; i + 8 <= end; i += 8) {
            const float* eight = columns(i, 8);
            for (int k = 0; k < 8; ++k) {
                parts[k] += load<f32x4>(eight + 4 * k);
            }
        }
        for (int k = 0; k < 4; ++k) {
            parts[k] += parts[k + 4];
        }
        sum = (parts[0] + parts[2]) + (parts[1] + parts[3]);
    }
    for (; i < end; ++i) {
        sum += column(i);
    }
    return box.behind > 0 ? sum + share(column(end), box.behind) : sum;
}

// The same without a branch, for divided boxes of `few` or one more whole columns, given those from the one
// before them on. What isn't covered is multiplied by 0, so it must be finite.
template <int few, int lanes>
[[gnu::always_inline]] static inline f32x4 sumFewColumns(const Box& box, const float* columns) {
    auto column = [=](int64_t i) { return load<f32x4>(columns + i * lanes); };
    f32x4 sum = share(column(0), box.before);
    for (int k = 1; k <= few; ++k) {
        sum += column(k);
    }
    sum += broadcast<i32x4>(box.count) > few ? column(few + 1) : f32x4{};
    return sum + share(column(box.count + 1), box.behind);
}

// A row's boxes, as many as are filled at a time.
struct Strip {
    // More would be hardly faster, and take more of the host's stack than a call may.
    static constexpr int columns = 432;

    const int64_t origin; // the first column that the row's boxes touch
    Box boxes[columns];
    int count = 0;
    int few; // whole columns of each box, if it hasn't one more; -1 where sumFewColumns won't do

    Strip(int64_t firstColumn, Boxes& all, int64_t most, bool mayBeFew) : origin(firstColumn) {
        int64_t least = columns, largest = 0;
        for (; count < most; ++count) {
            const Box& box = boxes[count] = all.take();
            least = std::min(least, box.count);
            largest = std::max(largest, box.count);
        }
        few = mayBeFew && largest <= 3 && least >= largest - 1 ? int(largest) - 1 : -1;
    }
    // A single box may have more columns than are added up at a time.
    bool isWide() const { return boxes[0].count > columns - 2; }
    // Columns from here to there, those outside the image too.
    int64_t begin() const { return boxes[0].first - 1; }
    int64_t end() const { return boxes[count - 1].first + boxes[count - 1].count + 1; }

    // Adds up what the boxes cover of columns of `lanes` sums each.
    template <int lanes, bool inParts>
    void sumBoxes(const float* columnSums, float* boxSums) const {
        auto from = [=, left = begin()](int64_t x, int) { return columnSums + (x - left) * lanes; };
        auto each = [&, all = count](auto sum) { // a store might change count, for all the compiler knows
#pragma GCC unroll 4
            for (int i = 0; i < all; ++i) {
                store(boxSums + i * lanes, sum(boxes[i]));
            }
        };
        const bool done = withConstant<0, 1, 2>(few, [&](auto whole) {
            each([=](const Box& box) { return sumFewColumns<whole, lanes>(box, from(box.first - 1, 1)); });
        });
        if (!done) {
            each([=, this](const Box& box) { return sumColumns<inParts>(box, origin, from); });
        }
    }
};

// Four rows, `room` sums apart, become one row of columns with four lanes, and back. The last row stands for
// those that are missing.
template <int room>
static void toColumns(const float* rows, int rowCount, int64_t count, float* columns) {
    for (int64_t x = 0; x < count; x += 4) {
        f32x4 v[4];
        for (int k = 0; k < 4; ++k) {
            v[k] = load<f32x4>(rows + std::min(k, rowCount - 1) * room + x);
        }
        transpose(v);
        for (int k = 0; k < 4; ++k) {
            store(columns + 4 * (x + k), v[k]);
        }
    }
}

template <int room>
static void toRows(const float* columns, int64_t count, float* rows) {
    for (int64_t x = 0; x < count; x += 4) {
        f32x4 v[4];
        for (int k = 0; k < 4; ++k) {
            v[k] = load<f32x4>(columns + 4 * (x + k));
        }
        transpose(v);
        for (int k = 0; k < 4; ++k) {
            store(rows + k * room + x, v[k]);
        }
    }
}

// ---- Means -----------------------------------------------------------------------------------------------

// Makes one mean or several ready for truncation to T: halves go up, negative ones down.
template <class T, class Doubles>
[[gnu::always_inline]] static inline void addHalf(Doubles& mean) {
    const Doubles half = Doubles{} + 0.5;
    if (std::is_integral_v<T>) {
        mean += std::is_signed_v<T> && mean < 0 ? -half : half;
    }
}

// `count` elements of a row from the sums of their boxes.
template <class T, Layout layout>
static void storeMeans(const float* sums, double scale, T* dst, int64_t count) {
    using V = Vector<T>;
    auto mean = [=](const float* sum) {
        using Four = std::conditional_t<std::is_same_v<T, float>, f32x4, i32x4>;
        auto all = __builtin_convertvector(load<f32x4>(sum), Vector<double, 4>) * scale;
        addHalf<T>(all);
        return __builtin_convertvector(all, Four);
    };
    auto means = [=](const float* s, const T* old) {
        V v;
        if constexpr (sizeof(T) == 1) {
            v = pack<V>(pack<i16x8>(mean(s), mean(s + 4)), pack<i16x8>(mean(s + 8), mean(s + 12)));
        } else if constexpr (sizeof(T) == 2) {
            v = pack<V>(mean(s), mean(s + 4));
        } else {
            v = mean(s);
            if (layout.keepsAlpha) {
                v[3] = load<V>(old)[3];
            }
            return v;
        }
        return layout.keepsAlpha ? keepAlpha(v, load<V>(old)) : v;
    };
    mapFrom<V>(means, dst, count, sums, dst);
}

// ---- Large boxes -----------------------------------------------------------------------------------------

// What a box covers of the lines of an image: the outermost stand for all beyond them, too.
struct Cover {
    double begin, end;
    int64_t size, first, last;

    Cover(const Box& box, int64_t imageSize)
        : begin(double(box.first) - box.before), end(double(box.first + box.count) + box.behind),
          size(imageSize), first(std::clamp<int64_t>(box.first - (box.before > 0), 0, size - 1)),
          last(std::clamp<int64_t>(box.first + box.count - (box.behind == 0), first, size - 1)) {}

    double of(int64_t line) const {
        return (line == size - 1 ? end : std::min(end, double(line + 1))) -
               (line == 0 ? begin : std::max(begin, double(line)));
    }
};

// Boxes so large that floats would lose the last bits of their sums, one by one in double precision.
template <class T, Layout layout>
static void resizeByLargeBoxes(const ResizeState& state, const Boxes& columns, const Boxes& rows) {
    constexpr int channels = layout.channels;
    forEachPlane<T, layout>(state, [&](const Region<T>& image) {
        Boxes down = rows;
        for (int64_t y = 0; y < state.y.count; ++y) {
            const Cover height(down.take(), state.y.size);
            Boxes across = columns;
            for (int64_t x = 0; x < state.x.count; ++x) {
                const Cover width(across.take(), state.x.size);
                for (int c = 0; c < layout.used(); ++c) {
                    double sum = 0;
                    for (int64_t j = height.first; j <= height.last; ++j) {
                        const Element<T>* row = elements(image.srcRow(j) + c);
                        auto at = [&](int64_t i) { return row[i * channels].value; };
                        // All columns but the outermost are whole.
                        std::conditional_t<std::is_same_v<T, float>, double, int64_t> inner = 0;
                        for (int64_t i = width.first + 1; i < width.last; ++i) {
                            inner += at(i);
                        }
                        double rowSum = double(inner) + at(width.first) * width.of(width.first);
                        if (width.first < width.last) {
                            rowSum += at(width.last) * width.of(width.last);
                        }
                        sum += rowSum * height.of(j);
                    }
                    sum *= state.superScale;
                    addHalf<T>(sum);
                    store(image.dstRow(y) + x * channels + c, T(sum));
                }
            }
        }
    });
}

// ---- All boxes -------------------------------------------------------------------------------------------

// Rows of the result whose boxes are known.
struct SomeRows {
    static constexpr int most = 256;

    int64_t top, count;
    Boxes boxes;
    InFloats inFloats[most];
};

// A group of rows in a strip: four of one channel or one of several, so that each column has four sums to add
// up at a time.
template <class T, Layout layout>
class RowGroup {
    static constexpr int channels = layout.channels, room = Strip::columns + 16;
    static constexpr bool oneChannel = channels == 1;
    static constexpr int lanes = oneChannel ? 4 : channels;

public:
    static constexpr int most = oneChannel ? 4 : 1;

    RowGroup(const ResizeState& call, const Region<T>& plane, const Strip& itsColumns)
        : state(call), image(plane), strip(itsColumns) {}

    // Those from y on, whose boxes come next.
    void take(const SomeRows& rows, int64_t y, Boxes& down) {
        top = rows.top + y;
        remaining = rows.count - y;
        inFloats = rows.inFloats + y;
        for (int r = 0; r < count(); ++r) {
            boxes[r] = down.take();
        }
    }

    void sumBoxes() {
        float* const sums = oneChannel ? lineSums : boxSums; // the other one holds the columns
        if (strip.isWide()) {
            store(sums, sumWideBox());
        } else {
            strip.sumBoxes<lanes, oneChannel>(sumLines(strip.begin(), strip.end()), sums);
        }
        if constexpr (oneChannel) {
            toRows<room>(sums, strip.count, boxSums);
        }
    }

    void storeMeans(int64_t firstColumn) const {
        for (int r = 0; r < count(); ++r) {
            LEVEL::storeMeans<T, layout>(boxSums + r * room, state.superScale,
                                         image.dstRow(top + r) + firstColumn * channels,
                                         strip.count * channels);
        }
    }

private:
    int count() const { return oneChannel ? int(std::min<int64_t>(most, remaining)) : 1; }

    // What the rows' boxes cover of the source's columns from begin to end. Those outside the image repeat
    // the outermost.
    const float* sumLines(int64_t begin, int64_t end) {
        const int64_t from = std::clamp<int64_t>(begin, 0, state.x.size - 1),
                      to = std::clamp<int64_t>(end, from + 1, state.x.size);
        const int64_t outside = (end - begin) - (to - from),
                      before = std::clamp<int64_t>(from - begin, 0, outside);
        for (int r = 0; r < count(); ++r) {
            float* const row = lineSums + r * room;
            sumRows(image, state.y.size, boxes[r], inFloats[r], from * channels, (to - from) * channels,
                    row + before * channels);
            repeatOutermost<Layout{channels}>(row, to - from, before, outside - before);
            row[(end - begin) * channels] = 0; // is read with the last column of three channels
        }
        if constexpr (oneChannel) {
            toColumns<room>(lineSums, count(), end - begin, boxSums);
            return boxSums;
        }
        return lineSums;
    }

    // The strip's only box, a part of its columns at a time.
    f32x4 sumWideBox() {
        int64_t begin = 0, end = strip.begin();
        const float* columns = nullptr;
        return sumColumns<oneChannel>(strip.boxes[0], strip.origin, [&](int64_t x, int n) {
            if (x + n > end) {
                begin = x;
                end = std::min(x + Strip::columns, strip.end());
                columns = sumLines(begin, end);
            }
            return columns + (x - begin) * lanes;
        });
    }

    const ResizeState& state;
    const Region<T>& image;
    const Strip& strip;

    int64_t top, remaining; // the first row, and how many there are from it on
    const InFloats* inFloats;
    Box boxes[most];

    // One channel's sums go to and fro: from rows to columns and back.
    alignas(FloatVector) float lineSums[4 * room], boxSums[4 * room];
};

// Strips of these rows, so that their sums stay in the cache. A box wider than that makes a strip of its own.
template <class T, Layout layout>
static void resizeByStrips(const ResizeState& state, Boxes columns, const SomeRows& rows, bool whole) {
    const int64_t origin = columns.firstLine(),
                  most = std::max<int64_t>(1, int64_t((Strip::columns - 2) / state.x.invFactor));
    for (int64_t left = 0; left < state.x.count; left += most) {
        const Strip strip(origin, columns, std::min(most, state.x.count - left),
                          !whole && !std::is_same_v<T, float>);
        forEachPlane<T, layout>(state, [&](const Region<T>& image) {
            RowGroup<T, layout> group(state, image, strip);
            Boxes down = rows.boxes;
            for (int64_t y = 0; y < rows.count; y += group.most) {
                group.take(rows, y, down);
                group.sumBoxes();
                group.storeMeans(left);
            }
        });
    }
}

// Whether floats will do for a share takes as long to find out as doubles take for 256 elements. So it is
// found once for all strips, and not for narrow images.
template <class T, Layout layout>
static void resizeByRows(const ResizeState& state, const Boxes& columns, Boxes down, bool whole) {
    const bool isWide = int64_t(state.x.size) * layout.channels > 256;
    auto fitsFloats = [=](double part) {
        return part == 0 || (sizeof(T) == 1 && isWide && Share<T>::fitsFloats(part));
    };
    for (int64_t top = 0; top < state.y.count; top += SomeRows::most) {
        SomeRows rows = {top, std::min<int64_t>(SomeRows::most, state.y.count - top), down, {}};
        for (int64_t y = 0; y < rows.count; ++y) {
            const Box box = down.take();
            rows.inFloats[y] = {fitsFloats(box.before), fitsFloats(box.behind)};
        }
        resizeByStrips<T, layout>(state, columns, rows, whole);
    }
}

template <class T, Layout layout>
void resizeSuper(const ResizeState& state) {
    constexpr bool floats = std::is_same_v<T, float>;
    Boxes columns(state.x), rows(state.y);
    const bool whole = columns.fitLines() && rows.fitLines();
    if (whole) {
        columns.keepWhole();
        rows.keepWhole();
    }
    const double width = state.x.invFactor, height = state.y.invFactor;
    const bool losesBits = !floats && whole && width * height * std::numeric_limits<T>::max() > 1 << 24;
    // Each line may put a sum of floats off by one part in 2^25: up to here white bytes stay white.
    if (width + height > 1 << 16 || losesBits) {
        return resizeByLargeBoxes<T, layout>(state, columns, rows);
    }
    const int64_t column = columns.firstLine(), row = rows.firstLine();
    if constexpr (sizeof(T) == 1) {
        if (whole && resizeByHalves<T, layout>(state, column, row)) {
            return;
        }
    }
    if constexpr (floats && layout.channels == 1) {
        if (whole && resizeByPowersOfTwo(state, column, row)) {
            return;
        }
    }
    resizeByRows<T, layout>(state, columns, rows, whole);
}

template void resizeSuper<uint8_t, C1>(const ResizeState&);
template void resizeSuper<uint8_t, AC4>(const ResizeState&);

const ResizeOfAllTypes* areaKernels() {
    static constexpr auto kernels = ResizeOfAllTypes::from([]<class T>() -> ResizeKernelsOf<T> {
        return {{resizeSuper<T, C1>, resizeSuper<T, C3>, resizeSuper<T, C4>, resizeSuper<T, AC4>}};
    });
    return &kernels;
}

} // namespace zelto::LEVEL
