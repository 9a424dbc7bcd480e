#include "level/checks.h"
#include "simd/map.h"

#include <limits>

namespace zelto::LEVEL {

template <class T>
static StatusCode absInPlace(T* pSrcDst, int32_t len) {
    if (StatusCode error = nullError(pSrcDst) ?: sizeError(len)) {
        return error;
    }
    using V = Vector<T>;
    const V lowest = broadcast<V>(-std::numeric_limits<T>::max()); // the minimum has no absolute value
    map([&](V x) { return abs(max(x, lowest)); }, pSrcDst, len, pSrcDst);
    return vekStsNoErr;
}

StatusCode veksAbs_16s_I(int16_t* pSrcDst, int32_t len) {
    return absInPlace(pSrcDst, len);
}

StatusCode veksAbs_32s_I(int32_t* pSrcDst, int32_t len) {
    return absInPlace(pSrcDst, len);
}

} // namespace zelto::LEVEL
