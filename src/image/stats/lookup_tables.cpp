// Pixels that become what the interval between two levels says. The intervals make a table of all values of a
// pixel, except for small regions of words.
#include "core/memory.h"
#include "image/region.h"
#include "image/stats/kernels.h"
#include "image/stats/levels.h"
#include "simd/map.h"

namespace zelto::LEVEL {

// Stepwise gives a whole interval values[k]. Linear runs from values[k] at its lower level towards
// values[k + 1] at the next one.
enum Interpolation { stepwise, linear };

// Clamps before it converts, as an integer out of range would wrap and a double out of range would
// be undefined. For bytes 300 becomes 255 and -5 becomes 0. Fractions are cut off, so a caller
// that wants rounding adds 0.5 first.
template <class Pixel, class Number>
[[gnu::always_inline]] static inline Pixel saturated(Number x) {
    return Pixel(max(Number(0), min(x, Number(valuesOf<Pixel> - 1))));
}

// Sets what becomes of each value of a pixel. Where intervals overlap, the last one holds; values in none
// stay as they are.
template <Interpolation interpolation, class T>
static void fillTable(T* table, const Element<int32_t>* values, const Element<int32_t>* levels,
                      int32_t nLevels) {
    auto keep = [&](int32_t first, int32_t end) {
        T value = T(first); // lanes as narrow as the table's
        for (int32_t i = first; i < end; ++i) {
            table[i] = value++;
        }
    };
    // The results of firstFrom index the table, so they must lie in 0 .. valuesOf<T>. This part
    // comes first so that a later interval reaching below levels[0] can replace it.
    keep(0, firstFrom<T>(levels[0]));
    for (int32_t k = 0; k < nLevels - 1; ++k) {
        // Equal or falling levels give end <= first. Then neither loop below runs, and the slope,
        // which could divide by zero, is not computed.
        const int32_t first = firstFrom<T>(levels[k]), end = firstFrom<T>(levels[k + 1]);
        if (interpolation == linear && end - first > 1) {
            // Taken from the levels themselves, not from first and end. The differences are made
            // in double, as those of two int32_t may overflow. Levels 0, 4 with values 0, 10 give
            // a slope of 2.5 and an offset of 0.5, so 1 becomes 3, 2 becomes 5 and 3 becomes 8.
            const double slope = (double(values[k + 1]) - values[k]) / (double(levels[k + 1]) - levels[k]);
            const double offset = (values[k] + 0.5) - levels[k] * slope;
            for (int32_t i = first; i < end; ++i) {
                table[i] = saturated<T>(i * slope + offset);
            }
        } else {
            const T value = saturated<T, int32_t>(values[k]);
            for (int32_t i = first; i < end; ++i) {
                table[i] = value;
            }
        }
    }
    // Written last, so it wins over intervals that reach beyond the last level: with levels 10,
    // 20, 15 the values 15 to 19 stay as they are. The last of the values serves only as the end
    // of a linear interval.
    keep(firstFrom<T>(levels[nLevels - 1]), valuesOf<T>);
}

static void lutApply_C1(const uint16_t* src, uint16_t* dst, int64_t width, const uint16_t* table) {
    auto lookUp = [&](u16x8 x) {
        const u64x2 words = u64x2(x); // or the compiler loads each index by itself
        u16x8 y;
        for (int i = 0; i < 8; ++i) {
            // For i = 6 the index is bits 32 to 47 of words[1]; the cast drops the lanes above it.
            // Any index can occur, so the table needs all 65536 entries.
            y[i] = table[uint16_t(words[i / 4] >> i % 4 * 16)];
        }
        return y;
    };
    map(lookUp, dst, width, src);
}

// Before SSE4.1 only words can be put into a vector one by one. So results are looked up as words: as the
// lower byte in one table, as the upper one in the next, and two of them are joined. One channel has a pair
// of tables, four have one for each colour.
template <int channels>
using WordTables = uint16_t[channels == 4 ? 3 : 2][256];

template <int channels>
[[gnu::always_inline]] static inline u8x16 lookUp(u8x16 x, u8x16 old, const WordTables<channels>& tables) {
    const u64x2 words = u64x2(x);
    // For i = 13 the index is bits 40 to 47 of words[1]. With four channels i % 4 == 3 would lie
    // past the last table, so alpha must not be asked for.
    auto at = [&](int i) { return tables[i % (channels == 4 ? 4 : 2)][uint8_t(words[i / 8] >> i % 8 * 8)]; };
    // With four channels the odd words start with the old alpha in their upper byte, and the loop
    // leaves them alone. With one channel every word of high is replaced.
    u16x8 low, high = channels == 4 ? u16x8(u32x4(old) & 0xFF000000) : u16x8(old);
    for (int i = 0; i < 8; ++i) {
        low[i] = at(2 * i);
        if (channels == 1 || i % 2 == 0) {
            high[i] = at(2 * i + 1);
        }
    }
    // Each table leaves the other byte of its words zero, so the halves don't disturb each other.
    return u8x16(low | high);
}

// Without a table, by bisection. Where levels fall, that may find another interval than the last one that
// holds the value.
static void lutLevels_16u(const uint16_t* src, uint16_t* dst, int64_t width, const Element<int32_t>* values,
                          const Element<int32_t>* levels, int32_t nLevels) {
    for (int64_t x = 0; x < width; ++x) {
        const uint16_t v = elements(src)[x];
        // Past this test levels[0] <= v < levels[nLevels - 1], so there is at least one interval
        // to search.
        if (v < levels[0] || v >= levels[nLevels - 1]) {
            elements(dst)[x] = v;
            continue;
        }
        // Throughout, levels[interval] <= v < levels[interval + count]. With levels 0, 10, 20, 30,
        // 40 and v = 25, count goes 4, 2, 1 and interval 0, 2, 2. Of equal levels the last is
        // found, as in the table.
        int32_t interval = 0;
        for (int32_t count = nLevels - 1; count > 1;) {
            const int32_t half = count / 2;
            const bool upper = v >= levels[interval + half];
            interval += upper ? half : 0;
            count = upper ? count - half : half;
        }
        elements(dst)[x] = saturated<uint16_t, int32_t>(values[interval]);
    }
}

template <Interpolation interpolation, class T>
static StatusCode lut_C1(const T* pSrc, int32_t srcStep, T* pDst, int32_t dstStep, RegionSize roiSize,
                         const int32_t* pValues, const int32_t* pLevels, int32_t nLevels) {
    // The first error ends the chain, so levels are read only after the pointers and their number
    // have been checked.
    if (StatusCode error = nullError(pSrc, pDst, pValues, pLevels) ?: sizeError(roiSize)
                               ?: stepError(srcStep, dstStep) ?: levelsError(nLevels, vekStsLUTNofLevelsErr)) {
        return error;
    }
    auto mapRows = [&](auto mapRow) {
        regionOf(pSrc, srcStep, pDst, dstStep, roiSize).forEachRow(mapRow);
        return vekStsNoErr;
    };
    if constexpr (sizeof(T) == 1) {
        T table[valuesOf<T>];
        fillTable<interpolation>(table, elements(pValues), elements(pLevels), nLevels);
        WordTables<1> tables;
        for (int i = 0; i < 256; ++i) {
            tables[0][i] = table[i];
            tables[1][i] = table[i] << 8;
        }
        return mapRows([&](const T* src, T* dst, int64_t width) {
            map([&](u8x16 x) { return lookUp<1>(x, x, tables); }, dst, width, src);
        });
    } else {
        // For few pixels, filling 65536 entries would cost more than bisection. The largest square
        // without a table is 64 x 64, or 80 x 80 for levelMx. Moving the limit can change results
        // where levels fall.
        constexpr int64_t largestWithoutTable = targetLevel == levelMx ? 6400 : 4096;
        // Linear needs the table for any size, because lutLevels_16u doesn't interpolate. The
        // product is made in 64 bits, as width times height may exceed an int32_t.
        if (interpolation == stepwise && int64_t(roiSize.width) * roiSize.height <= largestWithoutTable) {
            return mapRows([&](const T* src, T* dst, int64_t width) {
                lutLevels_16u(src, dst, width, elements(pValues), elements(pLevels), nLevels);
            });
        }
        const Scratch<T> table(valuesOf<T>);
        if (!table) {
            return vekStsMemAllocErr;
        }
        fillTable<interpolation>(table.data(), elements(pValues), elements(pLevels), nLevels);
        return mapRows(
            [&](const T* src, T* dst, int64_t width) { lutApply_C1(src, dst, width, table.data()); });
    }
}

template <Interpolation interpolation>
static StatusCode lut_8u_AC4(const uint8_t* pSrc, int32_t srcStep, uint8_t* pDst, int32_t dstStep,
                             RegionSize roiSize, const int32_t* const pValues[3],
                             const int32_t* const pLevels[3], const int32_t nLevels[3]) {
    // The arrays are checked for null before levelsError gets them. Levels come before the size
    // here, unlike in lut_C1, which decides the status when both are wrong.
    if (StatusCode error = nullError(pSrc, pDst, pValues, pLevels, nLevels)
                               ?: levelsError(pValues, pLevels, nLevels, vekStsLUTNofLevelsErr)
                               ?: sizeError(roiSize) ?: stepError(srcStep, dstStep)) {
        return error;
    }
    WordTables<4> tables;
    for (int c = 0; c < 3; ++c) {
        uint8_t table[256];
        fillTable<interpolation>(table, elements(pValues[c]), elements(pLevels[c]), nLevels[c]);
        for (int i = 0; i < 256; ++i) {
            // Channel 1 goes to the upper byte, 0 and 2 to the lower one, which is where lookUp<4>
            // joins them.
            tables[c][i] = table[i] << c % 2 * 8;
        }
    }
    regionOf(pSrc, srcStep, pDst, dstStep, roiSize, AC4)
        .forEachRow([&](const uint8_t* src, uint8_t* dst, int64_t n) {
            // The destination is read as well, since its alpha stays and that of the source is
            // ignored.
            map([&](u8x16 x, u8x16 old) { return lookUp<4>(x, old, tables); }, dst, n, src, dst);
        });
    return vekStsNoErr;
}

EXPORT(vekiLUT_8u_C1R) = lut_C1<stepwise>;
EXPORT(vekiLUT_16u_C1R) = lut_C1<stepwise>;
EXPORT(vekiLUT_8u_AC4R) = lut_8u_AC4<stepwise>;
EXPORT(vekiLUT_8u_AC4IR) = inPlace<lut_8u_AC4<stepwise>>;
EXPORT(vekiLUT_Linear_8u_C1R) = lut_C1<linear>;
EXPORT(vekiLUT_Linear_16u_C1R) = lut_C1<linear>;
EXPORT(vekiLUT_Linear_8u_AC4R) = lut_8u_AC4<linear>;
EXPORT(vekiLUT_Linear_8u_AC4IR) = inPlace<lut_8u_AC4<linear>>;

// With tables of the caller's.
template <Layout layout, class T, class Entry>
static StatusCode lutApply(const T* pSrc, int32_t srcStep, T* pDst, int32_t dstStep, RegionSize roiSize,
                           const Entry* pTables) {
    if (StatusCode error =
            nullError(pSrc, pDst, pTables) ?: sizeError(roiSize) ?: stepError(srcStep, dstStep)) {
        return error;
    }
    // Tables begin with the smallest value: for int16_t, -32768 is entry 0 and 0 is entry 32768.
    constexpr int least = std::numeric_limits<T>::min();
    regionOf(pSrc, srcStep, pDst, dstStep, roiSize, layout).forEachRow([&](const T* src, T* dst, int64_t n) {
        for (int64_t x = 0; x < n; x += layout.channels) {
            for (int c = 0; c < layout.used(); ++c) {
                const int value = elements(src)[x + c] - least;
                // The channels' tables follow each other, so for bytes the value 5 of channel 2 is
                // entry 2 * 256 + 5 = 517. An entry of 65535 becomes -1 for int16_t.
                elements(dst)[x + c] = T(elements(pTables)[c * valuesOf<T> + value]);
            }
        }
    });
    return vekStsNoErr;
}

template <class T, class Entry = std::make_unsigned_t<T>>
constexpr LookUpsOf<T> lookUpsOf = {
    {lutApply<C1, T, Entry>, lutApply<C3, T, Entry>, lutApply<C4, T, Entry>, lutApply<AC4, T, Entry>}};

const LutObject* lutObject() {
    static constexpr LutObject object = {lookUpsOf<uint8_t>, lookUpsOf<int16_t>, lookUpsOf<uint16_t>};
    return &object;
}

} // namespace zelto::LEVEL
