// Reducing by area: a destination pixel is the mean of what it covers of the source, its box. Rows are added
// up first, then columns. A line, that is a row or a column, counts with its share where a box covers it in
// part.
#include "image/resize/boxes.h"
#include "image/resize/halves.h"
#include "image/resize/kernels.h"
#include "level/constants.h"
#include "simd/element.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <limits>

namespace zelto::LEVEL {

// ---- Rows ------------------------------------------------------------------------------------------------

// The product in double precision, rounded to single.
template <class V>
[[gnu::always_inline]] static inline V share(V v, double part) {
    using Doubles = Vector<double, lanesOf<V>>;
    return __builtin_convertvector(__builtin_convertvector(v, Doubles) * part, V);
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

// Adds whole rows of bytes, or starts with them.
static void addBytes(const uint8_t* const* rows, int rowCount, int64_t count, bool starts, float* sums) {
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
                addBytes(rows, whole, count, starts, sums);
                continue;
            }
        }
        forEachVector<FloatVector>(count, [&](int64_t x, auto lanes) {
            FloatVector sum =
                starts ? FloatVector{} + first.of(lanes.load(before + x)) : load<FloatVector>(sums + x);
            for (int k = 0; k < whole; ++k) {
                sum += lanes.load(rows[k] + x);
            }
            store(sums + x, ends ? sum + last.of(lanes.load(behind + x)) : sum);
        });
    } while (done < box.count);
}

// ---- Columns ---------------------------------------------------------------------------------------------

// What boxes cover beyond an image repeats its outermost columns: `left` pixels of sums before a row of
// `width`, for which there is room, and `right` behind it.
template <Layout layout>
static void repeatOutermost(void* row, int64_t width, int64_t left, int64_t right) {
    auto copy = [pixels = pixels<layout.channels>(static_cast<float*>(row))](int64_t from, int64_t to) {
        __builtin_memcpy(pixels + to, pixels + from, (layout.channels - layout.keepsAlpha) * sizeof(float));
    };
    for (int64_t i = 0; i < left; ++i) {
        copy(left, i);
    }
    for (int64_t i = left + width; i < left + width + right; ++i) {
        copy(left + width - 1, i);
    }
}

// The same for a row that has to make room itself.
template <Layout layout>
static void extendRow(void* pRow, int32_t width, int32_t left, int32_t right) {
    auto* const row = pixels<layout.channels>(static_cast<float*>(pRow));
    for (int64_t i = left > 0 ? width : 0; --i >= 0;) {
        __builtin_memcpy(row + left + i, row + i, (layout.channels - layout.keepsAlpha) * sizeof(float));
    }
    repeatOutermost<layout>(pRow, width, left, right);
}

