// What transforms of complex points and the pieces of them share: the object behind a spec, and how points
// lie in memory.
#pragma once

#include "image/transform/fft_real.h"

namespace zelto::LEVEL {

struct Fft : FftSpec {
    int64_t length; // complex points or real values
    Scales scales;
    LineTables line;
    FourierTables tables; // of real values
    bool isAllocated = false;

    Fft(Arena& arena, ObjectKind fftKind, int32_t order, int32_t flag)
        : FftSpec{fftKind}, length(int64_t(1) << order), scales(flag, double(length)),
          line(isReal() ? LineTables(arena, length / 2) : LineTables(arena, length, length)),
          tables(arena, isReal() ? length : 1, 1) {}
    bool isReal() const { return kind == realFftKind; }
    void fill() {
        line.fill();
        tables.fill();
    }
    int64_t workBytes() const { return length * int64_t(isReal() ? sizeof(float) : sizeof(Point<float>)); }
};

// Complex points at any address, one or as many as V has lanes: pairs of floats,
template <class T>
struct Pairs {
    T* points;

    Point<float> get(int64_t i) const { return load<Point<float>>(points + 2 * i); }
    void put(int64_t i, Point<float> z) const { store(points + 2 * i, z); }
    template <class V>
    Point<V> getVector(int64_t i) const {
        return loadPoints<V>(points + 2 * i);
    }
    template <class V>
    void putVector(int64_t i, Point<V> z) const {
        storePoints(points + 2 * i, z);
    }
};

// ... two planes,
template <class T>
struct Planes {
    T *re, *im;

    Point<float> get(int64_t i) const { return {load<float>(re + i), load<float>(im + i)}; }
    void put(int64_t i, Point<float> z) const {
        store(re + i, z.re);
        store(im + i, z.im);
    }
    template <class V>
    Point<V> getVector(int64_t i) const {
        return {inLaneOrder(load<V>(re + i)), inLaneOrder(load<V>(im + i))};
    }
    template <class V>
    void putVector(int64_t i, Point<V> z) const {
        store(re + i, inLaneOrder(V(z.re)));
        store(im + i, inLaneOrder(V(z.im)));
    }
};

// ... or blocks of a vector of real parts and one of imaginary parts.
template <class T>
struct Blocks {
    T* points;

    template <class V>
    Point<V> getVector(int64_t i) const {
        return load<Point<V>>(points + 2 * i);
    }
    template <class V>
    void putVector(int64_t i, Point<V> z) const {
        store(points + 2 * i, z);
    }
};

// Moves each element to the place whose number has the same bits backwards.
template <class T>
static void bitReverse(const T* src, T* dst, int64_t n) {
    using Unit = Pixel<uint32_t, sizeof(T) / 4>;
    const auto* from = reinterpret_cast<const Unit*>(src);
    auto* to = reinterpret_cast<Unit*>(dst);
    ReversedCounter place(n);
    for (int64_t i = 0; i < n; ++i, ++place) {
        if (src != dst) {
            to[place] = from[i];
        } else if (i < place) {
            const Unit other = to[place];
            to[place] = to[i];
            to[i] = other;
        }
    }
}

} // namespace zelto::LEVEL
