/*
 * Convolves pictures with square kernels, in integers with taps of three magnitudes and in floats
 * with one. The tap arrays are constants at namespace scope, so the lambdas of CALL, which capture
 * nothing, can use them.
 */
#include "calls.h"

#include <array>

namespace {

// For kernels of up to 11x11. 8u is faster when the taps of either sign add up to no more than 127; 8u and
// 16s_C1R are slower when taps need more than 16 bits.
template <class T, int factor = 1>
constexpr auto taps = [] {
    std::array<T, 11 * 11> all;
    // The taps repeat -1, 0, 1, times the factor. The first 9 have three of each sign. All 121
    // have 41 negative and 40 positive ones, so with factor 1 either sign stays below 127; with
    // 100 even 3x3 reaches 300.
    for (int i = 0; i < int(all.size()); ++i) {
        all[i] = T((i % 3 - 1) * factor);
    }
    return all;
}();
constexpr auto smallTaps = taps<int32_t>, largeTaps = taps<int32_t, 100>, hugeTaps = taps<int32_t, 40000>;

} // namespace

// A kernel takes the first side * side taps. The divisor is 100 throughout, and #taps puts the
// array's name into the label, which keeps lines of one export and side apart.
#define FILTER(name, src, dst, step, side, taps)                                                             \
    CALL(name, w.src, step, w.dst, step, w.size, taps.data(), {side, side}, {side / 2, side / 2}, 100)       \
        .as(#side "x" #side "/" #taps)
// Floats have no divisor.
#define FILTER_32F(side)                                                                                     \
    CALL(vekiFilter_32f_C1R, w.src32f, w.step32, w.dst32f, w.step32, w.size, taps<float>.data(),             \
         {side, side}, {side / 2, side / 2})                                                                 \
        .as(#side "x" #side)

FILTER(vekiFilter_8u_C1R, src8u, dst8u, w.step8, 3, smallTaps);
FILTER(vekiFilter_8u_C1R, src8u, dst8u, w.step8, 3, largeTaps);
FILTER(vekiFilter_8u_C1R, src8u, dst8u, w.step8, 5, smallTaps);
FILTER(vekiFilter_8u_C1R, src8u, dst8u, w.step8, 5, largeTaps);
FILTER(vekiFilter_8u_C1R, src8u, dst8u, w.step8, 5, hugeTaps);
FILTER(vekiFilter_8u_C1R, src8u, dst8u, w.step8, 11, smallTaps);
FILTER(vekiFilter_8u_C1R, src8u, dst8u, w.step8, 11, largeTaps);
FILTER(vekiFilter_8u_AC4R, src8u, dst8u, 4 * w.step8, 5, smallTaps);
FILTER(vekiFilter_8u_AC4R, src8u, dst8u, 4 * w.step8, 5, largeTaps);
FILTER(vekiFilter_16s_C1R, src16s, dst16s, w.step16, 5, largeTaps);
FILTER(vekiFilter_16s_C1R, src16s, dst16s, w.step16, 5, hugeTaps);
FILTER(vekiFilter_16s_AC4R, src16s, dst16s, 4 * w.step16, 5, largeTaps);
FILTER(vekiFilter_16u_C1R, src16u, dst16u, w.step16, 5, largeTaps);
FILTER_32F(3);
FILTER_32F(5);
FILTER_32F(11);
