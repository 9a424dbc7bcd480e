// Cubic and Lanczos kernels: which pixels make a column or row of the destination, and what each weighs.
#pragma once

#include "image/resize/resize.h"

#include <algorithm>
#include <utility>

namespace zelto::LEVEL {

template <int count>
struct Taps {
    int32_t first; // tap k reads pixel first + k, or the nearest of the image
    float weights[count];

    bool reachBefore() const { return first < 0; }
    bool reachBehind(int32_t size) const { return first + count > size; }

    // Taps on an edge pixel become one, the outermost, with the sum of their weights.
    void mergeAtEdges(int32_t size) {
        for (int k = 1; k <= -first; ++k) {
            weights[0] += std::exchange(weights[k], 0.0f);
        }
        const int edge = std::min(size - 1 - first, count - 1);
        for (int k = edge + 1; k < count; ++k) {
            weights[edge] += std::exchange(weights[k], 0.0f);
        }
        std::swap(weights[edge], weights[count - 1]);
    }
};

// Those of all columns or rows of an axis: 4 for the cubic kernels, 6 for Lanczos.
void findTaps(const ResizeAxis&, int32_t mode, Taps<4>*);
void findTaps(const ResizeAxis&, int32_t mode, Taps<6>*);

} // namespace zelto::LEVEL
