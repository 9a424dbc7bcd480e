// What long Fourier transforms are made of, which no export reaches: passes that join parts, moves, scaling.
#include "image/transform/kernels.h"
#include "image/transform/vector_fft.h"

namespace zelto::LEVEL {

// ---- Passes ----

// Every eighth of 8 * length points, from each of the first four on: their transforms, one behind the other.
template <bool inverse, class From>
static StatusCode transformEighths(From from, float* dst, const FftSpec* pSpec) {
    // Length here is that of one part: the source has eight times as many points, of which each
    // run of eight gives up only its first four.
    const auto& fft = *static_cast<const Fft*>(pSpec);
    const int64_t n = fft.length;
    const Scratch<Point<f32x4>> z(n);
    // This comes before the first write, so dst is untouched when memory runs out.
    if (!z) {
        return vekStsMemAllocErr;
    }
    // Four transforms run at once, one per lane. For i = 3 the load takes points 24 to 27, and
    // lane k gets point 24 + k, which is point 3 of the k-th sequence. Swapping real and imaginary
    // parts before and after makes the forward transform an inverse one with the same factors;
    // nothing is divided by the length.
    transform(
        z.data(), 1, n, fft.line.factors,
        [&](int, int64_t i) { return swappedIf<inverse>(from.template getVector<f32x4>(8 * i)); },
        [&](int, int64_t i, Point<f32x4> point) { z[i] = swappedIf<inverse>(point); });
    // z holds the same point of four transforms in each vector. The transpositions turn that into
    // four neighbouring points of one transform. As z[i + 3] is read, n has to be a multiple of 4.
    for (int64_t i = 0; i < n; i += 4) {
        f32x4 re[4], im[4];
        for (int k = 0; k < 4; ++k) {
            re[k] = z[i + k].re;
            im[k] = z[i + k].im;
        }
        transpose(re);
        transpose(im);
        for (int k = 0; k < 4; ++k) {
            // With n = 16, k = 2 and i = 4, this fills points 36 to 39 with points 4 to 7 of the
            // third transform.
            Blocks{dst}.putVector(k * n + i, Point<f32x4>{re[k], im[k]});
        }
    }
    return vekStsNoErr;
}

template <bool inverse>
static StatusCode fftStride8Columns(const float* pSrc, float* pDst, const FftSpec* pSpec) {
    return transformEighths<inverse>(Pairs{pSrc}, pDst, pSpec);
}

template <bool inverse>
static StatusCode fftStride8ColumnsPlanes(const float* pSrcRe, const float* pSrcIm, float* pDst,
                                          const FftSpec* pSpec) {
    return transformEighths<inverse>(Planes{pSrcRe, pSrcIm}, pDst, pSpec);
}

// Joins the transforms of `parts` parts, n points each and one behind the other: the first `count` points of
// each, four at a time. factors(j, i) gives those for points i to i + 3 of the j-th part that is taken.
template <int parts, bool inverse, class From, class To, class FactorsOf>
static void joinParts(From from, To to, int64_t n, int64_t count, FactorsOf factors) {
    // A count that is no multiple of 4 is in effect rounded up, so up to three more points of each
    // part are read and written.
    for (int64_t i = 0; i < count; i += 4) {
        butterfly<parts, f32x4>(
            [&](int j) {
                // The parts are read in the order of partAt, but results go out in plain order.
                // The swap lets the forward factors serve the inverse as well.
                const auto z = swappedIf<inverse>(from.template getVector<f32x4>(partAt(j, parts) * n + i));
                // The part taken first needs no turn, so factors is never asked for j = 0, for
                // which the table has no entry.
                return j ? z * factors(j, i) : z;
            },
            [&](int j, Point<f32x4> z) { to.putVector(j * n + i, swappedIf<inverse>(z)); });
    }
}

// Those of the spec's table, for parts of n points.
static auto factorsFrom(const FftSpec* pSpec, int64_t n) {
    const Factors* records = factorsOf(static_cast<const Fft*>(pSpec)->line.factors, n);
    // The closure keeps just a pointer to the records, so the spec has to outlive it.
    return [=](int j, int64_t i) {
        Point<f32x4> factors;
        // A record holds the factors of one point for all parts, so a vector for one part has to
        // be gathered from four records.
        for (int k = 0; k < 4; ++k) {
            factors.re[k] = records[i + k].factors[j - 1].re;
            factors.im[k] = records[i + k].factors[j - 1].im;
        }
        return factors;
    };
}

template <bool inverse, class To>
static void joinEighths(const float* src, To to, int64_t count, const FftSpec* pSpec) {
    // Unlike in transformEighths, the spec is the one for the joined transform, so a part is an
    // eighth of its length.
    const int64_t n = static_cast<const Fft*>(pSpec)->length / 8;
    joinParts<8, inverse>(Blocks{src}, to, n, count, factorsFrom(pSpec, n));
}

template <bool inverse>
static void fftRadix8Combine(const float* pSrc, float* pDst, int64_t count, const FftSpec* pSpec) {
    joinEighths<inverse>(pSrc, Pairs{pDst}, count, pSpec);
}

template <bool inverse>
static void fftRadix8CombinePlanes(const float* pSrc, float* pDstRe, float* pDstIm, int64_t count,
                                   const FftSpec* pSpec) {
    joinEighths<inverse>(pSrc, Planes{pDstRe, pDstIm}, count, pSpec);
}

template <bool inverse>
static void fftLargeOrderPass(float* pSrcDst, int64_t blockLength, const FftSpec* pSpec) {
    // Blocks of blockLength points have to be transformed already. Each round joins neighbours in
    // place and doubles n: from length / 4 it takes two rounds. Quarters of a block are handled in
    // fours, so blockLength has to be a multiple of 16.
    const int64_t length = static_cast<const Fft*>(pSpec)->length;
    for (int64_t n = blockLength; n < length; n *= 2) {
        // The table has the factors for the first quarter of a part, which lie within an eighth of the
        // circle.
        const auto factors = factorsFrom(pSpec, n / 4);
        // A pair of blocks takes 2 * n points, and a point takes two floats, hence 2 * i below.
        for (int64_t i = 0; i < length; i += 2 * n) {
            unrolled<4>([&](auto eighth) {
                // Quarter number `eighth` starts n / 4 points, or n / 2 floats, further on. For n
                // = 16 and eighth = 1 these are points 4 to 7, joined with 20 to 23.
                const Pairs points = {pSrcDst + 2 * i + eighth * n / 2};
                // Entry 4 of the table for eight parts of n / 4 points turns by k / (2 * n) of the
                // circle, as joining two parts of n points needs. Starting n / 4 points later adds
                // an eighth of the circle, which turned supplies.
                joinParts<2, inverse>(points, points, n, n / 4,
                                      [&](int, int64_t k) { return turned(factors(4, k), eighth); });
            });
        }
    }
}

template <bool inverse>
static void fftLargePassRadix2(const float* pSrc, float* pDst, int64_t width, int64_t groups,
                               const float* pFactors) {
    // A group is two parts of width points, thus 4 * width floats. Every group uses the same width
    // factors, and the inverse takes the forward ones, too.
    for (int64_t i = 0; i < 4 * width * groups; i += 4 * width) {
        joinParts<2, inverse>(Blocks{pSrc + i}, Blocks{pDst + i}, width, width,
                              [=](int, int64_t k) { return Blocks{pFactors}.getVector<f32x4>(k); });
    }
}

// ---- Moves and scaling ----

template <class From, class To>
static void movePoints(From from, To to, int64_t count) {
    // Moves whole vectors, so the last one may go up to three points beyond count.
    for (int64_t i = 0; i < count; i += 4) {
        to.putVector(i, from.template getVector<f32x4>(i));
    }
}

static void fftTileGatherPlanes(const float* pRe, const float* pIm, float* pTile, int64_t step, int64_t rows,
                                int64_t columns) {
    // Here step counts floats, not bytes. Rows of the tile follow each other without a gap, 2 *
    // columns floats apart, so columns has to be a multiple of 4 to keep one row out of the next.
    for (int64_t y = 0; y < rows; ++y) {
        movePoints(Planes{pRe + y * step, pIm + y * step}, Blocks{pTile + 2 * y * columns}, columns);
    }
}

static void fftTileScatterPlanes(float* pRe, float* pIm, const float* pTile, int64_t step, int64_t rows,
                                 int64_t columns) {
    for (int64_t y = 0; y < rows; ++y) {
        movePoints(Blocks{pTile + 2 * y * columns}, Planes{pRe + y * step, pIm + y * step}, columns);
    }
}

template <class T>
static void bitReverseInPlace(T* pSrcDst, int64_t n) {
    // Source and destination are the same here, which bitReverse has to allow for.
    bitReverse(pSrcDst, pSrcDst, n);
}

static StatusCode mulConst(float factor, float* pSrcDst, int32_t len) {
    // Checked before the factor is looked at, so bad arguments are reported even for a factor of
    // 1, which leaves the values alone.
    if (StatusCode error = nullError(pSrcDst) ?: sizeError(len)) {
        return error;
    }
    if (factor == 0) { // infinities and NaNs become 0, too
        map([](f32x4) { return f32x4{}; }, pSrcDst, len, pSrcDst);
    } else if (factor != 1) {
        map<widestVector>([=](auto x) { return x * factor; }, pSrcDst, len, pSrcDst);
    }
    return vekStsNoErr;
}

template <bool inverse>
constexpr FftPassKernels passes = {fftStride8Columns<inverse>, fftStride8ColumnsPlanes<inverse>,
                                   fftRadix8Combine<inverse>,  fftRadix8CombinePlanes<inverse>,
                                   fftLargeOrderPass<inverse>, fftLargePassRadix2<inverse>};
template <class T>
constexpr BitReversalOf<T> bitReversal = {bitReverseInPlace<T>, bitReverse<T>};

const FftPieces* fftPieces() {
    // The entries go by position. passes<false> and passes<true> have the same type, so the
    // compiler wouldn't notice if they changed places. Being static, the table stays valid after
    // the return, and callers have nothing to free.
    static constexpr FftPieces kernels = {
        bitReversal<float>, bitReversal<double>, bitReversal<Complex<double>>, passes<false>,
        passes<true>,       fftTileGatherPlanes, fftTileScatterPlanes,         mulConst};
    return &kernels;
}

} // namespace zelto::LEVEL