// What a box covers of a row of columns, each of which holds four sums. One channel adds long runs in eight
// parts, from a multiple of four columns behind the origin on.
template <bool inParts, class Column>
[[gnu::always_inline]] static inline f32x4 sumColumns(const Box& box, int64_t origin, Column column) {
    f32x4 sum = box.before > 0 ? share(column(box.first - 1), box.before) : f32x4{};
    int64_t i = box.first;
    const int64_t end = i + box.count, aligned = i + ((origin - i) & 3);
    if (inParts && end - aligned >= 8) {
        for (; i < aligned; ++i) {
            sum += column(i);
        }
        f32x4 parts[8] = {sum};
        for (; i + 8 <= end; i += 8) {
            for (int k = 0; k < 8; ++k) {
                parts[k] += column(i + k);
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

// The same without a branch, for divided boxes of `few` or one more whole columns. What isn't covered is
// multiplied by 0, so it must be finite.
template <int few, class Column>
[[gnu::always_inline]] static inline f32x4 sumFewColumns(const Box& box, Column column) {
    f32x4 sum = share(column(box.first - 1), box.before);
    for (int k = 0; k < few; ++k) {
        sum += column(box.first + k);
    }
    const f32x4 next = column(box.first + few);
    sum += box.count > few ? next : f32x4{};
    return sum + share(column(box.first + box.count), box.behind);
}

// A row's boxes, as many as are filled at a time.
struct Strip {
    // More would be hardly faster, and take more of the host's stack than a call may.
    static constexpr int columns = 432;

    Box boxes[columns];
    int count = 0;
    int few; // whole columns of each box, if it hasn't one more; -1 where sumFewColumns won't do

    Strip(Boxes& all, int64_t most, bool mayBeFew) {
        int64_t least = columns, largest = 0;
        for (; count < most; ++count) {
            const Box& box = boxes[count] = all.take();
            least = std::min(least, box.count);
            largest = std::max(largest, box.count);
        }
        few = mayBeFew && largest <= 3 && least >= largest - 1 ? int(largest) - 1 : -1;
    }
    // Columns from here to there, those outside the image too.
    int64_t begin() const { return boxes[0].first - 1; }
    int64_t end() const { return boxes[count - 1].first + boxes[count - 1].count + 1; }

    // Adds up what the boxes cover of columns of `lanes` sums each.
    template <int lanes, bool inParts>
    void sumBoxes(int64_t origin, const float* columnSums, float* boxSums) const {
        auto column = [=, left = begin()](int64_t x) { return load<f32x4>(columnSums + (x - left) * lanes); };
        auto each = [&](auto sum) {
#pragma GCC unroll 4
            for (int i = 0; i < count; ++i) {
                store(boxSums + i * lanes, sum(boxes[i]));
            }
        };
        const bool done = withConstant<0, 1, 2>(few, [&](auto whole) {
            each([=](const Box& box) { return sumFewColumns<whole>(box, column); });
        });
        if (!done) {
            each([=](const Box& box) { return sumColumns<inParts>(box, origin, column); });
        }
    }
};

// Four rows, `room` sums apart, become one row of columns with four lanes, and back.
template <int room>
static void toColumns(const float* rows, int64_t count, float* columns) {
    for (int64_t x = 0; x < count; x += 4) {
        f32x4 v[4];
        for (int k = 0; k < 4; ++k) {
            v[k] = load<f32x4>(rows + k * room + x);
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

// Boxes that are wider than a strip, or so large that floats would lose the last bits of their sums, one by
// one in double precision.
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
                for (int c = 0; c < channels - layout.keepsAlpha; ++c) {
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

// ---- Powers of two ---------------------------------------------------------------------------------------

// Floats of one channel have orders of their own where boxes are 2, 4, 8 or 16 pixels wide and high and none
// reaches beyond the image.
static bool isPowerOfTwo(const ResizeAxis& axis, int64_t firstLine) {
    const double start = double(axis.first) * axis.invFactor + axis.offset;
    const int ratio = int(std::min(axis.invFactor, 32.0));
    return (ratio == 2 || ratio == 4 || ratio == 8 || ratio == 16) && firstLine >= 0 &&
           std::ceil(start + axis.count * axis.invFactor - 1e-10) <= axis.size;
}

// The sum of two halves that are added up alike.
template <int count, class Term>
[[gnu::always_inline]] static inline auto sumHalves(Term term, int first = 0) {
    if constexpr (count == 1) {
        return term(first);
    } else {
        return sumHalves<count / 2>(term, first) + sumHalves<count / 2>(term, first + count / 2);
    }
}

// Reduces by boxes of width x height pixels. Above the baseline squares are added up otherwise than
// rectangles.
template <int width, int height>
static void superBox(const float* pSrc, float* pDst, int32_t srcStep, int32_t dstStep, int32_t srcWidth,
                     int32_t dstHeight, double superScale) {
    constexpr bool isSquare = width == height && targetLevel > levelMx;
    constexpr int lanes = width < 4 ? width : 4, vectors = width / lanes;
    using V = Vector<float, lanes>;
    const int64_t count = srcWidth / width;
    for (int64_t y = 0; y < dstHeight; ++y) {
        for (int64_t x = 0; x < count; ++x) {
            // The last of an odd number of squares is added up like larger ones.
            const bool byHalves = isSquare && (width == 2 || (width == 4 && (x % 2 == 1 || x + 1 < count)));
            V columns[vectors];
            for (int k = 0; k < vectors; ++k) {
                auto row = [=](int64_t i) {
                    return load<V>(rowAt(pSrc, srcStep, y * height + i) + x * width + k * lanes);
                };
                V sums = isSquare ? row(0) : V{} + row(0);
                for (int i = 1; i < height; ++i) {
                    sums += row(i);
                }
                columns[k] = byHalves ? sumHalves<height>(row) : sums;
            }
            float mean;
            if (byHalves) {
                mean = sumHalves<lanes>([&](int i) { return columns[0][i]; }) / (width * height);
            } else if constexpr (isSquare && width > 2) {
                const V sums = sumHalves<vectors>([&](int k) { return columns[k]; });
                mean = ((sums[0] + sums[2]) + (sums[1] + sums[3])) / (width * height);
            } else {
                float sum = columns[0][0];
                for (int i = 1; i < width; ++i) {
                    sum += columns[i / lanes][i % lanes];
                }
                mean = float(sum * superScale);
            }
            store(rowAt(pDst, dstStep, y) + x, mean);
        }
    }
}

// By width, then by height.
static constexpr SuperBox superPow2Table[] = {
    superBox<2, 2>,  superBox<2, 4>,  superBox<2, 8>,  superBox<2, 16>, //
    superBox<4, 2>,  superBox<4, 4>,  superBox<4, 8>,  superBox<4, 16>, //
    superBox<8, 2>,  superBox<8, 4>,  superBox<8, 8>,  superBox<8, 16>, //
    superBox<16, 2>, superBox<16, 4>, superBox<16, 8>, superBox<16, 16>,
};

static void resizeByPowersOfTwo(const ResizeState& state, int64_t column, int64_t row) {
    const uint32_t width = uint32_t(state.x.invFactor), height = uint32_t(state.y.invFactor);
    const SuperBox resize = superPow2Table[4 * std::countr_zero(width / 2) + std::countr_zero(height / 2)];
    forEachPlane<float, C1>(state, [&](const Region<float>& image) {
        resize(image.srcRow(row) + column, image.dst, int32_t(image.srcStep), int32_t(image.dstStep),
               int32_t(width * image.width), int32_t(image.height), state.superScale);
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

// Strips of these rows, so that their sums stay in the cache.
template <class T, Layout layout>
static void resizeByStrips(const ResizeState& state, Boxes columns, const SomeRows& rows, bool whole) {
    // Four sums are added up at a time: of the channels, or of one channel in four rows.
    constexpr int channels = layout.channels, together = channels == 1 ? 4 : 1;
    constexpr int room = Strip::columns + 16;
    float sums[4 * room], boxSums[4 * room];
    const int64_t origin = columns.firstLine(), most = int64_t((Strip::columns - 2) / state.x.invFactor);
    for (int64_t left = 0; left < state.x.count; left += most) {
        const Strip strip(columns, std::min(most, state.x.count - left), !whole && !std::is_same_v<T, float>);
        const int64_t begin = strip.begin(), end = strip.end();
        const int64_t from = std::clamp<int64_t>(begin, 0, state.x.size - 1),
                      to = std::clamp<int64_t>(end, from + 1, state.x.size);
        forEachPlane<T, layout>(state, [&](const Region<T>& image) {
            Boxes down = rows.boxes;
            for (int64_t y = 0; y < rows.count; y += together) {
                const int count = int(std::min<int64_t>(together, rows.count - y));
                for (int r = 0; r < count; ++r) {
                    float* const row = sums + r * room;
                    sumRows(image, state.y.size, down.take(), rows.inFloats[y + r], from * channels,
                            (to - from) * channels, row + (from - begin) * channels);
                    repeatOutermost<Layout{channels}>(row, to - from, from - begin, end - to);
                }
                if constexpr (channels == 1) {
                    // What is missing of the last four rows becomes columns too, but no means.
                    toColumns<room>(sums, end - begin, boxSums);
                    strip.sumBoxes<4, true>(origin, boxSums, sums);
                    toRows<room>(sums, strip.count, boxSums);
                } else {
                    strip.sumBoxes<channels, false>(origin, sums, boxSums);
                }
                for (int r = 0; r < count; ++r) {
                    storeMeans<T, layout>(boxSums + r * room, state.superScale,
                                          image.dstRow(rows.top + y + r) + left * channels,
                                          strip.count * channels);
                }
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
    if (width > Strip::columns - 2 || height > 1 << 16 || losesBits) {
        return resizeByLargeBoxes<T, layout>(state, columns, rows);
    }
    const int64_t column = columns.firstLine(), row = rows.firstLine();
    if constexpr (sizeof(T) == 1) {
        if (whole && resizeByHalves<T, layout>(state, column, row)) {
            return;
        }
    }
    if constexpr (floats && layout.channels == 1) {
        if (whole && isPowerOfTwo(state.x, column) && isPowerOfTwo(state.y, row)) {
            return resizeByPowersOfTwo(state, column, row);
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

// Adds up whole rows, each column from 0 on.
template <Layout layout, class T, class Sum>
static void accumulateRows(const T* pSrc, int32_t srcStep, int32_t pixelCount, int32_t rowCount, Sum* pSums) {
    using V = Vector<Sum>;
    using Wrapping = std::conditional_t<std::is_same_v<T, float>, V, u32x4>;
    forEachVector<V>(int64_t(pixelCount) * layout.channels, [&](int64_t x, auto lanes) {
        Wrapping sums{};
        for (int64_t y = 0; y < rowCount; ++y) {
            sums += Wrapping(lanes.load(rowAt(pSrc, srcStep, y) + x));
        }
        V v = V(sums);
        if (layout.keepsAlpha) {
            v[3] = load<Sum>(pSums + x + 3);
        }
        lanes.store(pSums + x, v);
    });
}

template <class T>
static constexpr RowAccumulatorsOf<T> rowAccumulators = {
    {accumulateRows<C1>, accumulateRows<C3>, accumulateRows<C4>, accumulateRows<AC4>}};

const SuperKernels* superKernels() {
    static constexpr SuperKernels kernels = {
        rowAccumulators<uint8_t>,
        rowAccumulators<uint16_t>,
        rowAccumulators<int16_t>,
        rowAccumulators<float>,
        {extendRow<C1>, extendRow<C3>, extendRow<C4>, extendRow<AC4>},
        superPow2Table,
    };
    return &kernels;
}

} // namespace zelto::LEVEL
