#include "frame.h"

#include <immintrin.h>

using namespace zelto;

// What filters use to convert their rows: no exports, so the test chooses the level's function itself.
#define ROWS(tag)                                                                                            \
    namespace zelto::tag {                                                                                   \
    void convertRow_32f16s_AC4(const float*, int16_t*, int64_t);                                             \
    void convertSfsEntry_32f16u(const float*, uint16_t*, int64_t);                                           \
    }
ROWS(mx)
ROWS(m7)
ROWS(u8)
ROWS(y8)
ROWS(e9)
#define AT_EVERY_LEVEL(name)                                                                                 \
    { mx::name, m7::name, u8::name, y8::name, e9::name }

namespace {

template <class D>
D saturated(double x) {
    using Limits = std::numeric_limits<D>;
    return D(std::clamp<double>(x, Limits::lowest(), Limits::max()));
}

template <class S, class D>
void expectConverted(StatusCode (*convert)(const S*, int32_t, D*, int32_t, RegionSize), Layout layout = C1) {
    expectImage<S, D>({.layout = layout}, convert,
                      [](auto src, int x, int y, int c) { return saturated<D>(src(x, y, c)); });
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

TEST(Convert, integersToNarrowerTypesSaturate) {
    expectConverted(vekiConvert_16s8u_C1R);
    expectConverted(vekiConvert_16s8u_C4R, C4);
    expectConverted(vekiConvert_16u8u_C1R);
    expectConverted(vekiConvert_32s8u_C1R);
}

template <class D>
D rounded(float x, RoundingMode mode) {
    if (x != x) {
        const bool isZero =
            currentLevel() == levelMx ||
            (std::is_same_v<D, uint16_t> && mode != roundTowardZero && mode != roundNearestEven);
        return isZero ? 0 : std::numeric_limits<D>::max();
    }
    x = std::clamp<float>(x, std::numeric_limits<D>::min(), std::numeric_limits<D>::max());
    switch (mode) {
    case roundTowardZero:
        return D(x);
    case roundNearestEven:
        return D(x - std::remainder(x, 1.f));
    default:
        return D(x + std::copysign(0.5f, x)); // 0.49999997 becomes 1 while the caller rounds to nearest
    }
}

// The caller's own rounding decides nothing but the sum of an element and a half, and comes back untouched.
// So do exceptions that would end the program.
template <class D>
void expectRounded(StatusCode (*convert)(const float*, int32_t, D*, int32_t, RegionSize, RoundingMode),
                   Layout layout = C1) {
    constexpr unsigned controlBits = 0xFFC0, invalidOperation = 1, denormalsAreZero = 0x40;
    const unsigned before = _mm_getcsr();
    for (unsigned callers : {_MM_ROUND_NEAREST, _MM_ROUND_DOWN, _MM_ROUND_UP, _MM_ROUND_TOWARD_ZERO}) {
        for (RoundingMode mode : {0, 1, 2, -7}) {
            SCOPED_TRACE(testing::Message() << "mode " << mode << ", caller's " << callers);
            const unsigned control = callers | denormalsAreZero;
            unsigned after = control;
            auto call = [&](const float* src, int32_t srcStep, D* dst, int32_t dstStep, RegionSize size) {
                _mm_setcsr(control);
                const StatusCode status = convert(src, srcStep, dst, dstStep, size, mode);
                after = after == control ? _mm_getcsr() & (controlBits | invalidOperation) : after;
                _mm_setcsr(_MM_MASK_MASK | control);
                return status;
            };
            expectImage<float, D>({.layout = layout}, call, [&](auto src, int x, int y, int c) {
                return rounded<D>(src(x, y, c), mode);
            });
            _mm_setcsr(before);
            EXPECT_EQ(after, control);
        }
    }
}

TEST(Convert, floatsRoundAndSaturate) {
    expectRounded(vekiConvert_32f8u_C1R);
    expectRounded(vekiConvert_32f8u_C4R, C4);
    expectRounded(vekiConvert_32f16s_C4R, C4);
    expectRounded(vekiConvert_32f16u_C1R);
}

TEST(Convert, rowsForFilters) {
    auto call = [](auto function, int channels) {
        return [=](auto* src, int32_t, auto* dst, int32_t, RegionSize size) {
            function[currentLevel()](src, dst, int64_t(channels) * size.width);
            return vekStsNoErr;
        };
    };
    std::array<decltype(&mx::convertRow_32f16s_AC4), 5> rows16s = AT_EVERY_LEVEL(convertRow_32f16s_AC4);
    expectImage<float, int16_t>(
        {.layout = AC4, .sizes = vectorSizes()}, call(rows16s, 4),
        [](auto src, int x, int y, int c) { return rounded<int16_t>(src(x, y, c), roundNearestEven); });
    std::array<decltype(&mx::convertSfsEntry_32f16u), 5> rows16u = AT_EVERY_LEVEL(convertSfsEntry_32f16u);
    expectImage<float, uint16_t>({.sizes = vectorSizes()}, call(rows16u, 1),
                                 [](auto src, int x, int y, int c) {
                                     const float value = src(x, y, c);
                                     return value == value ? rounded<uint16_t>(value, roundNearestEven) : 0;
                                 });
}

TEST(Convert, checksArguments) {
    constexpr RegionSize none = {0, 1}, one = {1, 1};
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
    expectErrors(vekiConvert_16u32s_C1R, {{vekStsNullPtrErr, nullptr, 0, anyDst, 0, none},
                                          {vekStsSizeErr, anySrc, 0, anyDst, 0, none}});
}

TEST(Convert, followsAnyStepFrom16uTo32s) {
    forEachLevel([] {
        const uint16_t src[] = {1, 65535};
        std::array<int32_t, 4> dst;
        EXPECT_EQ(vekiConvert_16u32s_C1R(src, 0, &dst[2], -8, {2, 2}), vekStsNoErr);
        EXPECT_EQ(dst, (std::array<int32_t, 4>{1, 65535, 1, 65535}));
    });
}

} // namespace
