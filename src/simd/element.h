// Elements at any address: hosts pass odd addresses for 16- and 32-bit data, which a plain pointer forbids.
#pragma once

#include "level/level.h"

namespace zelto::LEVEL {

// An element of a host's buffer. Loops over `Element<T>*` read and write like loops over `T*`, and the
// compiler vectorises them without assuming alignment. They are for memcpy, too: given a `T*` it tells the
// compiler that the address is a multiple of T's size.
template <class T>
struct [[gnu::packed, gnu::may_alias]] Element {
    T value;

    [[gnu::always_inline]] operator T() const {
        return value;
    }
    [[gnu::always_inline]] Element& operator=(T newValue) {
        value = newValue;
        return *this;
    }
};

template <class T>
[[gnu::always_inline]] inline Element<T>* elements(T* p) {
    return reinterpret_cast<Element<T>*>(p);
}

template <class T>
[[gnu::always_inline]] inline const Element<T>* elements(const T* p) {
    return reinterpret_cast<const Element<T>*>(p);
}

} // namespace zelto::LEVEL
