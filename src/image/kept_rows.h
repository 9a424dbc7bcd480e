// Rows that a filter keeps while the results below still need them.
#pragma once

#include "level/level.h"

namespace zelto::LEVEL {

// How `count` rows of `length` elements lie in memory. Each row begins on a cache line, an odd number of them
// behind the one before: rows a multiple of 4096 bytes apart would push each other out of the cache.
template <class T>
struct KeptRowsSize {
    static constexpr int64_t cacheLine = 64, inCacheLine = cacheLine / sizeof(T);

    constexpr KeptRowsSize(int64_t rowCount, int64_t length)
        : count(rowCount), distance(((length + inCacheLine - 1) / inCacheLine | 1) * inCacheLine) {}

    int64_t count, distance;
    int64_t elements = count * distance + inCacheLine; // which begin at any address
};

// Row y takes the place of row y - count. The memory is the caller's:
//     constexpr KeptRowsSize<T> size(3, strip);         const KeptRowsSize<T> size(3, width);
//     T memory[size.elements];                          const Scratch<T> memory(size.elements);
//     const KeptRows<T> rows(memory, size);             const KeptRows<T> rows(memory.data(), size);
template <class T>
class KeptRows {
public:
    [[gnu::always_inline]] KeptRows(T* memory, KeptRowsSize<T> rowsSize)
        : first(reinterpret_cast<T*>((uintptr_t(memory) + size.cacheLine - 1) & -size.cacheLine)),
          size(rowsSize) {}

    [[gnu::always_inline]] T* operator[](int64_t y) const { return first + y % size.count * size.distance; }

    // From an element of a row to the one below it, without a division.
    [[gnu::always_inline]] const T* below(const T* element) const {
        const int64_t offset = element - first + size.distance, end = size.count * size.distance;
        return first + (offset < end ? offset : offset - end);
    }

private:
    T* first;
    KeptRowsSize<T> size;
};

} // namespace zelto::LEVEL
