/*
 * Turns rows of red, green and blue bytes into gray bytes by a weighted sum in 4096ths. One path
 * takes four-channel pixels with fixed weights, eight at a time in vectors; the other goes pixel
 * by pixel and accepts the caller's weights. Both use an exact or a quicker sum, depending on the
 * level and on whether a pixel belongs to a whole group, so equal colours may differ by one at the
 * end of a row.
 */
#include "image/convert/kernels.h"
#include "image/region.h"
#include "simd/map.h"

namespace zelto::LEVEL {

// 0.299, 0.587 and 0.114 in 4096ths.
constexpr uint16_t redWeight = 1225, greenWeight = 2404, blueWeight = 467;

// The gray of eight pixels, in the lower half of the vector. The quicker sum drops what each product has
// below a 16th.
template <bool exact>
[[gnu::always_inline]] static inline u8x16 grayOfEight(const uint8_t* pixels) {
    const u16x8 redBlue = u16x8(broadcast<u32x4>(blueWeight << 16 | redWeight)),
                green = u16x8(broadcast<u32x4>(greenWeight));
    // Each 16-bit lane holds red and green or blue and alpha. Masking and shifting separate them,
    // and alpha meets the zero upper half of green's weight.
    auto weighed = [&](u16x8 four) {
        if (exact) {
            return (mulAddPairs(i16x8(four & 0xFF), i16x8(redBlue)) +
                    mulAddPairs(i16x8(four >> 8), i16x8(green)) + 256) >>
                   12;
        }
        // A byte in the upper half times its weight, less 16 bits, is the product in 16ths. For
        // red 100 alone that is 122500 >> 8 = 478, and (478 + 8) >> 4 gives 30, where the exact
        // sum gives 29.
        const u16x8 sixteenths = mulHigh(four << 8, redBlue) + mulHigh(four & 0xFF00, green);
        return mulAddPairs(i16x8(sixteenths), broadcast<i16x8>(1));
    };
    i16x8 gray = pack<i16x8>(weighed(load<u16x8>(pixels)), weighed(load<u16x8>(pixels + 16)));
    if (!exact) {
        gray = (gray + 8) >> 4;
    }
    return pack<u8x16>(gray, gray);
}

static StatusCode rgbToGray(const uint8_t* pSrc, int32_t srcStep, uint8_t* pDst, int32_t dstStep,
                            RegionSize roiSize) {
    if (StatusCode error = nullError(pSrc, pDst) ?: sizeError(roiSize)) {
        return error;
    }
    for (int y = 0; y < roiSize.height; ++y) {
        const uint8_t* src = rowAt(pSrc, srcStep, y);
        uint8_t* dst = rowAt(pDst, dstStep, y);
        int64_t left = roiSize.width;
        for (; left >= 8; left -= 8, src += 32, dst += 8) {
            store(dst, u64x2(grayOfEight<targetLevel == levelMx>(src))[0]);
        }
        if (left > 0) {
            const Part<Pixel<uint8_t, 4>, 8> last(pixels<4>(src), int(left));
            storePart(dst, grayOfEight<true>(last.elements()->channels), int(left));
        }
    }
    return vekStsNoErr;
}

EXPORT(vekiRGBToGray_8u_AC4C1R) = rgbToGray;

// With weights of the caller's for red, green and blue, or none.
template <Layout layout>
static StatusCode rgbToGray(const uint8_t* pSrc, int32_t srcStep, uint8_t* pDst, int32_t dstStep,
                            RegionSize roiSize, const float* pWeights) {
    if (StatusCode error = nullError(pSrc, pDst) ?: sizeError(roiSize)) {
        return error;
    }
    uint32_t weights[] = {redWeight, greenWeight, blueWeight};
    for (int c = 0; c < 3 && pWeights; ++c) {
        // Rounds to the nearest 4096th: 0.25 becomes 1024. Going through int64_t lets a negative
        // weight wrap instead of being undefined.
        weights[c] = uint32_t(int64_t(pWeights[c] * 4096.0 + 0.5));
        weights[c] &= targetLevel == levelMx ? ~0u : 0xFFFF;
    }
    // The quicker sum of whole groups, as above.
    const int quick = targetLevel == levelMx ? 0 : roiSize.width & (layout.channels == 3 ? ~3 : ~7);
    for (int y = 0; y < roiSize.height; ++y) {
        const uint8_t* src = rowAt(pSrc, srcStep, y);
        uint8_t* dst = rowAt(pDst, dstStep, y);
        for (int x = 0; x < roiSize.width; ++x, src += layout.channels) {
            const uint32_t red = src[0] * weights[0], green = src[1] * weights[1], blue = src[2] * weights[2];
            // A width of 13 has 12 quick pixels with three channels, but 8 with four.
            if (x >= quick) {
                dst[x] = uint8_t((red + green + blue + 256) >> 12);
                continue;
            }
            const uint32_t sixteenths = (red >> 8) + (green >> 8) + (blue >> 8) + 8;
            // The built-in weights add up to 4096, so their sum is at most 4088 and neither limit
            // matters; larger weights can reach both.
            dst[x] = sixteenths > INT16_MAX ? 0 : uint8_t(min(sixteenths >> 4, 255u));
        }
    }
    return vekStsNoErr;
}

const GrayKernels* grayKernels() {
    static constexpr GrayKernels kernels = {rgbToGray<C3>, rgbToGray<AC4>};
    return &kernels;
}

} // namespace zelto::LEVEL
