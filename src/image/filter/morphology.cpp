// The largest or the smallest of 3 x 3 pixels.
#include "core/memory.h"
#include "image/filter/kernels.h"
#include "image/kept_rows.h"
#include "image/region.h"
#include "simd/map.h"

#include <algorithm>

namespace zelto::LEVEL {

enum Morphology { dilate, erode };

// The operation is a template argument, so each instance compiles to two maximums or two minimums
// without a branch per vector.
template <Morphology operation, class V>
[[gnu::always_inline]] static inline V extreme(V a, V b, V c) {
    return operation == dilate ? max(max(a, b), c) : min(min(a, b), c);
}

// Extremes of 3x3 pixels. Those of each three pixels in the last two source rows are kept. Since no source
// row is read again, the destination may be the source.
template <Morphology operation, Layout layout, class T>
static void region3x3(const Region<T>& region, const KeptRows<T>& kept) {
    using V = Vector<T>;
    // Starts one row above the region and ends one row below it. Row y completes the window of
    // result row y - 1: at y = 1, rows -1, 0 and 1 give result row 0.
    for (int64_t y = -1; y <= region.height; ++y) {
        const T* row = region.srcRow(y);
        T* result = region.dstRow(y - 1);
        T* oldest = kept[y + 1];
        const T* previous = kept[y + 2];
        forEachVector<V>(region.width, [&] [[gnu::always_inline]] (int64_t x, auto lanes) {
            // Neighbours of the same channel lie layout.channels elements apart. The extreme of
            // nine pixels is that of three row extremes, so each row's triple is worked out once
            // and serves up to three result rows.
            const V threePixels =
                extreme<operation>(lanes.load(row + x - layout.channels), lanes.load(row + x),
                                   lanes.load(row + x + layout.channels));
            // At y = -1 and y = 0 the kept rows are still being filled, and there is no result row
            // to write.
            if (y > 0) {
                storeByLayout(result + x,
                              extreme<operation>(load<V>(oldest + x), load<V>(previous + x), threePixels),
                              layout, lanes);
            }
            // Must follow the loads above, as it replaces row y - 2, which no later result needs.
            // It stores a whole vector whatever lanes covers, so a kept row needs room for one at
            // the last x.
            store(oldest + x, threePixels);
        });
    }
}

template <Morphology operation, Layout layout, class T>
static StatusCode filter3x3(const T* pSrc, int32_t srcStep, T* pDst, int32_t dstStep, RegionSize roiSize) {
    const int64_t width = int64_t(roiSize.width) * layout.channels;
    // The first error found is returned. A source row must also hold a pixel on either side: 10
    // pixels of 16-bit C1 need a srcStep of 24 bytes, but a dstStep of 20.
    if (StatusCode error = nullError(pSrc, pDst) ?: stepError(srcStep, dstStep) ?: sizeError(roiSize)
                           ?: errorIf(srcStep < (width + 2 * layout.channels) * int64_t(sizeof(T)) ||
                                          dstStep < width * int64_t(sizeof(T)),
                                      vekStsStrideErr)) {
        return error;
    }
    const Region<T> region = regionOf(pSrc, srcStep, pDst, dstStep, roiSize, layout);
    if (pSrc == pDst) { // strips would read what their neighbours have written
        const KeptRowsSize<T> size(2, width);
        const Scratch<T> memory(size.elements);
        if (!memory) {
            return vekStsMemAllocErr;
        }
        region3x3<operation, layout>(region, KeptRows<T>(memory.data(), size));
        return vekStsNoErr;
    }
    // A kept row of a strip takes 8192 bytes for either pixel type, which bounds the array on the
    // stack however wide the image is.
    constexpr int64_t strip = 8192 / sizeof(T);
    constexpr KeptRowsSize<T> size(2, strip);
    T memory[size.elements];
    const KeptRows<T> kept(memory, size);
    // The strips can share the kept rows, because each call refills both before it reads them.
    region.inStrips(strip, [&](const Region<T>& part) { region3x3<operation, layout>(part, kept); });
    return vekStsNoErr;
}

// The pixel type is deduced from the declared function here, but must be spelled out inside
// inPlace, where nothing gives it.
EXPORT(vekiDilate3x3_8u_C1R) = filter3x3<dilate, C1>;
EXPORT(vekiDilate3x3_8u_AC4R) = filter3x3<dilate, AC4>;
EXPORT(vekiDilate3x3_16u_C1R) = filter3x3<dilate, C1>;
EXPORT(vekiDilate3x3_8u_C1IR) = inPlace<filter3x3<dilate, C1, uint8_t>>;
EXPORT(vekiDilate3x3_8u_AC4IR) = inPlace<filter3x3<dilate, AC4, uint8_t>>;
EXPORT(vekiDilate3x3_16u_C1IR) = inPlace<filter3x3<dilate, C1, uint16_t>>;
EXPORT(vekiErode3x3_8u_C1R) = filter3x3<erode, C1>;
EXPORT(vekiErode3x3_8u_AC4R) = filter3x3<erode, AC4>;
EXPORT(vekiErode3x3_16u_C1R) = filter3x3<erode, C1>;
EXPORT(vekiErode3x3_8u_C1IR) = inPlace<filter3x3<erode, C1, uint8_t>>;
EXPORT(vekiErode3x3_8u_AC4IR) = inPlace<filter3x3<erode, AC4, uint8_t>>;
EXPORT(vekiErode3x3_16u_C1IR) = inPlace<filter3x3<erode, C1, uint16_t>>;

// The order must match the fields of Layouts: all four functions have the same type, so the
// compiler wouldn't notice a swap.
template <Morphology operation, class T>
constexpr Layouts<T> everyLayout = {filter3x3<operation, C1, T>, filter3x3<operation, C3, T>,
                                    filter3x3<operation, C4, T>, filter3x3<operation, AC4, T>};

template <class T>
constexpr MorphologyOf<T> morphologyOf = {everyLayout<dilate, T>, everyLayout<erode, T>};

const MorphologyKernels* morphologyKernels() {
    static constexpr MorphologyKernels kernels = {morphologyOf<uint8_t>, morphologyOf<uint16_t>};
    return &kernels;
}

} // namespace zelto::LEVEL
