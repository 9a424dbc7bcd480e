// What single rows of a source give to sums that lie in memory.
#include "image/filter/kernels.h"
#include "image/filter/window_sums.h"
#include "level/rounding.h"

namespace zelto::LEVEL {

// Errors are taken from left to right and the first one wins, so a null pointer is reported before
// a bad count, and a bad count before a bad number of taps.
static StatusCode rowError(const void* src, const void* sums, const void* taps, int32_t count,
                           int32_t tapCount) {
    return nullError(src, sums, taps) ?: sizeError(count) ?: sizeError(tapCount);
}

// ---- Floats -----------------------------------------------------------------------------------------------

struct Target {
    float* sums;
    // Where this is false the old sums are never read, so they may be memory that nothing has been
    // written to yet.
    bool accumulate;
};

// For one or two rows of sums, the upper one first. Its taps are given; those for the lower one lie before
// them.
template <Order order, Layout layout, int rows, class T>
static void addKernelRow(const T* src, const Target (&to)[rows], int64_t count, const float* taps,
                         int64_t tapsInRow) {
    // Nothing changes when it is added to this zero: the negative one, or the positive one where the caller's
    // thread rounds down.
    const f32x4 nothing = (_mm_getcsr() & roundingBits) == _MM_ROUND_DOWN ? f32x4{} : -f32x4{};
    // Rounded down to a multiple of 4: of 10 elements, 8 go through vectors and the last 2 through
    // the loop at the end. Elements are counted, not pixels, so a pixel of three channels may be
    // split between the two.
    const int64_t whole = count & -4;
    for (int64_t i = 0; i < whole; i += 4) {
        f32x4 sums[rows][1];
        for (int row = 0; row < rows; ++row) {
            sums[row][0] = to[row].accumulate ? load<f32x4>(to[row].sums + i) : nothing;
        }
        addRow<order, rows, layout>(src + i, taps, tapsInRow, sums);
        for (int row = 0; row < rows; ++row) {
            store(to[row].sums + i, sums[row][0]);
        }
    }
    // The products of the last elements are added up before they join their sum.
    for (int64_t i = whole; i < count; ++i) {
        for (int row = 0; row < rows; ++row) {
            float products = 0;
            for (int64_t j = 0; j < tapsInRow; ++j) {
                // For row 1 the index is negative. With 3 taps in a row, the upper sums use
                // taps[0] to taps[2] and the lower ones taps[-3] to taps[-1]. With three channels,
                // element 4 meets source elements 4, 7 and 10, so the source must go on for
                // (tapsInRow - 1) * channels elements after the last one counted.
                products += float(elements(src)[i + j * layout.channels]) * taps[j - row * tapsInRow];
            }
            auto& sum = elements(to[row].sums)[i];
            sum = to[row].accumulate ? products + sum : products;
        }
    }
}

template <Layout layout, class T>
static StatusCode accumulateKernelRow(const T* pSrc, float* pSums, int32_t count, const float* pTaps,
                                      int32_t kernelWidth, bool accumulate) {
    if (StatusCode error = rowError(pSrc, pSums, pTaps, count, kernelWidth)) {
        return error;
    }
    addKernelRow<inTurn, layout, 1>(pSrc, {{pSums, accumulate}}, count, pTaps, kernelWidth);
    return vekStsNoErr;
}

template <Layout layout, class T>
static StatusCode accumulateKernelRowPair(const T* pSrc, float* pUpperSums, float* pLowerSums, int32_t count,
                                          const float* pTaps, int32_t kernelWidth, bool accumulateLower) {
    // The lower sums are checked here because rowError takes only one pointer to sums.
    if (StatusCode error = nullError(pLowerSums) ?: rowError(pSrc, pUpperSums, pTaps, count, kernelWidth)) {
        return error;
    }
    // Widths 5, 9, 13 and so on take the first form; 1 is kept out of it although 1 % 4 is 1. T is
    // spelled out because there are no arguments to deduce it from when only the address is taken.
    auto add = kernelWidth > 4 && kernelWidth % 4 == 1 ? addKernelRow<firstThreeTogether, layout, 2, T>
                                                       : addKernelRow<inTurn, layout, 2, T>;
    // The pointer goes to the second row of taps, which is for the upper sums, and the lower sums
    // find theirs before it. So pTaps must hold 2 * kernelWidth taps.
    add(pSrc, {{pUpperSums, true}, {pLowerSums, accumulateLower}}, count, pTaps + kernelWidth, kernelWidth);
    return vekStsNoErr;
}

template <Layout layout, class T>
constexpr KernelRowsOf<T> rowsOf = {accumulateKernelRow<layout, T>, accumulateKernelRowPair<layout, T>};
// The three entries have the same type, so a wrong order would still compile and give callers the
// wrong distance between taps.
template <class T>
constexpr EveryKernelRowOf<T> everyRowOf = {rowsOf<C1, T>, rowsOf<C3, T>, rowsOf<C4, T>};

// ---- Integers ---------------------------------------------------------------------------------------------

// The elements that an element's taps meet are `apart` bytes from each other.
static void accumulateInt(const uint8_t* src, int64_t apart, int32_t* sums, int64_t count,
                          const int16_t* taps, int32_t tapCount, bool accumulate) {
    if (!accumulate) {
        // Clearing first lets the loops below always add.
        std::fill_n(elements(sums), count, Element<int32_t>{0});
    }
    for (int32_t t = 0; t < tapCount; ++t) {
        for (int64_t i = 0; i < count; ++i) {
            // A product is at most 255 * 32768 in size, so 257 of them fit an int32_t when the sum
            // starts from zero. What earlier calls have left in the sum uses up the same room.
            elements(sums)[i] = elements(sums)[i] + taps[t] * src[t * apart + i];
        }
    }
}

static StatusCode intFilterRowAcc_8u_C3(const uint8_t* pSrc, int32_t* pSums, int32_t width,
                                        const int16_t* pTaps, int32_t kernelWidth, bool accumulate) {
    if (StatusCode error = rowError(pSrc, pSums, pTaps, width, kernelWidth)) {
        return error;
    }
    // The width is in pixels here, and the count in elements. The product is taken in 64 bits
    // because three times a large int32_t would overflow.
    accumulateInt(pSrc, 3, pSums, int64_t(3) * width, pTaps, kernelWidth, accumulate);
    return vekStsNoErr;
}

static StatusCode intFilterColAcc_8u(const uint8_t* pSrc, int32_t* pSums, int32_t width, const int16_t* pTaps,
                                     int32_t kernelHeight, bool accumulate, int32_t srcStep) {
    if (StatusCode error = rowError(pSrc, pSums, pTaps, width, kernelHeight) ?: stepError(srcStep)) {
        return error;
    }
    // Taps one source step apart meet the same byte of successive rows. Here width counts
    // elements: 10 pixels of three channels need 30.
    accumulateInt(pSrc, srcStep, pSums, width, pTaps, kernelHeight, accumulate);
    return vekStsNoErr;
}

static StatusCode intFilterColAcc2_8u(const uint8_t* pSrc, int32_t* pSums, int32_t width,
                                      const int16_t* pTaps, int32_t kernelHeight, bool accumulate,
                                      int32_t srcStep, int32_t sumsStep) {
    if (StatusCode error =
            rowError(pSrc, pSums, pTaps, width, kernelHeight) ?: stepError(srcStep, sumsStep)) {
        return error;
    }
    // The second row of sums starts one source row further down. With a kernel height of 3 they
    // use source rows 0 to 2 and 1 to 3, so kernelHeight + 1 rows must be readable. Both rows of
    // sums follow the same accumulate flag.
    for (int row = 0; row < 2; ++row) {
        accumulateInt(rowAt(pSrc, srcStep, row), srcStep, rowAt(pSums, sumsStep, row), width, pTaps,
                      kernelHeight, accumulate);
    }
    return vekStsNoErr;
}

const KernelRows* kernelRows() {
    static constexpr KernelRows rows = {everyRowOf<uint8_t>,   everyRowOf<int16_t>, everyRowOf<uint16_t>,
                                        intFilterRowAcc_8u_C3, intFilterColAcc_8u,  intFilterColAcc2_8u};
    return &rows;
}

} // namespace zelto::LEVEL
