// Resizing: what the functions that fill the rectangle of a call have in common. resize.cpp checks the
// arguments, maps the source region onto the destination and calls one of them with a ResizeState.
//
// Each destination column and row takes some source pixels around the place of its centre, its taps, and
// weighs them. So a picture is resized along x first, then along y, and a source row that several destination
// rows need is filtered once and kept (ring.h). Taps outside the image read the pixel at its edge.
//
//     nearest.cpp        1 tap, copied
//     linear.cpp         2 taps
//     cubic_lanczos.cpp  4 or 6 taps, in floats: taps.h weighs them, row_filter.h filters rows and finds them
//                        again, tap_zones.h blends them, orders.h says in which order products are added
//     area.cpp           all pixels that the destination's pixel covers
//
// All are templates over the element type and the layout. Exports have uint8_t in C1 and AC4: what asks for
// any other serves functions that no export reaches. resize_any.cpp resizes those types and layouts,
// lagrange_cubic.cpp and lanczos_bordered.cpp are further methods.
#pragma once

#include "image/region.h"
#include "image/resize/state.h"
#include "simd/map.h"

namespace zelto::LEVEL {

// ---- Places ----------------------------------------------------------------------------------------------

// The place of a destination pixel's centre in the source; a whole number is the centre of a source pixel.
// i counts from the first one written.
[[gnu::always_inline]] inline double centreOf(const ResizeAxis& axis, int64_t i) {
    return ((double(axis.first + i) + 0.5) * axis.invFactor - 0.5) + axis.offset;
}

// The source pixel at or before s, and how far behind it s lies. Positions may be absurd: at most one pixel
// outside.
struct SourcePlace {
    int32_t pixel;
    double fraction;

    [[gnu::always_inline]] SourcePlace(double s, int32_t size) {
        const double whole = __builtin_floor(s);
        pixel = int32_t(whole > -1 ? whole < size - 1 ? whole : size - 1 : -1);
        fraction = s - whole <= 1 ? s - whole : 0;
    }
};

// ---- Pixels ----------------------------------------------------------------------------------------------

// Several channels take four lanes a pixel, whatever the layout, so that only what loads and stores pixels
// has to know it.
template <Layout layout>
constexpr int pixelLanes = layout.channels == 1 ? 1 : 4;

// A pixel of several channels, or four of one, as floats or integers of 32 bits. Nothing behind them is read.
template <class V, Layout layout, class T>
[[gnu::always_inline]] inline V loadPixel(const T* p) {
    if constexpr (layout.channels == 3) {
        T channels[4] = {};
        __builtin_memcpy(channels, elements(p), 3 * sizeof(T));
        return AllLanes<V>::load(channels);
    } else {
        return AllLanes<V>::load(p);
    }
}

// Writes the first `lanes` lanes to the pixels from dst on.
template <Layout layout, class T>
[[gnu::always_inline]] inline void storePixels(T* dst, Vector<T> v, int lanes) {
    constexpr int most = lanesOf<Vector<T>>;
    if constexpr (layout.channels == 3 || (layout.keepsAlpha && sizeof(T) == 4)) {
        for (int i = 0; i < lanes; i += 4) {
            __builtin_memcpy(elements(dst + i / 4 * layout.channels), reinterpret_cast<T*>(&v) + i,
                             3 * sizeof(T));
        }
    } else {
        if constexpr (layout.keepsAlpha) {
            v = keepAlpha(v, lanes < most ? loadPart<Vector<T>>(dst, lanes) : load<Vector<T>>(dst));
        }
        lanes < most ? storePart(dst, v, lanes) : store(dst, v);
    }
}

// Calls resize(image) for each plane. srcRow(y) is a row of the whole source, dstRow(y) one of those that are
// written, and `width` counts the elements written in each.
template <class T, Layout layout, class Resize>
[[gnu::always_inline]] inline void forEachPlane(const ResizeState& state, Resize resize) {
    for (int i = 0; i < state.planes; ++i) {
        resize(Region<T>{static_cast<const T*>(state.src[i]), state.srcStep, static_cast<T*>(state.dst[i]),
                         state.dstStep, int64_t(state.x.count) * layout.channels, state.y.count});
    }
}

// ---- Kernels ---------------------------------------------------------------------------------------------

// These fill the rectangle of a call.
template <class T, Layout layout>
void resizeNearest(const ResizeState&);
template <class T, Layout layout>
void resizeRowsLinear(const ResizeState&);
template <class T, Layout layout>
void resizeRowsCubic(const ResizeState&); // four kernels, as the mode says
template <class T, Layout layout>
void resizeRowsLanczos(const ResizeState&);
template <class T, Layout layout>
void resizeSuper(const ResizeState&);

} // namespace zelto::LEVEL
