// Argument checks. Each gives the status of what is wrong, or 0, so that an entry point states its checks and
// their order in one expression:
//     if (StatusCode error = nullError(pSrc, pDst) ?: sizeError(roiSize) ?: stepError(srcStep, dstStep)) {
//         return error;
//     }
#pragma once

#include "level/level.h"

namespace zelto::LEVEL {

template <class... Pointers>
[[gnu::always_inline]] inline StatusCode nullError(const Pointers*... pointers) {
    return ((pointers == nullptr) || ...) ? vekStsNullPtrErr : vekStsNoErr;
}

[[gnu::always_inline]] inline StatusCode sizeError(int32_t len) {
    return len < 1 ? vekStsSizeErr : vekStsNoErr;
}

[[gnu::always_inline]] inline StatusCode sizeError(RegionSize size) {
    return size.width < 1 || size.height < 1 ? vekStsSizeErr : vekStsNoErr;
}

template <class... Steps>
[[gnu::always_inline]] inline StatusCode stepError(Steps... steps) {
    return ((steps < 1) || ...) ? vekStsStepErr : vekStsNoErr;
}

// For checks of a function's own: `errorIf(shift < 0, vekStsShiftErr)`.
[[gnu::always_inline]] inline StatusCode errorIf(bool wrong, StatusCode status) {
    return wrong ? status : vekStsNoErr;
}

} // namespace zelto::LEVEL
