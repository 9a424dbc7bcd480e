// Filters with a kernel of the caller's.
#include "image/filter/convolution_kernels.h"
#include "image/filter/window_sums.h"
#include "level/rounding.h"

namespace zelto::LEVEL {

// ---- What levels do in their own way ----------------------------------------------------------------------

// A level's results never change, to the last bit: hosts compare pictures with those that they made before.
// The baseline adds up floats in turn. It rounds quotients to the nearest, and those of 16s are exact, while
// other levels multiply by a reciprocal and follow the caller's rounding mode. But where a kernel, its sums
// or a region don't suit vectors, they give the baseline's results.
static bool asBaseline(int64_t elementsInRow, RegionSize kernel) {
    return targetLevel == levelMx || kernel.width < 3 || elementsInRow < 16;
}

// Sums of floats that become 16-bit elements: what two rows of the result share is added up in groups, and in
// the last elements of a row each row under the kernel by itself.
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

// In blocks of 16 pixels, which begin where a row's windows meet an aligned address. The halves of a block
// have an order each. What lies before and behind the blocks stays as it is: less than 32 pixels.
template <Order lowerOrder, Order upperOrder>
static void sumInBlocks(const Region<float>& region, RegionSize kernel, const float* taps) {
    constexpr int64_t alignment = lowerOrder.taps == 3 ? 16 : 32;
    for (int64_t y = 0; y < region.height; ++y) {
        const float* window = region.srcRow(y);
        float* out = region.dstRow(y);
        auto sumBlocks = [&]<int blocks> [[gnu::always_inline]] (std::integral_constant<int, blocks>) {
            FloatVector lower[1][blocks] = {}, upper[1][blocks] = {};
            for (int64_t i = 0; i < kernel.height; ++i) {
                const float *row = rowAt(window, region.srcStep, i), *t = taps + i * kernel.width;
                addRow<lowerOrder, 1, C1, 2>(row, t, lowerOrder.taps, lower);
                addRow<upperOrder, 1, C1, 2>(row + floatLanes, t, upperOrder.taps, upper);
            }
            for (int v = 0; v < blocks; ++v) {
                store(out + 2 * v * floatLanes, lower[0][v]);
                store(out + (2 * v + 1) * floatLanes, upper[0][v]);
            }
            window += blocks * 16;
            out += blocks * 16;
        };
        const int64_t before = (-uintptr_t(window) & (alignment - 1)) / sizeof(float);
        int64_t blocks = (region.width - before) / 16 - (lowerOrder.taps == 5);
        window += before;
        out += before;
        for (; blocks >= 4; blocks -= 4) {
            sumBlocks(std::integral_constant<int, 4>());
        }
        for (; blocks > 0; --blocks) {
            sumBlocks(std::integral_constant<int, 1>());
        }
    }
}

// Sums of floats that stay floats: at e9 the products of three or five columns are added up in pairs, if the
// steps allow it. sumInTurn(region) does all else.
template <class SumInTurn>
static bool sumInPairs(const Region<float>& region, int64_t srcStep, RegionSize kernel, const float* taps,
                       SumInTurn sumInTurn) {
    constexpr Order three = {3, {{0, 1}, {1, 2}}}, lowerFive = {5, {{2, 2}, {0, 2}, {4, 1}}},
                    upperFive = {5, {{0, 2}, {2, 2}, {4, 1}}};
    if constexpr (targetLevel >= levelE9) {
        if ((kernel.width == 3 || kernel.width == 5) && !asBaseline(region.width, kernel) &&
            srcStep % 16 == 0 && uintptr_t(region.src) % sizeof(float) == 0) {
            const int64_t edge = min<int64_t>(region.width, 32);
            if (!sumInTurn(region.columns(0, edge)) ||
                !sumInTurn(region.columns(region.width - edge, edge))) {
                return false;
            }
            (kernel.width == 3 ? sumInBlocks<three, three> : sumInBlocks<lowerFive, upperFive>)(region,
                                                                                                kernel, taps);
            return true;
        }
    }
    return sumInTurn(region);
}

// ---- Arguments --------------------------------------------------------------------------------------------

template <Layout layout, class T>
struct Convolution {
    const T* src;
    int64_t srcStep;
    T* dst;
    int64_t dstStep;
    RegionSize size, kernel;
    RegionPoint anchor;

