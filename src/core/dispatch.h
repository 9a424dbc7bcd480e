#pragma once

#include <cstdint>

namespace zelto {

// By the newest instructions that a level may use. mx, the baseline, runs on every x86-64 processor.
enum ProcessorLevel : int32_t {
    levelMx, // SSE2
    levelM7, // SSE3
    levelU8, // SSSE3
    levelY8, // SSE4.1
    levelE9, // AVX
};

} // namespace zelto

// The ProcessorLevel that every dispatched export runs. The stubs read it by its C name.
extern "C" int32_t gDispatchLevel;
