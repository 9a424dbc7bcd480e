/*
 * Checks the texts that vekGetStatusString returns. Chosen codes are compared with their full
 * text, the header's constants with the name their text begins with, and a scan over a range of
 * codes counts those that have a text at all. Codes without one share the text in unknown.
 */
#include "zelto.h"

#include <gtest/gtest.h>

#include <string>

namespace {

const std::string unknown = "vekStsUnknownStatusCodeErr: Unknown Status Code";

TEST(Status, messages) {
    // Besides known codes there are gaps between them and values far outside, down to INT32_MIN.
    // The %s is expected as it stands, not filled in.
    const struct {
        StatusCode code;
        std::string text;
    } cases[] = {
        {0, "vekStsNoErr: No error, it's OK"},
        {-17, "vekStsContextMatchErr: Context parameter doesn't match the operation"},
        {20, "vekStsNonKavroCpu: The target cpu is not Genuine Kavro"},
        {-9700, "Error at loading of %s library"},
        {-216, unknown},
        {-165, unknown},
        {45, unknown},
        {-10000, unknown},
        {INT32_MIN, unknown},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(vekGetStatusString(c.code), c.text);
    }
}

TEST(Status, constantsOfTheHeaderHaveTheirMessages) {
// Makes a pair of the code and its name as text. The colon belongs to the start: without it
// vekStsDivByZero would also match the text of vekStsDivByZeroErr.
#define STATUS(name)                                                                                         \
    { name, #name ": " }
    const struct {
        StatusCode code;
        std::string start;
    } constants[] = {
        STATUS(vekStsNotSupportedModeErr), STATUS(vekStsHistoNofLevelsErr),
        STATUS(vekStsLUTNofLevelsErr),     STATUS(vekStsNumChannelsErr),
        STATUS(vekStsDivisorErr),          STATUS(vekStsChannelErr),
        STATUS(vekStsStrideErr),           STATUS(vekStsAnchorErr),
        STATUS(vekStsMaskSizeErr),         STATUS(vekStsShiftErr),
        STATUS(vekStsResizeFactorErr),     STATUS(vekStsInterpolationErr),
        STATUS(vekStsContextMatchErr),     STATUS(vekStsFftFlagErr),
        STATUS(vekStsFftOrderErr),         STATUS(vekStsStepErr),
        STATUS(vekStsDivByZeroErr),        STATUS(vekStsMemAllocErr),
        STATUS(vekStsNullPtrErr),          STATUS(vekStsSizeErr),
        STATUS(vekStsBadArgErr),           STATUS(vekStsNoErr),
        STATUS(vekStsNoOperation),         STATUS(vekStsDivByZero),
        STATUS(vekStsNonKavroCpu),         STATUS(vekStsWrongIntersectROI),
        STATUS(vekStsNotSupportedCpu),     STATUS(vekStsUnknownCacheSize),
    };
#undef STATUS
    for (const auto& constant : constants) {
        EXPECT_TRUE(std::string(vekGetStatusString(constant.code)).starts_with(constant.start))
            << constant.start << constant.code;
    }
}

TEST(Status, everyKnownCodeHasItsOwnMessage) {
    int known = 0;
    for (StatusCode code = -10000; code <= 100; ++code) {
        // Compares the characters, not the pointers, and adds 1 for each text other than the
        // unknown one. A message added or removed in this range changes the total below.
        known += vekGetStatusString(code) != unknown;
    }
    EXPECT_EQ(known, 262); // and the one that says "unknown"
}

} // namespace
