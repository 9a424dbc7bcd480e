// Hosts call from threads with small stacks, and a call that has too little of it can only crash. Every call
// of the table is checked: a line in calls/ adds a case.
#include "calls.h"
#include "frame.h"

#include <pthread.h>

using namespace zelto;

namespace {

// The bytes of stack that work writes to. It runs on a thread whose stack is filled before.
template <class Work>
ptrdiff_t stackOf(Work work) {
    constexpr char unused = 0x5A;
    alignas(4096) static std::array<char, 1 << 18> stack;
    stack.fill(unused);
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
    pthread_attr_setstack(&attributes, stack.data(), stack.size());
    pthread_t thread;
    EXPECT_EQ(pthread_create(&thread, &attributes, run, &job), 0);
    pthread_join(thread, nullptr);
    return job.top - std::find_if(stack.begin(), stack.end(), [](char c) { return c != unused; });
}

TEST(Stack, of32KilobytesIsEnough) {
    forEachLevel([] {
        Workspace w({61, 11});
        for (const Call& call : calls()) {
            const auto check = [&](const Call& step) {
                EXPECT_LE(stackOf([&] { step.run(w); }), 32 << 10)
                    << step.name << " of " << call.name << call.variant;
            };
            std::ranges::for_each(call.setUp, check);
            check(call);
            std::ranges::for_each(call.tearDown, check);
        }
    });
}

} // namespace
