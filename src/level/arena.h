// A block of memory that is handed out in arrays: a host's work buffer, or what stands behind an object.
#pragma once

#include "core/memory.h"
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

    explicit operator bool() const { return start != 0; }
    int64_t bytes() const { return int64_t(next - start); }

private:
    uintptr_t start, next;
};

// Memory for the time of a call: a host's buffer or, without one, the stack for little, as the heap would
// take longer than a small transform.
//     const WorkMemory work(bytes, pBuffer);
//     if (!work.arena) {
//         return vekStsMemAllocErr;
//     }
// Every copy of the arena hands out the same memory, so that one step of the work can follow another.
class WorkMemory {
    alignas(32) char few[8192];
    const Scratch<char> heap;

public:
    const Arena arena;

    [[gnu::always_inline]] explicit WorkMemory(int64_t bytes, uint8_t* pBuffer = nullptr)
        : heap(pBuffer || bytes <= int64_t(sizeof few) ? 0 : bytes),
          arena(pBuffer                        ? static_cast<void*>(pBuffer)
                : bytes <= int64_t(sizeof few) ? few
                                               : heap.data()) {}
};

} // namespace zelto::LEVEL
