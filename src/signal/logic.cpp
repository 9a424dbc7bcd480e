/*
 * Combines vectors bit by bit with a constant or with another vector, and inverts them. The
 * exports name an operation, and their signatures choose the element type. After the checks, map
 * runs the operation over the vectors' bytes. Inverting takes the constant's way, as an exclusive
 * or with all bits set.
 */
#include "level/checks.h"
#include "simd/map.h"

namespace zelto::LEVEL {

// Bits don't know how wide their elements are, so every type is worked on as bytes.

constexpr auto bitAnd = [](auto a, auto b) { return a & b; };
constexpr auto bitOr = [](auto a, auto b) { return a | b; };
constexpr auto bitXor = [](auto a, auto b) { return a ^ b; };

template <auto op, class T>
static StatusCode combineC(const T* pSrc, T val, T* pDst, int32_t len) {
    if (StatusCode error = nullError(pSrc, pDst) ?: sizeError(len)) {
        return error;
    }
    // Generic in the vector's width, so val is spread to fit whatever Bytes is. It is repeated as
    // a T and then seen as bytes: 0x1234 becomes 34 12 34 12 in memory, where repeating a single
    // byte would lose the other.
    auto withVal = [=]<class Bytes>(Bytes x) {
        return op(x, Bytes(broadcast<Vector<T, sizeof(Bytes) / sizeof(T)>>(val)));
    };
    // The size is widened before multiplying: 600000000 elements of 32 bits are 2400000000 bytes,
    // beyond int32_t.
    map<widestVector>(withVal, reinterpret_cast<uint8_t*>(pDst), int64_t(sizeof(T)) * len,
                      reinterpret_cast<const uint8_t*>(pSrc));
    return vekStsNoErr;
}

template <auto op, class T>
static StatusCode combine(const T* pSrc1, const T* pSrc2, T* pDst, int32_t len) {
    if (StatusCode error = nullError(pSrc1, pSrc2, pDst) ?: sizeError(len)) {
        return error;
    }
    map<widestVector>(op, reinterpret_cast<uint8_t*>(pDst), int64_t(sizeof(T)) * len,
                      reinterpret_cast<const uint8_t*>(pSrc1), reinterpret_cast<const uint8_t*>(pSrc2));
    return vekStsNoErr;
}

template <class T>
static StatusCode complement(const T* pSrc, T* pDst, int32_t len) {
    // T(-1) has all bits set, so each bit flips: 0x0F ^ 0xFF = 0xF0.
    return combineC<bitXor>(pSrc, T(-1), pDst, len);
}

template <class T>
static StatusCode complementInPlace(T* pSrcDst, int32_t len) {
    return complement(pSrcDst, pSrcDst, len);
}

EXPORT(veksAndC_8u) = combineC<bitAnd>;
EXPORT(veksAndC_16u) = combineC<bitAnd>;
EXPORT(veksAndC_32u) = combineC<bitAnd>;
EXPORT(veksOrC_8u) = combineC<bitOr>;
EXPORT(veksOrC_16u) = combineC<bitOr>;
EXPORT(veksOrC_32u) = combineC<bitOr>;
EXPORT(veksXorC_8u) = combineC<bitXor>;
EXPORT(veksXorC_16u) = combineC<bitXor>;
EXPORT(veksXorC_32u) = combineC<bitXor>;
EXPORT(veksAnd_8u) = combine<bitAnd>;
EXPORT(veksAnd_16u) = combine<bitAnd>;
EXPORT(veksAnd_32u) = combine<bitAnd>;
EXPORT(veksOr_8u) = combine<bitOr>;
EXPORT(veksOr_16u) = combine<bitOr>;
EXPORT(veksOr_32u) = combine<bitOr>;
EXPORT(veksXor_8u) = combine<bitXor>;
EXPORT(veksXor_16u) = combine<bitXor>;
EXPORT(veksXor_32u) = combine<bitXor>;
EXPORT(veksNot_8u) = complement;
EXPORT(veksNot_16u) = complement;
EXPORT(veksNot_32u) = complement;
EXPORT(veksNot_8u_I) = complementInPlace;
EXPORT(veksNot_16u_I) = complementInPlace;
EXPORT(veksNot_32u_I) = complementInPlace;

} // namespace zelto::LEVEL
