#include "image/filter/kernels.h"
#include "image/region.h"
#include "level/constants.h"
#include "simd/map.h"

#include <utility>

namespace zelto::LEVEL {

// The colour medians of a strip of an image: of the side x side pixels around each one that with the least
// sum of distances to the others, the first of equals. Each distance is worked out once, when the later of
// its two pixels comes in, and added to the sums of both in all windows that have them.
template <int side, Layout layout, class T>
class ColourMedians {
public:
    // Of a strip, for which all that is kept fits 32 KB of stack: `pixels` in a row are read for `width`
    // results.
    static constexpr int reach = side - 1, pixels = (side == 3 ? 136 : 72) / sizeof(T),
                         width = pixels - reach;

    void find(const Region<T>& strip) {
        const int count = int(strip.width / layout.channels);
        for (int64_t y = 0; y < strip.height + reach; ++y) {
            enter(strip.srcRow(y), y, count + reach);
            if (y >= reach) {
                choose(strip.rows(y - reach), y - reach, count);
            }
        }
    }

private:
    using Lane = std::conditional_t<sizeof(T) == 1, int16_t, int32_t>; // holds the largest sum
    using V = Vector<Lane>;
    static constexpr int lanes = lanesOf<V>, room = pixels + 2 * reach + lanes;

    // Of the last source rows, whose first pixel stands at `reach`.
    Lane channels[side][3][room];
    // From each pixel of a row to those of another row around it, from left to right.
    Lane distances[2 * reach + 1][room];
    // For the windows that begin in each of the last rows: of each pixel, by its place in the window.
    Lane sums[side][side * side][room];

    void enter(const T* src, int64_t y, int count) {
        for (int x = 0; x < count; ++x) {
            for (int c = 0; c < 3; ++c) {
                channels[y % side][c][reach + x] = elements(src)[x * layout.channels + c];
            }
        }
        unrolled<side>([&](auto up) { compare<up>(y, count); });
    }

    // Adds the distances between the pixels of row y and those of the row `up` above it.
    template <int up>
    void compare(int64_t y, int count) {
        const auto &lower = channels[y % side], &upper = channels[(y - up + side) % side];
        for (int x = reach; x < reach + count; x += lanes) {
            const V a = load<V>(lower[0] + x), b = load<V>(lower[1] + x), c = load<V>(lower[2] + x);
#pragma GCC unroll 9
            for (int across = up ? -reach : 0; across <= reach; ++across) {
                const int to = x + across;
                store(distances[reach + across] + x, abs(a - load<V>(upper[0] + to)) +
                                                         abs(b - load<V>(upper[1] + to)) +
                                                         abs(c - load<V>(upper[2] + to)));
            }
        }
        // The windows that have both rows: the first begins in the upper row, each other one a row above.
        Lane(*windows[side - up])[room];
        for (int i = 0; i < side - up; ++i) {
            windows[i] = sums[(y - up - i + 2 * side) % side];
        }
        const auto& below = sums[(y - up + 1 + side) % side];
        for (int x = 0; x < count; x += lanes) {
            auto toLower = [&](int across) {
                return load<V>(distances[reach - across] + reach + x + across);
            };
            auto toUpper = [&](int across) {
                return up == 0 && across < 0 ? toLower(across)
                                             : load<V>(distances[reach + across] + reach + x);
            };
            forEachPlace(toUpper, [&](int left, V sum) {
                if constexpr (up > 0) {
                    sum += load<V>(below[(up - 1) * side + left] + x);
                }
                store(windows[0][up * side + left] + x, sum);
            });
            if constexpr (up > 0) {
                forEachPlace(toLower, [&](int left, V sum) {
#pragma GCC unroll 5
                    for (int i = 0; i < side - up; ++i) {
                        Lane* to = windows[i][i * side + left] + x;
                        store(to, load<V>(to) + sum);
                    }
                });
            }
        }
    }

    // Calls add(left, sum) with the sums of the distances to `side` neighbours that begin `left` to the left.
    [[gnu::always_inline]] static void forEachPlace(auto distance, auto add) {
        V sum = distance(0);
#pragma GCC unroll 9
        for (int across = 1; across <= reach; ++across) {
            sum += distance(across);
        }
        add(0, sum);
#pragma GCC unroll 9
        for (int left = 1; left < side; ++left) {
            sum += distance(-left) - distance(side - left);
            add(left, sum);
        }
    }

    // The destination's alpha may be another thread's to write.
    [[gnu::always_inline]] static void copyColour(T* to, const T* from) {
        if constexpr (layout.channels == 4) { // with two loads all takes up to 1.3 times as long
            using Pixel = std::conditional_t<sizeof(T) == 1, uint32_t, uint64_t>;
            using TwoChannels = std::conditional_t<sizeof(T) == 1, uint16_t, uint32_t>;
            const Pixel pixel = load<Pixel>(from);
            store(to, TwoChannels(pixel));
            store(to + 2, T(pixel >> 16 * sizeof(T)));
        } else {
            __builtin_memcpy(elements(to), elements(from), 3 * sizeof(T));
        }
    }

    // Row y of the results, which is the first of `region`.
    void choose(const Region<T>& region, int64_t y, int count) const {
        const auto& window = sums[y % side];
        int64_t offsets[side * side];
        for (int k = 0; k < side * side; ++k) {
            offsets[k] = k / side * region.srcStep + k % side * layout.channels * int64_t(sizeof(T));
        }
        for (int x = 0; x < count; x += lanes) {
            V least = load<V>(window[0] + x), best = {};
#pragma GCC unroll 25
            for (int k = 1; k < side * side; ++k) {
                const V sum = load<V>(window[k] + x + k % side);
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
