// Objects that one call makes and later ones use, until the host frees them: a transform's tables, say.
//
// Hosts know only their names. All that levels share is the head, whose kind tells that a host passes what it
// should; the rest is the level's own, like all its code:
//     struct Moments : MomentState { ... };
#pragma once

#include "core/memory.h"
#include "level/arena.h"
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

// Object(Arena&, arguments...) in one block with the tables that it takes from the arena, or null.
template <class Object, class... Arguments>
static Object* makeObject(Arguments... arguments) {
    Arena counted;
    counted.take<Object>(1);
    Object(counted, arguments...);
    void* const block = alignedMalloc(counted.bytes());
    if (!block) {
        return nullptr;
    }
    Arena arena(block);
    void* const place = arena.take<Object>(1);
    return new (place) Object(arena, arguments...);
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
