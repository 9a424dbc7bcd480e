#include "core/memory.h"
#include "level/level.h"

namespace zelto::LEVEL {

static float* mallocImage(int64_t pixelBytes, int32_t width, int32_t height, int32_t* pStep) {
    if (!pStep) {
        return nullptr;
    }
    int64_t step = (width * pixelBytes + 31) & -32;
    if (width < 1 || height < 1 || step > INT32_MAX) {
        step = 0;
    }
    *pStep = int32_t(step);
    return static_cast<float*>(alignedMalloc(step * height));
}

float* vekiMalloc_32f_C1(int32_t width, int32_t height, int32_t* pStep) {
    return mallocImage(sizeof(float), width, height, pStep);
}

float* vekiMalloc_32f_C4(int32_t width, int32_t height, int32_t* pStep) {
    return mallocImage(4 * sizeof(float), width, height, pStep);
}

float* vekiMalloc_32f_AC4(int32_t width, int32_t height, int32_t* pStep) {
    return mallocImage(4 * sizeof(float), width, height, pStep);
}

uint8_t* veksMalloc_8u(int32_t len) {
    return static_cast<uint8_t*>(alignedMalloc(len));
}

float* veksMalloc_32f(int32_t len) {
    return static_cast<float*>(alignedMalloc(len * int64_t(sizeof(float))));
}

void vekiFree(void* p) {
    alignedFree(p);
}

void veksFree(void* p) {
    alignedFree(p);
}

} // namespace zelto::LEVEL
