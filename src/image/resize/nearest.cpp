// Nearest neighbour: a pixel becomes the source pixel that its centre falls on.
#include "image/resize/kernels.h"
#include "image/resize/resize.h"
#include "level/constants.h"

#include <algorithm>

namespace zelto::LEVEL {

static int32_t nearestPixel(const ResizeAxis& axis, int64_t i) {
    const double place = ((double(axis.first + i) + 0.5) * axis.invFactor + axis.offset) - 1e-10;
    return int32_t(place > 0 ? place < axis.size - 1 ? place : axis.size - 1 : 0);
}

// The source pixels of a strip of columns. Where they are close together, 16 bytes of a row come from up to
// three vectors side by side, a window, by one shuffle of each.
template <class T, Layout layout>
class NearestColumns {
public:
    static constexpr int pixelSize = sizeof(T) * layout.channels;
    static constexpr int most = std::min(4096, 16384 / pixelSize); // long rows: memory likes them best

    NearestColumns(const ResizeAxis& x, int64_t left) : count(int(std::min<int64_t>(most, x.count - left))) {
        for (int i = 0; i < count; ++i) {
            pixels[i] = nearestPixel(x, left + i);
        }
        if constexpr (targetLevel >= levelU8) {
            findWindows(int64_t(x.size) * pixelSize);
        }
    }

    int rowSize() const { return count * pixelSize; }

    void copyRow(const T* src, T* dst) const {
        withConstant<0, 1, 2, 3>(vectors, [&](auto ofWindow) { copyRow<ofWindow>(src, dst); });
    }

private:
    // Where in a source row the pixel lies that gives a byte of the result.
    int64_t pixelFor(int byte) const { return int64_t(pixels[byte / pixelSize]) * pixelSize; }

    void findWindows(int64_t srcRowSize) {
        int64_t widest = 0;
        for (int i = 0; i + 16 <= rowSize(); i += 16) {
            widest = std::max(widest, pixelFor(i + 15) + pixelSize - pixelFor(i));
        }
        const int needed = int(std::min<int64_t>((widest + 15) / 16, 4));
        if (needed > 3 || 16 * needed > srcRowSize) {
            return;
        }
        vectors = needed;
        for (int i = 0; i + 16 <= rowSize(); i += 16) {
            const int64_t start = std::min(pixelFor(i), srcRowSize - 16 * vectors);
            starts[i / 16] = start;
            for (int b = 0; b < 16; ++b) {
                const int place = int(pixelFor(i + b) - start) + (i + b) % pixelSize;
                for (int k = 0; k < vectors; ++k) {
                    shuffles[i / 16 * vectors + k][b] = int8_t(place / 16 == k ? place % 16 : -1); // -1: 0
                }
            }
        }
    }

    template <int windowVectors>
    void copyRow(const T* src, T* dst) const {
        constexpr int lanes = 16 / sizeof(T);
        int i = 0;
        for (; windowVectors > 0 && i + 16 <= rowSize(); i += 16) {
            const char* window = reinterpret_cast<const char*>(src) + starts[i / 16];
            u8x16 bytes{};
            for (int k = 0; k < windowVectors; ++k) {
                bytes |= shuffleBytes(load<u8x16>(window + 16 * k), shuffles[i / 16 * windowVectors + k]);
            }
            if constexpr (layout.keepsAlpha) {
                storePixels<layout>(dst + i / sizeof(T), Vector<T>(bytes), lanes);
            } else {
                store(dst + i / sizeof(T), bytes);
            }
        }
        for (int pixel = i / pixelSize; pixel < count; ++pixel) {
            __builtin_memcpy(dst + pixel * layout.channels, src + int64_t(pixels[pixel]) * layout.channels,
                             pixelSize - layout.keepsAlpha * sizeof(T));
        }
    }

    int count;
    int32_t pixels[most];
    int vectors = 0; // of a window
    int64_t starts[most * pixelSize / 16];
    i8x16 shuffles[most * pixelSize / 16 * 3];
};

template <class T, Layout layout>
void resizeNearest(const ResizeState& state) {
    using Columns = NearestColumns<T, layout>;
    for (int64_t left = 0; left < state.x.count; left += Columns::most) {
        const Columns columns(state.x, left);
        forEachPlane<T, layout>(state, [&](const Region<T>& image) {
            int32_t latest = -1;
            for (int64_t y = 0; y < image.height; ++y) {
                const int32_t row = nearestPixel(state.y, y);
                T* dst = image.dstRow(y) + left * layout.channels;
                if (row == latest && !layout.keepsAlpha) {
                    __builtin_memcpy(dst, rowAt(dst, image.dstStep, -1), columns.rowSize());
                } else {
                    columns.copyRow(image.srcRow(row), dst);
                }
                latest = row;
            }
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
