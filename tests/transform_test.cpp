/*
 * Checks fast Fourier and cosine kernels against slow models. A model fills the expected image
 * from a source image, and expectImage runs it beside a call that builds the spec the kernel
 * needs, passes a work buffer or null, and lets the spec go again. The Fourier models share one
 * recursive transform in double precision and the Packed layout; the cosine model follows the
 * definition, except where blocks are compared exactly and the float steps are repeated. Where
 * EmptyHeap takes the heap away, specs have to exist already. The tests at the end pin down which
 * error is reported first.
 */
#include "frame.h"
#include "image/transform/kernels.h"

#include <algorithm>
#include <complex>
#include <numbers>

using namespace zelto;

namespace {

// ---- Fourier transform ----

using Points = std::vector<std::complex<double>>;

// The transform of `count` points that lie `distance` apart.
void transform(const std::complex<double>* points, int count, int distance, std::complex<double>* all) {
    // The table holds one full circle in 4096 steps, so count has to be a power of two and at most
    // 4096. For a larger count, most / count would be 0 and each turn 1.
    constexpr int most = 4096;
    static const Points turns = [] {
        Points all;
        for (int k = 0; k < most; ++k) {
            all.push_back(std::polar(1.0, -2 * std::numbers::pi * k / most));
        }
        return all;
    }();
    if (count == 1) {
        *all = *points;
        return;
    }
    const int half = count / 2;
    // The even points go to the first half of all and the odd ones to the second, picked by
    // doubling the distance instead of copying. all must not overlap points, which the second call
    // still reads.
    transform(points, half, 2 * distance, all);
    transform(points + distance, half, 2 * distance, all + half);
    for (int k = 0; k < half; ++k) {
        // Scales k to the table: for count = 8 and k = 1 the index is 512, an angle of -2 * pi /
        // 8. Both sums need the old values, so these are taken before all is written.
        const auto even = all[k], turned = turns[most / count * k] * all[half + k];
        all[k] = even + turned;
        all[half + k] = even - turned;
    }
}

Points transformed(const std::complex<double>* points, int count, int distance) {
    Points all(count);
    transform(points, count, distance, all.data());
    return all;
}

Points transformed(Points image, RegionSize size) {
    for (int y = 0; y < size.height; ++y) {
        std::ranges::copy(transformed(&image[y * size.width], size.width, 1), &image[y * size.width]);
    }
    for (int x = 0; x < size.width; ++x) {
        // The points of a column lie size.width apart. Rows first and columns after them give the
        // transform in both directions, still without a scale.
        const Points column = transformed(&image[x], size.height, size.width);
        for (int y = 0; y < size.height; ++y) {
            image[y * size.width + x] = column[y];
        }
    }
    return image;
}

// The point of a spectrum, and its part, that a packed one holds at a place.
struct Packed {
    int u, v;
    bool imaginary;

