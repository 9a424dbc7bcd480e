// What no export reaches of reducing by area: its steps by themselves.
#include "image/resize/boxes.h"
#include "image/resize/kernels.h"
#include "image/resize/powers_of_two.h"

namespace zelto::LEVEL {

// As repeatOutermost, for a row that has to make room itself.
template <Layout layout>
static void extendRow(void* pRow, int32_t width, int32_t left, int32_t right) {
    auto* const row = pixels<layout.channels>(static_cast<float*>(pRow));
    // Goes from the last pixel down because the row moves right over itself: with width 3 and left
    // 2, pixel 2 goes to place 4 first. Going up, pixel 0 would land on pixel 2 before that was
    // read.
    for (int64_t i = left > 0 ? width : 0; --i >= 0;) {
        __builtin_memcpy(row + left + i, row + i, layout.used() * sizeof(float));
    }
    repeatOutermost<layout>(pRow, width, left, right);
}

// Adds up whole rows, each column from 0 on.
template <Layout layout, class T, class Sum>
static void accumulateRows(const T* pSrc, int32_t srcStep, int32_t pixelCount, int32_t rowCount, Sum* pSums) {
    using V = Vector<Sum>;
    using Wrapping = std::conditional_t<std::is_same_v<T, float>, V, u32x4>;
    forEachVector<V>(int64_t(pixelCount) * layout.channels, [&](int64_t x, auto lanes) {
        // Whole numbers add up in unsigned lanes, which wrap where signed ones would overflow:
        // 32769 rows of 65535 make 2147516415, which an int32_t sum holds as -2147450881.
        Wrapping sums{};
        for (int64_t y = 0; y < rowCount; ++y) {
            sums += Wrapping(lanes.load(rowAt(pSrc, srcStep, y) + x));
        }
        V v = V(sums);
        if (layout.keepsAlpha) {
            // Puts back what was there, so this lane of pSums is read as well although no sum goes
            // to it.
            v[3] = load<Sum>(pSums + x + 3);
        }
        lanes.store(pSums + x, v);
    });
}

template <class T>
static constexpr RowAccumulatorsOf<T> rowAccumulators = {
    {accumulateRows<C1>, accumulateRows<C3>, accumulateRows<C4>, accumulateRows<AC4>}};

const SuperKernels* superKernels() {
    // Filled by position: first the bases in the order of their declaration, then the members.
    static constexpr SuperKernels kernels = {
        rowAccumulators<uint8_t>,
        rowAccumulators<uint16_t>,
        rowAccumulators<int16_t>,
        rowAccumulators<float>,
        {extendRow<C1>, extendRow<C3>, extendRow<C4>, extendRow<AC4>},
        superPow2Table,
    };
    return &kernels;
}

} // namespace zelto::LEVEL
