// Runs ZELTO.dll beside the native library.
#include "calls.h"
#include "core/dispatch.h"
#include "windows_library.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cpuid.h>

using namespace zelto;

static WindowsLibrary& windows() {
    static WindowsLibrary library(WINDOWS_LIBRARY);
    return library;
}

TEST(WindowsLibrary, exportsWhatIsBuiltUnderItsOrdinal) {
    std::map<std::string, int> built, exported;
    int ordinal = 0;
#define PLAIN(name) built[#name] = ++ordinal;
#define DISPATCHED(name) built[#name] = ++ordinal;
#define LATER(name) ++ordinal;
#include "core/exports.inc"
    for (const auto& [name, e] : windows().exports) {
        exported[name] = e.ordinal;
    }
    EXPECT_EQ(exported, built);
}

TEST(WindowsLibrary, needsOnlyTheCRuntime) {
    EXPECT_EQ(windows().neededLibraries, std::set<std::string>{"msvcrt.dll"});
}

// Runs test at every level that the processor has, in both libraries at once.
static void atEveryLevel(auto test) {
    const int32_t best = gDispatchLevel;
    ASSERT_EQ(*windows().dispatchLevel, best);
    for (int32_t level = levelMx; level <= best; ++level) {
        gDispatchLevel = *windows().dispatchLevel = level;
        test();
    }
}

// While the upper halves of the AVX registers are in use, a caller's code for SSE runs several times slower.
static bool leavesUpperHalvesInUse() {
    uint32_t eax, ebx, ecx, edx;
    if (!__get_cpuid_count(13, 1, &eax, &ebx, &ecx, &edx) || !(eax & 4)) {
        return false; // the processor doesn't tell
    }
    asm volatile("xgetbv" : "=a"(eax), "=d"(edx) : "c"(1));
    return eax & 4;
}

TEST(WindowsLibrary, computesTheSameBytes) {
    ASSERT_FALSE(calls().empty());
    atEveryLevel([] {
        for (const Call& call : calls()) {
            Workspace here({61, 11}), there({61, 11});
            const auto compare = [&](const Call& step) {
                SCOPED_TRACE(testing::Message()
                             << step.name << ' ' << call.variant << " at level " << gDispatchLevel);
                const int status = step.run(here);
                EXPECT_FALSE(leavesUpperHalvesInUse());
                EXPECT_EQ(step.run(there, windows().exports.at(step.name).entry), status);
                EXPECT_TRUE(std::ranges::equal(there.bytes(), here.bytes()));
            };
            std::ranges::for_each(call.setUp, compare);
            compare(call);
            std::ranges::for_each(call.tearDown, compare);
        }
    });
}

TEST(WindowsLibrary, givesTheSameTextsAndMemory) {
#define WINDOWS(name) (Entry{name, windows().exports.at(#name).entry})
    atEveryLevel([] {
        EXPECT_STREQ(WINDOWS(vekGetStatusString)(vekStsStepErr), vekGetStatusString(vekStsStepErr));
        EXPECT_STREQ(WINDOWS(vekiGetLibVersion)()->libraryName, vekiGetLibVersion()->libraryName);
        EXPECT_STREQ(WINDOWS(veksGetLibVersion)()->libraryName, veksGetLibVersion()->libraryName);

        int32_t step;
        float* image = WINDOWS(vekiMalloc_32f_C1)(33, 2, &step);
        ASSERT_TRUE(image);
        EXPECT_EQ(reinterpret_cast<uintptr_t>(image) % 32, 0u);
        EXPECT_EQ(step, 160);
        std::fill_n(image, 2 * step / sizeof(float), 1.f);
        WINDOWS(vekiFree)(image);
    });
}
