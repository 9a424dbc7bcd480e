/*
 * Allocates images and vectors for hosts through alignedMalloc, and releases both through
 * alignedFree.
 */
#include "core/memory.h"
#include "level/level.h"

namespace zelto::LEVEL {

template <int channels>
static float* mallocImage(int32_t width, int32_t height, int32_t* pStep) {
    if (!pStep) {
        return nullptr;
    }
    // Rows are padded to multiples of 32 bytes: three one-channel pixels take 12 bytes, so the
    // step is 32. The 64-bit product keeps large widths from overflowing.
    int64_t step = (width * int64_t(channels * sizeof(float)) + 31) & -32;
    if (width < 1 || height < 1 || step > INT32_MAX) {
        step = 0;
    }
    *pStep = int32_t(step);
    return static_cast<float*>(alignedMalloc(step * height));
}

template <class T>
static T* mallocVector(int32_t len) {
    return static_cast<T*>(alignedMalloc(len * int64_t(sizeof(T))));
}

EXPORT(vekiMalloc_32f_C1) = mallocImage<1>;
EXPORT(vekiMalloc_32f_C4) = mallocImage<4>;
EXPORT(vekiMalloc_32f_AC4) = mallocImage<4>;
EXPORT(veksMalloc_8u) = mallocVector;
EXPORT(veksMalloc_32f) = mallocVector;
EXPORT(vekiFree) = alignedFree;
EXPORT(veksFree) = alignedFree;

} // namespace zelto::LEVEL
