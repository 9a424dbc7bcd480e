// One operation applied to every element of a vector.
#pragma once

#include "simd/vector.h"

namespace zelto::LEVEL {

// dst[i] = op(src[i], ...) for one or more sources of the destination's type. op takes and gives 16-byte
// vectors. A source may be the destination.
template <int bytes = 16, class T, class Op, class... Sources>
[[gnu::always_inline]] inline void map(Op op, T* dst, int64_t len, const Sources*... src) {
    static_assert((std::is_same_v<T, Sources> && ...));
    using V = Vector<T, bytes / sizeof(T)>;
    constexpr int lanes = lanesOf<V>;
    if (len < 1) {
        return;
    }
    if (len < lanes) {
        storePart(dst, op(loadPart<V>(src, int(len))...), int(len));
        return;
    }
    // The last whole vector may overlap elements that the loop has replaced by then, so it is worked out
    // first.
    const V last = op(load<V>(src + len - lanes)...);
    int64_t i = 0;
    for (; i < len - 4 * lanes; i += 4 * lanes) {
#pragma GCC unroll 4
        for (int k = 0; k < 4; ++k) {
            store(dst + i + k * lanes, op(load<V>(src + i + k * lanes)...));
        }
    }
    for (; i < len - lanes; i += lanes) {
        store(dst + i, op(load<V>(src + i)...));
    }
    store(dst + len - lanes, last);
}

} // namespace zelto::LEVEL
