/*
 * Checks lookup tables given as levels and values, with steps or with lines between the levels,
 * and tables with an entry for each pixel value. Two slow models, stepwise and linear, search the
 * intervals for a single pixel; model() and the lambdas for several channels wrap them for
 * expectImage, which compares them with the library's functions. Where the result depends on the
 * region's size or on rounding, the tests hold numbers worked out by hand instead. The remaining
 * tests cover the order of the argument checks and calls without memory.
 */
#include "image/stats/kernels.h"
#include "kernels.h"

using namespace zelto;

namespace {

// Interval k reaches from levels[k] up to, but without, levels[k + 1]. Steps need one value less
// than there are levels; lines also read the value at an interval's end and so need as many values
// as levels.
struct Intervals {
    std::vector<int32_t> levels, values;

    int32_t count() const { return int32_t(levels.size()); }
};

template <class T>
T saturated(double x) {
    // Clamping comes before the cast, as C++ leaves the cast of a double outside T's range
    // undefined. The lower bound is 0, so this suits unsigned types only.
    return T(std::clamp(x, 0., double(std::numeric_limits<T>::max())));
}

template <class T>
T stepwise(const Intervals& given, T v) {
    // The levels needn't rise. A pixel at or above the last level stays as it is, even inside an
    // interval, and where intervals overlap the last one wins. With levels 100, 20, 250, 200 and
    // values 1, 2, 3, a 50 lies only in [20, 250) and becomes 2, while a 210 is above 200 and
    // stays.
    T result = v;
    for (int k = 0; k + 1 < given.count() && v < given.levels.back(); ++k) {
        if (given.levels[k] <= v && v < given.levels[k + 1]) {
            result = saturated<T>(given.values[k]);
        }
    }
    return result;
}

// Exact where all intervals have a power of two as their length.
template <class T>
T linear(const Intervals& given, T v) {
    for (int k = 0; k + 1 < given.count(); ++k) {
        const double from = given.levels[k], to = given.levels[k + 1];
        if (from <= v && v < to) {
            // Subtracting as double avoids an overflow of 32 bits. Adding 0.5 before floor rounds
            // halves up: from -100 at -64 to 300 at 64, a pixel of 1 gives -100 + 400 * 65 / 128 =
            // 103.125, so 103.
            const double rise = given.values[k + 1] - double(given.values[k]);
            return saturated<T>(std::floor(given.values[k] + rise * (v - from) / (to - from) + 0.5));
        }
    }
    return v;
}

template <class T>
auto model(T (*rule)(const Intervals&, T), const Intervals& given) {
    // The lambda keeps its own copy of the intervals, so it may outlive the argument.
    return [=](auto src, int x, int y, int) { return rule(given, src(x, y)); };
}

TEST(LookupTable, givesEachIntervalItsValue) {
    // The equal levels 10 and 10 enclose nothing, so the -1 is never used, while 300 and 70000
    // have to saturate. Of the others, outside touches only 65535, below touches no pixel, and the
    // one interval of all is longer than 32 signed bits can tell.
    const Intervals rising = {{-5, 10, 10, 100, 131, 200}, {7, -1, 300, 70000, 0}};
    const Intervals falling = {{100, 20, 250, 200}, {1, 2, 3}}, outside = {{65535, 65536, 70000}, {1, 2}},
                    below = {{-9, -2, 0}, {1, 2}}, all = {{INT32_MIN, INT32_MAX}, {9}};
    for (const Intervals& i : {rising, falling, outside, below, all}) {
        SCOPED_TRACE(testing::PrintToString(i.levels));
        expectImage<uint8_t>(everyValue<uint8_t>(),
                             with(vekiLUT_8u_C1R, i.values.data(), i.levels.data(), i.count()),
                             model(stepwise<uint8_t>, i));
        expectImage<uint16_t>(everyValue<uint16_t>(),
                              with(vekiLUT_16u_C1R, i.values.data(), i.levels.data(), i.count()),
                              model(stepwise<uint16_t>, i));
    }
    expectImage<uint8_t>({}, with(vekiLUT_8u_C1R, rising.values.data(), rising.levels.data(), 6),
                         model(stepwise<uint8_t>, rising));
    for (const Intervals& i : {rising, outside}) {
        expectImage<uint16_t>({}, with(vekiLUT_16u_C1R, i.values.data(), i.levels.data(), i.count()),
                              model(stepwise<uint16_t>, i));
    }
}

// Small 16u regions are searched by bisection, which doesn't find [5, 20) for a 7.
TEST(LookupTable, fallingLevelsDependOnTheSize) {
    const int32_t levels[] = {10, 5, 20}, values[] = {100, 200};
    std::vector<uint16_t> src(64 * 101, 7), dst(src.size());
    forEachLevel([&] {
        for (int height : {64, 65, 100, 101}) {
            EXPECT_EQ(vekiLUT_16u_C1R(src.data(), 128, dst.data(), 128, {64, height}, values, levels, 3), 0);
            // Searching stops at 64 x 100 = 6400 pixels on level mx and at 64 x 64 = 4096 on the
            // others. Above that the 7 is found in [5, 20) and becomes 200.
            EXPECT_EQ(dst[0], height <= (currentLevel() == levelMx ? 100 : 64) ? 7 : 200) << height;
        }
    });
}

TEST(LookupTable, interpolates) {
    // The lengths 128, 8, 1 and 128, and 65536 below, are powers of two, as the exact model needs.
    const Intervals i = {{-64, 64, 72, 73, 201}, {-100, 300, 10, 200, 100}};
    const Intervals steep = {{0, 65536}, {-100000, 200000}};
    expectImage<uint8_t>(everyValue<uint8_t>(),
                         with(vekiLUT_Linear_8u_C1R, i.values.data(), i.levels.data(), 5),
                         model(linear<uint8_t>, i));
    expectImage<uint16_t>(everyValue<uint16_t>(),
                          with(vekiLUT_Linear_16u_C1R, steep.values.data(), steep.levels.data(), 2),
                          model(linear<uint16_t>, steep));
}

template <class T>
void expectPixels(auto function, const Intervals& i, std::vector<std::pair<int, int>> pixels) {
    SCOPED_TRACE(testing::PrintToString(i.levels));
    forEachLevel([&] {
        for (auto [pixel, expected] : pixels) {
            // The call works in place, so each one needs the pixel afresh.
            T result = T(pixel);
            EXPECT_EQ(function(&result, 1, &result, 1, {1, 1}, i.values.data(), i.levels.data(), i.count()),
                      0);
            EXPECT_EQ(result, expected) << pixel;
        }
    });
}

TEST(LookupTable, linesAtTheEdges) {
    expectPixels<uint8_t>(vekiLUT_Linear_8u_C1R, {{0, 3}, {0, 1}}, {{0, 0}, {1, 0}, {2, 1}, {3, 3}});
    // The line crosses both ends of the range: 51 gives -0.39 and so 0, 52 gives 1.56 and so 2,
    // 181 gives 253.52 and 182 gives 255.47.
    expectPixels<uint8_t>(vekiLUT_Linear_8u_C1R, {{0, 256}, {-100, 400}},
                          {{51, 0}, {52, 2}, {181, 254}, {182, 255}});
    // A single entry has the value of the interval's start, even if that lies below 0.
    expectPixels<uint8_t>(vekiLUT_Linear_8u_C1R, {{-5, 1}, {50, 100}}, {{0, 50}});
    // Intervals above the range leave white alone.
    expectPixels<uint8_t>(vekiLUT_Linear_8u_C1R, {{300, 400, 500}, {7, 8, 9}}, {{255, 255}});
    // The second interval runs on past 255 and must keep its slope up to there: 100 + 100 * 127 /
    // 172 = 173.8 for white, so 174.
    expectPixels<uint8_t>(vekiLUT_Linear_8u_C1R, {{0, 128, 300, 400}, {0, 100, 200, 250}},
                          {{254, 173}, {255, 174}});
    // Differences beyond 32 bits.
    expectPixels<uint8_t>(vekiLUT_Linear_8u_C1R, {{-2000000000, 2000000000}, {-2000000000, 2000000000}},
                          {{0, 0}, {200, 200}});
    expectPixels<uint8_t>(vekiLUT_Linear_8u_C1R, {{0, 2}, {0, INT32_MAX}}, {{1, 255}});
    // 999 and 2000 lie outside and stay. 1500 falls on 32767.5, which rounds up.
    expectPixels<uint16_t>(vekiLUT_Linear_16u_C1R, {{1000, 2000}, {0, 65535}},
                           {{999, 999}, {1001, 66}, {1500, 32768}, {1999, 65469}, {2000, 2000}});
}

TEST(LookupTable, channelsHaveTheirOwn) {
    // Static, as the lambdas below use the intervals without capturing them. There are three
    // entries, so c must stay below 3; alpha has no intervals.
    static const Intervals channels[] = {
        {{0, 128}, {9, 137}}, {{64, 128, 256}, {1, 2, 130}}, {{-256, 256}, {7, 519}}};
    static const int32_t* const values[] = {channels[0].values.data(), channels[1].values.data(),
                                            channels[2].values.data()};
    static const int32_t* const levels[] = {channels[0].levels.data(), channels[1].levels.data(),
                                            channels[2].levels.data()};
    static const int32_t counts[] = {2, 3, 2};
    auto steps = [](auto src, int x, int y, int c) { return stepwise(channels[c], src(x, y, c)); };
    auto lines = [](auto src, int x, int y, int c) { return linear(channels[c], src(x, y, c)); };
    expectImage<uint8_t>({.layout = AC4}, with(vekiLUT_8u_AC4R, values, levels, counts), steps);
    expectImage<uint8_t>({.layout = AC4}, with(vekiLUT_8u_AC4IR, values, levels, counts), steps);
    expectImage<uint8_t>({.layout = AC4}, with(vekiLUT_Linear_8u_AC4R, values, levels, counts), lines);
    expectImage<uint8_t>({.layout = AC4}, with(vekiLUT_Linear_8u_AC4IR, values, levels, counts), lines);
}

TEST(LookupTable, checksArguments) {
    static constexpr int32_t two[] = {0, 9};
    constexpr RegionSize none = {0, 1}, one = {1, 1};
    // Each row has the faults of later checks as well, which fixes the order: pointers, size,
    // steps, number of levels. A single level bounds no interval and is refused.
    expectErrors(vekiLUT_16u_C1R, {{vekStsNullPtrErr, anySrc, 0, anyDst, 1, none, two, nullptr, 1},
                                   {vekStsSizeErr, anySrc, 0, anyDst, 1, none, two, two, 1},
                                   {vekStsStepErr, anySrc, 1, anyDst, 0, one, two, two, 1},
                                   {vekStsLUTNofLevelsErr, anySrc, 1, anyDst, 1, one, two, two, 1}});
    // The channels' own arguments come first, one channel after the other.
    static constexpr const int32_t *channels[] = {two, two, two}, *second[] = {two, nullptr, two};
    static constexpr int32_t counts[] = {2, 2, 2}, tooFew[] = {1, 2, 2};
    // The first channel's count of 1 is reported before the second channel's missing values, and
    // both kinds of fault come before an empty size.
    expectErrors(vekiLUT_8u_AC4R,
                 {{vekStsNullPtrErr, anySrc, 0, anyDst, 1, none, channels, channels, nullptr},
                  {vekStsLUTNofLevelsErr, anySrc, 0, anyDst, 1, none, second, channels, tooFew},
                  {vekStsNullPtrErr, anySrc, 0, anyDst, 1, none, channels, second, counts},
                  {vekStsSizeErr, anySrc, 0, anyDst, 1, none, channels, channels, counts},
                  {vekStsStepErr, anySrc, 0, anyDst, 1, one, channels, channels, counts}});
}

TEST(LookupTable, needsMemoryForLargeTables) {
    static constexpr int32_t levels[] = {0, 9}, values[] = {1, 2};
    const EmptyHeap emptyHeap;
    expectErrors(vekiLUT_Linear_16u_C1R,
                 {{vekStsMemAllocErr, anySrc, 2, anyDst, 2, {1, 1}, values, levels, 2}});
    // One pixel more than the 6400 up to which level mx still searches without a table.
    expectErrors(vekiLUT_16u_C1R, {{vekStsMemAllocErr, anySrc, 2, anyDst, 2, {6401, 1}, values, levels, 2}});
}

// Each channel has a table, from a pixel's least value on.
template <class T>
void expectOwnTables() {
    using Entry = std::make_unsigned_t<T>;
    constexpr int size = 1 << 8 * sizeof(T);
    std::vector<Entry> tables(4 * size);
    for (size_t i = 0; i < tables.size(); ++i) {
        // The product scatters the entries, so neighbours, and the same place in two channels,
        // seldom agree and a wrong index shows.
        tables[i] = Entry(i * 40503 >> 3);
    }
    forEachLayout(lutObject, &LookUpsOf<T>::lut, [&](Layout layout, auto function) {
        // Entry 0 belongs to the least value: for int16_t a pixel of -32768 reads entry 0 of its
        // channel and a pixel of 0 reads entry 32768.
        expectImage<T>({.layout = layout}, with(function, tables.data()), [&](auto src, int x, int y, int c) {
            return T(tables[c * size + src(x, y, c) - std::numeric_limits<T>::min()]);
        });
    });
}

TEST(LookupTable, tablesOfTheCallers) {
    expectOwnTables<uint8_t>();
    expectOwnTables<int16_t>();
    expectOwnTables<uint16_t>();
}

} // namespace
