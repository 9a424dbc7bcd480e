// A block of memory that is handed out in arrays: a host's work buffer, or what stands behind an object.
#pragma once

#include "level/level.h"

namespace zelto::LEVEL {

//     Arena arena(pBuffer);
//     auto* const weights = arena.take<float>(width);
// Without a block take() gives null, and bytes() then tells how large the block must be.
class Arena {
public:
    explicit Arena(void* block = nullptr) : start(uintptr_t(block)), next(start) {}

    template <class T>
    T* take(int64_t count) {
        next = (next + alignof(T) - 1) & -alignof(T);
        T* const array = start ? reinterpret_cast<T*>(next) : nullptr;
        next += count * sizeof(T);
        return array;
    }

    int64_t bytes() const { return int64_t(next - start); }

private:
    uintptr_t start, next;
};

} // namespace zelto::LEVEL
