/*
 * Compares the division functions with a model that scales and divides in double or float
 * arithmetic and then rounds as the current level does. Integer division by a vector and by a
 * constant runs through expectVector with many scale factors; the kernels for floats, complex
 * numbers and mixed integer types get small tables of known results. The divisor comes first in
 * the functions that divide by a vector and second in those that divide by a constant.
 */
#include "kernels.h"
#include "signal/kernels.h"

#include <cfenv>
#include <numeric>

using namespace zelto;

namespace {

constexpr int scaleFactors[] = {INT32_MIN, -62, -31, -16, -8, -7, -1, 0, 1, 8, 15, 16, 32, 1000};

// The factor is clamped before its sign changes, as -INT32_MIN would overflow. Clamping alters no
// result: at 99 the largest 32-bit quotient still rounds to 0, and at -99 the smallest one above
// zero, 2^-31, becomes 2^68 and saturates. A scale factor of 1 gives 0.5, one of -8 gives 256.
double scaleOf(int scaleFactor) {
    return std::ldexp(1.0, -std::clamp(scaleFactor, -99, 99));
}

// Level mx tells 16-bit quotients from a half only to some bits of their fraction.
template <class T>
T rounded(double quotient) {
    using Limits = std::numeric_limits<T>;
    quotient = std::clamp<double>(quotient, Limits::min(), Limits::max());
    if (currentLevel() == levelMx && std::is_same_v<T, int16_t>) {
        // Between 32768 and 65536 a float keeps 8 bits of fraction. 2.501 becomes 32770.5, and
        // adding a half gives 32771: a whole number, so it is taken for a tie, and being odd it
        // steps down to 32770. The result is 2, though 2.501 is nearer to 3. A true tie goes to
        // the even neighbour the same way.
        const float biased = float(quotient) + 32768 + 0.5f;
        const int up = int(biased);
        return T(up - (up == biased && up % 2) - 32768);
    }
    if (currentLevel() == levelMx && std::is_same_v<T, uint16_t>) {
        // The quotient is cut to 16 bits of fraction. After an even whole part a fraction of
        // 0x8000 still rounds down; after an odd one 0x7FFF is enough to round up. So 2.5 gives 2
        // and 3.5 gives 4, but 3.49999 gives 4 as well.
        const int64_t fixed = int64_t(quotient * 65536);
        return T((fixed + 0x7FFF + 2 * (fixed >> 16 & 1)) >> 16);
    }
    return T(std::nearbyint(quotient));
}

template <class T>
T quotient(T divisor, T dividend, int scaleFactor) {
    // Zero divisors saturate by the dividend's sign, and 0 / 0 is 0. The scale factor plays no
    // part.
    if (divisor == 0) {
        return dividend == 0  ? 0
               : dividend > 0 ? std::numeric_limits<T>::max()
                              : std::numeric_limits<T>::min();
    }
    return rounded<T>(dividend * scaleOf(scaleFactor) / divisor);
}

template <class T>
void expectQuotients(Given<T> given, auto function, int scaleFactor) {
    SCOPED_TRACE(scaleFactor);
    auto call = [&](const T* divisors, const T* dividends, T* dst, int32_t len) {
        // The zeros are looked for before the call, while the divisors are sure to be intact, and
        // by memcpy, which works at odd addresses too. Subtracting the expected status leaves 0
        // when the function reported a zero divisor just where there was one.
        bool zeros = false;
        for (int i = 0; i < len; ++i) {
            T divisor;
            memcpy(&divisor, reinterpret_cast<const char*>(divisors) + i * sizeof(T), sizeof(T));
            zeros |= divisor == 0;
        }
        return function(divisors, dividends, dst, len, scaleFactor) - (zeros ? vekStsDivByZero : vekStsNoErr);
    };
    expectVector<T>(given, call, [&](T d, T x) { return quotient(d, x, scaleFactor); });
}

TEST(Division, byVector) {
    for (int sf : scaleFactors) {
        expectQuotients<uint8_t>(everyPair<uint8_t>(), veksDiv_8u_Sfs, sf);
        expectQuotients<uint8_t>({}, veksDiv_8u_Sfs, sf);
        expectQuotients<uint16_t>({}, veksDiv_16u_Sfs, sf);
        expectQuotients<int16_t>({}, veksDiv_16s_Sfs, sf);
        expectQuotients<int32_t>({}, veksDiv_32s_Sfs, sf);
    }
    // With this divisor many quotients lie next to a half.
    Given<uint16_t> given = everyValue<uint16_t>();
    // The values move to the dividends before the divisor takes their place. 49153 / 32769 is 1.5
    // less about 0.000015, which in 16 bits of fraction is 0x7FFF after an odd 1, so level mx
    // gives 2 and the exact quotient rounds to 1.
    given.secondValues = std::move(given.values);
    given.values = {32769};
    expectQuotients<uint16_t>(given, veksDiv_16u_Sfs, 0);
}

// Levels above mx multiply by the rounded reciprocal: 91 / 14 gives 7.
template <class T>
void expectQuotientsByConstant(auto function) {
    std::vector<int> divisors = {1, 14, 513, 32769, -7, -32768};
    if (sizeof(T) == 1) {
        divisors.resize(255);
        std::iota(divisors.begin(), divisors.end(), 1);
    }
    for (int sf : scaleFactors) {
        for (int value : divisors) {
            const T divisor = T(value);
            // Skips divisors that T can't hold, such as -7 for unsigned types or 32769 for
            // int16_t.
            if (divisor != value) {
                continue;
            }
            SCOPED_TRACE(testing::Message() << "scale factor " << sf << ", divisor " << value);
            const float reciprocal = float(scaleOf(sf)) / divisor;
            const auto call = withConstant(function, divisor, sf);
            auto model = [&](T x) {
                // At level mx uint16_t is modelled by true division, the other types by the float
                // reciprocal.
                const bool exact = std::is_same_v<T, uint16_t> && currentLevel() == levelMx;
                return exact ? quotient(divisor, x, sf) : rounded<T>(x * reciprocal);
            };
            expectVector<T>(everyValue<T>(), call, model);
            if (value == 14) {
                expectVector<T>({}, call, model);
            }
        }
    }
}

TEST(Division, byConstant) {
    expectQuotientsByConstant<uint8_t>(veksDivC_8u_Sfs);
    expectQuotientsByConstant<uint16_t>(veksDivC_16u_Sfs);
    expectQuotientsByConstant<int16_t>(veksDivC_16s_Sfs);
}

// 5 / 4 with the processor rounding up.
template <class T>
void expectCallersRounding(auto divide, int expected = currentLevel() == levelMx ? 1 : 2) {
    // 1.25 is 1 to the nearest and 2 rounded up. The default for expected is worked out at each
    // call, so it follows the level that forEachLevel has set. The mode goes back to nearest
    // before the comparison, or later tests would round up too.
    const T four = 4, five = 5;
    T result = 0;
    std::fesetround(FE_UPWARD);
    divide(&four, &five, &result);
    std::fesetround(FE_TONEAREST);
    EXPECT_EQ(result, expected);
}

TEST(Division, roundsAsTheCallerWishesAboveMx) {
    forEachLevel([] {
        expectCallersRounding<uint8_t>([](auto d, auto x, auto dst) { veksDiv_8u_Sfs(d, x, dst, 1, 0); });
        expectCallersRounding<uint16_t>([](auto d, auto x, auto dst) { veksDiv_16u_Sfs(d, x, dst, 1, 0); });
        expectCallersRounding<int16_t>([](auto d, auto x, auto dst) { veksDiv_16s_Sfs(d, x, dst, 1, 0); });
        expectCallersRounding<int32_t>([](auto d, auto x, auto dst) { veksDiv_32s_Sfs(d, x, dst, 1, 0); });
        expectCallersRounding<uint8_t>([](auto d, auto x, auto dst) { veksDivC_8u_Sfs(x, *d, dst, 1, 0); });
        expectCallersRounding<uint16_t>([](auto d, auto x, auto dst) { veksDivC_16u_Sfs(x, *d, dst, 1, 0); });
        expectCallersRounding<int16_t>([](auto d, auto x, auto dst) { veksDivC_16s_Sfs(x, *d, dst, 1, 0); });
        // 5 / 1 scaled by 1/4 is 1.25 again, but with divisor 1 the result is 1 at every level,
        // whatever the caller's mode.
        expectCallersRounding<uint16_t>([](auto, auto x, auto dst) { veksDivC_16u_Sfs(x, 1, dst, 1, 2); }, 1);
    });
}

TEST(Division, checksItsArguments) {
    auto byVector = [](auto function) {
        expectErrors(function, {{vekStsNullPtrErr, nullptr, anySrc, anyDst, 0, 0},
                                {vekStsNullPtrErr, anySrc, nullptr, anyDst, 0, 0},
                                {vekStsNullPtrErr, anySrc, anySrc, nullptr, 0, 0},
                                {vekStsSizeErr, anySrc, anySrc, anyDst, 0, 0}});
    };
    byVector(veksDiv_8u_Sfs);
    byVector(veksDiv_16u_Sfs);
    byVector(veksDiv_16s_Sfs);
    byVector(veksDiv_32s_Sfs);
    auto byConstant = [](auto function) {
        // Null pointers come before the length, and the length before the divisor: a divisor of 0
        // is only reported once the length is 1. It is an error here, whereas a zero in a vector
        // of divisors gives the status vekStsDivByZero along with results.
        expectErrors(function, {{vekStsNullPtrErr, nullptr, 0, anyDst, 0, 0},
                                {vekStsNullPtrErr, anySrc, 0, nullptr, 0, 0},
                                {vekStsSizeErr, anySrc, 0, anyDst, 0, 0},
                                {vekStsDivByZeroErr, anySrc, 0, anyDst, 1, 100}});
    };
    byConstant(veksDivC_8u_Sfs);
    byConstant(veksDivC_16u_Sfs);
    byConstant(veksDivC_16s_Sfs);
}

// ---- What no export reaches -------------------------------------------------------------------------------

TEST(Division, floats) {
    auto quotient = [](float d, float x) {
        // The sign of a zero divisor is ignored: -1 / -0.f is expected to be minus infinity, where
        // plain float division gives plus infinity.
        return d != 0 ? x / d : x == 0 ? NAN : std::copysign(INFINITY, x);
    };
    forEachLevel([&] {
        const DivisionKernels& all = *divisionKernels();
        const float d[] = {3, 0, -0.f, 0, NAN, 0x1p126f}, x[] = {1, 1, -1, 0, 1, 0x1p126f};
        float q[6];
        EXPECT_EQ(all.divKernel_32f(d, x, q, 6), vekStsDivByZero);
        for (int i = 0; i < 6; ++i) {
            EXPECT_TRUE(sameBits(q[i], quotient(d[i], x[i]))) << i;
        }
        EXPECT_EQ(all.constDivKernel_32f(d, 2, q, 6), vekStsDivByZero);
        for (int i = 0; i < 6; ++i) {
            EXPECT_TRUE(sameBits(q[i], quotient(d[i], 2))) << i;
        }
        const double tens[] = {10, 0}, ones[] = {1, 1};
        double tenths[2];
        EXPECT_EQ(all.divKernel_64f(tens, ones, tenths, 1), vekStsNoErr);
        EXPECT_EQ(tenths[0], 0.1);
        EXPECT_EQ(all.divKernel_64f(tens, ones, tenths, 2), vekStsDivByZero);
        EXPECT_TRUE(std::isnan(tenths[1]));
    });
}

template <class T>
void expectComplexQuotients(DivisionKernels::Function<Complex<T>> DivisionKernels::*member, T large) {
    // (5 + 10i) / (3 + 4i) is (55 + 10i) / 25, or 2.2 + 0.4i. The second divisor's squares, 1e60
    // and 1e400, exceed float and double respectively, yet the quotient must come out as 0.5 -
    // 0.5i.
    const Complex<T> d[] = {{3, 4}, {large, large}, {0, 0}}, x[] = {{5, 10}, {large, 0}, {1, 1}};
    forEachLevel([&] {
        Complex<T> q[3];
        EXPECT_EQ((divisionKernels()->*member)(d, x, q, 3), vekStsDivByZero);
        EXPECT_TRUE(std::isnan(q[2].re) && std::isnan(q[2].im));
        EXPECT_EQ((divisionKernels()->*member)(d, x, q, 2), vekStsNoErr);
        EXPECT_EQ(std::tuple(q[0].re, q[0].im, q[1].re, q[1].im),
                  std::tuple(T(2.2), T(0.4), T(0.5), T(-0.5)));
    });
}

TEST(Division, complexNumbers) {
    expectComplexQuotients<float>(&DivisionKernels::divKernel_32fc, 1e30f);
    expectComplexQuotients<double>(&DivisionKernels::divKernel_64fc, 1e200);

    using Short = Complex<int16_t>;
    constexpr int16_t least = INT16_MIN;
    // The first case has a squared magnitude of 2^31, one more than int32_t holds. 1 / 2 is a tie
    // and goes to 0. (100 + 50i) / i is 50 - 100i, halved by scale factor 1, and the large
    // negative factors saturate each part by its own sign.
    struct {
        Short divisor, dividend;
        int32_t scaleFactor;
        Short quotient;
    } cases[] = {
        {{least, least}, {least, least}, 0, {1, 0}}, {{2, 0}, {1, 0}, 0, {0, 0}},
        {{-1, 0}, {least, 0}, -16, {32767, 0}},      {{0, 1}, {100, 50}, 0, {50, -100}},
        {{0, 1}, {100, 50}, 1, {25, -50}},           {{1, 0}, {100, -50}, INT32_MIN, {32767, least}},
    };
    forEachLevel([&] {
        const DivisionKernels& all = *divisionKernels();
        Short q;
        for (const auto& c : cases) {
            EXPECT_EQ(all.divKernel_16sc_Sfs(&c.divisor, &c.dividend, &q, 1, c.scaleFactor), vekStsNoErr);
            EXPECT_EQ(std::tuple(q.re, q.im), std::tuple(c.quotient.re, c.quotient.im));
            EXPECT_EQ(all.divCKernel_16sc_Sfs(&c.dividend, c.divisor, &q, 1, c.scaleFactor), vekStsNoErr);
            EXPECT_EQ(std::tuple(q.re, q.im), std::tuple(c.quotient.re, c.quotient.im));
        }
        // Unlike real integers, a complex dividend over zero gives 0 in both parts instead of
        // saturating.
        const Short zero = {}, five = {5, 0};
        EXPECT_EQ(all.divKernel_16sc_Sfs(&zero, &five, &q, 1, 0), vekStsDivByZero);
        EXPECT_EQ(std::tuple(q.re, q.im), std::tuple(0, 0));
        EXPECT_EQ(all.divCKernel_16sc_Sfs(&five, zero, &q, 1, 0), vekStsDivByZeroErr);
    });
}

TEST(Division, integersOfDifferentTypes) {
    forEachLevel([] {
        const DivisionKernels& all = *divisionKernels();
        const uint16_t divisors[] = {1, 2, 7, 0};
        uint16_t unsignedQuotients[4];
        EXPECT_EQ(all.constDivKernel_16u(divisors, 65535, unsignedQuotients, 3), vekStsNoErr);
        EXPECT_EQ(all.constDivKernel_16u(divisors, 65535, unsignedQuotients, 4), vekStsDivByZero);
        EXPECT_EQ(std::vector(unsignedQuotients, unsignedQuotients + 4),
                  (std::vector<uint16_t>{65535, 32768, 9362, 65535}));

        // The first two are also divided by 4: 100000 / 2 / 4 is 12500, and 100 / -3 / 4 is -8.33.
        // Unscaled, 50000 saturates to 32767.
        const int16_t d[] = {2, -3, 0, 0, 0};
        const int32_t x[] = {100000, 100, -7, 0, 9};
        int16_t q[5];
        EXPECT_EQ(all.divKernel_32s16s_Sfs(d, x, q, 2, 2), vekStsNoErr);
        EXPECT_EQ(std::tuple(q[0], q[1]), std::tuple(12500, -8));
        EXPECT_EQ(all.divKernel_32s16s_Sfs(d, x, q, 5, 0), vekStsDivByZero);
        EXPECT_EQ(std::vector(q, q + 5), (std::vector<int16_t>{32767, -33, -32768, 0, 32767}));
    });
}

} // namespace
