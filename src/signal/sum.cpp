// The order of the additions decides the last bits of a sum, and each level has its own.
#include "level/checks.h"
#include "level/rounding.h"
#include "signal/kernels.h"
#include "signal/scale.h"
#include "simd/map.h"

#include <algorithm>

namespace zelto::LEVEL {

struct EvenOdd {
    double even, odd; // the sums of every other element, such as real and imaginary parts
};

// Each lane adds up every lanes-th element. The first one starts with `first`.
template <class Lane, int lanes, class T>
static EvenOdd sumInLanes(const T* x, int64_t len, Lane first = 0) {
    using V = Vector<Lane, widestVector / sizeof(Lane)>;
    // `lanes` has to be a multiple of lanesOf<V>. `first` goes into lane 0, zeros into the rest.
    V vectors[lanes / lanesOf<V>] = {{first}};
    int64_t i = 0;
    for (; len - i >= lanes; i += lanes) {
        for (int k = 0; k < lanes; k += lanesOf<V>) {
            vectors[k / lanesOf<V>] += AllLanes<V>::load(x + i + k);
        }
    }
    Lane sums[lanes];
    __builtin_memcpy(sums, vectors, sizeof sums);
    // The upper half is added onto the lower until four sums remain: 16 lanes fold to 8, then to
    // 4. As k and k + half have the same parity, even and odd elements stay apart.
    for (int half = lanes / 2; half >= 4; half /= 2) {
        for (int k = 0; k < half; ++k) {
            sums[k] += sums[k + half];
        }
    }
#pragma GCC unroll 3
    // Fewer than `lanes` elements are left. Seven of them go as four to sums 0 to 3, two to sums 0
    // and 1, and one to sum 0. Each step begins at an even i, so parity is kept.
    for (int step = 4; step >= 1; step /= 2) {
        for (; len - i >= step; i += step) {
            for (int k = 0; k < step; ++k) {
                sums[k] += elements(x)[i + k];
            }
        }
    }
    return {double(sums[0] + sums[2]), double(sums[1] + sums[3])};
}

template <class T>
static double sumInDoubles(const T* x, int64_t len) {
    // One element goes ahead into lane 0 where x is an odd multiple of sizeof(T), so that the
    // loads start on twice that size. Its parity doesn't matter, because both sums are added in
    // the end. It is read without a look at len, which must be at least 1.
    const bool ahead = reinterpret_cast<uintptr_t>(x) & sizeof(T);
    const EvenOdd sums = sumInLanes<double, 8>(x + ahead, len - ahead, ahead ? elements(x)[0] : 0.0);
    return sums.even + sums.odd;
}

// Floats are faster. Doubles between the blocks keep their errors from growing with the length.
static EvenOdd addBlocks(EvenOdd sums, const float* x, int64_t len) {
    // A multiple of the 16 lanes, so only the last block can have a rest, and even, so every block
    // starts with the parity of x. 70000 floats make blocks of 32768, 32768 and 4464.
    constexpr int64_t blockLength = 32768;
    for (int64_t i = 0; i < len; i += blockLength) {
        const EvenOdd block = sumInLanes<float, 16>(x + i, std::min(len - i, blockLength));
        sums.even += block.even;
        sums.odd += block.odd;
    }
    return sums;
}

static double sumInBlocks(const float* x, int64_t len) {
    EvenOdd sums = {};
    // Up to three single floats bring x to a 16-byte boundary. They may all go to `even`, as both
    // sums are added below.
    for (; len > 0 && reinterpret_cast<uintptr_t>(x) & 12; --len) {
        sums.even += *elements(x++);
    }
    sums = addBlocks(sums, x, len);
    return sums.even + sums.odd;
}

static double sumInPairs(const Element<float>* x, int64_t len) {
    double even = 0, odd = 0;
    int64_t i = 0;
    for (; len - i >= 4; i += 4) {
        even += x[i];
        odd += x[i + 1];
        even += x[i + 2];
        odd += x[i + 3];
    }
    double sum = even + odd;
    for (; i < len; ++i) {
        sum += x[i];
    }
    return sum;
}

static StatusCode sum(const float* pSrc, int32_t len, float* pSum, int32_t hint) {
    if (StatusCode error = nullError(pSrc, pSum) ?: sizeError(len)) {
        return error;
    }
    // Level mx ignores the hint. Elsewhere 1 chooses blocks of floats, and any other value
    // doubles.
    const double total = targetLevel == levelMx ? sumInPairs(elements(pSrc), len)
                         : hint == 1            ? sumInBlocks(pSrc, len)
                                                : sumInDoubles(pSrc, len);
    *elements(pSum) = float(total);
    return vekStsNoErr;
}
EXPORT(veksSum_32f) = sum;

// ---- Other types -----------------------------------------------------------------------------------------

static void sumDoubles(const double* pSrc, int32_t len, double* pSum) {
    *pSum = sumInDoubles(pSrc, len);
}

static void sumIntegers(const int16_t* pSrc, double* pSum, int32_t len) {
    // Exact: fewer than 2^31 elements of magnitude up to 2^15 stay below 2^46, which a double
    // holds without rounding.
    int64_t sum = 0;
    for (int32_t i = 0; i < len; ++i) {
        sum += elements(pSrc)[i];
    }
    *pSum = double(sum);
}

static void sumComplexIntegers(const Complex<int16_t>* pSrc, Complex<double>* pSum, int32_t len) {
    int64_t re = 0, im = 0;
    for (int32_t i = 0; i < len; ++i) {
        const auto z = load<Complex<int16_t>>(pSrc + i);
        re += z.re;
        im += z.im;
    }
    *pSum = {double(re), double(im)};
}

// Real and imaginary parts in turn.
template <class T>
static const T* parts(const Complex<T>* x) {
    return reinterpret_cast<const T*>(x);
}

template <class T>
static void sumComplex(const Complex<T>* pSrc, int32_t len, Complex<double>* pSum) {
    // Widened before it is doubled, since 2 * len overflows 32 bits from 2^30 on.
    const EvenOdd sums = sumInLanes<double, 8>(parts(pSrc), 2 * int64_t(len));
    *pSum = {sums.even, sums.odd};
}

static void sumComplexInBlocks(const Complex<float>* pSrc, int32_t len, Complex<double>* pSum) {
    const float* x = parts(pSrc);
    int64_t left = 2 * int64_t(len);
    EvenOdd sums = {}; // `even` is for parts like x[0], so the two change places as x advances
    for (; left > 0 && reinterpret_cast<uintptr_t>(x) & 12; --left) {
        sums = {sums.odd, sums.even + *elements(x++)};
    }
    // Each turn above took one part, so an odd `left` means that the sums have changed places.
    // With len = 10 and x 4 bytes past a boundary, three turns leave 17 parts, and the real ones
    // belong to `odd`.
    sums = addBlocks(sums, x, left);
    *pSum = left % 2 == 0 ? Complex{sums.even, sums.odd} : Complex{sums.odd, sums.even};
}

static int32_t scaleRound(const double* pSum, int32_t scaleFactor) {
    // The clamp keeps the exponent field that powerOfTwo builds within 0 to 2046, short of the one
    // for infinity. A scaleFactor of 3 multiplies by 2^-3.
    return toInteger<int32_t>(*pSum * powerOfTwo(-std::clamp(scaleFactor, -1023, 1023)));
}

static void scaleRoundComplex(const Complex<double>* pSum, Complex<int32_t>* pResult, int32_t scaleFactor) {
    *pResult = {scaleRound(&pSum->re, scaleFactor), scaleRound(&pSum->im, scaleFactor)};
}

const SumKernels* sumKernels() {
    static constexpr SumKernels kernels = {
        .sumKernel_64f = sumDoubles,
        .sumKernel_16s = sumIntegers,
        .sumKernel_16sc = sumComplexIntegers,
        .sumKernel_32fc = sumComplex,
        .sumBlockedKernel_32fc = sumComplexInBlocks,
        .sumKernel_64fc = sumComplex,
        .scaleRound_64f32s = scaleRound,
        .scaleRound_64fc32sc = scaleRoundComplex,
    };
    return &kernels;
}

} // namespace zelto::LEVEL
