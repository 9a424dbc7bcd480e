// Medians under a rectangular mask.
//     medianOfTaps       few pixels, put in order by a network of minimums and maximums (median_network.h)
//     medianOfSquare     3 x 3, 5 x 5 and 7 x 7 pixels, of which neighbouring windows share most of the work
//     medianByHistogram  all others: bytes from running counts (median_histogram.h), words from parts of the
//                        image that are sorted once (median_tile.h)
#include "core/memory.h"
#include "image/filter/kernels.h"
#include "image/filter/median_histogram.h"
#include "image/filter/median_network.h"
#include "image/filter/median_tile.h"
#include "image/kept_rows.h"
#include "simd/map.h"

namespace zelto::LEVEL {

// ---- Under small masks ------------------------------------------------------------------------------------

// Pixels as vectors that the level can put in order: before SSE4.1 unsigned words must become signed ones.
template <class T>
struct Sortable {
    static constexpr bool shifted = std::is_same_v<T, uint16_t> && targetLevel < levelY8;
    using V = Vector<std::conditional_t<shifted, int16_t, T>>;

    [[gnu::always_inline]] static V load(const T* p, auto lanes) { return shift(lanes.load(p)); }
    [[gnu::always_inline]] static void store(T* p, V v, auto lanes) { lanes.store(p, shift(v)); }

private:
    [[gnu::always_inline]] static V shift(V v) { return shifted ? V(u16x8(v) ^ 0x8000) : v; }
};

// The elements of a row that are worked on together. Results that can't go to the destination at once go
// through a row of their own.
template <class T>
constexpr int64_t stripWidth = 512 / sizeof(T);

template <class T>
static void putRow(T* dst, const T* results, int64_t width, Layout layout) {
    auto put = [=](Vector<T> result, Vector<T> old) {
        return layout.keepsAlpha ? keepAlpha(result, old) : result;
    };
    map(put, dst, width, results, dst);
}

// Medians of `count` elements at given distances from each one.
template <int count, class T>
static void medianOfTaps(const Region<T>& region, const RegionPoint* taps, Layout layout) {
    using V = typename Sortable<T>::V;
    region.inStrips(layout.keepsAlpha ? stripWidth<T> : region.width, [&](const Region<T>& part) {
        for (int64_t y = 0; y < part.height; ++y) {
            const T* src[count];
            for (int k = 0; k < count; ++k) {
                src[k] = part.srcRow(y + taps[k].y) + taps[k].x;
            }
            T around[stripWidth<T>];
            T* to = layout.keepsAlpha ? around : part.dstRow(y);
            coverWithVectors<V>(part.width, [&](int64_t i, auto lanes) {
                V v[count];
                unrolled<count>([&](auto k) { v[k] = Sortable<T>::load(src[k] + i, lanes); });
                sortVectors(v);
                Sortable<T>::store(to + i, v[count / 2], lanes);
            });
            if (layout.keepsAlpha) {
                putRow(part.dstRow(y), around, part.width, layout);
            }
        }
    });
}

// Element `rank` of `count` sorted ones and x.
template <int rank, class V, int count>
[[gnu::always_inline]] static inline V withAnother(const V (&sorted)[count], V x) {
    if constexpr (rank == 0) {
        return min(sorted[0], x);
    } else if constexpr (rank == count) {
        return max(sorted[count - 1], x);
    } else {
        return max(sorted[rank - 1], min(sorted[rank], x));
    }
}

// Medians of side x side pixels. Each `side` neighbours in a source row are sorted once, and each rank of
// them once more down the columns. Two rows of results have most of these in common, so they go together.
template <int side, class T>
static void medianOfSquare(const Region<T>& region, Layout layout) {
    using V = typename Sortable<T>::V;
    // Elements of a row that are worked on together: what is kept of them fits 32 KB of stack.
    constexpr int64_t strip = (side == 3 ? 2048 : 448) / sizeof(T);
    constexpr KeptRowsSize<T> size((side + 1) * side, strip); // `side` rows for each source row
    constexpr int64_t apart = size.distance;
    T memory[size.elements];
    const KeptRows<T> ranks(memory, size);

    region.inStrips(strip, [&](const Region<T>& part) {
        auto sortRow = [&](int64_t y) {
            const T* src = part.srcRow(y);
            T* sorted = ranks[y * side];
            coverWithVectors<V>(part.width, [&](int64_t i, auto lanes) {
                V v[side];
                unrolled<side>(
                    [&](auto k) { v[k] = Sortable<T>::load(src + i + k * layout.channels, lanes); });
                sortVectors(v);
                unrolled<side>([&](auto k) { store(sorted + k * apart + i, v[k]); });
            });
        };
        for (int64_t y = 0; y < side - 1; ++y) {
            sortRow(y);
        }
        for (int64_t y = 0; y < part.height; y += 2) {
            const int64_t next = min(y + 1, part.height - 1); // the same at an odd end
            for (int64_t below = y; below <= next; ++below) {
                sortRow(below + side - 1);
                // What the next rows need: from 4000 x 3000 pixels on up to 1.8 times as fast.
                prefetch(part.srcRow(below + side + 1), part.width);
                prefetch(part.dstRow(below + 2), part.width);
            }
            const T* rows[side + 1];
            for (int k = 0; k <= side; ++k) {
                rows[k] = ranks[(y + k) * side];
            }
            T around[2][strip];
            const bool direct = !layout.keepsAlpha && part.width >= lanesOf<V>;
            T *upper = direct ? part.dstRow(y) : around[0], *lower = direct ? part.dstRow(next) : around[1];
            coverWithVectors<V>(max<int64_t>(part.width, lanesOf<V>), [&](int64_t i, auto lanes) {
                V ofUpper[candidates<side>.count], ofLower[candidates<side>.count];
                unrolled<side>([&](auto rank) {
                    auto inRow = [&](int k) { return load<V>(rows[k] + rank * apart + i); };
                    V common[side - 1];
                    unrolled<side - 1>([&](auto k) { common[k] = inRow(k + 1); });
                    sortVectors(common);
                    constexpr int first = candidates<side>.first[rank], end = candidates<side>.end[rank];
                    unrolled<end - first>([&](auto k) {
                        constexpr int to = candidates<side>.before[rank] + k;
                        ofUpper[to] = withAnother<first + k>(common, inRow(0));
                        ofLower[to] = withAnother<first + k>(common, inRow(side));
                    });
                });
                Sortable<T>::store(lower + i, medianOfCandidates<side>(ofLower), lanes);
                Sortable<T>::store(upper + i, medianOfCandidates<side>(ofUpper), lanes);
            });
            if (!direct) {
                putRow(part.dstRow(next), lower, part.width, layout);
                putRow(part.dstRow(y), upper, part.width, layout);
            }
        }
    });
}

// ---- Under any mask ---------------------------------------------------------------------------------------

// Each of the first `used` channels by itself. All memory is asked for before the first result is written.
static StatusCode medianByHistogram(const Region<uint8_t>& region, RegionSize mask, int channels, int used) {
    const int64_t area = int64_t(mask.width) * mask.height;
    auto run = [&]<class ColumnCount, class Count>(ColumnCount, Count) {
        const int64_t strip = min(region.width / channels, ByteWindows::widest);
        const Scratch<Column<ColumnCount>> columns(strip + mask.width);
        if (!columns) { // slower, but it fits the stack
            SlidingHistogram<uint8_t> histogram;
            for (int c = 0; c < used; ++c) {
                histogram.findMedians(region.columns(c, region.width), channels, mask);
            }
            return vekStsNoErr;
        }
        region.inStrips(strip * channels, [&](const Region<uint8_t>& part) {
            for (int c = 0; c < used; ++c) {
                const ByteWindows windows = {part.src + c,          part.srcStep, channels,
                                             part.width / channels, part.height,  mask};
                windows.findMedians<Count>(columns.data(), [&](int64_t x, int64_t y, int median, int) {
                    part.dstRow(y)[x * channels + c] = uint8_t(median);
                });
            }
        });
        return vekStsNoErr;
    };
    return area > INT32_MAX                               ? vekStsMemAllocErr
           : area > UINT16_MAX || mask.height > UINT8_MAX ? run(uint32_t(), uint32_t())
           : area > UINT8_MAX                             ? run(uint8_t(), uint16_t())
                                                          : run(uint8_t(), uint8_t());
}

template <class T>
static StatusCode medianByHistogram(const Region<T>& region, RegionSize mask, int channels, int used) {
    const int longer = max(mask.width, mask.height);
    if (longer > 200) {
        const Scratch<SlidingHistogram<T>> histogram(int64_t(mask.width) * mask.height <= INT32_MAX);
        if (!histogram) {
            return vekStsMemAllocErr;
        }
        for (int c = 0; c < used; ++c) {
            histogram[0].findMedians(region.columns(c, region.width), channels, mask);
        }
        return vekStsNoErr;
    }
    const Scratch<MedianTile<T>> tile(1);
    const Scratch<Column<uint8_t>> columns(MedianTile<T>::longestSide + 1);
    if (!tile || !columns) {
        return vekStsMemAllocErr;
    }
    // The longer a tile, the less often a pixel is sorted, but the larger are the groups.
    const int side = min(MedianTile<T>::longestSide, 43 + longer * 3 / 2) - longer + 1;
    for (int64_t y = 0; y < region.height; y += side) {
        region.rows(y, side).inStrips(side * channels, [&](const Region<T>& part) {
            for (int c = 0; c < used; ++c) {
                tile[0].findMedians(part.columns(c, part.width), channels, mask, columns.data());
            }
        });
    }
    return vekStsNoErr;
}

// Under a mask whose first pixel is the source's.
template <class T>
static StatusCode medianOfRectangle(const Region<T>& region, RegionSize mask, Layout layout) {
    auto ofSquare = [&](auto side) { medianOfSquare<side>(region, layout); };
    auto ofFew = [&](auto count) {
        RegionPoint taps[count];
        for (int i = 0; i < count; ++i) {
            taps[i] = {i % mask.width * layout.channels, i / mask.width};
        }
        medianOfTaps<count>(region, taps, layout);
    };
    if ((mask.width == mask.height && withConstant<3, 5, 7>(mask.width, ofSquare)) ||
        withConstant<1, 3, 5, 7, 9, 15>(int64_t(mask.width) * mask.height, ofFew)) {
        return vekStsNoErr;
    }
    return medianByHistogram(region, mask, layout.channels, layout.used());
}

// ---- Exports ----------------------------------------------------------------------------------------------

template <Layout layout, class T>
static StatusCode filterMedian(const T* pSrc, int32_t srcStep, T* pDst, int32_t dstStep, RegionSize roiSize,
                               RegionSize maskSize, RegionPoint anchor) {
    if (StatusCode error = nullError(pSrc, pDst) ?: sizeError(roiSize) ?: stepError(srcStep, dstStep)
                           ?: errorIf(maskSize.width % 2 == 0 || maskSize.height % 2 == 0, vekStsMaskSizeErr)
                           ?: windowError(maskSize, anchor)) {
        return error;
    }
    return medianOfRectangle(
        regionOf(windowStart<layout>(pSrc, srcStep, anchor), srcStep, pDst, dstStep, roiSize, layout),
        maskSize, layout);
}

EXPORT(vekiFilterMedian_8u_C1R) = filterMedian<C1>;
EXPORT(vekiFilterMedian_16u_C1R) = filterMedian<C1>;
EXPORT(vekiFilterMedian_16s_C1R) = filterMedian<C1>;

// ---- What no export reaches -------------------------------------------------------------------------------

// Of a pixel and those up to `reach` pixels above, below and beside it.
template <int reach, Layout layout, class T>
static StatusCode medianCross(const T* pSrc, int32_t srcStep, T* pDst, int32_t dstStep, RegionSize roiSize) {
    if (StatusCode error = nullError(pSrc, pDst) ?: sizeError(roiSize) ?: stepError(srcStep, dstStep)) {
        return error;
    }
    RegionPoint taps[4 * reach + 1] = {};
    for (int i = 1; i <= reach; ++i) {
        taps[4 * i - 3] = {-i * layout.channels, 0};
        taps[4 * i - 2] = {i * layout.channels, 0};
        taps[4 * i - 1] = {0, -i};
        taps[4 * i] = {0, i};
    }
    medianOfTaps<4 * reach + 1>(regionOf(pSrc, srcStep, pDst, dstStep, roiSize, layout), taps, layout);
    return vekStsNoErr;
}

template <class T>
static StatusCode medianHistogram(const T* pSrc, int32_t srcStep, T* pDst, int32_t dstStep,
                                  RegionSize roiSize, RegionSize maskSize, int32_t channels,
                                  int32_t skipLast) {
    if (StatusCode error = nullError(pSrc, pDst) ?: sizeError(roiSize) ?: stepError(srcStep, dstStep)
                           ?: windowError(maskSize, {0, 0}) ?: errorIf(channels < 1, vekStsNumChannelsErr)) {
        return error;
    }
    return medianByHistogram(regionOf(pSrc, srcStep, pDst, dstStep, roiSize, Layout{channels}), maskSize,
                             channels, channels - (skipLast != 0));
}

template <class T>
constexpr MediansOf<T> mediansOf = {
    {filterMedian<C1, T>, filterMedian<C3, T>, filterMedian<C4, T>, filterMedian<AC4, T>},
    {medianCross<1, C1, T>, medianCross<1, C3, T>, medianCross<1, C4, T>, medianCross<1, AC4, T>},
    {medianCross<2, C1, T>, medianCross<2, C3, T>, medianCross<2, C4, T>, medianCross<2, AC4, T>},
    medianHistogram<T>};

const MedianKernels* medianKernels() {
    static constexpr MedianKernels kernels = {mediansOf<uint8_t>, mediansOf<int16_t>, mediansOf<uint16_t>};
    return &kernels;
}

} // namespace zelto::LEVEL
