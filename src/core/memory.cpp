#include "core/memory.h"

#include <cstdlib>

#ifdef SANITIZED
#include <sanitizer/asan_interface.h>
#endif

namespace zelto {

constinit MemoryFunctions gMemoryFunctions = {malloc, calloc, realloc, free};

// A block lies inside a larger one of the heap, whose address stands just below it.
constexpr int64_t alignment = 32, spare = alignment + sizeof(void*);

void* alignedMalloc(int64_t count) {
    if (count < 1 || count > INT32_MAX) {
        return nullptr;
    }
    char* heapBlock = static_cast<char*>(gMemoryFunctions.allocate(count + spare));
    if (!heapBlock) {
        return nullptr;
    }
    char* block = heapBlock + spare - 1;
    block -= reinterpret_cast<uintptr_t>(block) % alignment;
    reinterpret_cast<char**>(block)[-1] = heapBlock;
#ifdef SANITIZED
    // The sanitizer sees only the heap's block and would miss an access to what surrounds ours.
    ASAN_POISON_MEMORY_REGION(heapBlock, block - heapBlock);
    ASAN_POISON_MEMORY_REGION(block + count, heapBlock + spare - block);
#endif
    return block;
}

void alignedFree(void* block) {
    if (!block) {
        return;
    }
    void** heapBlock = static_cast<void**>(block) - 1;
#ifdef SANITIZED
    ASAN_UNPOISON_MEMORY_REGION(heapBlock, sizeof(*heapBlock)); // the heap takes care of the rest
#endif
    gMemoryFunctions.free(*heapBlock);
}

} // namespace zelto
