// The Fourier transform of lines of real values. The spectrum of n values takes the place of the line: point
// 0, then the real and the imaginary parts of points 1 to n / 2 - 1, then point n / 2.
#pragma once

#include "image/transform/fft_line.h"
#include "image/transform/image_lines.h"

namespace zelto::LEVEL {

// What is wrong with a spec's flag or with the orders of its sides. Hosts may rely on which of two errors
// they get: a wrong flag comes before an order from 28 to 30, but after any other wrong one.
template <class... Orders>
static inline StatusCode specError(int32_t flag, Orders... orders) {
    return errorIf(((orders < 0 || orders > 30) || ...), vekStsFftOrderErr)
               ?: errorIf(flag != 1 && flag != 2 && flag != 4 && flag != 8, vekStsFftFlagErr)
               ?: errorIf(((orders > 27) || ...), vekStsFftOrderErr);
}

// By what the flag has results multiplied, of transforms forward and back.
struct Scales {
    float scales[2];

    Scales(int32_t flag, double count) {
        const float root = flag == 4 ? float(1 / sqrt(count)) : 1;
        scales[0] = flag == 1 ? float(1 / count) : root;
        scales[1] = flag == 2 ? float(1 / count) : root;
    }
    float operator[](bool inverse) const { return scales[inverse]; }
};

// For lines of `length` values and of fewer, and for `points` complex ones and fewer; all are powers of two.
struct FourierTables {
    int64_t length;
    Point<float>* turns; // -i * e^(-2 pi i k / length) for k = 0 to half the length
    int64_t points;
    Factors* factors;

    FourierTables(Arena& arena, int64_t mostValues, int64_t mostPoints)
        : length(mostValues), turns(arena.take<Point<float>>(length / 2 + 1)), points(mostPoints),
          factors(arena.take<Factors>(factorRecords(points))) {}

