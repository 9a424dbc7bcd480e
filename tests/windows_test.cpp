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

// Those that can't be in the table, since they free memory or set the level, are called below.
TEST(WindowsLibrary, hasACallForEachExport) {
    std::set<std::string> missing;
    for (const auto& [name, e] : windows().exports) {
        missing.insert(name);
    }
    for (const Call& call : calls()) {
        missing.erase(call.name);
        for (const Call& step : call.setUp) {
            missing.erase(step.name);
        }
        for (const Call& step : call.tearDown) {
            missing.erase(step.name);
        }
    }
    EXPECT_EQ(missing, (std::set<std::string>{"vekStaticInit", "vekiFree", "veksFree"}));
}

TEST(WindowsLibrary, givesTheSameTextsAndMemory) {
#define WINDOWS(name) (Entry{name, windows().exports.at(#name).entry})
    EXPECT_EQ(WINDOWS(vekStaticInit)(), vekStaticInit());
    atEveryLevel([] {
        EXPECT_STREQ(WINDOWS(vekGetStatusString)(vekStsStepErr), vekGetStatusString(vekStsStepErr));
        EXPECT_STREQ(WINDOWS(vekiGetLibVersion)()->libraryName, vekiGetLibVersion()->libraryName);
        EXPECT_STREQ(WINDOWS(veksGetLibVersion)()->libraryName, veksGetLibVersion()->libraryName);

        auto use = [](auto* memory, int64_t bytes, auto free) {
            ASSERT_TRUE(memory);
            EXPECT_EQ(reinterpret_cast<uintptr_t>(memory) % 32, 0u);
            memset(memory, 1, bytes);
            free(memory);
        };
        int32_t step, stepOfC4, stepOfAC4;
        use(WINDOWS(vekiMalloc_32f_C1)(33, 2, &step), 320, WINDOWS(vekiFree));
        use(WINDOWS(vekiMalloc_32f_C4)(33, 2, &stepOfC4), 1088, WINDOWS(vekiFree));
        use(WINDOWS(vekiMalloc_32f_AC4)(33, 2, &stepOfAC4), 1088, WINDOWS(vekiFree));
        EXPECT_EQ(step, 160);
        EXPECT_EQ(stepOfC4, 544);
        EXPECT_EQ(stepOfAC4, 544);
        use(WINDOWS(veksMalloc_8u)(7), 7, WINDOWS(veksFree));
        use(WINDOWS(veksMalloc_32f)(7), 28, WINDOWS(veksFree));
    });
}
