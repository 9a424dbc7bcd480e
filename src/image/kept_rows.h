// Rows that a filter keeps while the results below still need them.
#pragma once

#include "level/level.h"

namespace zelto::LEVEL {

// `count` rows of `length` elements: row y takes the place of row y - count. The memory is the caller's:
//     T memory[KeptRows<T>::room(3, strip)];            const Scratch<T> memory(KeptRows<T>::room(3, width));
//     const KeptRows<T> rows(memory, 3, strip);         const KeptRows<T> rows(memory.data(), 3, width);
template <class T>
class KeptRows {
public:
    // Each row begins on a cache line, an odd number of them behind the one before: rows a multiple of 4096
    // bytes apart would push each other out of the cache.
    [[gnu::always_inline]] static constexpr int64_t distanceOf(int64_t length) {
        return ((length + inCacheLine - 1) / inCacheLine | 1) * inCacheLine;
    }

    // The elements that they take in memory.
    [[gnu::always_inline]] static constexpr int64_t room(int64_t count, int64_t length) {
        return count * distanceOf(length) + inCacheLine;
    }

    [[gnu::always_inline]] KeptRows(T* memory, int64_t rowCount, int64_t length)
        : first(reinterpret_cast<T*>((uintptr_t(memory) + cacheLine - 1) & -cacheLine)), count(rowCount),
          distance(distanceOf(length)) {}

    [[gnu::always_inline]] T* operator[](int64_t y) const { return first + y % count * distance; }

    // From an element of a row to the one below it, without a division.
    [[gnu::always_inline]] const T* below(const T* element) const {
        const int64_t offset = element - first + distance;
        return first + (offset < count * distance ? offset : offset - count * distance);
    }

private:
    static constexpr int64_t cacheLine = 64, inCacheLine = cacheLine / sizeof(T);

    T* first;
    int64_t count, distance;
};

} // namespace zelto::LEVEL
