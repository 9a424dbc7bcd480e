// The cubic through four pixels by its differences: from a fraction for each column and row instead of
// weights. The caller sees to it that all four lie in the source.
#include "image/resize/kernels.h"
#include "image/resize/resize.h"
#include "image/resize/ring.h"

#include <algorithm>

namespace zelto::LEVEL {

// The cubic through four values, at `t` behind the second one. Some results are found one at a time, the
// others in blocks, in another order: `Form` tells.
enum Form { singleAcross, singleDown, block };

// Factors of Newton's forward differences, with the first pixel at 0 and the wanted place at a = 1
// + t. For t = 0.5 they are a = 1.5, b = 0.375 and c = -0.0625; the values 0, 1, 4, 9 have the
// differences 1, 2, 0 and give 0 + 1.5 + 0.75 = 2.25.
struct Cubic {
    float a, b, c, blockC;

    Cubic() = default;
    // b is made from a, and c and blockC from b, so the fields have to stay declared in this
    // order. blockC multiplies by a float just below a third instead of dividing by 3, so it can
    // differ from c in the last bits.
    explicit Cubic(float t)
        : a(1 + t), b(t * a * 0.5f), c((t - 1) * b / 3), blockC((t - 1) * 0x1.555554p-2f * b) {}

    // All forms are the same polynomial and differ only in how they round. Regrouping a sum or
    // sharing the differences between forms would change results in the last bits.
    template <Form form>
    float through(float p, float q, float r, float s) const {
        const float d1 = q - p;
        if constexpr (form == block) {
            const float d2 = (r - q) - d1, d3 = ((s - r) - r) + (q - d2);
            return (p + a * d1) + (b * d2 + blockC * d3);
        } else if constexpr (form == singleAcross) {
            const float d2 = (r - q) - d1, d3 = (((q - r) - r) + s) - d2;
            return targetLevel == levelE9 ? ((p + a * d1) + b * d2) + c * d3
                                          : ((p + c * d3) + b * d2) + a * d1;
        } else {
            const float d2 = (r - d1) - q, d3 = (((s - d2) - r) - r) + q;
            return targetLevel == levelE9 ? ((a * d1 + b * d2) + c * d3) + p
                                          : ((c * d3 + b * d2) + a * d1) + p;
        }
    }
};

template <class T, Form form>
static T rounded(float value) {
    // Floats leave as they are, so a cubic that overshoots its pixels stays outside their range.
    if constexpr (std::is_floating_point_v<T>) {
        return value;
    } else {
        // Blocks add in float, single values in double, since the second constant has no suffix.
        // The clamp is needed because the cubic overshoots: 0, 255, 255, 0 at t = 0.5 give
        // 286.875, which becomes 287 and then 255 for uint8_t. Its lower bound of 0 would cut off
        // negative values of a signed type.
        const int whole = form == block ? int(value + 0.50000012f) : int(value + 0.5000001);
        return T(std::clamp<int>(whole, 0, std::numeric_limits<T>::max()));
    }
}

// Serves rows as well as columns. `pixel` is the second of the four, so the taps go from pixel - 1
// to pixel + 2.
struct CubicColumn {
    int32_t pixel;
    Cubic cubic;

