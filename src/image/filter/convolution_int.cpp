// Filters with a kernel of integers, by sums of integers.
#include "image/filter/convolution.h"
#include "image/filter/window_sums.h"
#include "level/rounding.h"

namespace zelto::LEVEL {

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

// The least number of lower bits that have to be summed apart for both parts to suit T. 0 if it can't be
// done.
template <class T>
static int lowerBitsOf(const Taps& taps) {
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

// Sums by the divisor. Powers of two round halves to even, others as the processor does: to the nearest for
// the baseline, which divides 16s exactly, and as the caller has it for levels that take a reciprocal.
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
            return packed(
                [by = rounded()](i32x4 sum) { return inDoubles([=](auto v) { return v / by; }, sum); }, sums);
        }
        return packed([by = factor](i32x4 sum) { return roundToInt(toFloat(sum) * by); }, sums);
    }
    [[gnu::always_inline]] Vector<T> operator()(const i16x8* sums) const {
        const i32x4 wide[] = {widenLow<i32x4>(sums[0]), widenHigh<i32x4>(sums[0]), widenLow<i32x4>(sums[1]),
                              widenHigh<i32x4>(sums[1])};
        return (*this)(wide);
    }

    // Of sums in two parts, the lower one without the last `bits` bits. If the taps' magnitudes let sums of
    // bytes fit 32 bits when joined, doubles would take up to 1.5 times as long.
    [[gnu::always_inline]] Vector<T> joined(int bits, int64_t magnitudes, const i32x4* upper,
                                            const i32x4* lower) const {
        if (sizeof(T) == 1 && magnitudes <= mostMagnitudes<T>) {
            i32x4 sums[4];
            for (int i = 0; i < 4; ++i) {
                sums[i] = i32x4(u32x4(shiftLeft(upper[i], bits)) + u32x4(lower[i]));
            }
            return (*this)(sums);
        }
        auto divide = [=, this]<class V>(V high, V low) {
            constexpr double least = std::numeric_limits<T>::min(), most = std::numeric_limits<T>::max();
            using Floats = Vector<float, lanesOf<V>>;
            const V sum = high * double(1 << bits) + low;
            const V quotient = inFloats()
                                   ? __builtin_convertvector(__builtin_convertvector(sum, Floats) * factor, V)
                                   : sum / rounded();
            return min(max(quotient, broadcast<V>(least)), broadcast<V>(most));
        };
        return packed([=](i32x4 high, i32x4 low) { return inDoubles(divide, high, low); }, upper, lower);
    }

    T operator()(int64_t sum) const {
        return toInteger<T>(inFloats() ? float(sum) * factor : double(sum) / rounded());
    }

private:
    // How sums that may exceed 32 bits are divided: as floats, or exactly by a divisor of 24 bits.
    bool inFloats() const { return sizeof(T) == 1 && !isPower; }
    double rounded() const { return float(divisor); }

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
                           ?: errorIf(!divisor, vekStsDivisorErr) ?: c.stepError()) {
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
                return by.joined(lowerBits, range.magnitudes(), upper, lower);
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

EXPORT(vekiFilter_8u_C1R) = convolveInt<C1>;
EXPORT(vekiFilter_8u_AC4R) = convolveInt<AC4>;
EXPORT(vekiFilter_16s_C1R) = convolveInt<C1>;

} // namespace zelto::LEVEL
