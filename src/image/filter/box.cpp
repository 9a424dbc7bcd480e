#include "core/memory.h"
#include "image/region.h"
#include "simd/map.h"

#include <algorithm>

namespace zelto::LEVEL {

// What a call works on. The window of pixel (x, y) of dst begins at pixel (x, y) of src.
template <class T>
struct BoxRegion {
    const T* src;
    int64_t srcStep;
    T* dst;
    int64_t dstStep;
    int64_t width, height, maskWidth, maskHeight;

    // Sums count what elements have above this, so that none is negative.
    static constexpr int32_t smallest = std::is_same_v<T, int16_t> ? -32768 : 0;

    const T* srcRow(int64_t y) const { return rowAt(src, srcStep, y); }
    T* dstRow(int64_t y) const { return rowAt(dst, dstStep, y); }
};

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
        differences[0] = Wide(mulAddPairs(i16x8(_mm_unpacklo_epi16(__m128i(a), __m128i(b))), signs));
        differences[1] = Wide(mulAddPairs(i16x8(_mm_unpackhi_epi16(__m128i(a), __m128i(b))), signs));
    } else {
        differences[0] = widenLow<Wide>(a) - widenLow<Wide>(b);
        differences[1] = widenHigh<Wide>(a) - widenHigh<Wide>(b);
    }
}

// Adds to each pixel of v those before it, of which `before` holds the total.
template <int channels, class V>
[[gnu::always_inline]] static inline V runningTotal(V v, V& before) {
    constexpr int lanes = lanesOf<V>, pixelBytes = channels * sizeof(LaneOf<V>);
    if constexpr (pixelBytes <= 2) {
        v += V(_mm_slli_si128(__m128i(v), 2));
    }
    if constexpr (pixelBytes <= 4) {
        v += V(_mm_slli_si128(__m128i(v), 4));
    }
    if constexpr (pixelBytes <= 8) {
        v += V(_mm_slli_si128(__m128i(v), 8));
    }
    v += before;
    V lastPixel;
    for (int i = 0; i < lanes; ++i) {
        lastPixel[i] = lanes - channels + i % channels;
    }
    before = __builtin_shuffle(v, lastPixel);
    return v;
}

// Adds the running totals of one row and takes those of another away, if there is one.
template <int channels, class Sum, class T>
static void moveTotals(Sum* totals, const T* entering, const std::type_identity_t<T>* leaving, int64_t len) {
    using Elements = Vector<T>;
    using Sums = Vector<Sum>;
    constexpr int lanes = lanesOf<Sums>, step = lanesOf<Elements>;
    Sums before{};
    forEachVector<step>(len, [&] [[gnu::always_inline]] (int64_t i, int count) {
        Sums differences[step / lanes];
        subtract(loadUpTo<Elements>(entering + i, count),
                 leaving ? loadUpTo<Elements>(leaving + i, count)
                         : broadcast<Elements>(BoxRegion<T>::smallest),
                 differences);
        for (int k = 0; k < step / lanes; ++k) {
            Sum* to = totals + i + k * lanes;
            store(to, load<Sums>(to) + runningTotal<channels>(differences[k], before));
        }
    });
}

// Keeps running totals along the rows of the window, so that the sum of a window of any width is the
// difference of two. Totals may wrap around, sums must fit. mean(sums, i) gives a row's elements from i on.
template <class Sum, int channels, class T, class Mean>
static StatusCode boxIntegerDriver(const BoxRegion<T>& region, Mean mean) {
    using Elements = Vector<T>;
    using Sums = Vector<Sum>;
    constexpr int lanes = lanesOf<Sums>, step = lanesOf<Elements>;
    constexpr int64_t stripWidth = 8192 / channels; // the totals stay in the first cache
    const int64_t maskLen = region.maskWidth * channels;
    const int64_t room = std::min(region.width, stripWidth) * channels + maskLen + 2 * step;
    constexpr bool isSmall = sizeof(Sum) == 2; // which suffices for masks of up to 257 pixels
    Sum few[isSmall ? (stripWidth + 257) * channels + 2 * step : 1];
    const Scratch<Sum> many(isSmall ? 0 : room);
    Sum* const memory = isSmall ? few : many.data();
    if (!memory) {
        return vekStsMemAllocErr;
    }
    Sum* const totals = memory + step; // behind zeros

    for (int64_t left = 0; left < region.width; left += stripWidth) {
        BoxRegion<T> strip = region;
        strip.src += left * channels;
        strip.dst += left * channels;
        const int64_t len = std::min(region.width - left, stripWidth) * channels;
        const int64_t totalsLen = len + maskLen - channels;

        std::fill_n(memory, room, 0);
        for (int64_t y = 0; y < region.maskHeight; ++y) {
            moveTotals<channels>(totals, strip.srcRow(y), nullptr, totalsLen);
        }
        for (int64_t y = 0; y < region.height; ++y) {
            if (y > 0) {
                moveTotals<channels>(totals, strip.srcRow(y - 1 + region.maskHeight), strip.srcRow(y - 1),
                                     totalsLen);
            }
            T* dst = strip.dstRow(y);
            forEachVector<step>(len, [&] [[gnu::always_inline]] (int64_t i, int count) {
                Sums sums[step / lanes];
                for (int k = 0; k < step / lanes; ++k) {
                    const Sum* before = totals - channels + i + k * lanes;
                    sums[k] = load<Sums>(before + maskLen) - load<Sums>(before);
                }
                Elements means = mean(sums, left + i);
                if (channels == 4) {
                    means = keepAlpha(means, loadUpTo<Elements>(dst + i, count));
                }
                storeUpTo(dst + i, means, count);
            });
        }
    }
    return vekStsNoErr;
}