    StatusCode stepError() const {
        constexpr int64_t pixel = layout.channels * sizeof(T);
        return errorIf(srcStep < (int64_t(size.width) + kernel.width - 1) * pixel ||
                           dstStep < size.width * pixel,
                       vekStsStepErr);
    }

    // The kernel is mirrored: its last tap meets the first pixel of a window.
    Region<T> region() const {
        const int64_t step = wholeElements<T>(srcStep), left = int64_t(anchor.x) - kernel.width + 1;
        const T* first = rowAt(src, step, int64_t(anchor.y) - kernel.height + 1) + left * layout.channels;
        return regionOf(first, step, dst, wholeElements<T>(dstStep), size, layout);
    }
    int64_t taps() const { return int64_t(kernel.width) * kernel.height; }
};

// ---- Integers, by sums of integers ------------------------------------------------------------------------

// A kernel's taps in the window's order, or some of their bits: those from `shift` on that the mask has.
struct Taps {
    const Element<int32_t>* last;
    int64_t count;
    int shift = 0;
    int32_t mask = -1;

    int32_t operator()(int64_t i) const { return last[-i] >> shift & mask; }

    // Two parts of each tap: tap = upper << bits | lower.
    Taps upper(int bits) const { return {last, count, bits, -1}; }
    Taps lower(int bits) const { return {last, count, 0, (1 << bits) - 1}; }
};

// What taps' magnitudes may add up to where sums of their products with elements of T have 32 bits.
template <class T>
constexpr int64_t mostMagnitudes = sizeof(T) == 1 ? INT32_MAX / 255 : 65534;

struct TapRange {
    int32_t least = 0, most = 0;
    int64_t negative = 0, positive = 0; // what taps of either sign add up to

    explicit TapRange(const Taps& taps) {
        for (int64_t i = 0; i < taps.count; ++i) {
            const int32_t tap = taps(i);
            least = min(least, tap);
            most = max(most, tap);
            (tap < 0 ? negative : positive) += tap;
        }
    }
    int64_t magnitudes() const { return positive - negative; }

    // Whether a multiplication takes two taps, and sums have 32 bits. The limits stay as they are: 16s rounds
    // quotients in another way beyond them.
    template <class T>
    bool suits() const {
        return least >= -32767 && most <= 32766 && magnitudes() <= mostMagnitudes<T>;
    }
    // Whether taps have 8 bits, and sums of their products with bytes 16.
    bool suitsBytes() const { return negative >= -128 && positive <= 127; }
};

// The least number of lower bits that have to be summed apart for both parts to suit T. Joined, sums of bytes
// must fit 32 bits. 0 if it can't be done.
template <class T>
static int lowerBitsOf(const Taps& taps) {
    if (sizeof(T) == 1 && TapRange(taps).magnitudes() > mostMagnitudes<T>) {
        return 0;
    }
    for (int bits = 1; bits < 15; ++bits) {
        if (TapRange(taps.upper(bits)).suits<T>()) {
            return TapRange(taps.lower(bits)).suits<T>() ? bits : 0;
        }
    }
    return 0;
}

// Writes taps in pairs, as cells have elements. The kernel's rows lie `distance` pairs from each other.
template <class Cell>
static void pairTaps(int32_t* pairs, int64_t distance, RegionSize kernel, const Taps& taps) {
    constexpr int bits = 4 * sizeof(Cell);
    int64_t tap = 0;
    for (int64_t y = 0; y < kernel.height; ++y, pairs += distance) {
        for (int64_t x = 0; x < kernel.width; x += 2) {
            const int32_t first = taps(tap++), second = x + 1 < kernel.width ? taps(tap++) : 0;
            const uint32_t pair = uint32_t(second) << bits | (first & ((1 << bits) - 1));
            // 32 bits fill a vector fastest.
            pairs[x / 2] = int32_t(bits == 8 ? pair << 16 | (pair & 0xFFFF) : pair);
        }
    }
}

// Sums by the divisor. Powers of two round halves to even, others as the processor does.
template <class T>
class Division {
public:
    Division(int32_t by, bool baseline)
        : divisor(by), isPower(by > 1 && (by & (by - 1)) == 0),
          asDouble(baseline && sizeof(T) == 2 && by != 1), factor(1 / float(by)) {}

