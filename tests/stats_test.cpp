/*
 * Checks histograms, minima and maxima, and spatial moments of images against plain loops or fixed
 * numbers. The helpers counted and expectExtremes recompute the results pixel by pixel and compare
 * them with what the tested function wrote, with output prefilled so that a missing or surplus
 * write shows. The Moments fixture owns one state per test: vekiMoments64f_32f_C1R fills it, and
 * only then can moment() read from it. The argument tests pass several bad arguments at once to
 * pin down which error is reported first.
 */
#include "image/stats/kernels.h"
#include "kernels.h"

using namespace zelto;

namespace {

// ---- Histograms -------------------------------------------------------------------------------------------

using Levels = std::vector<int32_t>;

// Bin k counts the pixels from levels[k] up to but without levels[k + 1]. Each bin is tested on
// its own, so levels that don't rise may count a pixel twice or not at all: with 5, 5, 9, 2, 200
// the value 7 falls into [5, 9) and into [2, 200). There must be at least one level, or the size
// wraps.
template <class T>
std::vector<int32_t> counted(const Image<T>& src, int channel, const Levels& levels) {
    std::vector<int32_t> bins(levels.size() - 1);
    for (int y = 0; y < src.size.height; ++y) {
        for (int x = 0; x < src.size.width; ++x) {
            for (size_t k = 0; k < bins.size(); ++k) {
                bins[k] += levels[k] <= src(x, y, channel) && src(x, y, channel) < levels[k + 1];
            }
        }
    }
    return bins;
}

// Levels that rise, repeat, fall, or lie outside a pixel's range.
const Levels someLevels[] = {
    {0, 1, 100, 200, 255, 256}, {5, 5, 9, 2, 200, 100, 1000, 500}, {INT32_MIN, 3, INT32_MAX}, {0, 65536}};

template <class T>
void expectCounts(Given<T> given, auto function) {
    for (const Levels& levels : someLevels) {
        SCOPED_TRACE(testing::PrintToString(levels));
        forEachImage<T>(given, [&](auto src) {
            // Starting from -1 shows whether the function sets the bins or merely adds to them.
            std::vector<int32_t> bins(levels.size() - 1, -1);
            EXPECT_EQ(
                function(src.pixels, src.step, src.size, bins.data(), levels.data(), int32_t(levels.size())),
                0);
            EXPECT_EQ(bins, counted(src, 0, levels));
        });
    }
}

TEST(Histogram, countsBetweenLevels) {
    expectCounts<uint8_t>({}, vekiHistogramRange_8u_C1R);
    expectCounts<uint16_t>({}, vekiHistogramRange_16u_C1R);
    // Large regions and many levels count in another way.
    expectCounts<uint8_t>({.sizes = {{4099, 64}}}, vekiHistogramRange_8u_C1R);
    expectCounts<uint16_t>({.sizes = {{4099, 16}}}, vekiHistogramRange_16u_C1R);
    // All 65536 pixels fall into the same bin, one more than a 16 bit counter can hold.
    expectCounts<uint16_t>({.sizes = {{65536, 1}}, .values = {7}}, vekiHistogramRange_16u_C1R);
}

TEST(Histogram, channelsHaveTheirOwn) {
    auto check = [](auto src) {
        int32_t bins[3][8];
        int32_t* const hist[] = {bins[0], bins[1], bins[2]};
        const int32_t* const levels[] = {someLevels[0].data(), someLevels[1].data(), someLevels[2].data()};
        // These are numbers of levels and have to match the sizes of the first three lists; each
        // channel has one bin less, at most 7 of the 8 in its row.
        const int32_t counts[] = {6, 8, 3};
        EXPECT_EQ(vekiHistogramRange_8u_AC4R(src.pixels, src.step, src.size, hist, levels, counts), 0);
        for (int c = 0; c < 3; ++c) {
            EXPECT_EQ(std::vector(hist[c], hist[c] + counts[c] - 1), counted(src, c, someLevels[c]));
        }
    };
    forEachImage<uint8_t>({.layout = AC4}, check);
    forEachImage<uint8_t>({.layout = AC4, .sizes = {{4099, 64}}}, check);
}

TEST(Histogram, checksArguments) {
    static constexpr int32_t two[] = {0, 9}, counts[] = {2, 2, 2}, tooFew[] = {2, 1, 2};
    static constexpr const int32_t* levels[] = {two, two, two};
    static int32_t* const bins[] = {anyDst, anyDst, anyDst};
    static int32_t* const last[] = {anyDst, anyDst, nullptr};
    constexpr RegionSize none = {1, 0}, one = {1, 1};
    // Each row mends the error reported by the row before and keeps the later ones, which fixes
    // the order: null pointer, size, step, number of levels.
    expectErrors(vekiHistogramRange_16u_C1R, {{vekStsNullPtrErr, anySrc, 0, none, nullptr, two, 1},
                                              {vekStsSizeErr, anySrc, 0, none, anyDst, two, 1},
                                              {vekStsStepErr, anySrc, 0, one, anyDst, two, 1},
                                              {vekStsHistoNofLevelsErr, anySrc, 1, one, anyDst, two, 1}});
    // Here the number of levels comes first, even before a null pointer, and one bad channel is
    // enough.
    expectErrors(vekiHistogramRange_8u_AC4R,
                 {{vekStsHistoNofLevelsErr, anySrc, 0, none, last, levels, tooFew},
                  {vekStsNullPtrErr, anySrc, 0, none, last, levels, counts},
                  {vekStsSizeErr, anySrc, 0, none, bins, levels, counts},
                  {vekStsStepErr, anySrc, 0, one, bins, levels, counts}});
}

// ---- Minimum and maximum ----------------------------------------------------------------------------------

void expectExtremes(Given<uint8_t> given, auto function) {
    const int channels = given.layout.used;
    forEachImage<uint8_t>(given, [&](auto src) {
        // 255 and 0 give way to any pixel.
        std::array<uint8_t, 4> lowest = {255, 255, 255, 255}, highest = {}, gotMin, gotMax;
        gotMin.fill(77);
        gotMax.fill(77);
        for (int y = 0; y < src.size.height; ++y) {
            for (int x = 0; x < src.size.width; ++x) {
                for (int c = 0; c < channels; ++c) {
                    lowest[c] = std::min(lowest[c], src(x, y, c));
                    highest[c] = std::max(highest[c], src(x, y, c));
                }
            }
        }
        // Entries past the used channels must keep their 77, so a function that writes more
        // results than it has channels fails.
        std::fill(lowest.begin() + channels, lowest.end(), 77);
        std::fill(highest.begin() + channels, highest.end(), 77);
        EXPECT_EQ(function(src.pixels, src.step, src.size, gotMin.data(), gotMax.data()), 0);
        EXPECT_EQ(gotMin, lowest);
        EXPECT_EQ(gotMax, highest);
    });
}

TEST(MinMax, findsThem) {
    // Among the usual values are many black and white ones. The others hardly repeat, so that each counts.
    std::vector<uint8_t> grey(1009);
    for (size_t i = 0; i < grey.size(); ++i) {
        // The remainder is taken before 1 is added, so values run from 1 to 254 and never reach
        // black or white: 1, 90, 179, 14. As 89 and 254 have no common factor, they repeat only
        // after 254 pixels.
        grey[i] = uint8_t(1 + i * 89 % 254);
    }
    for (const auto& values : {std::vector<uint8_t>(), grey}) {
        expectExtremes({.values = values}, vekiMinMax_8u_C1R);
        expectExtremes({.layout = AC4, .values = values}, vekiMinMax_8u_AC4R);
    }
}

TEST(MinMax, followsAnyStep) {
    const uint8_t rows[] = {9, 5, 7};
    forEachLevel([&] {
        uint8_t least, greatest;
        // Going back one byte per row reads 7 and then 5 and must not reach the 9. Below, a step
        // of 0 reads the same 9 three times.
        EXPECT_EQ(vekiMinMax_8u_C1R(rows + 2, -1, {1, 2}, &least, &greatest), 0);
        EXPECT_EQ(least, 5);
        EXPECT_EQ(greatest, 7);
        EXPECT_EQ(vekiMinMax_8u_C1R(rows, 0, {1, 3}, &least, &greatest), 0);
        EXPECT_EQ(least, 9);
    });
    expectErrors(vekiMinMax_8u_AC4R, {{vekStsNullPtrErr, anySrc, 0, {1, 0}, anyDst, nullptr},
                                      {vekStsSizeErr, anySrc, 0, {1, 0}, anyDst, anyDst}});
}

TEST(MinMax, everyLayout) {
    // pick chooses the function of one layout from a table, so the same choice serves the combined
    // function and the separate ones.
    auto expectIn = [](Layout layout, auto pick) {
        expectExtremes({.layout = layout},
                       kernelOf(minMaxObject, [=](const MinMaxObject& all) { return pick(all.minMax); }));
        auto oneByOne = [=](auto src, int32_t step, RegionSize size, uint8_t* least, uint8_t* greatest) {
            const MinMaxObject& all = *minMaxObject();
            // The maximum is only looked for if the minimum returned 0; otherwise that status is
            // the result.
            return pick(all.min)(src, step, size, least) ?: pick(all.max)(src, step, size, greatest);
        };
        expectExtremes({.layout = layout}, oneByOne);
    };
    expectIn(C1, [](auto& functions) { return functions.c1; });
    expectIn(C3, [](auto& functions) { return functions.c3; });
    expectIn(C4, [](auto& functions) { return functions.c4; });
    expectIn(AC4, [](auto& functions) { return functions.ac4; });
}

TEST(MinMax, findsWhereTheyAreFirst) {
    // The fifth column lies outside the region of 4 by 3, and its 0 and 255 would win if they were
    // read. First means the upper row, then the left column: the 3 at x = 1, y = 1 comes before
    // the one at x = 0, y = 2.
    const uint8_t rows[][5] = {{5, 7, 9, 9, 0}, {7, 3, 3, 9, 255}, {3, 5, 5, 5, 0}};
    forEachLevel([&] {
        const MinMaxObject& all = *minMaxObject();
        uint8_t value;
        int32_t x, y;
        EXPECT_EQ(all.minIndex(rows[0], 5, {4, 3}, &value, &x, &y), 0);
        EXPECT_EQ(std::tuple(value, x, y), std::tuple(3, 1, 1));
        EXPECT_EQ(all.maxIndex(rows[0], 5, {4, 3}, &value, &x, &y), 0);
        EXPECT_EQ(std::tuple(value, x, y), std::tuple(9, 2, 0));
        uint32_t index;
        // The length and the index count pixels, and only the first channel is compared: the 9 in
        // the third byte belongs to pixel 0 and is passed over, the next one starts pixel 1. If
        // nothing matches, the index is the length.
        EXPECT_EQ(all.findValue.c3(rows[0], 5, 9, &index), 0);
        EXPECT_EQ(index, 1u);
        EXPECT_EQ(all.findValue.c4(rows[0], 3, 9, &index), 0);
        EXPECT_EQ(index, 2u);
        EXPECT_EQ(all.findValue.c1(rows[0], 4, 3, &index), 0);
        EXPECT_EQ(index, 4u); // there is none
    });
}

// ---- Moments ----------------------------------------------------------------------------------------------

class Moments : public testing::Test {
protected:
    Moments() { vekiMomentInitAlloc_64f(&state, 0); }
    ~Moments() override { vekiMomentFree_64f(state); }

