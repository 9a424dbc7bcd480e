// The frame must see faults, or no test that stands on it means anything.
#include "frame.h"

#include <gtest/gtest-spi.h>

using namespace zelto;

namespace {

// Copies a vector and makes a mistake.
auto copyBut(void (*mistake)(uint8_t* src, uint8_t* dst, int32_t len)) {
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
    testing::TestPartResultArray failures;
    {
        testing::ScopedFakeTestPartResultReporter reporter(&failures);
        test();
    }
    return failures.size() == 1 ? failures.GetTestPartResult(0).message() : "no failure, or several";
}

TEST(Frame, reportsWrongBytesOnce) {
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
            dst[byte] ^= byte < step;
            return vekStsNoErr;
        };
        auto unchanged = [](auto src, int x, int y, int c) { return src(x, y, c); };
        EXPECT_PRED_FORMAT2(testing::IsSubstring, "Changed byte " + std::to_string(byte), messageOf([&] {
                                expectImage<uint8_t>({.layout = AC4, .sizes = {{1, 2}}}, change, unchanged);
                            }));
    }
}

TEST(Frame, crashesWhereMoreIsRead) {
    auto readBefore = copyBut([](auto src, auto, int) { (void)*static_cast<volatile uint8_t*>(src - 1); });
    auto readBehind =
        copyBut([](auto src, auto, int len) { (void)*static_cast<volatile uint8_t*>(src + len); });
    EXPECT_DEATH(expectVector<uint8_t>({}, readBefore, same), "level mx.*\n.*\n.*touched at byte -1");
    EXPECT_DEATH(expectVector<uint8_t>({}, readBehind, same), "level mx.*\n.*\n.*touched at byte 1");
}

} // namespace
