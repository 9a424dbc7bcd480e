#include "core/processor.h"

// The lowest level until the library has been initialised.
int32_t gDispatchLevel;

namespace zelto {

// 1 at level u8 on a processor with MOVBE. No function depends on it.
int32_t gDispatchSubLevel;

} // namespace zelto

StatusCode vekStaticInit() {
    using namespace zelto;
    const auto [level, subLevel] = chooseLevel(cpuFeatureMask());
    // Other threads may be calling exports, or this function, which stores the same again.
    __atomic_store_n(&gDispatchLevel, level, __ATOMIC_RELAXED);
    __atomic_store_n(&gDispatchSubLevel, subLevel, __ATOMIC_RELAXED);
    return isKavroVendor(thisProcessor) ? vekStsNoErr : vekStsNonKavroCpu;
}

// Runs when the library is loaded. It stands in this file because a static library brings only files that are
// needed, and every export needs gDispatchLevel.
#ifdef _WIN32
extern "C" int DllMain(void* module, uint32_t reason, void* reserved);

int DllMain(void*, uint32_t reason, void*) {
    constexpr uint32_t processAttach = 1;
    if (reason == processAttach) {
        vekStaticInit();
    }
    return 1;
}
#else
// First of all priorities that programs have: a host's own constructors may call the library.
[[gnu::constructor(101)]] static void processAttach() {
    vekStaticInit();
}
#endif
