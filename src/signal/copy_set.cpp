#include "core/processor.h"
#include "level/checks.h"
#include "signal/kernels.h"
#include "simd/element.h"
#include "simd/vector.h"

#include <cstring>

namespace zelto::LEVEL {

// The C library's memmove and memset are the fastest copy and byte fill there are; they have no fill with
// wider elements.
template <class T>
static void fillKernel(T value, T* dst, int64_t len) {
    using V = Vector<T, widestVector / sizeof(T)>;
    constexpr int lanes = lanesOf<V>;
    const V pattern = broadcast<V>(value);
    if (len < lanes) {
        for (int64_t i = 0; i < len; ++i) {
            store(dst + i, value);
        }
        return;
    }
    store(dst, pattern);
    store(dst + len - lanes, pattern);

    // Between the two, aligned stores, unless the elements themselves lie across the boundaries.
    const size_t ahead = -reinterpret_cast<uintptr_t>(dst) % sizeof(V);
    const bool aligned = ahead % sizeof(T) == 0;
    int64_t i = aligned ? ahead / sizeof(T) : lanes;
    // Few processors name their cache, and fills that bypass one without need take up to three times as long.
    // From 64 MB on bypassing it took those that were measured 0.6 to 1.07 times as long.
    constexpr uint64_t largerThanMostCaches = 64 << 20;
    const size_t bytes = sizeof(T) * len;
    if (targetLevel != levelMx && aligned && bytes > 1 << 20 &&
        bytes > min(probeCacheSize(), largerThanMostCaches)) {
        for (; i < len - lanes; i += lanesOf<Vector<T>>) {
            _mm_stream_si128(reinterpret_cast<__m128i*>(dst + i), __m128i(broadcast<Vector<T>>(value)));
        }
        _mm_sfence();
        return;
    }
#pragma GCC unroll 4
    for (; i < len - lanes; i += lanes) {
        store(dst + i, pattern);
    }
}

template <class T>
static StatusCode set(T val, T* pDst, int32_t len) {
    if (StatusCode error = nullError(pDst) ?: sizeError(len)) {
        return error;
    }
    if constexpr (sizeof(T) == 1) {
        memset(pDst, val, len);
    } else {
        fillKernel(val, pDst, len);
    }
    return vekStsNoErr;
}

// Also where source and destination overlap.
template <class T>
static StatusCode copy(const T* pSrc, T* pDst, int32_t len) {
    if (StatusCode error = nullError(pSrc, pDst) ?: sizeError(len)) {
        return error;
    }
    memmove(elements(pDst), elements(pSrc), sizeof(T) * len);
    return vekStsNoErr;
}

EXPORT(veksCopy_8u) = copy;
EXPORT(veksCopy_16s) = copy;
EXPORT(veksCopy_32s) = copy;
EXPORT(veksSet_8u) = set;
EXPORT(veksSet_16s) = set;
EXPORT(veksSet_32s) = set;

static StatusCode set128Kernel(const uint64_t val[2], uint64_t* pDst, int32_t len) {
    if (StatusCode error = nullError(val, pDst) ?: sizeError(len)) {
        return error;
    }
    const auto pattern = load<u64x2>(val);
    for (int64_t i = 0; i < len; ++i) {
        store(pDst + 2 * i, pattern);
    }
    return vekStsNoErr;
}

const SetKernels* setKernels() {
    static constexpr SetKernels kernels = {set<float>, set<uint64_t>, set128Kernel};
    return &kernels;
}

} // namespace zelto::LEVEL
