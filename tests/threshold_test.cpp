/*
 * Compares kernels that replace or clamp values beyond a threshold with small lambdas that state
 * the rule for one value. The generic helpers take a pointer to a member of a kernel table and
 * hand the kernel to expectImage or expectVector together with its model. Tests with tables of
 * their own cover what such models leave out: odd steps with alpha, NaNs and signed zeros, far
 * rows and the order of argument checks. Where the baseline differs, the expectation asks
 * currentLevel() while that level is being tested.
 */
#include "image/threshold/kernels.h"
#include "kernels.h"
#include "signal/kernels.h"

#include <sys/mman.h>

using namespace zelto;

namespace {

// Checks an in-place "greater" function and a "less" function against strict comparisons, so a
// pixel equal to the threshold must stay. At Limits::lowest() no finite value is less and at
// Limits::max() none is greater; there the image has to come out unchanged.
template <class T>
void expectReplaced(auto greaterInPlace, auto less) {
    using Limits = std::numeric_limits<T>;
    for (T threshold : {Limits::lowest(), T(100), Limits::max()}) {
        Given<T> given = {.oddSteps = OddSteps::roundedDownAtMx, .values = finiteValues<T>()};
        expectImage<T>(given, with(greaterInPlace, threshold, T(7)),
                       [&](auto src, int x, int y, int) { return src(x, y) > threshold ? T(7) : src(x, y); });
        expectImage<T>(given, with(less, threshold, T(7)),
                       [&](auto src, int x, int y, int) { return src(x, y) < threshold ? T(7) : src(x, y); });
    }
}

TEST(Threshold, replacesWhatIsBeyond) {
    expectReplaced<uint8_t>(vekiThreshold_GTVal_8u_C1IR, vekiThreshold_LTVal_8u_C1R);
    expectReplaced<int16_t>(vekiThreshold_GTVal_16s_C1IR, vekiThreshold_LTVal_16s_C1R);
    expectReplaced<uint16_t>(vekiThreshold_GTVal_16u_C1IR, vekiThreshold_LTVal_16u_C1R);
    expectReplaced<float>(vekiThreshold_GTVal_32f_C1IR, vekiThreshold_LTVal_32f_C1R);
}

TEST(Threshold, treatsChannelsByThemselvesAndKeepsAlpha) {
    // No byte is less than 0 in channel 0, and in channel 2 only 255 is greater than 254. Both
    // arrays have three entries, so the models can be asked only for channels 0 to 2.
    static constexpr uint8_t thresholds[] = {0, 100, 254}, values[] = {1, 2, 3};
    Given<uint8_t> given = {.layout = AC4, .oddSteps = OddSteps::untried};
    auto greater = [](auto src, int x, int y, int c) {
        return src(x, y, c) > thresholds[c] ? values[c] : src(x, y, c);
    };
    auto less = [](auto src, int x, int y, int c) {
        return src(x, y, c) < thresholds[c] ? values[c] : src(x, y, c);
    };
    expectImage<uint8_t>(given, with(vekiThreshold_GTVal_8u_AC4IR, thresholds, values), greater);
    expectImage<uint8_t>(given, with(vekiThreshold_LTVal_8u_AC4IR, thresholds, values), less);
    expectImage<uint8_t>(given, with(vekiThreshold_LTVal_8u_AC4R, thresholds, values), less);
}

// Each layout and type has these rules, with numbers for each channel.
template <class T, class... Numbers>
void expectInEveryLayout(Layouts<T, Numbers...> ThresholdsOf<T>::*rule, auto model, Numbers... numbers) {
    forEachLayout(thresholdKernels, rule, [&](Layout layout, auto function) {
        // AC4 with one byte per channel is left untried here because pixelsWithAlphaAtOddSteps
        // checks it byte by byte.
        const OddSteps oddSteps = layout == C1                      ? OddSteps::roundedDownAtMx
                                  : layout == AC4 && sizeof(T) == 1 ? OddSteps::untried
                                                                    : OddSteps::followed;
        expectImage<T>({.layout = layout, .oddSteps = oddSteps, .values = finiteValues<T>()},
                       with(function, numbers...), [&](auto src, int x, int y, int channel) {
                           // Takes the entry of this channel from each array: for gtVal, channel 1
                           // runs the model with a level of 7 and a value of 200.
                           return model(src(x, y, channel), numbers[channel]...);
                       });
    });
}

// Each Numbers in the template arguments below stands for one array the kernel takes: one for gt
// and lt, two for gtVal and ltVal, four for ltValGTVal, where the upper thresholds and their
// values come first.
template <class T>
void expectRules() {
    using Numbers = const T*;
    using Limits = std::numeric_limits<T>;
    using Thresholds = ThresholdsOf<T>;
    // Channel 2 leaves gt nothing to replace and channel 3 leaves lt nothing. For ltValGTVal the
    // lower thresholds are in levels and the upper ones in higher, none of them below its partner.
    // In channel 1 a 3 becomes 60, which exceeds 50 and would turn into 200 if it were looked at
    // again.
    static constexpr T levels[] = {100, 7, Limits::max(), Limits::lowest()}, values[] = {1, 200, 3, 4},
                       higher[] = {100, 50, Limits::max(), 90}, others[] = {90, 60, 70, 80};
    expectInEveryLayout<T, Numbers, Numbers>(
        &Thresholds::gtVal, [](T x, T level, T value) { return x > level ? value : x; }, levels, values);
    expectInEveryLayout<T, Numbers, Numbers>(
        &Thresholds::ltVal, [](T x, T level, T value) { return x < level ? value : x; }, levels, values);
    expectInEveryLayout<T, Numbers>(
        &Thresholds::gt, [](T x, T level) { return x > level ? level : x; }, levels);
    expectInEveryLayout<T, Numbers>(
        &Thresholds::lt, [](T x, T level) { return x < level ? level : x; }, levels);
    // The values lie beyond the other threshold: nothing is replaced twice.
    expectInEveryLayout<T, Numbers, Numbers, Numbers, Numbers>(
        &Thresholds::ltValGTVal,
        [](T x, T most, T above, T least, T below) { return x < least  ? below
                                                            : x > most ? above
                                                                       : x; },
        higher, values, levels, others);
}

TEST(Threshold, everyRuleTypeAndLayout) {
    expectRules<uint8_t>();
    expectRules<int16_t>();
    expectRules<uint16_t>();
    expectRules<float>();
}

// The baseline rounds steps down to whole pixels where both images are aligned, and only there.
TEST(Threshold, pixelsWithAlphaAtOddSteps) {
    // No byte is less than 0, so the call only copies the three colour bytes, and the expected
    // alpha bytes stay at the zeros dst starts with.
    static constexpr uint8_t thresholds[3] = {}, values[3] = {};
    alignas(4) const std::array<uint8_t, 12> src = {1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12};
    forEachLevel([&] {
        for (int from : {0, 1}) {
            for (int to : {0, 2}) {
                alignas(4) std::array<uint8_t, 12> dst = {}, expected = {};
                // The step of 5 becomes 4 only if from and to are both 0; the second row then goes
                // from src[4] to dst[4]. With from = 1 and to = 2 it goes from src[6] to dst[7].
                const int step = currentLevel() == levelMx && from + to == 0 ? 4 : 5;
                for (int c = 0; c < 3; ++c) {
                    expected[to + c] = src[from + c];
                    expected[to + step + c] = src[from + step + c];
                }
                EXPECT_EQ(vekiThreshold_LTVal_8u_AC4R(&src[from], 5, &dst[to], 5, {1, 2}, thresholds, values),
                          vekStsNoErr);
                EXPECT_EQ(dst, expected);
            }
        }
    });
}

// With a positive NaN, a negative one, and zeros of both signs the baseline decides by the bits.
TEST(Threshold, nansAndZeros) {
    constexpr float nan = NAN, big = 1e9;
    // The strings below have one place for each of these pixels, in this order. For threshold 0
    // the baseline puts NaN and 5 above it and -NaN, -0 and -5 below, while the other levels count
    // -0 as equal and let the less kernel replace both NaNs.
    const float pixels[] = {nan, -nan, 0.f, -0.f, -5.f, 5.f};
    struct {
        float threshold;
        const char *greater, *less, *greaterAtMx, *lessAtMx; // which pixels are replaced
    } cases[] = {
        {1.f, "     x", "xxxxx ", "x    x", " xxxx "},  {0.f, "     x", "xx  x ", "x    x", " x xx "},
        {-0.f, "     x", "xx  x ", "x x  x", " x  x "}, {nan, "      ", "xxxxxx", "  x  x", " x xx "},
        {-nan, "      ", "xxxxxx", "x xxxx", "      "}, {INFINITY, "      ", "xxxxxx", "x     ", " xxxxx"},
    };
    forEachLevel([&] {
        const bool mx = currentLevel() == levelMx;
        for (const auto& c : cases) {
            float greater[6], less[6];
            memcpy(greater, pixels, sizeof greater);
            EXPECT_EQ(vekiThreshold_GTVal_32f_C1IR(greater, 24, {6, 1}, c.threshold, big), 0);
            EXPECT_EQ(vekiThreshold_LTVal_32f_C1R(pixels, 24, less, 24, {6, 1}, c.threshold, big), 0);
            std::string replacedGreater, replacedLess;
            for (int i = 0; i < 6; ++i) {
                // The replacement 1e9 is none of the pixels, and a NaN that was kept compares
                // unequal to it, so equality alone tells what was replaced.
                replacedGreater += greater[i] == big ? 'x' : ' ';
                replacedLess += less[i] == big ? 'x' : ' ';
            }
            EXPECT_EQ(replacedGreater, mx ? c.greaterAtMx : c.greater) << c.threshold;
            EXPECT_EQ(replacedLess, mx ? c.lessAtMx : c.less) << c.threshold;
        }
    });
}

TEST(Threshold, reachesRowsFarAway) {
    constexpr int32_t step = 1 << 30;
    // The fourth row starts 3 * 2^30 = 3221225472 bytes in, more than int32_t holds, so offsets
    // must be added up in a wider type. The mapping reserves addresses only, and few pages are
    // ever touched. size_t(4) is needed because 4 * step would overflow an int.
    void* memory = mmap(nullptr, size_t(4) * step, PROT_READ | PROT_WRITE,
                        MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE, -1, 0);
    ASSERT_NE(memory, MAP_FAILED);
    uint8_t *pixels = static_cast<uint8_t*>(memory), &last = pixels[size_t(3) * step];
    forEachLevel([&] {
        // Set anew for each level, as the call before left a 1 here.
        last = 9;
        EXPECT_EQ(vekiThreshold_GTVal_8u_C1IR(pixels, step, {1, 4}, 8, 1), vekStsNoErr);
        EXPECT_EQ(last, 1);
    });
    munmap(memory, size_t(4) * step);
}

TEST(Threshold, checksArguments) {
    static constexpr uint8_t channels[3] = {};
    constexpr RegionSize none = {1, 0}, one = {1, 1};
    // Several calls are wrong in more than one way, which pins down the order of the checks: image
    // pointers, then size, then steps.
    expectErrors(vekiThreshold_GTVal_16u_C1IR, {{vekStsNullPtrErr, nullptr, 0, none, 0, 0},
                                                {vekStsSizeErr, anyDst, 0, none, 0, 0},
                                                {vekStsStepErr, anyDst, 0, one, 0, 0}});
    // The arrays for the channels are checked last: a null one goes unreported while the size or a
    // step is wrong.
    expectErrors(vekiThreshold_LTVal_8u_AC4R,
                 {{vekStsNullPtrErr, anySrc, 4, nullptr, 4, none, channels, channels},
                  {vekStsSizeErr, anySrc, 0, anyDst, 4, none, nullptr, channels},
                  {vekStsStepErr, anySrc, 4, anyDst, 0, one, nullptr, channels},
                  {vekStsNullPtrErr, anySrc, 4, anyDst, 4, one, channels, nullptr}});
}

TEST(VectorThreshold, clamps) {
    // Rule 0 raises to the level and rule 4 lowers to it. The order of the operands decides ties
    // and NaNs: for x = NAN and level 100 the baseline keeps the NaN and the others give 100; for
    // x = -0 and level 0 the baseline keeps -0.
    for (float level : {100.f, 0.f, -0.f, NAN}) {
        expectVector<float>({}, with(veksThreshold_32f_I, level, 0), [&](float x) {
            return currentLevel() == levelMx ? (level > x ? level : x) : (x > level ? x : level);
        });
        expectVector<float>({}, with(veksThreshold_32f_I, level, 4), [&](float x) {
            return currentLevel() == levelMx ? (level < x ? level : x) : (x < level ? x : level);
        });
    }
    expectErrors(veksThreshold_32f_I, {{vekStsNullPtrErr, nullptr, 0, 1.f, 7},
                                       {vekStsSizeErr, anyDst, 0, 1.f, 7},
                                       {vekStsBadArgErr, anyDst, 1, 1.f, 3}});
}

// lt and gt put the level itself in place of what lies beyond it, which is the same as max and
// min: with lt and 100, a 40 becomes 100 and a 150 stays.
template <class T>
void expectVectorRules() {
    static constexpr T low = -100, high = 100, value = 7, other = 9;
    const Given<T> given = {.values = finiteValues<T>()};
    auto kernel = [](auto rule) {
        return kernelOf(vecThresholdKernels, [=](const VecThresholdsOf<T>& rules) { return rules.*rule; });
    };
    using Rules = VecThresholdsOf<T>;
    expectVector<T>(given, with(kernel(&Rules::lt), high), [](T x) { return std::max(x, high); });
    expectVector<T>(given, with(kernel(&Rules::gt), low), [](T x) { return std::min(x, low); });
    expectVector<T>(given, with(kernel(&Rules::ltVal), low, value), [](T x) { return x < low ? value : x; });
    expectVector<T>(given, with(kernel(&Rules::gtVal), high, value),
                    [](T x) { return x > high ? value : x; });
    expectVector<T>(given, with(kernel(&Rules::ltValGTVal), low, value, high, other), [](T x) {
        return x < low ? value : x > high ? other : x;
    });
    // Limits the magnitude and keeps the sign, so -250 becomes -100.
    expectVector<T>(given, with(kernel(&Rules::absGT), high), [](T x) { return std::clamp(x, low, high); });
    // Raises the magnitude and keeps the sign, so -5 becomes -100. For zeros the sign bit chooses:
    // 0 becomes 100, and a floating -0 becomes -100.
    expectVector<T>(given, with(kernel(&Rules::absLT), high),
                    [](T x) { return std::signbit(double(x)) ? std::min(x, low) : std::max(x, high); });
}

TEST(VectorThreshold, everyRuleAndType) {
    expectVectorRules<int16_t>();
    expectVectorRules<int32_t>();
    expectVectorRules<float>();
    expectVectorRules<double>();
}

// Runs a rule in place, with the length counted in complex elements. src must not be empty, and
// expected needs at least as many entries because it is read by the index of dst. The tolerance is
// too small to forgive any difference between integers.
template <class T>
void expectMagnitudes(std::vector<Complex<T>> src, std::initializer_list<Complex<T>> expected, auto rule,
                      auto... numbers) {
    auto function =
        with(kernelOf(vecThresholdKernels, [=](const ComplexThresholdsOf<T>& rules) { return rules.*rule; }),
             numbers...);
    forEachLevel([&] {
        auto dst = src;
        EXPECT_EQ(function(&dst[0].re, &dst[0].re, int32_t(dst.size())), vekStsNoErr);
        for (size_t i = 0; i < dst.size(); ++i) {
            EXPECT_NEAR(dst[i].re, expected.begin()[i].re, 1e-6) << i;
            EXPECT_NEAR(dst[i].im, expected.begin()[i].im, 1e-6) << i;
        }
    });
}

template <class T>
void expectMagnitudes(Complex<T> raised) {
    using Rules = ComplexThresholdsOf<T>;
    const std::vector<Complex<T>> src = {{3, 4}, {6, -8}, {1, 1}, {0, 0}, {-3, 0}};
    const Complex<T> nine = {9, 9};
    // Elements are compared with the magnitude of the level, so 5 and -5 select the same ones. (3,
    // 4) has magnitude 5 and stays, (6, -8) has 10 and is halved. The sign of the level shows only
    // where lt meets (0, 0), which has no direction of its own and becomes (level, 0).
    for (T level : {5, -5}) {
        expectMagnitudes<T>(src, {{3, 4}, {3, -4}, {1, 1}, {0, 0}, {-3, 0}}, &Rules::gt, level);
        expectMagnitudes<T>(src, {{3, 4}, {6, -8}, nine, nine, nine}, &Rules::ltVal, level, nine);
        expectMagnitudes<T>(src, {{3, 4}, nine, {1, 1}, {0, 0}, {-3, 0}}, &Rules::gtVal, level, nine);
        expectMagnitudes<T>(src, {{3, 4}, {6, -8}, raised, {level, 0}, {-5, 0}}, &Rules::lt, level);
    }
}

TEST(VectorThreshold, complexElementsByTheirMagnitude) {
    // Each part of the raised (1, 1) would be 5 / sqrt(2), about 3.54, which is rounded up to 4.
    expectMagnitudes<int16_t>({4, 4}); // never below the level
    expectMagnitudes<float>({3.5355339f, 3.5355339f});
    expectMagnitudes<double>({3.5355339, 3.5355339});
    using Rules = ComplexThresholdsOf<int16_t>;
    constexpr int16_t least = INT16_MIN;
    // Lowering rounds toward zero: 3 / 5 of (3, 4) is (1.8, 2.4) and becomes (1, 2), and -1.8
    // becomes -1.
    expectMagnitudes<int16_t>({{3, 4}, {-3, 4}}, {{1, 2}, {-1, 2}}, &Rules::gt, int16_t(3));
    // The level's magnitude of 32768 does not fit int16_t, so (1, 0) is raised to 32767 only. The
    // squares of the second element add up to 2^31, one more than int32_t holds; its magnitude is
    // above the level, so it stays.
    expectMagnitudes<int16_t>({{1, 0}, {least, least}}, {{32767, 0}, {least, least}}, &Rules::lt, least);
}

} // namespace