    CubicColumn() = default;
    CubicColumn(const ResizeAxis& axis, int64_t i) {
        const SourcePlace place(centreOf(axis, i), axis.size);
        pixel = place.pixel;
        cubic = Cubic(float(place.fraction));
    }
};

// Of `count` values from `first` on in a row of `all`, those that are found in blocks of four.
static int blockedOf(int64_t all, int64_t first, int count) {
    // Blocks are counted from the start of the whole row, not of the strip: of 1030 values 1028
    // are in blocks, so a strip of 6 from 1024 on has 4 of them. Past the last block the clamp
    // gives 0.
    return targetLevel == levelMx ? 0 : int(std::clamp<int64_t>(all / 4 * 4 - first, 0, count));
}

// Writes the used channels without gaps, `count` times layout.used() floats; resizeLagrangeV
// relies on this packing.
template <class T, Layout layout>
static void resizeLagrangeH(const T* row, const CubicColumn* columns, int count, int blocked, float* out) {
    for (int i = 0; i < count; ++i) {
        const Cubic& cubic = columns[i].cubic;
        const T* const pixel = row + int64_t(columns[i].pixel) * layout.channels;
        for (int c = 0; c < layout.used(); ++c) {
            auto value = [&](int k) { return float(load<T>(pixel + k * layout.channels + c)); };
            *out++ = i < blocked ? cubic.through<block>(value(-1), value(0), value(1), value(2))
                                 : cubic.through<singleAcross>(value(-1), value(0), value(1), value(2));
        }
    }
}

template <class T, Layout layout>
static void resizeLagrangeV(const float* const (&rows)[4], const Cubic& cubic, int count, int blocked,
                            T* dst) {
    constexpr int used = layout.used();
    for (int i = 0; i < count; ++i) {
        const float p = rows[0][i], q = rows[1][i], r = rows[2][i], s = rows[3][i];
        const T value = i < blocked ? rounded<T, block>(cubic.through<block>(p, q, r, s))
                                    : rounded<T, singleDown>(cubic.through<singleDown>(p, q, r, s));
        // Spreads the packed values over whole pixels again: with 3 of 4 channels used, value 7
        // goes to 2 * 4 + 1 = 9, and places 3, 7, 11 and so on are never written.
        store(dst + i / used * layout.channels + i % used, value);
    }
}

template <class T, Layout layout>
static void resizeRowsLagrangeCubic(const ResizeState& state) {
    // Strips bound the arrays on the stack: three used channels make 170 columns, or 510 of the
    // 512 floats.
    constexpr int used = layout.used(), room = 512, strip = room / used;
    constexpr bool singleRows = layout.keepsAlpha && sizeof(T) == 4;
    const int64_t width = state.x.count;
    CubicColumn columns[strip];
    using Ring = RowRing<float, 4>;
    constexpr auto ringSize = Ring::size(room);
    float filtered[ringSize.elements];
    Ring ring(filtered, ringSize);
    for (int64_t left = 0; left < width; left += strip) {
        const int count = int(std::min<int64_t>(strip, width - left));
        for (int i = 0; i < count; ++i) {
            columns[i] = {state.x, left + i};
        }
        // Of several channels whole pixels are blocks.
        const int blockedColumns =
            layout.channels > 1 && targetLevel > levelMx ? count : blockedOf(width, left, count);
        // Down the columns values count instead of pixels. With three channels and a width of 171,
        // the second strip begins at value 510 of 513, so two of its three values are in blocks.
        const int blockedValues = singleRows ? 0 : blockedOf(width * used, left * used, count * used);
        forEachPlane<T, layout>(state, [&](const Region<T>& image) {
            // Rows in the ring are told apart by srcY alone, so those of another plane or strip
            // must not be found again.
            ring.clear();
            for (int64_t y = 0; y < state.y.count; ++y) {
                const CubicColumn row(state.y, y);
                const float* rows[4];
                for (int k = 0; k < 4; ++k) {
                    const int32_t srcY = row.pixel - 1 + k;
                    // Four rows in succession get four different slots, 6 to 9 for example 2, 3, 0
                    // and 1, so none displaces another that `rows` already points to.
                    rows[k] = ring.find(srcY & 3, srcY, [&](float* out) {
                        resizeLagrangeH<T, layout>(image.srcRow(srcY), columns, count, blockedColumns, out);
                    });
                }
                resizeLagrangeV<T, layout>(rows, row.cubic, count * used, blockedValues,
                                           image.dstRow(y) + left * layout.channels);
            }
        });
    }
}

const ResizeOfMostTypes* lagrangeCubicKernels() {
    static constexpr auto kernels = ResizeOfMostTypes::from([]<class T>() -> ResizeKernelsOf<T> {
        return {{resizeRowsLagrangeCubic<T, C1>, resizeRowsLagrangeCubic<T, C3>,
                 resizeRowsLagrangeCubic<T, C4>, resizeRowsLagrangeCubic<T, AC4>}};
    });
    return &kernels;
}

} // namespace zelto::LEVEL
