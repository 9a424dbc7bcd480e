// The fixed filters of integer images. Their sums are exact, so every level forms them in the order that is
// fastest: first down the columns, then along the rows.
#include "image/filter/fixed_filters.h"

#include "image/filter/kernels.h"
#include "level/constants.h"
#include "simd/map.h"

namespace zelto::LEVEL {

// ---- Sums -------------------------------------------------------------------------------------------------

// All lanes set to a number that the compiler knows nothing about: it would multiply by shifts and additions,
// or fetch the vector from memory each time, both of which are slower.
template <class V>
[[gnu::always_inline]] static inline V inRegister(int value) {
    V v = broadcast<V>(value);
    // The empty assembly claims to read and change v, so the constant can't be folded into what
    // follows.
    asm("" : "+x"(v));
    return v;
}

// Sums for the elements of a vector, in lanes of twice the width. They may wrap on the way to a result that
// fits.
template <class V>
struct WideSums {
    using Lanes = std::conditional_t<sizeof(LaneOf<V>) == 1, u16x8, u32x4>;
    // The first half of a vector's elements has its sums in low, the second half in high. The
    // lanes are unsigned so that they may wrap: -5 is kept as 65531 in 16 bits, and saturate()
    // reads it as signed again.
    Lanes low, high;

    template <class Op>
    [[gnu::always_inline]] WideSums each(Op op) const {
        return {op(low), op(high)};
    }
    [[gnu::always_inline]] friend WideSums operator+(WideSums a, WideSums b) {
        return {a.low + b.low, a.high + b.high};
    }
    [[gnu::always_inline]] friend WideSums operator-(WideSums a, WideSums b) {
        return {a.low - b.low, a.high - b.high};
    }
    // A power of two stays a visible constant, which the compiler can turn into a shift. Other
    // weights are hidden in a register where the level multiplies such lanes. For lanes of 32 bits
    // below levelY8 the weight stays visible too, so that shifts and additions can replace the
    // multiplication.
    [[gnu::always_inline]] friend WideSums operator*(int weight, WideSums a) {
        const bool shift = (weight & (weight - 1)) == 0;
        constexpr bool canMultiply = sizeof(LaneOf<V>) == 1 || targetLevel >= levelY8;
        const Lanes weights = shift || !canMultiply ? broadcast<Lanes>(weight) : inRegister<Lanes>(weight);
        return {a.low * weights, a.high * weights};
    }
};

// Splits the elements in the same way as interleave() does in sum(), so the results of both can be
// added lane by lane.
template <class V>
[[gnu::always_inline]] static inline WideSums<V> widen(V v) {
    asm("" : "+x"(v)); // or the compiler loads each half by itself
    using Lanes = typename WideSums<V>::Lanes;
    return {widenLow<Lanes>(v), widenHigh<Lanes>(v)};
}

// a + weight * b
template <int weight = 1, class V>
[[gnu::always_inline]] static inline WideSums<V> sum(V a, V b) {
    using Lanes = typename WideSums<V>::Lanes;
    // Each element of a now lies beside its partner from b, so one multiplication of pairs gives a
    // + weight * b for a whole lane.
    const auto [low, high] = interleave(a, b);
    if constexpr (sizeof(LaneOf<V>) == 1) {
        // Two weights in one 16-bit number: the lower byte is 1, for a, and the upper one is the
        // weight, for b. For -1 the number is -255, or 0xFF01, whose bytes are 1 and -1.
        const i8x16 weights = i8x16(broadcast<i16x8>(weight * 256 + 1));
        return {Lanes(mulAddPairs(low, weights)), Lanes(mulAddPairs(high, weights))};
    } else {
        // The same with halves of 32 bits: for a weight of -1 the number is -65535, or 0xFFFF0001,
        // so the pair is 1 and -1.
        const i16x8 weights = i16x8(broadcast<i32x4>(weight * 65536 + 1));
        return {Lanes(mulAddPairs(low, weights)), Lanes(mulAddPairs(high, weights))};
    }
}

// ---- Results ----------------------------------------------------------------------------------------------

template <class V>
[[gnu::always_inline]] static inline V saturate(WideSums<V> sums) {
    using Signed = std::conditional_t<sizeof(LaneOf<V>) == 1, i16x8, i32x4>;
    // Packing limits to the range of V, but it has to see signed lanes: 65531 in a 16-bit lane is
    // -5 and becomes 0 for bytes, and 300 becomes 255. A sum of bytes must therefore lie within
    // the signed 16 bits by now.
    return pack<V>(Signed(sums.low), Signed(sums.high));
}

// sum / 2^bits to the nearest, halves to the even neighbour.
template <int bits, class Lanes>
[[gnu::always_inline]] static inline Lanes scaled(Lanes sum) {
    using Signed = std::conditional_t<sizeof(sum[0]) == 2, i16x8, i32x4>;
    constexpr int half = 1 << (bits - 1);
    // Adding a half rounds ties upwards. The comparison gives -1 where the sum lies exactly a half
    // above an even quotient, which takes that step back. With 4 bits, 40 / 16 = 2.5 gives 48 >> 4
    // = 3, and as 40 & 31 is 8, the result is 2. For 24 / 16 = 1.5, 24 & 31 is 24, and the 2
    // stays.
    return Lanes(Signed(sum + half) >> bits) + Lanes((sum & (4 * half - 1)) == half);
}

// sum / divisor to the nearest, for odd divisors.
template <int divisor>
[[gnu::always_inline]] static inline u16x8 mean(u16x8 sum) {
    // mulHigh drops 16 bits and the shift 2 more, which makes up for the 2^18 in the factor. The
    // factor is rounded down, so half a unit too much may be added first. For a divisor of 9 the
    // factor is 29127: 13 gives 18 * 29127 >> 18 = 1, though 18 / 9 is 2, and 14 gives 19 * 29127
    // >> 18 = 2.
    return mulHigh(sum + broadcast<u16x8>((divisor + 1) / 2), broadcast<u16x8>((1 << 18) / divisor)) >> 2;
}

// Takes sums whose mean fits signed 16 bits. For a divisor of 9, -14 becomes 294903, which is 9 *
// 32767. The factor, being rounded down, makes that 32766, and taking off 32768 leaves -2, the
// nearest to -1.56.
template <int divisor>
[[gnu::always_inline]] static inline u32x4 mean(u32x4 sum) {
    // Made positive for the division, which is a multiplication by 2^32 / divisor. That is rounded down,
    // which makes up for the half that is added too much.
    sum += divisor * 32768 + (divisor + 1) / 2;
    // What the rounding of this factor takes away must stay below 1 / divisor for the largest sum,
    // or a quotient comes out one too small. With 571 it does, as 2^32 leaves a rest of only 82.
    // Another divisor has to be checked for this.
    const __m128i factor = __m128i(broadcast<u32x4>((int64_t(1) << 32) / divisor));
    // The multiplication takes just the even lanes and gives products of 64 bits. The odd lanes
    // are moved down for a second one.
    const u64x2 even = u64x2(_mm_mul_epu32(__m128i(sum), factor));
    const u64x2 odd = u64x2(_mm_mul_epu32(__m128i(u64x2(sum) >> 32), factor));
    // The quotients are the upper halves of the products. Those of even lanes move down, those of
    // odd lanes are already in place once their lower halves are cleared.
    return u32x4(even >> 32 | (odd >> 32 << 32)) - 32768;
}

// (a + b + c) / 571 to the nearest. The sum may pass 16 bits, so a quarter of it is multiplied by 2^18 / 571.
[[gnu::always_inline]] static inline u16x8 part571(u16x8 a, u16x8 b, u16x8 c) {
    // a is halved first because it takes part in one average only, while b and c go through two.
    // No step needs more than 16 bits.
    const u16x8 quarter = average(average(b, c), a >> 1);
    const u16x8 quotient = mulHigh(quarter, inRegister<u16x8>((1 << 18) / 571)); // right, or one less
    // The sum and the product may both wrap, but their difference is small, so it comes out right.
    // White bytes give 15300 + 65280 + 65025 = 145605: the quotient is 254, the rest 571.
    const i16x8 rest = i16x8(a + b + c - quotient * inRegister<u16x8>(571));
    // A comparison gives -1 where it holds, so subtracting it adds one. In the example above, 571
    // is more than 285, and 254 becomes 255.
    return quotient - u16x8(rest > inRegister<i16x8>(571 / 2));
}

// In 32 bits the three sums can be added up directly: 571 times a 16-bit element is far from the
// limit.
[[gnu::always_inline]] static inline u32x4 part571(u32x4 a, u32x4 b, u32x4 c) {
    return mean<571>(a + b + c);
}

// ---- Masks ------------------------------------------------------------------------------------------------
// columns() makes one or more sums of the rows of a neighbourhood. row() makes the result of the sums of
// neighbouring columns, near(sum, distance), and of the pixel itself.

template <int middle>
struct HorizontalEdges {
    // side is the number of rows and columns under the mask, sums how many different sums each
    // column needs. ColumnSums sizes its arrays by both.
    static constexpr int side = 3, sums = 1;

