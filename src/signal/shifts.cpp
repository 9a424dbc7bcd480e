/*
 * Shifts all elements of a vector by one count, through a single template that serves both the
 * exports and the kernel table's signed 16-bit right shift.
 */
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
    // Negative counts have returned vekStsShiftErr above. Counts beyond the lane's width are cut
    // to it: 100 becomes 8 for bytes.
    const int count = std::min<int>(val, 8 * sizeof(T));
    auto shift = [=](Vector<T> x) { return direction == left ? shiftLeft(x, count) : shiftRight(x, count); };
    map(shift, pDst, len, pSrc);
    return vekStsNoErr;
}

EXPORT(veksLShiftC_8u) = shiftC<left>;
EXPORT(veksLShiftC_16u) = shiftC<left>;
EXPORT(veksLShiftC_32s) = shiftC<left>;
EXPORT(veksRShiftC_8u) = shiftC<right>;
EXPORT(veksRShiftC_16u) = shiftC<right>;
EXPORT(veksRShiftC_32s) = shiftC<right>;

const ShiftKernels* shiftKernels() {
    static constexpr ShiftKernels kernels = {shiftC<right, int16_t>};
    return &kernels;
}

} // namespace zelto::LEVEL
