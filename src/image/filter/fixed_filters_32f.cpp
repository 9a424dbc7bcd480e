// The fixed filters of float images. The order of the additions decides a result's last bits, so it is kept:
// the baseline adds along the rows first, the other levels down the columns.
#include "image/filter/fixed_filters.h"

#include "core/memory.h"

#include <algorithm>

namespace zelto::LEVEL {

constexpr bool rowsFirst = targetLevel == levelMx;

// ---- 3x3 --------------------------------------------------------------------------------------------------

// When the middle of three numbers that counts twice is added.
struct MiddleSecond {};
struct MiddleLast {};

struct Smooth121 {
    float operator()(MiddleSecond, float a, float b, float c, float = 0) const {
        return rowsFirst ? ((a + b) + b) + c : (a + (b + b)) + c;
    }
    float operator()(MiddleLast, float a, float b, float c, float = 0) const {
        return rowsFirst ? ((a + c) + b) + b : (a + c) + (b + b);
    }
};

constexpr auto smooth111 = [](auto, float a, float b, float c, float = 0) { return (a + b) + c; };
constexpr auto firstLessLast = [](auto, float a, float, float c, float = 0) { return a - c; };
constexpr auto lastLessFirst = [](auto, float a, float, float c, float = 0) { return c - a; };

// `first` makes a number of three neighbours one way, `second` makes the result of three such numbers the
// other way, and of the pixel itself.
template <class First, class Second>
static StatusCode filter3x3(const float* src, int64_t srcStep, float* dst, int64_t dstStep, RegionSize size,
                            First first, Second second) {
    const int64_t width = size.width;
    if constexpr (rowsFirst) {
        for (int64_t y = 0; y < size.height; ++y) {
            auto* out = elements(rowAt(dst, dstStep, y));
            const auto* above = elements(rowAt(src, srcStep, y - 1));
            const auto* pixels = elements(rowAt(src, srcStep, y));
            const auto* below = elements(rowAt(src, srcStep, y + 1));
#pragma GCC ivdep
            for (int64_t x = 0; x < width; ++x) {
                auto along = [&](auto* row) { return first(MiddleSecond(), row[x - 1], row[x], row[x + 1]); };
                out[x] = second(MiddleLast(), along(above), along(pixels), along(below), pixels[x]);
            }
        }
        return vekStsNoErr;
    }
    Scratch<float> columns(width + 2); // from the pixel left of the region
    if (!columns) {
        return vekStsMemAllocErr;
    }
    for (int64_t y = 0; y < size.height; ++y) {
        const float *above = rowAt(src, srcStep, y - 1) - 1, *below = rowAt(src, srcStep, y + 1) - 1;
        auto down = [&](auto order, int64_t from, int64_t to) {
            const auto *a = elements(above), *b = elements(rowAt(src, srcStep, y) - 1), *c = elements(below);
#pragma GCC ivdep
            for (int64_t x = from; x < to; ++x) {
                columns[x] = first(order, a[x], b[x], c[x]);
            }
        };
        // Octets of columns are added in another order unless the lowest row lies on a 16-byte boundary.
        const bool aligned = uintptr_t(above) % 4 == 0 && srcStep % 4 == 0 && uintptr_t(below) % 16 == 0;
        const int64_t octets = aligned ? 0 : (width + 2) / 8 * 8;
        down(MiddleSecond(), 0, octets);
        down(MiddleLast(), octets, width + 2);

        auto along = [&](auto order, int64_t from, int64_t to) {
            auto* out = elements(rowAt(dst, dstStep, y));
            const auto* pixels = elements(rowAt(src, srcStep, y));
#pragma GCC ivdep
            for (int64_t x = from; x < to; ++x) {
                out[x] = second(order, columns[x], columns[x + 1], columns[x + 2], pixels[x]);
            }
        };
        along(MiddleSecond(), 0, width / 4 * 4);
        along(MiddleLast(), width / 4 * 4, width);
    }
    return vekStsNoErr;
}

// ---- 5x5 --------------------------------------------------------------------------------------------------

// The weighted sums of a row's pixels: for the outer two rows of the mask, the inner two and the middle one.
struct RowSums {
    float outer, inner, middle;
};

struct Gauss5x5 {
    static constexpr float scale = rowsFirst ? 1 : 1 / 571.f;

    static RowSums weigh(float l2, float l1, float c, float r1, float r2) {
        if constexpr (rowsFirst) {
            auto sum = [=](float outer, float inner, float middle) {
                return l2 * outer + l1 * inner + c * middle + r1 * inner + r2 * outer;
            };
            return {sum(2 / 571.f, 7 / 571.f, 12 / 571.f), sum(7 / 571.f, 31 / 571.f, 52 / 571.f),
                    sum(12 / 571.f, 52 / 571.f, 127 / 571.f)};
        }
        const float outer = l2 + r2, inner = (l1 + r1) + 0.f; // no negative zero
        return {(outer * 2 + inner * 7) + c * 12, (outer * 7 + inner * 31) + c * 52,
                (outer * 12 + inner * 52) + c * 127};
    }
};

struct Laplace5x5 {
    static constexpr float scale = 1;

