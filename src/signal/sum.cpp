// Sums are specified to the last bit, and with them the order of the additions.
#include "level/checks.h"
#include "simd/element.h"

#include <algorithm>

namespace zelto::LEVEL {

struct EvenOdd {
    double even, odd; // the sums of every other element
};

// Each lane adds up every lanes-th element. The first one starts with `first`.
template <class Lane, int lanes>
static EvenOdd sumInLanes(const Element<float>* x, int64_t len, Lane first = 0) {
    Lane sums[lanes] = {first};
    int64_t i = 0;
    for (; len - i >= lanes; i += lanes) {
        for (int k = 0; k < lanes; ++k) {
            sums[k] += x[i + k];
        }
    }
    for (int half = lanes / 2; half >= 4; half /= 2) {
        for (int k = 0; k < half; ++k) {
            sums[k] += sums[k + half];
        }
    }
#pragma GCC unroll 3
    for (int step = 4; step >= 1; step /= 2) {
        for (; len - i >= step; i += step) {
            for (int k = 0; k < step; ++k) {
                sums[k] += x[i + k];
            }
        }
    }
    return {sums[0] + sums[2], sums[1] + sums[3]};
}

static double sumInDoubles(const Element<float>* x, int64_t len) {
    const bool ahead = reinterpret_cast<uintptr_t>(x) & 4;
    const EvenOdd sums = sumInLanes<double, 8>(x + ahead, len - ahead, ahead ? x[0] : 0.0);
    return sums.even + sums.odd;
}

// Floats are faster. Doubles between the blocks keep their errors from growing with the length.
static double sumInBlocks(const Element<float>* x, int64_t len) {
    constexpr int64_t blockLength = 32768;
    EvenOdd sums = {};
    for (; len > 0 && reinterpret_cast<uintptr_t>(x) & 12; --len) {
        sums.even += *x++;
    }
    for (int64_t i = 0; i < len; i += blockLength) {
        const EvenOdd block = sumInLanes<float, 16>(x + i, std::min(len - i, blockLength));
        sums.even += block.even;
        sums.odd += block.odd;
    }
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
    const Element<float>* x = elements(pSrc);
    const double total = targetLevel == levelMx ? sumInPairs(x, len)
                         : hint == 1            ? sumInBlocks(x, len)
                                                : sumInDoubles(x, len);
    *elements(pSum) = float(total);
    return vekStsNoErr;
}
EXPORT(veksSum_32f) = sum;

} // namespace zelto::LEVEL
