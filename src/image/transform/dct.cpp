// The two-dimensional cosine transform of images of any size: y[k] = s(k) * sum of x[j] * cos(pi (2j + 1) k /
// 2n) for rows, then columns, s(0) = sqrt(1 / n), s(k) = sqrt(2 / n).
#include "image/transform/fourier.h"
#include "image/transform/lines.h"
#include "level/objects.h"

#include <utility>

namespace zelto::LEVEL {

// For lines of one length. The Fourier transform behind that of the cosines is a convolution of more points
// if the length has prime factors above 7.
struct CosineTables {
    int64_t length, points;
    Complex<float>* rotations;
    Complex<float>*chirp, *filter; // of a convolution
    Factors* factors;
    int32_t* order;

    CosineTables(TableMemory& memory, int64_t n)
        : length(n), points(pointsFor(n)), rotations(memory.take<Complex<float>>(n / 2 + 1)),
          chirp(memory.take<Complex<float>>(isConvolution() ? n : 0)),
          filter(memory.take<Complex<float>>(isConvolution() ? points : 0)),
          factors(memory.take<Factors>(factorRecords(points))), order(memory.take<int32_t>(points)) {}

    static int64_t pointsFor(int64_t n) {
        if (isSmooth(n)) {
            return n;
        }
        int64_t enough = 2 * n;
        while (!isSmooth(enough)) {
            ++enough;
        }
        return enough;
    }
    // Whether n has no prime factor above 7.
    static bool isSmooth(int64_t n) { return n == 1 || (partsOf(n) && isSmooth(n / partsOf(n))); }
    bool isConvolution() const { return points != length; }

