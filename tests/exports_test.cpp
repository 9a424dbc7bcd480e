#include <gtest/gtest.h>

#include <string>
#include <vector>

namespace {

const std::vector<std::string> exports = {
#define PLAIN(name) #name,
#define DISPATCHED(name) #name,
#include "core/exports.inc"
};

TEST(Exports, keepTheirOrdinals) {
    ASSERT_EQ(exports.size(), 225u);
    for (size_t i = 1; i < exports.size(); ++i) {
        EXPECT_LT(exports[i - 1], exports[i]);
    }
}

} // namespace
