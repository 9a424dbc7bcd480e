// Numbers as template arguments: one that is known at run time only, or all of a few.
#pragma once

#include "level/level.h"

#include <type_traits>
#include <utility>

namespace zelto::LEVEL {

// Calls body(constant) with the one of the constants that n is. False if it is none of them.
template <int... constants, class Body>
[[gnu::always_inline]] inline bool withConstant(int64_t n, Body body) {
    return ((n == constants && (body(std::integral_constant<int, constants>()), true)) || ...);
}

// Calls each(constant) for 0 to count - 1. A loop would keep branches, and vectors in memory.
template <int count, class Each>
[[gnu::always_inline]] inline void unrolled(Each each) {
    auto forEach = [&]<int... i> [[gnu::always_inline]] (std::integer_sequence<int, i...>) {
        (each(std::integral_constant<int, i>()), ...);
    };
    forEach(std::make_integer_sequence<int, count>());
}

} // namespace zelto::LEVEL
