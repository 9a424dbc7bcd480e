// The two-dimensional cosine transform of images of any size.
#include "image/transform/dct_lines.h"
#include "image/transform/kernels.h"

#include <cstring>

namespace zelto::LEVEL {

// ---- Blocks of 8 x 8 pixels, whose rounding is fixed ----

// Of values 0 and 7, 1 and 6 .. in their places.
[[gnu::always_inline]] static inline void sumsAndDifferences(FloatVector* v) {
    for (int k = 0; k < 4; ++k) {
        const FloatVector a = v[k], b = v[7 - k];
        v[k] = a + b;
        v[7 - k] = a - b;
    }
}

// The cosines of the sums and differences, but for a factor for each.
[[gnu::always_inline]] static inline void unscaledCosines(FloatVector* v) {
    const FloatVector sum = v[0] + v[3], middle = v[1] + v[2], outer = v[0] - v[3];
    const FloatVector half = ((v[1] - v[2]) + outer) * 0.70710677f;
    const FloatVector t = (v[6] + v[5]) * 0.76536685f, w = v[7] * 1.0823922f;
    const FloatVector p = v[7] + v[6], q = v[5] + v[4], low = 0.41421357f * q + p, high = q - p * 0.41421357f;
    v[0] = sum + middle, v[4] = sum - middle, v[2] = outer + half, v[6] = outer - half;
    v[1] = (t + w) + low, v[7] = (t + w) - low, v[3] = (w - t) - high, v[5] = (w - t) + high;
}

// The same transposed. The sums and differences, which are their own transpose, then lead back to the values,
// if each cosine came with its factor.
[[gnu::always_inline]] static inline void transposedCosines(FloatVector* v) {
    const FloatVector sum = v[0] + v[4], middle = v[0] - v[4];
    const FloatVector half = (v[2] - v[6]) * 0.70710677f, outer = (v[2] + v[6]) + half;
    const FloatVector low = v[1] - v[7], high = v[5] - v[3], ends = v[1] + v[7], inner = v[3] + v[5];
    const FloatVector t = (ends - inner) * 0.76536685f, w = (ends + inner) * 1.0823922f;
    const FloatVector p = low - high * 0.41421357f, q = 0.41421357f * low + high;
    v[0] = sum + outer, v[1] = middle + half, v[2] = middle - half, v[3] = sum - outer;
    v[4] = q, v[5] = t + q, v[6] = t + p, v[7] = w + p;
}

template <Layout layout, void (*... steps)(FloatVector*)>
[[gnu::always_inline]] static inline void alongRows(const Region<float>& block) {
    forEachRows<FloatVector, layout>(block, [&](auto load, auto store) {
        FloatVector v[2][4];
        load(0, v[0], 4);
        load(4, v[1], 4);
        (steps(v[0]), ...);
        store(0, v[0], 4);
        store(4, v[1], 4);
    });
}

template <Layout layout, void (*... steps)(FloatVector*)>
[[gnu::always_inline]] static inline void alongColumns(const Region<float>& block) {
    for (int64_t x = 0; x < block.width; x += floatLanes) {
        FloatVector v[8];
        for (int y = 0; y < 8; ++y) {
            v[y] = load<FloatVector>(block.srcRow(y) + x);
        }
        (steps(v), ...);
        for (int y = 0; y < 8; ++y) {
            storeByLayout<layout>(block.dstRow(y) + x, v[y]);
        }
    }
}

template <Layout layout>
static void scaleCosines(const Region<float>& block) {
    // The factors are cos(pi / 8) / (4 cos(k pi / 16)), but 1 / sqrt(8) for k = 0 and 4 and 1 / (4 cos(k pi /
    // 16)) for 2 and 6.
    constexpr double factors[] = {0.3535533905932738, 0.23549485064953565, 0.2705980500730985,
                                  0.2777851165098011, 0.3535533905932738,  0.41573480615127256,
                                  0.6532814824381882, 1.1839125628626885};
    for (int y = 0; y < 8; ++y) {
        auto* row = elements(block.dstRow(y));
        for (int x = 0; x < block.width; ++x) {
            if (!layout.keepsAlpha || x % 4 != 3) {
                row[x] = row[x] * float(factors[y] * factors[x / layout.channels]);
            }
        }
    }
}

template <Layout layout>
static void transformBlock(const Region<float>& block) {
    const Region<float> result = block.inPlace();
    if (targetLevel == levelMx) {
        alongRows<layout, sumsAndDifferences>(block);
        alongColumns<layout, sumsAndDifferences, unscaledCosines>(result);
        alongRows<layout, unscaledCosines>(result);
    } else {
        alongRows<layout, sumsAndDifferences, unscaledCosines>(block);
        alongColumns<layout, sumsAndDifferences, unscaledCosines>(result);
    }
    scaleCosines<layout>(result);
}

// Of 64 values without gaps.
static StatusCode dct8x8Inv(const float* pSrc, float* pDst) {
    if (StatusCode error = nullError(pSrc, pDst)) {
        return error;
    }
    const int64_t step = 8 * sizeof(float);
    const Region<float> block = {pDst, step, pDst, step, 8, 8};
    memmove(pDst, pSrc, 8 * step);
    scaleCosines<C1>(block);
    alongColumns<C1, transposedCosines, sumsAndDifferences>(block);
    alongRows<C1, transposedCosines, sumsAndDifferences>(block);
    return vekStsNoErr;
}

// ---- Images ----

struct ImageDct : ImageDctSpec {
    RegionSize size;
    CosineTables rows, columns;

