/*
 * Tests the aligned image and vector allocators and the Scratch buffer, with sizes that work,
 * sizes that cannot and a heap that refuses. Successful blocks go through isBlock, which tests the
 * address, fills the block and frees it, so those tests clean up nothing themselves. The refusal
 * test replaces an entry of the global gMemoryFunctions and must put it back for the tests after
 * it.
 */
#include "core/memory.h"
#include "frame.h"

#ifdef SANITIZED
#include <sanitizer/asan_interface.h>
#endif

using namespace zelto;

namespace {

// Whether a new block has `count` bytes and the right address. Releases it.
bool isBlock(void* block, size_t count) {
    if (!block || reinterpret_cast<uintptr_t>(block) % 32 != 0) {
        return false;
    }
    memset(block, 0xA5, count);
    vekiFree(block);
    return true;
}

// A step is the row's bytes rounded up to a multiple of 32: 9 floats are 36 bytes and give 64, 9
// pixels of four floats are 144 and give 160.
TEST(Memory, images) {
    const struct {
        int32_t width, height, stepC1, stepC4;
    } cases[] = {{1, 1, 32, 32}, {8, 3, 32, 128}, {9, 2, 64, 160}, {3, 2, 32, 64}};
    forEachLevel([&] {
        for (const auto& c : cases) {
            int32_t step = -1;
            EXPECT_TRUE(isBlock(vekiMalloc_32f_C1(c.width, c.height, &step), c.stepC1 * c.height));
            EXPECT_EQ(step, c.stepC1);
            EXPECT_TRUE(isBlock(vekiMalloc_32f_C4(c.width, c.height, &step), c.stepC4 * c.height));
            EXPECT_EQ(step, c.stepC4);
            EXPECT_TRUE(isBlock(vekiMalloc_32f_AC4(c.width, c.height, &step), c.stepC4 * c.height));
            EXPECT_EQ(step, c.stepC4);
        }
    });
}

// The step is reported even if only the total is too large: 65536 pixels of 16 bytes make 1 << 20,
// but 4096 such rows make 1 << 32 bytes. A row of (1 << 30) + 1 pixels would wrap to 16 bytes in
// 32 bits.
TEST(Memory, impossibleImages) {
    const struct {
        int32_t width, height, step;
    } cases[] = {{0, 1, 0},       {1, 0, 0},
                 {-5, -5, 0},     {65536, 4096, 1 << 20},
                 {1 << 27, 1, 0}, {(1 << 30) + 1, INT32_MAX, 0}};
    for (const auto& c : cases) {
        int32_t step = -1;
        EXPECT_EQ(vekiMalloc_32f_C4(c.width, c.height, &step), nullptr);
        EXPECT_EQ(step, c.step);
    }
    EXPECT_EQ(vekiMalloc_32f_C1(1, 1, nullptr), nullptr);
}

TEST(Memory, vectors) {
    forEachLevel([] {
        for (int32_t len : {1, 31, 32, 1000}) {
            EXPECT_TRUE(isBlock(veksMalloc_8u(len), len));
            EXPECT_TRUE(isBlock(veksMalloc_32f(len), len * sizeof(float)));
        }
        for (int32_t len : {0, -1, INT32_MIN}) {
            EXPECT_EQ(veksMalloc_8u(len), nullptr);
            EXPECT_EQ(veksMalloc_32f(len), nullptr);
        }
        // In 32 bits this size would wrap to 4 bytes and look like a tiny request.
        EXPECT_EQ(veksMalloc_32f((1 << 30) + 1), nullptr);
        veksFree(nullptr);
        vekiFree(nullptr);
    });
}

TEST(Memory, scratchHoldsItsElements) {
    Scratch<uint16_t> scratch(5);
    ASSERT_TRUE(scratch);
    scratch[4] = 7;
    EXPECT_EQ(scratch.data()[4], 7);
    for (int64_t count : {int64_t(0), int64_t(-1), int64_t(1) << 30, int64_t(1) << 32, INT64_MAX}) {
        EXPECT_FALSE(Scratch<uint16_t>(count)) << count;
    }
}

size_t requested;

TEST(Memory, refusalsOfTheHeap) {
    const MemoryFunctions functions = gMemoryFunctions;
    gMemoryFunctions.allocate = [](size_t size) -> void* {
        requested = size;
        return nullptr;
    };
    // The sum has to be formed in size_t, as INT32_MAX + 40 does not fit 32 signed bits. EXPECT,
    // unlike ASSERT, goes on after a failure, so the restoring line below is reached.
    EXPECT_EQ(veksMalloc_8u(INT32_MAX), nullptr);
    EXPECT_EQ(requested, size_t(INT32_MAX) + 40);
    EXPECT_FALSE(Scratch<double>(1));
    gMemoryFunctions = functions;
}

#ifdef SANITIZED
TEST(Memory, sanitizerSeesTheEndsOfABlock) {
    for (int32_t len : {1, 8, 31, 32}) {
        const uint8_t* block = veksMalloc_8u(len);
        EXPECT_TRUE(__asan_address_is_poisoned(block - 1));
        EXPECT_EQ(__asan_region_is_poisoned(const_cast<uint8_t*>(block), len), nullptr);
        EXPECT_TRUE(__asan_address_is_poisoned(block + len));
        veksFree(const_cast<uint8_t*>(block));
    }
}
#endif

} // namespace
