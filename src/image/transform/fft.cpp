// The two-dimensional Fourier transform of real images. A spectrum takes the place of its image: of the
// columns 0 to width / 2 that are not the mirror of others, the first and the last belong to real signals and
// have one float a row, all others two.
#include "image/transform/fft_real.h"

namespace zelto::LEVEL {

struct ImageFft : ImageFftSpec {
    // Up to this length four channels are faster side by side than each as a line.
    static constexpr int64_t shortLine = 2048;

    int64_t width, height;
    bool isLine;
    Scales scales;
    LineTables line;
    FourierTables tables;

    ImageFft(Arena& arena, int32_t orderX, int32_t orderY, int32_t flag)
        : ImageFftSpec{imageFftKind}, width(int64_t(1) << orderX), height(int64_t(1) << orderY),
          isLine(min(width, height) == 1), scales(flag, double(width) * double(height)),
          line(arena, isLine ? width * height / 2 : 0),
          tables(arena, max(width, height),
                 !isLine                       ? max(width / 2, height)
                 : width * height <= shortLine ? width * height / 2
                                               : 1) {}
};

// `lanes` complex values lie as two vectors in a row: real and imaginary parts by turns, or pixels of them.
template <int channels, class V>
[[gnu::always_inline]] inline Point<V> separated(V a, V b) {
    if constexpr (channels == 1) {
        const auto [re, im] = separate(a, b);
        return {re, im};
    } else if constexpr (lanesOf<V> == 8) {
        return {__builtin_shufflevector(a, b, 0, 1, 2, 3, 8, 9, 10, 11),
                __builtin_shufflevector(a, b, 4, 5, 6, 7, 12, 13, 14, 15)};
    } else {
        return {a, b};
    }
}

template <int channels, class V>
[[gnu::always_inline]] inline Interleaved<V> joined(Point<V> z) {
    if constexpr (channels == 1) {
        return interleave<V>(z.re, z.im);
    } else {
        const Point<V> pixels = separated<channels, V>(z.re, z.im); // the same exchange
        return {pixels.re, pixels.im};
    }
}

template <bool inverse, Layout layout, class V>
static void transformRows(const Region<float>& region, const ImageFft& fft, Arena work) {
    auto* const z = work.take<Point<V>>(fft.width / 2);
    forRowsAsLanes<V, layout>(region, [&] [[gnu::always_inline]] (auto load, auto store) {
        transformReal<inverse>(z, fft.width, fft.scales[inverse], fft.tables, load, store);
    });
}

// The columns that belong to real signals, `distance` elements apart. Those of one channel go side by side.
template <bool inverse, Layout layout>
static void transformRealColumns(const Region<float>& region, const ImageFft& fft, Arena work) {
    auto* const z = work.take<Point<f32x4>>(fft.height / 2);
    const int64_t last = region.width - layout.channels;
    for (int64_t x = 0; x <= last; x += layout.channels == 1 || last == 0 ? last + 1 : last) {
        transformReal<inverse>(
            z, fft.height, 1, fft.tables,
            [&](int64_t y, f32x4(&v)[4], int count) {
                for (int i = 0; i < count; ++i) {
                    const float* row = region.srcRow(y + i);
                    v[i] = layout.channels == 1 ? f32x4{elements(row)[0], elements(row)[last]}
                                                : loadByLayout<layout, f32x4>(row + x);
                }
            },
            [&](int64_t y, f32x4(&v)[4], int count) {
                for (int i = 0; i < count; ++i) {
                    float* row = region.dstRow(y + i);
                    if constexpr (layout.channels == 1) {
                        elements(row)[last] = v[i][1];
                        elements(row)[0] = v[i][0];
                    } else {
                        storeByLayout(row + x, v[i], layout);
                    }
                }
            });
    }
}

// All other columns, `vectors` pairs of vectors at a time.
template <bool inverse, Layout layout>
static void transformColumns(const Region<float>& region, const ImageFft& fft, int64_t vectors, Arena work) {
    using V = FloatVector;
    constexpr int channels = layout.channels, pair = 2 * lanesOf<V>;
    auto* const z = work.take<Point<V>>(vectors * fft.height);
    auto strip = [&] [[gnu::always_inline]] (int64_t x, int pairs, auto low, auto high) {
        transform(
            z, pairs, fft.height, fft.tables.factors,
            [&] [[gnu::always_inline]] (int i, int64_t y) {
                const float* from = region.srcRow(y) + x + i * pair;
                return swappedIf<inverse>(separated<channels, V>(
                    loadByLayout<layout, V>(from, low), loadByLayout<layout, V>(from + lanesOf<V>, high)));
            },
            [&] [[gnu::always_inline]] (int i, int64_t y, Point<V> point) {
                float* to = region.dstRow(y) + x + i * pair;
                const Interleaved<V> values = joined<channels, V>(swappedIf<inverse>(point));
                storeByLayout(to, values.low, layout, low);
                storeByLayout(to + lanesOf<V>, values.high, layout, high);
            });
    };
    const int64_t end = region.width - channels;
    int64_t x = channels;
    while (x <= end - pair) {
        const int pairs = int(min(vectors, (end - x) / pair));
        strip(x, pairs, AllLanes<V>(), AllLanes<V>());
        x += pairs * pair;
    }
    if constexpr (channels < lanesOf<V>) {
        if (x < end) {
            const int left = int(end - x), low = min(left, lanesOf<V>);
            strip(x, 1, FirstLanes<V>{low}, FirstLanes<V>{left - low});
        }
    }
}

template <bool inverse, Layout layout>
static StatusCode applyFft(const float* pSrc, int32_t srcStep, float* pDst, int32_t dstStep,
                           const ImageFftSpec* pSpec, uint8_t* pBuffer) {
    if (StatusCode error = nullError(pSpec) ?: kindError(pSpec, imageFftKind) ?: nullError(pSrc, pDst)
                                            ?: stepError(srcStep, dstStep)) {
        return error;
    }
    const auto& fft = *static_cast<const ImageFft*>(pSpec);
    const int64_t width = fft.width * layout.channels, length = fft.width * fft.height;
    const Region<float> whole = {pSrc, srcStep, pDst, dstStep, width, fft.height};
    if (fft.isLine && (layout.channels == 1 || length > ImageFft::shortLine)) {
        const WorkMemory work((isDense<layout>(whole) ? 1 : 2) * length * int64_t(sizeof(float)), pBuffer);
        if (!work.arena) {
            return vekStsMemAllocErr;
        }
        Arena arena = work.arena;
        auto* const z = arena.take<Point<float>>(length / 2);
        forEachLine<layout>(whole, arena.take<float>(length), [&](const float* src, float* dst) {
            transformRealLine<inverse>(src, dst, z, fft.scales[inverse], fft.line, fft.tables);
        });
        return vekStsNoErr;
    }

    // Points of several vectors side by side are faster, of more where rows lie pages apart, if there is so
    // much memory. A host's buffer has room for one: it has 64 bytes for each row or 16 for each column.
    constexpr int64_t pointBytes = sizeof(Point<FloatVector>);
    const int64_t most = min(int64_t(width < 2048 ? 8 : 16), INT32_MAX / (fft.height * pointBytes));
    const int64_t vectors = pBuffer ? 1 : max(int64_t(1), min(most, fft.width / (2 * floatLanes)));
    // Rows take vectors of four lanes if there is only one, or if wider ones need more memory than the buffer
    // or a block of the heap has.
    const int64_t rowBytes = fft.width / 2 * pointBytes;
    const bool narrowRows = fft.height == 1 || rowBytes > (pBuffer ? 64 * fft.height : INT32_MAX);
    const int64_t usedByRows = narrowRows ? fft.width / 2 * int64_t(sizeof(Point<f32x4>)) : rowBytes;
    const WorkMemory work(max(vectors * fft.height * pointBytes, usedByRows), pBuffer);
    if (!work.arena) {
        return vekStsMemAllocErr;
    }
    auto rows = [&](const Region<float>& region) {
        if (narrowRows) {
            transformRows<inverse, layout, f32x4>(region, fft, work.arena);
        } else {
            transformRows<inverse, layout, FloatVector>(region, fft, work.arena);
        }
    };
    auto columns = [&](const Region<float>& region) {
        transformColumns<inverse, layout>(region, fft, vectors, work.arena);
        transformRealColumns<inverse, layout>(region, fft, work.arena);
    };
    if (fft.height == 1) {
        rows(whole);
    } else if (inverse) {
        columns(whole);
        rows(whole.inPlace());
    } else {
        rows(whole);
        columns(whole.inPlace());
    }
    return vekStsNoErr;
}

static StatusCode makeFft(ImageFftSpec** ppFFTSpec, int32_t orderX, int32_t orderY, int32_t flag, int32_t) {
    if (StatusCode error = nullError(ppFFTSpec) ?: specError(flag, orderX, orderY)) {
        return error;
    }
    auto* fft = makeObject<ImageFft>(orderX, orderY, flag);
    if (!fft) {
        return vekStsMemAllocErr;
    }
    fft->line.fill();
    fft->tables.fill();
    *ppFFTSpec = fft;
    return vekStsNoErr;
}

static StatusCode freeFft(ImageFftSpec* pFFTSpec) {
    return freeObject(pFFTSpec, imageFftKind);
}

EXPORT(vekiFFTInitAlloc_R_32f) = makeFft;
EXPORT(vekiFFTFree_R_32f) = freeFft;
EXPORT(vekiFFTFwd_RToPack_32f_C1R) = applyFft<false, C1>;
EXPORT(vekiFFTFwd_RToPack_32f_C4R) = applyFft<false, C4>;
EXPORT(vekiFFTFwd_RToPack_32f_AC4R) = applyFft<false, AC4>;
EXPORT(vekiFFTInv_PackToR_32f_C1R) = applyFft<true, C1>;
EXPORT(vekiFFTInv_PackToR_32f_C4R) = applyFft<true, C4>;
EXPORT(vekiFFTInv_PackToR_32f_AC4R) = applyFft<true, AC4>;
EXPORT(vekiFFTInv_PackToR_32f_C1IR) = inPlace<applyFft<true, C1>>;
EXPORT(vekiFFTInv_PackToR_32f_AC4IR) = inPlace<applyFft<true, AC4>>;

} // namespace zelto::LEVEL