    void fill() const {
        const double n = double(length);
        for (int64_t k = 0; k <= length / 2; ++k) {
            const double scale = sqrt((k ? 0.5 : 0.25) / n), angle = std::numbers::pi * double(k) / (2 * n);
            rotations[k] = {float(scale * cos(angle)), float(scale * sin(angle))};
        }
        fillFactors(factors, points);
        fillOrder(order, points);
        if (isConvolution()) {
            for (int64_t k = 0; k < length; ++k) {
                chirp[k] = turnBy(double(k * k % (2 * length)) / (2 * n));
            }
            for (int64_t i = 0; i < points; ++i) {
                const int64_t k = min(int64_t(order[i]), points - order[i]);
                filter[i] = k < length ? Complex<float>{chirp[k].re, -chirp[k].im} * (1 / float(points))
                                       : Complex<float>{0, 0};
            }
            transformAnyInPlace(filter, points, factors);
        }
    }
};

// The Fourier transform of z as a convolution: jk = (j^2 + k^2 - (k - j)^2) / 2.
template <class V>
static void convolve(Complex<V>* z, const CosineTables& tables) {
    const int64_t length = tables.length, points = tables.points;
    Complex<V>* other = z + points;
    for (int64_t i = 0; i < points; ++i) {
        const int64_t j = tables.order[i];
        other[i] = j < length ? z[j] * tables.chirp[j] : Complex<V>{};
    }
    transformAnyInPlace(other, points, tables.factors);
    for (int64_t i = 0; i < points; ++i) {
        const int64_t k = tables.order[i];
        z[i] = swapped(other[k] * tables.filter[k]);
    }
    transformAnyInPlace(z, points, tables.factors);
    for (int64_t k = 0; k < length; ++k) {
        z[k] = swapped(z[k]) * tables.chirp[k];
    }
}

// Transforms `count` columns, two vectors at a time: the real and the imaginary parts of points. z has room
// for twice tables.points of each pair.
template <Layout layout, class V>
[[gnu::flatten]] static void transformColumns(const Region<float>& region, const CosineTables& tables,
                                              Complex<V>* z) {
    constexpr int lanes = lanesOf<V>;
    const int64_t length = tables.length, stride = 2 * tables.points;
    auto eachPair = [&](auto body) {
        int64_t x = 0;
        Complex<V>* points = z;
        for (; x <= region.width - 2 * lanes; x += 2 * lanes, points += stride) {
            body(points, x, AllLanes<V>(), AllLanes<V>());
        }
        if (x < region.width) {
            const int left = int(region.width - x), low = min(left, lanes);
            body(points, x, FirstLanes<V>{low}, FirstLanes<V>{left - low});
        }
    };
    for (int64_t i = 0; i < length; ++i) {
        // The even values, then the odd ones backwards: their transform is that of the cosines but for a
        // rotation.
        const int64_t j = tables.isConvolution() ? i : tables.order[i];
        const float* from = region.srcRow(2 * j < length ? 2 * j : 2 * (length - j) - 1);
        eachPair([&](Complex<V>* points, int64_t x, auto low, auto high) {
            points[i] = {low.load(from + x), high.load(from + x + lanes)};
        });
    }
    eachPair([&](Complex<V>* points, auto...) {
        if (tables.isConvolution()) {
            convolve(points, tables);
        } else {
            transformAnyInPlace(points, length, tables.factors);
        }
    });
    for (int64_t k = 0; k <= length / 2; ++k) {
        const int64_t mirrored = k ? length - k : 0;
        const Complex<float> by = tables.rotations[k];
        eachPair([&](const Complex<V>* points, int64_t x, auto low, auto high) {
            auto put = [&](int64_t y, Complex<V> values) {
                float* to = region.dstRow(y) + x;
                storePixels<layout>(to, V(values.re), low);
                storePixels<layout>(to + lanes, V(values.im), high);
            };
            // Twice the parts of the columns' own transforms.
            const Complex<V> a = points[k], b = points[mirrored];
            const Complex<V> re = a + b, im = {a.im - b.im, b.re - a.re};
            put(mirrored, re * by.im - im * by.re);
            put(k, re * by.re + im * by.im);
        });
    }
}

// ---- Blocks of 8 x 8 pixels, whose rounding is fixed ----

template <class V>
[[gnu::always_inline]] inline void sumsAndDifferences(V* v) {
    for (int k = 0; k < 4; ++k) {
        const V a = v[k], b = v[7 - k];
        v[k] = a + b;
        v[7 - k] = a - b;
    }
    std::swap(v[4], v[7]);
    std::swap(v[5], v[6]);
}

// The cosines of the sums and differences, but for a factor for each.
template <class V>
[[gnu::always_inline]] inline void unscaledCosines(V* v) {
    const V sum = v[0] + v[3], middle = v[1] + v[2], outer = v[0] - v[3];
    const V half = ((v[1] - v[2]) + outer) * 0.70710677f;
    const V t = (v[5] + v[6]) * 0.76536685f, w = v[4] * 1.0823922f;
    const V p = v[4] + v[5], q = v[6] + v[7], low = 0.41421357f * q + p, high = q - p * 0.41421357f;
    v[0] = sum + middle, v[4] = sum - middle, v[2] = outer + half, v[6] = outer - half;
    v[1] = (t + w) + low, v[7] = (t + w) - low, v[3] = (w - t) - high, v[5] = (w - t) + high;
}

template <Layout layout>
static void transformBlock(const Region<float>& region) {
    const Region<float> result = {region.dst, region.dstStep, region.dst, region.dstStep, region.width, 8};
    auto first = [](FloatVector* v) { sumsAndDifferences(v); };
    auto second = [](FloatVector* v) { unscaledCosines(v); };
    auto rows = [](const Region<float>& lines, auto... steps) {
        forEachRows<FloatVector, layout>(lines, [&](auto load, auto store) {
            FloatVector v[2][4];
            load(0, v[0], 4);
            load(4, v[1], 4);
            (steps(v[0]), ...);
            store(0, v[0], 4);
            store(4, v[1], 4);
        });
    };
    auto columns = [&] {
        for (int64_t x = 0; x < region.width; x += floatLanes) {
            FloatVector v[8];
            for (int y = 0; y < 8; ++y) {
                v[y] = load<FloatVector>(result.srcRow(y) + x);
            }
            first(v);
            second(v);
            for (int y = 0; y < 8; ++y) {
                storePixels<layout>(result.dstRow(y) + x, v[y]);
            }
        }
    };
    if (targetLevel == levelMx) {
        rows(region, first);
        columns();
        rows(result, second);
    } else {
        rows(region, first, second);
        columns();
    }
    // The factors are cos(pi / 8) / (4 cos(k pi / 16)), but 1 / sqrt(8) for k = 0 and 4 and 1 / (4 cos(k pi /
    // 16)) for 2 and 6.
    constexpr double factors[] = {0.3535533905932738, 0.23549485064953565, 0.2705980500730985,
                                  0.2777851165098011, 0.3535533905932738,  0.41573480615127256,
                                  0.6532814824381882, 1.1839125628626885};
    for (int y = 0; y < 8; ++y) {
        auto* row = elements(result.dstRow(y));
        for (int x = 0; x < region.width; ++x) {
            if (!layout.keepsAlpha || x % 4 != 3) {
                row[x] = row[x] * float(factors[y] * factors[x / layout.channels]);
            }
        }
    }
}

struct ImageDct : ImageDctSpec {
    RegionSize size;
    CosineTables rows, columns;

