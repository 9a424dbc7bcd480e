#include "core/memory.h"
#include "image/region.h"
#include "simd/map.h"

#include <algorithm>

namespace zelto::LEVEL {

enum Morphology { dilate, erode };

template <Morphology operation, class V>
[[gnu::always_inline]] static inline V extreme(V a, V b, V c) {
    return operation == dilate ? max(max(a, b), c) : min(min(a, b), c);
}

// Extremes of 3x3 pixels. `rows` has room for two rows: the extremes of each three pixels in the last two
// source rows. Since no source row is read again, the destination may be the source.
template <Morphology operation, int channels, class T>
static void region3x3(const T* src, int64_t srcStep, T* dst, int64_t dstStep, int64_t len, int64_t height,
                      T* rows, int64_t distance) {
    using V = Vector<T>;
    for (int64_t y = -1; y <= height; ++y) {
        const T* row = rowAt(src, srcStep, y);
        T* result = rowAt(dst, dstStep, y - 1);
        T* oldest = rows + (y & 1) * distance;
        const T* previous = rows + (~y & 1) * distance;
        forEachVector<lanesOf<V>>(len, [&] [[gnu::always_inline]] (int64_t x, int count) {
            const V threePixels =
                extreme<operation>(loadUpTo<V>(row + x - channels, count), loadUpTo<V>(row + x, count),
                                   loadUpTo<V>(row + x + channels, count));
            if (y > 0) {
                V v = extreme<operation>(load<V>(oldest + x), load<V>(previous + x), threePixels);
                if (channels == 4) {
                    v = keepAlpha(v, loadUpTo<V>(result + x, count));
                }
                storeUpTo(result + x, v, count);
            }
            store(oldest + x, threePixels);
        });
    }
}

template <int channels, class T>
static StatusCode strideError(int64_t srcStep, int64_t dstStep, RegionSize roiSize) {
    constexpr int64_t pixelBytes = channels * sizeof(T);
    return errorIf(srcStep < (int64_t(roiSize.width) + 2) * pixelBytes ||
                       dstStep < roiSize.width * pixelBytes,
                   vekStsStrideErr);
}

// Rows a multiple of 4096 bytes apart slow each other down.
constexpr int64_t rowGap = 64;

template <Morphology operation, int channels, class T>
static StatusCode filter3x3(const T* pSrc, int32_t srcStep, T* pDst, int32_t dstStep, RegionSize roiSize) {
    if (StatusCode error = nullError(pSrc, pDst) ?: stepError(srcStep, dstStep) ?: sizeError(roiSize)
                                                ?: strideError<channels, T>(srcStep, dstStep, roiSize)) {
        return error;
    }
    constexpr int64_t strip = 8192 / sizeof(T);
    T rows[2 * (strip + rowGap)];
    const int64_t len = int64_t(roiSize.width) * channels;
    for (int64_t left = 0; left < len; left += strip) {
        region3x3<operation, channels>(pSrc + left, srcStep, pDst + left, dstStep,
                                       std::min(strip, len - left), roiSize.height, rows, strip + rowGap);
    }
    return vekStsNoErr;
}

template <Morphology operation, int channels, class T>
static StatusCode filter3x3(T* pSrcDst, int32_t srcDstStep, RegionSize roiSize) {
    if (StatusCode error = nullError(pSrcDst) ?: stepError(srcDstStep) ?: sizeError(roiSize)
                                             ?: strideError<channels, T>(srcDstStep, srcDstStep, roiSize)) {
        return error;
    }
    const int64_t len = int64_t(roiSize.width) * channels, distance = len + rowGap;
    const Scratch<T> rows(2 * distance);
    if (!rows) {
        return vekStsMemAllocErr;
    }
    region3x3<operation, channels>(pSrcDst, srcDstStep, pSrcDst, srcDstStep, len, roiSize.height, rows.data(),
                                   distance);
    return vekStsNoErr;
}

IMAGE_EXPORT(vekiDilate3x3_8u_C1R, uint8_t, uint8_t, filter3x3<dilate, 1>)
IMAGE_EXPORT(vekiDilate3x3_8u_AC4R, uint8_t, uint8_t, filter3x3<dilate, 4>)
IMAGE_EXPORT(vekiDilate3x3_16u_C1R, uint16_t, uint16_t, filter3x3<dilate, 1>)
IMAGE_EXPORT(vekiErode3x3_8u_C1R, uint8_t, uint8_t, filter3x3<erode, 1>)
IMAGE_EXPORT(vekiErode3x3_8u_AC4R, uint8_t, uint8_t, filter3x3<erode, 4>)
IMAGE_EXPORT(vekiErode3x3_16u_C1R, uint16_t, uint16_t, filter3x3<erode, 1>)

#define IN_PLACE(name, T, ...)                                                                               \
    StatusCode name(T* pSrcDst, int32_t srcDstStep, RegionSize roiSize) {                                    \
        return __VA_ARGS__(pSrcDst, srcDstStep, roiSize);                                                    \
    }
IN_PLACE(vekiDilate3x3_8u_C1IR, uint8_t, filter3x3<dilate, 1>)
IN_PLACE(vekiDilate3x3_8u_AC4IR, uint8_t, filter3x3<dilate, 4>)
IN_PLACE(vekiDilate3x3_16u_C1IR, uint16_t, filter3x3<dilate, 1>)
IN_PLACE(vekiErode3x3_8u_C1IR, uint8_t, filter3x3<erode, 1>)
IN_PLACE(vekiErode3x3_8u_AC4IR, uint8_t, filter3x3<erode, 4>)
IN_PLACE(vekiErode3x3_16u_C1IR, uint16_t, filter3x3<erode, 1>)

} // namespace zelto::LEVEL