    template <class V>
    [[gnu::always_inline]] static void columns(const V rows[], WideSums<V> result[]) {
        // The row below less the row above, so results are positive where the image gets brighter
        // downwards. With bytes, the opposite edges end up as 0.
        result[0] = sum<-1>(rows[2], rows[0]);
    }
    [[gnu::always_inline]] static auto row(auto near, auto) {
        return saturate(near(0, -1) + middle * near(0, 0) + near(0, 1));
    }
};

// The weights of the rows are 1, middle, 1, and the right column is taken from the left one.
// Results are positive where the image gets darker to the right.
template <int middle>
struct VerticalEdges {
    static constexpr int side = 3, sums = 1;

    template <class V>
    [[gnu::always_inline]] static void columns(const V rows[], WideSums<V> result[]) {
        result[0] = sum<middle>(rows[0], rows[1]) + widen(rows[2]);
    }
    [[gnu::always_inline]] static auto row(auto near, auto) { return saturate(near(0, -1) - near(0, 1)); }
};

// Weights of 1 2 1 down and along add up to 16, hence the 4 bits of scaled(). White bytes give
// 4080, and 255 again.
struct Gauss3x3 {
    static constexpr int side = 3, sums = 1;

    template <class V>
    [[gnu::always_inline]] static void columns(const V rows[], WideSums<V> result[]) {
        result[0] = sum<2>(rows[0], rows[1]) + widen(rows[2]);
    }
    [[gnu::always_inline]] static auto row(auto near, auto) {
        const auto all = near(0, -1) + 2 * near(0, 0) + near(0, 1);
        return saturate(all.each([](auto sum) { return scaled<4>(sum); }));
    }
};

// The sum of all pixels.
template <int maskSide>
struct PlainSum {
    static constexpr int side = maskSide, sums = 1;