    ImageDct(TableMemory& memory, RegionSize roiSize)
        : ImageDctSpec{imageDctKind}, size(roiSize), rows(memory, size.width), columns(memory, size.height) {}
};

template <Layout layout>
static StatusCode transformImage(const float* pSrc, int32_t srcStep, float* pDst, int32_t dstStep,
                                 const ImageDctSpec* pSpec) {
    if (StatusCode error = nullError(pSpec) ?: kindError(pSpec, imageDctKind) ?: nullError(pSrc, pDst)
                                            ?: stepError(srcStep, dstStep)) {
        return error;
    }
    using V = FloatVector;
    const auto& dct = *static_cast<const ImageDct*>(pSpec);
    const RegionSize size = dct.size;
    const int64_t width = int64_t(size.width) * layout.channels;
    const Region<float> region = {pSrc, srcStep, pDst, dstStep, width, size.height};
    if (size.width == 8 && size.height == 8) {
        transformBlock<layout>(region);
        return vekStsNoErr;
    }
    constexpr int64_t floats = 2 * lanesOf<V>, rowsAtOnce = floats / layout.channels;
    const int64_t strip = min(width, 4 * floats), pairs = (strip + floats - 1) / floats;
    const Scratch<Complex<V>> z(2 * max(dct.rows.points, dct.columns.points * pairs));
    const Scratch<float> block(size.width * floats); // for rows, which become columns
    if (!z || !block) {
        return vekStsMemAllocErr;
    }
    for (int64_t y = 0; y < size.height; y += rowsAtOnce) {
        Region<float> few = region.fromRow(y);
        few.height = min(few.height, rowsAtOnce);
        // Calls move for up to four values of each row in a vector and the place of the first ones in block.
        auto each = [&](auto move) {
            float* place = block.data();
            forEachRows<V, layout>(few, [&](auto load, auto store) {
                for (int64_t x = 0; x < size.width; x += 4) {
                    move(load, store, x, int(min(size.width - x, int64_t(4))), place + x * floats);
                }
                place += lanesOf<V>;
            });
            return place - block.data();
        };
        V v[4];
        const int64_t count = each([&](auto load, auto, int64_t x, int n, float* place) {
            load(x, v, n);
            for (int i = 0; i < n; ++i) {
                store(place + i * floats, v[i]);
            }
        });
        const int64_t step = floats * sizeof(float);
        transformColumns<C1>({block.data(), step, block.data(), step, count, size.width}, dct.rows, z.data());
        each([&](auto, auto store, int64_t x, int n, const float* place) {
            for (int i = 0; i < n; ++i) {
                v[i] = load<V>(place + i * floats);
            }
            store(x, v, n);
        });
    }
    const Region<float> result = {pDst, dstStep, pDst, dstStep, width, size.height};
    result.inStrips(
        strip, [&](const Region<float>& part) { transformColumns<layout>(part, dct.columns, z.data()); });
    return vekStsNoErr;
}

StatusCode vekiDCTFwd_32f_C1R(const float* pSrc, int32_t srcStep, float* pDst, int32_t dstStep,
                              const ImageDctSpec* pDCTSpec, uint8_t*) {
    return transformImage<C1>(pSrc, srcStep, pDst, dstStep, pDCTSpec);
}

StatusCode vekiDCTFwd_32f_AC4R(const float* pSrc, int32_t srcStep, float* pDst, int32_t dstStep,
                               const ImageDctSpec* pDCTSpec, uint8_t*) {
    return transformImage<AC4>(pSrc, srcStep, pDst, dstStep, pDCTSpec);
}

StatusCode vekiDCTFwdInitAlloc_32f(ImageDctSpec** ppDCTSpec, RegionSize roiSize, int32_t) {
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

StatusCode vekiDCTFwdFree_32f(ImageDctSpec* pDCTSpec) {
    return freeObject(pDCTSpec, imageDctKind);
}

} // namespace zelto::LEVEL
