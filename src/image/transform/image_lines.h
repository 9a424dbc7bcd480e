// Lines of images as lanes: vectors that hold the same value of several rows or columns.
#pragma once

#include "image/region.h"
#include "simd/map.h"

namespace zelto::LEVEL {

// Loads pixels to calculate with. An alpha that has to stay may hold anything, so it counts as 0.
template <Layout layout, class V, class Lanes = AllLanes<V>>
[[gnu::always_inline]] inline V loadByLayout(const float* p, Lanes lanes = {}) {
    const V v = lanes.load(p);
    return layout.keepsAlpha ? keepAlpha(v, V{}) : v;
}

// Up to four floats.
[[gnu::always_inline]] inline f32x4 loadFew(const float* p, int count) {
    return count == 4 ? load<f32x4>(p) : loadPart<f32x4>(p, count);
}

[[gnu::always_inline]] inline void storeFew(float* p, f32x4 v, int count) {
    if (count == 4) {
        store(p, v);
    } else {
        storePart(p, v, count);
    }
}

// One or two vectors of four lanes as one vector, and back.
template <class V, class Quad>
[[gnu::always_inline]] inline V fromQuads(Quad quad) {
    if constexpr (lanesOf<V> == 8) {
        return __builtin_shufflevector(quad(0), quad(1), 0, 1, 2, 3, 4, 5, 6, 7);
    } else {
        return quad(0);
    }
}

template <class V, class Body>
[[gnu::always_inline]] inline void eachQuad(V v, Body body) {
    body(0, __builtin_shufflevector(v, v, 0, 1, 2, 3));
    if constexpr (lanesOf<V> == 8) {
        body(1, __builtin_shufflevector(v, v, 4, 5, 6, 7));
    }
}

// Calls body(load, store) for as many rows at a time as V holds. load(x, v, count) and store(x, v, count)
// move up to four pixels from x on; what load finds no pixels for becomes any number. The last rows may be
// taken more than once.
template <class V, Layout layout, class Body>
[[gnu::always_inline]] inline void forRowsAsLanes(const Region<float>& region, Body body) {
    constexpr int rows = lanesOf<V> / layout.channels;
    for (int64_t y = 0; y < region.height; y += rows) {
        const float* from[rows];
        float* to[rows];
        for (int i = 0; i < rows; ++i) {
            from[i] = region.srcRow(min(y + i, region.height - 1));
            to[i] = region.dstRow(min(y + i, region.height - 1));
        }
        auto load = [&](int64_t x, V(&v)[4], int count) {
#pragma GCC unroll 4
            for (int i = 0; i < 4; ++i) {
                v[i] = fromQuads<V>([&](int q) {
                    return layout.channels == 1
                               ? loadFew(from[(i + 4 * q) % rows] + x, count)
                               : loadByLayout<layout, f32x4>(from[q] + 4 * (x + min(i, count - 1)));
                });
            }
            if constexpr (layout.channels == 1) {
                transpose(v);
            }
        };
        auto store = [&](int64_t x, V(&v)[4], int count) {
            if constexpr (layout.channels == 1) {
                transpose(v);
            }
#pragma GCC unroll 4
            for (int i = 0; i < 4; ++i) {
                eachQuad(v[i], [&](int q, f32x4 quad) {
                    if constexpr (layout.channels == 1) {
                        storeFew(to[i + 4 * q] + x, quad, count);
                    } else if (i < count) {
                        storeByLayout(to[q] + 4 * (x + i), quad, layout);
                    }
                });
            }
        };
        body(load, store);
    }
}

// ---- Images of a single row or column ----

// Whether all values lie side by side.
template <Layout layout>
[[gnu::always_inline]] inline bool isDense(const Region<float>& image) {
    constexpr int64_t next = sizeof(float);
    return layout.channels == 1 && (image.height == 1 || (image.srcStep == next && image.dstStep == next));
}

// Calls body(src, dst) for the line of each channel. If the image isn't dense, both are `between`, where a
// line is brought together.
template <Layout layout, class Body>
static void forEachLine(const Region<float>& image, float* between, Body body) {
    if (isDense<layout>(image)) {
        body(image.src, image.dst);
        return;
    }
    constexpr int64_t pixel = layout.channels * sizeof(float);
    const bool isRow = image.height == 1;
    const int64_t length = isRow ? image.width / layout.channels : image.height;
    for (int c = 0; c < layout.used(); ++c) {
        for (int64_t i = 0; i < length; ++i) {
            between[i] = elements(rowAt(image.src + c, isRow ? pixel : image.srcStep, i))[0];
        }
        body(between, between);
        for (int64_t i = 0; i < length; ++i) {
            elements(rowAt(image.dst + c, isRow ? pixel : image.dstStep, i))[0] = between[i];
        }
    }
}

} // namespace zelto::LEVEL