    template <class V>
    [[gnu::always_inline]] static void columns(const V rows[], WideSums<V> result[]) {
        result[0] = sum(rows[0], rows[1]) + widen(rows[2]);
        // Three rows are summed whatever the side is. The last two exist only for a mask of side
        // 5.
        if (side == 5) {
            result[0] = result[0] + sum(rows[3], rows[4]);
        }
    }
    [[gnu::always_inline]] static auto total(auto near) {
        auto result = near(0, -1) + near(0, 0) + near(0, 1);
        return side == 3 ? result : result + near(0, -2) + near(0, 2);
    }
};

// The pixel is part of the total as well, so its weight is 8 or 24 in the end and that of its
// neighbours -1. Areas of one value give 0.
template <int side>
struct Hipass : PlainSum<side> {
    [[gnu::always_inline]] static auto row(auto near, auto pixel) {
        return saturate(side * side * pixel - PlainSum<side>::total(near));
    }
};

struct Sharpen3x3 : PlainSum<3> {
    [[gnu::always_inline]] static auto row(auto near, auto pixel) {
        // The pixel's weight is 17 - 1 = 16 and its eight neighbours have -1 each. That adds up to
        // 8, which the 3 bits divide out, so areas of one value stay as they are.
        return saturate((17 * pixel - total(near)).each([](auto sum) { return scaled<3>(sum); }));
    }
};

// Divides by the number of pixels, 9 or 25. Both are odd, as mean() needs.
template <int side>
struct Lowpass : PlainSum<side> {
    [[gnu::always_inline]] static auto row(auto near, auto) {
        return saturate(PlainSum<side>::total(near).each([](auto sum) { return mean<side * side>(sum); }));
    }
};

// The 5x5 masks are the same from all sides. Their sums have the weights of the outer, the inner and the
// middle column, factored so that few multiplications are left.
struct Gauss5x5 {
    static constexpr int side = 5, sums = 3;