    Packed(int x, int y, RegionSize size) {
        // The first and last columns hold u = 0 and u = width / 2. These mirror onto themselves,
        // so half of their rows suffices, and real and imaginary parts alternate downward.
        // Elsewhere they alternate along the row. For width 8, x = 3 is the real and x = 4 the
        // imaginary part of u = 2; in column 0, y = 1 and y = 2 are the parts of v = 1.
        const bool real = x == 0 || x == size.width - 1;
        u = (x + 1) / 2;
        v = real ? (y + 1) / 2 : y;
        // Row 0 of these columns is real, and so is the last row of an even height: for height 8,
        // y = 7 is odd and gives v = 4.
        imaginary = real ? y > 0 && y % 2 == 0 : x % 2 == 0;
    }
};

// Each size has one of the four flags.
int flagFor(RegionSize size) {
    // Built from the base-2 logarithms, so both sides must be powers of two: 8 by 2 gives (3 + 2 *
    // 1) % 4 = 1 and flag 2.
    return 1 << (__builtin_ctz(size.width) + 2 * __builtin_ctz(size.height)) % 4;
}

double scaleOf(int flag, int flagOfOneDirection, RegionSize size) {
    const double area = double(size.width) * size.height;
    // Callers pass 1 for forward and 2 for inverse. So flag 1 divides by the area going forward, 2
    // going back, 4 by its root both ways, and 8 never. An image of 64 by 64 has flag 4, and each
    // direction multiplies by 1 / 64.
    return flag == flagOfOneDirection ? 1 / area : flag == 4 ? 1 / std::sqrt(area) : 1;
}

void forward(Image<float> src, Image<float> dst) {
    const RegionSize size = src.size;
    for (int c = 0; c < dst.layout.used; ++c) {
        Points image;
        for (int i = 0; i < size.width * size.height; ++i) {
            image.push_back(src(i % size.width, i / size.width, c));
        }
        const Points spectrum = transformed(image, size);
        for (int y = 0; y < size.height; ++y) {
            for (int x = 0; x < size.width; ++x) {
                const Packed at(x, y, size);
                // The spectrum of real input repeats itself as conjugates, so the width * height
                // numbers that Packed selects are enough to restore it.
                const auto point = spectrum[at.v * size.width + at.u] * scaleOf(flagFor(size), 1, size);
                dst.set(x, y, c, float(at.imaginary ? point.imag() : point.real()));
            }
        }
    }
}

void inverse(Image<float> src, Image<float> dst) {
    const RegionSize size = src.size;
    for (int c = 0; c < dst.layout.used; ++c) {
        Points spectrum(size.width * size.height);
        for (int y = 0; y < size.height; ++y) {
            for (int x = 0; x < size.width; ++x) {
                const Packed at(x, y, size);
                const double value = src(x, y, c);
                const auto part = at.imaginary ? std::complex(0.0, value) : std::complex(value, 0.0);
                // A packed number stands for two points, as the conjugate belongs to the mirrored
                // place. For 8 by 8, u = 2 and v = 3 mirror to u = 6 and v = 5, which is index 46.
                const int mirrored =
                    (size.height - at.v) % size.height * size.width + (size.width - at.u) % size.width;
                // A point that is its own mirror, such as (0, 0), is added only once, or it would
                // count double.
                if (mirrored != at.v * size.width + at.u) {
                    spectrum[mirrored] += std::conj(part);
                }
                spectrum[at.v * size.width + at.u] += part;
            }
        }
        // The other direction, as the spectrum of a real image is the conjugate of its mirror.
        for (auto& point : spectrum) {
            point = std::conj(point);
        }
        // A full inverse would conjugate the result again, but only its real part is read and that
        // stays the same.
        const Points image = transformed(spectrum, size);
        for (int i = 0; i < size.width * size.height; ++i) {
            dst.set(i % size.width, i / size.width, c,
                    float(image[i].real() * scaleOf(flagFor(size), 2, size)));
        }
    }
}

// A spec for one call, as each belongs to a level.
class Fft {
public:
    // size counts pixels, while the function wants logarithms. The flag is the one by which
    // forward and inverse scale, so the specs and the models must go on using the same flagFor.
    explicit Fft(RegionSize size) {
        EXPECT_EQ(vekiFFTInitAlloc_R_32f(&spec, __builtin_ctz(size.width), __builtin_ctz(size.height),
                                         flagFor(size), 0),
                  0);
    }
    ~Fft() { EXPECT_EQ(vekiFFTFree_R_32f(spec), 0); }
    // Lets a temporary Fft(size) be passed as the spec. It lives until the end of the full
    // expression, and so until the kernel has returned.
    operator const ImageFftSpec*() const { return spec; }

private:
    ImageFftSpec* spec = nullptr;
};

// Numbers in all channels but the fourth, which holds anything.
std::vector<float> pixelsWithAnyAlpha() {
    std::vector<float> values = finiteValues<float>();
    // Whole groups of four keep the NaN and infinity in the alpha place if the list starts over.
    values.resize(values.size() / 4 * 4);
    for (size_t i = 3; i < values.size(); i += 4) {
        // An alpha that got into the sums would turn colour results into NaN or infinity.
        values[i] = i % 8 == 3 ? NAN : INFINITY;
    }
    return values;
}

Given<float> powersOfTwo(Layout layout) {
    Given<float> given = {.layout = layout, .error = 4e-7};
    given.values = layout == AC4 ? pixelsWithAnyAlpha() : finiteValues<float>();
    for (int height = 1; height <= 64; height *= 2) {
        for (int width = 1; width <= 64; width *= 2) {
            given.sizes.push_back({width, height});
        }
    }
    // Long, thin and large shapes, up to the 4096 points per side that transform can handle.
    const std::vector<RegionSize> large = {{512, 128}, {128, 512}, {2048, 4}, {2, 4096},
                                           {4096, 1},  {2048, 1},  {1, 4096}};
    given.sizes.insert(given.sizes.end(), large.begin(), large.end());
    return given;
}

TEST(Transform, fourier) {
    auto expect = [](auto function, Layout layout, auto model) {
        // With a null buffer the kernel has to find room itself; checksArguments expects
        // vekStsMemAllocErr when the heap is empty too.
        auto call = [=](float* src, int srcStep, float* dst, int dstStep, RegionSize size) {
            return function(src, srcStep, dst, dstStep, Fft(size), nullptr);
        };
        // In the room that is promised to suffice.
        auto withBuffer = [=](float* src, int srcStep, float* dst, int dstStep, RegionSize size) {
            const Fft spec(size);
            // For 64 by 64 this is max(4096, 1024) + 15 = 4111 bytes. The spec must be made before
            // EmptyHeap, under which its init would fail. EmptyHeap is destroyed first at the end
            // of the scope, before the buffer and the spec are released.
            const WorkBuffer buffer(std::max(64 * size.height, 16 * size.width) + 15);
            const EmptyHeap emptyHeap;
            return function(src, srcStep, dst, dstStep, spec, buffer);
        };
        expectImage<float>(powersOfTwo(layout), call, model);
        expectImage<float>(powersOfTwo(layout), withBuffer, model);
    };
    expect(vekiFFTFwd_RToPack_32f_C1R, C1, forward);
    expect(vekiFFTFwd_RToPack_32f_C4R, C4, forward);
    expect(vekiFFTFwd_RToPack_32f_AC4R, AC4, forward);
    expect(vekiFFTInv_PackToR_32f_C1R, C1, inverse);
    expect(vekiFFTInv_PackToR_32f_C4R, C4, inverse);
    expect(vekiFFTInv_PackToR_32f_AC4R, AC4, inverse);
}

TEST(Transform, fourierInPlace) {
    auto expect = [](auto function, Layout layout) {
        Given<float> given = powersOfTwo(layout);
        // Replaces the long list by a single pixel, a wide and a tall image, one row and one
        // column.
        given.sizes = {{1, 1}, {8, 2}, {32, 64}, {512, 1}, {1, 128}};
        expectImage<float>(
            given,
            [=](float* srcDst, int step, RegionSize size) {
                return function(srcDst, step, Fft(size), nullptr);
            },
            inverse);
    };
    expect(vekiFFTInv_PackToR_32f_C1IR, C1);
    expect(vekiFFTInv_PackToR_32f_AC4IR, AC4);
}

TEST(Transform, fourierAndBack) {
    forEachLevel([] {
        // The flags of these sizes are 4 and 1, with which both directions together scale by 1.
        // The comparison with the input relies on this: flag 8 would leave the result larger by
        // the area.
        for (RegionSize size : {RegionSize{1024, 1024}, {256, 4096}}) {
            const Fft spec(size);
            const std::vector<float> image = finiteValues<float>();
            const int step = 4 * size.width;
            std::vector<float> pixels;
            for (int i = 0; i < size.width * size.height; ++i) {
                pixels.push_back(image[i % image.size()]);
            }
            std::vector<float> result = pixels;
            EXPECT_EQ(vekiFFTFwd_RToPack_32f_C1R(result.data(), step, result.data(), step, spec, nullptr), 0);
            EXPECT_EQ(vekiFFTInv_PackToR_32f_C1IR(result.data(), step, spec, nullptr), 0);
            double most = 0, error = 0;
            for (size_t i = 0; i < pixels.size(); ++i) {
                // The error is measured against the largest pixel and not the pixel itself, as
                // each result mixes the rounding of the whole image.
                most = std::max(most, std::abs(double(pixels[i])));
                error = std::max(error, std::abs(double(result[i]) - pixels[i]));
            }
            EXPECT_LT(error, 1e-6 * most);
        }
    });
}

// ---- Cosine transform ----

// By its definition, for `count` values that lie `distance` apart.
void cosines(double* values, int count, int distance) {
    // The table covers a full period of 4 * count steps, so an angle can be reduced by taking the
    // remainder. The time grows with the square of count.
    std::vector<double> factors(4 * count), results(count);
    for (int i = 0; i < 4 * count; ++i) {
        factors[i] = std::cos(std::numbers::pi * i / (2 * count)) * std::sqrt(2.0 / count);
    }
    for (int k = 0; k < count; ++k) {
        for (int j = 0; j < count; ++j) {
            // For count = 8, j = 3 and k = 5 the product is 35, and the remainder by 32 gives
            // index 3.
            results[k] += values[j * distance] * factors[int64_t(2 * j + 1) * k % (4 * count)];
        }
    }
    // With this factor the transform keeps the sum of squares: two ones become sqrt(2) and 0.
    results[0] *= std::sqrt(0.5);
    // Written back only now, because each result reads all the values.
    for (int k = 0; k < count; ++k) {
        values[k * distance] = results[k];
    }
}

void cosineTransform(Image<float> src, Image<float> dst) {
    const auto [width, height] = src.size;
    for (int c = 0; c < dst.layout.used; ++c) {
        std::vector<double> values;
        for (int i = 0; i < width * height; ++i) {
            values.push_back(src(i % width, i / width, c));
        }
        // Columns start from the results of the rows. Everything stays in double until the end,
        // where it is rounded once to float.
        for (int y = 0; y < height; ++y) {
            cosines(&values[y * width], width, 1);
        }
        for (int x = 0; x < width; ++x) {
            cosines(&values[x], height, width);
        }
        for (int i = 0; i < width * height; ++i) {
            dst.set(i % width, i / width, c, float(values[i]));
        }
    }
}

class Dct {
public:
    explicit Dct(RegionSize size) { EXPECT_EQ(vekiDCTFwdInitAlloc_32f(&spec, size, 0), 0); }
    ~Dct() { EXPECT_EQ(vekiDCTFwdFree_32f(spec), 0); }
    operator const ImageDctSpec*() const { return spec; }

private:
    ImageDctSpec* spec = nullptr;
};

// The parameter has the type of the C1 function, which the AC4 one must share to be passed here.
// The temporary Dct lives until the call has returned.
auto cosineCall(decltype(vekiDCTFwd_32f_C1R) function) {
    return [=](float* src, int srcStep, float* dst, int dstStep, RegionSize size) {
        return function(src, srcStep, dst, dstStep, Dct(size), nullptr);
    };
}

TEST(Transform, cosine) {
    // None of these lengths has a prime factor above 7; larger ones follow below with a tolerance
    // of their own.
    const int lengths[] = {1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 12, 14, 15, 16, 18, 20, 21, 25, 30, 32, 35, 49, 64};
    const int count = std::size(lengths);
    std::vector<RegionSize> sizes = {{128, 60}, {200, 75}, {256, 9}, {1000, 1},
                                     {1, 300},  {75, 1},   {1, 63},  {98, 1}};
    for (int i = 0; i < count; ++i) {
        // The first pairing sets short widths against long heights, 1 with 64 and 2 with 49. In
        // the second, 5 has no factor in common with the 23 lengths, so i * 5 % count reaches each
        // of them once: i = 1 pairs 2 with 6.
        sizes.push_back({lengths[i], lengths[count - 1 - i]});
        sizes.push_back({lengths[i], lengths[i * 5 % count]});
    }
    for (auto [function, layout] : {std::tuple(&vekiDCTFwd_32f_C1R, C1), {&vekiDCTFwd_32f_AC4R, AC4}}) {
        Given<float> given = {
            .layout = layout, .sizes = sizes, .values = pixelsWithAnyAlpha(), .error = 4e-7};
        if (layout == C1) {
            // Without alpha the NaN and infinity would be pixels, and no result could be compared.
            given.values = finiteValues<float>();
        }
        expectImage<float>(given, cosineCall(function), cosineTransform);
        // Prime factors that take a convolution.
        given.sizes = {{11, 11}, {13, 2}, {1, 17}, {26, 11}, {101, 46}, {8, 683}};
        // These sizes are granted more error than those with small factors. Some sides are primes,
        // such as 101 and 683, others contain one, such as 26 = 2 * 13 and 46 = 2 * 23.
        given.error = 1e-6;
        expectImage<float>(given, cosineCall(function), cosineTransform);
    }
}

// Where the heap refuses what wide vectors need, narrower ones do with the stack.
TEST(Transform, cosineInLittleMemory) {
    auto call = [](float* src, int srcStep, float* dst, int dstStep, RegionSize size) {
        // Made while the heap still works. For 256 by 64 checksArguments expects vekStsMemAllocErr
        // under the same conditions, but 128 by 60 has to succeed.
        const Dct spec(size);
        const EmptyHeap emptyHeap;
        return vekiDCTFwd_32f_C1R(src, srcStep, dst, dstStep, spec, nullptr);
    };
    expectImage<float>({.sizes = {{128, 60}}, .values = finiteValues<float>(), .error = 4e-7}, call,
                       cosineTransform);
}

// Longer than anything by the definition: a row of ones becomes one number.
TEST(Transform, cosineOfALongRow) {
    forEachLevel([] {
        constexpr RegionSize size = {100003, 1}; // a prime
        constexpr int32_t step = 4 * size.width;
        std::vector<float> row(size.width, 1);
        EXPECT_EQ(vekiDCTFwd_32f_C1R(row.data(), step, row.data(), step, Dct(size), nullptr), 0);
        // The first result for n ones is n * sqrt(1 / n) = sqrt(n), here about 316.2, and the
        // others are 0. Once that is taken off, the whole row has to be close to 0.
        row[0] -= std::sqrt(float(size.width));
        EXPECT_LT(std::abs(*std::ranges::max_element(row, {}, [](float x) { return std::abs(x); })), 1e-3);
    });
}

// The steps of the cosines of 8 values: the results of each are rounded.
void sumsAndDifferences(float (&v)[8]) {
    // The binding copies the array, so v can be overwritten at the end. Sums go to places 0 to 3
    // and differences to 4 to 7, the order in which unscaledCosines unpacks them.
    const auto [a, b, c, d, e, f, g, h] = v;
    const float results[] = {a + h, b + g, c + f, d + e, a - h, b - g, c - f, d - e};
    std::ranges::copy(results, v);
}

void unscaledCosines(float (&v)[8]) {
    // s0 to s3 give the even results and d0 to d3 the odd ones. No error is granted to the kernels
    // here, so the grouping has to stay as it is: (t + w0) + w may round differently from t + (w0
    // + w).
    const auto [s0, s1, s2, s3, d0, d1, d2, d3] = v;
    const float e0 = s0 + s3, e1 = s1 + s2, e2 = s1 - s2, e3 = s0 - s3, z = (e2 + e3) * 0.70710677f;
    const float t = (d1 + d2) * 0.76536685f, w0 = d0 * 1.0823922f, p = d0 + d1, q = d2 + d3;
    const float w = 0.41421357f * q + p, w1 = q - p * 0.41421357f;
    const float results[] = {e0 + e1, (t + w0) + w,  e3 + z, (w0 - t) - w1,
                             e0 - e1, (w0 - t) + w1, e3 - z, (t + w0) - w};
    std::ranges::copy(results, v);
}

TEST(Transform, cosineOfBlocksIsExact) {
    auto model = [](Image<float> src, Image<float> dst) {
        for (int c = 0; c < dst.layout.used; ++c) {
            float block[8][8];
            for (int i = 0; i < 64; ++i) {
                block[i / 8][i % 8] = src(i % 8, i / 8, c);
            }
            // Runs the given steps in their order on one row, then goes on to the next.
            auto rows = [&](auto... steps) {
                for (auto& row : block) {
                    (steps(row), ...);
                }
            };
            auto turn = [&] {
                for (int i = 0; i < 64; ++i) {
                    // Swaps from one side of the diagonal only; otherwise each pair would be
                    // swapped back again.
                    if (i % 8 > i / 8) {
                        std::swap(block[i / 8][i % 8], block[i % 8][i / 8]);
                    }
                }
            };
            // Both orders give the same transform in exact arithmetic but round differently. The
            // baseline only adds and subtracts along the rows, then does the columns in full and
            // completes the rows last. The other levels complete the rows first.
            const bool isMx = currentLevel() == levelMx;
            isMx ? rows(sumsAndDifferences) : rows(sumsAndDifferences, unscaledCosines);
            turn();
            rows(sumsAndDifferences, unscaledCosines);
            turn();
            if (isMx) {
                rows(unscaledCosines);
            }
            // Supplies the scale that unscaledCosines leaves out. In a block of ones the sums are
            // 2, a row gives 8 and a column of these 64; times sqrt(0.125) twice, that is 8.
            auto factor = [](int k) {
                const double eighth = std::numbers::pi / 8, cosine = std::cos(k * eighth / 2);
                return k % 4 == 0 ? std::sqrt(0.125) : (k % 2 ? std::cos(eighth) : 1) / (4 * cosine);
            };
            for (int i = 0; i < 64; ++i) {
                // The two factors are multiplied in double and rounded once. Rounding each of them
                // first could change the last bit of the result.
                dst.set(i % 8, i / 8, c, block[i / 8][i % 8] * float(factor(i / 8) * factor(i % 8)));
            }
        }
    };
    expectImage<float>({.sizes = {{8, 8}}, .values = finiteValues<float>()}, cosineCall(vekiDCTFwd_32f_C1R),
                       model);
    expectImage<float>({.layout = AC4, .sizes = {{8, 8}}, .values = pixelsWithAnyAlpha()},
                       cosineCall(vekiDCTFwd_32f_AC4R), model);
}

TEST(Transform, cosineOfBlocksAndBack) {
    // dct8x8Inv takes neither steps nor a size: it works on 64 floats in a row, so the block is
    // presented as an image of one row.
    auto call = [](float* src, int, float* dst, int, RegionSize) {
        return dctBlockKernels()->dct8x8Inv(src, dst);
    };
    auto model = [](Image<float> src, Image<float> dst) {
        // k is the frequency and i the place. The roots match the scale of cosines for 8 values:
        // sqrt(2 / 8) in general, and sqrt(0.5) of that for k = 0.
        auto factor = [](int k, int i) {
            return std::cos(std::numbers::pi * k * (2 * i + 1) / 16) * std::sqrt(k ? 0.25 : 0.125);
        };
        for (int i = 0; i < 64; ++i) {
            double value = 0;
            for (int k = 0; k < 64; ++k) {
                // The quotients by 8 are the row numbers and the remainders the column numbers,
                // for coefficients and values alike.
                value += src(k) * factor(k / 8, i / 8) * factor(k % 8, i % 8);
            }
            dst.set(i, 0, 0, float(value));
        }
    };
    expectImage<float>({.sizes = {{64, 1}}, .values = finiteValues<float>(), .error = 4e-7}, call, model);
}

// ---- Vectors ----

// A spec for one call, in memory of the caller's if it is for an odd order.
template <class Kernels, class Head>
class VectorSpec {
public:
    // For Fourier kernels length is the order and not the number of points, so 8 points, of order
    // 3, use caller memory and 16 points use initAlloc. Both ways have to report the buffer size
    // that getSize announced.
    template <class... Arguments>
    VectorSpec(const Kernels& functions, int32_t length, Arguments... arguments) : kernels(functions) {
        int32_t specBytes, initBytes, workBytes, reported;
        EXPECT_EQ(kernels.getSize(length, arguments..., &specBytes, &initBytes, &workBytes), 0);
        if (length % 2) {
            // The spec is set up in this vector, which must not be resized or moved before free
            // has run.
            memory.resize(specBytes);
            EXPECT_EQ(kernels.init(&spec, length, arguments..., memory.data(), nullptr), 0);
        } else {
            EXPECT_EQ(kernels.initAlloc(&spec, length, arguments...), 0);
        }
        EXPECT_EQ(kernels.getBufSize(spec, &reported), 0);
        EXPECT_EQ(reported, workBytes);
        buffer.resize(workBytes);
    }
    // free has to accept a spec in caller memory as well. Members are destroyed after this body,
    // so that memory still exists here.
    ~VectorSpec() { EXPECT_EQ(kernels.free(spec), 0); }
    operator const Head*() const { return spec; }

