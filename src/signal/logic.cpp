#include "level/checks.h"
#include "simd/map.h"

namespace zelto::LEVEL {

// Bits don't know how wide their elements are, so every type is worked on as bytes.

template <class T, class Op>
static StatusCode combineC(const T* pSrc, T val, T* pDst, int32_t len, Op op) {
    if (StatusCode error = nullError(pSrc, pDst) ?: sizeError(len)) {
        return error;
    }
    auto withVal = [=]<class Bytes>(Bytes x) {
        return op(x, Bytes(broadcast<Vector<T, sizeof(Bytes) / sizeof(T)>>(val)));
    };
    map<widestVector>(withVal, reinterpret_cast<uint8_t*>(pDst), int64_t(sizeof(T)) * len,
                      reinterpret_cast<const uint8_t*>(pSrc));
    return vekStsNoErr;
}

template <class T, class Op>
static StatusCode combine(const T* pSrc1, const T* pSrc2, T* pDst, int32_t len, Op op) {
    if (StatusCode error = nullError(pSrc1, pSrc2, pDst) ?: sizeError(len)) {
        return error;
    }
    map<widestVector>(op, reinterpret_cast<uint8_t*>(pDst), int64_t(sizeof(T)) * len,
                      reinterpret_cast<const uint8_t*>(pSrc1), reinterpret_cast<const uint8_t*>(pSrc2));
    return vekStsNoErr;
}

#define WITH_CONSTANT(name, T, op)                                                                           \
    StatusCode name(const T* pSrc, T val, T* pDst, int32_t len) {                                            \
        return combineC(pSrc, val, pDst, len, [](auto a, auto b) { return a op b; });                        \
    }
WITH_CONSTANT(veksAndC_8u, uint8_t, &)
WITH_CONSTANT(veksAndC_16u, uint16_t, &)
WITH_CONSTANT(veksAndC_32u, uint32_t, &)
WITH_CONSTANT(veksOrC_8u, uint8_t, |)
WITH_CONSTANT(veksOrC_16u, uint16_t, |)
WITH_CONSTANT(veksOrC_32u, uint32_t, |)
WITH_CONSTANT(veksXorC_8u, uint8_t, ^)
WITH_CONSTANT(veksXorC_16u, uint16_t, ^)
WITH_CONSTANT(veksXorC_32u, uint32_t, ^)

#define TWO_VECTORS(name, T, op)                                                                             \
    StatusCode name(const T* pSrc1, const T* pSrc2, T* pDst, int32_t len) {                                  \
        return combine(pSrc1, pSrc2, pDst, len, [](auto a, auto b) { return a op b; });                      \
    }
TWO_VECTORS(veksAnd_8u, uint8_t, &)
TWO_VECTORS(veksAnd_16u, uint16_t, &)
TWO_VECTORS(veksAnd_32u, uint32_t, &)
TWO_VECTORS(veksOr_8u, uint8_t, |)
TWO_VECTORS(veksOr_16u, uint16_t, |)
TWO_VECTORS(veksOr_32u, uint32_t, |)
TWO_VECTORS(veksXor_8u, uint8_t, ^)
TWO_VECTORS(veksXor_16u, uint16_t, ^)
TWO_VECTORS(veksXor_32u, uint32_t, ^)

#define COMPLEMENT(name, T, xorC)                                                                            \
    StatusCode name(const T* pSrc, T* pDst, int32_t len) {                                                   \
        return xorC(pSrc, T(-1), pDst, len);                                                                 \
    }                                                                                                        \
    StatusCode name##_I(T* pSrcDst, int32_t len) {                                                           \
        return name(pSrcDst, pSrcDst, len);                                                                  \
    }
COMPLEMENT(veksNot_8u, uint8_t, veksXorC_8u)
COMPLEMENT(veksNot_16u, uint16_t, veksXorC_16u)
COMPLEMENT(veksNot_32u, uint32_t, veksXorC_32u)

} // namespace zelto::LEVEL
