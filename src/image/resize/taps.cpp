// What the taps of cubic and Lanczos kernels weigh, to the last bit.
#include "image/resize/taps.h"

#include "image/resize/lanczos3_table.h"
#include "image/resize/orders.h"

#include <cmath>

namespace zelto::LEVEL {

template <int count, class Weigh>
static void findTapsBy(Weigh weigh, const ResizeAxis& axis, Taps<count>* taps) {
    for (int64_t i = 0; i < axis.count; ++i) {
        const SourcePlace place(centreOf(axis, i), axis.size);
        taps[i].first = place.pixel - count / 2 + 1;
        weigh(i, float(place.fraction), taps[i].weights);
    }
}

// The cubic through four pixels, and three of the family with parameters B and C: (1, 0), (0, 0.5), (0.5,
// 0.3). They are written out in the way that gives the last bits.
static DoubleVector cubicWeights(int32_t mode, DoubleVector distances) {
    const DoubleVector a = distances, q = a * a;
    auto weights = [=](DoubleVector near, DoubleVector far) { return a < 1 ? near : a < 2 ? far : 0; };
    // x - 3.4 * a isn't x + -3.4 * a under every rounding mode, but to compilers that know the factor.
    auto times = [](DoubleVector v, double factor) {
        asm("" : "+x"(factor));
        return v * factor;
    };
    switch (mode) {
    case resizeModeCubic:
        return weights((a * q - a) * 0.5 + (1 - q), (times(q, -1.0 / 6) - 11.0 / 6) * a + (q + 1));
    case resizeModeBSpline:
        return weights(a * q * 0.5 + 2.0 / 3 - q, times(a * q, -1.0 / 6) + 4.0 / 3 + q - a - a);
    case resizeModeCatmullRom:
        return weights((a * 1.5 - 2.5) * q + 1, (-0.5 * a + 2.5) * q + (2 - a * 4));
    default:
        return weights((times(a, 0.95) - 1.7) * q + 5.0 / 6,
                       (times(a, -23.0 / 60) + 2) * q + (28.0 / 15 - times(a, 3.4)));
    }
}

void findTaps(const ResizeAxis& axis, int32_t mode, Taps<4>* taps) {
    auto weigh = [=](int64_t, float fraction, float(&w)[4]) {
        const f32x4 places = -1 - fraction + f32x4{0, 1, 2, 3};
        store(w, inDoubles([=](DoubleVector distances) { return cubicWeights(mode, distances); },
                           max(places, -places)));
    };
    findTapsBy(weigh, axis, taps);
}

void findTaps(const ResizeAxis& axis, int32_t, Taps<6>* taps) {
    auto weigh = [&](int64_t i, float fraction, float(&w)[6]) {
        for (int k = 0; k < 6; ++k) {
            const float place = std::min(std::fabs(-2 - fraction + float(k)), 3.0f) * 100;
            const int before = int(place);
            const float value = lanczos3Table[before], next = lanczos3Table[before + 1];
            w[k] = (place - float(before)) * (next - value) + value;
        }
        // They are made to add up to 1. The order in which they are added matters here, too.
        auto firstFour = load<f32x4>(w);
        float sum;
        if constexpr (targetLevel == levelMx) {
            sum = addUp<noBrackets>(w);
            const float estimate = _mm_cvtss_f32(_mm_rcp_ss(_mm_set_ss(sum)));
            firstFour *= (estimate + estimate) - sum * estimate * estimate;
        } else {
            static constexpr TapOrder even = "123054", odd = "013452", last = "013245";
            const TapOrder& order = i % 2 ? odd : i == axis.count - 1 ? last : even;
            float terms[6];
            for (int k = 0; k < 6; ++k) {
                terms[k] = w[order.taps[k]];
            }
            sum = addUp<noBrackets>(terms);
            firstFour /= sum;
        }
        store(w + 2, load<f32x4>(w + 2) / sum); // of two alone Clang makes a vector that also divides 0 by 0
        store(w, firstFour);
    };
    findTapsBy(weigh, axis, taps);
}

} // namespace zelto::LEVEL
