/*
 * Lists Fourier and cosine transforms of float pictures. A macro puts each transform between a
 * step that allocates its spec and one that frees it, and w.object carries the pointer from one to
 * the next. fft and dct are views of that same slot, so one spec has to be freed before another is
 * made.
 */
#include "calls.h"

using namespace zelto;

static ImageFftSpec*& fft(Workspace& w) {
    return reinterpret_cast<ImageFftSpec*&>(w.object);
}

static ImageDctSpec*& dct(Workspace& w) {
    return reinterpret_cast<ImageDctSpec*&>(w.object);
}

// Gives the exponent of the largest power of two that is not above length: 640 has 22 leading zero
// bits, so the result is 9, for 512. The length must not be 0, for which the builtin is undefined.
static int32_t orderOf(int32_t length) {
    return 31 - __builtin_clz(length);
}

// The largest picture whose sides are powers of two.
static RegionSize fourierSize(const Workspace& w) {
    return {1 << orderOf(w.size.width), 1 << orderOf(w.size.height)};
}

// The transform itself is given no size, only a spec made from the two orders. Of a 640 x 480
// picture it covers 512 x 256, and .makes tells so.
#define FOURIER(name, ...)                                                                                   \
    CALL(name, __VA_ARGS__, fft(w), nullptr)                                                                 \
        .makes(fourierSize)                                                                                  \
        .before(STEP(vekiFFTInitAlloc_R_32f, &fft(w), orderOf(w.size.width), orderOf(w.size.height), 4, 0))  \
        .after(STEP(vekiFFTFree_R_32f, fft(w)))
FOURIER(vekiFFTFwd_RToPack_32f_C1R, w.src32f, w.step32, w.dst32f, w.step32);
FOURIER(vekiFFTFwd_RToPack_32f_C4R, w.src32f, 4 * w.step32, w.dst32f, 4 * w.step32);
FOURIER(vekiFFTFwd_RToPack_32f_AC4R, w.src32f, 4 * w.step32, w.dst32f, 4 * w.step32);
FOURIER(vekiFFTInv_PackToR_32f_C1R, w.src32f, w.step32, w.dst32f, w.step32);
FOURIER(vekiFFTInv_PackToR_32f_C4R, w.src32f, 4 * w.step32, w.dst32f, 4 * w.step32);
FOURIER(vekiFFTInv_PackToR_32f_AC4R, w.src32f, 4 * w.step32, w.dst32f, 4 * w.step32);
FOURIER(vekiFFTInv_PackToR_32f_C1IR, w.dst32f, w.step32);
FOURIER(vekiFFTInv_PackToR_32f_AC4IR, w.dst32f, 4 * w.step32);

// The spec is made for w.size as it is, so no smaller size has to be told.
#define COSINE(name, ...)                                                                                    \
    CALL(name, __VA_ARGS__, dct(w), nullptr)                                                                 \
        .before(STEP(vekiDCTFwdInitAlloc_32f, &dct(w), w.size, 0))                                           \
        .after(STEP(vekiDCTFwdFree_32f, dct(w)))
COSINE(vekiDCTFwd_32f_C1R, w.src32f, w.step32, w.dst32f, w.step32);
COSINE(vekiDCTFwd_32f_AC4R, w.src32f, 4 * w.step32, w.dst32f, 4 * w.step32);