    [[gnu::always_inline]] Vector<T> operator()(const i32x4* sums) const {
        if (isPower) {
            const int shift = __builtin_ctz(divisor);
            return packed(
                [=, by = divisor](i32x4 sum) {
                    const i32x4 quotient = shiftRight(sum, shift), rest = sum & (by - 1);
                    return quotient + shiftRight(rest + (quotient & 1) + (by / 2 - 1), shift);
                },
                sums);
        }
        if (asDouble) {
            return packed([by = double(float(divisor))](
                              i32x4 sum) { return inDoubles([=](auto v) { return v / by; }, sum); },
                          sums);
        }
        return packed([by = factor](i32x4 sum) { return roundToInt(toFloat(sum) * by); }, sums);
    }
    [[gnu::always_inline]] Vector<T> operator()(const i16x8* sums) const {
        const i32x4 wide[] = {widenLow<i32x4>(sums[0]), widenHigh<i32x4>(sums[0]), widenLow<i32x4>(sums[1]),
                              widenHigh<i32x4>(sums[1])};
        return (*this)(wide);
    }

    // Of sums in two parts, the lower one without the last `bits` bits. Of bytes they fit 32 bits when
    // joined.
    [[gnu::always_inline]] Vector<T> joined(int bits, const i32x4* upper, const i32x4* lower) const {
        if constexpr (sizeof(T) == 1) {
            i32x4 sums[4];
            for (int i = 0; i < 4; ++i) {
                sums[i] = i32x4(u32x4(shiftLeft(upper[i], bits)) + u32x4(lower[i]));
            }
            return (*this)(sums);
        } else {
            auto divide = [unit = double(1 << bits), by = double(float(divisor))]<class V>(V high, V low) {
                constexpr double least = std::numeric_limits<T>::min(), most = std::numeric_limits<T>::max();
                return min(max((high * unit + low) / by, broadcast<V>(least)), broadcast<V>(most));
            };
            return packed([=](i32x4 high, i32x4 low) { return inDoubles(divide, high, low); }, upper, lower);
        }
    }

    T operator()(int64_t sum) const {
        const double quotient =
            sizeof(T) == 1 && !isPower ? float(sum) * factor : double(sum) / double(float(divisor));
        constexpr double least = std::numeric_limits<T>::min(), most = std::numeric_limits<T>::max();
        return T(_mm_cvtsd_si32(_mm_set_sd(std::clamp(quotient, least, most))));
    }

private:
    template <class Divide, class... Sums>
    [[gnu::always_inline]] static Vector<T> packed(Divide divide, const Sums*... sums) {
        const i16x8 low = pack<i16x8>(divide(sums[0]...), divide(sums[1]...));
        if constexpr (sizeof(T) == 1) {
            return pack<u8x16>(low, pack<i16x8>(divide(sums[2]...), divide(sums[3]...)));
        } else {
            return low;
        }
    }

