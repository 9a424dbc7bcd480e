// The fixed filters of float images. The order of the additions decides the last bits of a result, and it is
// part of what a level promises: the baseline adds along the rows first, the others down the columns.
// Brackets that look idle aren't.
#include "core/memory.h"
#include "image/filter/fixed_filters.h"

#include <cstring>

namespace zelto::LEVEL {

constexpr bool rowsFirst = targetLevel == levelMx;

// ---- 3x3 --------------------------------------------------------------------------------------------------

// When the middle one of three numbers, which counts twice, is added.
enum Order { middleSecond, middleLast };

constexpr auto sum121 = [](Order order, float a, float b, float c, auto...) {
    if (rowsFirst) {
        return order == middleSecond ? ((a + b) + b) + c : ((a + c) + b) + b;
    }
    return order == middleSecond ? (a + 2 * b) + c : (a + c) + 2 * b;
};
constexpr auto sum111 = [](Order, float a, float b, float c, auto...) { return (a + b) + c; };
constexpr auto firstLessLast = [](Order, float a, float, float c, auto...) { return a - c; };
constexpr auto lastLessFirst = [](Order, float a, float, float c, auto...) { return c - a; };

// first(order, a, b, c) makes one number of three neighbours in a row or column, second(order, a, b, c,
// pixel) the result of three such numbers and the pixel in their middle.
template <class First, class Second>
static StatusCode filterRowsFirst(const Region<float>& region, First first, Second second) {
    for (int64_t y = 0; y < region.height; ++y) {
        const auto* above = elements(region.srcRow(y - 1));
        const auto* pixels = elements(region.srcRow(y));
        const auto* below = elements(region.srcRow(y + 1));
        auto* out = elements(region.dstRow(y));
#pragma GCC ivdep
        for (int64_t x = 0; x < region.width; ++x) {
            auto along = [&](auto* row) { return first(middleSecond, row[x - 1], row[x], row[x + 1]); };
            out[x] = second(middleLast, along(above), along(pixels), along(below), pixels[x]);
        }
    }
    return vekStsNoErr;
}

template <class First, class Second>
static StatusCode filterColumnsFirst(const Region<float>& region, First first, Second second) {
    const int64_t width = region.width;
    Scratch<float> columns(width + 2); // from the one left of the region
    if (!columns) {
        return vekStsMemAllocErr;
    }
    for (int64_t y = 0; y < region.height; ++y) {
        const float* above = region.srcRow(y - 1) - 1;
        const float* below = region.srcRow(y + 1) - 1;
        auto down = [&](auto order, int64_t from, int64_t to) {
            const auto *a = elements(above), *b = elements(region.srcRow(y) - 1), *c = elements(below);
#pragma GCC ivdep
            for (int64_t x = from; x < to; ++x) {
                columns[x] = first(order, a[x], b[x], c[x]);
            }
        };

        // What fills whole vectors is added in another order than the rest; columns only if the lowest row
        // isn't aligned.
        const bool aligned = uintptr_t(above) % sizeof(float) == 0 && region.srcStep % sizeof(float) == 0 &&
                             uintptr_t(below) % 16 == 0;
        const int64_t octets = aligned ? 0 : (width + 2) / 8 * 8;
        down(middleSecond, 0, octets);
        down(middleLast, octets, width + 2);

        auto along = [&](auto order, int64_t from, int64_t to) {
            const auto* pixels = elements(region.srcRow(y));
            auto* out = elements(region.dstRow(y));
#pragma GCC ivdep
            for (int64_t x = from; x < to; ++x) {
                out[x] = second(order, columns[x], columns[x + 1], columns[x + 2], pixels[x]);
            }
        };
        const int64_t quads = width / 4 * 4;
        along(middleSecond, 0, quads);
        along(middleLast, quads, width);
    }
    return vekStsNoErr;
}

template <class First, class Second>
static StatusCode filter3x3(const Region<float>& region, First first, Second second) {
    if constexpr (rowsFirst) {
        return filterRowsFirst(region, first, second);
    } else {
        return filterColumnsFirst(region, first, second);
    }
}

static StatusCode gauss3x3(const Region<float>& region) {
    return filter3x3(region, sum121,
                     [](Order order, auto... sums) { return sum121(order, sums...) * 0.0625f; });
}

static StatusCode hipass3x3(const Region<float>& region) {
    return filter3x3(region, sum111,
                     [](Order, float a, float b, float c, float pixel) { return ((9 * pixel - a) - b) - c; });
}

// ---- 5x5 --------------------------------------------------------------------------------------------------

// The weighted sums of five pixels of a row, for the outer two rows of a mask, the inner two and the middle
// one.
struct RowSums {
    float outer, inner, middle;
};

struct Gauss5x5 {
    static constexpr float scale = rowsFirst ? 1 : 1 / 571.f;

