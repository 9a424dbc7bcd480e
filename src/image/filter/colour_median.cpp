#include "image/filter/median_kernels.h"
#include "image/region.h"
#include "level/constants.h"
#include "simd/map.h"

#include <utility>

namespace zelto::LEVEL {

// The colour medians of a strip of an image: of the side x side pixels around each one that with the least
// sum of distances to the others, the first of equals. Neighbouring windows share their distances and most of
// their sums, so these are kept for `side` rows.
template <int side, Layout layout, class T>
class ColourMedians {
public:
    static constexpr int reach = side - 1, width = 64; // of the strip, in pixels

    void find(const Region<T>& strip) {
        const int count = int(strip.width / layout.channels);
        for (int64_t y = 0; y < strip.height + 2 * reach; ++y) {
            if (y < strip.height + reach) {
                enter(strip.srcRow(y), y, count + reach);
            }
            if (y >= reach) {
                addUp(y - reach);
            }
            if (y >= 2 * reach) {
                choose(strip.rows(y - 2 * reach), y - 2 * reach, count);
            }
        }
    }

private:
    using Lane = std::conditional_t<sizeof(T) == 1, int16_t, int32_t>; // holds the largest sum
    using V = Vector<Lane>;
    static constexpr int lanes = lanesOf<V>, pixels = (width + reach + lanes - 1) / lanes * lanes,
                         room = pixels + 2 * reach + lanes;

    // Of a source row, whose first pixel stands behind `reach` others.
    struct Row {
        Lane channels[3][room];
        Lane distances[side][2 * reach + 1][room]; // to the pixels of rows above, from left to right
    } rows[side];
    Lane sums[side][side * side][room]; // of each pixel, for each place that it can have in a window

    void enter(const T* src, int64_t y, int count) {
        Row& row = rows[y % side];
        for (int x = 0; x < count; ++x) {
            for (int c = 0; c < 3; ++c) {
                row.channels[c][reach + x] = elements(src)[x * layout.channels + c];
            }
        }
        for (int up = 0; up < side; ++up) {
            const Row& other = rows[(y - up + side) % side];
            for (int x = reach; x < reach + pixels; x += lanes) {
                const V a = load<V>(row.channels[0] + x), b = load<V>(row.channels[1] + x),
                        c = load<V>(row.channels[2] + x);
#pragma GCC unroll 9
                for (int across = up ? -reach : 1; across <= reach; ++across) {
                    const int to = x + across;
                    store(row.distances[up][reach + across] + x,
                          abs(a - load<V>(other.channels[0] + to)) +
                              abs(b - load<V>(other.channels[1] + to)) +
                              abs(c - load<V>(other.channels[2] + to)));
                }
            }
        }
    }

    // The distance of pixel x in row y from that `down` rows below and `across` columns to the right, which
    // has it if that comes later.
    [[gnu::always_inline]] V distance(int64_t y, int x, int down, int across) const {
        if (down == 0 && across == 0) {
            return V{};
        }
        if (down < 0 || (down == 0 && across > 0)) {
            return load<V>(rows[y % side].distances[-down][reach + across] + reach + x);
        }
        return load<V>(rows[(y + down) % side].distances[down][reach - across] + reach + x + across);
    }

    // Sums over windows from those of `side` neighbours in a row; each window moves by one.
    void addUp(int64_t y) {
        auto& to = sums[y % side];
        for (int x = 0; x < pixels; x += lanes) {
            V inRow[2 * reach + 1][side]; // of the pixels that begin 0, 1, ... to the left
#pragma GCC unroll 9
            for (int down = -reach; down <= reach; ++down) {
                V sum = distance(y, x, down, 0);
#pragma GCC unroll 9
                for (int across = 1; across <= reach; ++across) {
                    sum += distance(y, x, down, across);
                }
                inRow[reach + down][0] = sum;
#pragma GCC unroll 9
                for (int left = 1; left < side; ++left) {
                    sum += distance(y, x, down, -left) - distance(y, x, down, side - left);
                    inRow[reach + down][left] = sum;
                }
            }
#pragma GCC unroll 9
            for (int left = 0; left < side; ++left) {
                V sum = inRow[reach][left];
#pragma GCC unroll 9
                for (int down = 1; down <= reach; ++down) {
                    sum += inRow[reach + down][left];
                }
                store(to[left] + x, sum);
#pragma GCC unroll 9
                for (int up = 1; up < side; ++up) {
                    sum += inRow[reach - up][left] - inRow[reach + side - up][left];
                    store(to[up * side + left] + x, sum);
                }
            }
        }
    }

    [[gnu::always_inline]] static void copyColour(T* to, const T* from) {
        if constexpr (layout.keepsAlpha) { // whole pixels are faster
            using Pixel = std::conditional_t<sizeof(T) == 1, uint32_t, uint64_t>;
            constexpr Pixel alpha = Pixel(-1) << 24 * sizeof(T);
            store(to, (load<Pixel>(from) & ~alpha) | (load<Pixel>(to) & alpha));
        } else {
            __builtin_memcpy(to, from, 3 * sizeof(T));
        }
    }

    // Row y of the results, which is the first of `region`.
    void choose(const Region<T>& region, int64_t y, int count) const {
        int64_t offsets[side * side];
        for (int k = 0; k < side * side; ++k) {
            offsets[k] = k / side * region.srcStep + k % side * layout.channels * int64_t(sizeof(T));
        }
        for (int x = 0; x < count; x += lanes) {
            V least = load<V>(sums[y % side][0] + x), best = {};
#pragma GCC unroll 25
            for (int k = 1; k < side * side; ++k) {
                const V sum = load<V>(sums[(y + k / side) % side][k] + x + k % side);
                best = max(best, V(sum < least) & Lane(k));
                least = min(least, sum);
            }
            Lane chosen[lanes];
            store(chosen, best);
            for (int i = 0; i < min(lanes, count - x); ++i) {
                const int64_t at = int64_t(x + i) * layout.channels;
                copyColour(region.dst + at, rowAt(region.src + at, offsets[chosen[i]], 1));
            }
        }
    }
};

template <Layout layout, class T>
static StatusCode filterMedianColor(const T* pSrc, int32_t srcStep, T* pDst, int32_t dstStep,
                                    RegionSize roiSize, int32_t mask) {
    if (StatusCode error = nullError(pSrc, pDst) ?: sizeError(roiSize) ?: stepError(srcStep, dstStep)
                                                ?: errorIf(mask != 33 && mask != 55, vekStsMaskSizeErr)) {
        return error;
    }
    withConstant<33, 55>(mask, [&](auto whichMask) {
        constexpr int side = whichMask / 11;
        const Region<T> region = regionOf(windowStart<layout>(pSrc, srcStep, {side / 2, side / 2}), srcStep,
                                          pDst, dstStep, roiSize, layout);
        ColourMedians<side, layout, T> medians = {}; // what lies beside a strip's pixels counts as black
        region.inStrips(medians.width * layout.channels,
                        [&](const Region<T>& strip) { medians.find(strip); });
    });
    return vekStsNoErr;
}

EXPORT(vekiFilterMedianColor_8u_AC4R) = filterMedianColor<AC4>;
EXPORT(vekiFilterMedianColor_16s_AC4R) = filterMedianColor<AC4>;

const ColourMedianKernels* colourMedianKernels() {
    static constexpr ColourMedianKernels kernels = {filterMedianColor<C3, uint8_t>,
                                                    filterMedianColor<C3, int16_t>};
    return &kernels;
}

} // namespace zelto::LEVEL