// ---- Sums of any size, in a given order ------------------------------------------------------------------

// The sum of a row's first window. The order shows in the last bits of floats: `block` partial sums that are
// combined in one of two ways, then the rest from left to right.
template <class Sum, int block = 0, bool alternate = false>
static Sum firstWindow(const Sum* sums, int64_t count) {
    Sum total = 0;
    int64_t i = 0;
    if constexpr (block > 0) {
        Sum partial[block] = {};
        for (; i <= count - block; i += block) {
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
template <class Sum, int channels, class T, class First, class Mean>
static StatusCode boxFilterDriver(const BoxRegion<T>& region, First first, Mean mean) {
    constexpr int together = 4;
    const int64_t columns = region.width + region.maskWidth - 1, room = columns + 1;
    const Scratch<Sum> memory[together] = {Scratch<Sum>(room), Scratch<Sum>(room), Scratch<Sum>(room),
                                           Scratch<Sum>(room)};
    for (auto& sums : memory) {
        if (!sums) {
            return vekStsMemAllocErr;
        }
        std::fill_n(sums.data(), room, 0);
    }

    for (int channel = 0; channel < std::min(channels, 3); ++channel) {
        Sum* latest = memory[0].data();
        std::fill_n(latest, columns, Sum(-region.smallest * region.maskHeight));
        for (int64_t y = 0; y < region.maskHeight; ++y) {
            const auto* row = elements(region.srcRow(y) + channel);
            for (int64_t x = 0; x < columns; ++x) {
                latest[x] += row[x * channels];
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
                    const auto* entering = elements(region.srcRow(row - 1 + region.maskHeight) + channel);
                    Sum* next = memory[k].data();
#pragma GCC ivdep
                    for (int64_t x = 0; x < columns; ++x) {
                        next[x] = (Sum(entering[x * channels]) - Sum(leaving[x * channels])) + latest[x];
                    }
                    latest = next;
                }
                sums[k] = latest;
                window[k] = first(latest, region.maskWidth);
                dst[k] = elements(region.dstRow(row) + channel);
            }
            for (int64_t x = 0; x < region.width; ++x) {
                for (int k = 0; k < together; ++k) {
                    dst[k][x * channels] = mean(window[k], x);
                    window[k] = (window[k] + sums[k][x + region.maskWidth]) - sums[k][x];
                }
            }
        }
    }
    return vekStsNoErr;
}

// ---- Means by type ---------------------------------------------------------------------------------------

struct FixedReciprocal {
    uint32_t multiplier; // 2049 to 4096
    int shift;
};

static FixedReciprocal boxFixedReciprocal(float reciprocal) {
    uint32_t bits = uint32_t(double(reciprocal) * 4294967295.0);
    int shift = 12;
    for (; bits >> 31 == 0; ++shift) {
        bits *= 2;
    }
    return {(bits >> 20) + 1, shift};
}

template <int channels>
static StatusCode boxMeans(const BoxRegion<uint8_t>& region, int64_t area, float reciprocal) {
    if (area > 8100) {
        auto mean = [=](float sum, int64_t) { return uint8_t(int32_t(sum * reciprocal + 9e-6f)); };
        return channels == 1 ? boxFilterDriver<float, channels>(region, firstWindow<float, 8, true>, mean)
                             : boxFilterDriver<float, channels>(region, firstWindow<float>, mean);
    }
    const auto [multiplier, shift] = boxFixedReciprocal(reciprocal);
    if (area > 1 && area <= 257) { // sums fit 16 bits
        const u16x8 eightfold = broadcast<u16x8>(8 * multiplier);
        return boxIntegerDriver<uint16_t, channels>(region, [=](const u16x8* sums, int64_t) {
            auto means = [=](u16x8 v) { return i16x8(mulHigh(v, eightfold) >> (shift - 13)); };
            return pack<u8x16>(means(sums[0]), means(sums[1]));
        });
    }
    return boxIntegerDriver<uint32_t, channels>(region, [=](const u32x4* sums, int64_t) {
        auto means = [=](u32x4 a, u32x4 b) {
            return pack<i16x8>(i32x4(a * multiplier >> shift), i32x4(b * multiplier >> shift));
        };
        return pack<u8x16>(means(sums[0], sums[1]), means(sums[2], sums[3]));
    });
}

template <int channels, class T>
static StatusCode boxMeans(const BoxRegion<T>& region, int64_t area, float reciprocal) {
    // From this column on halves, and what is nearly one, go up. Before it the caller's rounding mode
    // decides.
    const int64_t halvesUp = std::is_signed_v<T>      ? INT64_MAX
                             : targetLevel == levelMx ? 0
                                                      : (region.width - 1) / 4 * 4;
    auto meansOfFour = [=](f32x4 sums, int64_t x) {
        const f32x4 means = sums * reciprocal;
        if (x < halvesUp) {
            return roundToInt(means) + region.smallest;
        }
        const i32x4 whole = truncateToInt(means);
        return means - toFloat(whole) >= 0.4999999f ? whole + 1 : whole;
    };
    if (area <= 32768) {
        return boxIntegerDriver<uint32_t, channels>(region, [=](const u32x4* sums, int64_t x) {
            return pack<Vector<T>>(meansOfFour(toFloat(i32x4(sums[0])), x),
                                   meansOfFour(toFloat(i32x4(sums[1])), x + 4));
        });
    }
    return boxFilterDriver<int64_t, channels>(region, firstWindow<int64_t>, [=](int64_t sum, int64_t x) {
        return pack<Vector<T>>(meansOfFour(f32x4{float(sum)}, x), i32x4{})[0];
    });
}

template <int channels>
static StatusCode boxMeans(const BoxRegion<float>& region, int64_t, float reciprocal) {
    constexpr int block = targetLevel == levelE9 ? 16 : 8;
    return boxFilterDriver<float, channels>(region, firstWindow<float, block, targetLevel == levelMx>,
                                            [=](float sum, int64_t) { return sum * reciprocal; });
}

// The sums of a row's columns must fit one block of memory, also where this code needs less.
template <int channels, class T>
static StatusCode widthError(const BoxRegion<T>& region, int64_t area) {
    constexpr bool is8u = sizeof(T) == 1, is32f = sizeof(T) == 4;
    if (is8u && targetLevel != levelMx && region.maskWidth == 3 && region.maskHeight == 3) {
        return vekStsNoErr;
    }
    const bool floats = is32f || std::is_same_v<T, uint16_t> || (is8u && area > 8100);
    const int sumsOfColumn = channels == 1 ? 1 : floats || targetLevel == levelMx ? 3 : 4;
    const int64_t bytes = 4 * sumsOfColumn * (region.width + region.maskWidth + (is32f ? 1 : 2));
    const int64_t blockSize = floats ? bytes : (bytes + 15) & -16;
    return errorIf(blockSize > INT32_MAX, vekStsMemAllocErr);
}

template <int channels, class T>
static StatusCode filterBox(const T* pSrc, int64_t srcStep, T* pDst, int64_t dstStep, RegionSize roiSize,
                            RegionSize maskSize, RegionPoint anchor) {
    if (StatusCode error = nullError(pSrc, pDst) ?: stepError(srcStep, dstStep) ?: sizeError(roiSize)
                               ?: errorIf(maskSize.width < 1 || maskSize.height < 1, vekStsMaskSizeErr)
                               ?: errorIf(anchor.x < 0 || anchor.y < 0 || anchor.x >= maskSize.width ||
                                              anchor.y >= maskSize.height,
                                          vekStsAnchorErr)) {
        return error;
    }
    srcStep = wholeElements<T>(srcStep);
    dstStep = wholeElements<T>(dstStep);
    const BoxRegion<T> region = {rowAt(pSrc, srcStep, -anchor.y) - int64_t(anchor.x) * channels,
                                 srcStep,
                                 pDst,
                                 dstStep,
                                 roiSize.width,
                                 roiSize.height,
                                 maskSize.width,
                                 maskSize.height};
    const int64_t area = region.maskWidth * region.maskHeight;
    if (StatusCode error = widthError<channels>(region, area)) {
        return error;
    }
    return boxMeans<channels>(region, area, 1.0f / float(area));
}

#define BOX(name, channels, T)                                                                               \
    StatusCode name(const T* pSrc, int32_t srcStep, T* pDst, int32_t dstStep, RegionSize roiSize,            \
                    RegionSize maskSize, RegionPoint anchor) {                                               \
        return filterBox<channels>(pSrc, srcStep, pDst, dstStep, roiSize, maskSize, anchor);                 \
    }
BOX(vekiFilterBox_8u_C1R, 1, uint8_t)
BOX(vekiFilterBox_8u_AC4R, 4, uint8_t)
BOX(vekiFilterBox_16u_C1R, 1, uint16_t)
BOX(vekiFilterBox_16s_C1R, 1, int16_t)
BOX(vekiFilterBox_16s_AC4R, 4, int16_t)
BOX(vekiFilterBox_32f_C1R, 1, float)

} // namespace zelto::LEVEL