    template <class V>
    [[gnu::always_inline]] static void columns(const V rows[], WideSums<V> result[]) {
        const WideSums<V> outer = sum(rows[0], rows[4]), inner = sum(rows[1], rows[3]),
                          middle = widen(rows[2]);
        // Of the outer, inner and middle rows, both has the weights 0 1 1, tenfold 0 10 10 and
        // shared 1 3 6. The first result is then 2 6 12 and once more inner, and the others follow
        // likewise.
        const WideSums<V> both = inner + middle, tenfold = 10 * both, shared = outer + 3 * (both + middle);
        result[0] = 2 * shared + inner;                    //  2  7  12
        result[1] = 7 * shared + tenfold;                  //  7 31  52
        result[2] = 6 * result[0] + tenfold + 45 * middle; // 12 52 127
    }
    [[gnu::always_inline]] static auto row(auto near, auto) {
        // Sum 0 belongs to the columns two pixels away, sum 1 to those beside the pixel, sum 2 to
        // its own. For bytes the weights of the three groups, 60, 256 and 255, keep each at 65280
        // or less, just within 16 bits. Together they would pass it, so part571 takes them apart.
        auto outer = near(0, -2) + near(0, 2), inner = near(1, -1) + near(1, 1), middle = near(2, 0);
        outer.low = part571(outer.low, inner.low, middle.low);
        outer.high = part571(outer.high, inner.high, middle.high);
        return saturate(outer);
    }
};

struct Laplace5x5 {
    static constexpr int side = 5, sums = 3;

    template <class V>
    [[gnu::always_inline]] static void columns(const V rows[], WideSums<V> result[]) {
        const WideSums<V> outer = sum(rows[0], rows[4]), inner = 3 * sum(rows[1], rows[3]),
                          middle = widen(rows[2]);
        // This column's weights are all negative in the mask. Summed as positive ones and
        // subtracted in row(), they need no negation.
        result[0] = outer + inner + 4 * middle;           //  1  3  4, to be subtracted
        result[1] = 3 * (2 * middle - outer);             // -3  0  6
        result[2] = 4 * (5 * middle - outer) + 2 * inner; // -4  6 20
    }
    [[gnu::always_inline]] static auto row(auto near, auto) {
        // All weights of the mask add up to 24 - 24 = 0, so areas of one value give 0. The
        // positive ones alone are 44, so sums of bytes stay within 11220 either way.
        return saturate(near(1, -1) + near(1, 1) + near(2, 0) - (near(0, -2) + near(0, 2)));
    }
};

// ---- The way through an image -----------------------------------------------------------------------------

// The sums of a strip's columns, for up to `rowCount` rows of results: neighbouring rows share some of the
// work.
template <class Mask, class S, class D, int rowCount>
class ColumnSums {
public:
    static constexpr int64_t stripWidth = 512 / sizeof(D); // they stay in the first cache

    // Down the columns, those of the border included.
    [[gnu::always_inline]] void add(const Region<S, D>& strip, Layout layout) {
        // Each further row of results needs just one more row of input: four rows of a 3x3 mask
        // take 6 input rows, not 12.
        constexpr int inputs = Mask::side + rowCount - 1;
        const int64_t border = Mask::side / 2 * layout.channels;
        const int64_t height = strip.height;
        const S* input[inputs];
        for (int k = 0; k < inputs; ++k) {
            // Begins a border to the left, so element e of the sums belongs to element e - border
            // of the strip.
            input[k] = strip.srcRow(k - Mask::side / 2) - border;
        }
        coverWithVectors<V>(strip.width + 2 * border, [&] [[gnu::always_inline]] (int64_t i, auto lanes) {
            V rows[inputs];
            // The rows that the first result shares with later ones. The last row of each window
            // is loaded in the loop below.
            for (int k = 0; k < Mask::side - 1; ++k) {
                rows[k] = shift(lanes.load(input[k] + i));
            }
            unrolled<rowCount>([&](auto k) {
                // The last strips of a region may have fewer rows than rowCount. Their missing
                // rows must not be loaded, since they may lie beyond the image.
                if (k < height) {
                    rows[k + Mask::side - 1] = shift(lanes.load(input[k + Mask::side - 1] + i));
                    WideSums<V> results[Mask::sums];
                    // The window moves down by one row for each result, while the loaded rows stay
                    // in place.
                    Mask::columns(rows + k, results);
                    for (int j = 0; j < Mask::sums; ++j) {
                        store(sums[k][j] + i, results[j].low);
                        store(sums[k][j] + i + lanesOf<Lanes>, results[j].high);
                    }
                }
            });
        });
    }

