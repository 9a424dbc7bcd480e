#pragma once

#include <cstdint>

namespace zelto {

enum ProcessorLevel : int32_t { levelMx, levelM7, levelU8, levelY8, levelE9 };

} // namespace zelto

// The ProcessorLevel that every dispatched export runs. The stubs read it by its C name.
extern "C" int32_t gDispatchLevel;
