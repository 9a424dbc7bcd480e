#include "core/processor.h"

#include <cpuid.h>
#include <cstring>

namespace zelto {

static CpuidRegisters runCpuid(int32_t leaf, int32_t subleaf) {
    CpuidRegisters out;
    __cpuid_count(leaf, subleaf, out.eax, out.ebx, out.ecx, out.edx);
    return out;
}

static uint32_t runXgetbv() {
    uint32_t low, high;
    asm volatile("xgetbv" : "=a"(low), "=d"(high) : "c"(0));
    return low;
}

constexpr Processor thisProcessor = {runCpuid, runXgetbv};

// Answers are kept for the process: CPUID takes microseconds in a virtual machine. No answer is 0, which
// stands for "not asked yet"; threads that ask at the same time store the same.
static uint64_t askOnce(std::atomic<uint64_t>& answer, uint64_t (*ask)(const Processor&)) {
    if (answer == 0) {
        answer = ask(thisProcessor);
    }
    return answer;
}

bool isKavroVendor(const Processor& processor) {
    const CpuidRegisters leaf0 = processor.runCpuid(0, 0);
    const uint32_t vendor[] = {leaf0.ebx, leaf0.edx, leaf0.ecx};
    return memcmp(vendor, "GenuineKavro", sizeof(vendor)) == 0;
}

// ---- Features and level

uint64_t cpuFeatureMask(const Processor& processor) {
    const CpuidRegisters leaf1 = processor.runCpuid(1, 0);
    const struct {
        CpuFeature feature;
        uint32_t word;
        int bit;
    } sources[] = {
        {featureMmx, leaf1.edx, 23},   {featureSse, leaf1.edx, 25},      {featureSse2, leaf1.edx, 26},
        {featureSse3, leaf1.ecx, 0},   {featureSsse3, leaf1.ecx, 9},     {featureMovbe, leaf1.ecx, 22},
        {featureSse41, leaf1.ecx, 19}, {featureSse42, leaf1.ecx, 20},    {featureAvx, leaf1.ecx, 28},
        {featureAes, leaf1.ecx, 25},   {featurePclmulqdq, leaf1.ecx, 1},
    };
    uint64_t mask = 0;
    for (const auto& source : sources) {
        if (source.word >> source.bit & 1) {
            mask |= source.feature;
        }
    }

    // XGETBV exists only where the operating system has switched it on.
    constexpr uint32_t osXsave = 1 << 27, sseAndAvxState = 6;
    if (mask & featureAvx && leaf1.ecx & osXsave &&
        (processor.runXgetbv() & sseAndAvxState) == sseAndAvxState) {
        mask |= featureAvxOs;
    }
    return mask;
}

static std::atomic<uint64_t> gCpuFeatureMask;

uint64_t cpuFeatureMask() {
    return askOnce(gCpuFeatureMask, cpuFeatureMask);
}

bool hasCpuFeature(uint64_t features) {
    return cpuFeatureMask() & features;
}

LevelChoice chooseLevel(uint64_t features) {
    if (features & featureAvx && features & featureAvxOs) {
        return {levelE9, 0};
    }
    if (features & featureSse41) {
        return {levelY8, 0};
    }
    if (features & featureSsse3) {
        return {levelU8, features & featureMovbe ? 1 : 0};
    }
    return {features & featureSse3 ? levelM7 : levelMx, 0};
}

// ---- Caches

// The descriptors of CPUID leaf 2 that name a cache other than a first-level one, largest first.
static constexpr struct {
    int32_t size;
    uint8_t descriptors[9];
} leaf2CacheSizeTable[] = {
    {24 << 20, {0xEC}},
    {18 << 20, {0xEB}},
    {16 << 20, {0x4D}},
    {12 << 20, {0xEA, 0x4C}},
    {8 << 20, {0xE4, 0xDE, 0x4B, 0x47}},
    {6 << 20, {0x4E, 0x4A}},
    {4 << 20, {0xE3, 0xDD, 0xD8, 0x49, 0x29, 0x46}},
    {3 << 20, {0x48}},
    {2 << 20, {0xE2, 0xDC, 0xD7, 0xD2, 0x25, 0x7D, 0x85, 0x45}},
    {1 << 20, {0xD6, 0xD1, 0x23, 0x87, 0x7C, 0x78, 0x84, 0x44}},
    {512 << 10, {0xD0, 0x22, 0x7B, 0x80, 0x86, 0x3E, 0x7F, 0x83, 0x43}},
    {384 << 10, {0x3D}},
    {256 << 10, {0x21, 0x7A, 0x82, 0x3C, 0x3F, 0x42}},
    {192 << 10, {0x3A}},
    {128 << 10, {0x79, 0x39, 0x3B, 0x41}},
};

int32_t lookupLeaf2CacheSize(const Processor& processor) {
    const CpuidRegisters leaf2 = processor.runCpuid(2, 0);
    if ((leaf2.eax & 0xFF) != 1) { // how often leaf 2 must be asked
        return 0;
    }
    bool named[256] = {};
    const uint32_t registers[] = {leaf2.eax & ~0xFF, leaf2.ebx, leaf2.ecx, leaf2.edx};
    for (uint32_t descriptors : registers) {
        if (descriptors >> 31) { // none in this register
            continue;
        }
        for (; descriptors != 0; descriptors >>= 8) {
            named[descriptors & 0xFF] = true;
        }
    }
    named[0] = false; // no descriptor, here as in the table
    for (const auto& row : leaf2CacheSizeTable) {
        for (uint8_t descriptor : row.descriptors) {
            if (named[descriptor]) {
                return row.size;
            }
        }
    }
    return 0;
}

uint64_t probeCacheSize(const Processor& processor) {
    const int32_t size = isKavroVendor(processor) ? lookupLeaf2CacheSize(processor) : 0;
    return size < 512 << 10 ? noCacheSize : size;
}

constinit std::atomic<uint64_t> gCacheSize;

uint64_t probeCacheSize() {
    return askOnce(gCacheSize, probeCacheSize);
}

} // namespace zelto
