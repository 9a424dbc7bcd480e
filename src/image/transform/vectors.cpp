// Transforms of vectors, which no export reaches, by what transforms the lines of images.
#include "image/transform/dct_lines.h"
#include "image/transform/kernels.h"
#include "image/transform/vector_fft.h"

#include <cstring>

namespace zelto::LEVEL {

// ---- Specs ----

// A spec in a block of its own or, from the first boundary of 32 bytes, in memory of the caller's.
constexpr int64_t specAlignment = 32;

// Runs the spec's constructor over an arena without a block, which only counts bytes and gives
// null arrays. The constructor can therefore take tables but must not write to them; fill() does
// that later.
template <class Spec, class... Arguments>
static StatusCode getSize(int32_t* pSpecBytes, int32_t* pInitBytes, int32_t* pWorkBytes,
                          Arguments... arguments) {
    Arena counted;
    counted.take<Spec>(1);
    const Spec spec(counted, arguments...);
    // The slack lets init() move up to a boundary wherever the caller's memory starts: an address
    // one byte past a boundary loses 31 bytes.
    const int64_t specBytes = counted.bytes() + specAlignment;
    // The sizes are reckoned in 64 bits, as the results hold only 32. A complex transform of order
    // 28 needs 2^28 * 8 = 2^31 work bytes, one more than fits, and is refused.
    if (max(specBytes, spec.workBytes()) > INT32_MAX) {
        return vekStsMemAllocErr;
    }
    *pSpecBytes = int32_t(specBytes);
    *pInitBytes = 0;
    *pWorkBytes = int32_t(spec.workBytes());
    return vekStsNoErr;
}

template <class Spec, class Head, class... Arguments>
static StatusCode init(Head** ppSpec, uint8_t* pSpecMemory, Arguments... arguments) {
    // Rounds the address up: 0x1005 + 31 = 0x1024, and clearing the low five bits gives 0x1020.
    Arena arena(reinterpret_cast<void*>((uintptr_t(pSpecMemory) + specAlignment - 1) & -specAlignment));
    // The spec is taken first and its tables behind it, in the same order as getSize() counts
    // them. A change to one must be made to the other. isAllocated stays false, so freeSpec()
    // leaves the memory to the caller.
    auto* const spec = new (arena.take<Spec>(1)) Spec(arena, arguments...);
    *ppSpec = spec;
    spec->fill();
    return vekStsNoErr;
}

// Makes a spec in a block of its own. *ppSpec is written only on success and keeps its old value
// if memory runs out.
template <class Spec, class Head, class... Arguments>
static StatusCode initAlloc(Head** ppSpec, Arguments... arguments) {
    auto* spec = makeObject<Spec>(arguments...);
    if (!spec) {
        return vekStsMemAllocErr;
    }
    spec->fill();
    // Tells freeSpec() that the block belongs to the spec and must be given back with it.
    spec->isAllocated = true;
    *ppSpec = spec;
    return vekStsNoErr;
}

template <class Spec, ObjectKind kind, class Head>
static StatusCode freeSpec(Head* pSpec) {
    // The first status that isn't 0 wins, so the kind is read only from a pointer that isn't null,
    // and the cast below happens only once the kind matches.
    if (StatusCode error = nullError(pSpec) ?: kindError(pSpec, kind)) {
        return error;
    }
    if (static_cast<Spec*>(pSpec)->isAllocated) {
        return freeObject(pSpec, kind);
    }
    // No kind has the value 0, so later calls with this spec, another free included, end with
    // vekStsContextMatchErr while the memory stays with the caller.
    pSpec->kind = 0;
    return vekStsNoErr;
}

template <class Spec, ObjectKind kind, class Head>
static StatusCode getBufSize(const Head* pSpec, int32_t* pBytes) {
    if (StatusCode error = nullError(pSpec, pBytes) ?: kindError(pSpec, kind)) {
        return error;
    }
    *pBytes = int32_t(static_cast<const Spec*>(pSpec)->workBytes());
    return vekStsNoErr;
}

// Checks what every transform is given and calls work(spec, arena) with memory for the time of the call.
template <class Spec, class Head, class Work, class... Pointers>
static StatusCode withSpec(const Head* pSpec, ObjectKind kind, uint8_t* pBuffer, Work work,
                           const Pointers*... vectors) {
    // The spec is checked before the vectors, so a wrong spec decides the status when both are
    // wrong. pBuffer isn't checked, as it may be null.
    if (StatusCode error = nullError(pSpec) ?: kindError(pSpec, kind) ?: nullError(vectors...)) {
        return error;
    }
    const auto& spec = *static_cast<const Spec*>(pSpec);
    // Without a buffer, up to 8192 bytes come from the stack, which is enough for a real transform
    // of order 11 (2048 floats); order 12 goes to the heap. The memory ends with this call, so
    // work must not keep pointers to it.
    const WorkMemory memory(spec.workBytes(), pBuffer);
    if (!memory.arena) {
        return vekStsMemAllocErr;
    }
    work(spec, memory.arena);
    return vekStsNoErr;
}

// ---- Fourier transform ----

template <ObjectKind kind>
static StatusCode fftGetSize(int32_t order, int32_t flag, int32_t, int32_t* pSpecBytes, int32_t* pInitBytes,
                             int32_t* pWorkBytes) {
    // The order is checked first because the constructor shifts 1 by it, which is undefined for
    // negative numbers.
    if (StatusCode error = errorIf(order < 0 || order > 30, vekStsFftOrderErr)
                               ?: nullError(pSpecBytes, pInitBytes, pWorkBytes) ?: specError(flag, order)) {
        return error;
    }
    return getSize<Fft>(pSpecBytes, pInitBytes, pWorkBytes, kind, order, flag);
}

template <ObjectKind kind>
static StatusCode fftInit(FftSpec** ppSpec, int32_t order, int32_t flag, int32_t, uint8_t* pSpecMemory,
                          uint8_t*) {
    if (StatusCode error = nullError(ppSpec) ?: errorIf(order < 0 || order > 27, vekStsFftOrderErr)
                                             ?: nullError(pSpecMemory) ?: specError(flag, order)) {
        return error;
    }
    return init<Fft>(ppSpec, pSpecMemory, kind, order, flag);
}

template <ObjectKind kind>
static StatusCode fftInitAlloc(FftSpec** ppSpec, int32_t order, int32_t flag, int32_t) {
    if (StatusCode error = nullError(ppSpec) ?: specError(flag, order)) {
        return error;
    }
    return initAlloc<Fft>(ppSpec, kind, order, flag);
}

// A real vector to its packed spectrum, as a row of an image, and back.
template <bool inverse>
static StatusCode fftReal(const float* pSrc, float* pDst, const FftSpec* pSpec, uint8_t* pBuffer) {
    auto work = [&](const Fft& fft, Arena arena) {
        // Half as many points as real values, each of two floats, fill just what workBytes()
        // counts for a real spec.
        transformRealLine<inverse>(pSrc, pDst, arena.take<Point<float>>(fft.length / 2), fft.scales[inverse],
                                   fft.line, fft.tables);
    };
    return withSpec<Fft>(pSpec, realFftKind, pBuffer, work, pSrc, pDst);
}

// The same with the value of point length / 2 in second place, not in the last.
template <bool inverse>
static StatusCode fftRealDcNyquistFirst(const float* pSrc, float* pDst, const FftSpec* pSpec,
                                        uint8_t* pBuffer) {
    auto work = [&](const Fft& fft, Arena arena) {
        // For 8 values, last is 7, second is 1 and six floats move between the two layouts. For
        // one value both are 0 and for two both are 1, so nothing moves and the places coincide.
        const int64_t last = fft.length - 1, second = min(last, int64_t(1));
        const size_t bytesBetween = (last - second) * sizeof(float);
        auto* const dst = elements(pDst);
        if (inverse) {
            // Both values are read before anything moves, since pSrc may be pDst and the move
            // overwrites second place. The ranges then overlap too, hence memmove.
            const float first = elements(pSrc)[0], middle = elements(pSrc)[second];
            memmove(elements(pDst + 1), elements(pSrc + 2), bytesBetween);
            dst[0] = first;
            dst[last] = middle;
        }
        // The inverse has put its reordered spectrum in pDst and so transforms in place there,
        // without writing to a separate source.
        transformRealLine<inverse>(inverse ? pDst : pSrc, pDst, arena.take<Point<float>>(fft.length / 2),
                                   fft.scales[inverse], fft.line, fft.tables);
        if (!inverse) {
            // Saves the last value before the ones between move up by one place and cover it.
            const float middle = dst[last];
            memmove(elements(pDst + 2), elements(pDst + 1), bytesBetween);
            dst[second] = middle;
        }
    };
    return withSpec<Fft>(pSpec, realFftKind, pBuffer, work, pSrc, pDst);
}

// One forward transform serves both directions: swapping real and imaginary parts on the way in
// and again on the way out turns it into the inverse.
template <bool inverse, class From, class To>
static void transformPoints(const Fft& fft, From from, To to, float scale, Arena arena) {
    // Without lanes the line has no vector transform, and a single butterfly does the work. Only
    // lengths 1, 2, 4 and 8 are handled here; for another length nothing would be written.
    if (!fft.line.lanes) {
        withConstant<1, 2, 4, 8>(fft.length, [&](auto few) {
            butterfly<few, float>([&](int i) { return swappedIf<inverse>(from.get(partAt(i, few))); },
                                  [&](int i, Point<float> z) { to.put(i, swappedIf<inverse>(z * scale)); });
        });
        return;
    }
    fft.line.withVector([&]<class V>(V) {
        // Results gather in work memory and reach `to` only after the transform has read all its
        // input, so `from` and `to` may be the same vectors. With 8 lanes, 1024 points take 128
        // elements.
        auto* z = arena.take<Point<V>>(fft.length / lanesOf<V>);
        fft.line.transform(z, [&] [[gnu::always_inline]] (int64_t i) {
            return swappedIf<inverse>(from.template getVector<V>(i));
        });
        for (int64_t i = 0; i < fft.length; i += lanesOf<V>) {
            // i counts points and z holds vectors: with 8 lanes, z[1] goes to points 8 to 15.
            to.putVector(i, swappedIf<inverse>(z[i / lanesOf<V>] * scale));
        }
    });
}

template <bool inverse>
static StatusCode fftPairs(const float* pSrc, float* pDst, const FftSpec* pSpec, uint8_t* pBuffer) {
    auto work = [&](const Fft& fft, Arena arena) {
        transformPoints<inverse>(fft, Pairs{pSrc}, Pairs{pDst}, fft.scales[inverse], arena);
    };
    return withSpec<Fft>(pSpec, complexFftKind, pBuffer, work, pSrc, pDst);
}

// Whatever the spec's flag, those of planes aren't scaled.
template <bool inverse>
static StatusCode fftPlanes(const float* pSrcRe, const float* pSrcIm, float* pDstRe, float* pDstIm,
                            const FftSpec* pSpec, uint8_t* pBuffer) {
    auto work = [&](const Fft& fft, Arena arena) {
        transformPoints<inverse>(fft, Planes{pSrcRe, pSrcIm}, Planes{pDstRe, pDstIm}, 1, arena);
    };
    return withSpec<Fft>(pSpec, complexFftKind, pBuffer, work, pSrcRe, pSrcIm, pDstRe, pDstIm);
}

// The same of points in bit-reversed order.
template <bool inverse>
static StatusCode fftCorePlanes(float* pSrcDstRe, float* pSrcDstIm, const FftSpec* pSpec, uint8_t* pBuffer) {
    auto work = [&](const Fft& fft, Arena arena) {
        // Puts the points in natural order first, as transformPoints() expects. Both planes need
        // the same exchange, or parts of different points would pair up: of 8 points, 1 (001)
        // changes places with 4 (100), and 3 with 6.
        bitReverse(pSrcDstRe, pSrcDstRe, fft.length);
        bitReverse(pSrcDstIm, pSrcDstIm, fft.length);
        const Planes planes = {pSrcDstRe, pSrcDstIm};
        transformPoints<inverse>(fft, planes, planes, 1, arena);
    };
    return withSpec<Fft>(pSpec, complexFftKind, pBuffer, work, pSrcDstRe, pSrcDstIm);
}

// ---- Cosine transform ----

struct Dct : DctSpec {
    CosineTables tables;
    // Set by initAlloc() alone and read by freeSpec().
    bool isAllocated = false;

