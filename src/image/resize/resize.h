// Resizing: what a call comes to, and the functions that fill its rectangle.
#pragma once

#include "image/region.h"

namespace zelto::LEVEL {

// The columns or rows of a call.
struct ResizeAxis {
    int32_t size;             // of the whole source
    int64_t first;            // of those in the destination that are written
    int32_t count;            // of them
    double invFactor, offset; // from the destination to the source
    double min, max;          // where the source region lies in the destination

    // The place of a destination pixel's centre in the source; a whole number is the centre of a source
    // pixel. i counts from the first one written.
    [[gnu::always_inline]] double centre(int64_t i) const {
        return ((double(first + i) + 0.5) * invFactor - 0.5) + offset;
    }
};

// The source pixel at or before s, and how far behind it s lies. Positions may be absurd: at most one pixel
// outside.
struct SourcePlace {
    int32_t pixel;
    double fraction;

    [[gnu::always_inline]] SourcePlace(double s, int32_t size) {
        const double whole = __builtin_floor(s);
        pixel = int32_t(whole > -1 ? whole < size - 1 ? whole : size - 1 : -1);
        fraction = s - whole < 1 ? s - whole : 0;
    }
};

// A checked call. Images of several planes share all but the addresses.
struct ResizeState {
    ResizeAxis x, y;
    int32_t mode;
    double superScale; // of a box's sum
    uint8_t* buffer;   // the caller's
    int planes;
    const void* src[4];
    void* dst[4]; // the first pixels that are written
    int64_t srcStep, dstStep;

    // Calls fill(image) for each plane. srcRow(y) is a row of the whole source, dstRow(y) one of those that
    // are written, and `width` counts the elements written in each.
    template <class T, Layout layout, class Fill>
    [[gnu::always_inline]] void forEachPlane(Fill fill) const {
        for (int i = 0; i < planes; ++i) {
            fill(Region<T>{static_cast<const T*>(src[i]), srcStep, static_cast<T*>(dst[i]), dstStep,
                           int64_t(x.count) * layout.channels, y.count});
        }
    }
};

// These fill the rectangle of a call.
template <class T, Layout layout>
void resizeByNearest(const ResizeState&);
template <class T, Layout layout>
void resizeByLinear(const ResizeState&);
template <class T, Layout layout>
void resizeByCubic(const ResizeState&); // four kernels, as the mode says
template <class T, Layout layout>
void resizeByLanczos(const ResizeState&);
template <class T, Layout layout>
void resizeByArea(const ResizeState&);

// At half the size a pixel is often the plain mean of four, from (column, row) of the source on: by area, and
// by linear where centres lie between pixels. False when it isn't so.
template <class T, Layout layout>
bool resizeByHalves(const ResizeState&, int64_t column, int64_t row);

} // namespace zelto::LEVEL
