// Hosts call from threads with small stacks, and a call that has too little of it can only crash. Every call
// of the table is checked: a line in calls/ adds a case.
#include "calls.h"
#include "frame.h"

#include <bit>
#include <cfenv>
#include <pthread.h>
#include <string_view>

using namespace zelto;

namespace {

constexpr uint32_t unwritten = 0x7FA00001; // a signalling NaN: whatever is calculated with it is invalid

// The bytes of stack that work writes to. It runs on a thread whose stack is filled before.
template <class Work>
ptrdiff_t stackOf(Work work) {
    alignas(4096) static std::array<uint32_t, 1 << 16> stack;
    stack.fill(unwritten);
    struct Job {
        Work work;
        char* top;
    } job = {work, nullptr};
    auto run = [](void* given) -> void* {
        Job& job = *static_cast<Job*>(given);
        job.top = static_cast<char*>(__builtin_frame_address(0));
        job.work();
        return nullptr;
    };
    pthread_attr_t attributes;
    pthread_attr_init(&attributes);
    pthread_attr_setstack(&attributes, stack.data(), sizeof stack);
    pthread_t thread;
    EXPECT_EQ(pthread_create(&thread, &attributes, run, &job), 0);
    pthread_join(thread, nullptr);
    const auto* lowest = std::ranges::find_if(stack, [](uint32_t word) { return word != unwritten; });
    return job.top - reinterpret_cast<const char*>(lowest);
}

// Calls check(run) for every call of the table, and for those that it needs before and after. Nobody has
// written to the floats of its destination, unless it works in place.
void forEachCall(RegionSize size, auto check) {
    forEachLevel([&] {
        Workspace w(size);
        for (const Call& call : calls()) {
            const auto checkStep = [&](const Call& step) {
                SCOPED_TRACE(std::string(step.name) + " of " + call.name + call.variant);
                const std::string_view name = step.name;
                const bool inPlace = name.ends_with("I") || name.ends_with("IR");
                std::fill_n(w.dst32f, w.step32 * w.size.height,
                            inPlace ? 1 : std::bit_cast<float>(unwritten));
                check([&] { step.run(w); });
            };
            std::ranges::for_each(call.setUp, checkStep);
            checkStep(call);
            std::ranges::for_each(call.tearDown, checkStep);
        }
    });
}

TEST(Stack, of32KilobytesIsEnough) {
    forEachCall({61, 11}, [](auto run) { EXPECT_LE(stackOf(run), 32 << 10); });
}

// What nobody wrote to may hold anything, and a host may have made invalid operations fatal.
TEST(Stack, andHeapMayHoldAnything) {
    static const MemoryFunctions before = gMemoryFunctions;
    gMemoryFunctions.allocate = [](size_t size) {
        void* block = before.allocate(size);
        std::fill_n(static_cast<uint32_t*>(block), size / sizeof unwritten, unwritten);
        return block;
    };
    for (RegionSize size : {RegionSize{61, 1}, {17, 6}}) {
        forEachCall(size, [](auto run) {
            int invalid = 0;
            stackOf([&] {
                std::feclearexcept(FE_INVALID);
                run();
                invalid = std::fetestexcept(FE_INVALID);
            });
            EXPECT_FALSE(invalid);
        });
    }
    gMemoryFunctions = before;
}

} // namespace
