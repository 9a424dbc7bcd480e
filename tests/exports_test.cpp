#include <gtest/gtest.h>

#include <algorithm>
#include <string>
#include <vector>

namespace {

const std::vector<std::string> exports = {
#define PLAIN(name) #name,
#define DISPATCHED(name) #name,
#include "core/exports.inc"
};

// Windows programs may know the first release's exports by number. They are in alphabetical order; what came
// later stands behind them.
TEST(Exports, keepTheirOrdinals) {
    constexpr size_t released = 225;
    ASSERT_GE(exports.size(), released);
    EXPECT_TRUE(std::is_sorted(exports.begin(), exports.begin() + released));
    EXPECT_EQ(exports[released - 1], "veksXor_8u");
}

} // namespace
