/*
 * Checks additions, subtractions and multiplications with a scale factor against a model that
 * computes in wider numbers and only then scales, rounds and saturates. A Functions table holds
 * the functions of one element type; expectScaled and expectScaledWithConstant run them and let
 * Scaled turn exact results into the expected elements. expectScaledByAll adds the scale factors
 * around which results begin to saturate or vanish, and later tests cover byte pairs, near ties, a
 * changed rounding mode and bad arguments.
 */
#include "frame.h"

#include <cfenv>

using namespace zelto;

namespace {

// Turns exact results into those of a function.
template <class T>
struct Scaled {
    long double scale;

    // Clamping keeps the negation from overflowing on INT32_MIN and changes no result: products of
    // 32 bit integers stay within 2^62, so 2^-99 already rounds them to 0, and 2^99 saturates
    // whatever isn't 0.
    explicit Scaled(int32_t scaleFactor) : scale(std::ldexp(1.0L, -std::clamp(scaleFactor, -99, 99))) {}
    T operator()(long double exact) const {
        using Limits = std::numeric_limits<T>;
        // rint follows the current rounding mode, which has to be to nearest: with a scale factor
        // of 1, 5 gives 2.5 and then 2, but 7 gives 3.5 and then 4. The clamp precedes the cast
        // because T can't hold what lies outside its range.
        return T(std::clamp<long double>(std::rint(exact * scale), Limits::min(), Limits::max()));
    }
};

template <class T>
struct Functions {
    StatusCode (*add)(const T*, const T*, T*, int32_t, int32_t), (*addC)(const T*, T, T*, int32_t, int32_t);
    decltype(add) sub;
    decltype(addC) subC;
    decltype(add) mul;
    decltype(addC) mulC;
};
constexpr Functions<uint8_t> functions8u = {veksAdd_8u_Sfs,  veksAddC_8u_Sfs, veksSub_8u_Sfs,
                                            veksSubC_8u_Sfs, veksMul_8u_Sfs,  veksMulC_8u_Sfs};
constexpr Functions<uint16_t> functions16u = {veksAdd_16u_Sfs,  veksAddC_16u_Sfs, veksSub_16u_Sfs,
                                              veksSubC_16u_Sfs, veksMul_16u_Sfs,  veksMulC_16u_Sfs};
constexpr Functions<int16_t> functions16s = {veksAdd_16s_Sfs,  veksAddC_16s_Sfs, veksSub_16s_Sfs,
                                             veksSubC_16s_Sfs, veksMul_16s_Sfs,  veksMulC_16s_Sfs};
constexpr Functions<int32_t> functions32s = {veksAdd_32s_Sfs,  veksAddC_32s_Sfs, veksSub_32s_Sfs,
                                             veksSubC_32s_Sfs, veksMul_32s_Sfs,  veksMulC_32s_Sfs};

template <class T>
void expectScaled(const Functions<T>& f, const Given<T>& given, int32_t sf) {
    const Scaled<T> scaled(sf);
    auto product = [=](T a, T b) {
        const int64_t exact = int64_t(a) * b;
        // Above levelMx a product of 32 bit integers is expected to be rounded to a double before
        // it is scaled, so it may be rounded twice.
        const bool asDouble = std::is_same_v<T, int32_t> && currentLevel() > levelMx;
        return scaled(asDouble ? (long double)(double(exact)) : exact);
    };
    expectVector<T>(given, with(f.add, sf), [=](int64_t a, int64_t b) { return scaled(a + b); });
    // The first operand is taken from the second, whereas subC takes the constant from the
    // element.
    expectVector<T>(given, with(f.sub, sf), [=](int64_t a, int64_t b) { return scaled(b - a); });
    expectVector<T>(given, with(f.mul, sf), product);
}

// val has to fit T, since the function gets T(val) but the model val itself. Its 64 bits keep the
// model's arithmetic from overflowing.
template <class T>
void expectScaledWithConstant(const Functions<T>& f, const Given<T>& given, int64_t val, int32_t sf) {
    SCOPED_TRACE(val);
    const Scaled<T> scaled(sf);
    expectVector<T>(given, withConstant(f.addC, T(val), sf), [=](T x) { return scaled(x + val); });
    expectVector<T>(given, withConstant(f.subC, T(val), sf), [=](T x) { return scaled(x - val); });
    expectVector<T>(given, withConstant(f.mulC, T(val), sf), [=](T x) { return scaled(x * val); });
}

template <class T>
void expectScaledByAll(const Functions<T>& f) {
    for (int32_t sf : {-2, 0, 1, 3}) {
        SCOPED_TRACE(testing::Message() << "scale factor " << sf);
        expectScaled(f, {}, sf);
        expectScaledWithConstant(f, {}, 100, sf);
    }
    // From some scale factors on all results are 0, or depend on the sign only.
    const Given<T> given = {.sizes = {{7, 1}, {150, 1}}};
    constexpr int width = 8 * sizeof(T);
    // The largest sum of two bytes is 510. Divided by 2^9 it is 0.996 and rounds to 1, divided by
    // 2^10 it is 0.498 and rounds to 0, so width + 2 is the first factor that leaves nothing of a
    // sum.
    for (int32_t sf : {INT32_MIN, -width, 1 - width, -1, 2, width - 1, width, width + 1, width + 2,
                       2 * width - 2, 2 * width - 1, 2 * width, 2 * width + 1, INT32_MAX}) {
        SCOPED_TRACE(testing::Message() << "scale factor " << sf);
        expectScaled(f, given, sf);
        using Limits = std::numeric_limits<T>;
        for (T val : {T(Limits::max() / 3 * 2), Limits::max(), Limits::min()}) {
            expectScaledWithConstant(f, given, val, sf);
        }
    }
}

TEST(ScaledArithmetic, roundsToEvenAndSaturates) {
    expectScaledByAll(functions8u);
    expectScaledByAll(functions16u);
    expectScaledByAll(functions16s);
    expectScaledByAll(functions32s);
}

TEST(ScaledArithmetic, everyPairOfBytes) {
    for (int32_t sf = -8; sf <= 17; ++sf) {
        SCOPED_TRACE(sf);
        expectScaled(functions8u, everyPair<uint8_t>(), sf);
    }
    for (int32_t sf : {0, 1, 7}) {
        SCOPED_TRACE(sf);
        for (int val = 0; val <= 255; ++val) {
            expectScaledWithConstant(functions8u, everyValue<uint8_t>(), val, sf);
        }
    }
}

TEST(ScaledArithmetic, productNextToATie) {
    // 18.5 * 2^54 + 1, which two doubles don't tell from a tie.
    expectScaledWithConstant(functions32s, {.values = {1245831785, -1245831785}}, 267505113, 54);
    // 54 bits, one more than a double has.
    expectScaledWithConstant(functions32s, {.values = {2134900735, 2143289345}}, 8388607, 23);
    // 2^17 + 1, a hair more than half of 2^18.
    expectScaledWithConstant(functions16u, {.values = {3}}, 43691, 18);
}

TEST(ScaledArithmetic, leavesTheRoundingModeAlone) {
    auto rounding = [](const int32_t* src, int32_t* dst, int32_t len) {
        // The mode matters for small products: 3 * 1 / 16 is 0 to nearest but 1 upward. It is set
        // back before returning because the model's rint depends on it too.
        fesetround(FE_UPWARD);
        const StatusCode status = veksMulC_32s_Sfs(src, 3, dst, len, 4);
        EXPECT_EQ(fegetround(), FE_UPWARD);
        fesetround(FE_TONEAREST);
        return status;
    };
    expectVector<int32_t>({}, rounding, [](int64_t x) { return Scaled<int32_t>(4)(3 * x); });
}

TEST(ScaledArithmetic, checksArguments) {
    // A null pointer is reported before a bad length, and an extreme scale factor adds no error of
    // its own.
    expectErrors(veksAddC_8u_Sfs, {{vekStsNullPtrErr, nullptr, 0, anyDst, 0, 0},
                                   {vekStsNullPtrErr, anySrc, 1, nullptr, 0, INT32_MAX},
                                   {vekStsSizeErr, anySrc, 1, anyDst, 0, INT32_MAX}});
    expectErrors(veksSub_16u_Sfs, {{vekStsNullPtrErr, nullptr, anySrc, anyDst, 0, 0},
                                   {vekStsNullPtrErr, anySrc, nullptr, anyDst, 1, INT32_MAX},
                                   {vekStsNullPtrErr, anySrc, anySrc, nullptr, 1, 0},
                                   {vekStsSizeErr, anySrc, anySrc, anyDst, -1, INT32_MAX}});
    expectErrors(veksMulC_32s_Sfs, {{vekStsNullPtrErr, nullptr, 1, anyDst, 1, 0},
                                    {vekStsNullPtrErr, anySrc, 0, nullptr, 0, 0},
                                    {vekStsSizeErr, anySrc, 0, anyDst, 0, 99}});
    expectErrors(veksMul_32s_Sfs, {{vekStsNullPtrErr, anySrc, nullptr, anyDst, 0, 0},
                                   {vekStsSizeErr, anySrc, anySrc, anyDst, 0, 99}});
}

} // namespace
