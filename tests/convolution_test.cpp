/*
 * Checks image filters and the row functions beneath them against models that compute each window
 * pixel by pixel. Integer filters are compared with an exact sum and a division, the others with
 * sums of floats. Float sums depend on the order of additions, so those models repeat the order
 * expected for the level, picture size, kernel width and layout at hand. asBaseline() makes that
 * choice, and it reads the global withoutMemory, which must be set exactly while the heap is kept
 * empty. The row functions are also driven directly, in the way a filter would call them for two
 * result rows at a time.
 */
#include "image/filter/kernels.h"
#include "kernels.h"

#include <algorithm>
#include <numeric>
#include <xmmintrin.h>

using namespace zelto;

namespace {

// A kernel is applied mirrored: the tap in column j and row i meets the pixel at x + anchor.x - j,
// y + anchor.y - i. The anchor may lie outside the kernel.
struct Kernel {
    RegionSize size;
    RegionPoint anchor;
    int divisor = 1;
    std::vector<int> taps = {}; // none: any, of both signs

    Kernel(RegionSize kernelSize, RegionPoint at, int by = 1, std::vector<int> given = {})
        : size(kernelSize), anchor(at), divisor(by), taps(std::move(given)) {
        // Tops up the given taps to width * height. The generated ones run from -7 to 15 and are
        // the same in each run: -7, 7, -2 and so on.
        for (int i = int(taps.size()); i < size.width * size.height; ++i) {
            taps.push_back(i * 37 % 23 - 7);
        }
    }
    // Pixels read beyond the picture on the left, top, right and bottom. An anchor outside the
    // kernel would make a side negative, hence the max: size {3, 1} with anchor {3, -1} needs 0,
    // 1, 3 and 0.
    Border border() const {
        return {std::max(size.width - 1 - anchor.x, 0), std::max(size.height - 1 - anchor.y, 0),
                std::max(anchor.x, 0), std::max(anchor.y, 0)};
    }
    // Sums in double, since the absolute value of INT32_MIN doesn't fit an int.
    double magnitudes() const {
        return std::accumulate(taps.begin(), taps.end(), 0.,
                               [](double sum, int tap) { return sum + std::abs(double(tap)); });
    }
    // The range is one short of int16_t at both ends; 32767 and -32768 count as too large.
    bool fits16Bits() const {
        return std::ranges::all_of(taps, [](int t) { return -32767 <= t && t <= 32766; });
    }
};

// True while a test keeps the heap empty. The models then expect the baseline's arithmetic, so
// leaving it set would upset the tests that follow.
bool withoutMemory = false;

// Small pictures and kernels give the baseline's results at every level.
bool asBaseline(const Kernel& kernel, int elementsInRow) {
    // The row length counts elements and not pixels, so four pixels of four channels are already
    // enough.
    return currentLevel() == levelMx || kernel.size.width < 3 || elementsInRow < 16 || withoutMemory;
}

// Rounds first, halves to even while the thread rounds to nearest, and clamps before the cast,
// which would be undefined for a value out of range.
template <class T>
T rounded(double value) {
    return T(std::clamp<double>(std::nearbyint(value), std::numeric_limits<T>::min(),
                                std::numeric_limits<T>::max()));
}

// ---- Exact sums -------------------------------------------------------------------------------------------

template <class T>
void expectDivided(Layout layout, auto filter, const Kernel& k, std::vector<T> values = {}) {
    Given<T> given = {.layout = layout, .border = k.border(), .values = values};
    // An odd step is no whole number of 2-byte elements; it is expected to be rounded down for
    // those and used as it is for bytes.
    given.oddSteps = sizeof(T) == 2 ? OddSteps::roundedDown : OddSteps::followed;
    given.sizes = imageSizes({{1300, 3}});
    auto call = with(filter, k.taps.data(), k.size, k.anchor, k.divisor);
    expectImage<T>(given, call, [&](auto src, int x, int y, int c) {
        // 64 bits, because a tap near INT32_MAX times a pixel already exceeds 32.
        int64_t sum = 0;
        for (int i = 0; i < k.size.height; ++i) {
            for (int j = 0; j < k.size.width; ++j) {
                sum += int64_t(k.taps[i * k.size.width + j]) * src(x + k.anchor.x - j, y + k.anchor.y - i, c);
            }
        }
        // The reciprocal of a power of two is exact, so dividing and multiplying by it come to the
        // same.
        const bool isPower = k.divisor > 0 && (k.divisor & (k.divisor - 1)) == 0;
        // Selects true division for 16-bit pixels wherever the faster path is ruled out: small
        // pictures or kernels, large taps, or taps whose magnitudes add up to more than 65534.
        // Taps of 21844, -21845 and 21845 just reach that limit, and three of 21845 pass it.
        const bool exact = sizeof(T) == 2 && (asBaseline(k, src.size.width * layout.channels) ||
                                              !k.fits16Bits() || k.magnitudes() > 65534);
        // The two forms can differ in the last digits and so in a rounded half. The divisor
        // becomes a float in both, so 300000007 acts as 300000000.
        return rounded<T>(isPower || exact ? double(sum) / float(k.divisor)
                                           : float(sum) * (1 / float(k.divisor)));
    });
}

// Size, anchor, divisor. The first two are too narrow to leave the baseline, some anchors lie
// outside their kernel, and one divisor is negative. A later test picks the 5 x 5 kernel by its
// index, so the order matters.
const Kernel kernels[] = {{{1, 1}, {0, 0}, 2},    {{2, 3}, {1, 0}, 6},    {{3, 3}, {1, 1}, 16},
                          {{3, 1}, {3, -1}, 14},  {{4, 2}, {0, 1}, -10},  {{5, 5}, {2, 2}, 30},
                          {{5, 1}, {5, 0}, 6},    {{6, 4}, {-1, 4}, 1},   {{9, 2}, {3, 1}, 18},
                          {{13, 3}, {6, 1}, 128}, {{150, 1}, {70, 0}, 10}};

TEST(Convolution, dividesExactSums) {
    for (const Kernel& kernel : kernels) {
        SCOPED_TRACE(testing::PrintToString(kernel.size.width));
        expectDivided<uint8_t>(C1, vekiFilter_8u_C1R, kernel);
        expectDivided<uint8_t>(AC4, vekiFilter_8u_AC4R, kernel);
        expectDivided<int16_t>(C1, vekiFilter_16s_C1R, kernel);
    }
}

TEST(Convolution, takesTapsOfAnySize) {
    constexpr int most = INT32_MAX, least = INT32_MIN;
    // Cases come in groups around a limit. With white bytes 127 and -128 give sums of 32385 and
    // -32640, which fit 16 bits, while 127 + 2 gives 32895. Near the end, 8388608 + 32896 gives
    // 2147483520, just within 32 bits, and one more tap of 1 passes INT32_MAX.
    const struct {
        int divisor;
        std::vector<int> taps;
    } cases[] = {
        {100, {127, -128, 0}}, // sums just fit 16 bits, and don't
        {100, {127, 2, 0}},
        {-100, {-128, -1, -1}},
        {100, {128, 0, 0}},
        {-100, {-129, 0, 0}},
        {70000, {21844, -21845, 21845}}, // sums just fit 32 bits, and don't
        {70000, {21845, -21845, 21845}},
        {1 << 17, std::vector<int>(387, 21761)}, // so do those of white
        {1 << 17, std::vector<int>(399, 32766)},
        {70000, {32766, -32767, 0}}, // taps just fit 16 bits, and don't
        {70000, {32767, 0, 0}},
        {70000, {-32768, 0, 0}},
        {1 << 16, std::vector<int>(15, 4370)}, // most kernels scaled to 65536: sums in two parts
        {-1048573, {524289, -2097153, 4194305, 1, -1, 32768}},
        {1, {1 << 20, 0, 0}},           // quotients don't fit 32 bits
        {1 << 24, {8388608, 32896, 0}}, // joined sums of bytes just fit 32 bits, and don't
        {1 << 24, {8388608, 32896, 1}},
        {357903018, {536854527, -536854528, 1}}, // taps of bytes just fit two parts, and don't
        {300000007, {536854528, -536854528, 1}},
        {least, {most, least, most, most, 1, most}},
        {1 << 30, {most, least, most, most, 1, most}},
    };
    for (const auto& [divisor, taps] : cases) {
        SCOPED_TRACE(testing::PrintToString(taps));
        // The taps fill rows of three, so their number must be a multiple of 3: 387 of them make
        // 129 rows.
        const Kernel kernel({3, int(taps.size()) / 3}, {1, 0}, divisor, taps);
        expectDivided<uint8_t>(C1, vekiFilter_8u_C1R, kernel);
        // Varied pixels would rarely drive a sum to its limit; white ones do so at each position.
        expectDivided<uint8_t>(C1, vekiFilter_8u_C1R, kernel, {255}); // the largest sums
        expectDivided<int16_t>(C1, vekiFilter_16s_C1R, kernel);
    }
}

// ---- Sums of floats ---------------------------------------------------------------------------------------

// Adds up a window's products; row(sum, p, i) adds those of its i-th row.
template <class T>
float windowSum(const Kernel& k, const std::vector<float>& taps, const Image<T>& src, int x, int y, int c,
                auto row) {
    const auto [width, height] = k.size;
    // Products are stored before they are added, so that row can choose any order of additions.
    std::vector<float> products(width);
    float sum = 0;
    for (int i = 0; i < height; ++i) {
        for (int j = 0; j < width; ++j) {
            // Walks the pixels from left to right and top to bottom, and therefore the taps from
            // last to first.
            products[j] = taps[width * height - 1 - (i * width + j)] *
                          src(x + k.anchor.x - width + 1 + j, y + k.anchor.y - height + 1 + i, c);
        }
        sum = row(sum, products.data(), i);
    }
    return sum;
}

// Strictly from left to right, ((sum + p[0]) + p[1]) and so on; another order could round
// differently.
float addInTurn(float sum, const float* p, int count) {
    return std::accumulate(p, p + count, sum);
}

// Above the baseline the products of the last elements of a row are added up before they join a sum, and of
// the last five columns the first three, in rows under the kernel that two rows of the result share.
float addInVectors(const Kernel& k, RegionSize size, Layout layout, int x, int y, int c, float sum,
                   const float* p, int i) {
    const int columns = k.size.width, elementsInRow = size.width * layout.channels;
    // Elements left over after groups of four: in a row of 18 these are 16 and 17. Their products
    // are totalled from 0 first, and that total joins the sum.
    if (x * layout.channels + c >= elementsInRow / 4 * 4) {
        return sum + addInTurn(0, p, columns);
    }
    // With 5 result rows, rows 0 to 3 form pairs and row 4 stands alone. Under a kernel of 3 rows
    // the upper result uses source rows 0 to 2 and the lower 1 to 3, so they share 1 and 2: all
    // but the first for the upper, all but the last for the lower.
    const bool isPaired = y < size.height / 2 * 2,
               isShared = isPaired && (y % 2 ? i < k.size.height - 1 : i > 0);
    if (isShared && columns % 4 == 1) {
        // Needs at least five columns. A width of 1 would pass the test above too and point before
        // p, but both callers come here with 3 columns or more.
        const float* last = p + columns - 5;
        return ((((last[0] + last[1]) + last[2]) + addInTurn(sum, p, columns - 5)) + last[3]) + last[4];
    }
    return addInTurn(sum, p, columns);
}

template <class T>
void expectScaled(Layout layout, auto filter, const Kernel& k, std::vector<T> values = {}) {
    std::vector<float> taps;
    float magnitudes = 0;
    for (int tap : k.taps) {
        // Each tap is scaled and rounded once, before it meets a pixel. Dividing the finished sum
        // instead would round differently.
        taps.push_back(float(tap) * (1 / float(k.divisor)));
        magnitudes += std::abs(taps.back());
    }
    const Given<T> given = {
        .layout = layout, .border = k.border(), .oddSteps = OddSteps::roundedDown, .values = values};
    auto call = with(filter, k.taps.data(), k.size, k.anchor, k.divisor);
    expectImage<T>(given, call, [&](auto src, int x, int y, int c) {
        // Scaled taps whose magnitudes exceed the largest pixel value also fall back to the order
        // of the baseline.
        const bool baseline =
            asBaseline(k, src.size.width * layout.channels) || magnitudes > std::numeric_limits<T>::max();
        return rounded<T>(windowSum(k, taps, src, x, y, c, [&](float sum, const float* p, int i) {
            return baseline ? addInTurn(sum, p, k.size.width)
                            : addInVectors(k, src.size, layout, x, y, c, sum, p, i);
        }));
    });
}

TEST(Convolution, addsUpScaledTapsInOrder) {
    for (const Kernel& kernel : kernels) {
        SCOPED_TRACE(testing::PrintToString(kernel.size.width));
        expectScaled<uint16_t>(C1, vekiFilter_16u_C1R, kernel);
        expectScaled<int16_t>(AC4, vekiFilter_16s_AC4R, kernel);
    }
    // At the limit of sums and beyond it. Nearly equal pixels leave little but the rounding errors.
    for (int tap : {131070, 131071}) {
        // Ten taps of 131070 / 20 = 6553.5 have magnitudes of exactly 65535, still within the
        // limit; with 131071 they pass it and the baseline's order is expected. Five taps of each
        // sign cancel out.
        const Kernel kernel({5, 2}, {1, 0}, 20, {tap, tap, tap, -tap, -tap, -tap, -tap, -tap, tap, tap});
        expectScaled<uint16_t>(C1, vekiFilter_16u_C1R, kernel,
                               {65535, 65531, 65534, 65533, 65530, 65532, 65535});
    }
}

void expectFloats(Layout layout, auto filter, const Kernel& k) {
    std::vector<float> taps;
    for (int tap : k.taps) {
        // Sevenths are mostly inexact in binary, so a wrong order of additions shows in the
        // result.
        taps.push_back(float(tap) / 7);
    }
    Given<float> given = {.layout = layout, .border = k.border(), .oddSteps = OddSteps::roundedDown};
    given.values = finiteValues<float>();
    given.sizes = imageSizes({{94, 3}, {92, 3}, {95, 3}, {1100, 5}});
    expectImage<float>(
        given, with(filter, taps.data(), k.size, k.anchor), [&](auto src, int x, int y, int c) {
            // At the highest level blocks of 16 pixels, which begin where windows are aligned, add up in
            // pairs.
            const int columns = k.size.width;
            // Address of the leftmost pixel in the window of this row's first result; its
            // alignment decides where the blocks begin.
            const uintptr_t window =
                uintptr_t(src.at(k.anchor.x - columns + 1, y + k.anchor.y - k.size.height + 1));
            // The unsigned negation gives the bytes up to the next aligned address: with window %
            // 32 at 20 that is 12, so 3 pixels come before the first block.
            const int alignment = columns == 3 ? 16 : 32, before = int(-window % alignment / 4);
            // Five columns get one block less. For a width of 94 with 3 pixels before, 91 / 16
            // gives 5 blocks, less one 4, which cover x from 3 to 66.
            const int blocks = (src.size.width - before) / 16 - (columns == 5);
            const bool inBlock = x >= before && x < before + 16 * blocks;
            // Pairing is expected only if all of this holds; otherwise, as in the other layouts,
            // products are added in turn.
            const bool inPairs = layout == C1 && currentLevel() == levelE9 &&
                                 !asBaseline(k, src.size.width) && inBlock &&
                                 (columns == 3 || columns == 5) && window % 4 == 0 && src.step % 16 == 0;
            return windowSum(k, taps, src, x, y, c, [&](float sum, const float* p, int) {
                if (!inPairs) {
                    return addInTurn(sum, p, columns);
                }
                if (columns == 3) {
                    return (sum + p[0]) + (p[1] + p[2]);
                }
                const float first = p[0] + p[1], second = p[2] + p[3];
                // In the first eight pixels of a block the second pair joins the sum before the
                // first, in the other eight after it. The fifth product comes last in both.
                return ((x - before) % 16 < 8 ? (sum + second) + first : (sum + first) + second) + p[4];
            });
        });
}

TEST(Convolution, addsUpFloatsInOrder) {
    for (const Kernel& kernel : kernels) {
        SCOPED_TRACE(testing::PrintToString(kernel.size.width));
        expectFloats(C1, vekiFilter_32f_C1R, kernel);
    }
    forEachLayout(convolutionKernels, &ConvolutionKernels::filter,
                  [](Layout layout, auto filter) { expectFloats(layout, filter, kernels[5]); });
}

// ---- Rows of sums in memory -------------------------------------------------------------------------------

template <class T>
T* below(T* row, int32_t step, int rows) {
    // Steps count bytes and may be negative. The product is formed in 64 bits, and the unsigned
    // addition wraps to the right address for a negative one.
    return reinterpret_cast<T*>(uintptr_t(row) + int64_t(step) * rows);
}

// Filters with them, two rows of the result at a time.
template <class T>
void expectRows(Layout layout, KernelRowsOf<T> EveryKernelRowOf<T>::*functions, int columns) {
    auto add = kernelOf(kernelRows,
                        [=](const EveryKernelRowOf<T>& all) { return (all.*functions).accumulateKernelRow; });
    auto addToBoth = kernelOf(
        kernelRows, [=](const EveryKernelRowOf<T>& all) { return (all.*functions).accumulateKernelRowPair; });
    // With the anchor in the last column and row, nothing left of or above a pixel is read, so src
    // itself is where the first window starts.
    const Kernel k({columns, 3}, {columns - 1, 2}); // windows begin with their pixel
    std::vector<float> taps;
    for (int tap : k.taps) {
        taps.push_back(float(tap) / 7);
    }
    // The row functions meet pixels in memory order, so the taps are reversed once here.
    const std::vector<float> mirrored(taps.rbegin(), taps.rend());
    auto call = [&](const T* src, int32_t srcStep, float* dst, int32_t dstStep, RegionSize size) {
        const int32_t count = size.width * layout.channels;
        const float* t = mirrored.data();
        // Rows go in pairs. For a pair, source row y belongs to the upper result alone, y + 1 and
        // y + 2 to both, and y + 3 to the lower alone. A last odd row gets its three source rows
        // one by one.
        for (int y = 0; y < size.height; y += 2) {
            const bool isPaired = y + 1 < size.height;
            float *upper = below(dst, dstStep, y), *lower = below(dst, dstStep, y + 1);
            for (int i = 0; i < 3; ++i) {
                const T* row = below(src, srcStep, y + i);
                if (isPaired && i > 0) {
                    // The taps passed are those of the lower result; the upper one uses the row of
                    // taps after them. The flag concerns the lower sums only: at i == 1 they have
                    // nothing yet, while the upper ones already hold row 0.
                    addToBoth(row, upper, lower, count, t + (i - 1) * columns, columns, i > 1);
                } else {
                    add(row, upper, count, t + i * columns, columns, i > 0);
                }
            }
            if (isPaired) {
                add(below(src, srcStep, y + 3), lower, count, t + 2 * columns, columns, true);
            }
        }
        return vekStsNoErr;
    };
    expectImage<T, float>({.layout = layout, .border = k.border()}, call, [&](auto src, int x, int y, int c) {
        // Unlike in expectScaled there is no baseline case: the same order is expected at any
        // level and for short rows too.
        return windowSum(k, taps, src, x, y, c, [&](float sum, const float* p, int i) {
            return addInVectors(k, src.size, layout, x, y, c, sum, p, i);
        });
    });
}

TEST(KernelRows, addUpFloatsInOrder) {
    auto expectAll = []<class T>(T) {
        for (int columns : {3, 5, 6, 9}) {
            expectRows<T>(C1, &EveryKernelRowOf<T>::c1, columns);
            expectRows<T>(C3, &EveryKernelRowOf<T>::c3, columns);
            expectRows<T>(C4, &EveryKernelRowOf<T>::c4, columns);
        }
    };
    expectAll(uint8_t());
    expectAll(int16_t());
    expectAll(uint16_t());
}

TEST(KernelRows, keepTheSignOfZerosHoweverTheThreadRounds) {
    static constexpr float taps[] = {1, -1};
    forEachLevel([] {
        for (int mode : {_MM_ROUND_NEAREST, _MM_ROUND_DOWN, _MM_ROUND_UP, _MM_ROUND_TOWARD_ZERO}) {
            const uint8_t zeros[4] = {};
            for (const float& tap : taps) {
                float sums[4];
                _MM_SET_ROUNDING_MODE(mode);
                // Without accumulation a sum must be the product itself. Starting from +0 would
                // lose the -0 of the tap -1 when rounding to nearest, and starting from -0 would
                // turn the +0 of the tap 1 into -0 when rounding down.
                kernelRows()->EveryKernelRowOf<uint8_t>::c1.accumulateKernelRow(zeros, sums, 4, &tap, 1,
                                                                                false);
                // Only the call runs in the other mode; the check comes after rounding is back to
                // nearest.
                _MM_SET_ROUNDING_MODE(_MM_ROUND_NEAREST);
                EXPECT_EQ(std::signbit(sums[0]), tap < 0) << mode;
            }
        }
    });
}

TEST(KernelRows, addUpIntegers) {
    // Includes both ends of the range that fits16Bits() accepts.
    static constexpr int16_t taps[] = {-32767, 32766, -3, 200, 1};
    for (bool accumulate : {false, true}) {
        // call(src, srcStep, sums, sumsStep, width) makes two rows of sums.
        auto expectSums = [=](Layout layout, RegionPoint direction, auto call) {
            // Five taps reach four pixels further, to the right or down depending on direction.
            Given<uint8_t, int32_t> given = {.layout = layout,
                                             .border = {0, 0, 4 * direction.x, 4 * direction.y}};
            // Widths from 1 to 39 try many lengths of what is left over after whole vectors.
            for (int width = 1; width < 40; ++width) {
                given.sizes.push_back({width, 2});
            }
            auto callInRegion = [=](const uint8_t* src, int32_t srcStep, int32_t* sums, int32_t sumsStep,
                                    RegionSize size) {
                call(src, srcStep, sums, sumsStep, size.width);
                return vekStsNoErr;
            };
            // This model gets the sums as well and updates them in place, because with accumulate
            // the result depends on what they held before.
            expectImage<uint8_t, int32_t>(given, callInRegion, [=](auto src, auto sums) {
                for (int y = 0; y < 2; ++y) {
                    for (int x = 0; x < sums.size.width; ++x) {
                        for (int c = 0; c < layout.channels; ++c) {
                            int32_t sum = accumulate ? sums(x, y, c) : 0;
                            for (int i = 0; i < 5; ++i) {
                                // Taps are not mirrored here: tap i meets the pixel i steps ahead,
                                // so callers have to reverse a kernel themselves.
                                sum += taps[i] * src(x + i * direction.x, y + i * direction.y, c);
                            }
                            sums.set(x, y, c, sum);
                        }
                    }
                }
            });
        };
        // width counts pixels, although each has three sums in this layout.
        expectSums(C3, {1, 0}, [=](auto src, int srcStep, auto sums, int sumsStep, int width) {
            for (int y = 0; y < 2; ++y) {
                kernelRows()->intFilterRowAcc_8u_C3(below(src, srcStep, y), below(sums, sumsStep, y), width,
                                                    taps, 5, accumulate);
            }
        });
        expectSums(C1, {0, 1}, [=](auto src, int srcStep, auto sums, int sumsStep, int width) {
            for (int y = 0; y < 2; ++y) {
                kernelRows()->intFilterColAcc_8u(below(src, srcStep, y), below(sums, sumsStep, y), width,
                                                 taps, 5, accumulate, srcStep);
            }
        });
        // Makes both rows of sums in one call, and so needs the step between them too.
        expectSums(C1, {0, 1}, [=](auto src, int srcStep, auto sums, int sumsStep, int width) {
            kernelRows()->intFilterColAcc2_8u(src, sums, width, taps, 5, accumulate, srcStep, sumsStep);
        });
    }
}

TEST(KernelRows, checkArguments) {
    const KernelRows& rows = *kernelRows();
    // KernelRows has a c1 for more than one pixel type, so the base has to be named.
    const KernelRowsOf<uint8_t>& ofFloats = rows.EveryKernelRowOf<uint8_t>::c1;
    expectErrors(ofFloats.accumulateKernelRow, {{vekStsNullPtrErr, anySrc, anyDst, 1, nullptr, 1, false},
                                                {vekStsSizeErr, anySrc, anyDst, 0, anySrc, 1, false}});
    expectErrors(ofFloats.accumulateKernelRowPair,
                 {{vekStsNullPtrErr, anySrc, anyDst, nullptr, 1, anySrc, 1, false},
                  {vekStsSizeErr, anySrc, anyDst, anyDst, 1, anySrc, 0, false}});
    // The integer functions report an empty width, and those for columns also a step of 0, be it
    // of the source or of the sums.
    expectErrors(rows.intFilterRowAcc_8u_C3, {{vekStsSizeErr, anySrc, anyDst, 0, anySrc, 1, false}});
    expectErrors(rows.intFilterColAcc_8u, {{vekStsStepErr, anySrc, anyDst, 1, anySrc, 1, false, 0}});
    expectErrors(rows.intFilterColAcc2_8u, {{vekStsStepErr, anySrc, anyDst, 1, anySrc, 1, false, 4, 0}});
}

// ---- Rounding, memory and errors --------------------------------------------------------------------------

TEST(Convolution, roundsAsPromised) {
    // 13 / 3 and 13 / 2: up, as the caller's thread rounds, or to the nearest, halves to even.
    auto expectRounded = [](auto filter, auto pixel, int channels, int third, int thirdAtMx) {
        using T = decltype(pixel);
        // With taps {0, 1, 0} a result is a single pixel over the divisor. Rounding up is in force
        // during the call, so a filter that follows the thread gives 5 for 13 / 3, and one that
        // rounds to nearest gives 4.
        forEachLevel([&] {
            const std::vector<T> src(100, pixel);
            const int32_t step = int32_t(src.size() * sizeof(T)), taps[] = {0, 1, 0};
            for (int divisor : {3, 2}) {
                std::vector<T> dst(16 * channels);
                _MM_SET_ROUNDING_MODE(_MM_ROUND_UP);
                const StatusCode status =
                    filter(src.data(), step, dst.data(), step, RegionSize{16 / channels, 1}, taps,
                           RegionSize{3, 1}, RegionPoint{2, 0}, divisor);
                // Has to come before the mode is reset, as it checks that the filter left it
                // alone.
                EXPECT_EQ(_MM_GET_ROUNDING_MODE(), _MM_ROUND_UP);
                _MM_SET_ROUNDING_MODE(_MM_ROUND_NEAREST);
                EXPECT_EQ(status, vekStsNoErr);
                // 13 / 2 becomes 6 at every level, so halves go to even there despite the thread's
                // mode.
                EXPECT_EQ(dst[0], divisor == 2 ? pixel / 2 : currentLevel() == levelMx ? thirdAtMx : third);
            }
        });
    };
    expectRounded(vekiFilter_8u_C1R, uint8_t(13), 1, 5, 4);
    expectRounded(vekiFilter_8u_AC4R, uint8_t(13), 4, 5, 4);
    expectRounded(vekiFilter_16s_C1R, int16_t(13), 1, 5, 4);
    expectRounded(vekiFilter_16u_C1R, uint16_t(13), 1, 4, 4);
    expectRounded(vekiFilter_16s_AC4R, int16_t(13), 4, 4, 4);
    // -14 / 3 is about -4.67: to nearest it gives -5, while rounding up would give -4.
    expectRounded(vekiFilter_16s_AC4R, int16_t(-14), 4, -5, -5);
}

TEST(Convolution, worksWithoutMemory) {
    const EmptyHeap emptyHeap;
    // Set together with the empty heap, so that the models expect what the filters do without
    // buffers.
    withoutMemory = true;
    const Kernel kernel({5, 3}, {1, 1}, 14);
    expectDivided<uint8_t>(AC4, vekiFilter_8u_AC4R, kernel);
    expectDivided<int16_t>(C1, vekiFilter_16s_C1R, kernel);
    expectScaled<uint16_t>(C1, vekiFilter_16u_C1R, kernel);
    // 256 taps still work on an empty heap.
    expectScaled<int16_t>(AC4, vekiFilter_16s_AC4R, Kernel({16, 16}, {1, 1}, 14));
    expectFloats(C1, vekiFilter_32f_C1R, kernel);
    // 257 taps can't be handled without memory. The null pictures and the empty size in the same
    // call show that this error is reported ahead of theirs.
    expectErrors(vekiFilter_16u_C1R,
                 {{vekStsMemAllocErr, nullptr, 0, nullptr, 0, {0, 0}, anySrc, {1, 257}, {0, 0}, 1}});
    auto withTapsOnly = [](auto... all) -> decltype(vekiFilter_8u_C1R(all...)) {
        // Made anew within each call, so what it allows is available to every call and not just to
        // the first.
        const EmptyHeap exceptForTaps(1);
        return vekiFilter_8u_C1R(all...);
    };
    for (int tap : {1, 100000}) {
        // The divisor equals the taps, so the result is the sum of two pixels, saturated, for a
        // tap that fits 16 bits and for one that doesn't.
        expectDivided<uint8_t>(C1, withTapsOnly, Kernel({3, 1}, {1, 0}, tap, {tap, 0, tap}));
    }
    // Later tests read this flag through asBaseline().
    withoutMemory = false;
}

TEST(Convolution, checksArguments) {
    constexpr RegionSize none = {1, 0}, one = {1, 1}, three = {3, 3};
    constexpr RegionPoint at = {0, 0};
    // Null taps are reported before sizes, sizes before a zero divisor, and that before steps. One
    // result under three columns reads three pixels of 4 bytes, so a source step of 12 is enough
    // and 11 is not. In the last case the length of a row would wrap to 0 in 32 bits.
    expectErrors(vekiFilter_8u_AC4R,
                 {{vekStsNullPtrErr, anySrc, 0, anyDst, 0, none, nullptr, none, at, 0},
                  {vekStsSizeErr, anySrc, 0, anyDst, 0, none, anySrc, one, at, 0},
                  {vekStsSizeErr, anySrc, 0, anyDst, 0, one, anySrc, none, at, 0},
                  {vekStsDivisorErr, anySrc, 0, anyDst, 0, one, anySrc, one, at, 0},
                  {vekStsStepErr, anySrc, 11, anyDst, 4, one, anySrc, three, at, 1},
                  {vekStsStepErr, anySrc, 12, anyDst, 3, one, anySrc, three, at, 1},
                  // 2^32 bytes in a row
                  {vekStsStepErr, anySrc, 12, anyDst, 4, {1 << 30, 1}, anySrc, one, at, 1}});
    constexpr int32_t most = INT32_MAX; // a source row would have two pixels more
    expectErrors(vekiFilter_8u_C1R,
                 {{vekStsStepErr, anySrc, most, anyDst, most, {most, 1}, anySrc, three, at, 1}});
    // The kernel comes first here: its taps, size and divisor are checked before the pictures, so
    // a null source is reported only once they are in order. A source row needs 3 pixels of 8
    // bytes, and 23 is one short.
    expectErrors(vekiFilter_16s_AC4R, {{vekStsNullPtrErr, anySrc, 0, anyDst, 0, none, nullptr, none, at, 0},
                                       {vekStsSizeErr, nullptr, 0, anyDst, 0, none, anySrc, none, at, 0},
                                       {vekStsDivisorErr, nullptr, 0, anyDst, 0, none, anySrc, one, at, 0},
                                       {vekStsNullPtrErr, nullptr, 0, anyDst, 0, none, anySrc, one, at, 1},
                                       {vekStsSizeErr, anySrc, 0, anyDst, 0, none, anySrc, one, at, 1},
                                       {vekStsStepErr, anySrc, 23, anyDst, 8, one, anySrc, three, at, 1}});
    // Three floats fill the source step of 12, so it is the destination step of 3 that fails.
    expectErrors(vekiFilter_32f_C1R, {{vekStsNullPtrErr, anySrc, 0, nullptr, 0, none, anySrc, none, at},
                                      {vekStsSizeErr, anySrc, 0, anyDst, 0, one, anySrc, none, at},
                                      {vekStsStepErr, anySrc, 12, anyDst, 3, one, anySrc, three, at}});
}

} // namespace
