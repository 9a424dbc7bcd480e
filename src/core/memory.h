// Memory that starts at a multiple of 32 bytes, for hosts and for the library's own work.
#pragma once

#include <cstddef>
#include <cstdint>

namespace zelto {

// The heap that everything comes from: the C library's.
struct MemoryFunctions {
    void* (*allocate)(size_t size);
    void* (*allocateZeroed)(size_t count, size_t size);
    void* (*reallocate)(void* block, size_t size);
    void (*free)(void* block);
};

extern MemoryFunctions gMemoryFunctions;

// Null when count is below 1 or above 2^31 - 1 bytes, or the heap refuses.
void* alignedMalloc(int64_t count);
void alignedFree(void* block);

// Memory for the time of a call:
//     Scratch<float> sums(width);
//     if (!sums) {
//         return vekStsMemAllocErr;
//     }
// All of it is inlined, because a copy compiled for AVX must not be linked into code for older processors.
template <class T>
class Scratch {
public:
    [[gnu::always_inline]] explicit Scratch(int64_t count)
        : elements(static_cast<T*>(alignedMalloc(count > INT32_MAX ? 0 : count * int64_t(sizeof(T))))) {}
    [[gnu::always_inline]] ~Scratch() { alignedFree(elements); }
    Scratch(const Scratch&) = delete;
    Scratch& operator=(const Scratch&) = delete;

    [[gnu::always_inline]] explicit operator bool() const { return elements != nullptr; }
    [[gnu::always_inline]] T* data() const { return elements; }
    [[gnu::always_inline]] T& operator[](int64_t i) const { return elements[i]; }

private:
    T* elements;
};

} // namespace zelto
