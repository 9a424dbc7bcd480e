// One operation applied to every element of a vector:
//     map, mapFrom      dst[i] = op(src[i]...): the usual one, in place too
//     forEachVector     loops that keep sums or need i; each element once, so in place too
//     coverWithVectors  several results, or a body too long to be there twice; never in place
#pragma once

#include "simd/vector.h"

namespace zelto::LEVEL {

// Less than `lanes` elements and zeros behind them, where a whole vector can be read.
template <class T, int lanes>
struct Part {
    // Filled by vectors as wide as those that will be read, which would otherwise have to wait.
    static constexpr int size = lanes * sizeof(T);
    using V = std::conditional_t<sizeof(T) % 4 == 0 && size >= widestVector, IntVector, u8x16>;
    V vectors[(size + sizeof(V) - 1) / sizeof(V)];

    [[gnu::always_inline]] Part(const T* src, int count) {
        int left = count * int(sizeof(T) / sizeof(LaneOf<V>));
        const char* from = reinterpret_cast<const char*>(src);
        for (auto& v : vectors) {
            v = loadPart<V>(from, max(0, min(left, lanesOf<V>)));
            from += sizeof(V);
            left -= lanesOf<V>;
        }
    }
    [[gnu::always_inline]] const T* elements() const { return reinterpret_cast<const T*>(vectors); }
};

// For operations from one type to another: op is given a pointer into each source and makes a V of as many
// elements from there on, which go to the same place of dst. A source may be the destination.
template <class V, class T, class Op, class... Sources>
[[gnu::always_inline]] inline void mapFrom(Op op, T* dst, int64_t len, const Sources*... src) {
    constexpr int lanes = sizeof(V) / sizeof(T);
    if (size_t(len) < lanes) { // which tells the compiler that it isn't negative
        const V v = op(Part<Sources, lanes>(src, int(len)).elements()...);
        copyPart<sizeof(V)>(dst, &v, len * sizeof(T));
        return;
    }
    // The last whole vector may overlap elements that the loop has replaced by then, so it is worked out
    // first.
    const V last = op(src + len - lanes...);
    // Two at a time: where two sources and dst exceed the cache, AVX does one at a time 1.2 times as fast,
    // but rows that fit it up to 8 % slower, and SSE2 some of them by a quarter. More take up to 1.5 times as
    // long.
    int64_t i = 0;
#pragma GCC unroll 1
    for (; i < len - 2 * lanes; i += 2 * lanes) {
#pragma GCC unroll 2
        for (int k = 0; k < 2; ++k) {
            store(dst + i + k * lanes, op(src + i + k * lanes...));
        }
    }
    if (i < len - lanes) {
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

// What a loop over vectors hands its body to reach memory with: all lanes, or the first ones where there are
// no more. Elements narrower than the lanes are widened. What few elements need isn't worth being inlined
// everywhere.
template <class V>
struct AllLanes {
    template <class T>
    [[gnu::always_inline]] static V load(const T* p) {
        if constexpr (sizeof(T) < sizeof(LaneOf<V>)) {
            return loadWidened<V>(p);
        } else {
            return zelto::LEVEL::load<V>(p);
        }
    }
    [[gnu::always_inline]] static void store(void* p, V v) { zelto::LEVEL::store(p, v); }
};

template <class V>
struct FirstLanes {
    int count;

    template <class T>
    [[gnu::always_inline]] V load(const T* p) const {
        if constexpr (sizeof(T) < sizeof(LaneOf<V>)) {
            return loadWidened<V>(Part<T, lanesOf<V>>(p, count).elements());
        } else {
            return loadPart<V>(p, count);
        }
    }
    [[gnu::always_inline]] void store(void* p, V v) const { storePart(p, v, count); }
};

// Calls body(i, lanes) for vectors that cover len elements, each element once: for sums that run along.
template <class V, class Body>
[[gnu::always_inline]] inline void forEachVector(int64_t len, Body body) {
    int64_t i = 0;
    for (; i <= len - lanesOf<V>; i += lanesOf<V>) {
        body(i, AllLanes<V>());
    }
    if (i < len) {
        body(i, FirstLanes<V>{int(len - i)});
    }
}

// The same, faster: the last vector may overlap the one before it, whose elements are then made twice. It
// takes another turn of the same loop, since a second copy of the body would double the code.
template <class V, class Body>
[[gnu::always_inline]] inline void coverWithVectors(int64_t len, Body body) {
    if (len < lanesOf<V>) {
        body(0, FirstLanes<V>{int(len)});
        return;
    }
    for (int64_t i = 0; i < len; i = i == len ? len : len - lanesOf<V>) {
        for (; i <= len - lanesOf<V>; i += lanesOf<V>) {
            body(i, AllLanes<V>());
        }
    }
}

} // namespace zelto::LEVEL