    Dct(Arena& arena, int32_t len) : DctSpec{dctKind}, tables(arena, len, true) {}
    void fill() { tables.fill(); }
    // dctFwd() takes lineRoom() points from the arena, so both must use the same count.
    int64_t workBytes() const { return tables.lineRoom() * int64_t(sizeof(Point<float>)); }
};

static StatusCode dctGetSize(int32_t len, int32_t, int32_t* pSpecBytes, int32_t* pInitBytes,
                             int32_t* pWorkBytes) {
    // Any length from 1 up passes, not just powers of two; what is too large for 32-bit sizes is
    // refused in getSize().
    if (StatusCode error = sizeError(len) ?: nullError(pSpecBytes, pInitBytes, pWorkBytes)) {
        return error;
    }
    return getSize<Dct>(pSpecBytes, pInitBytes, pWorkBytes, len);
}

static StatusCode dctInit(DctSpec** ppSpec, int32_t len, int32_t, uint8_t* pSpecMemory, uint8_t*) {
    if (StatusCode error = nullError(ppSpec) ?: sizeError(len) ?: nullError(pSpecMemory)) {
        return error;
    }
    return init<Dct>(ppSpec, pSpecMemory, len);
}

static StatusCode dctInitAlloc(DctSpec** ppSpec, int32_t len, int32_t) {
    if (StatusCode error = nullError(ppSpec) ?: sizeError(len)) {
        return error;
    }
    return initAlloc<Dct>(ppSpec, len);
}

static StatusCode dctFwd(const float* pSrc, float* pDst, const DctSpec* pSpec, uint8_t* pBuffer) {
    auto work = [&](const Dct& dct, Arena arena) {
        transformCosineLine(pSrc, pDst, arena.take<Point<float>>(dct.tables.lineRoom()), dct.tables);
    };
    return withSpec<Dct>(pSpec, dctKind, pBuffer, work, pSrc, pDst);
}

// The initialisers follow the order of the members, and many share a type, so the compiler
// wouldn't notice two that are exchanged. The table is static, so the pointer stays valid.
const TransformKernels* transformKernels() {
    static constexpr TransformKernels kernels = {
        {{fftGetSize<realFftKind>, fftInit<realFftKind>, fftInitAlloc<realFftKind>,
          freeSpec<Fft, realFftKind, FftSpec>, getBufSize<Fft, realFftKind, FftSpec>, fftReal<false>,
          fftReal<true>},
         fftRealDcNyquistFirst<false>,
         fftRealDcNyquistFirst<true>},
        {fftGetSize<complexFftKind>, fftInit<complexFftKind>, fftInitAlloc<complexFftKind>,
         freeSpec<Fft, complexFftKind, FftSpec>, getBufSize<Fft, complexFftKind, FftSpec>, fftPairs<false>,
         fftPairs<true>},
        {fftPlanes<false>, fftCorePlanes<false>},
        {fftPlanes<true>, fftCorePlanes<true>},
        {dctGetSize, dctInit, dctInitAlloc, freeSpec<Dct, dctKind, DctSpec>,
         getBufSize<Dct, dctKind, DctSpec>, dctFwd}};
    return &kernels;
}

} // namespace zelto::LEVEL
