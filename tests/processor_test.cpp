/*
 * Tests how processor features, cache sizes and the dispatch level are derived from CPUID, and the
 * helpers for floating-point and control registers. Most tests fill the global `answers` and hand
 * the library `processor`, whose two functions reply from it instead of asking the hardware.
 * Assigning a braced list to `answers` also resets the members it leaves out, so nothing carries
 * over from the test before. Tests that change the dispatch level or the control registers put
 * them back at the end.
 */
#include "core/processor_control.h"

#include <gtest/gtest.h>

#include <cmath>
#include <cstring>
#include <vector>

using namespace zelto;

namespace {

// What the processor in question answers.
struct Answers {
    const char* vendor = "GenuineKavro";
    // A value of 2 hides leaf 4 and leaves the library with the descriptors of leaf 2.
    uint32_t maxLeaf = 4;
    CpuidRegisters leaf1 = {}, leaf2 = {}, extended1 = {};
    std::vector<CpuidRegisters> leaf4 = {};
    uint32_t savedStates = 0;
} answers;

constexpr uint32_t osXsave = 1 << 27;

// The functions capture nothing, so they can reach the answers only because these are global.
const Processor processor = {
    [](int32_t leaf, int32_t subleaf) -> CpuidRegisters {
        // The name is spread over EBX, EDX and ECX in this order, four characters each: "Genu",
        // "ineK", "avro".
        if (leaf == 0) {
            CpuidRegisters leaf0 = {answers.maxLeaf, 0, 0, 0};
            memcpy(&leaf0.ebx, answers.vendor, 4);
            memcpy(&leaf0.edx, answers.vendor + 4, 4);
            memcpy(&leaf0.ecx, answers.vendor + 8, 4);
            return leaf0;
        }
        // Past the end of the list the registers are zero. Cache type 0 is how leaf 4 says that
        // there are no more caches, so a loop over subleaves ends here.
        if (leaf == 4) {
            return subleaf < int32_t(answers.leaf4.size()) ? answers.leaf4[subleaf] : CpuidRegisters{};
        }
        // Extended leaves start at 0x80000000 and are negative as int32_t. Leaf 0x80000001 is
        // announced only if a test has set its EDX.
        if (leaf < 0) {
            const uint32_t last = answers.extended1.edx ? 0x80000001 : 0x80000000;
            return uint32_t(leaf) == 0x80000000 ? CpuidRegisters{last, 0, 0, 0} : answers.extended1;
        }
        return leaf == 1 ? answers.leaf1 : answers.leaf2;
    },
    [] {
        // XGETBV is an invalid instruction unless the system has set OSXSAVE, so the library has
        // to look at that bit before it calls this function.
        EXPECT_TRUE(answers.leaf1.ecx & osXsave) << "XGETBV would crash here";
        return answers.savedStates;
    },
};

// The highest feature decides, even when lower ones are absent. AVX counts only if OSXSAVE is set
// and the system saves both SSE and AVX state (2 + 4 = 6); otherwise the choice falls to the next
// feature, SSE4.1 or SSSE3 here. MOVBE gives a sublevel to levelU8 but not to levelY8.
TEST(Processor, levelFollowsFeatures) {
    constexpr uint32_t sse3 = 1 << 0, ssse3 = 1 << 9, sse41 = 1 << 19, movbe = 1 << 22, avx = 1 << 28;
    constexpr uint32_t sse = 2, sseAndAvx = 6;
    const struct {
        uint32_t features, savedStates;
        ProcessorLevel level;
        int32_t subLevel;
    } cases[] = {
        {0, 0, levelMx, 0},
        {sse3, 0, levelM7, 0},
        {sse3 | ssse3, 0, levelU8, 0},
        {sse3 | ssse3 | movbe, 0, levelU8, 1},
        {sse41 | movbe, 0, levelY8, 0},
        {avx | osXsave, sseAndAvx, levelE9, 0},
        {avx | osXsave | sse41, sse, levelY8, 0},
        {avx | sse41, sseAndAvx, levelY8, 0},
        {avx | ssse3, sseAndAvx, levelU8, 0},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(testing::Message() << "leaf 1 ECX " << std::hex << c.features);
        answers = {.leaf1 = {0, 0, c.features, 0}, .savedStates = c.savedStates};
        const LevelChoice choice = chooseLevel(cpuFeatureMask(processor));
        EXPECT_EQ(choice.level, c.level);
        EXPECT_EQ(choice.subLevel, c.subLevel);
    }
}

// A host's own constructors may call the library, too.
const int32_t levelOfConstructors = gDispatchLevel;

TEST(Processor, bestLevelRunsFromLoadingOn) {
    const int32_t best = __builtin_cpu_supports("avx")      ? levelE9
                         : __builtin_cpu_supports("sse4.1") ? levelY8
                         : __builtin_cpu_supports("ssse3")  ? levelU8
                         : __builtin_cpu_supports("sse3")   ? levelM7
                                                            : levelMx;
    EXPECT_EQ(gDispatchLevel, best);
    EXPECT_EQ(levelOfConstructors, best);
    // Lowering the level first shows that vekStaticInit chooses it anew. It does so for other
    // vendors too, though the status then differs.
    gDispatchLevel = levelMx;
    EXPECT_EQ(vekStaticInit(), isKavroVendor(thisProcessor) ? vekStsNoErr : vekStsNonKavroCpu);
    EXPECT_EQ(gDispatchLevel, best);
}

// The low byte of EAX must be 1, so 0x4902 yields nothing. The other bytes of the four registers
// are descriptors, and the largest cache wins. A register with its top bit set holds none: the
// 0xEC beside `none` is ignored and the 4 MB of 0x49 remain. Descriptor 0x3D is known to
// largestCacheSize but not to probeCacheSize.
TEST(Processor, cacheDescriptors) {
    constexpr uint32_t none = 0x80000000;
    const struct {
        CpuidRegisters leaf2;
        int32_t largest; // 0: unknown
        uint64_t probed;
    } cases[] = {
        {{0x7D01, 0, 0, 0x49}, 4 << 20, 4 << 20},
        {{0x01, 0xEC000000 & ~none, 0x00EC0000, 0}, 24 << 20, 24 << 20},
        {{0x2C01, 0x30, 0, 0}, 0, noCacheSize},
        {{0x4901, 0, none | 0xEC, 0}, 4 << 20, 4 << 20},
        {{0x4301, 0, 0, 0}, 512 << 10, 512 << 10},
        {{0x3D01, 0, 0, 0}, 384 << 10, noCacheSize},
        {{0x4902, 0, 0, 0}, 0, noCacheSize},
        {{0x01, 0, 0, 0}, 0, noCacheSize},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(testing::Message() << "leaf 2 EAX " << std::hex << c.leaf2.eax);
        answers = {.maxLeaf = 2, .leaf2 = c.leaf2};
        int32_t size = -1;
        EXPECT_EQ(largestCacheSize(processor, &size), c.largest ? vekStsNoErr : vekStsUnknownCacheSize);
        EXPECT_EQ(size, c.largest);
        EXPECT_EQ(probeCacheSize(processor), c.probed);
    }
}

// Builds a leaf 4 answer, whose fields hold each number less one. The size is ways * line size *
// sets: 8 * 64 * 64 is 32 KB, and 16 * 64 * 8192 is 8 MB. The partitions field stays 0, which
// means one.
CpuidRegisters cache(uint32_t type, uint32_t ways, uint32_t sets) {
    constexpr uint32_t lineSize = 64;
    return {type, (ways - 1) << 22 | (lineSize - 1), sets - 1, 0};
}

// The instruction cache of 64 MB must not count, nor does the order of the caches matter. An empty
// entry ends the list, so in the third case the l3 behind it goes unseen and the 32 KB of l1 are
// the answer.
TEST(Processor, largestCacheOfLeaf4) {
    constexpr uint32_t data = 1, instructions = 2, unified = 3;
    const CpuidRegisters l1 = cache(data, 8, 64), l2 = cache(unified, 8, 512), l3 = cache(unified, 16, 8192);
    const struct {
        std::vector<CpuidRegisters> leaf4;
        StatusCode status;
        int32_t size;
    } cases[] = {
        {{l1, cache(instructions, 16, 65536), l2, l3}, vekStsNoErr, 8 << 20},
        {{l3, l1}, vekStsNoErr, 8 << 20},
        {{l1, {}, l3}, vekStsNoErr, 32 << 10},
        {{cache(instructions, 8, 64)}, vekStsUnknownCacheSize, 0},
    };
    for (const auto& c : cases) {
        answers = {.leaf4 = c.leaf4};
        int32_t size = -1;
        EXPECT_EQ(largestCacheSize(processor, &size), c.status);
        EXPECT_EQ(size, c.size);
    }
}

TEST(Processor, otherMakersCachesAreUnknown) {
    // Each name is wrong in a different register: EBX, ECX, then EDX. Both leaves describe a
    // cache, so only the vendor check can lead to the refusal.
    for (const char* vendor : {"AenuineKavro", "GenuineKavrA", "GenuAneKavro"}) {
        answers = {.vendor = vendor, .leaf2 = {0x4901, 0, 0, 0}, .leaf4 = {cache(3, 16, 8192)}};
        int32_t size = -1;
        EXPECT_EQ(largestCacheSize(processor, &size), vekStsNotSupportedCpu);
        EXPECT_EQ(size, 0);
        EXPECT_EQ(probeCacheSize(processor), noCacheSize);
    }
}

TEST(Processor, keptAnswersAreThoseOfThisProcessor) {
    EXPECT_EQ(largestCacheSize(nullptr), vekStsNullPtrErr);
    int32_t expected;
    const StatusCode status = largestCacheSize(thisProcessor, &expected);
    // The second round gets the answer when it has been asked for before, and it must not differ.
    for (int call = 0; call < 2; ++call) {
        int32_t size = -1;
        EXPECT_EQ(largestCacheSize(&size), status);
        EXPECT_EQ(size, expected);
        EXPECT_EQ(probeCacheSize(), probeCacheSize(thisProcessor));
    }
}

TEST(ProcessorControl, levelOfEachType) {
    const LevelChoice before = {ProcessorLevel(gDispatchLevel), gDispatchSubLevel};
    // levelE9 has to stay last, because the loop over unknown codes expects to find it unchanged.
    const std::pair<int32_t, LevelChoice> types[] = {{-1, {levelMx, 0}}, {66, {levelM7, 0}},
                                                     {36, {levelU8, 1}}, {67, {levelU8, 0}},
                                                     {69, {levelY8, 0}}, {70, {levelE9, 0}}};
    for (const auto& [code, choice] : types) {
        EXPECT_EQ(setDispatchLevelByCpuType(code), vekStsNoErr);
        EXPECT_EQ(std::pair(gDispatchLevel, gDispatchSubLevel),
                  std::pair(int32_t(choice.level), choice.subLevel));
    }
    for (int32_t unknown : {-2, 31, 71, 97}) {
        EXPECT_EQ(setDispatchLevelByCpuType(unknown), 21);
        EXPECT_EQ(gDispatchLevel, levelE9);
    }
    gDispatchLevel = before.level;
    gDispatchSubLevel = before.subLevel;
}

TEST(ProcessorControl, infoFollowsCpuid) {
    // EAX reads digit by digit from the right: stepping 9, model 11, family 6, then type 2 from
    // the low two bits of 0xA, extended model 3 and extended family 0x2F. The bits set beside the
    // type and at the top are reserved and have to be masked off.
    answers = {.leaf1 = {0x12F3A6B9, 2 << 16, 1 << 27 | 1 << 19 | 1 << 9, 1 << 28 | 1 << 23 | 1 << 4},
               .leaf2 = {1, 2, 3, 4},
               .extended1 = {0, 0, 0, 1 << 29},
               .leaf4 = {{3 << 26, 0, 0, 0}}};
    CpuInfoRecord info;
    // fillCpuInfo leaves this member alone, so 77 must survive; the rest of the record has no
    // value until it is filled.
    info.unused = 77;
    fillCpuInfo(processor, &info);
    const CpuInfoRecord expected = {
        6, 9, 11, 2, answers.leaf1.edx, 1, 4, 1, 77, 0, 0, 1, 0, 1, 1, 4, 1, 0, 0x2F, 3, 0, 0, 1};
    EXPECT_EQ(memcmp(&info, &expected, sizeof info), 0) << testing::PrintToString(info);
    EXPECT_TRUE(hasTsc(processor));
    // The Hyper-Threading bit is set, but with one logical processor in EBX it does not count.
    // Without leaf 4 there is one core.
    answers = {.maxLeaf = 2, .leaf1 = {0, 1 << 16, 0, 1 << 28}};
    EXPECT_FALSE(hasTsc(processor) || hasHyperThreading(processor) || hasLongMode(processor));
    EXPECT_EQ(coresPerPackage(processor), 1u);
    EXPECT_TRUE(hasLongMode(thisProcessor) && hasDenormalsAreZero());
    const uint64_t earlier = readTimeStampCounter();
    EXPECT_LT(earlier, readTimeStampCounter());
}

TEST(ProcessorControl, coresShareTheCache) {
    // Leaf 4 gives the cores less one in its top six bits, so 3 means 4 cores, and its cache type
    // 0 leaves the size to leaf 2: 4 MB / 4 = 1 MB. An unknown size must come back undivided.
    answers = {.leaf2 = {0x4901, 0, 0, 0}, .leaf4 = {{3 << 26, 0, 0, 0}}};
    EXPECT_EQ(probeCacheSizePerCore(processor), 1u << 20);
    answers.leaf2 = {};
    EXPECT_EQ(probeCacheSizePerCore(processor), noCacheSize);
}

TEST(ProcessorControl, numbers) {
    // All exponent bits set and a fraction of 1: the top fraction bit is clear, which makes the
    // NaN a signalling one.
    const double signalling = std::bit_cast<double>(uint64_t(0x7FF) << 52 | 1);
    for (double x : {0.0, -1.0, 1.7976931348623157e308}) {
        EXPECT_TRUE(isFinite64(x) && !isNan64(x));
    }
    EXPECT_FALSE(isFinite64(-INFINITY) || isNan64(-INFINITY) || isFinite64(-NAN));
    EXPECT_TRUE(isNan64(-NAN) && isNan64(signalling));
}

TEST(ProcessorControl, registers) {
    const uint32_t mxcsr = _mm_getcsr();
    // The usual 0x1F80 plus bit 15, flush to zero. resetMxcsr returns the old value, so its second
    // call shows what the first one set.
    _mm_setcsr(0x9F80);
    EXPECT_EQ(resetMxcsr(), 0x9F80u);
    EXPECT_EQ(resetMxcsr(), 0x1F80u);
    _mm_setcsr(mxcsr);

    // All exceptions masked, 64 bits, to nearest.
    constexpr uint16_t usual = 0x37F;
    const uint16_t control = setX87ControlMasked(usual, 0xFFFF);
    // An empty mask changes nothing and just reads the portable form.
    EXPECT_EQ(setX87ControlPortable(0, 0), 0x8001Fu);
    EXPECT_EQ(getX87Control(), usual);
    // Returns the new word: 0x8001F without the masked bits is 0x80017, and 0x10308 added to it
    // gives 0x9031F. In the register this is 0xE7F, rounding toward zero with 53 bits.
    EXPECT_EQ(setX87ControlPortable(0x10308, 0x30308), 0x9031Fu);
    constexpr uint16_t reserved = 0x40;
    EXPECT_EQ(getX87Control() | reserved, 0xE7F);
    // Returns the word as it was before, so the change to 0x37F shows in the next call. The
    // reserved bit is set on both sides, whichever way it reads.
    EXPECT_EQ(setX87ControlIfChanged(0x300, 0xF00) | reserved, 0xE7F);
    EXPECT_EQ(setX87ControlIfChanged(0x300, 0xF00) | reserved, usual);

    clearX87Status();
    // volatile keeps the division from being worked out at compile time, when it would raise no
    // flag.
    volatile long double one = 1, zero = 0;
    one = one / zero;
    EXPECT_EQ(getX87StatusPortable(), 8u);
    // The mask keeps the six exception flags and drops the condition codes and the stack top.
    // Division by zero is 4 in the register but 8 in the portable form.
    EXPECT_EQ(getX87Status() & 0x3F, 4);
    EXPECT_EQ(clearX87StatusPortable(), 8u);
    EXPECT_EQ(getX87StatusPortable(), 0u);
    loadX87Control(control);
}

} // namespace