    int32_t divisor;
    bool isPower, asDouble;
    float factor;
};

template <Layout layout, class T>
static StatusCode convolveInt(const T* pSrc, int32_t srcStep, T* pDst, int32_t dstStep, RegionSize roiSize,
                              const int32_t* pKernel, RegionSize kernelSize, RegionPoint anchor,
                              int32_t divisor) {
    const Convolution<layout, T> c = {pSrc, srcStep, pDst, dstStep, roiSize, kernelSize, anchor};
    if (StatusCode error = nullError(c.src, c.dst, pKernel) ?: sizeError(c.size) ?: sizeError(c.kernel)
                           ?: errorIf(divisor == 0, vekStsDivisorErr) ?: c.stepError()) {
        return error;
    }
    const Region<T> region = c.region();
    const Taps taps = {elements(pKernel) + c.taps() - 1, c.taps()};
    const TapRange range(taps);
    const int64_t inRow = (int64_t(c.kernel.width) + 1) / 2;
    const Scratch<int32_t> pairs(2 * inRow * c.kernel.height);
    bool done = false;
    if (pairs && range.suits<T>()) {
        const bool baseline = asBaseline(region.width, c.kernel);
        constexpr RoundingMode callers = -1;
        withRounding(baseline ? roundNearestEven : callers, [&] {
            const Division<T> divide(divisor, baseline);
            auto sumInCells = [&]<class Cell>(Cell) {
                pairTaps<Cell>(pairs.data(), inRow, c.kernel, taps);
                done = sumWindows<layout, inTurn, Cell>(region, c.kernel, pairs.data(), divide);
            };
            // The lower levels have no fast way to multiply bytes.
            if constexpr (sizeof(T) == 1 && targetLevel >= levelU8) {
                if (range.suitsBytes()) {
                    sumInCells(int16_t());
                    return;
                }
            }
            sumInCells(int32_t());
        });
    } else if (const int lowerBits = pairs ? lowerBitsOf<T>(taps) : 0) {
        withRounding(roundNearestEven, [&] {
            pairTaps<int32_t>(pairs.data(), 2 * inRow, c.kernel, taps.lower(lowerBits));
            pairTaps<int32_t>(pairs.data() + inRow, 2 * inRow, c.kernel, taps.upper(lowerBits));
            auto divide = [=, by = Division<T>(divisor, true)](const i32x4* upper, const i32x4* lower) {
                return by.joined(lowerBits, upper, lower);
            };
            done = sumWindows<layout, inTurn, int32_t, true>(region, c.kernel, pairs.data(), divide);
        });
    }
    if (!done) {
        withRounding(roundNearestEven, [&] {
            auto tap = [last = taps.last](int64_t i) { return last[-i]; }; // 1.4 to 2 times as slow with Taps
            sumPixels<int64_t, layout>(region, c.kernel, tap, Division<T>(divisor, true));
        });
    }
    return vekStsNoErr;
}

// ---- 16-bit integers, by sums of floats -------------------------------------------------------------------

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
    if (StatusCode error = nullError(pKernel) ?: sizeError(c.kernel) ?: errorIf(divisor == 0, vekStsDivisorErr)) {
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

// ---- Floats -----------------------------------------------------------------------------------------------

template <Layout layout>
static StatusCode convolveFloat(const float* pSrc, int32_t srcStep, float* pDst, int32_t dstStep,
                                RegionSize roiSize, const float* pKernel, RegionSize kernelSize,
                                RegionPoint anchor) {
    const Convolution<layout, float> c = {pSrc, srcStep, pDst, dstStep, roiSize, kernelSize, anchor};
    if (StatusCode error = nullError(c.src, c.dst, pKernel) ?: sizeError(c.size) ?: sizeError(c.kernel)
                           ?: c.stepError()) {
        return error;
    }
    const Region<float> region = c.region();
    const int64_t count = c.taps();
    const Scratch<float> taps(count);
    auto tap = [last = elements(pKernel) + count - 1](int64_t i) { return last[-i]; };
    for (int64_t i = 0; i < count && taps; ++i) {
        taps[i] = tap(i);
    }
    auto asTheyAre = [](auto sums) { return *sums; };
    auto sum = [&](const Region<float>& part) {
        return sumWindows<layout>(part, c.kernel, taps.data(), asTheyAre);
    };
    const bool done = taps && (layout.channels == 1 ? sumInPairs(region, srcStep, c.kernel, taps.data(), sum)
                                                    : sum(region));
    if (!done) {
        sumPixels<float, layout>(region, c.kernel, tap, [](float v) { return v; });
    }
    return vekStsNoErr;
}

EXPORT(vekiFilter_8u_C1R) = convolveInt<C1>;
EXPORT(vekiFilter_8u_AC4R) = convolveInt<AC4>;
EXPORT(vekiFilter_16s_C1R) = convolveInt<C1>;
EXPORT(vekiFilter_16s_AC4R) = convolveScaled<AC4>;
EXPORT(vekiFilter_16u_C1R) = convolveScaled<C1>;
EXPORT(vekiFilter_32f_C1R) = convolveFloat<C1>;

const ConvolutionKernels* convolutionKernels() {
    static constexpr ConvolutionKernels kernels = {
        {convolveFloat<C1>, convolveFloat<C3>, convolveFloat<C4>, convolveFloat<AC4>}};
    return &kernels;
}

} // namespace zelto::LEVEL
