// Filters with a kernel of floats.
#include "image/filter/convolution.h"
#include "image/filter/kernels.h"
#include "image/filter/window_sums.h"

namespace zelto::LEVEL {

// In blocks of 16 pixels, which begin where a row's windows meet an aligned address. The halves of a block
// have an order each. What lies before and behind the blocks stays as it is: less than 32 pixels. Where
// blocks begin and end decides who has which order, so it is part of the level's results.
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

// At e9 the products of three or five columns are added up in pairs, if the steps allow it. sumInTurn(region)
// does all else.
template <class SumInTurn>
static bool sumInPairs(const Region<float>& region, int64_t srcStep, RegionSize kernel, const float* taps,
                       SumInTurn sumInTurn) {
    constexpr Order three = "0(12)", lowerFive = "(23)(01)4", upperFive = "(01)(23)4";
    if constexpr (targetLevel >= levelE9) {
        if ((kernel.width == 3 || kernel.width == 5) && !asBaseline(region.width, kernel) &&
            srcStep % 16 == 0 && uintptr_t(region.src) % sizeof(float) == 0) {
            const int64_t edge = min<int64_t>(region.width, 32);
            if (!sumInTurn(region.columns(0, edge)) ||
                (region.width > edge && !sumInTurn(region.columns(region.width - edge, edge)))) {
                return false;
            }
            (kernel.width == 3 ? sumInBlocks<three, three> : sumInBlocks<lowerFive, upperFive>)(region,
                                                                                                kernel, taps);
            return true;
        }
    }
    return sumInTurn(region);
}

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

EXPORT(vekiFilter_32f_C1R) = convolveFloat<C1>;

const ConvolutionKernels* convolutionKernels() {
    static constexpr ConvolutionKernels kernels = {
        {convolveFloat<C1>, convolveFloat<C3>, convolveFloat<C4>, convolveFloat<AC4>}};
    return &kernels;
}

} // namespace zelto::LEVEL
