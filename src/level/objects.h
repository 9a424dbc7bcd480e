// Objects that one call makes and later ones use, until the host frees them: a transform's tables, say.
//
// Hosts know only their names. All that levels share is the head, whose kind tells that a host passes what it
// should; the rest is the level's own, like all its code:
//     struct Moments : MomentState { ... };
#pragma once

#include "core/memory.h"
#include "level/checks.h"

#include <new>

struct FftSpec {
    uint32_t kind;
};
struct DctSpec {
    uint32_t kind;
};
struct ImageFftSpec {
    uint32_t kind;
};
struct ImageDctSpec {
    uint32_t kind;
};
struct MomentState {
    uint32_t kind;
};

namespace zelto::LEVEL {

enum ObjectKind : uint32_t {
    complexFftKind = 4,
    realFftKind = 6,
    dctKind = 21,
    imageFftKind = 26,
    imageDctKind = 31,
    momentKind = 33
};

template <class Head>
[[gnu::always_inline]] inline StatusCode kindError(const Head* object, ObjectKind kind) {
    return errorIf(object->kind != kind, vekStsContextMatchErr);
}

// The memory behind an object, from which its constructor takes tables. Without memory it gives null and
// counts what they need.
class TableMemory {
public:
    explicit TableMemory(void* memory = nullptr) : start(static_cast<char*>(memory)) {}
    int64_t bytes() const { return used; }

    template <class T>
    T* take(int64_t count) {
        void* table = start ? start + used : nullptr;
        used += count * int64_t(sizeof(T));
        return static_cast<T*>(table);
    }

private:
    char* start;
    int64_t used = 0;
};

// Object(TableMemory&, arguments...) in one block with its tables, or null.
template <class Object, class... Arguments>
static Object* makeObject(Arguments... arguments) {
    TableMemory counted;
    Object(counted, arguments...);
    void* block = alignedMalloc(int64_t(sizeof(Object)) + counted.bytes());
    if (!block) {
        return nullptr;
    }
    TableMemory tables(static_cast<char*>(block) + sizeof(Object));
    return new (block) Object(tables, arguments...);
}

template <class Head>
static StatusCode freeObject(Head* object, ObjectKind kind) {
    if (StatusCode error = nullError(object) ?: kindError(object, kind)) {
        return error;
    }
    object->kind = 0;
    alignedFree(object);
    return vekStsNoErr;
}

} // namespace zelto::LEVEL
