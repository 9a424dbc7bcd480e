// Regions of images: rows at byte distances that may be any number, counted in 64 bits.
#pragma once

#include "level/checks.h"
#include "simd/map.h"

#include <type_traits>

namespace zelto::LEVEL {

// How the pixels of an image lie in memory, by the names that exports have for it.
struct Layout {
    int channels;
    bool keepsAlpha = false; // the destination's fourth channel stays as it is

    constexpr int used() const { return channels - keepsAlpha; } // channels that get results
};
constexpr Layout C1 = {1}, C3 = {3}, C4 = {4}, AC4 = {4, true};

// The start of row y; a negative y leads above the region.
template <class T>
[[gnu::always_inline]] inline T* rowAt(T* pixels, int64_t step, int64_t y) {
    using Byte = std::conditional_t<std::is_const_v<T>, const char, char>;
    return reinterpret_cast<T*>(reinterpret_cast<Byte*>(pixels) + y * step);
}

// The step of a function that advances by whole elements.
template <class T>
[[gnu::always_inline]] inline int64_t wholeElements(int64_t step) {
    return step & -int64_t(sizeof(T));
}

// A pixel of interleaved channels at any address, for regions that are walked pixel by pixel.
template <class T, int count>
struct [[gnu::packed, gnu::may_alias]] Pixel {
    T channels[count];
};

template <int count, class T>
[[gnu::always_inline]] inline auto* pixels(T* p) {
    using P = Pixel<std::remove_const_t<T>, count>;
    return reinterpret_cast<std::conditional_t<std::is_const_v<T>, const P, P>*>(p);
}

// v with the alpha of old, where pixels have four channels.
template <class V>
[[gnu::always_inline]] inline V keepAlpha(V v, V old) {
    if constexpr (std::is_floating_point_v<LaneOf<V>>) {
        Vector<int32_t, lanesOf<V>> isAlpha = {};
        for (int i = 3; i < lanesOf<V>; i += 4) {
            isAlpha[i] = -1;
        }
        return isAlpha ? old : v;
    } else {
        using Pixel = std::conditional_t<sizeof(LaneOf<V>) == 1, uint32_t, uint64_t>;
        using Pixels = Vector<Pixel, sizeof(V) / sizeof(Pixel)>;
        const V alpha = V(broadcast<Pixels>(Pixel(-1) << 24 * sizeof(LaneOf<V>)));
        return (v & ~alpha) | (old & alpha);
    }
}

// Stores pixels, of which alpha may have to stay.
template <class T, class V, class Lanes = AllLanes<V>>
[[gnu::always_inline]] inline void storeByLayout(T* p, V v, Layout layout, Lanes lanes = {}) {
    lanes.store(p, layout.keepsAlpha ? keepAlpha(v, lanes.load(p)) : v);
}

// A region of a source and the one of a destination that it goes to. `width` counts elements.
template <class S, class D = S>
struct Region {
    const S* src;
    int64_t srcStep;
    D* dst;
    int64_t dstStep;
    int64_t width, height;

    [[gnu::always_inline]] const S* srcRow(int64_t y) const { return rowAt(src, srcStep, y); }
    [[gnu::always_inline]] D* dstRow(int64_t y) const { return rowAt(dst, dstStep, y); }

    // The rows from y on, `most` of them.
    [[gnu::always_inline]] Region rows(int64_t y, int64_t most = INT64_MAX) const {
        return {srcRow(y), srcStep, dstRow(y), dstStep, width, min(most, height - y)};
    }

    // `count` elements of each row, from element `left` on.
    [[gnu::always_inline]] Region columns(int64_t left, int64_t count) const {
        return {src + left, srcStep, dst + left, dstStep, count, height};
    }

    // The destination as its own source.
    [[gnu::always_inline]] Region<D> inPlace() const { return {dst, dstStep, dst, dstStep, width, height}; }

    // Calls row(src, dst, elements) for each row. Images without gaps between their rows are one long row, so
    // that short rows cost nothing.
    template <class Row>
    [[gnu::always_inline]] void forEachRow(Row row) const {
        const bool isOneRow = srcStep == width * int64_t(sizeof(S)) && dstStep == width * int64_t(sizeof(D));
        const int64_t length = isOneRow ? width * height : width, count = isOneRow ? 1 : height;
        for (int64_t y = 0; y < count; ++y) {
            row(srcRow(y), dstRow(y), length);
        }
    }

    // Calls strip(region) for parts of at most `most` elements a row, so that what is kept of a row stays in
    // the cache.
    template <class Strip>
    [[gnu::always_inline]] void inStrips(int64_t most, Strip strip) const {
        for (int64_t left = 0; left < width; left += most) {
            strip(columns(left, min(most, width - left)));
        }
    }
};

// That of an export's images.
template <class S, class D>
[[gnu::always_inline]] inline Region<S, D> regionOf(const S* pSrc, int64_t srcStep, D* pDst, int64_t dstStep,
                                                    RegionSize size, Layout layout = C1) {
    return {pSrc, srcStep, pDst, dstStep, int64_t(layout.channels) * size.width, size.height};
}

// An export that works in place, by the function that takes an image to another one.
template <auto function, class T, class... Parameters>
static StatusCode inPlace(T* pSrcDst, int32_t srcDstStep, Parameters... parameters) {
    return function(pSrcDst, srcDstStep, pSrcDst, srcDstStep, parameters...);
}

// Asks for n elements of a row before they are needed: the processor foresees badly what lies in its slower
// caches. There may be no such row.
template <class T>
[[gnu::always_inline]] inline void prefetch(const T* row, int64_t n) {
    for (int64_t i = 0; i < n; i += 64 / sizeof(T)) {
        __builtin_prefetch(row + i);
    }
}

// Where the window of a region's first pixel begins, if the pixel lies under the mask's anchor.
template <Layout layout, class T>
[[gnu::always_inline]] inline const T* windowStart(const T* src, int64_t srcStep, RegionPoint anchor) {
    return rowAt(src, srcStep, -int64_t(anchor.y)) - int64_t(anchor.x) * layout.channels;
}

[[gnu::always_inline]] inline StatusCode windowError(RegionSize mask, RegionPoint anchor) {
    return errorIf(mask.width < 1 || mask.height < 1, vekStsMaskSizeErr)
               ?: errorIf(anchor.x < 0 || anchor.y < 0 || anchor.x >= mask.width || anchor.y >= mask.height,
                          vekStsAnchorErr);
}

} // namespace zelto::LEVEL