    // Along a row, which gives its results.
    [[gnu::always_inline]] void combine(const Region<S, D>& strip, Layout layout, int row) const {
        const S* pixels = strip.srcRow(row);
        D* out = strip.dstRow(row);
        coverWithVectors<V>(strip.width, [&](int64_t i, auto lanes) {
            auto near = [&](int which, int distance) {
                // Skips the border that add() put in front. With a 3x3 mask and four channels,
                // element 0 finds its left neighbour at 0, itself at 4 and its right neighbour at
                // 8.
                const auto* p = sums[row][which] + i + (Mask::side / 2 + distance) * layout.channels;
                return WideSums<V>{load<Lanes>(p), load<Lanes>(p + lanesOf<Lanes>)};
            };
            // The second shift undoes the first. That holds for masks whose weights make 1 after
            // the division, since the 32768 then comes out whole. With weights that add up to 0 it
            // would be lost, so such masks don't suit unsigned 16-bit elements.
            const V result = shift(Mask::row(near, widen(shift(lanes.load(pixels + i)))));
            storeByLayout(out + i, result, layout, lanes);
        });
    }

private:
    // Unsigned 16-bit elements are treated as signed ones, 32768 less. Their means come out as much less.
    static constexpr bool shifted = std::is_same_v<D, uint16_t>;
    using V = Vector<std::conditional_t<shifted, int16_t, D>>;
    using Lanes = typename WideSums<V>::Lanes;
    // Flipping the top bit maps 0 to -32768 and 65535 to 32767, and back when done twice.
    [[gnu::always_inline]] static V shift(V v) { return shifted ? V(u16x8(v) ^ 0x8000) : v; }

