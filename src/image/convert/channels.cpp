// Copies between images that differ in their channels.
#include "image/convert/kernels.h"
#include "image/region.h"
#include "level/constants.h"
#include "simd/map.h"

namespace zelto::LEVEL {

// Between one channel and four the pointer picks one of the four. Others may be filling the rest meanwhile,
// so that not even their own values may be written there.

template <class T>
static StatusCode copyC1C4(const T* pSrc, int32_t srcStep, T* pDst, int32_t dstStep, RegionSize roiSize) {
    if (StatusCode error = nullError(pSrc, pDst) ?: sizeError(roiSize)) {
        return error;
    }
    regionOf(pSrc, srcStep, pixels<4>(pDst), dstStep, roiSize)
        .forEachRow([](const T* src, auto* dst, int64_t n) {
            constexpr int perWord = sizeof(uint64_t) / sizeof(T);
            int64_t i = 0;
            for (; i <= n - perWord; i += perWord) {
                const auto word = load<uint64_t>(src + i);
#pragma GCC unroll 8
                for (int k = 0; k < perWord; ++k) {
                    dst[i + k].channels[0] = T(word >> k * 8 * sizeof(T));
                }
            }
            for (; i < n; ++i) {
                dst[i].channels[0] = elements(src)[i];
            }
        });
    return vekStsNoErr;
}

template <class T>
static StatusCode copyC4C1(const T* pSrc, int32_t srcStep, T* pDst, int32_t dstStep, RegionSize roiSize) {
    if (StatusCode error = nullError(pSrc, pDst) ?: sizeError(roiSize)) {
        return error;
    }
    auto lastOfFour = [](const Pixel<T, 4>* p) {
        if constexpr (sizeof(T) == 1) {
            auto four = [=](int k) { return i32x4(load<u32x4>(p + k) >> 24); };
            return pack<u8x16>(pack<i16x8>(four(0), four(4)), pack<i16x8>(four(8), four(12)));
        } else {
            auto four = [=](int k) { return separate(load<i32x4>(p + k), load<i32x4>(p + k + 2)).odd >> 16; };
            return pack<i16x8>(four(0), four(4));
        }
    };
    regionOf(pixels<4>(pSrc), srcStep, pDst, dstStep, roiSize).forEachRow([=](auto* src, T* dst, int64_t n) {
        // The image may end with the last pixel's channel, so vectors begin right behind the first pixel's.
        elements(dst)[0] = src->channels[0];
        mapFrom<Vector<T>>(lastOfFour, dst + 1, n - 1, pixels<4>(src->channels + 1));
    });
    return vekStsNoErr;
}

EXPORT(vekiCopy_8u_C1C4R) = copyC1C4;
EXPORT(vekiCopy_16s_C1C4R) = copyC1C4;
EXPORT(vekiCopy_8u_C4C1R) = copyC4C1;
EXPORT(vekiCopy_16s_C4C1R) = copyC4C1;

static StatusCode copyC3AC4(const uint8_t* pSrc, int32_t srcStep, uint8_t* pDst, int32_t dstStep,
                            RegionSize roiSize) {
    if (StatusCode error = nullError(pSrc, pDst) ?: sizeError(roiSize)) {
        return error;
    }
    // Four pixels of three bytes, read by words that stay within them, and the alpha that was there.
    auto fourPixels = [](const Pixel<uint8_t, 3>* src, const Pixel<uint8_t, 4>* dst) {
        const uint8_t* p = src->channels;
        const u32x4 colours = {load<uint32_t>(p), load<uint32_t>(p + 3), load<uint32_t>(p + 6),
                               load<uint32_t>(p + 8) >> 8};
        return keepAlpha(u8x16(colours), load<u8x16>(dst));
    };
    regionOf(pixels<3>(pSrc), srcStep, pixels<4>(pDst), dstStep, roiSize)
        .forEachRow([&](auto* src, auto* dst, int64_t n) { mapFrom<u8x16>(fourPixels, dst, n, src, dst); });
    return vekStsNoErr;
}

EXPORT(vekiCopy_8u_C3AC4R) = copyC3AC4;

// Each byte of v thrice makes 48: the first 16 of them, the second or the third.
template <int part>
[[gnu::always_inline]] static inline u8x16 thrice(u8x16 v) {
    i8x16 order = {};
    for (int i = 0; i < 16; ++i) {
        order[i] = int8_t((16 * part + i) / 3);
    }
    return shuffleBytes(v, order);
}

static void copyRowToEachOfC3(const uint8_t* src, Pixel<uint8_t, 3>* dst, int64_t n) {
    if constexpr (targetLevel >= levelU8) {
        coverWithVectors<u8x16>(n, [=](int64_t i, auto lanes) {
            const u8x16 bytes = lanes.load(src + i);
            unrolled<3>([&](auto part) {
                uint8_t* const out = dst[i].channels + 16 * part;
                if constexpr (std::is_same_v<decltype(lanes), AllLanes<u8x16>>) {
                    store(out, thrice<part>(bytes));
                } else if (const int left = 3 * lanes.count - 16 * part; left > 0) {
                    storePart(out, thrice<part>(bytes), min(left, 16));
                }
            });
        });
        return;
    }
    // Where bytes can't be shuffled, two neighbours a and b become the pairs aa, ab, bb and a last one that
    // the next pixel replaces.
    int64_t i = 0;
    for (; i < n - 8; i += 8) {
        const u8x16 bytes = u8x16(u64x2{load<uint64_t>(src + i)});
        const u16x8 same = u16x8(interleave(bytes, bytes).low),
                    neighbours = interleave(u16x8(bytes), u16x8(bytes)).low;
        const auto pixels = interleave(same, neighbours);
        const u64x2 low = u64x2(pixels.low), high = u64x2(pixels.high);
        store(dst + i, low[0]);
        store(dst + i + 2, low[1]);
        store(dst + i + 4, high[0]);
        store(dst + i + 6, high[1]);
    }
    for (; i < n; ++i) {
        dst[i] = {src[i], src[i], src[i]};
    }
}

static StatusCode copyToEachOfC3(const uint8_t* pSrc, int32_t srcStep, uint8_t* pDst, int32_t dstStep,
                                 RegionSize roiSize) {
    if (StatusCode error = nullError(pSrc, pDst) ?: sizeError(roiSize)) {
        return error;
    }
    regionOf(pSrc, srcStep, pixels<3>(pDst), dstStep, roiSize).forEachRow(copyRowToEachOfC3);
    return vekStsNoErr;
}

EXPORT(vekiDup_8u_C1C3R) = copyToEachOfC3;

// ---- Functions that no export reaches ----

enum Source { onePixel, row };

// Sets pixels to one value, or to those of another row: all of them or, given a mask, those whose byte in it
// isn't 0.
template <Source source, Layout layout, class T>
static StatusCode setRow(const T* pSrc, T* pDst, int32_t len, const uint8_t* pMask) {
    if (StatusCode error = nullError(pSrc, pDst) ?: sizeError(len)) {
        return error;
    }
    constexpr int channels = layout.used();
    for (int64_t i = 0; i < len; ++i) {
        if (!pMask || pMask[i]) {
            const T* pixel = pSrc + (source == row ? layout.channels * i : 0);
            __builtin_memcpy(pixels<layout.channels>(pDst) + i, elements(pixel), channels * sizeof(T));
        }
    }
    return vekStsNoErr;
}

template <Source source, class T>
constexpr EveryLayout<RowSetter<T>> everyRow = {setRow<source, C1, T>, setRow<source, C3, T>,
                                                setRow<source, C4, T>, setRow<source, AC4, T>};
template <class T>
constexpr RowsOf<T> rowsOf = {everyRow<onePixel, T>, everyRow<row, T>};

// The first three channels.
template <int from, int to, class T>
static StatusCode copyColours(const T* pSrc, int32_t srcStep, T* pDst, int32_t dstStep, RegionSize roiSize) {
    if (StatusCode error = nullError(pSrc, pDst) ?: sizeError(roiSize)) {
        return error;
    }
    regionOf(pixels<from>(pSrc), srcStep, pixels<to>(pDst), dstStep, roiSize)
        .forEachRow([](auto* src, auto* dst, int64_t n) {
            for (int64_t i = 0; i < n; ++i) {
                __builtin_memcpy(dst + i, src + i, 3 * sizeof(T));
            }
        });
    return vekStsNoErr;
}

const CopyKernels* copyKernels() {
    static constexpr CopyKernels kernels = {
        rowsOf<uint8_t>,
        rowsOf<uint16_t>,
        rowsOf<int32_t>,
        copyColours<4, 3, uint8_t>,
        copyColours<4, 3, uint16_t>,
        copyColours<3, 4, uint16_t>,
    };
    return &kernels;
}

} // namespace zelto::LEVEL
