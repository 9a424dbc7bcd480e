#include "frame.h"

#include <thread>

using namespace zelto;

namespace {

auto same = [](auto src, int x, int y, int c) { return src(x, y, c); };

TEST(Channels, copyOneFromOrToFour) {
    expectImage<uint8_t>({.layout = C1, .dstLayout = oneOfC4}, vekiCopy_8u_C1C4R, same);
    expectImage<int16_t>({.layout = C1, .dstLayout = oneOfC4}, vekiCopy_16s_C1C4R, same);
    expectImage<uint8_t>({.layout = oneOfC4, .dstLayout = C1}, vekiCopy_8u_C4C1R, same);
    expectImage<int16_t>({.layout = oneOfC4, .dstLayout = C1}, vekiCopy_16s_C4C1R, same);
}

template <class T>
void expectFourThreadsFillAnImage(StatusCode (*copy)(const T*, int32_t, T*, int32_t, RegionSize)) {
    constexpr int32_t width = 1000, height = 500, step = width * sizeof(T);
    std::vector<T> planes[4], expected(4 * width * height);
    for (size_t i = 0; i < expected.size(); ++i) {
        expected[i] = T(1 + i % 251);
        planes[i % 4].push_back(expected[i]);
    }
    forEachLevel([&] {
        std::vector<T> image(expected.size());
        std::vector<std::thread> threads;
        for (int c = 0; c < 4; ++c) {
            threads.emplace_back([&, c] {
                copy(planes[c].data(), step, &image[c], 4 * step, {width, height});
            });
        }
        for (std::thread& thread : threads) {
            thread.join();
        }
        EXPECT_TRUE(image == expected);
    });
}

TEST(Channels, othersMayFillTheOtherThree) {
    expectFourThreadsFillAnImage(vekiCopy_8u_C1C4R);
    expectFourThreadsFillAnImage(vekiCopy_16s_C1C4R);
}

TEST(Channels, spread) {
    expectImage<uint8_t>({.layout = C3, .dstLayout = AC4}, vekiCopy_8u_C3AC4R, same);
    expectImage<uint8_t>({.layout = C1, .dstLayout = C3}, vekiDup_8u_C1C3R,
                         [](auto src, int x, int y, int) { return src(x, y); });
}

TEST(Channels, followAnyStep) {
    forEachLevel([] {
        const uint8_t src[] = {1, 2};
        std::array<uint8_t, 12> dst;
        EXPECT_EQ(vekiDup_8u_C1C3R(src, 0, &dst[6], -6, {2, 2}), vekStsNoErr);
        EXPECT_EQ(dst, (std::array<uint8_t, 12>{1, 1, 1, 2, 2, 2, 1, 1, 1, 2, 2, 2}));
    });
}

TEST(Channels, checkArguments) {
    constexpr RegionSize none = {1, 0};
    for (auto function : {vekiCopy_8u_C1C4R, vekiCopy_8u_C4C1R, vekiCopy_8u_C3AC4R, vekiDup_8u_C1C3R}) {
        expectErrors(function, {{vekStsNullPtrErr, nullptr, 4, anyDst, 4, none},
                                {vekStsNullPtrErr, anySrc, 4, nullptr, 4, none},
                                {vekStsSizeErr, anySrc, 4, anyDst, 4, none}});
    }
}

} // namespace
