// Means under a rectangular mask, from sums that move with it: their cost hardly grows with the mask.
//     sumColumns           integers whose sums fit 16 or 32 bits, in vectors
//     boxFourRowsAtOnce    floats of one channel, in vectors of four rows
//     boxFilterDriver      all others, sum by sum: bytes under more than 8100 pixels, words under more than
//                          32768, floats of several channels
#include "core/memory.h"
#include "image/filter/kernels.h"
#include "image/filter/width_limits.h"
#include "simd/map.h"

#include <algorithm>

namespace zelto::LEVEL {

// Sums count what elements have above this, so that none is negative.
template <class T>
constexpr int32_t smallest = std::is_same_v<T, int16_t> ? -32768 : 0;

// In what follows the window of pixel (x, y) of a region's destination begins at pixel (x, y) of its source.

// ---- Sums of 16 or 32 bits, in vectors -------------------------------------------------------------------

// a - b in as many vectors as the wider lanes take.
template <class Wide, class V>
[[gnu::always_inline]] static inline void subtract(V a, V b, Wide* differences) {
    if constexpr (std::is_same_v<V, u8x16> && std::is_same_v<Wide, u32x4>) {
        u16x8 halves[2];
        subtract(a, b, halves);
        for (int i = 0; i < 4; ++i) {
            differences[i] = Wide(widenHalf<i32x4>(i16x8(halves[i / 2]), i % 2));
        }
    } else if constexpr (std::is_same_v<V, i16x8>) {
        // Takes half of the steps that extending the signs would.
        const i16x8 signs = {1, -1, 1, -1, 1, -1, 1, -1};
        const auto [low, high] = interleave(a, b);
        differences[0] = Wide(mulAddPairs(low, signs));
        differences[1] = Wide(mulAddPairs(high, signs));
    } else {
        differences[0] = widenLow<Wide>(a) - widenLow<Wide>(b);
        differences[1] = widenHigh<Wide>(a) - widenHigh<Wide>(b);
    }
}

// The last pixel of v, as often as it fits.
template <Layout layout, int... lanes, class V>
[[gnu::always_inline]] static inline V lastPixel(V v, std::integer_sequence<int, lanes...>) {
    return __builtin_shufflevector(v, v, (lanesOf<V> - layout.channels + lanes % layout.channels)...);
}

// Adds to each pixel of v those before it, of which `before` holds the total.
template <Layout layout, class V>
[[gnu::always_inline]] static inline V runningTotal(V v, V& before) {
    constexpr int lanes = lanesOf<V>, pixelBytes = layout.channels * sizeof(LaneOf<V>);
    v += alignBytes<16 - pixelBytes>(V{}, v);
    if constexpr (2 * pixelBytes < 16) {
        v += alignBytes<16 - 2 * pixelBytes>(V{}, v);
    }
    if constexpr (4 * pixelBytes < 16) {
        v += alignBytes<16 - 4 * pixelBytes>(V{}, v);
    }
    const V total = v + before;
    constexpr std::make_integer_sequence<int, lanes> everyLane;
    if constexpr (lanes % layout.channels == 0) {
        before += lastPixel<layout>(v, everyLane); // all that the next vector waits for
    } else {
        before = lastPixel<layout>(total, everyLane);
    }
    return total;
}

// Adds the running totals of one row and takes those of another away, if there is one.
template <Layout layout, class Sum, class T>
static void moveTotals(Sum* totals, const T* entering, const std::type_identity_t<T>* leaving, int64_t len) {
    using Elements = Vector<T>;
    using Sums = Vector<Sum>;
    constexpr int sumLanes = lanesOf<Sums>, step = lanesOf<Elements>;
    Sums before{};
    forEachVector<Elements>(len, [&] [[gnu::always_inline]] (int64_t i, auto lanes) {
        Sums differences[step / sumLanes];
        subtract(lanes.load(entering + i),
                 leaving ? lanes.load(leaving + i) : broadcast<Elements>(smallest<T>), differences);
        for (int k = 0; k < step / sumLanes; ++k) {
            Sum* to = totals + i + k * sumLanes;
            store(to, load<Sums>(to) + runningTotal<layout>(differences[k], before));
        }
    });
}

// Adds the elements of one row and takes those of another away, if there is one.
template <class Sum, class T>
static void moveColumns(Sum* sums, const T* entering, const std::type_identity_t<T>* leaving, int64_t len) {
    using Sums = Vector<Sum>;
    if (!leaving) {
        auto add = [](const T* in, const Sum* sum) {
            return load<Sums>(sum) + (loadWidened<Sums>(in) - broadcast<Sums>(smallest<T>));
        };
        mapFrom<Sums>(add, sums, len, entering, sums);
        return;
    }
    auto loadHalf = [](const T* p) { return Vector<T>(u64x2{load<uint64_t>(p)}); };
    auto move = [=](const T* in, const T* out, const Sum* sum) {
        if constexpr (sizeof(Sum) == 2 && targetLevel >= levelU8) {
            const u8x16 pairs = interleave(loadHalf(in), loadHalf(out)).low;
            return load<Sums>(sum) + Sums(mulAddPairs(pairs, i8x16(broadcast<i16x8>(-255))));
        } else if constexpr (std::is_same_v<T, int16_t>) {
            const i16x8 pairs = interleave(loadHalf(in), loadHalf(out)).low;
            return load<Sums>(sum) + Sums(mulAddPairs(pairs, i16x8(broadcast<i32x4>(-65535))));
        } else {
            return load<Sums>(sum) + (loadWidened<Sums>(in) - loadWidened<Sums>(out));
        }
    };
    mapFrom<Sums>(move, sums, len, entering, leaving, sums);
}

// The most elements of a row whose sums are kept at once: they stay in the first cache, and those of narrow
// masks on the stack.
template <int narrow, class Sum>
constexpr int64_t stripLength = narrow ? 16384 / sizeof(Sum) : 8192;

template <class T>
constexpr int64_t roomForSums(int64_t len, int64_t maskLen) {
    return len + maskLen + 2 * lanesOf<Vector<T>>;
}

// Keeps the sums of the window's columns. If there are `narrow` of them, it adds them up. Else the sums are
// running totals along the row, so that the sum of a window of any width is the difference of two. Totals may
// wrap around, sums must fit. `memory` has roomForSums() of them. mean(sums, i) gives a row's elements from i
// on.
template <int narrow, class Sum, Layout layout, class T, class Mean>
static void sumColumns(const Region<T>& region, RegionSize mask, Sum* memory, Mean mean) {
    using Elements = Vector<T>;
    using Sums = Vector<Sum>;
    constexpr int sumLanes = lanesOf<Sums>, step = lanesOf<Elements>;
    constexpr int64_t stripLen = stripLength<narrow, Sum> / layout.channels * layout.channels;
    const int64_t maskLen = int64_t(mask.width) * layout.channels;
    const int64_t room = roomForSums<T>(min(region.width, stripLen), maskLen);
    Sum* const totals = memory + step; // behind zeros
    constexpr auto move = narrow ? moveColumns<Sum, T> : moveTotals<layout, Sum, T>;

    region.inStrips(stripLen, [&] [[gnu::always_inline]] (const Region<T>& strip) {
        const int64_t left = strip.dst - region.dst, totalsLen = strip.width + maskLen - layout.channels;
        std::fill_n(memory, room, 0);
        for (int64_t y = 0; y < mask.height; ++y) {
            move(totals, strip.srcRow(y), nullptr, totalsLen);
        }
        for (int64_t y = 0; y < strip.height; ++y) {
            if (y > 0) {
                move(totals, strip.srcRow(y - 1 + mask.height), strip.srcRow(y - 1), totalsLen);
            }
            T* dst = strip.dstRow(y);
            // What the next row needs is on its way while this one is worked on. There may be no such row.
            const T *nextIn = strip.srcRow(y + mask.height), *nextOut = strip.dstRow(y + 1);
            forEachVector<Elements>(strip.width, [&] [[gnu::always_inline]] (int64_t i, auto lanes) {
                __builtin_prefetch(nextIn + i);
                __builtin_prefetch(nextOut + i);
                Sums sums[step / sumLanes];
                for (int k = 0; k < step / sumLanes; ++k) {
                    const Sum* first = totals + i + k * sumLanes;
                    sums[k] = narrow ? load<Sums>(first)
                                     : load<Sums>(first + maskLen - layout.channels) -
                                           load<Sums>(first - layout.channels);
                }
                for (int column = 1; column < narrow; ++column) {
                    for (int k = 0; k < step / sumLanes; ++k) {
                        sums[k] += load<Sums>(totals + i + k * sumLanes + column * layout.channels);
                    }
                }
                const Elements means = mean(sums, left + i);
                storeByLayout(dst + i, means, layout, lanes);
            });
        }
    });
}

// The same for a mask that is so narrow that the stack has room for its sums. Up to 1.2 times as slow without
// being inlined: the loops then fetch what they need from the stack each time.
template <int width, class Sum, Layout layout, class T, class Mean>
[[gnu::always_inline]] static inline StatusCode sumFewColumns(const Region<T>& region, RegionSize mask,
                                                              Mean mean) {
    Sum memory[roomForSums<T>(stripLength<width, Sum>, width * layout.channels)];
    sumColumns<width, Sum, layout>(region, mask, memory, mean);
    return vekStsNoErr;
}

template <class Sum, Layout layout, class T, class Mean>
static StatusCode boxIntegerDriver(const Region<T>& region, RegionSize mask, Mean mean) {
    if (mask.width == 3) {
        return sumFewColumns<3, Sum, layout>(region, mask, mean);
    }
    if ((sizeof(T) == 1 || layout.channels == 1) && mask.width == 5) {
        return sumFewColumns<5, Sum, layout>(region, mask, mean);
    }
    const int64_t len = min(region.width, stripLength<0, Sum>),
                  maskLen = int64_t(mask.width) * layout.channels;
    const Scratch<Sum> memory(roomForSums<T>(len, maskLen));
    if (!memory) {
        return vekStsMemAllocErr;
    }
    sumColumns<0, Sum, layout>(region, mask, memory.data(), mean);
    return vekStsNoErr;
}

// ---- Sums of any size, in a given order ------------------------------------------------------------------

// The sum of a row's first window. The order shows in the last bits of floats: `block` partial sums that are
// combined in one of two ways, over a multiple of `span` columns, then the rest from left to right.
template <class Sum, int block = 0, bool alternate = false, int span = block>
static Sum firstWindow(const Sum* sums, int64_t count) {
    Sum total{};
    int64_t i = 0;
    if constexpr (block > 0) {
        Sum partial[block] = {};
        for (; i < count / span * span; i += block) {
            for (int k = 0; k < block; ++k) {
                partial[k] += sums[i + k];
            }
        }
        for (int half = block / 2; half >= 4; half /= 2) {
            for (int k = 0; k < half; ++k) {
                partial[k] += partial[k + half];
            }
        }
        total = alternate ? (partial[0] + partial[2]) + (partial[1] + partial[3])
                          : (partial[0] + partial[1]) + (partial[2] + partial[3]);
    }
    for (; i < count; ++i) {
        total += sums[i];
    }
    return total;
}

// Keeps the sum of each column and slides the window along them. Each step waits for the one before, so four
// rows go side by side. mean(sum, x) gives the element of column x.
template <class Sum, Layout layout, class T, class First, class Mean>
static StatusCode boxFilterDriver(const Region<T>& region, RegionSize mask, First first, Mean mean) {
    constexpr int together = 4;
    const int64_t width = region.width / layout.channels, columns = width + mask.width - 1,
                  room = columns + 1;
    const Scratch<Sum> memory[together] = {Scratch<Sum>(room), Scratch<Sum>(room), Scratch<Sum>(room),
                                           Scratch<Sum>(room)};
    for (auto& sums : memory) {
        if (!sums) {
            return vekStsMemAllocErr;
        }
        std::fill_n(sums.data(), room, 0);
    }

    for (int channel = 0; channel < layout.used(); ++channel) {
        Sum* latest = memory[0].data();
        std::fill_n(latest, columns, Sum(-smallest<T> * int64_t(mask.height)));
        for (int64_t y = 0; y < mask.height; ++y) {
            const auto* row = elements(region.srcRow(y) + channel);
            for (int64_t x = 0; x < columns; ++x) {
                latest[x] += row[x * layout.channels];
            }
        }
        for (int64_t y = 0; y < region.height; y += together) {
            const Sum* sums[together];
            Sum window[together];
            Element<T>* dst[together];
            for (int k = 0; k < together; ++k) {
                const int64_t row = std::min(y + k, region.height - 1); // the last may come several times
                if (row > 0 && row == y + k) {
                    const auto* leaving = elements(region.srcRow(row - 1) + channel);
                    const auto* entering = elements(region.srcRow(row - 1 + mask.height) + channel);
                    Sum* next = memory[k].data();
#pragma omp simd
                    for (int64_t x = 0; x < columns; ++x) {
                        next[x] = (Sum(entering[x * layout.channels]) - Sum(leaving[x * layout.channels])) +
                                  latest[x];
                    }
                    latest = next;
                }
                sums[k] = latest;
                window[k] = first(latest, mask.width);
                dst[k] = elements(region.dstRow(row) + channel);
            }
            for (int64_t x = 0; x < width; ++x) {
                for (int k = 0; k < together; ++k) {
                    dst[k][x * layout.channels] = mean(window[k], x);
                    window[k] = (window[k] + sums[k][x + mask.width]) - sums[k][x];
                }
            }
        }
    }
    return vekStsNoErr;
}

// ---- Means by type ---------------------------------------------------------------------------------------

// The reciprocal of an area, rounded up in 12 bits: mean = sum * multiplier >> shift.
struct FixedReciprocal {
    uint32_t multiplier; // 2049 to 4096
    int shift;
};

static FixedReciprocal boxFixedReciprocal(float reciprocal) {
    uint32_t bits = uint32_t(double(reciprocal) * UINT32_MAX); // not by 2^32, for which 1 would be too large
    int shift = 12;
    for (; bits >> 31 == 0; ++shift) {
        bits *= 2;
    }
    return {(bits >> 20) + 1, shift};
}

template <Layout layout>
static StatusCode boxMeans(const Region<uint8_t>& region, RegionSize mask, int64_t area, float reciprocal) {
    if (area > 8100) {
        auto mean = [=](float sum, int64_t) {
            const int32_t whole = int32_t(sum * reciprocal + 9e-6f);
            // Unless the thread rounds to nearest, the errors of a long row all go one way. A branch costs
            // nothing here, limits without one take 1.3 times as long.
            if (uint32_t(whole) <= 255) {
                return uint8_t(whole);
            }
            return uint8_t(whole < 0 ? 0 : 255);
        };
        return layout.channels == 1
                   ? boxFilterDriver<float, layout>(region, mask, firstWindow<float, 8, true>, mean)
                   : boxFilterDriver<float, layout>(region, mask, firstWindow<float>, mean);
    }
    const FixedReciprocal fixed = boxFixedReciprocal(reciprocal);
    if (area > 1 && area <= 257) { // sums fit 16 bits
        const u16x8 eightfold = broadcast<u16x8>(8 * fixed.multiplier);
        return boxIntegerDriver<uint16_t, layout>(region, mask, [=](const u16x8* sums, int64_t) {
            auto means = [=](u16x8 v) { return i16x8(mulHigh(v, eightfold) >> (fixed.shift - 13)); };
            return pack<u8x16>(means(sums[0]), means(sums[1]));
        });
    }
    return boxIntegerDriver<uint32_t, layout>(region, mask, [=](const u32x4* sums, int64_t) {
        auto means = [=](u32x4 a, u32x4 b) {
            return pack<i16x8>(i32x4(a * fixed.multiplier >> fixed.shift),
                               i32x4(b * fixed.multiplier >> fixed.shift));
        };
        return pack<u8x16>(means(sums[0], sums[1]), means(sums[2], sums[3]));
    });
}

template <Layout layout, class T>
static StatusCode boxMeans(const Region<T>& region, RegionSize mask, int64_t area, float reciprocal) {
    // From this column on halves, and what is nearly one, go up. Before it the caller's rounding mode
    // decides.
    const int64_t halvesUp = std::is_signed_v<T>      ? INT64_MAX
                             : targetLevel == levelMx ? 0
                             : layout.channels > 1    ? INT64_MAX
                                                      : (region.width - 1) / 4 * 4;
    auto meansOfFour = [=](f32x4 sums, int64_t x) {
        const f32x4 means = sums * reciprocal;
        if (x < halvesUp) {
            return roundToInt(means) + smallest<T>;
        }
        const i32x4 whole = truncateToInt(means);
        return means - toFloat(whole) >= 0.4999999f ? whole + 1 : whole;
    };
    if (area <= 32768) {
        return boxIntegerDriver<uint32_t, layout>(region, mask, [=](const u32x4* sums, int64_t x) {
            return pack<Vector<T>>(meansOfFour(toFloat(i32x4(sums[0])), x),
                                   meansOfFour(toFloat(i32x4(sums[1])), x + 4));
        });
    }
    return boxFilterDriver<int64_t, layout>(region, mask, firstWindow<int64_t>, [=](int64_t sum, int64_t x) {
        return pack<Vector<T>>(meansOfFour(f32x4{float(sum)}, x), i32x4{})[0];
    });
}

// As boxFilterDriver, but a vector holds the sums of a column for four rows, and two vectors slide side by
// side. For one channel.
template <class First>
static StatusCode boxFourRowsAtOnce(const Region<float>& region, RegionSize mask, First first,
                                    float reciprocal) {
    const int64_t columns = region.width + mask.width - 1, room = columns + 8;
    const Scratch<float> latest(room);
    const Scratch<f32x4> sums[2] = {Scratch<f32x4>(room), Scratch<f32x4>(room)};
    if (!latest || !sums[0] || !sums[1]) {
        return vekStsMemAllocErr;
    }
    std::fill_n(latest.data(), room, 0);
    for (auto& half : sums) { // both slide, though four rows or less need only one
        std::fill_n(half.data(), room, f32x4{});
    }
    for (int64_t y = 0; y < mask.height; ++y) {
        const auto* row = elements(region.srcRow(y));
        for (int64_t x = 0; x < columns; ++x) {
            latest[x] += row[x];
        }
    }
    for (int64_t y = 0; y < region.height; y += 8) {
        f32x4 windows[2] = {};
        for (int half = 0; half < 2 && y + 4 * half < region.height; ++half) {
            const float *leaving[4], *entering[4];
            for (int k = 0; k < 4; ++k) {
                const int64_t row = y + 4 * half + k;
                const bool moves = 0 < row && row < region.height;
                leaving[k] = moves ? region.srcRow(row - 1) : nullptr;
                entering[k] = region.srcRow(row - 1 + mask.height);
            }
            forEachVector<f32x4>(columns, [&] [[gnu::always_inline]] (int64_t x, auto lanes) {
                f32x4 rows[4], sum = load<f32x4>(latest.data() + x);
                for (int k = 0; k < 4; ++k) {
                    if (leaving[k]) {
                        sum = (lanes.load(entering[k] + x) - lanes.load(leaving[k] + x)) + sum;
                    }
                    rows[k] = sum;
                }
                store(latest.data() + x, sum);
                transpose(rows);
                for (int k = 0; k < 4; ++k) {
                    sums[half][x + k] = rows[k];
                }
            });
            windows[half] = first(sums[half].data(), mask.width);
        }
        forEachVector<f32x4>(region.width, [&] [[gnu::always_inline]] (int64_t x, auto lanes) {
            f32x4 means[2][4];
            for (int k = 0; k < 4; ++k) {
                for (int half = 0; half < 2; ++half) {
                    means[half][k] = windows[half] * reciprocal;
                    windows[half] = (windows[half] + sums[half][x + k + mask.width]) - sums[half][x + k];
                }
            }
            for (int half = 0; half < 2; ++half) {
                transpose(means[half]);
                for (int k = 0; k < 4 && y + 4 * half + k < region.height; ++k) {
                    lanes.store(region.dstRow(y + 4 * half + k) + x, means[half][k]);
                }
            }
        });
    }
    return vekStsNoErr;
}

template <Layout layout>
static StatusCode boxMeans(const Region<float>& region, RegionSize mask, int64_t, float reciprocal) {
    constexpr bool alone = layout.channels == 1;
    auto first = []<class Sum>(const Sum* sums, int64_t count) {
        constexpr int span = targetLevel == levelE9 ? 16 : alone ? 8 : 0, block = alone ? span : span / 2;
        constexpr bool alternate = alone && targetLevel == levelMx;
        return firstWindow<Sum, block, alternate, span>(sums, count);
    };
    constexpr int64_t mostVectors = INT32_MAX / sizeof(f32x4); // in a block of memory
    if (alone && region.width + mask.width + 8 <= mostVectors) {
        return boxFourRowsAtOnce(region, mask, first, reciprocal);
    }
    return boxFilterDriver<float, layout>(region, mask, first,
                                          [=](float sum, int64_t) { return sum * reciprocal; });
}

template <Layout layout, class T>
static StatusCode filterBox(const T* pSrc, int32_t srcStep, T* pDst, int32_t dstStep, RegionSize roiSize,
                            RegionSize maskSize, RegionPoint anchor) {
    if (StatusCode error = nullError(pSrc, pDst) ?: stepError(srcStep, dstStep) ?: sizeError(roiSize)
                           ?: windowError(maskSize, anchor)
                           ?: boxWidthLimitError<T, layout>(roiSize.width, maskSize)) {
        return error;
    }
    srcStep = wholeElements<T>(srcStep);
    dstStep = wholeElements<T>(dstStep);
    const Region<T> region =
        regionOf(windowStart<layout>(pSrc, srcStep, anchor), srcStep, pDst, dstStep, roiSize, layout);
    const int64_t area = int64_t(maskSize.width) * maskSize.height;
    return boxMeans<layout>(region, maskSize, area, 1.0f / float(area));
}

EXPORT(vekiFilterBox_8u_C1R) = filterBox<C1>;
EXPORT(vekiFilterBox_8u_AC4R) = filterBox<AC4>;
EXPORT(vekiFilterBox_16u_C1R) = filterBox<C1>;
EXPORT(vekiFilterBox_16s_C1R) = filterBox<C1>;
EXPORT(vekiFilterBox_16s_AC4R) = filterBox<AC4>;
EXPORT(vekiFilterBox_32f_C1R) = filterBox<C1>;

template <class T>
constexpr BoxesOf<T> boxesOf = {{filterBox<C1, T>, filterBox<C3, T>, filterBox<C4, T>, filterBox<AC4, T>}};

const BoxKernels* boxKernels() {
    static constexpr BoxKernels kernels = {boxesOf<uint8_t>, boxesOf<int16_t>, boxesOf<uint16_t>,
                                           boxesOf<float>};
    return &kernels;
}

} // namespace zelto::LEVEL
