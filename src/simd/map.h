// One operation applied to every element of a vector.
#pragma once

#include "simd/vector.h"

namespace zelto::LEVEL {

// Less than `lanes` elements and zeros behind them, where a whole vector can be read.
template <class T, int lanes>
struct Part {
    // Filled by vectors as wide as those that will be read, which would otherwise have to wait.
    static constexpr int size = lanes * sizeof(T), width = size < widestVector ? 16 : widestVector;
    Vector<uint8_t, width> vectors[(size + width - 1) / width];

    [[gnu::always_inline]] Part(const T* src, int count) {
        int left = count * int(sizeof(T));
        const char* from = reinterpret_cast<const char*>(src);
        for (auto& v : vectors) {
            v = loadPart<Vector<uint8_t, width>>(from, max(0, min(left, width)));
            from += width;
            left -= width;
        }
    }
    [[gnu::always_inline]] const T* elements() const { return reinterpret_cast<const T*>(vectors); }
};

// For operations from one type to another: op is given a pointer into each source and makes a V of as many
// elements from there on, which go to the same place of dst. A source may be the destination.
template <class V, class T, class Op, class... Sources>
[[gnu::always_inline]] inline void mapFrom(Op op, T* dst, int64_t len, const Sources*... src) {
    constexpr int lanes = sizeof(V) / sizeof(T);
    if (len < lanes) {
        const V v = op(Part<Sources, lanes>(src, int(len)).elements()...);
        copyPart<sizeof(V)>(dst, &v, len * sizeof(T));
        return;
    }
    // The last whole vector may overlap elements that the loop has replaced by then, so it is worked out
    // first.
    const V last = op(src + len - lanes...);
    int64_t i = 0;
    for (; i < len - 2 * lanes; i += 2 * lanes) {
#pragma GCC unroll 2
        for (int k = 0; k < 2; ++k) {
            store(dst + i + k * lanes, op(src + i + k * lanes...));
        }
    }
    for (; i < len - lanes; i += lanes) {
        store(dst + i, op(src + i...));
    }
    store(dst + len - lanes, last);
}

// dst[i] = op(src[i], ...) for one or more sources of the destination's type. op takes and gives vectors of
// `bytes` bytes, and if that is more than 16, such of 16 too. A source may be the destination.
template <int bytes = 16, class T, class Op, class... Sources>
[[gnu::always_inline]] inline void map(Op op, T* dst, int64_t len, const Sources*... src) {
    static_assert((std::is_same_v<T, Sources> && ...));
    using V = Vector<T, bytes / sizeof(T)>;
    if constexpr (bytes > 16) {
        if (len < lanesOf<V>) {
            map(op, dst, len, src...);
            return;
        }
    }
    mapFrom<V>([&](const Sources*... p) { return op(load<V>(p)...); }, dst, len, src...);
}

// For operations on more than an element: calls body(i, lanes) for every whole vector of len elements, then
// body(i, count) for the rest. The functions below take that count.
template <int lanes, class Body>
[[gnu::always_inline]] inline void forEachVector(int64_t len, Body body) {
    int64_t i = 0;
    for (; i <= len - lanes; i += lanes) {
        body(i, lanes);
    }
    if (const int rest = int(len & (lanes - 1))) {
        body(i, rest);
    }
}

template <class V>
[[gnu::always_inline]] inline V loadUpTo(const void* p, int count) {
    return count < lanesOf<V> ? loadPart<V>(p, count) : load<V>(p);
}

template <class V>
[[gnu::always_inline]] inline void storeUpTo(void* p, V v, int count) {
    if (count < lanesOf<V>) {
        storePart(p, v, count);
    } else {
        store(p, v);
    }
}

} // namespace zelto::LEVEL
