/*
 * Checks sums of vectors, both through veksSum_32f and through the kernels that sumKernels()
 * returns. Most inputs are small integers whose sums are exact in any order, so a plain loop gives
 * the expected result. One test does the opposite and fixes the rounding errors of each way of
 * adding, which depend on level, hint and alignment. The last ones cover scaling a finished sum to
 * 32 bits and the order of argument errors.
 */
#include "frame.h"
#include "signal/kernels.h"

using namespace zelto;

namespace {

TEST(Sum, addsEveryElementOnce) {
    Given<float> given = {.sizes = vectorSizes()};
    for (int i = 0; i < 251; ++i) {
        // Values lie between -100 and 150 and don't follow a short pattern, so a skipped or
        // repeated element is likely to change the sum.
        given.values.push_back(float(i * i % 251 - 100)); // sums are exact in any order
    }
    forEachImage<float>(given, [](auto src) {
        float expected = 0;
        for (int i = 0; i < src.size.width; ++i) {
            expected += src(i);
        }
        for (int hint : {0, 1}) {
            float sum;
            EXPECT_EQ(veksSum_32f(src.pixels, src.size.width, &sum, hint), 0);
            EXPECT_EQ(sum, expected) << "hint " << hint;
        }
    });
}

// Nothing but rounding errors is left of this sum, and they change with every change in the order of the
// additions. The expected ones were found by adding one element at a time.
TEST(Sum, keepsTheOrderOfAdditions) {
    constexpr int len = 65627;
    // The 4 extra elements leave room for the largest offset, 3.
    std::vector<float> values(len + 4);
    struct {
        int offset; // from a boundary of 16 bytes, in elements
        float atMx, inDoubles, inFloats;
    } cases[] = {{0, 0x1.9dbp+42, -0x1.19e6acp+49, -0x1.268p+77},
                 {1, 0x1.9dbp+42, -0x1.29e6acp+49, -0x1.e46698p+76},
                 {3, 0x1.9dbp+42, -0x1.29e6acp+49, -0x1.f4f86ep+76}};
    for (const auto& c : cases) {
        float* x = values.data() + c.offset;
        uint32_t random = 1;
        for (int i = 0; i < len / 2; ++i) {
            random = random * 1664525 + 1013904223;
            x[i] = std::ldexp(float(int32_t(random)), random / 7 % 64);
            // Each element has its negative at the mirrored place, so the exact sum is 0.
            x[len - 1 - i] = -x[i];
        }
        // The length is odd and the loop leaves out the middle. The cases share the vector at
        // different offsets, so an element of the case before would remain there.
        x[len / 2] = 0;
        forEachLevel([&] {
            for (int hint : {0, 1, 2}) {
                float sum;
                EXPECT_EQ(veksSum_32f(x, len, &sum, hint), 0);
                // At levelMx the hint makes no difference; elsewhere hint 1 adds floats, and 0 and
                // 2 add doubles.
                EXPECT_EQ(sum, currentLevel() == levelMx ? c.atMx
                               : hint == 1               ? c.inFloats
                                                         : c.inDoubles)
                    << "offset " << c.offset << ", hint " << hint;
            }
        });
    }
}

// Exact in any order.
template <class T>
void expectSums(auto sum) {
    Given<T> given = {.layout = {2}, .sizes = vectorSizes()};
    // Even 40000 elements of 150 add up to 6000000, below the 2^24 up to which a float holds every
    // integer.
    given.sizes.push_back({40000, 1});
    for (int i = 0; i < 251; ++i) {
        given.values.push_back(T(i * i % 251 - 100));
    }
    forEachImage<T>(given, [&](auto src) {
        Complex<double> expected = {}, got = {-1, -1};
        for (int i = 0; i < src.size.width; ++i) {
            expected.re += src(i, 0, 0);
            expected.im += src(i, 0, 1);
        }
        sum(*sumKernels(), reinterpret_cast<const Complex<T>*>(src.pixels), src.size.width, &got);
        EXPECT_EQ(got.re, expected.re);
        EXPECT_EQ(got.im, expected.im);
    });
}

TEST(Sum, hasOtherTypes) {
    // This kernel takes the sum before the length, unlike those below, which can pass their
    // arguments on unchanged.
    expectSums<int16_t>(
        [](auto& kernels, auto* src, int len, auto* sum) { kernels.sumKernel_16sc(src, sum, len); });
    expectSums<float>([](auto& kernels, auto... x) { kernels.sumKernel_32fc(x...); });
    expectSums<float>([](auto& kernels, auto... x) { kernels.sumBlockedKernel_32fc(x...); });
    expectSums<double>([](auto& kernels, auto... x) { kernels.sumKernel_64fc(x...); });
    forEachLevel([] {
        const int16_t integers[] = {-32768, -32768, 5, 32767, 1, 2, 3, 4, 5, 6, 7};
        const double doubles[] = {1e9, 0.5, -3, 4, 5, 6, 7, 8, 9, 10, 11};
        for (int len = 1; len <= 11; ++len) {
            double sum;
            sumKernels()->sumKernel_16s(integers, &sum, len);
            EXPECT_EQ(sum, std::accumulate(integers, integers + len, 0.0));
            sumKernels()->sumKernel_64f(doubles, len, &sum);
            EXPECT_EQ(sum, std::accumulate(doubles, doubles + len, 0.0));
        }
    });
}

// Elements before a boundary of 16 bytes are added as doubles. As a float 2^30 + 1 would be 2^30.
TEST(Sum, complexBlocksBeginOnABoundary) {
    // The call starts at x[1], 8 bytes past a boundary, so just the large element comes before the
    // next one. The 99 ones after it must all survive.
    alignas(16) Complex<float> x[101];
    std::fill(std::begin(x), std::end(x), Complex<float>{1, 1});
    x[1] = {0x1p30, 0x1p30};
    forEachLevel([&] {
        Complex<double> sum;
        sumKernels()->sumBlockedKernel_32fc(x + 1, 100, &sum);
        EXPECT_EQ(sum.re, 0x1p30 + 99);
        EXPECT_EQ(sum.im, 0x1p30 + 99);
    });
}

TEST(Sum, isScaledAndRounded) {
    forEachLevel([] {
        // Ties go to even: 5 / 2 becomes 2 and 7 / 2 becomes 4. Results beyond 32 bits saturate,
        // also where the scale itself is too large for a double, as 2^1024 is. INT32_MIN can't be
        // negated in 32 bits, and 0 has to stay 0 with it, though 0 times infinity would be NaN.
        const struct {
            double sum;
            int32_t scaleFactor, expected;
        } cases[] = {{5, 1, 2},
                     {7, 1, 4},
                     {-3, -2, -12},
                     {1e10, 0, INT32_MAX},
                     {-1e10, 0, INT32_MIN},
                     {1e300, 1023, 0},
                     {-1, -1024, INT32_MIN},
                     {1, INT32_MIN, INT32_MAX},
                     {0, INT32_MIN, 0}};
        for (const auto& c : cases) {
            const Complex<double> sums = {c.sum, 12};
            Complex<int32_t> result;
            EXPECT_EQ(sumKernels()->scaleRound_64f32s(&c.sum, c.scaleFactor), c.expected) << c.sum;
            sumKernels()->scaleRound_64fc32sc(&sums, &result, c.scaleFactor);
            EXPECT_EQ(result.re, c.expected) << c.sum;
        }
    });
}

TEST(Sum, checksItsArguments) {
    // Null pointers are reported before the length of 0.
    expectErrors(veksSum_32f, {{vekStsNullPtrErr, nullptr, 0, anyDst, 0},
                               {vekStsNullPtrErr, anySrc, 0, nullptr, 0},
                               {vekStsSizeErr, anySrc, 0, anyDst, 0}});
}

} // namespace
