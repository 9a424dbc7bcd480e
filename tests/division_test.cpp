#include "frame.h"

#include <cfenv>
#include <numeric>

using namespace zelto;

namespace {

constexpr int scaleFactors[] = {INT32_MIN, -62, -31, -16, -8, -7, -1, 0, 1, 8, 15, 16, 32, 1000};

double scaleOf(int scaleFactor) {
    return std::ldexp(1.0, -std::clamp(scaleFactor, -99, 99));
}

// Level mx tells 16-bit quotients from a half only to some bits of their fraction.
template <class T>
T rounded(double quotient) {
    using Limits = std::numeric_limits<T>;
    quotient = std::clamp<double>(quotient, Limits::min(), Limits::max());
    if (currentLevel() == levelMx && std::is_same_v<T, int16_t>) {
        const float biased = float(quotient) + 32768 + 0.5f;
        const int up = int(biased);
        return T(up - (up == biased && up % 2) - 32768);
    }
    if (currentLevel() == levelMx && std::is_same_v<T, uint16_t>) {
        const int64_t fixed = int64_t(quotient * 65536);
        return T((fixed + 0x7FFF + 2 * (fixed >> 16 & 1)) >> 16);
    }
    return T(std::nearbyint(quotient));
}

template <class T>
T quotient(T divisor, T dividend, int scaleFactor) {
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
            if (divisor != value) {
                continue;
            }
            SCOPED_TRACE(testing::Message() << "scale factor " << sf << ", divisor " << value);
            const float reciprocal = float(scaleOf(sf)) / divisor;
            const auto call = withConstant(function, divisor, sf);
            auto model = [&](T x) {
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
        expectErrors(function, {{vekStsNullPtrErr, nullptr, 0, anyDst, 0, 0},
                                {vekStsNullPtrErr, anySrc, 0, nullptr, 0, 0},
                                {vekStsSizeErr, anySrc, 0, anyDst, 0, 0},
                                {vekStsDivByZeroErr, anySrc, 0, anyDst, 1, 100}});
    };
    byConstant(veksDivC_8u_Sfs);
    byConstant(veksDivC_16u_Sfs);
    byConstant(veksDivC_16s_Sfs);
}

} // namespace
