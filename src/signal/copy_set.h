// Copies and fills that other families call too. Like the exports they check their arguments: null pointers,
// then a length below 1.
#pragma once

#include "level/checks.h"

#include <cstring>

namespace zelto::LEVEL {

// Copies, also where source and destination overlap.
template <class T>
[[gnu::always_inline]] inline StatusCode moveElements(const T* pSrc, T* pDst, int32_t len) {
    if (StatusCode error = nullError(pSrc, pDst) ?: sizeError(len)) {
        return error;
    }
    memmove(pDst, pSrc, sizeof(T) * len);
    return vekStsNoErr;
}

template <class T>
[[gnu::always_inline]] inline StatusCode zeroFill(T* pDst, int32_t len) {
    if (StatusCode error = nullError(pDst) ?: sizeError(len)) {
        return error;
    }
    memset(pDst, 0, sizeof(T) * len);
    return vekStsNoErr;
}

// The value's bits are kept: a negative zero stays one.
StatusCode set32fWrapper(float val, float* pDst, int32_t len);

} // namespace zelto::LEVEL
