// The frame must see faults, or no test that stands on it means anything.
#include "frame.h"

#include <gtest/gtest-spi.h>

using namespace zelto;

namespace {

// Copies a vector and makes a mistake.
auto copyBut(void (*mistake)(uint8_t* src, uint8_t* dst, int32_t len)) {
    // The copy is right before the mistake is made, so the mistake is all there is to find.
    // memmove allows src and dst to be the same memory, a case that the third mistake below tells
    // apart.
    return [=](uint8_t* src, uint8_t* dst, int32_t len) {
        memmove(dst, src, len);
        mistake(src, dst, len);
        return vekStsNoErr;
    };
}

uint8_t same(uint8_t x) {
    return x;
}

template <class Test>
std::string messageOf(Test test) {
    // The reporter collects this thread's failures instead of failing the running test, until its
    // scope ends and the former reporter returns. Anything but exactly one failure gives a text
    // without the expected words, so a fault reported twice fails the test too.
    testing::TestPartResultArray failures;
    {
        testing::ScopedFakeTestPartResultReporter reporter(&failures);
        test();
    }
    return failures.size() == 1 ? failures.GetTestPartResult(0).message() : "no failure, or several";
}

TEST(Frame, reportsWrongBytesOnce) {
    // The first mistake flips a bit of the last byte at length 5 alone, hence x = 4. The second
    // writes just behind the destination, which at length 1 is byte 1. The third spares calls in
    // place, where a change of src would be one of dst.
    const struct {
        const char* message;
        void (*mistake)(uint8_t* src, uint8_t* dst, int32_t len);
    } cases[] = {
        {"At x = 4, ", [](auto, auto dst, int len) { dst[len - 1] ^= len == 5; }},
        {"Changed byte 1 ", [](auto, auto dst, int len) { dst[len] = 0; }},
        {"Changed a source", [](auto src, auto dst, int) { src[0] ^= src != dst; }},
    };
    for (const auto& [message, mistake] : cases) {
        EXPECT_PRED_FORMAT2(testing::IsSubstring, message,
                            messageOf([&] { expectVector<uint8_t>({}, copyBut(mistake), same); }));
    }
}

TEST(Frame, keepsAlphaAndGaps) {
    for (int byte : {3, 4}) {
        auto change = [=](uint8_t* dst, int32_t step, RegionSize) {
            // Byte 3 is the first pixel's alpha, byte 4 the first one behind a row of one pixel.
            // With a step of 4 there is no gap, and byte 4 would be a colour of the second row.
            dst[byte] ^= byte < step;
            return vekStsNoErr;
        };
        auto unchanged = [](auto src, int x, int y, int c) { return src(x, y, c); };
        EXPECT_PRED_FORMAT2(testing::IsSubstring, "Changed byte " + std::to_string(byte), messageOf([&] {
                                expectImage<uint8_t>({.layout = AC4, .sizes = {{1, 2}}}, change, unchanged);
                            }));
    }
}

// Doubles every pixel of a row by way of a work buffer, in which it may write too far.
auto doubleWidths(int misalignment, int beyond) {
    return [=](const uint8_t* src, int32_t srcStep, RegionSize srcSize, uint8_t* dst, int32_t dstStep,
               RegionSize dstSize) {
        WorkBuffer buffer(dstSize.width, misalignment);
        EXPECT_EQ(uintptr_t(static_cast<uint8_t*>(buffer)) % 64, misalignment);
        for (int y = 0; y < srcSize.height; ++y) {
            for (int x = 0; x < dstSize.width + beyond; ++x) {
                // Beyond the width the last source pixel is read again: for 64, x = 64 reads pixel
                // 63 / 2 = 31. Thus only the write to the buffer goes too far.
                buffer[x] = src[y * srcStep + std::min(x, dstSize.width - 1) / 2];
            }
            memcpy(dst + y * dstStep, buffer, dstSize.width);
        }
        return vekStsNoErr;
    };
}

RegionSize doubled(RegionSize src) {
    return {2 * src.width, src.height};
}

TEST(Frame, givesDestinationsTheirOwnSizeAndWorkBuffers) {
    auto model = [](auto src, int x, int y, int c) { return src(x / 2, y, c); };
    for (int misalignment : {0, 5, 16, 63}) {
        expectImage<uint8_t>({.dstSize = doubled}, doubleWidths(misalignment, 0), model);
    }
    const Given<uint8_t> one = {.sizes = {{32, 1}}, .dstSize = doubled};
    EXPECT_DEATH(expectImage<uint8_t>(one, doubleWidths(0, 1), model),
                 "level mx.*\n.*\n.*\n.*work buffer: 64 x 1.*touched at byte 64");
    // The temporary dies at the end of its statement, while messageOf still collects failures.
    EXPECT_PRED_FORMAT2(testing::IsSubstring, "Changed byte 64 ",
                        messageOf([&] { WorkBuffer(64, 1)[64] = 0; }));
}

TEST(Frame, boundsErrorsByTheLargestValue) {
    auto addTo = [](float error) {
        return [=](const float* src, float* dst, int32_t len) {
            for (int32_t i = 0; i < len; ++i) {
                float x;
                memcpy(&x, src + i, sizeof(x)); // at any address
                x += error;
                memcpy(dst + i, &x, sizeof(x));
            }
            return vekStsNoErr;
        };
    };
    // The bound is 1e-3 times the largest magnitude, 1000, so 1 for each element: 0.9 passes even
    // on the values 1 and 2, while 1.1 fails from the first element on.
    const Given<float> given = {.sizes = {{3, 1}}, .values = {-1000, 1, 2}, .error = 1e-3};
    auto unchanged = [](float x) { return x; };
    expectVector(given, addTo(0.9f), unchanged);
    EXPECT_PRED_FORMAT2(testing::IsSubstring, "At x = 0",
                        messageOf([&] { expectVector(given, addTo(1.1f), unchanged); }));
}

TEST(Frame, crashesWhereMoreIsRead) {
    // volatile keeps the compiler from dropping a read whose result is unused.
    auto readBefore = copyBut([](auto src, auto, int) { (void)*static_cast<volatile uint8_t*>(src - 1); });
    auto readBehind =
        copyBut([](auto src, auto, int len) { (void)*static_cast<volatile uint8_t*>(src + len); });
    EXPECT_DEATH(expectVector<uint8_t>({}, readBefore, same), "level mx.*\n.*touched at byte -1");
    EXPECT_DEATH(expectVector<uint8_t>({}, readBehind, same), "level mx.*\n.*touched at byte 1");
}

} // namespace
