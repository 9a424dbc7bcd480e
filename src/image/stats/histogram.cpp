// Numbers of pixels between levels. Each value of a pixel is counted, and intervals are differences of
// running sums, except for small regions of words.
#include "core/memory.h"
#include "image/region.h"
#include "image/stats/levels.h"

#include <cstring>

namespace zelto::LEVEL {

// Neighbours are often equal, and raising a counter has to wait for the last time it was raised. So element i
// of a row of bytes counts in table i % 8, which also keeps four channels apart.
template <class T>
constexpr int tables = sizeof(T) == 1 ? 8 : 1;

// The processor raises no more than one counter a cycle. So where `pairs` has a counter for each pair of
// bytes, neighbours count there at once. Not all of them: that table is too large for the fastest cache, and
// while its counters arrive there is time for single ones.
template <int channels, bool inPairs = false, class T>
static void countValues(const T* pSrc, int64_t srcStep, RegionSize roiSize, uint32_t (*counts)[valuesOf<T>],
                        uint32_t* pairs = nullptr) {
    auto count = [&](int64_t i, T value) {
        if (channels == 1 || i % 4 != 3) {
            ++counts[i % tables<T>][value];
        }
    };
    const int64_t n = int64_t(channels) * roiSize.width;
    for (int64_t y = 0; y < roiSize.height; ++y) {
        const T* row = rowAt(pSrc, srcStep, y);
        constexpr int perWord = 8 / sizeof(T);
        int64_t i = 0;
        for (; i <= n - perWord; i += perWord) {
            const uint64_t word = load<uint64_t>(row + i);
            for (int k = 0; k < perWord; ++k) {
                const uint64_t from = word >> 8 * sizeof(T) * k;
                if (!inPairs || (channels == 1 ? k >= 6 : k % 4 >= 2)) {
                    count(k, T(from));
                } else if (k % 2 == 0) {
                    ++pairs[uint16_t(from)];
                }
            }
        }
        for (; i < n; ++i) {
            count(i, elements(row)[i]);
        }
    }
}

// counts[v + 1] is the number of pixels v, after a 0. Their running sums are the numbers of pixels below v.
template <class T>
static void sumRanges(uint32_t* counts, int32_t* pHist, const int32_t* pLevels, int32_t nLevels) {
    for (int32_t v = 0; v < valuesOf<T>; ++v) {
        counts[v + 1] += counts[v];
    }
    for (int32_t k = 0; k < nLevels - 1; ++k) {
        const int32_t first = firstFrom<T>(elements(pLevels)[k]);
        const int32_t end = firstFrom<T>(elements(pLevels)[k + 1]);
        elements(pHist)[k] = first < end ? counts[end] - counts[first] : 0;
    }
}

template <int channels>
static void histogram_8u(const uint8_t* pSrc, int32_t srcStep, RegionSize roiSize, int32_t* const* pHist,
                         const int32_t* const* pLevels, const int32_t* nLevels) {
    uint32_t counts[tables<uint8_t>][256] = {};
    constexpr int pairValues = valuesOf<uint16_t>;
    const bool large = int64_t(roiSize.width) * roiSize.height >= 1 << 18; // from there on pairs pay off
    if (const Scratch<uint32_t> pairs(large ? pairValues : 0); pairs) {
        memset(pairs.data(), 0, sizeof(uint32_t) * pairValues);
        countValues<channels, true>(pSrc, srcStep, roiSize, counts, pairs.data());
        for (int second = 0; second < 256; ++second) {
            for (int first = 0; first < 256; ++first) {
                const uint32_t count = pairs[256 * second + first];
                counts[0][first] += count;
                counts[1][second] += count;
            }
        }
    } else {
        countValues<channels>(pSrc, srcStep, roiSize, counts);
    }
    for (int c = 0; c < (channels == 1 ? 1 : 3); ++c) {
        uint32_t all[257] = {};
        for (int t = c; t < tables<uint8_t>; t += channels) {
            for (int v = 0; v < 256; ++v) {
                all[v + 1] += counts[t][v];
            }
        }
        sumRanges<uint8_t>(all, pHist[c], pLevels[c], nLevels[c]);
    }
}

static StatusCode histFull_16u(const uint16_t* pSrc, int32_t srcStep, RegionSize roiSize, int32_t* pHist,
                               const int32_t* pLevels, int32_t nLevels) {
    constexpr int32_t values = valuesOf<uint16_t>;
    const Scratch<uint32_t> counts(values + 1);
    if (!counts) {
        return vekStsMemAllocErr;
    }
    memset(counts.data(), 0, sizeof(uint32_t) * (values + 1));
    countValues<1>(pSrc, srcStep, roiSize, reinterpret_cast<uint32_t(*)[values]>(counts.data() + 1));
    sumRanges<uint16_t>(counts.data(), pHist, pLevels, nLevels);
    return vekStsNoErr;
}

// Without counters for all values, for regions of less than 65536 pixels. Adds to what the bins hold.
static void histRangePairs_16u(const uint16_t* pSrc, int32_t srcStep, RegionSize roiSize, int32_t* pHist,
                               const int32_t* pLevels, int32_t nLevels) {
    for (int64_t y = 0; y < roiSize.height; ++y) {
        const Element<uint16_t>* row = elements(rowAt(pSrc, srcStep, y));
        for (int32_t k = 0; k < nLevels - 1; ++k) {
            const int32_t first = firstFrom<uint16_t>(elements(pLevels)[k]);
            const int32_t count = firstFrom<uint16_t>(elements(pLevels)[k + 1]) - first;
            if (count > 0) {
                uint16_t pixels = 0;
                for (int32_t x = 0; x < roiSize.width; ++x) {
                    pixels += uint16_t(row[x] - first) <= uint16_t(count - 1);
                }
                elements(pHist)[k] = elements(pHist)[k] + pixels;
            }
        }
    }
}

template <class T>
static StatusCode histogramError(const T* pSrc, int32_t srcStep, RegionSize roiSize, const int32_t* pHist,
                                 const int32_t* pLevels, int32_t nLevels) {
    return nullError(pSrc, pHist, pLevels) ?: sizeError(roiSize) ?: stepError(srcStep)
                                           ?: levelsError(nLevels, vekStsHistoNofLevelsErr);
}

static StatusCode histogram_8u_C1(const uint8_t* pSrc, int32_t srcStep, RegionSize roiSize, int32_t* pHist,
                                  const int32_t* pLevels, int32_t nLevels) {
    if (StatusCode error = histogramError(pSrc, srcStep, roiSize, pHist, pLevels, nLevels)) {
        return error;
    }
    histogram_8u<1>(pSrc, srcStep, roiSize, &pHist, &pLevels, &nLevels);
    return vekStsNoErr;
}

static StatusCode histogram_8u_AC4(const uint8_t* pSrc, int32_t srcStep, RegionSize roiSize,
                                   int32_t* const pHist[3], const int32_t* const pLevels[3],
                                   const int32_t nLevels[3]) {
    if (StatusCode error = nullError(pSrc, pHist, pLevels, nLevels)
                               ?: levelsError(pHist, pLevels, nLevels, vekStsHistoNofLevelsErr)
                               ?: sizeError(roiSize) ?: stepError(srcStep)) {
        return error;
    }
    histogram_8u<4>(pSrc, srcStep, roiSize, pHist, pLevels, nLevels);
    return vekStsNoErr;
}

static StatusCode histogram_16u_C1(const uint16_t* pSrc, int32_t srcStep, RegionSize roiSize, int32_t* pHist,
                                   const int32_t* pLevels, int32_t nLevels) {
    if (StatusCode error = histogramError(pSrc, srcStep, roiSize, pHist, pLevels, nLevels)) {
        return error;
    }
    const int64_t bins = nLevels - 1, pixels = int64_t(roiSize.width) * roiSize.height;
    memset(pHist, 0, bins * sizeof(int32_t));
    if (pixels > UINT16_MAX || pixels * bins > 1 << 18) { // from there on the counters pay off
        return histFull_16u(pSrc, srcStep, roiSize, pHist, pLevels, nLevels);
    }
    histRangePairs_16u(pSrc, srcStep, roiSize, pHist, pLevels, nLevels);
    return vekStsNoErr;
}

EXPORT(vekiHistogramRange_8u_C1R) = histogram_8u_C1;
EXPORT(vekiHistogramRange_8u_AC4R) = histogram_8u_AC4;
EXPORT(vekiHistogramRange_16u_C1R) = histogram_16u_C1;

} // namespace zelto::LEVEL