    static RowSums weigh(float l2, float l1, float c, float r1, float r2) {
        if constexpr (rowsFirst) {
            return {-l2 - l1 * 3 - c * 4 - r1 * 3 - r2, c * 6 - l2 * 3 - r2 * 3,
                    c * 20 - l2 * 4 + l1 * 6 + r1 * 6 - r2 * 4};
        }
        const float outer = 0 - (l2 + r2), inner = (l1 + r1) * 3, c3 = c * 3, c4 = c * 4;
        return {(outer - inner) - c4, outer * 3 + c3 * 2, (outer * 4 + inner * 2) + (c4 * 2 + c3 * 4)};
    }
};

template <class Mask>
static StatusCode filter5x5(const float* src, int64_t srcStep, float* dst, int64_t dstStep, RegionSize size) {
    // Each row of the source adds to five rows of results. Four of them wait for the next.
    const int64_t width = size.width;
    Scratch<float> sums(4 * width);
    if (!sums) {
        return vekStsMemAllocErr;
    }
    float *one = sums.data(), *two = one + width, *three = two + width, *four = three + width;
    std::fill(one, one + 4 * width, 0.f);
    for (int64_t y = -2; y < size.height + 2; ++y) {
        const auto* pixels = elements(rowAt(src, srcStep, y));
        auto* out = elements(rowAt(dst, dstStep, y < 2 ? 0 : y - 2)); // the first results come to nothing
#pragma GCC ivdep
        for (int64_t x = 0; x < width; ++x) {
            const RowSums row =
                Mask::weigh(pixels[x - 2], pixels[x - 1], pixels[x], pixels[x + 1], pixels[x + 2]);
            out[x] = (four[x] + row.outer) * Mask::scale;
            four[x] = three[x] + row.inner;
            three[x] = two[x] + row.middle;
            two[x] = one[x] + row.inner;
            one[x] = row.outer;
        }
    }
    return vekStsNoErr;
}

// The baseline's hipass has sums that run along the rows and totals of five of them that run down the image.
// As each sum waits for the one before it, several rows are worked on side by side.
template <int count, class Use>
static void sumAlongRows(const Element<float>* const (&rows)[count], int64_t width, Use use) {
    float sums[count];
    for (int k = 0; k < count; ++k) {
        const auto* p = rows[k];
        sums[k] = (((p[-2] + p[-1]) + p[0]) + p[1]) + p[2];
    }
    use(0, sums);
    for (int64_t x = 1; x < width; ++x) {
        for (int k = 0; k < count; ++k) {
            sums[k] = (sums[k] - rows[k][x - 3]) + rows[k][x + 2];
        }
        use(x, sums);
    }
}

static StatusCode hipass5x5RowsFirst(const float* src, int64_t srcStep, float* dst, int64_t dstStep,
                                     RegionSize size) {
    Scratch<float> totals(size.width);
    if (!totals) {
        return vekStsMemAllocErr;
    }
    auto in = [&](int64_t y) { return elements(rowAt(src, srcStep, y)); };
    auto out = [&](int64_t y) { return elements(rowAt(dst, dstStep, y)); };
    sumAlongRows<5>({in(-2), in(-1), in(0), in(1), in(2)}, size.width, [&](int64_t x, const float* sums) {
        totals[x] = (((sums[0] + sums[1]) + sums[2]) + sums[3]) + sums[4];
        out(0)[x] = in(0)[x] * 25 - totals[x];
    });
    int64_t y = 1;
    for (; y + 1 < size.height; y += 2) {
        sumAlongRows<4>({in(y - 3), in(y + 2), in(y - 2), in(y + 3)}, size.width,
                        [&](int64_t x, const float* sums) {
                            totals[x] = (totals[x] - sums[0]) + sums[1];
                            out(y)[x] = in(y)[x] * 25 - totals[x];
                            totals[x] = (totals[x] - sums[2]) + sums[3];
                            out(y + 1)[x] = in(y + 1)[x] * 25 - totals[x];
                        });
    }
    for (; y < size.height; ++y) {
        sumAlongRows<2>({in(y - 3), in(y + 2)}, size.width, [&](int64_t x, const float* sums) {
            totals[x] = (totals[x] - sums[0]) + sums[1];
            out(y)[x] = in(y)[x] * 25 - totals[x];
        });
    }
    return vekStsNoErr;
}

// 25 times the pixel less the sum of all, which runs down the image.
static StatusCode hipass5x5(const float* src, int64_t srcStep, float* dst, int64_t dstStep, RegionSize size) {
    const int64_t width = size.width;
    if constexpr (rowsFirst) {
        return hipass5x5RowsFirst(src, srcStep, dst, dstStep, size);
    }
    Scratch<float> columns(width + 4); // from two pixels left of the region
    if (!columns) {
        return vekStsMemAllocErr;
    }
    auto row = [&](int64_t y) { return elements(rowAt(src, srcStep, y) - 2); };
    const auto *a = row(-2), *b = row(-1), *c = row(0), *d = row(1), *e = row(2);
#pragma GCC ivdep
    for (int64_t x = 0; x < width + 4; ++x) {
        columns[x] = (((a[x] + b[x]) + c[x]) + d[x]) + e[x];
    }
    for (int64_t y = 0; y < size.height; ++y) {
        if (y > 0) {
            const auto *leaving = row(y - 3), *entering = row(y + 2);
#pragma GCC ivdep
            for (int64_t x = 0; x < width + 4; ++x) {
                columns[x] = (columns[x] - leaving[x]) + entering[x];
            }
        }
        const auto* pixels = row(y) + 2;
        auto* out = elements(rowAt(dst, dstStep, y));
        const int64_t quads = width / 4 * 4;
        const float* s = columns.data();
#pragma GCC ivdep
        for (int64_t x = 0; x < quads; ++x) {
            out[x] = pixels[x] * 25 - (((s[x] + s[x + 4]) + (s[x + 1] + s[x + 2])) + s[x + 3]);
        }
        for (int64_t x = quads; x < width; ++x) {
            out[x] = pixels[x] * 25 - ((((s[x] + s[x + 1]) + s[x + 2]) + s[x + 3]) + s[x + 4]);
        }
    }
    return vekStsNoErr;
}

// ---- Exports ----------------------------------------------------------------------------------------------

template <SumRows rows, class Along, class Down>
static StatusCode edges(const float* pSrc, int32_t srcStep, float* pDst, int32_t dstStep, RegionSize roiSize,
                        Along along, Down down) {
    return checkedFilter<1, 3, rows>(pSrc, srcStep, pDst, dstStep, roiSize, 33, [=](auto... image) {
        if constexpr (rowsFirst)
            return filter3x3(image..., along, down);
        else
            return filter3x3(image..., down, along);
    });
}

StatusCode vekiFilterPrewittHoriz_32f_C1R(const float* pSrc, int32_t srcStep, float* pDst, int32_t dstStep,
                                          RegionSize roiSize) {
    return edges<twoRows>(pSrc, srcStep, pDst, dstStep, roiSize, smooth111, lastLessFirst);
}
StatusCode vekiFilterPrewittVert_32f_C1R(const float* pSrc, int32_t srcStep, float* pDst, int32_t dstStep,
                                         RegionSize roiSize) {
    return edges<oneRow>(pSrc, srcStep, pDst, dstStep, roiSize, firstLessLast, smooth111);
}
StatusCode vekiFilterSobelHoriz_32f_C1R(const float* pSrc, int32_t srcStep, float* pDst, int32_t dstStep,
                                        RegionSize roiSize) {
    return edges<twoRows>(pSrc, srcStep, pDst, dstStep, roiSize, Smooth121(), lastLessFirst);
}
StatusCode vekiFilterSobelVert_32f_C1R(const float* pSrc, int32_t srcStep, float* pDst, int32_t dstStep,
                                       RegionSize roiSize) {
    return edges<oneRow>(pSrc, srcStep, pDst, dstStep, roiSize, firstLessLast, Smooth121());
}
StatusCode vekiFilterGauss_32f_C1R(const float* pSrc, int32_t srcStep, float* pDst, int32_t dstStep,
                                   RegionSize roiSize, int32_t mask) {
    if (mask == 55)
        return checkedFilter<1, 5, ringOfRows>(pSrc, srcStep, pDst, dstStep, roiSize, mask,
                                               filter5x5<Gauss5x5>);
    return checkedFilter<1, 3, oneRow>(pSrc, srcStep, pDst, dstStep, roiSize, mask, [](auto... image) {
        return filter3x3(image..., Smooth121(), [](auto order, float a, float b, float c, float) {
            return Smooth121()(order, a, b, c) * 0.0625f;
        });
    });
}
static StatusCode hipass3x3(const float* src, int64_t srcStep, float* dst, int64_t dstStep, RegionSize size) {
    return filter3x3(src, srcStep, dst, dstStep, size, smooth111,
                     [](auto, float a, float b, float c, float pixel) { return pixel * 9 - a - b - c; });
}
StatusCode vekiFilterHipass_32f_C1R(const float* pSrc, int32_t srcStep, float* pDst, int32_t dstStep,
                                    RegionSize roiSize, int32_t mask) {
    if (mask == 55)
        return checkedFilter<1, 5, oneRow>(pSrc, srcStep, pDst, dstStep, roiSize, mask, hipass5x5);
    return checkedFilter<1, 3, oneRow>(pSrc, srcStep, pDst, dstStep, roiSize, mask, hipass3x3);
}
StatusCode vekiFilterLaplace_32f_C1R(const float* pSrc, int32_t srcStep, float* pDst, int32_t dstStep,
                                     RegionSize roiSize, int32_t mask) {
    if (mask == 55)
        return checkedFilter<1, 5, ringOfRows>(pSrc, srcStep, pDst, dstStep, roiSize, mask,
                                               filter5x5<Laplace5x5>);
    return checkedFilter<1, 3, oneRow>(pSrc, srcStep, pDst, dstStep, roiSize, mask, hipass3x3);
}

} // namespace zelto::LEVEL
