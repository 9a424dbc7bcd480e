// The Fourier transform of a single line. Its first pass makes as many lines of it as a vector has lanes.
// From there on these are transformed side by side, like the lines of an image.
#pragma once

#include "image/transform/fft_complex.h"
#include "level/objects.h"

namespace zelto::LEVEL {

// As many points as V has lanes, from and to pairs of floats. Lane i holds point laneOrder(i): so do the
// shuffles for 8 lanes that are fastest.
template <class V>
[[gnu::always_inline]] inline Point<V> loadPoints(const void* p) {
    const auto [re, im] = separate(load<V>(p), load<V>(static_cast<const V*>(p) + 1));
    return {re, im};
}

template <class V>
[[gnu::always_inline]] inline void storePoints(float* p, Point<V> z) {
    const auto [low, high] = interleave<V>(z.re, z.im);
    store(p, low);
    store(p + lanesOf<V>, high);
}

// The last point first.
template <class V>
[[gnu::always_inline]] inline Point<V> reversed(Point<V> z) {
    if constexpr (lanesOf<V> == 8) {
        return {__builtin_shufflevector(z.re, z.re, 7, 6, 5, 4, 3, 2, 1, 0),
                __builtin_shufflevector(z.im, z.im, 7, 6, 5, 4, 3, 2, 1, 0)};
    } else {
        return {__builtin_shufflevector(z.re, z.re, 3, 2, 1, 0),
                __builtin_shufflevector(z.im, z.im, 3, 2, 1, 0)};
    }
}

[[gnu::always_inline]] constexpr int laneOrder(int i, int lanes) {
    constexpr int order[] = {0, 1, 4, 5, 2, 3, 6, 7};
    return lanes == 8 ? order[i] : i;
}

// From the order of memory to that one, and back.
template <class V>
[[gnu::always_inline]] inline V inLaneOrder(V v) {
    if constexpr (sizeof(V) == 32) {
        return __builtin_shufflevector(v, v, 0, 1, 4, 5, 2, 3, 6, 7);
    } else {
        return v;
    }
}

// Rows of as many lanes as there are become columns.
template <class V>
[[gnu::always_inline]] inline void transposeAll(V (&v)[lanesOf<V>]) {
    if constexpr (lanesOf<V> == 4) {
        transpose(v);
    } else {
        V upper[4] = {v[0], v[1], v[2], v[3]}, lower[4] = {v[4], v[5], v[6], v[7]};
        transpose(upper);
        transpose(lower);
        for (int i = 0; i < 4; ++i) {
            v[i] = __builtin_shufflevector(upper[i], lower[i], 0, 1, 2, 3, 8, 9, 10, 11);
            v[4 + i] = __builtin_shufflevector(upper[i], lower[i], 4, 5, 6, 7, 12, 13, 14, 15);
        }
    }
}

// For a line that the lanes of a vector can share evenly, as many points each as there are lanes or more.
struct LineTables {
    int64_t points;
    int lanes; // 0 for any other line
    int64_t share, factorPoints;
    Factors* factors;
    int32_t* places;
    // The first pass turns its j-th result for point k by e^(-2 pi i j k / points), in two steps: by the
    // factor for the first point of a vector, and by turns[j] from there. For powers of two these factors are
    // in the table above: with one of their own, 2^27 points would need more than a block may have.
    Factors* firsts;
    Point<float> turns[8][8];

    // The factors will do for transforms of `most` points, too, a power of two.
    LineTables(Arena& arena, int64_t n, int64_t most = 1)
        : points(max(n, int64_t(1))), lanes(lanesFor(points)), share(points / max(lanes, 1)),
          factorPoints(max(most, 2 * share)), factors(arena.take<Factors>(factorRecords(factorPoints))),
          places(arena.take<int32_t>(share)),
          firsts(isPowerOfTwo(points) ? factors + share / max(lanes, 1) - 1
                                      : arena.take<Factors>(share / max(lanes, 1) + 1)) {}

    static int lanesFor(int64_t points) {
        auto fits = [=](int count) { return points % count == 0 && points >= count * count; };
        return fits(floatLanes) ? floatLanes : fits(4) ? 4 : 0;
    }

    void fill() {
        fillFactors(factors, isPowerOfTwo(points) ? factorPoints : share);
        forEachPlace(share, [&](int64_t place, int64_t point) { places[point] = int32_t(place); });
        for (int j = 1; j < lanes; ++j) {
            auto turn = [&](int64_t i) { return turnBy(double(i * j) / double(points)); };
            for (int i = 0; i < lanes; ++i) {
                turns[j][i] = turn(i);
            }
            for (int64_t i = 0; i < share; i += lanes) {
                firsts[i / lanes].factors[partAt(j, lanes) - 1] = turn(min(i, share - lanes));
            }
        }
    }

    // Calls body with a vector of as many lanes.
    template <class Body>
    [[gnu::always_inline]] void withVector(Body body) const {
        if (lanes == floatLanes) {
            body(FloatVector());
        } else {
            body(f32x4());
        }
    }

    // in(i) gives points i to i + lanes - 1 of the line; z[i / lanes] holds those of its transform.
    template <class V, class In>
    [[gnu::always_inline]] void transform(Point<V>* z, In in) const {
        constexpr int count = lanesOf<V>;
        for (int64_t i = 0; i < share; i += count) {
            const int64_t first = min(i, share - count); // the last vector may overlap the one before it
            const Point<float>* byFirst = firsts[i / count].factors;
            V re[count], im[count];
            butterfly<count, V>(
                [&] [[gnu::always_inline]] (int j) { return in(first + partAt(j, count) * share); },
                [&] [[gnu::always_inline]] (int j, Point<V> point) {
                    point = j ? point * (loadPoints<V>(turns[j]) * byFirst[partAt(j, count) - 1]) : point;
                    re[laneOrder(j, count)] = point.re;
                    im[laneOrder(j, count)] = point.im;
                });
            transposeAll(re);
            transposeAll(im);
            for (int k = 0; k < count; ++k) {
                z[places[first + laneOrder(k, count)]] = {re[k], im[k]};
            }
        }
        transformAnyInPlace(z, share, factors);
    }

    // The same where in(i) gives point i alone.
    template <class V, class In>
    [[gnu::always_inline]] void transformEach(Point<V>* z, In in) const {
        transform(z, [&] [[gnu::always_inline]] (int64_t first) {
            V re, im;
            for (int i = 0; i < lanesOf<V>; ++i) {
                const Point<float> point = in(first + laneOrder(i, lanesOf<V>));
                re[i] = point.re;
                im[i] = point.im;
            }
            return Point<V>{re, im};
        });
    }
};

} // namespace zelto::LEVEL