    static constexpr int rowLength = stripWidth + 32; // whole cache lines
    // Room for both borders at up to four channels, and for one vector written past the end. Side
    // 5 and bytes need 16 + 16, which is all there is.
    static_assert(Mask::side / 2 * 8 + lanesOf<V> <= 32);
    alignas(64) LaneOf<Lanes> sums[rowCount][Mask::sums][rowLength];
};

template <class Mask, int rowsAtOnce, class S, class D>
[[gnu::always_inline]] static inline void filterRows(const Region<S, D>& region, Layout layout) {
    // More than 4 MiB of results.
    const bool isLarge = region.width * region.height * sizeof(D) > 1 << 22;
    ColumnSums<Mask, S, D, rowsAtOnce> sums;
    // Strips of the same few rows are finished from left to right before the next rows begin. The
    // sums' memory is used again for each strip.
    for (int64_t y = 0; y < region.height; y += rowsAtOnce) {
        region.rows(y, rowsAtOnce)
            .inStrips(sums.stripWidth, [&] [[gnu::always_inline]] (const Region<S, D>& strip) {
                sums.add(strip, layout);
                for (int row = 0; row < strip.height; ++row) {
                    if (isLarge) { // what the next rows need is on its way while this one is worked on
                        // The lowest input row of the result that lies rowsAtOnce rows further
                        // down.
                        prefetch(strip.srcRow(row + rowsAtOnce + Mask::side / 2), strip.width);
                        prefetch(strip.dstRow(row + rowsAtOnce), strip.width);
                    }
                    sums.combine(strip, layout, row);
                }
            });
    }
}

// Code of its own for a layout is up to 1.4 times as fast: the compiler sees which neighbours share vectors.
template <class Mask, Layout layout, class S, class D>
static StatusCode filter(const Region<S, D>& region) {
    // Masks with one sum for each column work on four rows together and share their loads. Those
    // with three sums take one row at a time.
    filterRows<Mask, Mask::sums == 1 ? 4 : 1>(region, layout);
    return vekStsNoErr;
}

// ---- Exports ----------------------------------------------------------------------------------------------

template <class Mask, Layout layout, WidthLimit limit = sumsOfOneRow, class S, class D>
static StatusCode fixedFilter(const S* pSrc, int32_t srcStep, D* pDst, int32_t dstStep, RegionSize roiSize) {
    return checkedFilter<layout, Mask::side, limit>(pSrc, srcStep, pDst, dstStep, roiSize,
                                                    filter<Mask, layout, S, D>);
}

// Two filters, of which `mask` picks one.
template <class Mask3x3, class Mask5x5, Layout layout, WidthLimit limit5x5, class T>
static StatusCode eitherFilter(const T* pSrc, int32_t srcStep, T* pDst, int32_t dstStep, RegionSize roiSize,
                               int32_t mask) {
    // A 3x3 mask is without a limit only where the 5x5 one is. Otherwise its limit is that of one
    // row, even beside sumsOfRing.
    constexpr WidthLimit limit3x3 = limit5x5 == noLimit ? noLimit : sumsOfOneRow;
    // Any value but 55 leads to the 3x3 mask's call, and both calls get the value itself.
    return mask == 55 ? checkedFilter<layout, 5, limit5x5>(pSrc, srcStep, pDst, dstStep, roiSize,
                                                           filter<Mask5x5, layout, T, T>, mask)
                      : checkedFilter<layout, 3, limit3x3>(pSrc, srcStep, pDst, dstStep, roiSize,
                                                           filter<Mask3x3, layout, T, T>, mask);
}

// The limit of this export depends on the level, unlike those of the others.
EXPORT(vekiFilterGauss_8u_C1R) =
    eitherFilter<Gauss3x3, Gauss5x5, C1, (targetLevel < levelY8 ? sumsOfRing : noLimit)>;
EXPORT(vekiFilterGauss_8u_AC4R) = eitherFilter<Gauss3x3, Gauss5x5, AC4, sumsOfRing>;
EXPORT(vekiFilterGauss_16s_C1R) = eitherFilter<Gauss3x3, Gauss5x5, C1, sumsOfRing>;
EXPORT(vekiFilterGauss_16s_AC4R) = eitherFilter<Gauss3x3, Gauss5x5, AC4, sumsOfRing>;
EXPORT(vekiFilterGauss_16u_C1R) = eitherFilter<Gauss3x3, Gauss5x5, C1, noLimit>;
EXPORT(vekiFilterHipass_8u_C1R) = eitherFilter<Hipass<3>, Hipass<5>, C1, sumsOfOneRow>;
EXPORT(vekiFilterHipass_8u_AC4R) = eitherFilter<Hipass<3>, Hipass<5>, AC4, sumsOfOneRow>;
EXPORT(vekiFilterHipass_16s_C1R) = eitherFilter<Hipass<3>, Hipass<5>, C1, sumsOfOneRow>;
EXPORT(vekiFilterHipass_16s_AC4R) = eitherFilter<Hipass<3>, Hipass<5>, AC4, sumsOfOneRow>;
// The 3x3 mask is that of Hipass: 8 in the middle and -1 around it.
EXPORT(vekiFilterLaplace_8u_C1R) = eitherFilter<Hipass<3>, Laplace5x5, C1, sumsOfRing>;
EXPORT(vekiFilterLaplace_8u_AC4R) = eitherFilter<Hipass<3>, Laplace5x5, AC4, sumsOfRing>;
EXPORT(vekiFilterLaplace_16s_C1R) = eitherFilter<Hipass<3>, Laplace5x5, C1, sumsOfRing>;
EXPORT(vekiFilterLaplace_16s_AC4R) = eitherFilter<Hipass<3>, Laplace5x5, AC4, sumsOfRing>;

EXPORT(vekiFilterPrewittHoriz_8u_C1R) = fixedFilter<HorizontalEdges<1>, C1, sumsOfTwoRows>;
EXPORT(vekiFilterPrewittHoriz_8u_AC4R) = fixedFilter<HorizontalEdges<1>, AC4, sumsOfTwoRows>;
EXPORT(vekiFilterPrewittHoriz_16s_C1R) = fixedFilter<HorizontalEdges<1>, C1, sumsOfTwoRows>;
EXPORT(vekiFilterPrewittHoriz_16s_AC4R) = fixedFilter<HorizontalEdges<1>, AC4, sumsOfTwoRows>;
// Vertical edges keep the default limit, sumsOfOneRow, while horizontal ones name sumsOfTwoRows.
EXPORT(vekiFilterPrewittVert_8u_C1R) = fixedFilter<VerticalEdges<1>, C1>;
EXPORT(vekiFilterPrewittVert_8u_AC4R) = fixedFilter<VerticalEdges<1>, AC4>;
EXPORT(vekiFilterPrewittVert_16s_C1R) = fixedFilter<VerticalEdges<1>, C1>;
EXPORT(vekiFilterPrewittVert_16s_AC4R) = fixedFilter<VerticalEdges<1>, AC4>;
EXPORT(vekiFilterSobelHoriz_8u_C1R) = fixedFilter<HorizontalEdges<2>, C1, sumsOfTwoRows>;
EXPORT(vekiFilterSobelHoriz_8u_AC4R) = fixedFilter<HorizontalEdges<2>, AC4, sumsOfTwoRows>;
EXPORT(vekiFilterSobelHoriz_16s_C1R) = fixedFilter<HorizontalEdges<2>, C1, sumsOfTwoRows>;
EXPORT(vekiFilterSobelHoriz_16s_AC4R) = fixedFilter<HorizontalEdges<2>, AC4, sumsOfTwoRows>;
EXPORT(vekiFilterSobelVert_8u_C1R) = fixedFilter<VerticalEdges<2>, C1>;
EXPORT(vekiFilterSobelVert_8u_AC4R) = fixedFilter<VerticalEdges<2>, AC4>;
EXPORT(vekiFilterSobelVert_16s_C1R) = fixedFilter<VerticalEdges<2>, C1>;
EXPORT(vekiFilterSobelVert_16s_AC4R) = fixedFilter<VerticalEdges<2>, AC4>;

// ---- What no export reaches -------------------------------------------------------------------------------

// The same code for all layouts, and row by row: there is much less to compile.
template <class Mask, class S, class D>
[[gnu::noinline]] static void filterAnyLayout(const Region<S, D>& region, Layout layout) {
    // The layout is an ordinary argument here, so one copy of the code serves all layouts of a
    // mask and its types.
    filterRows<Mask, 1>(region, layout);
}

template <class Mask, Layout layout, class S, class D>
static StatusCode anyFilter(const S* pSrc, int32_t srcStep, D* pDst, int32_t dstStep, RegionSize roiSize) {
    return checkedFilter<layout, Mask::side, noLimit>(pSrc, srcStep, pDst, dstStep, roiSize,
                                                      [](const Region<S, D>& region) {
                                                          filterAnyLayout<Mask>(region, layout);
                                                          return vekStsNoErr;
                                                      });
}

template <class Mask, class T>
constexpr Layouts<T> everyLayout = {anyFilter<Mask, C1, T, T>, anyFilter<Mask, C3, T, T>,
                                    anyFilter<Mask, C4, T, T>, anyFilter<Mask, AC4, T, T>};

template <class T>
constexpr MeansOf<T> meansOf = {
    .gauss3x3 = everyLayout<Gauss3x3, T>,
    .gauss5x5 = everyLayout<Gauss5x5, T>,
    .lowpass3x3 = everyLayout<Lowpass<3>, T>,
    .lowpass5x5 = everyLayout<Lowpass<5>, T>,
};
template <class T>
constexpr DifferencesOf<T> differencesOf = {
    .hipass3x3 = everyLayout<Hipass<3>, T>,
    .hipass5x5 = everyLayout<Hipass<5>, T>,
    .laplace5x5 = everyLayout<Laplace5x5, T>,
    .sharpen3x3 = everyLayout<Sharpen3x3, T>,
    .prewittHoriz = everyLayout<HorizontalEdges<1>, T>,
    .prewittVert = everyLayout<VerticalEdges<1>, T>,
    .sobelHoriz = everyLayout<HorizontalEdges<2>, T>,
    .sobelVert = everyLayout<VerticalEdges<2>, T>,
};

// Derivatives of bytes are a column of weights times a row of them. Their sums fit 16 bits, so the compiler's
// own vectors will do.
struct Weights {
    int side;
    // The first weight is for the top row or the left column: unlike the taps of Convolution,
    // these are not mirrored. With three weights the last two elements are 0 and aren't read.
    int16_t of[5];
};

// The weights are arguments of a function that isn't inlined, so all derivatives of the same side
// and source type share its code.
template <int side, class S>
[[gnu::noinline]] static void derive(const Region<S, int16_t>& region, Weights down, Weights along) {
    constexpr int64_t stripWidth = 1024;
    // The extra elements are for the columns beside the strip, which its first and last pixels
    // need.
    int16_t sums[stripWidth + side - 1];
    for (int64_t y = 0; y < region.height; ++y) {
        region.rows(y, 1).inStrips(stripWidth, [&](const Region<S, int16_t>& strip) {
            const S* rows[side];
            for (int i = 0; i < side; ++i) {
                // Moves up and left by half the side. One element is one pixel here, as
                // derivative() has C1 only.
                rows[i] = strip.srcRow(i - side / 2) - side / 2;
            }
            for (int64_t x = 0; x < strip.width + side - 1; ++x) {
                int16_t sum = 0;
                for (int i = 0; i < side; ++i) {
                    sum += down.of[i] * rows[i][x];
                }
                sums[x] = sum;
            }
            auto* const out = elements(strip.dst);
            for (int64_t x = 0; x < strip.width; ++x) {
                int16_t sum = 0;
                for (int i = 0; i < side; ++i) {
                    // sums[x] is side / 2 columns left of the pixel, so x + side / 2 is its own
                    // column. With 1 0 -1 this gives the left sum less the right one.
                    sum += along.of[i] * sums[x + i];
                }
                out[x] = sum;
            }
        });
    }
}

template <Weights down, Weights along, class S>
static StatusCode derivative(const S* pSrc, int32_t srcStep, int16_t* pDst, int32_t dstStep,
                             RegionSize roiSize) {
    // The side is taken from down, and derive() reads as many weights of along, so both must have
    // the same side.
    constexpr int side = down.side;
    return checkedFilter<C1, side, noLimit>(pSrc, srcStep, pDst, dstStep, roiSize,
                                            [](const Region<S, int16_t>& region) {
                                                derive<side>(region, down, along);
                                                return vekStsNoErr;
                                            });
}

// Smoothing weights add up to 3, 4 or 16, the others to 0, so a derivative of an even area is 0.
// Second derivatives ignore steady slopes as well: 10 20 30 with 1 -2 1 gives 0.
constexpr Weights smooth111 = {3, {1, 1, 1}}, smooth121 = {3, {1, 2, 1}}, smooth3_10_3 = {3, {3, 10, 3}},
                  smooth5 = {5, {1, 4, 6, 4, 1}}, firstLessLast = {3, {1, 0, -1}},
                  lastLessFirst = {3, {-1, 0, 1}}, second3 = {3, {1, -2, 1}}, first5 = {5, {1, 2, 0, -2, -1}},
                  negativeFirst5 = {5, {-1, -2, 0, 2, 1}}, second5 = {5, {1, 0, -2, 0, 1}};

// The first weights go down the columns, the second along the rows. scharrVert is the right side
// less the left.
template <class S>
constexpr DerivativesOf<S, int16_t> derivativesOf = {
    .scharrHoriz = derivative<lastLessFirst, smooth3_10_3>,
    .scharrVert = derivative<smooth3_10_3, lastLessFirst>,
    .secondHoriz3x3 = derivative<second3, smooth121>,
    .secondVert3x3 = derivative<smooth121, second3>,
};
// Here prewittVert and sobelVert are the left side less the right, the opposite of scharrVert. The
// Laplace masks go through anyFilter and are limited to the range of the result, whereas derive()
// has no such step.
template <class S>
constexpr WideDifferencesOf<S> wideDifferencesOf = {
    .laplace3x3 = anyFilter<Hipass<3>, C1>,
    .laplace5x5 = anyFilter<Laplace5x5, C1>,
    .prewittVert = derivative<smooth111, firstLessLast>,
    .sobelHoriz = derivative<lastLessFirst, smooth121>,
    .sobelVert = derivative<smooth121, firstLessLast>,
    .cross3x3 = derivative<lastLessFirst, firstLessLast>,
};
// firstHoriz5x5 takes the upper rows from the lower ones, but firstVert5x5 the right columns from
// the left ones. The mixed derivatives combine the same weights, so the signs must be kept in
// step.
template <class S>
constexpr WideDerivativesOf<S, int16_t> wideDerivativesOf = {
    .firstHoriz5x5 = derivative<negativeFirst5, smooth5>,
    .firstVert5x5 = derivative<smooth5, first5>,
    .secondHoriz5x5 = derivative<second5, smooth5>,
    .secondVert5x5 = derivative<smooth5, second5>,
    .cross5x5 = derivative<negativeFirst5, first5>,
    .firstHorizSecondVert5x5 = derivative<negativeFirst5, second5>,
    .secondHorizFirstVert5x5 = derivative<second5, first5>,
    .secondHorizSecondVert5x5 = derivative<second5, second5>,
    .smooth5x5 = derivative<smooth5, smooth5>,
};

// The table is a constant with static storage, so the pointer stays valid. Its entries have no
// names and must keep the order of the members of FixedFilterKernels. Unsigned 16-bit elements
// appear among the means only.
const FixedFilterKernels* fixedFilterKernels() {
    static constexpr FixedFilterKernels kernels = {
        meansOf<uint8_t>,           meansOf<int16_t>,           meansOf<uint16_t>,
        differencesOf<uint8_t>,     differencesOf<int16_t>,     derivativesOf<uint8_t>,
        derivativesOf<int8_t>,      wideDerivativesOf<uint8_t>, wideDerivativesOf<int8_t>,
        wideDifferencesOf<uint8_t>, wideDifferencesOf<int8_t>};
    return &kernels;
}

} // namespace zelto::LEVEL
