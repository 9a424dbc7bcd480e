#include "signal/copy_set.h"
#include "simd/map.h"

#include <limits>

namespace zelto::LEVEL {

enum Direction { left, right };

template <Direction direction, class T>
static StatusCode shiftC(const T* pSrc, int32_t val, T* pDst, int32_t len) {
    if (StatusCode error = nullError(pSrc, pDst) ?: sizeError(len) ?: errorIf(val < 0, vekStsShiftErr)) {
        return error;
    }
    constexpr int bits = 8 * sizeof(T);
    if (val >= bits) {
        if (direction == left || std::is_unsigned_v<T>) {
            return zeroFill(pDst, len);
        }
        val = bits - 1; // the sign everywhere
    }
    // There is no shift of bytes: 16-bit lanes carry bits across, which are cleared.
    using Lane = std::conditional_t<sizeof(T) == 1, uint16_t, T>;
    const u8x16 kept = broadcast<u8x16>(direction == left ? 0xFF << val % 8 : 0xFF >> val % 8);
    auto shift = [&](Vector<T> x) {
        const auto lanes = Vector<Lane>(x);
        const auto shifted = Vector<T>(direction == left ? lanes << val : lanes >> val);
        return sizeof(T) == 1 ? shifted & Vector<T>(kept) : shifted;
    };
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

} // namespace zelto::LEVEL
