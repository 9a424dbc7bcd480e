#include "level/checks.h"
#include "signal/kernels.h"
#include "simd/map.h"

#include <algorithm>

namespace zelto::LEVEL {

enum Direction { left, right };

template <Direction direction, class T>
static StatusCode shiftC(const T* pSrc, int32_t val, T* pDst, int32_t len) {
    if (StatusCode error = nullError(pSrc, pDst) ?: sizeError(len) ?: errorIf(val < 0, vekStsShiftErr)) {
        return error;
    }
    const int count = std::min<int>(val, 8 * sizeof(T));
    auto shift = [=](Vector<T> x) { return direction == left ? shiftLeft(x, count) : shiftRight(x, count); };
    map(shift, pDst, len, pSrc);
    return vekStsNoErr;
}

#define SHIFT(name, T, direction)                                                                            \
    StatusCode name(const T* pSrc, int32_t val, T* pDst, int32_t len) {                                      \
        return shiftC<direction>(pSrc, val, pDst, len);                                                      \
    }
SHIFT(veksLShiftC_8u, uint8_t, left)
SHIFT(veksLShiftC_16u, uint16_t, left)
SHIFT(veksLShiftC_32s, int32_t, left)
SHIFT(veksRShiftC_8u, uint8_t, right)
SHIFT(veksRShiftC_16u, uint16_t, right)
SHIFT(veksRShiftC_32s, int32_t, right)

const ShiftKernels* shiftKernels() {
    static constexpr ShiftKernels kernels = {shiftC<right, int16_t>};
    return &kernels;
}

} // namespace zelto::LEVEL
