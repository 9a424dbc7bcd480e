/*
 * Checks conversions between element types by comparing results with simple scalar models. Whole
 * images go through expectImage: expectConverted pairs a function with saturated(), while
 * expectRounded pairs it with rounded() and runs it under unusual floating-point settings of the
 * thread. Functions on plain vectors are reached through pointers to members of VectorConversions
 * and compared either with a model or with listed pairs of input and output. Some models depend on
 * the current level and on the rounding set in the thread's MXCSR register, so a test that changes
 * that register has to put it back.
 */
#include "image/convert/kernels.h"
#include "kernels.h"
#include "signal/kernels.h"

#include <immintrin.h>

using namespace zelto;

namespace {

// Clamps in double, which holds integers of up to 32 bits exactly: 300 becomes 255 and -5 becomes
// 0 in a uint8_t. The cast then drops a fraction, so callers must round first where one can occur.
template <class D>
D saturated(double x) {
    using Limits = std::numeric_limits<D>;
    // lowest() and not min(), which for a float is the smallest positive number and would wipe out
    // negative elements.
    return D(std::clamp<double>(x, Limits::lowest(), Limits::max()));
}

template <class S, class D>
void expectConverted(auto convert, Layout layout) {
    expectImage<S, D>({.layout = layout}, convert,
                      [](auto src, int x, int y, int c) { return saturated<D>(src(x, y, c)); });
}

// Takes S and D from the function's own type, so tests need not spell them out. The closure
// matches the overload above exactly, so the call goes there instead of coming back here.
template <class S, class D>
void expectConverted(ImageFunction<S, D> convert, Layout layout = C1) {
    expectConverted<S, D>([=](auto... all) -> decltype(convert(all...)) { return convert(all...); }, layout);
}

TEST(Convert, integersToWiderTypes) {
    expectConverted(vekiConvert_8u16s_C1R);
    expectConverted(vekiConvert_8u16s_C4R, C4);
    expectConverted(vekiConvert_8u16u_C1R);
    expectConverted(vekiConvert_8u32s_C1R);
    expectConverted(vekiConvert_8u32f_C1R);
    expectConverted(vekiConvert_8u32f_C4R, C4);
    expectConverted(vekiConvert_8u32f_AC4R, AC4);
    expectConverted(vekiConvert_16s32f_C1R);
    expectConverted(vekiConvert_16s32f_C4R, C4);
    expectConverted(vekiConvert_16s32f_AC4R, AC4);
    expectConverted(vekiConvert_16u32f_C1R);
    expectConverted(vekiConvert_16u32s_C1R);
}

// Elements out of range must stop at the nearer bound: -1 becomes 0 in a uint8_t, where keeping
// just the low bits would give 255.
TEST(Convert, integersToNarrowerTypesSaturate) {
    expectConverted(vekiConvert_16s8u_C1R);
    expectConverted(vekiConvert_16s8u_C4R, C4);
    expectConverted(vekiConvert_16u8u_C1R);
    expectConverted(vekiConvert_32s8u_C1R);
}

template <class D>
D rounded(float x, RoundingMode mode) {
    // NaN has to be handled first, since clamp would hand it back and casting it to an integer is
    // undefined.
    if (x != x) {
        // Which of the two results a NaN gets depends on level, type and mode: 0 at levelMx, and 0
        // for uint16_t in the modes that take the default branch below; otherwise the largest
        // value.
        const bool isZero =
            currentLevel() == levelMx ||
            (std::is_same_v<D, uint16_t> && mode != roundTowardZero && mode != roundNearestEven);
        return isZero ? 0 : std::numeric_limits<D>::max();
    }
    // Clamping before rounding keeps the casts below in range. A half added to a bound does no
    // harm, as 255.5 is cut back to 255 and -128.5 to -128.
    x = std::clamp<float>(x, std::numeric_limits<D>::min(), std::numeric_limits<D>::max());
    switch (mode) {
    case roundTowardZero:
        return D(x);
    case roundNearestEven:
        // remainder() measures from the nearest integer, halves from the even one, whatever the
        // thread's rounding: 2.5 leaves 0.5 and gives 2, 3.5 leaves -0.5 and gives 4.
        return D(x - std::remainder(x, 1.f));
    default:
        return D(x + std::copysign(0.5f, x)); // 0.49999997 becomes 1 while the caller rounds to nearest
    }
}

// The caller's own rounding decides nothing but the sum of an element and a half, and comes back untouched.
// So do exceptions that would end the program.
template <class D>
void expectRounded(auto convert, Layout layout = C1) {
    // controlBits covers denormals-are-zero, the exception masks, the rounding mode and
    // flush-to-zero. The exception flags lie below them, and of those the check looks at invalid
    // operation alone.
    constexpr unsigned controlBits = 0xFFC0, invalidOperation = 1, denormalsAreZero = 0x40;
    const unsigned before = _mm_getcsr();
    for (unsigned callers : {_MM_ROUND_NEAREST, _MM_ROUND_DOWN, _MM_ROUND_UP, _MM_ROUND_TOWARD_ZERO}) {
        // rounded() sends every mode but its two named ones to the default branch, so at least two
        // of these values take it.
        for (RoundingMode mode : {0, 1, 2, -7}) {
            SCOPED_TRACE(testing::Message() << "mode " << mode << ", caller's " << callers);
            // No mask bit is set, so an exception raised in convert would trap unless convert
            // masks it itself.
            const unsigned control = callers | denormalsAreZero;
            unsigned after = control;
            auto call = [&](const float* src, int32_t srcStep, D* dst, int32_t dstStep, RegionSize size) {
                _mm_setcsr(control);
                const StatusCode status = convert(src, srcStep, dst, dstStep, size, mode);
                // Keeps the first register value that differs from control. Later calls that
                // behave can't hide it, because after is then no longer overwritten.
                after = after == control ? _mm_getcsr() & (controlBits | invalidOperation) : after;
                // The model runs after this and makes inexact sums, so exceptions must be masked
                // by now. The caller's rounding stays, as rounded() has to add its half under the
                // same mode.
                _mm_setcsr(_MM_MASK_MASK | control);
                return status;
            };
            expectImage<float, D>({.layout = layout}, call, [&](auto src, int x, int y, int c) {
                const D expected = rounded<D>(src(x, y, c), mode);
                // In AC4 a NaN becomes the largest value above levelMx in every mode, also for
                // uint16_t, where rounded() alone would say 0 in some.
                return layout == AC4 && src(x, y, c) != src(x, y, c) && currentLevel() != levelMx
                           ? std::numeric_limits<D>::max()
                           : expected;
            });
            _mm_setcsr(before);
            EXPECT_EQ(after, control);
        }
    }
}

TEST(Convert, floatsRoundAndSaturate) {
    expectRounded<uint8_t>(vekiConvert_32f8u_C1R);
    expectRounded<uint8_t>(vekiConvert_32f8u_C4R, C4);
    expectRounded<int16_t>(vekiConvert_32f16s_C4R, C4);
    expectRounded<uint16_t>(vekiConvert_32f16u_C1R);
}

TEST(Convert, checksArguments) {
    constexpr RegionSize none = {0, 1}, one = {1, 1};
    // Each case starts with the expected status. Several break more than one rule, which pins the
    // order of the checks: a null pointer is reported before an empty size, and that before a bad
    // step.
    expectErrors(vekiConvert_8u16s_C1R, {{vekStsNullPtrErr, nullptr, 0, anyDst, 0, none},
                                         {vekStsNullPtrErr, anySrc, 0, nullptr, 0, none},
                                         {vekStsSizeErr, anySrc, 0, anyDst, 0, none},
                                         {vekStsStepErr, anySrc, 1, anyDst, 0, one}});
    expectErrors(vekiConvert_8u32f_AC4R, {{vekStsNullPtrErr, nullptr, 0, anyDst, 0, none},
                                          {vekStsSizeErr, anySrc, 0, anyDst, 0, none},
                                          {vekStsStepErr, anySrc, -4, anyDst, 16, one}});
    expectErrors(vekiConvert_32f8u_C1R, {{vekStsNullPtrErr, anySrc, 0, nullptr, 0, none, 0},
                                         {vekStsSizeErr, anySrc, 0, anyDst, 0, none, 0},
                                         {vekStsStepErr, anySrc, 0, anyDst, 1, one, 0}});
    // No case for steps here: this function takes any, as the next test shows.
    expectErrors(vekiConvert_16u32s_C1R, {{vekStsNullPtrErr, nullptr, 0, anyDst, 0, none},
                                          {vekStsSizeErr, anySrc, 0, anyDst, 0, none}});
}

TEST(Convert, followsAnyStepFrom16uTo32s) {
    forEachLevel([] {
        const uint16_t src[] = {1, 65535};
        std::array<int32_t, 4> dst;
        // A source step of 0 reads the same row twice. The destination starts at its second row
        // and moves back 8 bytes, two int32_t, to the first.
        EXPECT_EQ(vekiConvert_16u32s_C1R(src, 0, &dst[2], -8, {2, 2}), vekStsNoErr);
        EXPECT_EQ(dst, (std::array<int32_t, 4>{1, 65535, 1, 65535}));
    });
}

// ---- What no export reaches -------------------------------------------------------------------------------

template <class S, class D>
void expectInEveryLayout() {
    forEachLayout(convertKernels, &ConversionsOf<S, D>::convert,
                  [](Layout layout, auto convert) { expectConverted<S, D>(convert, layout); });
}

TEST(Convert, everyTypeAndLayout) {
    expectInEveryLayout<int32_t, int8_t>();
    expectInEveryLayout<int32_t, uint8_t>();
    expectInEveryLayout<int8_t, int32_t>();
    expectInEveryLayout<uint8_t, int32_t>();
    expectInEveryLayout<int8_t, float>();
    expectInEveryLayout<uint16_t, float>();
    // The argument is there just to carry the type D.
    auto expect = []<class D>(D) {
        auto convert = [](auto pick) {
            return kernelOf(convertKernels, [=](const RoundingsOf<D>& all) { return pick(all.convert); });
        };
        expectRounded<D>(convert([](auto& layouts) { return layouts.c1; }));
        expectRounded<D>(convert([](auto& layouts) { return layouts.ac4; }), AC4);
    };
    expect(int8_t());
    expect(uint8_t());
    expect(int16_t());
    expect(uint16_t());
}

// Names one entry of VectorConversions by its element types and further parameters, without naming
// a particular table.
template <class S, class D, class... Parameters>
using Conversion = VectorConversions::Function<S, D, Parameters...> VectorConversions::*;

// type_identity_t keeps the trailing arguments out of deduction, so Parameters come from the
// member alone and plain literals convert to them.
template <class S, class D, class... Parameters>
void expectVector(Conversion<S, D, Parameters...> member, auto model,
                  std::type_identity_t<Parameters>... parameters) {
    // These functions work on a single row, so steps and height are dropped and the model reads
    // src(x) only. The table is fetched anew in each call, so a change of level can take effect.
    auto call = [=](const S* src, int32_t, D* dst, int32_t, RegionSize size) {
        return (vectorConversions()->*member)(src, dst, size.width, parameters...);
    };
    expectImage<S, D>({.sizes = vectorSizes()}, call,
                      [&](auto src, int x, int, int) { return model(src(x)); });
}

TEST(VectorConversions, widenExactly) {
    auto same = [](auto x) { return x; };
    expectVector(&VectorConversions::convert8sTo32f, same);
    expectVector(&VectorConversions::convert8uTo32f, same);
    expectVector(&VectorConversions::convert16sTo32f, same);
    expectVector(&VectorConversions::convert16uTo32f, same);
    // A float has 24 significant bits, so 16777217 can't be kept and becomes 16777216.
    expectVector(&VectorConversions::convert32sTo32f, same); // to nearest, as the tests round
    expectVector(&VectorConversions::convert32sTo64f, same);
}

// Elements and what they become at every level.
template <class S, class D, class... Parameters>
void expectValues(Conversion<S, D, Parameters...> member, const std::vector<std::pair<S, D>>& cases,
                  std::type_identity_t<Parameters>... parameters) {
    forEachLevel([&] {
        for (auto [x, expected] : cases) {
            D got;
            EXPECT_EQ((vectorConversions()->*member)(&x, &got, 1, parameters...), vekStsNoErr);
            // Plain == would take -0 for 0 and fail for an expected NaN. The unary plus prints
            // 8-bit elements as numbers instead of characters.
            EXPECT_TRUE(sameBits(got, expected)) << +x << " became " << +got << ", expected " << +expected;
        }
    });
}

TEST(VectorConversions, scaleAndRound) {
    using V = VectorConversions;
    // special is what a NaN becomes in mode 2; in the other two modes it becomes 0.
    auto expect = []<class S, class D>(V::Scaled<S, D> V::*member, auto special) {
        constexpr int scaleFactor = 3;
        auto model = [](S x) {
            // A factor of 3 divides by 8, so 20 becomes 2.5 and then 2, while 28 becomes 3.5 and
            // then 4.
            return x == x ? saturated<D>(std::nearbyint(std::ldexp(double(x), -scaleFactor))) : D(0);
        };
        expectVector(member, model, roundNearestEven, scaleFactor);
        expectValues(member, {{S(2.5), D(2)}, {S(3.5), D(4)}, {S(1e30), std::numeric_limits<D>::max()}},
                     roundNearestEven, 0);
        expectValues(member, {{S(1.9), D(1)}, {S(0.6), D(0)}, {S(NAN), D(0)}}, roundTowardZero, 0);
        // Mode 2 rounds halves away from zero. A factor of 1 then turns 5 into 2.5 and 3, and a
        // factor of -2 multiplies by 4: 1.25 becomes 5, and 1e9 no longer fits even an int32_t.
        expectValues(member, {{S(0.5), D(1)}, {S(2.5), D(3)}, {S(NAN), special}}, RoundingMode(2), 0);
        expectValues(member, {{S(3), D(2)}, {S(5), D(3)}}, RoundingMode(2), 1);
        expectValues(member, {{S(1.25), D(5)}, {S(1e9), std::numeric_limits<D>::max()}}, RoundingMode(2), -2);
    };
    expect(&V::convert32fTo8s, int8_t(127));
    expect(&V::convert32fTo8u, uint8_t(255));
    expect(&V::convert32fTo16s, int16_t(32767));
    expect(&V::convert32fTo16u, uint16_t(0));
    expect(&V::convert32fTo32s, INT32_MAX);
    expect(&V::convert64fTo32s, INT32_MAX);
    // A float next to a half counts as one unless the type holds more digits.
    expectValues(&V::convert32fTo16s, {{-0.49999997f, -1}, {-2.5f, -3}, {-32768.5f, -32768}}, 2, 0);
    // For int32_t the sign of a NaN decides which bound it becomes.
    expectValues(&V::convert32fTo32s,
                 {{-0.49999997f, 0}, {-2.5f, -3}, {0x1p31f, INT32_MAX}, {-NAN, INT32_MIN}}, 2, 0);
    // 4294967295 / 2 is 2147483647.5, which rounds up past INT32_MAX and saturates. INT64_MAX
    // below checks that adding a half before the shift doesn't overflow.
    expectValues(&V::convertHalfAwaySfs_64s32s,
                 {{3, 2}, {-3, -2}, {1, 1}, {-1, -1}, {4294967295, INT32_MAX}, {-4294967297, INT32_MIN}}, 1);
    expectValues(&V::convertHalfAwaySfs_64s32s, {{5, 1}, {6, 2}, {-5, -1}, {-6, -2}, {INT64_MAX, INT32_MAX}},
                 2);
}

TEST(VectorConversions, floatsOf16Bits) {
    using V = VectorConversions;
    auto bits = [](uint32_t pattern) {
        float value;
        memcpy(&value, &pattern, sizeof value);
        return value;
    };
    // A 16-bit float has 11 significant bits, so from 2048 to 4096 it holds even numbers only.
    // 2051 is cut to 2050 here, and in the next table goes to 2052, whose last bit is even.
    expectValues(&V::convert16sTo16f,
                 {{2049, 0x6800}, {2051, 0x6801}, {32767, 0x77FF}, {-32768, 0xF800}, {0, 0}},
                 roundTowardZero);
    expectValues(&V::convert16sTo16f,
                 {{2049, 0x6800}, {2051, 0x6802}, {32767, 0x7800}, {-32768, 0xF800}, {0, 0}},
                 roundNearestEven);
    expectValues(&V::convert16fTo32f, {{0x0001, 0x1p-24f},
                                       {0x03FF, 1023 * 0x1p-24f},
                                       {0x8000, -0.f},
                                       {0x3E00, 1.5f},
                                       {0xFC00, -INFINITY},
                                       {0x7E00, bits(0x7FC00000)}});
    // Both modes agree on these. 0x1p-25f is half of the smallest 16-bit float, and the tie goes
    // to the even 0.
    const std::vector<std::pair<float, uint16_t>> both = {
        {65504.f, 0x7BFF}, {INFINITY, 0x7C00}, {-0.f, 0x8000}, {0.1f, 0x2E66}, {0x1p-25f, 0}, {0x1p-24f, 1}};
    expectValues(&V::convert32fTo16f, both, roundTowardZero);
    expectValues(&V::convert32fTo16f, both, roundNearestEven);
    // Cut off, finite values never become infinite: 65520 stays at 65504. To nearest it is a tie
    // with 65536 and becomes infinity. The last value of the nearest table lies just above 256.5
    // units of 2^-24; a first rounding leaves exactly 256.5, and the second goes to the even 256.
    expectValues(
        &V::convert32fTo16f,
        {{65520.f, 0x7BFF}, {-1e10f, 0xFBFF}, {bits(0xFFC00000), 0xFE00}, {0x1.8p-25f, 0}, {0x1.8p-24f, 1}},
        roundTowardZero);
    // Small ones are rounded twice.
    expectValues(&V::convert32fTo16f,
                 {{65520.f, 0x7C00},
                  {-1e10f, 0xFC00},
                  {bits(0xFFC00000), 0xFFFF},
                  {0x1.8p-25f, 1},
                  {0x1.8p-24f, 2},
                  {256.5f * 0x1p-24f + 0x1p-39f, 0x100}},
                 roundNearestEven);
    const std::vector<std::pair<uint16_t, int16_t>> special = {
        {0x7C00, 32767}, {0xFC00, -32768}, {0x7E00, 0}, {0, 0}};
    // Infinities, NaN and zero ignore the factor, even INT32_MIN, which can't be negated in 32
    // bits.
    for (int scaleFactor : {INT32_MIN, -1, 0, 17, INT32_MAX}) {
        expectValues(&V::convert16fTo16s, special, roundNearestEven, scaleFactor);
    }
    expectValues(&V::convert16fTo16s, {{0x3E00, 1}, {0xBE00, -1}, {0x7BFF, 32767}}, roundTowardZero, 0);
    expectValues(&V::convert16fTo16s, {{0x3E00, 2}, {0xBE00, -2}, {0x4100, 2}}, roundNearestEven, 0);
    expectValues(&V::convert16fTo16s, {{0x7BFF, 1}, {0xFBFF, -1}}, roundNearestEven, 16);
    // 0x0200 is a denormal, 2^-15, so multiplying by 2^15 has to give exactly 1.
    expectValues(&V::convert16fTo16s, {{0x0200, 1}, {0x3800, 16384}}, roundNearestEven, -15);
}

} // namespace
