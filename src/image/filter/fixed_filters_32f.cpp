// The fixed filters of float images. The order of the additions decides the last bits of a result, and it is
// part of what a level promises: the baseline adds along the rows first, the others down the columns.
// Brackets that look idle aren't.
#include "core/memory.h"
#include "image/filter/fixed_filters.h"
#include "image/filter/kernels.h"

#include <cstring>

namespace zelto::LEVEL {

constexpr bool rowsFirst = targetLevel == levelMx;

// ---- Orders -----------------------------------------------------------------------------------------------

// Elements of a row are added in different orders, by where they stand: in the first or second half of a
// block of eight, in a block of four behind the last of those, or behind that too.
enum Place { firstFour, secondFour, lastFour, single };

// Calls part(place, from, to) for the parts of a row.
template <Layout layout, class Part>
[[gnu::always_inline]] static inline void forEachPlace(int64_t width, Part part) {
    const int64_t fours = width / 4 * 4;
    if constexpr (layout.channels == 1) { // which makes no difference between blocks
        part(firstFour, 0, fours);
    } else {
        int64_t x = 0;
        for (; x <= width - 8; x += 8) {
            part(firstFour, x, x + 4);
            part(secondFour, x + 4, x + 8);
        }
        part(lastFour, x, fours);
    }
    part(single, fours, width);
}

template <Layout layout>
[[gnu::always_inline]] static inline bool isAlpha(int64_t x) {
    return layout.keepsAlpha && x % 4 == 3;
}

// ---- 3x3 --------------------------------------------------------------------------------------------------
// Each filter makes one number of three neighbours in a row or column, and its result of three such numbers
// and the pixel in their middle.

constexpr auto sum111 = [](Layout layout, Place place, float a, float b, float c, float = 0) {
    if (layout.channels == 4 && place != secondFour) {
        return place == firstFour ? a + (b + c) : (a + c) + b;
    }
    return (a + b) + c;
};

constexpr auto sum121 = [](Layout layout, Place place, float a, float b, float c, float = 0) {
    if (rowsFirst) {
        return place == single ? ((a + c) + b) + b : ((a + b) + b) + c;
    }
    if (layout.channels == 4) {
        return (a + b) + (b + c);
    }
    return place == single ? (a + c) + 2 * b : (a + 2 * b) + c;
};

constexpr auto sum3_10_3 = [](Layout, Place, float a, float b, float c, float = 0) {
    return 3 * (a + c) + 10 * b;
};
constexpr auto firstLessLast = [](Layout, Place, float a, float, float c, float = 0) { return a - c; };
constexpr auto lastLessFirst = [](Layout, Place, float a, float, float c, float = 0) { return c - a; };
constexpr auto outerLessMiddle = [](Layout, Place, float a, float b, float c, float = 0) {
    return (a + c) - (b + b);
};

template <auto sum, float scale>
constexpr auto scaled = [](Layout layout, Place place, float a, float b, float c, float pixel) {
    return sum(layout, place, a, b, c, pixel) * scale;
};

// A multiple of the pixel, less all sums.
template <int multiple>
constexpr auto pixelLessSums = [](Layout layout, Place place, float a, float b, float c, float pixel) {
    const float p = multiple * pixel;
    if (layout.channels == 1) {
        return ((p - a) - b) - c;
    }
    if (layout.channels == 3) {
        return place == lastFour    ? p - ((a + b) + c)
               : place == firstFour ? (p - (a + b)) - c
                                    : ((p - a) - b) - c;
    }
    if (layout.keepsAlpha) {
        return place == lastFour    ? p - ((a + b) + c)
               : place == firstFour ? (p - a) - (b + c)
                                    : (p - (a + b)) - c;
    }
    return place == firstFour ? p - (a + (b + c)) : p - ((a + b) + c);
};

template <auto first, auto second>
static StatusCode filterRowsFirst(const Region<float>& region) {
    const int64_t width = region.width; // which stores might change, for all that the compiler knows
    for (int64_t y = 0; y < region.height; ++y) {
        const auto* above = elements(region.srcRow(y - 1));
        const auto* pixels = elements(region.srcRow(y));
        const auto* below = elements(region.srcRow(y + 1));
        auto* out = elements(region.dstRow(y));
#pragma omp simd
        for (int64_t x = 0; x < width; ++x) {
            auto along = [&](auto* row) { return first(C1, firstFour, row[x - 1], row[x], row[x + 1]); };
            out[x] = second(C1, single, along(above), along(pixels), along(below), pixels[x]);
        }
    }
    return vekStsNoErr;
}

template <auto first, auto second, Layout layout>
static StatusCode filterColumnsFirst(const Region<float>& region) {
    constexpr int channels = layout.channels;
    const int64_t count = region.width + 2 * channels;
    Scratch<float> columns(count); // from the one left of the region
    if (!columns) {
        return vekStsMemAllocErr;
    }
    for (int64_t y = 0; y < region.height; ++y) {
        const float* above = region.srcRow(y - 1) - channels;
        const float* below = region.srcRow(y + 1) - channels;
        auto down = [&](Place place, int64_t from, int64_t to) {
            const auto *a = elements(above), *b = elements(region.srcRow(y) - channels), *c = elements(below);
#pragma omp simd
            for (int64_t x = from; x < to; ++x) {
                columns[x] = first(C1, place, a[x], b[x], c[x]);
            }
        };

        // What fills whole vectors is added in another order than the rest, unless the lowest row is aligned.
        const bool aligned = uintptr_t(above) % sizeof(float) == 0 && region.srcStep % sizeof(float) == 0 &&
                             uintptr_t(below) % 16 == 0;
        const int64_t octets = aligned ? 0 : count / 8 * 8;
        down(firstFour, 0, octets);
        down(single, octets, count);

        forEachPlace<layout>(region.width, [&](Place place, int64_t from, int64_t to) {
            const auto* pixels = elements(region.srcRow(y));
            auto* out = elements(region.dstRow(y));
#pragma omp simd
            for (int64_t x = from; x < to; ++x) {
                if (!isAlpha<layout>(x)) {
                    out[x] = second(layout, place, columns[x], columns[x + channels],
                                    columns[x + 2 * channels], pixels[x]);
                }
            }
        });
    }
    return vekStsNoErr;
}

template <auto first, auto second>
constexpr auto filter3x3 = rowsFirst ? filterRowsFirst<first, second> : filterColumnsFirst<first, second, C1>;

// Filters that do one thing along the rows and another down the columns.
template <auto along, auto down>
constexpr auto edges = rowsFirst ? filterRowsFirst<along, down> : filterColumnsFirst<down, along, C1>;

// ---- 5x5 --------------------------------------------------------------------------------------------------

// The weighted sums of five pixels of a row, for the outer two rows of a mask, the inner two and the middle
// one.
struct RowSums {
    float outer, inner, middle;
};

constexpr auto gaussRow = [](Layout layout, float l2, float l1, float c, float r1, float r2) -> RowSums {
    if (rowsFirst) {
        auto sum = [=](float outer, float inner, float middle) {
            return outer * l2 + inner * l1 + middle * c + inner * r1 + outer * r2;
        };
        return {sum(2 / 571.f, 7 / 571.f, 12 / 571.f), sum(7 / 571.f, 31 / 571.f, 52 / 571.f),
                sum(12 / 571.f, 52 / 571.f, 127 / 571.f)};
    }
    // Adding zero makes a negative zero positive.
    const float outer = l2 + r2, inner = layout.channels == 4 ? l1 + r1 : (l1 + r1) + 0.f;
    return {(2 * outer + 7 * inner) + 12 * c, (7 * outer + 31 * inner) + 52 * c,
            (12 * outer + 52 * inner) + 127 * c};
};
constexpr float gaussScale = rowsFirst ? 1 : 1 / 571.f;

constexpr auto laplaceRow = [](Layout layout, float l2, float l1, float c, float r1, float r2) -> RowSums {
    if (rowsFirst) {
        return {-l2 - 3 * l1 - 4 * c - 3 * r1 - r2, 6 * c - 3 * l2 - 3 * r2,
                20 * c - 4 * l2 + 6 * l1 + 6 * r1 - 4 * r2};
    }
    auto fourfold = [=](float x) { return layout.channels == 1 ? 4 * x : x + 3 * x; };
    const float outer = 0 - (l2 + r2), inner = 3 * (l1 + r1), sides = fourfold(outer) + 2 * inner;
    return {layout.channels == 4 ? ((outer - inner) - c) - 3 * c : (outer - inner) - fourfold(c),
            3 * outer + 2 * (3 * c), sides + (layout.channels == 4 ? 20 * c : 2 * fourfold(c) + 4 * (3 * c))};
};

template <auto weighRow, float scale, Layout layout = C1>
static StatusCode filter5x5(const Region<float>& region) {
    // Each row of the source adds to five rows of results, four of which wait here for the rows below.
    const int64_t width = region.width;
    Scratch<float> sums(4 * width);
    if (!sums) {
        return vekStsMemAllocErr;
    }
    memset(sums.data(), 0, 4 * width * sizeof(float));
    float *one = sums.data(), *two = one + width, *three = two + width, *four = three + width;
    auto weigh = [] [[gnu::always_inline]] (const Element<float>* p) {
        constexpr int next = layout.channels;
        return weighRow(layout, p[-2 * next], p[-next], p[0], p[next], p[2 * next]);
    };
    for (int64_t y = -2; y < region.height + 2; y += 2) {
        // Two rows at once, to move the sums half as often. If there is only one, its result goes over what
        // should be the next one's. Row 0 is right at last.
        const int64_t next = min<int64_t>(y + 1, region.height + 1);
        const auto *upper = elements(region.srcRow(y)), *lower = elements(region.srcRow(next));
        auto* out = elements(region.dstRow(max<int64_t>(y - 2, 0)));
        auto* nextOut = elements(region.dstRow(max<int64_t>(next - 2, 0)));
#pragma omp simd
        for (int64_t x = 0; x < width; ++x) {
            const RowSums a = weigh(upper + x), b = weigh(lower + x);
            if (!isAlpha<layout>(x)) {
                nextOut[x] = ((three[x] + a.inner) + b.outer) * scale;
                out[x] = (four[x] + a.outer) * scale;
            }
            four[x] = (two[x] + a.middle) + b.inner;
            three[x] = (one[x] + a.inner) + b.middle;
            two[x] = a.outer + b.inner;
            one[x] = b.outer;
        }
    }
    return vekStsNoErr;
}

// Five neighbours in a row or column.
constexpr auto sum14641 = [](float a, float b, float c, float d, float e) {
    return (4 * (b + d) + 6 * c) + (a + e);
};
constexpr auto firstTwoLessLast = [](float a, float b, float, float d, float e) {
    return 2 * (b - d) + (a - e);
};
constexpr auto lastTwoLessFirst = [](float a, float b, float, float d, float e) {
    return 2 * (d - b) + (e - a);
};
constexpr auto endsLessMiddle = [](float a, float, float c, float, float e) { return (a + e) - 2 * c; };

template <auto down, auto along>
static StatusCode derivative5x5(const Region<float>& region) {
    const int64_t width = region.width;
    for (int64_t y = 0; y < region.height; ++y) {
        const Element<float>* rows[5];
        for (int i = 0; i < 5; ++i) {
            rows[i] = elements(region.srcRow(y + i - 2));
        }
        auto* out = elements(region.dstRow(y));
#pragma omp simd
        for (int64_t x = 0; x < width; ++x) {
            auto ofRow = [&](const Element<float>* row) {
                return along(row[x - 2], row[x - 1], row[x], row[x + 1], row[x + 2]);
            };
            out[x] = down(ofRow(rows[0]), ofRow(rows[1]), ofRow(rows[2]), ofRow(rows[3]), ofRow(rows[4]));
        }
    }
    return vekStsNoErr;
}

// ---- Plain sums of 5x5 ------------------------------------------------------------------------------------
// They are made of the ones before them, so that they keep their rounding errors. result(sum, pixel) is what
// a filter makes of one.

constexpr auto hipass = [](float sum, float pixel) { return 25 * pixel - sum; };
constexpr auto lowpass = [](float sum, float) { return sum * 0.04f; };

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

// Adds the sums of five neighbouring columns. The last elements follow a block of four or don't.
template <Layout layout>
[[gnu::always_inline]] static inline float sumAcross(Place place, bool behindFour, float l2, float l1,
                                                     float c, float r1, float r2) {
    if constexpr (layout.channels == 1) {
        return place == single ? (((l2 + l1) + c) + r1) + r2 : ((l2 + r2) + (l1 + c)) + r1;
    } else {
        const bool inTurn = place == secondFour || (place == single && behindFour);
        const float left = inTurn ? (l2 + l1) + c : (l2 + c) + l1;
        return place == firstFour || place == secondFour ? (left + r1) + r2 : (left + r2) + r1;
    }
}

template <auto result, Layout layout = C1>
static StatusCode sumColumnsFirst(const Region<float>& region) {
    constexpr int next = layout.channels;
    const int64_t width = region.width, count = width + 4 * next;
    Scratch<float> sums(count); // of columns, from the second one left of the region
    if (!sums) {
        return vekStsMemAllocErr;
    }
    auto row = [&](int64_t y) { return elements(region.srcRow(y) - 2 * next); };
    const auto *a = row(-2), *b = row(-1), *c = row(0), *d = row(1), *e = row(2);
#pragma omp simd
    for (int64_t x = 0; x < count; ++x) {
        sums[x] = (((a[x] + b[x]) + c[x]) + d[x]) + e[x];
    }
    for (int64_t y = 0; y < region.height; ++y) {
        if (y > 0) {
            const auto *leaving = row(y - 3), *entering = row(y + 2);
#pragma omp simd
            for (int64_t x = 0; x < count; ++x) {
                sums[x] = (sums[x] - leaving[x]) + entering[x];
            }
        }
        const auto* pixels = elements(region.srcRow(y));
        auto* out = elements(region.dstRow(y));
        const float* s = sums.data();
        if constexpr (layout.channels == 4) { // here they run along the row too
            for (int channel = 0; channel < layout.used(); ++channel) {
                float sum = 0;
                for (int64_t x = channel; x < width; x += 4) {
                    sum = x == channel ? (((s[x] + s[x + 4]) + s[x + 8]) + s[x + 12]) + s[x + 16]
                                       : (sum - s[x - 4]) + s[x + 16];
                    out[x] = result(sum, pixels[x]);
                }
            }
        } else {
            forEachPlace<layout>(width, [&](Place place, int64_t from, int64_t to) {
#pragma omp simd
                for (int64_t x = from; x < to; ++x) {
                    out[x] = result(sumAcross<layout>(place, width % 8 >= 4, s[x], s[x + next],
                                                      s[x + 2 * next], s[x + 3 * next], s[x + 4 * next]),
                                    pixels[x]);
                }
            });
        }
    }
    return vekStsNoErr;
}

// ---- Exports ----------------------------------------------------------------------------------------------

constexpr auto gauss3x3 = filter3x3<sum121, scaled<sum121, 0.0625f>>;
constexpr auto hipass3x3 = filter3x3<sum111, pixelLessSums<9>>;
constexpr auto gauss5x5 = filter5x5<gaussRow, gaussScale>;
constexpr auto laplace5x5 = filter5x5<laplaceRow, 1.f>;
constexpr auto hipass5x5 = rowsFirst ? hipassRowsFirst : sumColumnsFirst<hipass>;

template <auto filter, Layout layout, int side, WidthLimit limit = noLimit>
static StatusCode oneFilter(const float* pSrc, int32_t srcStep, float* pDst, int32_t dstStep,
                            RegionSize roiSize) {
    return checkedFilter<layout, side, limit>(pSrc, srcStep, pDst, dstStep, roiSize, filter);
}

// Two filters, of which `mask` picks one.
template <auto filter3x3, auto filter5x5, WidthLimit limit5x5>
static StatusCode eitherFilter(const float* pSrc, int32_t srcStep, float* pDst, int32_t dstStep,
                               RegionSize roiSize, int32_t mask) {
    return mask == 55
               ? checkedFilter<C1, 5, limit5x5>(pSrc, srcStep, pDst, dstStep, roiSize, filter5x5, mask)
               : checkedFilter<C1, 3, sumsOfOneRow>(pSrc, srcStep, pDst, dstStep, roiSize, filter3x3, mask);
}

EXPORT(vekiFilterGauss_32f_C1R) = eitherFilter<gauss3x3, gauss5x5, sumsOfRing>;
EXPORT(vekiFilterHipass_32f_C1R) = eitherFilter<hipass3x3, hipass5x5, sumsOfOneRow>;
EXPORT(vekiFilterLaplace_32f_C1R) = eitherFilter<hipass3x3, laplace5x5, sumsOfRing>;
EXPORT(vekiFilterPrewittHoriz_32f_C1R) = oneFilter<edges<sum111, lastLessFirst>, C1, 3, sumsOfTwoRows>;
EXPORT(vekiFilterPrewittVert_32f_C1R) = oneFilter<edges<firstLessLast, sum111>, C1, 3, sumsOfOneRow>;
EXPORT(vekiFilterSobelHoriz_32f_C1R) = oneFilter<edges<sum121, lastLessFirst>, C1, 3, sumsOfTwoRows>;
EXPORT(vekiFilterSobelVert_32f_C1R) = oneFilter<edges<firstLessLast, sum121>, C1, 3, sumsOfOneRow>;

// ---- What no export reaches -------------------------------------------------------------------------------

template <auto first, auto second>
constexpr Layouts<float> every3x3 = {oneFilter<filterColumnsFirst<first, second, C1>, C1, 3>,
                                     oneFilter<filterColumnsFirst<first, second, C3>, C3, 3>,
                                     oneFilter<filterColumnsFirst<first, second, C4>, C4, 3>,
                                     oneFilter<filterColumnsFirst<first, second, AC4>, AC4, 3>};

template <auto weighRow, float scale>
constexpr Layouts<float> every5x5 = {
    oneFilter<filter5x5<weighRow, scale, C1>, C1, 5>, oneFilter<filter5x5<weighRow, scale, C3>, C3, 5>,
    oneFilter<filter5x5<weighRow, scale, C4>, C4, 5>, oneFilter<filter5x5<weighRow, scale, AC4>, AC4, 5>};

template <auto result>
constexpr Layouts<float> everySumOf5x5 = {
    oneFilter<sumColumnsFirst<result, C1>, C1, 5>, oneFilter<sumColumnsFirst<result, C3>, C3, 5>,
    oneFilter<sumColumnsFirst<result, C4>, C4, 5>, oneFilter<sumColumnsFirst<result, AC4>, AC4, 5>};

// The baseline knows no order for these.
const FixedFilterKernels32f* fixedFilterKernels32f() {
    static constexpr FixedFilterKernels32f kernels = {
        {
            .gauss3x3 = every3x3<sum121, scaled<sum121, 0.0625f>>,
            .gauss5x5 = every5x5<gaussRow, gaussScale>,
            .lowpass3x3 = every3x3<sum111, scaled<sum111, 1 / 9.f>>,
            .lowpass5x5 = everySumOf5x5<lowpass>,
        },
        {
            .hipass3x3 = every3x3<sum111, pixelLessSums<9>>,
            .hipass5x5 = everySumOf5x5<hipass>,
            .laplace5x5 = every5x5<laplaceRow, 1.f>,
            .sharpen3x3 = every3x3<sum111, scaled<pixelLessSums<17>, 0.125f>>,
            .prewittHoriz = every3x3<lastLessFirst, sum111>,
            .prewittVert = every3x3<sum111, firstLessLast>,
            .sobelHoriz = every3x3<lastLessFirst, sum121>,
            .sobelVert = every3x3<sum121, firstLessLast>,
        },
        {
            .scharrHoriz = oneFilter<filterColumnsFirst<lastLessFirst, sum3_10_3, C1>, C1, 3>,
            .scharrVert = oneFilter<filterColumnsFirst<sum3_10_3, lastLessFirst, C1>, C1, 3>,
            .secondHoriz3x3 = oneFilter<filterColumnsFirst<outerLessMiddle, sum121, C1>, C1, 3>,
            .secondVert3x3 = oneFilter<filterColumnsFirst<sum121, outerLessMiddle, C1>, C1, 3>,
        },
        {
            .firstHoriz5x5 = oneFilter<derivative5x5<lastTwoLessFirst, sum14641>, C1, 5>,
            .firstVert5x5 = oneFilter<derivative5x5<sum14641, firstTwoLessLast>, C1, 5>,
            .secondHoriz5x5 = oneFilter<derivative5x5<endsLessMiddle, sum14641>, C1, 5>,
            .secondVert5x5 = oneFilter<derivative5x5<sum14641, endsLessMiddle>, C1, 5>,
            .cross5x5 = oneFilter<derivative5x5<lastTwoLessFirst, firstTwoLessLast>, C1, 5>,
            .firstHorizSecondVert5x5 = oneFilter<derivative5x5<lastTwoLessFirst, endsLessMiddle>, C1, 5>,
            .secondHorizFirstVert5x5 = oneFilter<derivative5x5<endsLessMiddle, firstTwoLessLast>, C1, 5>,
            .secondHorizSecondVert5x5 = oneFilter<derivative5x5<endsLessMiddle, endsLessMiddle>, C1, 5>,
            .smooth5x5 = oneFilter<derivative5x5<sum14641, sum14641>, C1, 5>,
        }};
    return rowsFirst ? nullptr : &kernels;
}

} // namespace zelto::LEVEL