    std::vector<uint8_t> buffer;

private:
    const Kernels& kernels;
    std::vector<uint8_t> memory;
    Head* spec = nullptr;
};

// Takes the number of points, a power of two, and passes on its logarithm. The braces build the
// result directly in the caller's variable, so there is no copy whose destructor would free the
// spec a second time.
VectorSpec<FftKernels, FftSpec> vectorFft(const FftKernels& kernels, int32_t length) {
    return {kernels, __builtin_ctz(length), flagFor({length, 1}), 0};
}

// Where the value for a place of a packed spectrum stands if that of the middle point is the second.
int dcNyquistFirst(int place, int length) {
    // For length 8 the places 0 to 7 go to 0, 2, 3, 4, 5, 6, 7 and 1. With length 2 the middle
    // point is second already.
    return place == 0 || length == 2 ? place : place == length - 1 ? 1 : place + 1;
}

void forwardDcNyquistFirst(Image<float> src, Image<float> dst) {
    std::vector<float> row(src.size.width);
    // The same view as dst but with other pixels, so forward writes its single row into a vector,
    // from which the values are then moved to their places.
    Image<float> packed = dst;
    packed.pixels = row.data();
    forward(src, packed);
    for (int x = 0; x < src.size.width; ++x) {
        dst.set(dcNyquistFirst(x, src.size.width), 0, 0, row[x]);
    }
}

void inverseDcNyquistFirst(Image<float> src, Image<float> dst) {
    std::vector<float> row;
    for (int x = 0; x < src.size.width; ++x) {
        row.push_back(src(dcNyquistFirst(x, src.size.width)));
    }
    // src is passed by value, so pointing it at the reordered row does not affect the caller.
    src.pixels = row.data();
    inverse(src, dst);
}

TEST(Transform, fourierOfRealVectors) {
    Given<float> given = {.values = finiteValues<float>(), .error = 4e-7};
    for (int length = 1; length <= 4096; length *= 2) {
        given.sizes.push_back({length, 1});
    }
    auto call = [](auto function) {
        return [=](float* src, int, float* dst, int, RegionSize size) {
            // Asked for within the call, so that the kernels and the spec made from them go
            // together.
            const RealFftKernels& kernels = transformKernels()->fftReal;
            auto spec = vectorFft(kernels, size.width);
            // Powers of two leave 1 and 2 by turns when divided by 3: lengths 1, 4 and 16 get no
            // buffer, 2, 8 and 32 do. The latter are the odd orders, so a buffer comes together
            // with a spec in caller memory.
            return (kernels.*function)(src, dst, spec, size.width % 3 == 1 ? nullptr : spec.buffer.data());
        };
    };
    expectImage<float>(given, call(&FftKernels::fwd), forward);
    expectImage<float>(given, call(&FftKernels::inv), inverse);
    expectImage<float>(given, call(&RealFftKernels::fwdDcNyquistFirst), forwardDcNyquistFirst);
    expectImage<float>(given, call(&RealFftKernels::invDcNyquistFirst), inverseDcNyquistFirst);
}

// Of points whose parts lie in two rows, or as pairs in one.
void complexModel(bool inverse, bool scaled, Image<float> src, Image<float> dst) {
    const bool planes = src.size.height == 2;
    const int count = planes ? src.size.width : src.size.width / 2;
    // Gives the x and y of one part of a point. The imaginary part of point 3 is at (7, 0) among
    // pairs and at (3, 1) in planes.
    auto part = [=](int i, bool im) { return planes ? std::pair(i, int(im)) : std::pair(2 * i + im, 0); };
    // The inverse is computed as the forward transform of the conjugate, conjugated again, so the
    // sign is applied on the way in and on the way out.
    const double sign = inverse ? -1 : 1;
    const RegionSize size = {count, 1};
    const double scale = scaled ? scaleOf(flagFor(size), inverse ? 2 : 1, size) : 1;
    Points points;
    for (int i = 0; i < count; ++i) {
        const auto [reX, reY] = part(i, false);
        const auto [imX, imY] = part(i, true);
        points.emplace_back(src(reX, reY), sign * src(imX, imY));
    }
    points = transformed(points.data(), count, 1);
    for (int i = 0; i < count; ++i) {
        const auto [reX, reY] = part(i, false);
        const auto [imX, imY] = part(i, true);
        dst.set(reX, reY, 0, float(scale * points[i].real()));
        dst.set(imX, imY, 0, float(scale * sign * points[i].imag()));
    }
}

float* below(float* row, int step) {
    // Steps count bytes, so the move is made on a char pointer.
    return reinterpret_cast<float*>(reinterpret_cast<char*>(row) + step);
}

// Expects call(inverse, src, srcStep, dst, dstStep, size) to transform `least` points or more.
template <class Call>
void expectPoints(int least, bool planes, Given<float> given, Call call) {
    // Only the test with pairs from one point on calls kernels that scale. Planes and transforms
    // in parts are expected without a scale, whatever the flag of the spec.
    const bool scaled = !planes && least == 1; // the rest is for others to scale
    given.values = finiteValues<float>();
    given.error = 4e-7;
    for (int count = least; count <= 4096; count *= 2) {
        given.sizes.push_back({planes ? count : 2 * count, planes ? 2 : 1});
    }
    for (bool inverse : {false, true}) {
        expectImage<float>(
            given,
            [=](float* src, int srcStep, float* dst, int dstStep, RegionSize size) {
                return call(inverse, src, srcStep, dst, dstStep, size);
            },
            [=](Image<float> src, Image<float> dst) { complexModel(inverse, scaled, src, dst); });
    }
}

TEST(Transform, fourierOfComplexVectors) {
    expectPoints(1, false, {}, [](bool inverse, float* src, int, float* dst, int, RegionSize size) {
        const FftKernels& kernels = transformKernels()->fftComplex;
        return (inverse ? kernels.inv : kernels.fwd)(src, dst, vectorFft(kernels, size.width / 2), nullptr);
    });
    expectPoints(1, true, {},
                 [](bool inverse, float* src, int srcStep, float* dst, int dstStep, RegionSize size) {
                     const TransformKernels& kernels = *transformKernels();
                     return (inverse ? kernels.fftInv : kernels.fftFwd)
                         .planes(src, below(src, srcStep), dst, below(dst, dstStep),
                                 vectorFft(kernels.fftComplex, size.width), nullptr);
                 });
    expectPoints(1, true, {},
                 [](bool inverse, float* src, int srcStep, float* dst, int dstStep, RegionSize size) {
                     const TransformKernels& kernels = *transformKernels();
                     float *const im = below(src, srcStep), *const dstIm = below(dst, dstStep);
                     const BitReversalOf<float>& order = *fftPieces();
                     // corePlanes gets only dst, with its points already in bit-reversed order.
                     // Copying a row onto itself would overwrite points not yet read, so the case
                     // in place has a function of its own.
                     if (src == dst) {
                         order.bitReverseInPlace(src, size.width);
                         order.bitReverseInPlace(im, size.width);
                     } else {
                         order.bitReverseCopy(src, dst, size.width);
                         order.bitReverseCopy(im, dstIm, size.width);
                     }
                     return (inverse ? kernels.fftInv : kernels.fftFwd)
                         .corePlanes(dst, dstIm, vectorFft(kernels.fftComplex, size.width), nullptr);
                 });
}

// The transforms of every fourth point from the first on, from the third, the second and the fourth.
struct Quarters {
    std::vector<float> re, im;

