// Nearest neighbour: a pixel becomes the source pixel that its centre falls on.
#include "image/resize/gather.h"
#include "image/resize/kernels.h"
#include "image/resize/resize.h"
#include "level/arena.h"
#include "level/constants.h"

#include <algorithm>

namespace zelto::LEVEL {

// `i` counts from the start of the rectangle. The small subtraction sends a centre on the border
// of two pixels to the lower one: at invFactor 2 and offset 0, pixel 0 has its centre at 1.0 and
// takes source pixel 0. Limiting happens before the conversion, as a double out of int32_t's range
// has no defined result.
static int32_t nearestPixel(const ResizeAxis& axis, int64_t i) {
    const double place = ((double(axis.first + i) + 0.5) * axis.invFactor + axis.offset) - 1e-10;
    return int32_t(place > 0 ? place < axis.size - 1 ? place : axis.size - 1 : 0);
}

template <class T, Layout layout>
static void copyOneByOne(const T* row, const int32_t* pixels, T* dst, int64_t count) {
    auto pixel = [&](int64_t i) { return row + int64_t(pixels[i]) * layout.channels; };
    int64_t i = 0;
    // Pixels of four bytes, whatever their type, are moved as one integer each.
    if constexpr (sizeof(T) * layout.channels == 4) {
        for (; i + 4 <= count; i += 4) { // and stored together, which is 1.5 times as fast
            const u32x4 four = {load<uint32_t>(pixel(i)), load<uint32_t>(pixel(i + 1)),
                                load<uint32_t>(pixel(i + 2)), load<uint32_t>(pixel(i + 3))};
            storePixels<layout>(dst + i * layout.channels, Vector<T>(four), lanesOf<Vector<T>>);
        }
    }
    for (; i < count; ++i) {
        // Copies the used channels only, so that an alpha in the destination stays.
        __builtin_memcpy(elements(dst + i * layout.channels), elements(pixel(i)), layout.used() * sizeof(T));
    }
}

// From a row to the next one that is read, and to the next one that is written.
struct NextRow {
    // In bytes, for prefetching; the source distance is 0 if the same row is read again.
    int64_t srcDistance, dstDistance;
};

// `starts` and `places` hold one entry for each 16 bytes written: where the window begins in the
// row, and which of its bytes go where. A lane is a byte here, so the counts given to storePixels
// are bytes too.
template <Layout layout, int vectors, bool askEarly>
[[gnu::always_inline]] static inline void copyByWindows(const uint8_t* row, const u8x16* places,
                                                        const int32_t* starts, uint8_t* dst, int64_t bytes,
                                                        NextRow next) {
    for (; bytes >= 16; bytes -= 16, dst += 16) {
        const uint8_t* const window = row + *starts++;
        if (askEarly) {
            __builtin_prefetch(window + next.srcDistance);
            __builtin_prefetch(dst + next.dstDistance);
        }
        storePixels<layout>(dst, gather<vectors>(window, *places++), 16);
    }
    // The loop has left both pointers at the entry of the unfinished group.
    if (bytes > 0) {
        storePixels<layout>(dst, gather<vectors>(row + *starts, *places), int(bytes));
    }
}

// Calls copyRow(src, dst, next) for the rows of a strip. A function of its own for each way to copy, so that
// little has to be done for short rows.
template <class T, Layout layout, class CopyRow>
[[gnu::noinline]] static void copyRows(const ResizeState& state, int64_t left, int64_t count,
                                       CopyRow copyRow) {
    forEachPlane<T, layout>(state, [&](const Region<T>& image) {
        // No row has the number -1, so the first one is read from the source.
        int32_t row = nearestPixel(state.y, 0), latest = -1;
        for (int64_t y = 0; y < image.height; ++y) {
            T* const dst = image.dstRow(y) + left * layout.channels;
            // After the last row this asks for one more, which nearestPixel keeps within the
            // source; it serves as a hint only.
            const int32_t next = nearestPixel(state.y, y + 1);
            // When enlarging, the row above already holds the same pixels. With an alpha to keep
            // this isn't possible, because memcpy would bring along the alpha of the row above.
            if (row == latest && !layout.keepsAlpha) {
                __builtin_memcpy(elements(dst), elements(rowAt(dst, image.dstStep, -1)),
                                 count * layout.channels * sizeof(T));
            } else {
                copyRow(image.srcRow(row), dst, NextRow{(next - row) * image.srcStep, image.dstStep});
            }
            latest = row;
            row = next;
        }
    });
}

template <class T, Layout layout>
void resizeNearest(const ResizeState& state) {
    constexpr int pixelSize = sizeof(T) * layout.channels;
    constexpr bool canShuffle = targetLevel >= levelU8 && sizeof(T) == 1 && layout.channels != 3;
    // A strip goes through all rows before the next one begins. Where bytes are shuffled, its
    // length is a multiple of 16 bytes, so that only the last strip can end in an unfinished
    // group.
    constexpr int stripSize = 16384, strip = stripSize / pixelSize; // memory likes long rows best
    constexpr int together = canShuffle ? 16 / pixelSize : 1;
    // findWindows gets whole groups this way: 21 one-byte pixels are padded to 32, and the added
    // entries repeat the last column.
    const int64_t width = state.x.count, padded = (width + together - 1) / together * together;
    int32_t* const pixels = Arena(state.buffer).take<int32_t>(padded);
    for (int64_t i = 0; i < padded; ++i) {
        pixels[i] = nearestPixel(state.x, std::min(i, width - 1));
    }
    u8x16 places[canShuffle ? stripSize / 16 : 1];
    int32_t starts[canShuffle ? stripSize / 16 : 1];
    for (int64_t left = 0; left < width; left += strip) {
        const int32_t* const columns = pixels + left;
        const int count = int(std::min<int64_t>(strip, width - left));
        if constexpr (canShuffle) {
            // The columns are the same in every row, so the windows are found once for a strip.
            const int vectors = findWindows<pixelSize, pixelSize>(
                columns, count, int64_t(state.x.size) * pixelSize, places, starts);
            auto copy = [&](auto ofWindow, auto askEarly) {
                // The arrays are captured by reference, or each closure would copy up to 20 KB.
                copyRows<T, layout>(state, left, count,
                                    [=, &places, &starts](const T* src, T* dst, NextRow next) {
                                        copyByWindows<layout, ofWindow, askEarly>(src, places, starts, dst,
                                                                                  count * pixelSize, next);
                                    });
            };
            // In pictures larger than the caches the processor doesn't foresee the rows to come: asked for
            // early, they come up to twice as fast. Otherwise asking costs a tenth.
            const bool isLarge = state.y.size * state.srcStep > 1 << 24;
            const bool done = withConstant<1, 2, 3>(vectors, [&](auto ofWindow) {
                isLarge ? copy(ofWindow, std::true_type()) : copy(ofWindow, std::false_type());
            });
            // If no window of one to three vectors will do, the strip is copied pixel by pixel
            // below.
            if (done) {
                continue;
            }
        }
        copyRows<T, layout>(state, left, count, [=](const T* src, T* dst, NextRow) {
            copyOneByOne<T, layout>(src, columns, dst, count);
        });
    }
}

template void resizeNearest<uint8_t, C1>(const ResizeState&);
template void resizeNearest<uint8_t, AC4>(const ResizeState&);

const ResizeOfAllTypes* nearestKernels() {
    static constexpr auto kernels = ResizeOfAllTypes::from([]<class T>() -> ResizeKernelsOf<T> {
        return {{resizeNearest<T, C1>, resizeNearest<T, C3>, resizeNearest<T, C4>, resizeNearest<T, AC4>}};
    });
    return &kernels;
}

} // namespace zelto::LEVEL
