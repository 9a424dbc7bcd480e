// Medians of 16-bit pixels under any mask.
#pragma once

#include "core/memory.h"
#include "image/filter/median_histogram.h"

#include <utility>

namespace zelto::LEVEL {

template <class T>
constexpr int keyBias = std::is_signed_v<T> ? 0x8000 : 0; // keys ascend from 0 like the pixels

// The pixels of a part of an image are sorted once and cut into 256 groups of neighbours in this order. A
// histogram of bytes finds the group of each median, which has few pixels to look through. Whatever the
// picture, the groups are equally full.
template <class T>
class MedianTile {
public:
    static constexpr int longestSide = 240; // places and ranks take a byte each

    // For a region whose pixels are `stride` elements apart, none of them further than longestSide from
    // another one that its windows reach.
    void findMedians(const Region<T>& region, int stride, RegionSize mask, Column<uint8_t>* columns) {
        const int width = int(region.width / stride), height = int(region.height);
        const int groupSize = sort(region, stride, {width + mask.width - 1, height + mask.height - 1});
        const ByteWindows windows = {groups, longestSide, 1, width, height, mask};
        auto finish = [&] [[gnu::always_inline]] (int64_t x, int64_t y, int group, int rank) {
            elements(region.dstRow(y))[x * stride] =
                find(group * groupSize, groupSize, int(x), int(y), mask, rank);
        };
        if (mask.width * mask.height <= UINT8_MAX) {
            windows.findMedians<uint8_t>(columns, finish);
        } else {
            windows.findMedians<uint16_t>(columns, finish);
        }
    }

private:
    static constexpr int mostPixels = longestSide * longestSide;
    uint8_t groups[mostPixels];
    T pixels[mostPixels]; // in order
    uint8_t xOf[mostPixels + 16], yOf[mostPixels + 16];
    struct Unsorted {
        uint16_t key;
        uint8_t x, y;
    } halfSorted[mostPixels];

    // By the lower bytes, then by the upper ones. Returns how many pixels a group has.
    int sort(const Region<T>& region, int stride, RegionSize size) {
        uint32_t low[256] = {}, high[256] = {};
        auto forEachPixel = [&](auto work) {
            for (int i = 0; i < size.height; ++i) {
                const auto* row = elements(region.srcRow(i));
                for (int j = 0; j < size.width; ++j) {
                    work(uint16_t(row[j * stride]) ^ keyBias<T>, j, i);
                }
            }
        };
        forEachPixel([&](int key, int, int) {
            ++low[key & 255];
            ++high[key >> 8];
        });
        uint32_t lower = 0, higher = 0;
        for (int i = 0; i < 256; ++i) {
            lower += std::exchange(low[i], lower);
            higher += std::exchange(high[i], higher);
        }
        forEachPixel([&](int key, int j, int i) {
            halfSorted[low[key & 255]++] = {uint16_t(key), uint8_t(j), uint8_t(i)};
        });

        const int count = size.width * size.height, groupSize = (count + 255) / 256;
        const uint32_t reciprocal = (1 << 24) / groupSize + 1; // exact enough for every place in the order
        for (int i = 0; i < count; ++i) {
            const Unsorted p = halfSorted[i];
            const uint32_t place = high[p.key >> 8]++;
            pixels[place] = T(p.key ^ keyBias<T>);
            xOf[place] = p.x;
            yOf[place] = p.y;
            groups[p.y * longestSide + p.x] = uint8_t(place * reciprocal >> 24);
        }
        return groupSize;
    }

