/*
 * Replaces integers by their absolute values in place, and hands out versions for float and double
 * through a table. Both check pointers, then the length, before map runs a vector operation over
 * the elements.
 */
#include "level/checks.h"
#include "signal/kernels.h"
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

EXPORT(veksAbs_16s_I) = absInPlace;
EXPORT(veksAbs_32s_I) = absInPlace;

// Of floats: without their sign.
template <class T>
static StatusCode absKernel(const T* pSrc, T* pDst, int32_t len) {
    if (StatusCode error = nullError(pSrc, pDst) ?: sizeError(len)) {
        return error;
    }
    using Bits = Vector<std::conditional_t<sizeof(T) == 4, uint32_t, uint64_t>>;
    // Shifting the top bit out and a zero back in clears the sign: 0xBF800000 (-1) becomes
    // 0x3F800000 (1). The lanes must be unsigned, or the right shift would copy the top bit.
    map([](Vector<T> x) { return Vector<T>(Bits(x) << 1 >> 1); }, pDst, len, pSrc);
    return vekStsNoErr;
}

const AbsKernels* absKernels() {
    static constexpr AbsKernels kernels = {absKernel<float>, absKernel<double>};
    return &kernels;
}

} // namespace zelto::LEVEL
