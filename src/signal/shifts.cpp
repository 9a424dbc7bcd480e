#include "signal/copy_set.h"
#include "simd/map.h"

#include <limits>

namespace zelto::LEVEL {

enum class Direction { left, right };

template <Direction direction, class T>
static StatusCode shiftC(const T* pSrc, int32_t val, T* pDst, int32_t len) {
    if (StatusCode error = nullError(pSrc, pDst) ?: sizeError(len) ?: errorIf(val < 0, vekStsShiftErr)) {
        return error;
    }
    constexpr int bits = 8 * sizeof(T);
    if (val >= bits) {
        if (direction == Direction::left || std::is_unsigned_v<T>) {
            return zeroFill(pDst, len);
        }
        val = bits - 1; // the sign everywhere
    }
    // There is no shift of bytes: 16-bit lanes carry bits across, which are cleared.
    using Lane = std::conditional_t<sizeof(T) == 1, uint16_t, T>;
    constexpr bool left = direction == Direction::left;
    const u8x16 kept = broadcast<u8x16>(left ? 0xFF << val % 8 : 0xFF >> val % 8);
    auto shift = [&](Vector<T> x) {
        const auto lanes = Vector<Lane>(x);
        const auto shifted = Vector<T>(left ? lanes << val : lanes >> val);
        return sizeof(T) == 1 ? shifted & Vector<T>(kept) : shifted;
    };
    map(shift, pDst, len, pSrc);
    return vekStsNoErr;
}

StatusCode veksLShiftC_8u(const uint8_t* pSrc, int32_t val, uint8_t* pDst, int32_t len) {
    return shiftC<Direction::left>(pSrc, val, pDst, len);
}

StatusCode veksLShiftC_16u(const uint16_t* pSrc, int32_t val, uint16_t* pDst, int32_t len) {
    return shiftC<Direction::left>(pSrc, val, pDst, len);
}

StatusCode veksLShiftC_32s(const int32_t* pSrc, int32_t val, int32_t* pDst, int32_t len) {
    return shiftC<Direction::left>(pSrc, val, pDst, len);
}

StatusCode veksRShiftC_8u(const uint8_t* pSrc, int32_t val, uint8_t* pDst, int32_t len) {
    return shiftC<Direction::right>(pSrc, val, pDst, len);
}

StatusCode veksRShiftC_16u(const uint16_t* pSrc, int32_t val, uint16_t* pDst, int32_t len) {
    return shiftC<Direction::right>(pSrc, val, pDst, len);
}

StatusCode veksRShiftC_32s(const int32_t* pSrc, int32_t val, int32_t* pDst, int32_t len) {
    return shiftC<Direction::right>(pSrc, val, pDst, len);
}

} // namespace zelto::LEVEL