    // Of a group's pixels in a window the one that has `rank` others before it.
    [[gnu::always_inline]] T find(int first, int count, int left, int top, RegionSize mask, int rank) const {
        const u8x16 width = broadcast<u8x16>(mask.width - 1), height = broadcast<u8x16>(mask.height - 1);
        const u8x16 lefts = broadcast<u8x16>(left), tops = broadcast<u8x16>(top),
                    ranks = broadcast<u8x16>(rank);
        u8x16 before = {}, notAbove = {}; // minus the numbers of pixels
        for (int i = 0; i < count; i += 16) {
            const u8x16 dx = load<u8x16>(xOf + first + i) - lefts, dy = load<u8x16>(yOf + first + i) - tops;
            u8x16 inside = u8x16(min(dx, width) == dx) & u8x16(min(dy, height) == dy);
            inside += u8x16(_mm_slli_si128(__m128i(inside), 1));
            inside += u8x16(_mm_slli_si128(__m128i(inside), 2));
            inside += u8x16(_mm_slli_si128(__m128i(inside), 4));
            inside += u8x16(_mm_slli_si128(__m128i(inside), 8));
            const u8x16 total = before - inside;
            notAbove += u8x16(min(total, ranks) == total);
            before = broadcast<u8x16>(total[15]);
        }
        const u64x2 sums = u64x2(_mm_sad_epu8(__m128i(-notAbove), __m128i{}));
        return pixels[first + sums[0] + sums[1]];
    }
};

// Under masks that leave no room in a tile: counts of each key that is in the window, which goes back and
// forth along the mask's longer side, so that each move exchanges the shorter one.
template <class T>
class SlidingHistogram {
public:
    void findMedians(const Region<T>& region, int stride, RegionSize mask) {
        const int64_t pixel = stride * int64_t(sizeof(T)), rank = int64_t(mask.width) * mask.height / 2;
        struct Direction {
            int64_t srcStep, dstStep, count, maskSide;
        };
        Direction along = {pixel, pixel, region.width / stride, mask.width},
                  across = {region.srcStep, region.dstStep, region.height, mask.height};
        if (across.maskSide > along.maskSide) {
            std::swap(along, across);
        }
        auto change = [&](int64_t x, int64_t y, int64_t columns, int64_t rows, int by) {
            for (int64_t i = y; i < y + rows; ++i) {
                const T* row = rowAt(region.src, across.srcStep, i);
                for (int64_t j = x; j < x + columns; ++j) {
                    const int key = uint16_t(load<T>(rowAt(row, along.srcStep, j))) ^ keyBias<T>;
                    keys[key] += by;
                    groups[key / groupSize] += by;
                    below += key / groupSize < group ? by : 0;
                }
            }
        };
        std::ranges::fill(keys, 0);
        std::ranges::fill(groups, 0);
        group = below = 0;
        change(0, 0, along.maskSide, across.maskSide, 1);
        int64_t x = 0;
        for (int64_t y = 0;;) {
            const int direction = y % 2 ? -1 : 1;
            for (;;) {
                store(rowAt(rowAt(region.dst, across.dstStep, y), along.dstStep, x), ofRank(int(rank)));
                if (x + direction < 0 || x + direction == along.count) {
                    break;
                }
                change(direction > 0 ? x + along.maskSide : x - 1, y, 1, across.maskSide, 1);
                change(direction > 0 ? x : x + along.maskSide - 1, y, 1, across.maskSide, -1);
                x += direction;
            }
            if (y + 1 == across.count) {
                break;
            }
            change(x, y + across.maskSide, along.maskSide, 1, 1);
            change(x, y, along.maskSide, 1, -1);
            ++y;
        }
    }

private:
    static constexpr int keyCount = 1 << 8 * sizeof(T);
    static constexpr int groupSize = 64; // about the fastest for any picture
    int32_t keys[keyCount], groups[keyCount / groupSize];
    int32_t group, below; // that of the last median, and how many pixels lie in those before it

    T ofRank(int rank) {
        while (rank < below) {
            below -= groups[--group];
        }
        while (rank >= below + groups[group]) {
            below += groups[group++];
        }
        rank -= below;
        int key = group * groupSize;
        for (; rank >= keys[key]; ++key) {
            rank -= keys[key];
        }
        return T(key ^ keyBias<T>);
    }
};

} // namespace zelto::LEVEL