    static RowSums weigh(float l2, float l1, float c, float r1, float r2) {
        if constexpr (rowsFirst) {
            auto sum = [=](float outer, float inner, float middle) {
                return outer * l2 + inner * l1 + middle * c + inner * r1 + outer * r2;
            };
            return {sum(2 / 571.f, 7 / 571.f, 12 / 571.f), sum(7 / 571.f, 31 / 571.f, 52 / 571.f),
                    sum(12 / 571.f, 52 / 571.f, 127 / 571.f)};
        }
        const float outer = l2 + r2, inner = (l1 + r1) + 0.f; // which makes a negative zero positive
        return {(2 * outer + 7 * inner) + 12 * c, (7 * outer + 31 * inner) + 52 * c,
                (12 * outer + 52 * inner) + 127 * c};
    }
};

struct Laplace5x5 {
    static constexpr float scale = 1;

    static RowSums weigh(float l2, float l1, float c, float r1, float r2) {
        if constexpr (rowsFirst) {
            return {-l2 - 3 * l1 - 4 * c - 3 * r1 - r2, 6 * c - 3 * l2 - 3 * r2,
                    20 * c - 4 * l2 + 6 * l1 + 6 * r1 - 4 * r2};
        }
        const float outer = 0 - (l2 + r2), inner = 3 * (l1 + r1);
        return {(outer - inner) - 4 * c, 3 * outer + 2 * (3 * c),
                (4 * outer + 2 * inner) + (2 * (4 * c) + 4 * (3 * c))};
    }
};

template <class Mask>
static StatusCode filter5x5(const Region<float>& region) {
    // Each row of the source adds to five rows of results, four of which wait here for the rows below.
    const int64_t width = region.width;
    Scratch<float> sums(4 * width);
    if (!sums) {
        return vekStsMemAllocErr;
    }
    memset(sums.data(), 0, 4 * width * sizeof(float));
    float *one = sums.data(), *two = one + width, *three = two + width, *four = three + width;
    auto weigh = [](const Element<float>* p) { return Mask::weigh(p[-2], p[-1], p[0], p[1], p[2]); };
    for (int64_t y = -2; y < region.height + 2; y += 2) {
        // Two rows at once, to move the sums half as often. If there is only one, its result goes over what
        // should be the next one's. Row 0 is right at last.
        const int64_t next = min<int64_t>(y + 1, region.height + 1);
        const auto *upper = elements(region.srcRow(y)), *lower = elements(region.srcRow(next));
        auto* out = elements(region.dstRow(max<int64_t>(y - 2, 0)));
        auto* nextOut = elements(region.dstRow(max<int64_t>(next - 2, 0)));
#pragma GCC ivdep
        for (int64_t x = 0; x < width; ++x) {
            const RowSums a = weigh(upper + x), b = weigh(lower + x);
            nextOut[x] = ((three[x] + a.inner) + b.outer) * Mask::scale;
            out[x] = (four[x] + a.outer) * Mask::scale;
            four[x] = (two[x] + a.middle) + b.inner;
            three[x] = (one[x] + a.inner) + b.middle;
            two[x] = a.outer + b.inner;
            one[x] = b.outer;
        }
    }
    return vekStsNoErr;
}

// ---- Hipass 5x5 -------------------------------------------------------------------------------------------
// 25 times the pixel, less sums that are made of the ones before them, so that they keep their rounding
// errors.

// Calls use(x, sums) with the sums of five pixels that run along some rows. The rows are side by side because
// each sum has to wait for the one before it.
template <int count, class Use>
static void sumAlongRows(const Element<float>* const (&rows)[count], int64_t width, Use use) {
    float sums[count];
    for (int k = 0; k < count; ++k) {
        const auto* p = rows[k];
        sums[k] = (((p[-2] + p[-1]) + p[0]) + p[1]) + p[2];
    }
    for (int64_t x = 0;;) {
        use(x, sums);
        if (++x == width) {
            return;
        }
        for (int k = 0; k < count; ++k) {
            sums[k] = (sums[k] - rows[k][x - 3]) + rows[k][x + 2];
        }
    }
}

static StatusCode hipassRowsFirst(const Region<float>& region) {
    Scratch<float> totals(region.width); // of five such sums, running down the image
    if (!totals) {
        return vekStsMemAllocErr;
    }
    auto in = [&](int64_t y) { return elements(region.srcRow(y)); };
    auto out = [&](int64_t y) { return elements(region.dstRow(y)); };
    sumAlongRows<5>({in(-2), in(-1), in(0), in(1), in(2)}, region.width, [&](int64_t x, const float* sums) {
        totals[x] = (((sums[0] + sums[1]) + sums[2]) + sums[3]) + sums[4];
        out(0)[x] = 25 * in(0)[x] - totals[x];
    });
    for (int64_t y = 1; y < region.height; y += 2) {
        // Where there is no next row, y's results go over those for it.
        const int64_t next = y + 1 < region.height ? y + 1 : y;
        const auto *pixels = in(y), *nextPixels = in(next);
        auto *results = out(y), *nextResults = out(next);
        sumAlongRows<4>({in(y - 3), in(y + 2), in(next - 3), in(next + 2)}, region.width,
                        [=, &totals](int64_t x, const float* sums) {
                            const float total = (totals[x] - sums[0]) + sums[1];
                            totals[x] = (total - sums[2]) + sums[3];
                            nextResults[x] = 25 * nextPixels[x] - totals[x];
                            results[x] = 25 * pixels[x] - total;
                        });
    }
    return vekStsNoErr;
}

static StatusCode hipassColumnsFirst(const Region<float>& region) {
    const int64_t width = region.width, quads = width / 4 * 4;
    Scratch<float> sums(width + 4); // of columns, from the second one left of the region
    if (!sums) {
        return vekStsMemAllocErr;
    }
    auto row = [&](int64_t y) { return elements(region.srcRow(y) - 2); };
    const auto *a = row(-2), *b = row(-1), *c = row(0), *d = row(1), *e = row(2);
#pragma GCC ivdep
    for (int64_t x = 0; x < width + 4; ++x) {
        sums[x] = (((a[x] + b[x]) + c[x]) + d[x]) + e[x];
    }
    for (int64_t y = 0; y < region.height; ++y) {
        if (y > 0) {
            const auto *leaving = row(y - 3), *entering = row(y + 2);
#pragma GCC ivdep
            for (int64_t x = 0; x < width + 4; ++x) {
                sums[x] = (sums[x] - leaving[x]) + entering[x];
            }
        }
        const auto* pixels = elements(region.srcRow(y));
        auto* out = elements(region.dstRow(y));
        const float* s = sums.data();
#pragma GCC ivdep
        for (int64_t x = 0; x < quads; ++x) {
            out[x] = 25 * pixels[x] - (((s[x] + s[x + 4]) + (s[x + 1] + s[x + 2])) + s[x + 3]);
        }
        for (int64_t x = quads; x < width; ++x) {
            out[x] = 25 * pixels[x] - ((((s[x] + s[x + 1]) + s[x + 2]) + s[x + 3]) + s[x + 4]);
        }
    }
    return vekStsNoErr;
}

// ---- Exports ----------------------------------------------------------------------------------------------

#define WITH_MASK(name, small, large, largeLimit)                                                            \
    StatusCode name(const float* pSrc, int32_t srcStep, float* pDst, int32_t dstStep, RegionSize roiSize,    \
                    int32_t mask) {                                                                          \
        return mask == 55                                                                                    \
                   ? checkedFilter<C1, 5, largeLimit>(pSrc, srcStep, pDst, dstStep, roiSize, mask, large)    \
                   : checkedFilter<C1, 3, sumsOfOneRow>(pSrc, srcStep, pDst, dstStep, roiSize, mask, small); \
    }
WITH_MASK(vekiFilterGauss_32f_C1R, gauss3x3, filter5x5<Gauss5x5>, sumsOfRing)
WITH_MASK(vekiFilterHipass_32f_C1R, hipass3x3, rowsFirst ? hipassRowsFirst : hipassColumnsFirst, sumsOfOneRow)
WITH_MASK(vekiFilterLaplace_32f_C1R, hipass3x3, filter5x5<Laplace5x5>, sumsOfRing)

#define EDGES(name, along, down, limit)                                                                      \
    StatusCode name(const float* pSrc, int32_t srcStep, float* pDst, int32_t dstStep, RegionSize roiSize) {  \
        return checkedFilter<C1, 3, limit>(pSrc, srcStep, pDst, dstStep, roiSize, 33,                        \
                                           [](const auto& region) {                                          \
                                               if constexpr (rowsFirst) {                                    \
                                                   return filterRowsFirst(region, along, down);              \
                                               } else {                                                      \
                                                   return filterColumnsFirst(region, down, along);           \
                                               }                                                             \
                                           });                                                               \
    }
EDGES(vekiFilterPrewittHoriz_32f_C1R, sum111, lastLessFirst, sumsOfTwoRows)
EDGES(vekiFilterPrewittVert_32f_C1R, firstLessLast, sum111, sumsOfOneRow)
EDGES(vekiFilterSobelHoriz_32f_C1R, sum121, lastLessFirst, sumsOfTwoRows)
EDGES(vekiFilterSobelVert_32f_C1R, firstLessLast, sum121, sumsOfOneRow)

} // namespace zelto::LEVEL
