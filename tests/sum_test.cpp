#include "frame.h"

using namespace zelto;

namespace {

TEST(Sum, addsEveryElementOnce) {
    Given<float> given = {.sizes = vectorSizes()};
    for (int i = 0; i < 251; ++i) {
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
            x[len - 1 - i] = -x[i];
        }
        x[len / 2] = 0;
        forEachLevel([&] {
            for (int hint : {0, 1, 2}) {
                float sum;
                EXPECT_EQ(veksSum_32f(x, len, &sum, hint), 0);
                EXPECT_EQ(sum, currentLevel() == levelMx ? c.atMx
                               : hint == 1               ? c.inFloats
                                                         : c.inDoubles)
                    << "offset " << c.offset << ", hint " << hint;
            }
        });
    }
}

TEST(Sum, checksItsArguments) {
    expectErrors(veksSum_32f, {{vekStsNullPtrErr, nullptr, 0, anyDst, 0},
                               {vekStsNullPtrErr, anySrc, 0, nullptr, 0},
                               {vekStsSizeErr, anySrc, 0, anyDst, 0}});
}

} // namespace
