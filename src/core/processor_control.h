// Small questions to the processor and its floating-point control, which the library itself doesn't ask. They
// are all inline, so that they cost nothing where nobody does.
#pragma once

#include "core/processor.h"

#include <algorithm>
#include <bit>
#include <immintrin.h>

namespace zelto {

// ---- Level ----

extern int32_t gDispatchSubLevel;

// Chooses the level for a type of processor; without one it stays as it is.
inline StatusCode setDispatchLevelByCpuType(int32_t code) {
    constexpr struct {
        int32_t code;
        LevelChoice choice;
    } types[] = {
        {-1, {levelMx, 0}}, {0, {levelMx, 0}},  {96, {levelMx, 0}}, {32, {levelM7, 0}}, {66, {levelM7, 0}},
        {33, {levelU8, 0}}, {34, {levelU8, 0}}, {67, {levelU8, 0}}, {36, {levelU8, 1}}, {35, {levelY8, 0}},
        {37, {levelY8, 0}}, {38, {levelY8, 0}}, {68, {levelY8, 0}}, {69, {levelY8, 0}}, {70, {levelE9, 0}},
    };
    for (const auto& type : types) {
        if (type.code == code) {
            gDispatchLevel = type.choice.level;
            gDispatchSubLevel = type.choice.subLevel;
            return vekStsNoErr;
        }
    }
    constexpr StatusCode vekStsCpuMismatch = 21;
    return vekStsCpuMismatch;
}

// ---- Features ----

inline bool hasBit(uint32_t word, int bit) {
    // bit must lie in 0 to 31, as a 32-bit word can't be shifted further.
    return word >> bit & 1;
}

// This question and the next seven test the mask from cpuFeatureMask; those after them read the
// CPUID registers themselves.
inline bool hasMmx(const Processor& processor) {
    return cpuFeatureMask(processor) & featureMmx;
}
inline bool hasSse(const Processor& processor) {
    return cpuFeatureMask(processor) & featureSse;
}
inline bool hasSse2(const Processor& processor) {
    return cpuFeatureMask(processor) & featureSse2;
}
inline bool hasSse3(const Processor& processor) {
    return cpuFeatureMask(processor) & featureSse3;
}
inline bool hasSsse3(const Processor& processor) {
    return cpuFeatureMask(processor) & featureSsse3;
}
inline bool hasSse41(const Processor& processor) {
    return cpuFeatureMask(processor) & featureSse41;
}
inline bool hasSse42(const Processor& processor) {
    return cpuFeatureMask(processor) & featureSse42;
}
inline bool hasMovbe(const Processor& processor) {
    return cpuFeatureMask(processor) & featureMovbe;
}

inline bool hasTsc(const Processor& processor) { // time-stamp counter
    return hasBit(processor.runCpuid(1, 0).edx, 4);
}

// The flag only says that the count in ebx is valid, so the count must also exceed one. It covers
// the whole package, so that several cores with one thread each give true as well.
inline bool hasHyperThreading(const Processor& processor) {
    const CpuidRegisters leaf1 = processor.runCpuid(1, 0);
    const uint32_t logicalProcessors = leaf1.ebx >> 16 & 0xFF;
    return hasBit(leaf1.edx, 28) && logicalProcessors > 1;
}

inline bool hasLongMode(const Processor& processor) {
    constexpr uint32_t extendedLeaf = 0x80000000;
    // Leaf 0x80000000 returns the highest extended leaf. The next leaf, with the flag in bit 29 of
    // edx, is asked only if it exists.
    return processor.runCpuid(int32_t(extendedLeaf), 0).eax > extendedLeaf &&
           hasBit(processor.runCpuid(int32_t(extendedLeaf + 1), 0).edx, 29);
}

// Leaf 4 holds one less than the number of core IDs set aside for the package, so that 3 in the
// upper six bits gives 4. Processors may have fewer cores running. Without that leaf the answer is
// 1; it is never 0, and probeCacheSizePerCore can divide by it.
inline uint32_t coresPerPackage(const Processor& processor) {
    return processor.runCpuid(0, 0).eax >= 4 ? (processor.runCpuid(4, 0).eax >> 26) + 1 : 1;
}

struct CpuInfoRecord {
    uint32_t family, stepping, model, processorType;
    uint32_t leaf1Edx, leaf2Eax, leaf2Edx;
    uint32_t mmx, unused, sse, sse2, hyperThreading, sse3, longMode, ssse3, cores, sse41, sse42;
    uint32_t extendedFamily, extendedModel, movbe, avx, osxsave;
};

// All but the unused field.
inline void fillCpuInfo(const Processor& processor, CpuInfoRecord* out) {
    // With 0x306A9 in eax the family is 6, the model 0xA, the stepping 9 and the extended model 3.
    // The extended parts aren't added to the plain ones: whoever reads the record has to combine
    // them.
    const CpuidRegisters leaf1 = processor.runCpuid(1, 0), leaf2 = processor.runCpuid(2, 0);
    // The assignment below replaces the whole record, so this value is fetched first and put back.
    const uint32_t unused = out->unused;
    *out = {
        .family = leaf1.eax >> 8 & 0xF,
        .stepping = leaf1.eax & 0xF,
        .model = leaf1.eax >> 4 & 0xF,
        .processorType = leaf1.eax >> 12 & 3,
        .leaf1Edx = leaf1.edx,
        .leaf2Eax = leaf2.eax,
        .leaf2Edx = leaf2.edx,
        .mmx = hasMmx(processor),
        .unused = unused,
        .sse = hasSse(processor),
        .sse2 = hasSse2(processor),
        .hyperThreading = hasHyperThreading(processor),
        .sse3 = hasSse3(processor),
        .longMode = hasLongMode(processor),
        .ssse3 = hasSsse3(processor),
        .cores = coresPerPackage(processor),
        .sse41 = hasSse41(processor),
        .sse42 = hasSse42(processor),
        .extendedFamily = leaf1.eax >> 20 & 0xFF,
        .extendedModel = leaf1.eax >> 16 & 0xF,
        .movbe = hasMovbe(processor),
        .avx = hasBit(leaf1.ecx, 28),
        .osxsave = hasBit(leaf1.ecx, 27),
    };
}

inline uint64_t readTimeStampCounter() {
    return __rdtsc();
}

// ---- Caches ----

// Each core's share of the cache that probeCacheSize finds.
inline uint64_t probeCacheSizePerCore(const Processor& processor) {
    const uint64_t size = probeCacheSize(processor);
    // noCacheSize is a marker and no size: divided, it could no longer be recognised.
    return size == noCacheSize ? size : size / coresPerPackage(processor);
}

// The size of the largest data or unified cache that leaf 4 lists, or 0.
inline int32_t largestLeaf4Cache(const Processor& processor) {
    enum { noMoreCaches, dataCache, instructionCache };
    int32_t largest = 0;
    // The bound ends the loop even if no entry of type 0 comes.
    for (int32_t subleaf = 0; subleaf < 32; ++subleaf) {
        const CpuidRegisters cache = processor.runCpuid(4, subleaf);
        const uint32_t type = cache.eax & 0x1F;
        if (type == noMoreCaches) {
            break;
        }
        if (type != instructionCache) {
            const uint32_t ways = (cache.ebx >> 22) + 1, partitions = (cache.ebx >> 12 & 0x3FF) + 1,
                           lineSize = (cache.ebx & 0xFFF) + 1, sets = cache.ecx + 1;
            // The registers hold each factor less one. With 7, 0 and 63 in the fields of ebx and
            // 63 in ecx, this is 8 * 1 * 64 * 64 = 32768 bytes.
            largest = std::max(largest, int32_t(ways * partitions * lineSize * sets));
        }
    }
    return largest;
}

// The size of the largest cache in bytes. Without one *pSize is 0 and the status positive:
// vekStsNotSupportedCpu or vekStsUnknownCacheSize.
inline StatusCode largestCacheSize(const Processor& processor, int32_t* pSize) {
    *pSize = 0;
    const int32_t maxCpuidLeaf = processor.runCpuid(0, 0).eax;
    if (maxCpuidLeaf < 2 || !isKavroVendor(processor)) {
        return vekStsNotSupportedCpu;
    }
    *pSize = maxCpuidLeaf < 4 ? lookupLeaf2CacheSize(processor) : largestLeaf4Cache(processor);
    return *pSize == 0 ? vekStsUnknownCacheSize : vekStsNoErr;
}

// That of this processor, which is asked once.
inline StatusCode largestCacheSize(int32_t* pSize) {
    // Must differ from each status that the other overload returns, or the processor would be
    // asked again at every call.
    constexpr StatusCode notAsked = 1;
    static constinit std::atomic<StatusCode> keptStatus = notAsked;
    static constinit std::atomic<int32_t> keptSize = 0;
    if (!pSize) {
        return vekStsNullPtrErr;
    }
    // Threads that arrive together may each ask, which does no harm: they store the same answer. A
    // failure is kept like a success, with size 0.
    if (keptStatus == notAsked) {
        int32_t size;
        const StatusCode status = largestCacheSize(thisProcessor, &size);
        keptSize = size; // first, as the status tells other threads that it is there
        keptStatus = status;
    }
    *pSize = keptSize;
    return keptStatus;
}

// ---- Numbers ----

inline bool isFinite64(double x) {
    // An exponent of all ones marks infinities and NaNs.
    return (std::bit_cast<uint64_t>(x) >> 52 & 0x7FF) != 0x7FF;
}

// The shift drops the sign. An infinity then equals the right side exactly, and a NaN lies above
// it because its fraction isn't 0. Comparing bits also works where the compiler may assume that
// there are no NaNs.
inline bool isNan64(double x) {
    return std::bit_cast<uint64_t>(x) << 1 > uint64_t(0x7FF) << 53;
}

// ---- The SSE control register ----

// Sets it as it is after power-on and returns what was in it.
inline uint32_t resetMxcsr() {
    const uint32_t before = _mm_getcsr();
    // This masks all six exceptions, clears their flags, rounds to nearest and turns off both
    // special treatments of denormals. The returned value can be passed to _mm_setcsr to restore
    // the caller's state.
    _mm_setcsr(0x1F80);
    return before;
}

inline bool hasDenormalsAreZero() {
    // fxsave writes 512 bytes and faults unless they are aligned to 16.
    alignas(16) uint32_t state[128] = {};
    asm volatile("fxsave %0" : "=m"(state));
    const uint32_t mxcsrMask = state[7];
    // Bit 6 of the mask tells whether that bit may be set in MXCSR. A mask of 0 stands for a
    // default without bit 6, so the answer is right there too.
    return hasBit(mxcsrMask, 6);
}

// ---- The x87 control and status words ----

inline uint16_t getX87Control() {
    uint16_t control;
    asm volatile("fnstcw %0" : "=m"(control));
    return control;
}

inline uint16_t getX87Status() {
    uint16_t status;
    asm volatile("fnstsw %0" : "=m"(status));
    return status;
}

// fldcw reads 16 bits from memory, hence the copy. If the new word unmasks an exception whose flag
// is already set, the next waiting x87 instruction raises it; clearX87Status beforehand prevents
// that.
inline void loadX87Control(uint32_t value) {
    const uint16_t control = uint16_t(value);
    asm volatile("fldcw %0" : : "m"(control));
}

// These return what was there before.
inline uint16_t setX87ControlMasked(uint32_t value, uint32_t mask) {
    const uint16_t before = getX87Control();
    // With 0x37F before, value 0x200 and mask 0x300 load 0x27F. Bits of value outside the mask are
    // ignored.
    loadX87Control((before & ~mask) | (value & mask));
    return before;
}

inline uint16_t setX87ControlIfChanged(uint32_t value, uint32_t mask) {
    const uint16_t before = getX87Control();
    // Here value must have no bits outside the mask, as it is compared and merged without being
    // masked. Equal settings skip the load, which is slow.
    if ((before & mask) != value) {
        loadX87Control((before & ~mask) | value);
    }
    return before;
}

inline uint16_t clearX87Status() {
    const uint16_t before = getX87Status();
    // Clears the exception flags without first raising pending ones. The condition codes aren't
    // cleared with them.
    asm volatile("fnclex");
    return before;
}

// Another encoding of both words, which doesn't depend on the processor.
struct PortableBit {
    uint32_t encoded, x87;
};
inline constexpr PortableBit portableExceptions[] = {{0x10, 1}, {0x80000, 2}, {8, 4},
                                                     {4, 8},    {2, 0x10},    {1, 0x20}};

// Serves both words, since the exception masks of the control word and the flags of the status
// word share bits 0 to 5.
inline uint32_t portableX87Exceptions(uint32_t word) {
    uint32_t encoded = 0;
    for (const PortableBit& bit : portableExceptions) {
        encoded |= word & bit.x87 ? bit.encoded : 0;
    }
    return encoded;
}

// Replaces the bits of mask, both encoded like the new control word that it returns.
inline uint32_t setX87ControlPortable(uint32_t value, uint32_t mask) {
    constexpr uint32_t infinity = 0x40000, x87Infinity = 0x1000;
    constexpr uint32_t precisions[] = {0x20000, 0, 0x10000, 0}; // 24 bits, reserved, 53, 64
    const uint32_t control = getX87Control();
    // For 0x37F this is 0x8001F: six exception bits, and 0 for nearest rounding and 64 bits of
    // precision. The rounding field keeps its values and only moves from bits 10 and 11 to 8 and
    // 9.
    const uint32_t encoded = portableX87Exceptions(control) | (control & 0xC00) >> 2 |
                             precisions[control >> 8 & 3] | (control & x87Infinity ? infinity : 0);
    const uint32_t changed = (value & mask) | (encoded & ~mask);

    // The inverse of precisions, indexed by bits 16 and 17 of the encoding: 0 selects 64 bits, 1
    // selects 53 and 2 selects 24.
    constexpr uint32_t x87Precisions[] = {0x300, 0x200, 0, 0};
    uint32_t x87 =
        (changed & 0x300) << 2 | x87Precisions[changed >> 16 & 3] | (changed & infinity ? x87Infinity : 0);
    for (const PortableBit& bit : portableExceptions) {
        x87 |= changed & bit.encoded ? bit.x87 : 0;
    }
    loadX87Control(x87);
    return changed;
}

inline uint32_t getX87StatusPortable() {
    return portableX87Exceptions(getX87Status());
}

inline uint32_t clearX87StatusPortable() {
    return portableX87Exceptions(clearX87Status());
}

} // namespace zelto