    double moment(int32_t mOrd, int32_t nOrd, RegionPoint offset) const {
        // NaN equals nothing, so a call that leaves the value unwritten can't pass a comparison.
        double value = NAN;
        EXPECT_EQ(vekiGetSpatialMoment_64f(state, mOrd, nOrd, 0, offset, &value), 0);
        return value;
    }

    MomentState* state = nullptr;
};

// The order of the additions is part of the result.
TEST_F(Moments, addUpRows) {
    forEachImage<float>({.values = finiteValues<float>()}, [&](auto src) {
        ASSERT_EQ(vekiMoments64f_32f_C1R(src.pixels, src.step, src.size, state), 0);
        for (int p = 0; p < 4; ++p) {
            double moments[4] = {};
            for (int y = 0; y < src.size.height; ++y) {
                double sums[2] = {};
                for (int x = 0; x < src.size.width; ++x) {
                    double term = src(x, y);
                    for (int i = 0; i < p; ++i) {
                        term *= x;
                    }
                    // Above levelMx the odd columns of whole groups of four have a sum of their
                    // own, and the rest goes to the first: in a row of 7, columns 1 and 3 go to
                    // the second sum, 0, 2, 4, 5 and 6 to the first. At levelMx there is just one
                    // sum.
                    sums[currentLevel() != levelMx && x < src.size.width / 4 * 4 && x % 2] += term;
                }
                double term = sums[0] + sums[1];
                for (double& m : moments) {
                    m += term;
                    term *= y;
                }
            }
            for (int q = 0; p + q < 4; ++q) {
                EXPECT_EQ(moment(p, q, {0, 0}), moments[q]) << p << ' ' << q;
            }
        }
    });
}

TEST_F(Moments, moveWithTheOffset) {
    const float pixels[] = {0.1f, -1.7f, 2.3f, 1e-3f, 7.9f, -0.6f};
    struct {
        int32_t mOrd, nOrd;
        // Unless a case gives its own value for levelE9, it expects the same there. Three cases
        // do, and differ by one or two units in the last place.
        double expected, atE9 = expected;
    } cases[] = {
        {0, 0, 0x1.0008311afp+3},
        {1, 0, 0x1.1b22a3c9b9d8p+12},
        {0, 1, -0x1.b2991a8b5258p+12},
        {2, 0, 0x1.391ba1bdff34ep+21},
        {1, 1, -0x1.e09abe30f93e2p+21},
        {0, 2, 0x1.70d9f1c6a6383p+22},
        {3, 0, 0x1.5a40ef933ddfap+30, 0x1.5a40ef933ddfbp+30},
        {2, 1, -0x1.09bd9e6e6d667p+31},
        {1, 2, 0x1.97e5e5c6f7d35p+31, 0x1.97e5e5c6f7d33p+31},
        {0, 3, -0x1.390d0a13c25e7p+32, -0x1.390d0a13c25e8p+32},
    };
    forEachLevel([&] {
        ASSERT_EQ(vekiMoments64f_32f_C1R(pixels, 12, {3, 2}, state), 0);
        // The offset is added to the coordinates: the pixels sum to 8.001 and have a first moment
        // in x of 9.6, so moving by 565 gives 565 * 8.001 + 9.6, about 4530.165.
        for (const auto& c : cases) {
            EXPECT_EQ(moment(c.mOrd, c.nOrd, {565, -870}), currentLevel() == levelE9 ? c.atE9 : c.expected)
                << c.mOrd << ' ' << c.nOrd;
        }
    });
}

TEST_F(Moments, checkArguments) {
    // Whatever isn't a state has another first word.
    MomentState* const other = anyDst;
    constexpr RegionSize none = {0, 1}, one = {1, 1}, wide = {INT32_MAX, 1};
    expectErrors(vekiMomentInitAlloc_64f, {{vekStsNullPtrErr, nullptr, 0}});
    expectErrors(vekiMomentFree_64f, {{vekStsNullPtrErr, nullptr}, {vekStsContextMatchErr, other}});
    expectErrors(vekiGetSpatialMoment_64f,
                 {{vekStsChannelErr, state, 0, 0, 0, {}, anyDst}}); // not filled yet
    const float pixel = 1;
    ASSERT_EQ(vekiMoments64f_32f_C1R(&pixel, 4, one, state), 0);
    // Errors rank as null pointer, state, step, size, stride. A row of one float needs 4 bytes, so
    // 3 are too few; the bytes of the wide row don't fit 32 bits and would wrap to -4.
    expectErrors(vekiMoments64f_32f_C1R, {{vekStsNullPtrErr, nullptr, 4, one, other},
                                          {vekStsContextMatchErr, anySrc, 0, none, other},
                                          {vekStsStepErr, anySrc, 0, none, state},
                                          {vekStsSizeErr, anySrc, 1, none, state},
                                          {vekStsStrideErr, anySrc, 3, one, state},
                                          {vekStsStrideErr, anySrc, INT32_MAX, wide, state}});
    // Orders are checked before the channel. They may add up to 3 at most and neither may be
    // negative, and the sum of two INT32_MAX must not pass by wrapping to -2.
    expectErrors(vekiGetSpatialMoment_64f, {{vekStsNullPtrErr, other, 9, 0, 0, {}, nullptr},
                                            {vekStsContextMatchErr, other, 9, 0, 0, {}, anyDst},
                                            {vekStsSizeErr, state, 2, 2, 1, {}, anyDst},
                                            {vekStsSizeErr, state, -1, 2, 0, {}, anyDst},
                                            {vekStsSizeErr, state, INT32_MAX, INT32_MAX, 0, {}, anyDst},
                                            {vekStsChannelErr, state, 0, 0, 1, {}, anyDst},
                                            {vekStsChannelErr, state, 0, 0, -1, {}, anyDst}});
    // The failed calls left the state as it was, and an offset doesn't change the moment of order
    // 0.
    EXPECT_EQ(moment(0, 0, {3, 3}), 1);
}

TEST(Stats, withoutMemory) {
    const std::vector<uint16_t> pixels(70000);
    const int32_t levels[] = {0, 99};
    const EmptyHeap emptyHeap;
    expectErrors(vekiMomentInitAlloc_64f, {{vekStsMemAllocErr, anyDst, 0}});
    forEachLevel([&] {
        int32_t bin = 7;
        EXPECT_EQ(vekiHistogramRange_16u_C1R(pixels.data(), 140000, {70000, 1}, &bin, levels, 2),
                  vekStsMemAllocErr);
        // The bin was cleared although the call failed.
        EXPECT_EQ(bin, 0);
        // Bytes are counted without memory even in a large region. With a step of 1 the rows
        // overlap, so 2048 + 127 bytes of source are enough.
        EXPECT_EQ(vekiHistogramRange_8u_C1R(anySrc, 1, {2048, 128}, &bin, levels, 2), 0);
        EXPECT_EQ(bin, 2048 * 128);
    });
}

} // namespace
