#include "frame.h"

using namespace zelto;

namespace {

TEST(Version, recordsNameTheRunningLevel) {
    const std::string plus = __builtin_cpu_supports("sse4.2") ? "+" : "";
    const struct {
        std::string tag, image, signal, signalDate;
    } levels[] = {
        {"mx", "vekimxl.lib", "veksmxl.lib", "Sep 28 2009"},
        {"m7", "vekim7l.lib", "veksm7l.lib", "Sep 29 2009"},
        {"u8", "vekiu8l.lib", "veksu8l.lib", "Sep 29 2009"},
        {"y8", "vekiy8l.lib" + plus, "veksy8l.lib" + plus, "Sep 28 2009"},
        {"e9", "vekie9l.lib", "vekse9l.lib", "Sep 29 2009"},
    };
    const auto expect = [](const LibVersionRecord* record, int32_t build, const std::string& tag,
                           const std::string& name, const std::string& date) {
        EXPECT_EQ(record->major, 6);
        EXPECT_EQ(record->minor, 1);
        EXPECT_EQ(record->majorBuild, 137);
        EXPECT_EQ(record->build, build);
        EXPECT_EQ(std::string(record->levelTag, 4), tag + std::string(2, '\0'));
        EXPECT_EQ(record->libraryName, name);
        EXPECT_STREQ(record->versionText, "6.1 build 137.36");
        EXPECT_EQ(record->buildDate, date);
    };
    forEachLevel([&] {
        const auto& level = levels[currentLevel()];
        expect(vekiGetLibVersion(), 825, level.tag, level.image, "Sep 29 2009");
        expect(veksGetLibVersion(), 827, level.tag, level.signal, level.signalDate);
    });
}

} // namespace
