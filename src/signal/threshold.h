// Rules for elements above or below a threshold, for vectors and images.
#pragma once

#include "simd/vector.h"

namespace zelto::LEVEL {

enum ThresholdCmpCode { less, greater };

// The lanes of x that are less or greater than the threshold.
template <ThresholdCmpCode code, class V>
[[gnu::always_inline]] inline auto beyond(V x, V threshold) {
    if constexpr (std::is_integral_v<LaneOf<V>>) {
        return code == greater ? x > threshold : x < threshold;
    } else if constexpr (targetLevel != levelMx || !std::is_same_v<V, f32x4>) {
        // A NaN isn't greater, but counts as less.
        return code == greater ? threshold < x : ~(threshold <= x);
    } else {
        // The baseline compares the bits: as they are if the threshold is a positive number, else the other
        // way round, since more bits then make a lesser number.
        const i32x4 t = i32x4(threshold), turned = t < 0 || t > 0x7F800000 ? INT32_MAX : i32x4{};
        return beyond<code>(i32x4(x) ^ turned, t ^ turned);
    }
}

// What becomes of elements x.
template <ThresholdCmpCode code>
constexpr auto replaceBeyond =
    [](auto x, auto threshold, auto value) { return beyond<code>(x, threshold) ? value : x; };
template <ThresholdCmpCode code>
constexpr auto clampBeyond =
    [](auto x, auto threshold) { return code == greater ? min(x, threshold) : max(x, threshold); };
constexpr auto replaceOutside = [](auto x, auto greatest, auto above, auto least, auto below) {
    return beyond<less>(x, least) ? below : beyond<greater>(x, greatest) ? above : x;
};

} // namespace zelto::LEVEL
