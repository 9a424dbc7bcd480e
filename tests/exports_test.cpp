#include <gtest/gtest.h>

#include <string>
#include <vector>

namespace {

struct Export {
    std::string name;
    bool built;
};

const std::vector<Export> exports = {
#define PLAIN(name) {#name, true},
#define DISPATCHED(name) {#name, true},
#define LATER(name) {#name, false},
#include "core/exports.inc"
};

TEST(Exports, keepTheirOrdinals) {
    ASSERT_EQ(exports.size(), 225u);
    for (size_t i = 1; i < exports.size(); ++i) {
        EXPECT_LT(exports[i - 1].name, exports[i].name);
    }
    size_t later = 0;
    for (const Export& e : exports) {
        later += !e.built;
    }
    printf("%zu of %zu exports are built\n", exports.size() - later, exports.size());
}

} // namespace
