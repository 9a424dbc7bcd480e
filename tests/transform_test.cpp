#include "core/memory.h"
#include "frame.h"

#include <complex>
#include <numbers>

using namespace zelto;

namespace {

// ---- Fourier transform ----

using Points = std::vector<std::complex<double>>;

// e^(-2 pi i k / n) for k = 0 to n - 1
Points turns(int n) {
    Points all;
    for (int k = 0; k < n; ++k) {
        all.push_back(std::polar(1.0, -2 * std::numbers::pi * k / n));
    }
    return all;
}

// The transform of `count` points that lie `distance` apart.
void transformLine(std::complex<double>* points, int count, int distance, const Points& turns) {
    Points line(count);
    for (int k = 0; k < count; ++k) {
        double re = 0, im = 0;
        for (int j = 0; j < count; ++j) {
            const auto x = points[j * distance], turn = turns[int64_t(j) * k % count];
            re += x.real() * turn.real() - x.imag() * turn.imag();
            im += x.real() * turn.imag() + x.imag() * turn.real();
        }
        line[k] = {re, im};
    }
    for (int k = 0; k < count; ++k) {
        points[k * distance] = line[k];
    }
}

Points transformed(Points points, RegionSize size) {
    const Points alongRows = turns(size.width), alongColumns = turns(size.height);
    for (int y = 0; y < size.height; ++y) {
        transformLine(&points[y * size.width], size.width, 1, alongRows);
    }
    for (int x = 0; x < size.width; ++x) {
        transformLine(&points[x], size.height, size.width, alongColumns);
    }
    return points;
}

// The point of a spectrum, and its part, that a packed one holds at a place.
struct Packed {
    int u, v;
    bool imaginary;

    Packed(int x, int y, RegionSize size) {
        const bool real = x == 0 || x == size.width - 1;
        u = (x + 1) / 2;
        v = real ? (y + 1) / 2 : y;
        imaginary = real ? y > 0 && y % 2 == 0 : x % 2 == 0;
    }
};

// Each size has one of the four flags.
int flagFor(RegionSize size) {
    return 1 << (__builtin_ctz(size.width) + __builtin_ctz(size.height)) % 4;
}

double scaleOf(int flag, int flagOfOneDirection, RegionSize size) {
    const double area = double(size.width) * size.height;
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
                const int mirrored =
                    (size.height - at.v) % size.height * size.width + (size.width - at.u) % size.width;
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
    explicit Fft(RegionSize size) {
        EXPECT_EQ(vekiFFTInitAlloc_R_32f(&spec, __builtin_ctz(size.width), __builtin_ctz(size.height),
                                         flagFor(size), 0),
                  0);
    }
    ~Fft() { EXPECT_EQ(vekiFFTFree_R_32f(spec), 0); }
    operator const ImageFftSpec*() const { return spec; }

private:
    ImageFftSpec* spec = nullptr;
};

// Numbers in all channels but the fourth, which holds anything.
std::vector<float> pixelsWithAnyAlpha() {
    std::vector<float> values = finiteValues<float>();
    values.resize(values.size() / 4 * 4);
    for (size_t i = 3; i < values.size(); i += 4) {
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
    const std::vector<RegionSize> large = {{512, 128}, {128, 512}, {2048, 4}, {2, 4096}};
    given.sizes.insert(given.sizes.end(), large.begin(), large.end());
    return given;
}

TEST(Transform, fourier) {
    auto expect = [](auto function, Layout layout, auto model) {
        auto call = [=](float* src, int srcStep, float* dst, int dstStep, RegionSize size) {
            return function(src, srcStep, dst, dstStep, Fft(size), nullptr);
        };
        // In the room that is promised to suffice.
        auto withBuffer = [=](float* src, int srcStep, float* dst, int dstStep, RegionSize size) {
            const Fft spec(size);
            const WorkBuffer buffer(std::max(64 * size.height, 16 * size.width) + 15);
            const MemoryFunctions before = gMemoryFunctions;
            gMemoryFunctions.allocate = [](size_t) -> void* { return nullptr; };
            const StatusCode status = function(src, srcStep, dst, dstStep, spec, buffer);
            gMemoryFunctions = before;
            return status;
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
        given.sizes = {{1, 1}, {8, 2}, {32, 64}};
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
        for (RegionSize size : {RegionSize{1024, 512}, {512, 2048}}) {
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
                most = std::max(most, std::abs(double(pixels[i])));
                error = std::max(error, std::abs(double(result[i]) - pixels[i]));
            }
            EXPECT_LT(error, 1e-6 * most);
        }
    });
}

} // namespace
