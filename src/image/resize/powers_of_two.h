// Reducing floats of one channel by area, where boxes are 2, 4, 8 or 16 pixels wide and high: their sums have
// orders of their own.
#pragma once

#include "image/resize/kernels.h"
#include "image/resize/resize.h"

#include <algorithm>
#include <bit>
#include <cmath>

namespace zelto::LEVEL {

inline bool isPowerOfTwo(const ResizeAxis& axis, int64_t firstLine) {
    const double start = double(axis.first) * axis.invFactor + axis.offset;
    const int ratio = int(std::min(axis.invFactor, 32.0));
    return (ratio == 2 || ratio == 4 || ratio == 8 || ratio == 16) && firstLine >= 0 &&
           std::ceil(start + axis.count * axis.invFactor - 1e-10) <= axis.size;
}

// The sum of two halves that are added up alike.
template <int count, class Term>
[[gnu::always_inline]] inline auto sumHalves(Term term, int first = 0) {
    if constexpr (count == 1) {
        return term(first);
    } else {
        return sumHalves<count / 2>(term, first) + sumHalves<count / 2>(term, first + count / 2);
    }
}

// Reduces by boxes of width x height pixels. Above the baseline squares are added up otherwise than
// rectangles.
template <int width, int height>
void superBox(const float* pSrc, float* pDst, int32_t srcStep, int32_t dstStep, int32_t srcWidth,
              int32_t dstHeight, double superScale) {
    constexpr bool isSquare = width == height && targetLevel > levelMx;
    constexpr int lanes = width < 4 ? width : 4, vectors = width / lanes;
    using V = Vector<float, lanes>;
    const int64_t count = srcWidth / width;
    for (int64_t y = 0; y < dstHeight; ++y) {
        for (int64_t x = 0; x < count; ++x) {
            // The last of an odd number of squares is added up like larger ones.
            const bool byHalves = isSquare && (width == 2 || (width == 4 && (x % 2 == 1 || x + 1 < count)));
            V columns[vectors];
            for (int k = 0; k < vectors; ++k) {
                auto row = [=](int64_t i) {
                    return load<V>(rowAt(pSrc, srcStep, y * height + i) + x * width + k * lanes);
                };
                V sums = isSquare ? row(0) : V{} + row(0);
                for (int i = 1; i < height; ++i) {
                    sums += row(i);
                }
                columns[k] = byHalves ? sumHalves<height>(row) : sums;
            }
            float mean;
            if (byHalves) {
                mean = sumHalves<lanes>([&](int i) { return columns[0][i]; }) / (width * height);
            } else if constexpr (isSquare && width > 2) {
                const V sums = sumHalves<vectors>([&](int k) { return columns[k]; });
                mean = ((sums[0] + sums[2]) + (sums[1] + sums[3])) / (width * height);
            } else {
                float sum = columns[0][0];
                for (int i = 1; i < width; ++i) {
                    sum += columns[i / lanes][i % lanes];
                }
                mean = float(sum * superScale);
            }
            store(rowAt(pDst, dstStep, y) + x, mean);
        }
    }
}

// By width, then by height.
inline constexpr SuperBox superPow2Table[] = {
    superBox<2, 2>,  superBox<2, 4>,  superBox<2, 8>,  superBox<2, 16>, //
    superBox<4, 2>,  superBox<4, 4>,  superBox<4, 8>,  superBox<4, 16>, //
    superBox<8, 2>,  superBox<8, 4>,  superBox<8, 8>,  superBox<8, 16>, //
    superBox<16, 2>, superBox<16, 4>, superBox<16, 8>, superBox<16, 16>,
};

// Resizes from (column, row) of the source on. False where boxes have other sizes or reach beyond the image.
inline bool resizeByPowersOfTwo(const ResizeState& state, int64_t column, int64_t row) {
    if (!isPowerOfTwo(state.x, column) || !isPowerOfTwo(state.y, row)) {
        return false;
    }
    const uint32_t width = uint32_t(state.x.invFactor), height = uint32_t(state.y.invFactor);
    const SuperBox resize = superPow2Table[4 * std::countr_zero(width / 2) + std::countr_zero(height / 2)];
    forEachPlane<float, C1>(state, [&](const Region<float>& image) {
        resize(image.srcRow(row) + column, image.dst, int32_t(image.srcStep), int32_t(image.dstStep),
               int32_t(width * image.width), int32_t(image.height), state.superScale);
    });
    return true;
}

} // namespace zelto::LEVEL
