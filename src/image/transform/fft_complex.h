// The discrete Fourier transform of as many lines at a time as a vector has lanes: nothing is moved between
// lanes, so that rows, columns and interleaved channels differ only in how they are loaded and stored.
#pragma once

#include "level/constants.h"
#include "simd/vector.h"

#include <cmath>
#include <numbers>

namespace zelto::LEVEL {

// The small functions that passes are made of have to be inlined, and early: left to the compiler they cost a
// tenth of the speed.

// A complex point of every line, at any address.
template <class V>
struct [[gnu::packed, gnu::may_alias]] Point {
    V re, im;
};

template <class V>
[[gnu::always_inline]] inline Point<V> operator+(Point<V> a, Point<V> b) {
    return {a.re + b.re, a.im + b.im};
}

template <class V>
[[gnu::always_inline]] inline Point<V> operator-(Point<V> a, Point<V> b) {
    return {a.re - b.re, a.im - b.im};
}

template <class V>
[[gnu::always_inline]] inline Point<V> operator*(Point<V> a, float b) {
    return {a.re * b, a.im * b};
}

template <class V, class W>
[[gnu::always_inline]] inline Point<V> operator*(Point<V> a, Point<W> b) {
    return {a.re * b.re - a.im * b.im, a.im * b.re + a.re * b.im};
}

template <class V>
[[gnu::always_inline]] inline Point<V> swapped(Point<V> z) {
    return {z.im, z.re};
}

// Transforms back are those forward of points whose parts are swapped, swapped again.
template <bool inverse, class V>
[[gnu::always_inline]] inline Point<V> swappedIf(Point<V> z) {
    return inverse ? swapped(z) : z;
}

// z turned clockwise by 0 to 3 eighths of a circle.
template <class V>
[[gnu::always_inline]] inline Point<V> turned(Point<V> z, int eighths) {
    constexpr float half = 0.707106781f; // the square root of 1/2
    switch (eighths) {
    case 0:
        return z;
    case 1:
        return {(z.re + z.im) * half, (z.im - z.re) * half};
    case 2:
        return {z.im, -z.re};
    default:
        return {(z.im - z.re) * half, (z.re + z.im) * -half};
    }
}

// e^(-2 pi i part)
[[gnu::always_inline]] inline Point<float> turnBy(double part) {
    return {float(cos(2 * std::numbers::pi * part)), float(-sin(2 * std::numbers::pi * part))};
}

// The same for k / points and points = 3, 5 or 7, as constants.
[[gnu::always_inline]] constexpr Point<float> turnOf(int k, int points) {
    constexpr Point<float> turns[][3] = {
        {{-0.5f, -0.866025404f}},
        {{0.309016994f, -0.951056516f}, {-0.809016994f, -0.587785252f}},
        {{0.623489802f, -0.781831482f}, {-0.222520934f, -0.974927912f}, {-0.900968868f, -0.433883739f}}};
    k %= points;
    const bool mirrored = 2 * k > points;
    const Point<float> turn = turns[points / 2 - 1][(mirrored ? points - k : k) - 1];
    return {turn.re, mirrored ? -turn.im : turn.im};
}

// The transform of 1, 2, 4 or 8 points, which in(j) gives in bit-reversed order, or of 3, 5 or 7 in theirs.
// out(k, z) takes the results. Points are taken as late as possible, or there would be too few registers.
template <int points, class V, class In, class Out>
[[gnu::always_inline]] inline void butterfly(In in, Out out) {
    if constexpr (points == 1) {
        out(0, in(0));
    } else if constexpr (points % 2) {
        constexpr int half = points / 2;
        const Point<V> first = in(0);
        Point<V> total = first, sums[half], differences[half];
        for (int j = 1; j <= half; ++j) {
            const Point<V> a = in(j), b = in(points - j);
            sums[j - 1] = a + b;
            differences[j - 1] = {b.im - a.im, a.re - b.re};
            total = total + sums[j - 1];
        }
        out(0, total);
#pragma GCC unroll 3
        for (int k = 1; k <= half; ++k) {
            Point<V> even = first, odd = {};
#pragma GCC unroll 3
            for (int j = 1; j <= half; ++j) {
                const Point<float> turn = turnOf(j * k, points);
                even = even + sums[j - 1] * turn.re;
                odd = odd + differences[j - 1] * turn.im;
            }
            out(k, even + odd);
            out(points - k, even - odd);
        }
    } else {
        constexpr int half = points / 2;
        Point<V> even[half], odd[half];
        butterfly<half, V>(in, [&] [[gnu::always_inline]] (int k, Point<V> z) { even[k] = z; });
        butterfly<half, V>([&] [[gnu::always_inline]] (int j) { return in(half + j); },
                           [&] [[gnu::always_inline]] (int k, Point<V> z) { odd[k] = z; });
#pragma GCC unroll 4
        for (int k = 0; k < half; ++k) {
            const Point<V> z = turned(odd[k], 8 * k / points);
            out(k, even[k] + z);
            out(half + k, even[k] - z);
        }
    }
}

[[gnu::always_inline]] inline bool isPowerOfTwo(int64_t n) {
    return (n & (n - 1)) == 0;
}

// Counts from 0 to n - 1, n being a power of two, with the bits reversed.
class ReversedCounter {
public:
    explicit ReversedCounter(int64_t n) : last(n - 1) {}
    operator int64_t() const { return reversed; }
    void operator++() { reversed ^= last ^ last >> (__builtin_ctzll(++count) + 1); }

private:
    int64_t last, count = 0, reversed = 0;
};

// How many parts the last pass of a transform joins, 0 if the length has a prime factor above 7. For powers
// of two the first pass makes transforms of 8 points, or of half of them all.
[[gnu::always_inline]] inline int partsOf(int64_t points) {
    if (isPowerOfTwo(points)) {
        return int(points > 64 ? 8 : points > 8 ? points / 8 : 2);
    }
    return points % 5 == 0 ? 5 : points % 3 == 0 ? 3 : points % 7 == 0 ? 7 : 0;
}

// Which of them a pass takes as its j-th.
[[gnu::always_inline]] constexpr int partAt(int j, int parts) {
    constexpr int reversed[] = {0, 4, 2, 6, 1, 5, 3, 7};
    return parts % 2 ? j : reversed[j] * parts / 8;
}

// The factors for point k of a pass that joins parts of n points stand in record n - 1 + k, since n at least
// doubles from pass to pass. Passes that join 8, 4 and 2 parts need the first 7, 3 and 1 of the same record,
// so that one table serves all powers of two.
struct Factors {
    Point<float> factors[7];
};

[[gnu::always_inline]] inline const Factors* factorsOf(const Factors* table, int64_t n) {
    return table + n - 1;
}

[[gnu::always_inline]] inline int64_t factorRecords(int64_t points) {
    return 2 * points / partsOf(points);
}

// For transforms of `points` points and, if that is a power of two, of fewer.
static inline void fillFactors(Factors* table, int64_t points) {
    while (points > 1) {
        const int parts = partsOf(points), radix = parts % 2 ? parts : 8;
        const int64_t n = points / parts;
        for (int64_t k = 0; k < n; ++k) {
            for (int j = 1; j < radix; ++j) {
                table[n - 1 + k].factors[j - 1] = turnBy(double(partAt(j, radix) * k) / double(radix * n));
            }
        }
        points = parts % 2 ? n : points / 2;
    }
}

// Calls put(place, point) for every place with the point that the transforms in place expect there. For
// powers of two that is bit-reversed order.
template <class Put>
static void forEachPlace(int64_t points, Put put, int64_t place = 0, int64_t first = 0, int64_t step = 1) {
    if (points == 1) {
        put(place, first);
        return;
    }
    const int parts = partsOf(points);
    const int64_t n = points / parts;
    for (int j = 0; j < parts; ++j) {
        forEachPlace(n, put, place + j * n, first + partAt(j, parts) * step, parts * step);
    }
}

// Makes points k, k + n, k + 2n .. of the transform of `parts` parts with n points each from the same points
// of the parts.
template <int parts, class V, class Out>
[[gnu::always_inline]] inline void join(const Point<V>* z, int64_t k, int64_t n, const Factors* records,
                                        Out out) {
    butterfly<parts, V>(
        [&] [[gnu::always_inline]] (int j) { return j ? z[k + j * n] * records[k].factors[j - 1] : z[k]; },
        [&] [[gnu::always_inline]] (int j, Point<V> point) { out(k + j * n, point); });
}

// The transform of points in bit-reversed order, one part after the other: most passes run within the
// first-level cache.
template <class V, bool firstPass = true>
static void transformInPlace(Point<V>* z, int64_t points, const Factors* table) {
    auto put = [&] [[gnu::always_inline]] (int64_t i, Point<V> point) { z[i] = point; };
    if (points <= 8) {
        if (firstPass) {
            withConstant<1, 2, 4, 8>(points, [&] [[gnu::always_inline]] (auto few) {
                butterfly<few, V>([&] [[gnu::always_inline]] (int j) { return z[j]; }, put);
            });
        }
        return;
    }
    const int64_t parts = partsOf(points), n = points / parts;
    for (int64_t i = 0; i < points; i += n) {
        transformInPlace<V, firstPass>(z + i, n, table);
    }
    withConstant<2, 4, 8>(parts, [&] [[gnu::always_inline]] (auto constant) {
        for (int64_t k = 0; k < n; ++k) {
            join<constant>(z, k, n, factorsOf(table, n), put);
        }
    });
}

// The same for lengths that have prime factors 3, 5 and 7 too, in the order of forEachPlace.
template <class V>
static void transformAnyInPlace(Point<V>* z, int64_t points, const Factors* table) {
    if (isPowerOfTwo(points)) {
        transformInPlace(z, points, table);
        return;
    }
    const int parts = partsOf(points);
    const int64_t n = points / parts;
    for (int64_t i = 0; i < points; i += n) {
        transformAnyInPlace(z + i, n, table);
    }
    withConstant<3, 5, 7>(parts, [&] [[gnu::always_inline]] (auto constant) {
        for (int64_t k = 0; k < n; ++k) {
            join<constant>(z, k, n, factorsOf(table, n),
                           [&] [[gnu::always_inline]] (int64_t i, Point<V> point) { z[i] = point; });
        }
    });
}

// The forward transform of 2, 4, 8 .. points. Swapping the real and the imaginary parts before and after
// makes it the inverse. in(line, i) gives point i of a line, out(line, i, point) takes it. Each line has
// `points` points of z to work on.
template <class V, class In, class Out>
[[gnu::always_inline]] inline void transform(Point<V>* z, int lines, int64_t points, const Factors* table,
                                             In in, Out out) {
    if (points == 8) { // needn't pass through z
        for (int line = 0; line < lines; ++line) {
            butterfly<8, V>([&] [[gnu::always_inline]] (int j) { return in(line, partAt(j, 8)); },
                            [&] [[gnu::always_inline]] (int j, Point<V> point) { out(line, j, point); });
        }
        return;
    }
    withConstant<1, 2, 8>(points > 8 ? 8 : points / 2, [&] [[gnu::always_inline]] (auto few) {
        const int64_t count = points / few;
        ReversedCounter place(count);
        for (int64_t i = 0; i < count; ++i, ++place) {
            for (int line = 0; line < lines; ++line) {
                Point<V>* to = z + line * points + place * few;
                butterfly<few, V>(
                    [&] [[gnu::always_inline]] (int j) { return in(line, i + partAt(j, few) * count); },
                    [&] [[gnu::always_inline]] (int j, Point<V> point) { to[j] = point; });
            }
        }
    });
    const int64_t parts = partsOf(points), n = points / parts;
    for (int64_t i = 0; i < lines * points; i += n) {
        transformInPlace<V, false>(z + i, n, table);
    }
    withConstant<2, 4, 8>(parts, [&] [[gnu::always_inline]] (auto constant) {
        for (int64_t k = 0; k < n; ++k) {
            for (int line = 0; line < lines; ++line) {
                join<constant>(
                    z + line * points, k, n, factorsOf(table, n),
                    [&] [[gnu::always_inline]] (int64_t i, Point<V> point) { out(line, i, point); });
            }
        }
    });
}

} // namespace zelto::LEVEL