    ImageDct(Arena& arena, RegionSize roiSize)
        : ImageDctSpec{imageDctKind}, size(roiSize), rows(arena, size.width, size.height == 1),
          columns(arena, size.height, size.width == 1) {}
};

template <Layout layout>
static StatusCode applyDct(const float* pSrc, int32_t srcStep, float* pDst, int32_t dstStep,
                           const ImageDctSpec* pSpec, uint8_t*) {
    if (StatusCode error = nullError(pSpec) ?: kindError(pSpec, imageDctKind) ?: nullError(pSrc, pDst)
                                            ?: stepError(srcStep, dstStep)) {
        return error;
    }
    using V = FloatVector;
    const auto& dct = *static_cast<const ImageDct*>(pSpec);
    const RegionSize size = dct.size;
    const Region<float> region = regionOf(pSrc, srcStep, pDst, dstStep, size, layout);
    if (size.width == 8 && size.height == 8) {
        transformBlock<layout>(region);
        return vekStsNoErr;
    }
    if (min(size.width, size.height) == 1) {
        const CosineTables& line = size.height == 1 ? dct.rows : dct.columns;
        const int64_t between = isDense<layout>(region) ? 0 : line.length;
        const WorkMemory work(line.room() * int64_t(sizeof(Point<float>)) + between * int64_t(sizeof(float)));
        if (!work.arena) {
            return vekStsMemAllocErr;
        }
        Arena arena = work.arena;
        auto* const z = arena.take<Point<float>>(line.room());
        forEachLine<layout>(region, arena.take<float>(between),
                            [&](const float* src, float* dst) { transformCosineLine(src, dst, z, line); });
        return vekStsNoErr;
    }
    constexpr int64_t floats = 2 * lanesOf<V>, rowsAtOnce = floats / layout.channels;
    const int64_t pairs = min((region.width + floats - 1) / floats, int64_t(4));
    // Rows become columns in a block behind their points.
    const int64_t points = max(dct.rows.room() + size.width, dct.columns.room(pairs));
    const WorkMemory work(points * int64_t(sizeof(Point<V>)));
    if (!work.arena) {
        return vekStsMemAllocErr;
    }
    Arena arena = work.arena;
    auto* const z = arena.take<Point<V>>(dct.rows.room());
    auto* const block = arena.take<float>(size.width * floats);
    for (int64_t y = 0; y < size.height; y += rowsAtOnce) {
        const Region<float> few = region.rows(y, rowsAtOnce);
        // Calls move for up to four values of each row in a vector and the place of the first ones in block.
        auto each = [&](auto move) {
            float* place = block;
            forEachRows<V, layout>(few, [&](auto load, auto store) {
                for (int64_t x = 0; x < size.width; x += 4) {
                    move(load, store, x, int(min(size.width - x, int64_t(4))), place + x * floats);
                }
                place += lanesOf<V>;
            });
            return place - block;
        };
        V v[4];
        const int64_t count = each([&](auto load, auto, int64_t x, int n, float* place) {
            load(x, v, n);
            for (int i = 0; i < n; ++i) {
                store(place + i * floats, v[i]);
            }
        });
        const int64_t step = floats * sizeof(float);
        transformCosineColumns<C1>({block, step, block, step, count, size.width}, dct.rows, z);
        each([&](auto, auto store, int64_t x, int n, const float* place) {
            for (int i = 0; i < n; ++i) {
                v[i] = load<V>(place + i * floats);
            }
            store(x, v, n);
        });
    }
    region.inPlace().inStrips(pairs * floats, [&](const Region<float>& part) {
        transformCosineColumns<layout>(part, dct.columns, z);
    });
    return vekStsNoErr;
}

static StatusCode makeDct(ImageDctSpec** ppDCTSpec, RegionSize roiSize, int32_t) {
    if (StatusCode error = nullError(ppDCTSpec) ?: sizeError(roiSize)) {
        return error;
    }
    auto* dct = makeObject<ImageDct>(roiSize);
    if (!dct) {
        return vekStsMemAllocErr;
    }
    dct->rows.fill();
    dct->columns.fill();
    *ppDCTSpec = dct;
    return vekStsNoErr;
}

static StatusCode freeDct(ImageDctSpec* pDCTSpec) {
    return freeObject(pDCTSpec, imageDctKind);
}

EXPORT(vekiDCTFwdInitAlloc_32f) = makeDct;
EXPORT(vekiDCTFwdFree_32f) = freeDct;
EXPORT(vekiDCTFwd_32f_C1R) = applyDct<C1>;
EXPORT(vekiDCTFwd_32f_AC4R) = applyDct<AC4>;

const DctBlockKernels* dctBlockKernels() {
    static constexpr DctBlockKernels kernels = {dct8x8Inv};
    return &kernels;
}

} // namespace zelto::LEVEL
