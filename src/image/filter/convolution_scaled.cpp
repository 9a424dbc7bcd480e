// Filters with a kernel of integers, by sums of floats: the taps are divided beforehand.
#include "image/filter/convolution.h"
#include "image/filter/window_sums.h"
#include "level/rounding.h"

namespace zelto::LEVEL {

// The baseline adds up in turn. Other levels add up what two rows of the result share in groups, and in the
// last elements of a row each row under the kernel by itself.
template <Layout layout, class T, class Result>
static bool sumInGroups(const Region<T>& region, RegionSize kernel, const float* taps, Result result) {
    const int64_t last = region.width % 4, paired = kernel.width % 4 == 1 ? region.height & -2 : 0;
    sumPixels<float, layout>(
        region.columns(region.width - last, last), kernel, [=](int64_t i) { return taps[i]; }, result, true);
    const Region<T> others = region.columns(0, region.width - last);
    return (paired == 0 ||
            sumWindows<layout, firstThreeTogether>(others.rows(0, paired), kernel, taps, result)) &&
           (paired == region.height || sumWindows<layout>(others.rows(paired), kernel, taps, result));
}

// Sums limited to the range of T and rounded, halves to even, whatever the caller's rounding mode is: the
// sums themselves follow it.
template <class T>
class Nearest {
public:
    [[gnu::always_inline]] Vector<T> operator()(const FloatVector* sums) const {
        if constexpr (floatLanes == 8) {
            return pack<Vector<T>>(toInt(sums[0]));
        } else {
            return pack<Vector<T>>(toInt(sums[0]), toInt(sums[1]));
        }
    }
    T operator()(float sum) const {
        const FloatVector sums[2] = {broadcast<FloatVector>(sum)};
        return (*this)(sums)[0];
    }

private:
    [[gnu::always_inline]] IntVector toInt(FloatVector v) const {
        constexpr float least = std::numeric_limits<T>::min(), most = std::numeric_limits<T>::max();
        v = min(max(v, broadcast<FloatVector>(least)), broadcast<FloatVector>(most));
        if (isCallers) {
            return roundToInt(v);
        }
        const IntVector whole = truncateToInt(v);
        const FloatVector twice = 2 * (v - toFloat(whole));
        const IntVector away = truncateToInt(twice); // from a half on
        return whole + (twice == toFloat(away) ? away & -(whole & 1) : away);
    }

    bool isCallers = (_mm_getcsr() & roundingBits) == 0;
};

template <Layout layout, class T>
static StatusCode convolveScaled(const T* pSrc, int32_t srcStep, T* pDst, int32_t dstStep, RegionSize roiSize,
                                 const int32_t* pKernel, RegionSize kernelSize, RegionPoint anchor,
                                 int32_t divisor) {
    const Convolution<layout, T> c = {pSrc, srcStep, pDst, dstStep, roiSize, kernelSize, anchor};
    if (StatusCode error = nullError(pKernel) ?: sizeError(c.kernel) ?: errorIf(!divisor, vekStsDivisorErr)) {
        return error;
    }
    const int64_t count = c.taps();
    const Scratch<float> taps(count);
    if (StatusCode error = errorIf(!taps && count > 256, vekStsMemAllocErr) ?: nullError(c.src, c.dst)
                           ?: sizeError(c.size) ?: c.stepError()) {
        return error;
    }
    const Region<T> region = c.region();
    auto tap = [=, last = elements(pKernel) + count - 1, factor = 1 / float(divisor)](int64_t i) {
        return float(last[-i]) * factor;
    };
    float magnitudes = 0;
    for (int64_t i = count; i-- > 0 && taps;) {
        taps[i] = tap(i);
        magnitudes += std::abs(taps[i]);
    }
    const bool baseline = asBaseline(region.width, c.kernel) || magnitudes > std::numeric_limits<T>::max();
    const Nearest<T> nearest;
    const bool done = taps && (baseline ? sumWindows<layout>(region, c.kernel, taps.data(), nearest)
                                        : sumInGroups<layout>(region, c.kernel, taps.data(), nearest));
    if (!done) {
        sumPixels<float, layout>(region, c.kernel, tap, nearest);
    }
    return vekStsNoErr;
}

EXPORT(vekiFilter_16s_AC4R) = convolveScaled<AC4>;
EXPORT(vekiFilter_16u_C1R) = convolveScaled<C1>;

} // namespace zelto::LEVEL
