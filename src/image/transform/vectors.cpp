// Transforms of vectors, which no export reaches, by what transforms the lines of images.
#include "image/transform/cosine_lines.h"
#include "image/transform/kernels.h"
#include "image/transform/real_lines.h"

namespace zelto::LEVEL {

// ---- Specs ----

// A spec in a block of its own or, from the first boundary of 32 bytes, in memory of the caller's.
constexpr int64_t specAlignment = 32;

template <class Spec, class... Arguments>
static StatusCode getSize(int32_t* pSpecBytes, int32_t* pInitBytes, int32_t* pWorkBytes,
                          Arguments... arguments) {
    Arena counted;
    counted.take<Spec>(1);
    const Spec spec(counted, arguments...);
    const int64_t specBytes = counted.bytes() + specAlignment;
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
    Arena arena(reinterpret_cast<void*>((uintptr_t(pSpecMemory) + specAlignment - 1) & -specAlignment));
    auto* const spec = new (arena.take<Spec>(1)) Spec(arena, arguments...);
    *ppSpec = spec;
    spec->fill();
    return vekStsNoErr;
}

template <class Spec, class Head, class... Arguments>
static StatusCode initAlloc(Head** ppSpec, Arguments... arguments) {
    auto* spec = makeObject<Spec>(arguments...);
    if (!spec) {
        return vekStsMemAllocErr;
    }
    spec->fill();
    spec->isAllocated = true;
    *ppSpec = spec;
    return vekStsNoErr;
}

template <class Spec, ObjectKind kind, class Head>
static StatusCode freeSpec(Head* pSpec) {
    if (StatusCode error = nullError(pSpec) ?: kindError(pSpec, kind)) {
        return error;
    }
    if (static_cast<Spec*>(pSpec)->isAllocated) {
        return freeObject(pSpec, kind);
    }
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

// Checks what every transform is given and calls work(spec, z), where z has room in the caller's buffer or,
// if that is null, in memory for the time of the call.
template <class Spec, class Head, class Work, class... Pointers>
static StatusCode withSpec(const Head* pSpec, ObjectKind kind, uint8_t* pBuffer, Work work,
                           const Pointers*... vectors) {
    if (StatusCode error = nullError(pSpec) ?: kindError(pSpec, kind) ?: nullError(vectors...)) {
        return error;
    }
    const auto& spec = *static_cast<const Spec*>(pSpec);
    const Scratch<uint8_t> scratch(pBuffer ? 0 : spec.workBytes());
    if (!pBuffer && !scratch) {
        return vekStsMemAllocErr;
    }
    work(spec, pBuffer ? pBuffer : scratch.data());
    return vekStsNoErr;
}

// ---- Fourier transform ----

struct Fft : FftSpec {
    int64_t length; // complex points or real values
    Scales scales;
    LineTables line;
    FourierTables tables; // of real values
    bool isAllocated = false;

    Fft(Arena& arena, ObjectKind fftKind, int32_t order, int32_t flag)
        : FftSpec{fftKind}, length(int64_t(1) << order), scales(flag, double(length)),
          line(isReal() ? LineTables(arena, length / 2) : LineTables(arena, length, length)),
          tables(arena, isReal() ? length : 1, 1) {}
    bool isReal() const { return kind == realFftKind; }
    void fill() {
        line.fill();
        tables.fill();
    }
    int64_t workBytes() const { return length * int64_t(isReal() ? sizeof(float) : sizeof(Complex<float>)); }
};

template <ObjectKind kind>
static StatusCode fftGetSize(int32_t order, int32_t flag, int32_t, int32_t* pSpecBytes, int32_t* pInitBytes,
                             int32_t* pWorkBytes) {
    if (StatusCode error = errorIf(order < 0 || order > 30, vekStsFftOrderErr)
                               ?: nullError(pSpecBytes, pInitBytes, pWorkBytes) ?: orderError(order, order, flag)) {
        return error;
    }
    return getSize<Fft>(pSpecBytes, pInitBytes, pWorkBytes, kind, order, flag);
}

template <ObjectKind kind>
static StatusCode fftInit(FftSpec** ppSpec, int32_t order, int32_t flag, int32_t, uint8_t* pSpecMemory,
                          uint8_t*) {
    if (StatusCode error = nullError(ppSpec) ?: errorIf(order < 0 || order > 27, vekStsFftOrderErr)
                                             ?: nullError(pSpecMemory) ?: orderError(order, order, flag)) {
        return error;
    }
    return init<Fft>(ppSpec, pSpecMemory, kind, order, flag);
}

template <ObjectKind kind>
static StatusCode fftInitAlloc(FftSpec** ppSpec, int32_t order, int32_t flag, int32_t) {
    if (StatusCode error = nullError(ppSpec) ?: orderError(order, order, flag)) {
        return error;
    }
    return initAlloc<Fft>(ppSpec, kind, order, flag);
}

// A real vector to its packed spectrum, as a row of an image, and back.
template <bool inverse>
static StatusCode fftReal(const float* pSrc, float* pDst, const FftSpec* pSpec, uint8_t* pBuffer) {
    auto work = [&](const Fft& fft, uint8_t* z) {
        transformRealLine<inverse>(pSrc, pDst, reinterpret_cast<float*>(z), fft.scales[inverse], fft.line,
                                   fft.tables);
    };
    return withSpec<Fft>(pSpec, realFftKind, pBuffer, work, pSrc, pDst);
}

// Complex points as pairs of floats or in two planes, at any address: one, or as many as V has lanes.
struct Pairs {
    const float* src;
    float* dst;

    Complex<float> get(int64_t i) const { return load<Complex<float>>(src + 2 * i); }
    void put(int64_t i, Complex<float> z) const { store(dst + 2 * i, z); }
    template <class V>
    Complex<V> getVector(int64_t i) const {
        return loadPoints<V>(src + 2 * i);
    }
    template <class V>
    void putVector(int64_t i, Complex<V> z) const {
        storePoints(dst + 2 * i, z);
    }
};
struct Planes {
    const float *srcRe, *srcIm;
    float *dstRe, *dstIm;

    Complex<float> get(int64_t i) const { return {load<float>(srcRe + i), load<float>(srcIm + i)}; }
    void put(int64_t i, Complex<float> z) const {
        store(dstRe + i, z.re);
        store(dstIm + i, z.im);
    }
    template <class V>
    Complex<V> getVector(int64_t i) const {
        return {inLaneOrder(load<V>(srcRe + i)), inLaneOrder(load<V>(srcIm + i))};
    }
    template <class V>
    void putVector(int64_t i, Complex<V> z) const {
        store(dstRe + i, inLaneOrder(V(z.re)));
        store(dstIm + i, inLaneOrder(V(z.im)));
    }
};

template <bool inverse, class Z>
[[gnu::always_inline]] static inline Z swappedIf(Z z) {
    return inverse ? swapped(z) : z;
}

template <bool inverse, class Points>
static void transformPoints(const Fft& fft, const Points& points, uint8_t* work) {
    const float scale = fft.scales[inverse];
    if (!fft.line.lanes) {
        withConstant<1, 2, 4, 8>(fft.length, [&](auto few) {
            butterfly<few, float>(
                [&](int i) { return swappedIf<inverse>(points.get(partAt(i, few))); },
                [&](int i, Complex<float> z) { points.put(i, swappedIf<inverse>(z * scale)); });
        });
        return;
    }
    fft.line.withVector([&]<class V>(V) {
        auto* z = reinterpret_cast<Complex<V>*>(work);
        fft.line.transform(z, [&](int64_t i)
                                  INLINED { return swappedIf<inverse>(points.template getVector<V>(i)); });
        for (int64_t i = 0; i < fft.length; i += lanesOf<V>) {
            points.putVector(i, swappedIf<inverse>(z[i / lanesOf<V>] * scale));
        }
    });
}

template <bool inverse>
static StatusCode fftPairs(const float* pSrc, float* pDst, const FftSpec* pSpec, uint8_t* pBuffer) {
    auto work = [&](const Fft& fft, uint8_t* z) { transformPoints<inverse>(fft, Pairs{pSrc, pDst}, z); };
    return withSpec<Fft>(pSpec, complexFftKind, pBuffer, work, pSrc, pDst);
}

template <bool inverse>
static StatusCode fftPlanes(const float* pSrcRe, const float* pSrcIm, float* pDstRe, float* pDstIm,
                            const FftSpec* pSpec, uint8_t* pBuffer) {
    auto work = [&](const Fft& fft, uint8_t* z) {
        transformPoints<inverse>(fft, Planes{pSrcRe, pSrcIm, pDstRe, pDstIm}, z);
    };
    return withSpec<Fft>(pSpec, complexFftKind, pBuffer, work, pSrcRe, pSrcIm, pDstRe, pDstIm);
}

// Moves each element to the place whose number has the same bits backwards.
template <class T>
static void bitReverse(const T* src, T* dst, int64_t n) {
    using Unit = Pixel<uint32_t, sizeof(T) / 4>;
    const auto* from = reinterpret_cast<const Unit*>(src);
    auto* to = reinterpret_cast<Unit*>(dst);
    ReversedCounter place(n);
    for (int64_t i = 0; i < n; ++i, ++place) {
        if (src != dst) {
            to[place] = from[i];
        } else if (i < place) {
            const Unit other = to[place];
            to[place] = to[i];
            to[i] = other;
        }
    }
}

// The same of points in bit-reversed order.
template <bool inverse>
static StatusCode fftCorePlanes(float* pSrcDstRe, float* pSrcDstIm, const FftSpec* pSpec, uint8_t* pBuffer) {
    auto work = [&](const Fft& fft, uint8_t* z) {
        bitReverse(pSrcDstRe, pSrcDstRe, fft.length);
        bitReverse(pSrcDstIm, pSrcDstIm, fft.length);
        transformPoints<inverse>(fft, Planes{pSrcDstRe, pSrcDstIm, pSrcDstRe, pSrcDstIm}, z);
    };
    return withSpec<Fft>(pSpec, complexFftKind, pBuffer, work, pSrcDstRe, pSrcDstIm);
}

// ---- Cosine transform ----

struct Dct : DctSpec {
    CosineTables tables;
    bool isAllocated = false;

    Dct(Arena& arena, int32_t len) : DctSpec{dctKind}, tables(arena, len, true) {}
    void fill() { tables.fill(); }
    int64_t workBytes() const { return tables.lineRoom() * int64_t(sizeof(float)); }
};

static StatusCode dctGetSize(int32_t len, int32_t, int32_t* pSpecBytes, int32_t* pInitBytes,
                             int32_t* pWorkBytes) {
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
    auto work = [&](const Dct& dct, uint8_t* z) {
        transformCosineLine(pSrc, pDst, reinterpret_cast<float*>(z), dct.tables);
    };
    return withSpec<Dct>(pSpec, dctKind, pBuffer, work, pSrc, pDst);
}

// ---- Parts of transforms ----

// Every eighth of 8 * length points, from each of the first four on: their transforms, one behind the other,
// in blocks of four real and four imaginary parts.
template <bool inverse, class Points>
static StatusCode transformEighths(const Points& points, float* dst, const FftSpec* pSpec) {
    const auto& fft = *static_cast<const Fft*>(pSpec);
    const int64_t n = fft.length;
    const Scratch<Complex<f32x4>> z(n);
    if (!z) {
        return vekStsMemAllocErr;
    }
    transform(
        z.data(), 1, n, fft.line.factors,
        [&](int, int64_t i) { return swappedIf<inverse>(points.template getVector<f32x4>(8 * i)); },
        [&](int, int64_t i, Complex<f32x4> point) { z[i] = swappedIf<inverse>(point); });
    for (int64_t i = 0; i < n; i += 4) {
        f32x4 re[4], im[4];
        for (int k = 0; k < 4; ++k) {
            re[k] = z[i + k].re;
            im[k] = z[i + k].im;
        }
        transpose(re);
        transpose(im);
        for (int k = 0; k < 4; ++k) {
            float* block = dst + 2 * (k * n + i);
            store(block, re[k]);
            store(block + 4, im[k]);
        }
    }
    return vekStsNoErr;
}

// Joins eight such transforms to that of all their points, which the spec is for: four points of each at a
// time, up to `count`.
template <bool inverse, class Points>
static StatusCode joinEighths(const float* src, int64_t count, const Points& points, const FftSpec* pSpec) {
    const auto& fft = *static_cast<const Fft*>(pSpec);
    const int64_t n = fft.length / 8;
    const Factors* records = factorsOf(fft.line.factors, n);
    for (int64_t i = 0; i < count; i += 4) {
        auto eighth = [&](int j) {
            const float* block = src + 2 * (partAt(j, 8) * n + i);
            const auto z = swappedIf<inverse>(Complex<f32x4>{load<f32x4>(block), load<f32x4>(block + 4)});
            if (j == 0) {
                return z;
            }
            f32x4 re, im;
            for (int k = 0; k < 4; ++k) {
                re[k] = records[i + k].factors[j - 1].re;
                im[k] = records[i + k].factors[j - 1].im;
            }
            return z * Complex<f32x4>{re, im};
        };
        butterfly<8, f32x4>(
            eighth, [&](int j, Complex<f32x4> z) { points.putVector(i + j * n, swappedIf<inverse>(z)); });
    }
    return vekStsNoErr;
}

template <bool inverse>
static StatusCode fftStride8Columns(const float* pSrc, float* pDst, const FftSpec* pSpec) {
    return transformEighths<inverse>(Pairs{pSrc, nullptr}, pDst, pSpec);
}

template <bool inverse>
static StatusCode fftStride8ColumnsPlanes(const float* pSrcRe, const float* pSrcIm, float* pDst,
                                          const FftSpec* pSpec) {
    return transformEighths<inverse>(Planes{pSrcRe, pSrcIm, nullptr, nullptr}, pDst, pSpec);
}

template <bool inverse>
static StatusCode fftRadix8Combine(const float* pSrc, float* pDst, int64_t count, const FftSpec* pSpec) {
    return joinEighths<inverse>(pSrc, count, Pairs{nullptr, pDst}, pSpec);
}

template <bool inverse>
static StatusCode fftRadix8CombinePlanes(const float* pSrc, float* pDstRe, float* pDstIm, int64_t count,
                                         const FftSpec* pSpec) {
    return joinEighths<inverse>(pSrc, count, Planes{nullptr, nullptr, pDstRe, pDstIm}, pSpec);
}

template <class T>
static void bitReverseInPlace(T* pSrcDst, int64_t n) {
    bitReverse(pSrcDst, pSrcDst, n);
}

static StatusCode mulConst(float factor, float* pSrcDst, int32_t len) {
    if (StatusCode error = nullError(pSrcDst) ?: sizeError(len)) {
        return error;
    }
    if (factor == 0) { // also what is infinite or no number
        map([](f32x4) { return f32x4{}; }, pSrcDst, len, pSrcDst);
    } else if (factor != 1) {
        map<widestVector>([=](auto x) { return x * factor; }, pSrcDst, len, pSrcDst);
    }
    return vekStsNoErr;
}

template <class T>
constexpr BitReversalOf<T> bitReversalOf = {bitReverseInPlace<T>, bitReverse<T>};

const TransformKernels* transformKernels() {
    static constexpr TransformKernels kernels = {
        bitReversalOf<float>,
        bitReversalOf<double>,
        bitReversalOf<zelto::Complex<double>>,
        {fftGetSize<realFftKind>, fftInit<realFftKind>, fftInitAlloc<realFftKind>,
         freeSpec<Fft, realFftKind, FftSpec>, getBufSize<Fft, realFftKind, FftSpec>, fftReal<false>,
         fftReal<true>},
        {fftGetSize<complexFftKind>, fftInit<complexFftKind>, fftInitAlloc<complexFftKind>,
         freeSpec<Fft, complexFftKind, FftSpec>, getBufSize<Fft, complexFftKind, FftSpec>, fftPairs<false>,
         fftPairs<true>},
        {fftPlanes<false>, fftCorePlanes<false>, fftStride8Columns<false>, fftStride8ColumnsPlanes<false>,
         fftRadix8Combine<false>, fftRadix8CombinePlanes<false>},
        {fftPlanes<true>, fftCorePlanes<true>, fftStride8Columns<true>, fftStride8ColumnsPlanes<true>,
         fftRadix8Combine<true>, fftRadix8CombinePlanes<true>},
        {dctGetSize, dctInit, dctInitAlloc, freeSpec<Dct, dctKind, DctSpec>,
         getBufSize<Dct, dctKind, DctSpec>, dctFwd},
        mulConst};
    return &kernels;
}

} // namespace zelto::LEVEL
