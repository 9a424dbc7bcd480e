/*
 * Finds the smallest and largest value of each channel of an image, and where such a value first
 * occurs. The layouts that fill whole vectors keep running extremes in two pairs of vectors and
 * fold them into one pixel after each row, which lets them stop early. Three channels go byte by
 * byte. The searches for a single extreme wrap these functions and drop the other result, and the
 * search for a position then scans the rows again for the value found.
 */
#include "image/region.h"
#include "image/stats/kernels.h"
#include "simd/vector.h"

#include <cstring>

namespace zelto::LEVEL {

// op over all pixels of a vector. Pixel is an integer of a pixel's size.
template <class Pixel>
[[gnu::always_inline]] static inline Pixel reduce(u8x16 v, auto op) {
    // Each step joins the vector with itself moved by half of what is left, until the first pixel
    // holds the result. Pixels of four bytes stop at four, as a further step would mix channels.
    v = op(v, alignBytes<8>(v, v));
    v = op(v, alignBytes<4>(v, v));
    if constexpr (sizeof(Pixel) == 1) {
        v = op(v, alignBytes<2>(v, v));
        v = op(v, alignBytes<1>(v, v));
    }
    return Vector<Pixel>(v)[0];
}

// Of one channel or four, of which alpha may not count.
template <Layout layout>
static StatusCode minMax(const uint8_t* pSrc, int32_t srcStep, RegionSize roiSize, uint8_t* pMin,
                         uint8_t* pMax) {
    if (StatusCode error = nullError(pSrc, pMin, pMax) ?: sizeError(roiSize)) {
        return error;
    }
    using Pixel = std::conditional_t<layout.channels == 1, uint8_t, uint32_t>;
    constexpr int channels = layout.used();
    auto lower = [](u8x16 a, u8x16 b) { return min(a, b); };
    auto higher = [](u8x16 a, u8x16 b) { return max(a, b); };
    // Starting from a pixel of the image needs no neutral values, and the same vector fills up
    // short rows below.
    const u8x16 first = u8x16(broadcast<Vector<Pixel>>(load<Pixel>(pSrc)));
    u8x16 lowest[2] = {first, first}, highest[2] = {first, first};
    auto take = [&](int k, u8x16 pixels) {
        lowest[k] = min(lowest[k], pixels);
        highest[k] = max(highest[k], pixels);
    };
    // A bit for each bit that counts: 0xFF for C1, 0xFFFFFF for AC4. The shift is made in 64 bits
    // because four channels shift by 32.
    constexpr Pixel counted = Pixel((uint64_t(1) << 8 * channels) - 1);
    Pixel minimum, maximum;
    for (int64_t y = 0; y < roiSize.height; ++y) {
        const uint8_t* row = rowAt(pSrc, srcStep, y);
        const int64_t n = sizeof(Pixel) * int64_t(roiSize.width);
        if (n < 16) {
            constexpr u8x16 index = {0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15};
            // Lanes from n on take the first pixel, which has been counted already. Any other
            // filling could pass for a minimum or maximum.
            take(0, index < uint8_t(n) ? loadPart<u8x16>(row, int(n)) : first);
        } else {
#pragma GCC unroll 2
            // Stops short of the last 32 bytes, which are left to the two loads below. With n = 40
            // it takes bytes 0 to 31, then those loads start at 8 and 24.
            for (int64_t i = 0; i < n - 32; i += 32) {
                take(0, load<u8x16>(row + i));
                take(1, load<u8x16>(row + i + 16));
            }
            // The last 32 bytes may have been taken in part, which changes nothing.
            take(0, load<u8x16>(row + max<int64_t>(n - 32, 0)));
            // With n = 20 the two loads start at 0 and 4. As n is a multiple of the pixel's size,
            // channels keep their lanes.
            take(1, load<u8x16>(row + n - 16));
        }
        minimum = reduce<Pixel>(lower(lowest[0], lowest[1]), lower) & counted;
        maximum = reduce<Pixel>(higher(highest[0], highest[1]), higher) & counted;
        // Once every counted channel has reached both 0 and 255, further rows can't change
        // anything.
        if (minimum == 0 && maximum == counted) {
            break;
        }
    }
    // Copies the low bytes, which are the first channels, so AC4 writes three bytes and no alpha.
    memcpy(pMin, &minimum, channels);
    memcpy(pMax, &maximum, channels);
    return vekStsNoErr;
}

EXPORT(vekiMinMax_8u_C1R) = minMax<C1>;
EXPORT(vekiMinMax_8u_AC4R) = minMax<AC4>;

// ---- Functions that no export reaches ----

static StatusCode minMax_C3(const uint8_t* pSrc, int32_t srcStep, RegionSize roiSize, uint8_t* pMin,
                            uint8_t* pMax) {
    if (StatusCode error = nullError(pSrc, pMin, pMax) ?: sizeError(roiSize)) {
        return error;
    }
    uint8_t lowest[3] = {255, 255, 255}, highest[3] = {};
    for (int64_t y = 0; y < roiSize.height; ++y) {
        const uint8_t* row = rowAt(pSrc, srcStep, y);
        for (int64_t x = 0; x < roiSize.width; ++x) {
            for (int c = 0; c < 3; ++c) {
                lowest[c] = min(lowest[c], row[3 * x + c]);
                highest[c] = max(highest[c], row[3 * x + c]);
            }
        }
    }
    memcpy(pMin, lowest, 3);
    memcpy(pMax, highest, 3);
    return vekStsNoErr;
}

enum Extreme { least, greatest };

template <Extreme extreme, auto minMax>
static StatusCode findExtreme(const uint8_t* pSrc, int32_t srcStep, RegionSize roiSize, uint8_t* pExtreme) {
    // Room for the unwanted extreme of up to four channels.
    uint8_t other[4];
    return extreme == least ? minMax(pSrc, srcStep, roiSize, pExtreme, other)
                            : minMax(pSrc, srcStep, roiSize, other, pExtreme);
}

template <int distance>
static StatusCode findValue(const uint8_t* pSrc, uint32_t count, uint8_t value, uint32_t* pIndex) {
    if (StatusCode error = nullError(pSrc, pIndex)) {
        return error;
    }
    // Counts pixels, not bytes: with distance 3, index 2 looks at byte 6. If the value isn't
    // found, the index is count.
    uint32_t i = 0;
    while (i < count && pSrc[int64_t(distance) * i] != value) {
        ++i;
    }
    *pIndex = i;
    return vekStsNoErr;
}

template <Extreme extreme>
static StatusCode findFirst(const uint8_t* pSrc, int32_t srcStep, RegionSize roiSize, uint8_t* pExtreme,
                            int32_t* pIndexX, int32_t* pIndexY) {
    if (StatusCode error = nullError(pIndexX, pIndexY)
                               ?: findExtreme<extreme, minMax<C1>>(pSrc, srcStep, roiSize, pExtreme)) {
        return error;
    }
    const uint32_t width = roiSize.width;
    uint32_t x = width;
    // No test of the height is needed: the extreme was taken from these same pixels, so some row
    // has it. The result is the topmost such row and the leftmost pixel in it.
    for (int32_t y = 0; x == width; ++y) {
        findValue<1>(rowAt(pSrc, srcStep, y), width, *pExtreme, &x);
        *pIndexY = y;
    }
    *pIndexX = int32_t(x);
    return vekStsNoErr;
}

constexpr EveryLayout<MinMaxObject::Extremes> everyMinMax = {minMax<C1>, minMax_C3, minMax<C4>, minMax<AC4>};
template <Extreme extreme>
constexpr EveryLayout<MinMaxObject::Extreme> everyExtreme = {
    findExtreme<extreme, everyMinMax.c1>, findExtreme<extreme, everyMinMax.c3>,
    findExtreme<extreme, everyMinMax.c4>, findExtreme<extreme, everyMinMax.ac4>};

const MinMaxObject* minMaxObject() {
    static constexpr MinMaxObject object = {
        .min = everyExtreme<least>,
        .max = everyExtreme<greatest>,
        .minMax = everyMinMax,
        .minIndex = findFirst<least>,
        .maxIndex = findFirst<greatest>,
        .findValue = {findValue<1>, findValue<3>, findValue<4>, findValue<4>},
    };
    return &object;
}

} // namespace zelto::LEVEL
