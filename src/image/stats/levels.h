// Boundaries that divide the values of pixels into intervals: levels[k] <= value < levels[k + 1]. They come
// in any order, and needn't be values that a pixel can have.
#pragma once

#include "level/checks.h"
#include "simd/vector.h"

namespace zelto::LEVEL {

template <class Pixel>
constexpr int32_t valuesOf = 1 << 8 * sizeof(Pixel);

// The first value of a pixel that isn't below the level.
template <class Pixel>
[[gnu::always_inline]] inline int32_t firstFrom(int32_t level) {
    return max(0, min(level, valuesOf<Pixel>));
}

[[gnu::always_inline]] inline StatusCode levelsError(int32_t nLevels, StatusCode status) {
    return errorIf(nLevels < 2, status);
}

// Three colour channels with levels and data for each.
template <class Data>
[[gnu::always_inline]] inline StatusCode levelsError(Data* const data[3], const int32_t* const levels[3],
                                                     const int32_t nLevels[3], StatusCode status) {
    for (int c = 0; c < 3; ++c) {
        if (StatusCode error = nullError(data[c], levels[c]) ?: levelsError(nLevels[c], status)) {
            return error;
        }
    }
    return vekStsNoErr;
}

} // namespace zelto::LEVEL
