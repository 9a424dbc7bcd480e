// The cosine transform of columns of any length n: y[k] = s(k) * sum of x[j] * cos(pi (2j + 1) k / 2n), s(0)
// = sqrt(1 / n), s(k) = sqrt(2 / n).
#pragma once

#include "image/transform/fft_line.h"
#include "image/transform/image_lines.h"

namespace zelto::LEVEL {

// For lines of one length, or for a single one. The Fourier transform behind that of the cosines is a
// convolution of more points if the length has prime factors above 7.
struct CosineTables {
    // Entries behind a table's end, for the last vector of a single line.
    static constexpr int64_t spare = floatLanes;

    int64_t length;
    bool isShared; // a single line that the lanes of a vector share evenly
    int64_t points;
    Point<float>* rotations;
    Point<float>*chirp, *filter; // of a convolution
    LineTables line;
    Factors* factors; // for lines side by side
    int32_t* order;

    CosineTables(Arena& arena, int64_t n, bool isSingle)
        : length(n), isShared(isSingle && (!isSmooth(n) || LineTables::lanesFor(n))), points(enoughFor(n)),
          rotations(arena.take<Point<float>>(n + spare)),
          chirp(arena.take<Point<float>>(isConvolution() ? n + spare : 0)),
          filter(arena.take<Point<float>>(isConvolution() ? points : 0)), line(arena, isShared ? points : 0),
          factors(arena.take<Factors>(isShared ? 0 : factorRecords(points))),
          order(arena.take<int32_t>(isShared ? 0 : points)) {}

    int64_t enoughFor(int64_t n) const {
        if (isSmooth(n)) {
            return n;
        }
        int64_t enough = 2 * n;
        // Eight lanes share multiples of 64. Four could do with 16, but take up to 1.6 times as long.
        while (!isSmooth(enough) || (isShared && enough % 64)) {
            ++enough;
        }
        return enough;
    }
    // Whether n has no prime factor above 7.
    static bool isSmooth(int64_t n) { return n == 1 || (partsOf(n) && isSmooth(n / partsOf(n))); }
    bool isConvolution() const { return points != length; }
    // The points to work on for so many pairs of vectors of columns. A convolution needs twice its own.
    int64_t room(int64_t pairs = 1) const { return (pairs + isConvolution()) * points; }
    // The same for the single line.
    int64_t lineRoom() const { return isShared ? room() : 4 * length / partsOf(length); }

