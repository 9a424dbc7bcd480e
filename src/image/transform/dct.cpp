// The two-dimensional cosine transform of images of any size.
#include "image/transform/dct_lines.h"
#include "image/transform/kernels.h"

#include <cstring>

namespace zelto::LEVEL {

// ---- Blocks of 8 x 8 pixels, whose rounding is fixed ----

// Of values 0 and 7, 1 and 6 .. in their places.
[[gnu::always_inline]] static inline void sumsAndDifferences(FloatVector* v) {
    // Both values are read before either place is overwritten. The differences end up in reverse:
    // v[7] holds that of 0 and 7, v[4] that of 3 and 4.
    for (int k = 0; k < 4; ++k) {
        const FloatVector a = v[k], b = v[7 - k];
        v[k] = a + b;
        v[7 - k] = a - b;
    }
}

// The cosines of the sums and differences, but for a factor for each.
[[gnu::always_inline]] static inline void unscaledCosines(FloatVector* v) {
    // Expects the sums in v[0] to v[3] and the differences in v[4] to v[7]. Eight ones arrive as
    // four twos and four zeros and give v[0] = 8 and zeros; the factor 0.35355 makes that 2.828.
    // The parentheses set the order of operations and with it the last bits.
    const FloatVector sum = v[0] + v[3], middle = v[1] + v[2], outer = v[0] - v[3];
    const FloatVector half = ((v[1] - v[2]) + outer) * 0.70710677f;
    const FloatVector t = (v[6] + v[5]) * 0.76536685f, w = v[7] * 1.0823922f;
    const FloatVector p = v[7] + v[6], q = v[5] + v[4], low = 0.41421357f * q + p, high = q - p * 0.41421357f;
    // The inputs have all gone into locals by now, so the cosines can take their places in natural
    // order.
    v[0] = sum + middle, v[4] = sum - middle, v[2] = outer + half, v[6] = outer - half;
    v[1] = (t + w) + low, v[7] = (t + w) - low, v[3] = (w - t) - high, v[5] = (w - t) + high;
}

// The same transposed. The sums and differences, which are their own transpose, then lead back to the values,
// if each cosine came with its factor.
[[gnu::always_inline]] static inline void transposedCosines(FloatVector* v) {
    // Leaves sums in v[0] to v[3] and differences in v[4] to v[7]. A lone first cosine of 2.828,
    // times its factor, is 1: it gives four ones and four zeros, from which sumsAndDifferences
    // makes eight ones again.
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
    // The rows lie across the lanes, so v holds one position of several rows in each vector, and
    // the same steps serve rows and columns. Positions are loaded and stored four at a time.
    forRowsAsLanes<FloatVector, layout>(block, [&](auto load, auto store) {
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
        // All eight rows are read before one is stored, which lets source and destination be the
        // same block.
        for (int y = 0; y < 8; ++y) {
            v[y] = loadByLayout<layout, FloatVector>(block.srcRow(y) + x);
        }
        (steps(v), ...);
        for (int y = 0; y < 8; ++y) {
            storeByLayout(block.dstRow(y) + x, v[y], layout);
        }
    }
}

// What the cosines of a block still lack: cos(pi / 8) / (4 cos(k pi / 16)), but 1 / sqrt(8) for k = 0 and 4
// and 1 / (4 cos(k pi / 16)) for 2 and 6, of the row times the same of the column.
template <int channels>
struct CosineFactors {
    float of[8][8 * channels];

    constexpr CosineFactors() : of() {
        constexpr double factors[] = {0.3535533905932738, 0.23549485064953565, 0.2705980500730985,
                                      0.2777851165098011, 0.3535533905932738,  0.41573480615127256,
                                      0.6532814824381882, 1.1839125628626885};
        for (int y = 0; y < 8; ++y) {
            for (int i = 0; i < 8 * channels; ++i) {
                // All channels of a pixel share a factor: with four channels, floats 4 to 7 take
                // factors[1]. The product is made in double and rounded once. The first entry is
                // 0.35355 squared, or 0.125.
                of[y][i] = float(factors[y] * factors[i / channels]);
            }
        }
    }
};

template <Layout layout>
static void scaleCosines(const Region<float>& block) {
    static constexpr CosineFactors<layout.channels> factors;
    for (int y = 0; y < 8; ++y) {
        for (int i = 0; i < 8 * layout.channels; i += floatLanes) {
            float* const to = block.dstRow(y) + i;
            // Reads the destination and not the source, so the block must already have been
            // written there.
            storeByLayout(to, loadByLayout<layout, FloatVector>(to) * load<FloatVector>(factors.of[y] + i),
                          layout);
        }
    }
}

template <Layout layout>
static void transformBlock(Region<float> block) {
    block.width = 8 * layout.channels, block.height = 8; // constants from here on
    // Only the first pass reads the source. The later ones must go on from what it left in the
    // destination.
    const Region<float> result = block.inPlace();
    if (targetLevel == levelMx) { // an order of its own, which shows in the last bits
        // Steps along rows and along columns can change places without changing the result but for
        // rounding, so the cosines of the rows may come last.
        alongRows<layout, sumsAndDifferences>(block);
        alongColumns<layout, sumsAndDifferences, unscaledCosines>(result);
        alongRows<layout, unscaledCosines>(result);
    } else {
        alongRows<layout, sumsAndDifferences, unscaledCosines>(block);
        alongColumns<layout, sumsAndDifferences, unscaledCosines>(result);
    }
    scaleCosines<layout>(result);
}

// From the cosines of a block to its values, 64 each without gaps.
static StatusCode dct8x8Inv(const float* pSrc, float* pDst) {
    if (StatusCode error = nullError(pSrc, pDst)) {
        return error;
    }
    const int64_t step = 8 * sizeof(float);
    const Region<float> block = {pDst, step, pDst, step, 8, 8};
    // Copies 8 * 32 = 256 bytes. It is a memmove because source and destination may overlap or be
    // the same.
    memmove(elements(pDst), elements(pSrc), 8 * step);
    // The inverse runs backwards: first the factors, then the cosines, then the sums and
    // differences, with columns before rows.
    scaleCosines<C1>(block);
    alongColumns<C1, transposedCosines, sumsAndDifferences>(block);
    alongRows<C1, transposedCosines, sumsAndDifferences>(block);
    return vekStsNoErr;
}

// ---- Images ----

struct ImageDct : ImageDctSpec {
    // Must stay ahead of the tables: members are initialized in the order they are declared, and
    // the tables' initializers read size.
    RegionSize size;
    CosineTables rows, columns;

    ImageDct(Arena& arena, RegionSize roiSize)
        : ImageDctSpec{imageDctKind}, size(roiSize), rows(arena, size.width, size.height == 1),
          columns(arena, size.height, size.width == 1) {}
};

// An image of one row or column.
template <Layout layout>
static StatusCode transformLine(const Region<float>& region, const CosineTables& line) {
    // Lines whose values don't lie side by side need room for one line of floats in between; dense
    // ones need none.
    const int64_t between = isDense<layout>(region) ? 0 : line.length;
    const WorkMemory work(line.lineRoom() * int64_t(sizeof(Point<float>)) + between * int64_t(sizeof(float)));
    if (!work.arena) {
        return vekStsMemAllocErr;
    }
    Arena arena = work.arena;
    auto* const z = arena.take<Point<float>>(line.lineRoom());
    forEachLine<layout>(region, arena.take<float>(between),
                        [&](const float* src, float* dst) { transformCosineLine(src, dst, z, line); });
    return vekStsNoErr;
}

// Rows of an image stand as columns in a block, as many as two vectors hold. Its height is a multiple of 4.
template <class V>
constexpr int64_t blockWidth = 2 * lanesOf<V>;

template <Layout layout, class V>
static void rowsToBlock(const Region<float>& rows, int64_t length, float* block) {
    forRowsAsLanes<V, layout>(rows, [&](auto load, auto) {
        for (int64_t x = 0; x < length; x += 4) {
            V v[4];
            // The last load may bring fewer than four positions, yet four are stored. With length
            // 10 the last round loads 2 and writes rows 8 to 11, hence a block 12 high.
            load(x, v, int(min(length - x, int64_t(4))));
            for (int i = 0; i < 4; ++i) {
                store(block + (x + i) * blockWidth<V>, v[i]);
            }
        }
        // The next group of rows goes beside this one, into the second vector of each row of the
        // block.
        block += lanesOf<V>;
    });
}

template <Layout layout, class V>
static void blockToRows(const float* block, int64_t length, const Region<float>& rows) {
    forRowsAsLanes<V, layout>(rows, [&](auto, auto store) {
        for (int64_t x = 0; x < length; x += 4) {
            V v[4];
            for (int i = 0; i < 4; ++i) {
                v[i] = load<V>(block + (x + i) * blockWidth<V>);
            }
            // Leaves out the positions that only fill up the block, so nothing is written past the
            // end of a row.
            store(x, v, int(min(length - x, int64_t(4))));
        }
        block += lanesOf<V>;
    });
}

template <Layout layout, class V>
static StatusCode transformRowsAndColumns(const Region<float>& region, const ImageDct& dct) {
    constexpr int64_t width = blockWidth<V>, step = width * sizeof(float);
    // Each channel of a row becomes a column of its own. With vectors of 8 floats a block is 16
    // wide and takes 16 rows of one channel or 4 rows of four.
    constexpr int64_t rowsAtOnce = width / layout.channels;
    // How many block widths the columns are done in at once, at most 4. A region 20 floats wide
    // needs 2 blocks of 16.
    const int64_t length = dct.size.width, pairs = min((region.width + width - 1) / width, int64_t(4));
    // Rows also need a block, each row of which takes as much as a point.
    const int64_t blockHeight = (length + 3) & -4;
    // Rows and columns are done one after the other and share the memory, so the larger need is
    // enough.
    const int64_t points = max(dct.rows.room() + blockHeight, dct.columns.room(pairs));
    const WorkMemory work(points * int64_t(sizeof(Point<V>)));
    if (!work.arena) {
        return vekStsMemAllocErr;
    }
    Arena arena = work.arena;
    auto* const z = arena.take<Point<V>>(dct.rows.room());
    auto* const block = arena.take<float>(blockHeight * width);
    for (int64_t y = 0; y < region.height; y += rowsAtOnce) {
        const Region<float> rows = region.rows(y, rowsAtOnce);
        // Columns of the block in use, rounded up to whole vectors: 3 rows of one channel and 8
        // lanes give 8, so the second vector is left out.
        const int64_t used = (rows.height * layout.channels + lanesOf<V> - 1) & -lanesOf<V>;
        rowsToBlock<layout, V>(rows, length, block);
        transformCosineColumns<C1>({block, step, block, step, used, length}, dct.rows, z);
        blockToRows<layout, V>(block, length, rows);
    }
    // Works in place, as the rows' results are in the destination. Here z may run on over the
    // block, which is no longer needed; the strips are as wide as the room(pairs) reserved above.
    region.inPlace().inStrips(pairs * width, [&](const Region<float>& part) {
        transformCosineColumns<layout>(part, dct.columns, z);
    });
    return vekStsNoErr;
}

template <Layout layout>
static StatusCode applyDct(const float* pSrc, int32_t srcStep, float* pDst, int32_t dstStep,
                           const ImageDctSpec* pSpec, uint8_t*) {
    // The spec is checked for null and then for its kind before it is cast. It also supplies the
    // size, as the caller passes none.
    if (StatusCode error = nullError(pSpec) ?: kindError(pSpec, imageDctKind) ?: nullError(pSrc, pDst)
                                            ?: stepError(srcStep, dstStep)) {
        return error;
    }
    const auto& dct = *static_cast<const ImageDct*>(pSpec);
    const auto [width, height] = dct.size;
    const Region<float> region = regionOf(pSrc, srcStep, pDst, dstStep, dct.size, layout);
    // This size has its own code, which needs neither the tables nor work memory.
    if (width == 8 && height == 8) {
        transformBlock<layout>(region);
        return vekStsNoErr;
    }
    if (height == 1 || width == 1) {
        return transformLine<layout>(region, height == 1 ? dct.rows : dct.columns);
    }
    StatusCode status = transformRowsAndColumns<layout, FloatVector>(region, dct);
    // A second try is possible because the first one fails before it writes any pixel, so even an
    // image transformed in place is still whole. With 4 lanes it would only repeat the same
    // request.
    if (status == vekStsMemAllocErr && floatLanes > 4) {
        status = transformRowsAndColumns<layout, f32x4>(region, dct); // needs half as much memory
    }
    return status;
}

static StatusCode makeDct(ImageDctSpec** ppDCTSpec, RegionSize roiSize, int32_t) {
    if (StatusCode error = nullError(ppDCTSpec) ?: sizeError(roiSize)) {
        return error;
    }
    auto* dct = makeObject<ImageDct>(roiSize);
    if (!dct) {
        return vekStsMemAllocErr;
    }
    // Both tables are filled before the caller gets the spec, since applyDct takes it as const and
    // only reads them. On an error the caller's pointer is left as it was.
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

// The inverse for blocks has no export here and is reached through this table.
const DctBlockKernels* dctBlockKernels() {
    static constexpr DctBlockKernels kernels = {dct8x8Inv};
    return &kernels;
}

} // namespace zelto::LEVEL