    void fill() const {
        for (int64_t k = 0; k <= length / 2; ++k) {
            turns[k] = turned(turnBy(double(k) / double(length)), 2);
        }
        fillFactors(factors, points);
    }
};

// The transform of 1, 2 or 4 values, times scale.
template <bool inverse, class V>
[[gnu::always_inline]] inline void transformFew(V (&v)[4], int64_t length, float scale) {
    const V a = v[0], b = v[1], c = v[2], d = v[3];
    if (length == 2) {
        v[0] = a + b, v[1] = a - b;
    } else if (length == 4 && inverse) {
        const V even = a + d, odd = a - d;
        v[0] = even + 2 * b, v[1] = odd - 2 * c, v[2] = even - 2 * b, v[3] = odd + 2 * c;
    } else if (length == 4) {
        const V even = a + c, odd = b + d;
        v[0] = even + odd, v[1] = a - c, v[2] = d - b, v[3] = even - odd;
    }
    for (V& value : v) {
        value *= scale;
    }
}

// The same of 8, half of them in v and half in w. What longer lines do would take twice as long.
template <bool inverse, class V>
[[gnu::always_inline]] inline void transformEight(V (&v)[4], V (&w)[4], float scale) {
    if (inverse) {
        const Point<V> a = {v[1], v[2]}, b = {w[1], -w[2]}, sum = a + b, difference = turned(b - a, 3);
        V even[4] = {v[0] + w[3], sum.re, sum.im, 2 * v[3]};
        V odd[4] = {v[0] - w[3], difference.re, difference.im, -2 * w[0]};
        transformFew<inverse>(even, 4, scale);
        transformFew<inverse>(odd, 4, scale);
        v[0] = even[0], v[1] = odd[0], v[2] = even[1], v[3] = odd[1];
        w[0] = even[2], w[1] = odd[2], w[2] = even[3], w[3] = odd[3];
    } else {
        V even[4] = {v[0], v[2], w[0], w[2]}, odd[4] = {v[1], v[3], w[1], w[3]};
        transformFew<inverse>(even, 4, scale);
        transformFew<inverse>(odd, 4, scale);
        const Point<V> a = {even[1], even[2]}, b = turned(Point<V>{odd[1], odd[2]}, 1);
        v[0] = even[0] + odd[0], v[1] = a.re + b.re, v[2] = a.im + b.im, v[3] = even[3];
        w[0] = -odd[3], w[1] = a.re - b.re, w[2] = b.im - a.im, w[3] = even[0] - odd[0];
    }
}

// Points k and points - k of the transform of complex points that are the pairs of a real line become
// values k and points - k of the line's own transform, times scale, or the other way round. turn is
// -i * e^(-pi i k / points).
template <bool inverse, class V, class Turn>
[[gnu::always_inline]] inline void combineMirrored(Point<V>& a, Point<V>& b, Turn turn, float scale) {
    const float factor = inverse ? scale : scale / 2;
    const Point<V> sum = {(a.re + b.re) * factor, (a.im - b.im) * factor};
    const Point<V> difference =
        Point<V>{a.re - b.re, a.im + b.im} * Turn{turn.re * factor, turn.im * (inverse ? -factor : factor)};
    a = sum + difference;
    b = {sum.re - difference.re, difference.im - sum.im};
}

// From values to their spectrum, and back: neighbouring values are the parts of a complex point.
template <class V, class Load, class Store>
[[gnu::always_inline]] inline void valuesToSpectrum(Point<V>* z, int64_t length, float scale,
                                                    const FourierTables& tables, Load load, Store store) {
    const int64_t points = length / 2, stride = tables.length / length;
    ReversedCounter place(points);
    for (int64_t i = 0; i < points; i += 2) {
        V v[4];
        load(2 * i, v, 4);
        z[place] = {v[0], v[1]};
        z[place + points / 2] = {v[2], v[3]};
        ++place, ++place;
    }
    transformInPlace(z, points, tables.factors);
    V first[4] = {(z[0].re + z[0].im) * scale}, last[4] = {(z[0].re - z[0].im) * scale};
    store(0, first, 1);
    store(length - 1, last, 1);
    for (int64_t k = 1; k < points / 2; k += 2) {
        Point<V> a = z[k], b = z[k + 1], c = z[points - k - 1], d = z[points - k];
        combineMirrored<false>(a, d, tables.turns[k * stride], scale);
        combineMirrored<false>(b, c, tables.turns[(k + 1) * stride], scale);
        V low[4] = {a.re, a.im, b.re, b.im}, high[4] = {c.re, c.im, d.re, d.im};
        store(2 * k - 1, low, 4);
        store(length - 2 * k - 3, high, 4);
    }
}

template <class V, class Load, class Store>
[[gnu::always_inline]] inline void spectrumToValues(Point<V>* z, int64_t length, float scale,
                                                    const FourierTables& tables, Load load, Store store) {
    const int64_t points = length / 2, stride = tables.length / length;
    V v[4], w[4];
    load(0, v, 1);
    load(length - 1, w, 1);
    z[0] = {(v[0] - w[0]) * scale, (v[0] + w[0]) * scale};
    ReversedCounter place(points);
    for (int64_t k = 1; k < points / 2; k += 2) {
        load(2 * k - 1, v, 4);
        load(length - 2 * k - 3, w, 4);
        Point<V> a = {v[0], v[1]}, b = {v[2], v[3]}, c = {w[0], w[1]}, d = {w[2], w[3]};
        combineMirrored<true>(a, d, tables.turns[k * stride], scale);
        combineMirrored<true>(b, c, tables.turns[(k + 1) * stride], scale);
        z[place + points / 2] = swapped(a);
        z[points - 1 - place] = swapped(d);
        z[points / 2 - 1 - place] = swapped(c);
        ++place, ++place;
        z[place] = swapped(b);
    }
    transformInPlace(z, points, tables.factors);
    for (int64_t i = 0; i < points; i += 2) {
        V values[4] = {z[i].im, z[i].re, z[i + 1].im, z[i + 1].re};
        store(2 * i, values, 4);
    }
}

// The transform of as many lines as V has lanes, times scale, forward or back. load(x, v, count) and
// store(x, v, count) move up to four values from x on. z has room for half as many points.
template <bool inverse, class V, class Load, class Store>
[[gnu::always_inline]] inline void transformReal(Point<V>* z, int64_t length, float scale,
                                                 const FourierTables& tables, Load load, Store store) {
    if (length < 8) {
        V v[4] = {};
        load(0, v, int(length));
        transformFew<inverse>(v, length, scale);
        store(0, v, int(length));
    } else if (length == 8) {
        V v[4], w[4];
        load(0, v, 4);
        load(4, w, 4);
        transformEight<inverse>(v, w, scale);
        store(0, v, 4);
        store(4, w, 4);
    } else if (inverse) {
        spectrumToValues(z, length, scale, tables, load, store);
    } else {
        valuesToSpectrum(z, length, scale, tables, load, store);
    }
}

// The same for a single line. work has room for it.
template <bool inverse>
static void transformRealLine(const float* src, float* dst, Point<float>* work, float scale,
                              const LineTables& line, const FourierTables& tables) {
    if (!line.lanes) {
        forRowsAsLanes<f32x4, C1>({src, 0, dst, 0, tables.length, 1}, [&](auto load, auto store) {
            Point<f32x4> few[8];
            transformReal<inverse>(few, tables.length, scale, tables, load, store);
        });
        return;
    }
    const int64_t points = line.points;
    line.withVector([&]<class V>(V) {
        constexpr int lanes = lanesOf<V>;
        auto* z = reinterpret_cast<Point<V>*>(work);
        // Point k lies 2k behind `from` and `to`, which may be one apart: a packed spectrum leaves out the
        // second value. By reference, scale would be read again after every store.
        auto combine = [=](const float* from, float* to) {
            Point<V> next = loadPoints<V>(from + 2);
            for (int64_t k = 1; k < points / 2; k += lanes) {
                const int64_t mirrored = points - k - lanes + 1;
                Point<V> a = next, b = reversed(loadPoints<V>(from + 2 * mirrored));
                next = loadPoints<V>(from + 2 * (k + lanes));
                combineMirrored<inverse>(a, b, loadPoints<V>(tables.turns + k), scale);
                storePoints(to + 2 * k, a);
                storePoints(to + 2 * mirrored, reversed(b));
            }
        };
        auto putEnds = [&](float a, float b, int64_t last) {
            elements(dst)[0] = (a + b) * scale;
            elements(dst)[last] = (a - b) * scale;
        };
        if (inverse) {
            const float first = elements(src)[0], last = elements(src)[2 * points - 1];
            combine(src - 1, dst);
            putEnds(first, last, 1);
            line.transform(
                z, [&] [[gnu::always_inline]] (int64_t k) { return swapped(loadPoints<V>(dst + 2 * k)); });
            for (int64_t k = 0; k < points; k += lanes) {
                storePoints(dst + 2 * k, swapped(z[k / lanes]));
            }
        } else {
            line.transform(z, [&] [[gnu::always_inline]] (int64_t k) { return loadPoints<V>(src + 2 * k); });
            auto* const spectrum = reinterpret_cast<float*>(work);
            for (int64_t k = 0; k < points; k += lanes) {
                storePoints(spectrum + 2 * k, Point<V>(z[k / lanes]));
            }
            combine(spectrum, dst - 1);
            putEnds(work->re, work->im, 2 * points - 1);
        }
    });
}

} // namespace zelto::LEVEL