    void fill() {
        const double n = double(length);
        for (int64_t k = 0; k < length + spare; ++k) {
            const double scale = sqrt((k ? 0.5 : 0.25) / n), angle = std::numbers::pi * double(k) / (2 * n);
            rotations[k] = {float(scale * cos(angle)), float(scale * sin(angle))};
        }
        if (isShared) {
            line.fill();
        } else {
            fillFactors(factors, points);
            forEachPlace(points, [&](int64_t place, int64_t point) { order[place] = int32_t(point); });
        }
        if (isConvolution()) {
            for (int64_t k = 0; k < length + spare; ++k) {
                chirp[k] = turnBy(double(k * k % (2 * length)) / (2 * n));
            }
            auto point = [&](int64_t i) {
                const int64_t k = min(i, points - i);
                return k < length ? Point<float>{chirp[k].re, -chirp[k].im} * (1 / float(points))
                                  : Point<float>{0, 0};
            };
            if (isShared) {
                line.withVector(
                    [&]<class V>(V) { line.transformEach(reinterpret_cast<Point<V>*>(filter), point); });
                return;
            }
            for (int64_t i = 0; i < points; ++i) {
                filter[i] = point(order[i]);
            }
            transformAnyInPlace(filter, points, factors);
        }
    }
};

// But for a rotation, the cosines are the Fourier transform of the even values and then the odd ones
// backwards. This is the place of the j-th of them.
[[gnu::always_inline]] inline int64_t evenFirst(int64_t j, int64_t length) {
    return 2 * j < length ? 2 * j : 2 * (length - j) - 1;
}

// The Fourier transform of z as a convolution: jk = (j^2 + k^2 - (k - j)^2) / 2.
template <class V>
static void convolve(Point<V>* z, Point<V>* other, const CosineTables& tables) {
    const int64_t length = tables.length, points = tables.points;
    for (int64_t i = 0; i < points; ++i) {
        const int64_t j = tables.order[i];
        other[i] = j < length ? z[j] * tables.chirp[j] : Point<V>{};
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

// Two vectors of columns at a time: the real and the imaginary parts of points. Columns have two pixels or
// more; z has tables.room for all of these pairs.
template <Layout layout, class V>
static void transformCosineColumns(const Region<float>& region, const CosineTables& tables, Point<V>* z) {
    constexpr int lanes = lanesOf<V>;
    const int64_t length = tables.length, stride = tables.points;
    Point<V>* const other = z; // for convolutions
    z += tables.room(0);
    auto eachPair = [&] [[gnu::always_inline]] (auto body) {
        int64_t x = 0;
        Point<V>* points = z;
        for (; x <= region.width - 2 * lanes; x += 2 * lanes, points += stride) {
            body(points, x, AllLanes<V>(), AllLanes<V>());
        }
        if (x < region.width) {
            const int left = int(region.width - x), low = min(left, lanes);
            body(points, x, FirstLanes<V>{low}, FirstLanes<V>{left - low});
        }
    };
    for (int64_t i = 0; i < length; ++i) {
        const float* from = region.srcRow(evenFirst(tables.isConvolution() ? i : tables.order[i], length));
        eachPair([&] [[gnu::always_inline]] (auto* points, int64_t x, auto low, auto high) {
            points[i] = {loadByLayout<layout, V>(from + x, low),
                         loadByLayout<layout, V>(from + x + lanes, high)};
        });
    }
    eachPair([&](Point<V>* points, auto...) {
        if (tables.isConvolution()) {
            convolve(points, other, tables);
        } else {
            transformAnyInPlace(points, length, tables.factors);
        }
    });
    for (int64_t k = 0; k <= length / 2; ++k) {
        const int64_t mirrored = k ? length - k : 0;
        const Point<float> by = tables.rotations[k];
        eachPair([&] [[gnu::always_inline]] (const Point<V>* points, int64_t x, auto low, auto high) {
            auto put = [&] [[gnu::always_inline]] (int64_t y, Point<V> values) {
                float* to = region.dstRow(y) + x;
                storeByLayout(to, V(values.re), layout, low);
                storeByLayout(to + lanes, V(values.im), layout, high);
            };
            // Twice the parts of the columns' own transforms.
            const Point<V> a = points[k], b = points[mirrored];
            const Point<V> re = a + b, im = {a.im - b.im, b.re - a.re};
            put(mirrored, re * by.im - im * by.re);
            put(k, re * by.re + im * by.im);
        });
    }
}

// Transforms a single line by the parts that its last pass joins. They go side by side: four as the real
// parts of points, up to three more as the imaginary ones.
static void transformCosineParts(const float* src, float* dst, Point<f32x4>* z, const CosineTables& tables) {
    const int64_t length = tables.length;
    withConstant<2, 3, 5, 7>(partsOf(length), [&] [[gnu::always_inline]] (auto parts) {
        const int64_t n = length / parts;
        for (int64_t i = 0; i < n; ++i) {
            auto value = [&](int j) {
                return j < parts ? elements(src)[evenFirst(tables.order[i] + j, length)].value : 0;
            };
            z[i] = {f32x4{value(0), value(1), value(2), value(3)},
                    f32x4{value(4), value(5), value(6), value(7)}};
        }
        transformAnyInPlace(z, n, tables.factors);
        for (int64_t k = 0; k <= n / 2; ++k) {
            // Twice the columns' own transforms.
            const Point<f32x4> a = z[k], b = z[k ? n - k : 0];
            const Point<f32x4> columns[] = {{a.re + b.re, a.im - b.im}, {a.im + b.im, b.re - a.re}};
            const Factors& record = factorsOf(tables.factors, n)[k];
            butterfly<parts, float>(
                [&] [[gnu::always_inline]] (int j) {
                    const Point<f32x4>& four = columns[j / 4];
                    const Point<float> point = {four.re[j % 4], four.im[j % 4]};
                    return j ? point * record.factors[j - 1] : point;
                },
                [&] [[gnu::always_inline]] (int j, Point<float> point) {
                    const int64_t i = k + j * n;
                    const Point<float> by = tables.rotations[i];
                    elements(dst)[i ? length - i : 0] = point.re * by.im - point.im * by.re;
                    elements(dst)[i] = point.re * by.re + point.im * by.im;
                });
        }
    });
}

// Transforms a single line. work has tables.lineRoom.
static void transformCosineLine(const float* src, float* dst, Point<float>* work,
                                const CosineTables& tables) {
    const int64_t length = tables.length;
    if (length == 1) { // as it is, whatever it is
        elements(dst)[0] = elements(src)[0];
        return;
    }
    if (!tables.isShared) {
        transformCosineParts(src, dst, reinterpret_cast<Point<f32x4>*>(work), tables);
        return;
    }
    const LineTables& line = tables.line;
    auto value = [&](int64_t j) { return elements(src)[evenFirst(j, length)].value; };
    line.withVector([&]<class V>(V) {
        constexpr int lanes = lanesOf<V>;
        auto* z = reinterpret_cast<Point<V>*>(work);
        if (tables.isConvolution()) {
            Point<V>* other = z + line.points / lanes;
            line.transformEach(other, [&] [[gnu::always_inline]] (int64_t j) {
                return j < length ? tables.chirp[j] * value(j) : Point<float>{0, 0};
            });
            const auto* filter = reinterpret_cast<const Point<V>*>(tables.filter);
            line.transform(z, [&] [[gnu::always_inline]] (int64_t k) {
                return swapped(other[k / lanes] * filter[k / lanes]);
            });
            for (int64_t k = 0; k < length; k += lanes) {
                z[k / lanes] = swapped(z[k / lanes]) * loadPoints<V>(tables.chirp + k);
            }
        } else {
            line.transformEach(z, [&] [[gnu::always_inline]] (int64_t j) {
                return Point<float>{value(j), 0};
            });
        }
        forEachVector<V>(length, [&](int64_t k, auto some) {
            const Point<V> point = z[k / lanes], by = loadPoints<V>(tables.rotations + k);
            some.store(dst + k, inLaneOrder((point.re * by.re + point.im * by.im) * 2));
        });
    });
}

} // namespace zelto::LEVEL
