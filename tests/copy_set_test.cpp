/*
 * Checks the copy and set functions against a model that gives the expected value of each element.
 * It also covers fills larger than the cache, byte counts of 4 GB, odd addresses, argument errors
 * and the set kernels for wider elements. One test changes the global gCacheSize and has to put it
 * back for those after it.
 */
#include "core/processor.h"
#include "frame.h"
#include "signal/kernels.h"

using namespace zelto;

namespace {

TEST(CopySet, copies) {
    expectVector<uint8_t>({}, veksCopy_8u, [](uint8_t x) { return x; });
    expectVector<int16_t>({}, veksCopy_16s, [](int16_t x) { return x; });
    expectVector<int32_t>({}, veksCopy_32s, [](int32_t x) { return x; });
}

// 4 GB reach an unreadable page. Counted in 32 bits they would be nothing.
TEST(CopySet, countsBytesIn64Bits) {
    forEachLevel([] {
        EXPECT_DEATH(veksCopy_32s(anySrc, anyDst, 1 << 30), "");
        EXPECT_DEATH(veksAddC_32s_Sfs(anySrc, 0, anyDst, 1 << 30, 99), ""); // all zeros
    });
}

// The pointer's type comes from decltype(val), so val must have exactly the element's type. A
// plain 7 would make dst a pointer to int, hence the casts in the calls.
auto withVal(auto set, auto val) {
    return [=](decltype(val)* dst, int32_t len) { return set(val, dst, len); };
}

TEST(CopySet, sets) {
    expectVector<uint8_t>({}, withVal(veksSet_8u, uint8_t(0xA1)), [](uint8_t) { return 0xA1; });
    expectVector<int16_t>({}, withVal(veksSet_16s, int16_t(-2)), [](int16_t) { return -2; });
    expectVector<int32_t>({}, withVal(veksSet_32s, -0x12345678), [](int32_t) { return -0x12345678; });
}

TEST(CopySet, setsMoreThanTheCacheHolds) {
    // With the cache taken for 1 MB, 2^19 + 77 elements of two bytes exceed it by 154 bytes.
    const uint64_t cacheSize = gCacheSize.exchange(1 << 20);
    expectVector<int16_t>({.sizes = {{(1 << 19) + 77, 1}}}, withVal(veksSet_16s, int16_t(-2)),
                          [](int16_t) { return -2; });
    // An odd number of bytes that ends with a page begins at an odd address, and so do the elements.
    auto setPairs = [](uint8_t* dst, int32_t len) {
        // len / 2 pairs miss the last byte of an odd length, so it is written here.
        dst[len - 1] = 7;
        return veksSet_16s(0x0707, reinterpret_cast<int16_t*>(dst), len / 2);
    };
    expectVector<uint8_t>({.sizes = {{(1 << 20) + 77, 1}}}, setPairs, [](uint8_t) { return 7; });
    gCacheSize = cacheSize;
}

TEST(CopySet, checkArguments) {
    // A null pointer is reported ahead of a bad length, and a length of 0 counts as bad.
    expectErrors(veksCopy_16s, {{vekStsNullPtrErr, nullptr, anyDst, 0},
                                {vekStsNullPtrErr, anySrc, nullptr, 1},
                                {vekStsSizeErr, anySrc, anyDst, 0}});
    expectErrors(veksSet_32s, {{vekStsNullPtrErr, 7, nullptr, 0}, {vekStsSizeErr, 7, anyDst, -1}});
}

TEST(CopySet, setsOtherElements) {
    auto set32f = [](float* dst, int32_t len) { return setKernels()->set32fWrapper(-0.f, dst, len); };
    expectVector<float>({}, set32f, [](float) { return -0.f; });
    static constexpr uint64_t low = 0x0102030405060708, high = 0xF1F2F3F4F5F6F7F8;
    auto set64 = [](uint64_t* dst, int32_t len) { return setKernels()->set64Kernel(low, dst, len); };
    expectVector<uint64_t>({}, set64, [](uint64_t) { return low; });
    // Only size.width reaches the kernel, as a count of pairs, so this fits images of one row.
    auto set128 = [](const uint64_t*, int32_t, uint64_t* dst, int32_t, RegionSize size) {
        static constexpr uint64_t value[] = {low, high};
        return setKernels()->set128Kernel(value, dst, size.width);
    };
    expectImage<uint64_t>({.layout = {2}, .sizes = vectorSizes()}, set128,
                          [](auto, int, int, int c) { return c == 0 ? low : high; });
}

} // namespace
