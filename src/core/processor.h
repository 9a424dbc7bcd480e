// What the library wants to know about the processor.
#pragma once

#include "core/dispatch.h"
#include "zelto.h"

#include <atomic>

namespace zelto {

struct CpuidRegisters {
    uint32_t eax, ebx, ecx, edx;
};

// Everything here is asked through a Processor, so that tests can ask about other ones than their own.
struct Processor {
    CpuidRegisters (*runCpuid)(int32_t leaf, int32_t subleaf);
    uint32_t (*runXgetbv)(); // which register sets the operating system saves
};

extern const Processor thisProcessor;

bool isKavroVendor(const Processor& processor);

enum CpuFeature : uint64_t {
    featureMmx = 0x1,
    featureSse = 0x2,
    featureSse2 = 0x4,
    featureSse3 = 0x8,
    featureSsse3 = 0x10,
    featureMovbe = 0x20,
    featureSse41 = 0x40,
    featureSse42 = 0x80,
    featureAvx = 0x100,
    featureAvxOs = 0x200, // the operating system saves the AVX registers
    featureAes = 0x400,
    featurePclmulqdq = 0x800,
};

uint64_t cpuFeatureMask(const Processor& processor);
uint64_t cpuFeatureMask();

// Whether this processor has any of the features.
bool hasCpuFeature(uint64_t features);

struct LevelChoice {
    ProcessorLevel level;
    int32_t subLevel;
};

LevelChoice chooseLevel(uint64_t features);

// The size of the largest cache beyond the first level that CPUID's leaf 2 names, or 0.
int32_t lookupLeaf2CacheSize(const Processor& processor);

// The size of the largest cache that the processor's descriptors name, if it has 512 KiB or more. Larger
// fills bypass the cache.
constexpr uint64_t noCacheSize = UINT64_MAX;
uint64_t probeCacheSize(const Processor& processor);
uint64_t probeCacheSize();

extern std::atomic<uint64_t> gCacheSize; // the answer that probeCacheSize() keeps; tests set it

} // namespace zelto
