#include "calls.h"

#include <array>

namespace {

// Weights of both signs for any kernel of up to 15x15.
template <class T>
constexpr auto weights = [] {
    std::array<T, 15 * 15> all;
    for (int i = 0; i < int(all.size()); ++i) {
        all[i] = T(i * 37 % 23 - 7);
    }
    return all;
}();

} // namespace

#define FILTER(name, src, dst, step, side)                                                                   \
    CALL(name, w.src, step, w.dst, step, w.size, weights<int32_t>.data(), {side, side},                      \
         {side / 2, side / 2}, 100)                                                                          \
        .as(#side "x" #side)
#define FILTER_32F(side)                                                                                     \
    CALL(vekiFilter_32f_C1R, w.src32f, w.step32, w.dst32f, w.step32, w.size, weights<float>.data(),          \
         {side, side}, {side / 2, side / 2})                                                                 \
        .as(#side "x" #side)

FILTER(vekiFilter_8u_C1R, src8u, dst8u, w.step8, 3);
FILTER(vekiFilter_8u_C1R, src8u, dst8u, w.step8, 5);
FILTER(vekiFilter_8u_C1R, src8u, dst8u, w.step8, 11);
FILTER(vekiFilter_8u_AC4R, src8u, dst8u, 4 * w.step8, 5);
FILTER(vekiFilter_16s_C1R, src16s, dst16s, w.step16, 5);
FILTER(vekiFilter_16s_AC4R, src16s, dst16s, 4 * w.step16, 5);
FILTER(vekiFilter_16u_C1R, src16u, dst16u, w.step16, 5);
FILTER_32F(3);
FILTER_32F(5);
FILTER_32F(11);