    Quarters(bool inverse, int count, const float* srcRe, const float* srcIm, int distance)
        : re(count), im(count) {
        int place = 0;
        // This is the bit-reversed order of two bits. It puts the two quarters of even points side
        // by side, then the two of odd ones, ready to be joined by twos. For 32 points the second
        // quarter holds the points 2, 6, 10 and so on up to 30.
        for (int first : {0, 2, 1, 3}) {
            for (int i = first; i < count; i += 4, ++place) {
                // memcpy does not need the rows to be aligned for float. As the source is copied
                // in full here, callers may overwrite it afterwards.
                memcpy(&re[place], srcRe + i * distance, sizeof(float));
                memcpy(&im[place], srcIm + i * distance, sizeof(float));
            }
        }
        const TransformKernels& kernels = *transformKernels();
        const auto spec = vectorFft(kernels.fftComplex, count / 4);
        for (int i = 0; i < count; i += count / 4) {
            (inverse ? kernels.fftInv : kernels.fftFwd).planes(&re[i], &im[i], &re[i], &im[i], spec, nullptr);
        }
    }
};

const FftPassKernels& passes(bool inverse) {
    return inverse ? fftPieces()->fftInv : fftPieces()->fftFwd;
}

TEST(Transform, fourierInParts) {
    // Every eighth point.
    expectPoints(
        32, false, {.inPlace = false}, [](bool inverse, float* src, int, float* dst, int, RegionSize size) {
            const FftKernels& kernels = transformKernels()->fftComplex;
            // size.width counts floats, two for each point. An image of 64 floats has 32 points,
            // so eighth is a spec for 4 points and all one for 32.
            const auto eighth = vectorFft(kernels, size.width / 16), all = vectorFft(kernels, size.width / 2);
            std::vector<float> between(size.width);
            auto columns = passes(inverse).stride8Columns;
            EXPECT_EQ(columns(src, between.data(), eighth), 0);
            // Each call takes four of the eight columns. The second starts at point 4, which is 8
            // floats on, and fills the other half of between.
            EXPECT_EQ(columns(src + 8, &between[size.width / 2], eighth), 0);
            passes(inverse).radix8Combine(between.data(), dst, size.width / 16, all);
            return vekStsNoErr;
        });
    expectPoints(32, true, {.inPlace = false},
                 [](bool inverse, float* src, int srcStep, float* dst, int dstStep, RegionSize size) {
                     const FftKernels& kernels = transformKernels()->fftComplex;
                     const auto eighth = vectorFft(kernels, size.width / 8),
                                all = vectorFft(kernels, size.width);
                     std::vector<float> between(2 * size.width);
                     float* im = below(src, srcStep);
                     auto columns = passes(inverse).stride8ColumnsPlanes;
                     EXPECT_EQ(columns(src, im, between.data(), eighth), 0);
                     // In planes four points are only 4 floats on, in both rows, but between still
                     // holds both parts, so its second half starts at size.width.
                     EXPECT_EQ(columns(src + 4, im + 4, &between[size.width], eighth), 0);
                     passes(inverse).radix8CombinePlanes(between.data(), dst, below(dst, dstStep),
                                                         size.width / 8, all);
                     return vekStsNoErr;
                 });
    // Every fourth point, joined twice by two.
    expectPoints(64, false, {}, [](bool inverse, float* src, int, float* dst, int, RegionSize size) {
        const int count = size.width / 2;
        const Quarters quarters(inverse, count, src, src + 1, 2);
        for (int i = 0; i < count; ++i) {
            memcpy(dst + 2 * i, &quarters.re[i], sizeof(float));
            memcpy(dst + 2 * i + 1, &quarters.im[i], sizeof(float));
        }
        const auto all = vectorFft(transformKernels()->fftComplex, count);
        // Joins the four quarters, which stand in dst in the order that Quarters gave them, into
        // one transform of count points.
        passes(inverse).largeOrderPass(dst, count / 4, all);
        return vekStsNoErr;
    });
    // The same in two tiles.
    expectPoints(32, true, {},
                 [](bool inverse, float* src, int srcStep, float* dst, int dstStep, RegionSize size) {
                     const Quarters quarters(inverse, size.width, src, below(src, srcStep), 1);
                     // A quarter has length points, and a tile takes half the columns of all four
                     // quarters. For 32 points that is 8 points in a quarter, 4 columns and a tile
                     // of 4 * 4 complex values, or 32 floats.
                     const int length = size.width / 4, columns = length / 2;
                     std::vector<float> tile(8 * columns), factors(4 * columns);
                     for (int left = 0; left < length; left += columns) {
                         fftPieces()->fftTileGatherPlanes(&quarters.re[left], &quarters.im[left], tile.data(),
                                                          length, 4, columns);
                         // The first round joins quarters into halves and the second joins the
                         // halves, so the runs double while their number goes from 2 to 1.
                         for (int rows : {1, 2}) {
                             for (int i = 0; i < rows * columns; ++i) {
                                 // k is the place within the whole run and not within the tile.
                                 // For 32 points, left = 4, rows = 2 and i = 5 give k = 4 + 1 + 8
                                 // = 13 and an angle of -13 * pi / 16. Both directions are given
                                 // the same factors.
                                 const double k = left + i % columns + i / columns * length;
                                 const auto factor = std::polar(1.0, -std::numbers::pi * k / (rows * length));
                                 // Four real parts are followed by their four imaginary parts, so
                                 // i = 5 goes to 9 and 13. The groups are full only if columns is
                                 // a multiple of 4, which holds from 32 points on.
                                 factors[i / 4 * 8 + i % 4] = float(factor.real());
                                 factors[i / 4 * 8 + i % 4 + 4] = float(factor.imag());
                             }
                             passes(inverse).largePassRadix2(tile.data(), tile.data(), rows * columns,
                                                             2 / rows, factors.data());
                         }
                         fftPieces()->fftTileScatterPlanes(dst + left, below(dst, dstStep) + left,
                                                           tile.data(), length, 4, columns);
                     }
                     return vekStsNoErr;
                 });
}

TEST(Transform, cosineOfVectors) {
    Given<float> given = {.values = finiteValues<float>(), .error = 1e-6};
    // Odd lengths put the spec in caller memory, and lengths that leave 1 when divided by 3 get no
    // buffer. All four combinations occur, for example with 7, 3, 4 and 8.
    for (int length : {1, 2, 3, 4, 7, 8, 11, 16, 60, 101, 512, 1000}) {
        given.sizes.push_back({length, 1});
    }
    auto call = [](float* src, int, float* dst, int, RegionSize size) {
        const DctKernels& kernels = transformKernels()->dct;
        VectorSpec<DctKernels, DctSpec> spec(kernels, size.width, 0);
        return kernels.fwd(src, dst, spec, size.width % 3 == 1 ? nullptr : spec.buffer.data());
    };
    expectImage<float>(given, call, cosineTransform);
}

template <class T>
void expectBitReversal() {
    forEachLevel([] {
        const BitReversalOf<T>& kernels = *fftPieces();
        for (int order = 0; order <= 10; ++order) {
            const int n = 1 << order;
            std::vector<T> src(n), expected(n), dst(n);
            for (int i = 0; i < n; ++i) {
                int reversed = 0;
                for (int bit = 0; bit < order; ++bit) {
                    // Moves a bit to the mirrored position: for order 3, i = 3 or 011 goes to 6 or
                    // 110.
                    reversed |= (i >> bit & 1) << (order - 1 - bit);
                }
                // Fills the element with one byte value. i / 256 tells elements 256 apart from
                // each other, which i * 37 alone would not do in a byte. memcmp compares the
                // bytes, so patterns that are NaNs count too.
                memset(&src[i], i * 37 + i / 256, sizeof(T));
                expected[reversed] = src[i];
            }
            kernels.bitReverseCopy(src.data(), dst.data(), n);
            EXPECT_EQ(memcmp(dst.data(), expected.data(), n * sizeof(T)), 0) << n;
            // Comes last because it changes src, which bitReverseCopy has to read untouched.
            kernels.bitReverseInPlace(src.data(), n);
            EXPECT_EQ(memcmp(src.data(), expected.data(), n * sizeof(T)), 0) << n;
        }
    });
}

TEST(Transform, bitReversal) {
    expectBitReversal<float>();
    expectBitReversal<double>();
    expectBitReversal<Complex<double>>();
}

TEST(Transform, multiplicationByAConstant) {
    // Factors 0 and -0 must both give a plain 0, even where a product would be -0 or NaN, and 1
    // must return x as it is. NAN equals neither and is multiplied.
    for (float factor : {0.0f, -0.0f, 1.0f, -1.7f, NAN}) {
        expectVector<float>(
            {},
            [=](float* srcDst, int32_t len) { return fftPieces()->mulConstInPlace32f(factor, srcDst, len); },
            [=](float x) { return factor == 0   ? 0
                                  : factor == 1 ? x
                                                : x * factor; });
    }
}

// ---- Statuses ----

TEST(Transform, checksArguments) {
    // A null spec and a pointer to memory that holds no spec must be told apart by their status.
    ImageFftSpec *const noFft = nullptr, *const notFft = anyDst;
    ImageDctSpec *const noDct = nullptr, *const notDct = anyDst;
    // A null pointer is reported before the order -1, and an order outside the range before the
    // flag 0. Order 28 is refused only once the flag is valid, as the rows with flags 3 and 8
    // show.
    expectErrors(vekiFFTInitAlloc_R_32f, {{vekStsNullPtrErr, nullptr, -1, 0, 0, 0},
                                          {vekStsFftOrderErr, anyDst, -1, 0, 0, 0},
                                          {vekStsFftOrderErr, anyDst, 0, -1, 0, 0},
                                          {vekStsFftOrderErr, anyDst, 0, 31, 0, 0},
                                          {vekStsFftFlagErr, anyDst, 28, 0, 3, 0},
                                          {vekStsFftFlagErr, anyDst, 0, 0, 0, 0},
                                          {vekStsFftOrderErr, anyDst, 28, 0, 8, 0},
                                          {vekStsFftOrderErr, anyDst, 0, 28, 1, 0}});
    expectErrors(vekiFFTFree_R_32f, {{vekStsNullPtrErr, noFft}, {vekStsContextMatchErr, notFft}});
    // INT32_MAX is a legal size that fails for want of memory, unlike 0 and -1.
    expectErrors(vekiDCTFwdInitAlloc_32f, {{vekStsNullPtrErr, nullptr, {0, 0}, 0},
                                           {vekStsSizeErr, anyDst, {0, 1}, 0},
                                           {vekStsSizeErr, anyDst, {1, -1}, 0},
                                           {vekStsMemAllocErr, anyDst, {INT32_MAX, 1}, 0}});
    expectErrors(vekiDCTFwdFree_32f, {{vekStsNullPtrErr, noDct}, {vekStsContextMatchErr, notDct}});

    forEachLevel([&] {
        // These must be built before EmptyHeap, since both init calls below fail under it.
        const Fft fft({64, 64}), row({4096, 1});
        const Dct dct({256, 64}), column({1, 4096});
        const EmptyHeap emptyHeap;
        EXPECT_EQ(vekiFFTInitAlloc_R_32f(anyDst, 5, 5, 1, 0), vekStsMemAllocErr);
        EXPECT_EQ(vekiDCTFwdInitAlloc_32f(anyDst, {5, 5}, 0), vekStsMemAllocErr);
        // Walks through the checks in order: a null spec, a pointer that is no spec, the image
        // pointers, the steps and finally memory. The spec is judged even while both images are
        // null.
        auto expectAll = [](auto function, const auto& spec, auto none, auto other) {
            EXPECT_EQ(function(nullptr, 0, nullptr, 0, none, nullptr), vekStsNullPtrErr);
            EXPECT_EQ(function(nullptr, 0, nullptr, 0, other, nullptr), vekStsContextMatchErr);
            EXPECT_EQ(function(nullptr, 0, anyDst, 0, spec, nullptr), vekStsNullPtrErr);
            EXPECT_EQ(function(anySrc, 0, nullptr, 0, spec, nullptr), vekStsNullPtrErr);
            EXPECT_EQ(function(anySrc, 0, anyDst, 1, spec, nullptr), vekStsStepErr);
            EXPECT_EQ(function(anySrc, 1, anyDst, -1, spec, nullptr), vekStsStepErr);
            EXPECT_EQ(function(anySrc, 256, anyDst, 256, spec, nullptr), vekStsMemAllocErr);
        };
        expectAll(vekiFFTFwd_RToPack_32f_C1R, fft, noFft, notFft);
        expectAll(vekiFFTInv_PackToR_32f_AC4R, row, noFft, notFft);
        expectAll(vekiDCTFwd_32f_C1R, dct, noDct, notDct);
        expectAll(vekiDCTFwd_32f_AC4R, column, noDct, notDct);
        // A call that fails must not write, so the memory still has to equal that of a fresh
        // AnyPointer.
        EXPECT_EQ(anyDst.memory, AnyPointer().memory);
    });
}

TEST(Transform, vectorsCheckArguments) {
    forEachLevel([] {
        const auto& [fft, complexFft, dct] =
            std::tie(transformKernels()->fftReal, transformKernels()->fftComplex, transformKernels()->dct);
        int32_t bytes;
        // A bad order is reported before null results, and null results before a bad flag. Only
        // with a valid flag is 28 refused for real input, while the complex kernels accept 27.
        EXPECT_EQ(fft.getSize(31, 0, 0, nullptr, nullptr, nullptr), vekStsFftOrderErr);
        EXPECT_EQ(fft.getSize(28, 0, 0, &bytes, &bytes, nullptr), vekStsNullPtrErr);
        EXPECT_EQ(fft.getSize(28, 0, 0, &bytes, &bytes, &bytes), vekStsFftFlagErr);
        EXPECT_EQ(fft.getSize(28, 1, 0, &bytes, &bytes, &bytes), vekStsFftOrderErr);
        EXPECT_EQ(complexFft.getSize(27, 1, 0, &bytes, &bytes, &bytes), 0);
        EXPECT_EQ(fft.init(nullptr, 28, 0, 0, nullptr, nullptr), vekStsNullPtrErr);
        // Unlike getSize, init refuses order 28 before it looks at the flag 0. Missing memory also
        // comes before the flag.
        EXPECT_EQ(fft.init(anyDst, 28, 0, 0, nullptr, nullptr), vekStsFftOrderErr);
        EXPECT_EQ(fft.init(anyDst, 1, 0, 0, nullptr, nullptr), vekStsNullPtrErr);
        EXPECT_EQ(fft.init(anyDst, 1, 0, 0, anyDst, nullptr), vekStsFftFlagErr);
        EXPECT_EQ(dct.getSize(0, 0, nullptr, nullptr, nullptr), vekStsSizeErr);
        EXPECT_EQ(dct.getSize(INT32_MAX, 0, &bytes, &bytes, &bytes), vekStsMemAllocErr);
        // Here the null pointer is reported before the length 0, while getSize above names the
        // length first.
        EXPECT_EQ(dct.initAlloc(nullptr, 0, 0), vekStsNullPtrErr);
        EXPECT_EQ(dct.initAlloc(anyDst, INT32_MAX, 0), vekStsMemAllocErr);

        const auto spec = vectorFft(fft, 4096);
        // The complex kernels have to refuse a spec made for real input. free must leave it
        // intact, as it is used again below and then released by its own destructor.
        auto* const otherKind = const_cast<FftSpec*>(static_cast<const FftSpec*>(spec));
        EXPECT_EQ(complexFft.free(otherKind), vekStsContextMatchErr);
        EXPECT_EQ(complexFft.getBufSize(otherKind, &bytes), vekStsContextMatchErr);
        EXPECT_EQ(complexFft.inv(nullptr, nullptr, otherKind, nullptr), vekStsContextMatchErr);
        const EmptyHeap emptyHeap;
        EXPECT_EQ(fft.fwd(nullptr, nullptr, nullptr, nullptr), vekStsNullPtrErr);
        EXPECT_EQ(fft.fwd(nullptr, anyDst, spec, nullptr), vekStsNullPtrErr);
        // Arguments are right at last, but there is neither a buffer nor a heap for the room that
        // 4096 points need.
        EXPECT_EQ(fft.fwd(anySrc, anyDst, spec, nullptr), vekStsMemAllocErr);
        EXPECT_EQ(fft.initAlloc(anyDst, 5, 1, 0), vekStsMemAllocErr);
        EXPECT_EQ(anyDst.memory, AnyPointer().memory);
    });
}

} // namespace
