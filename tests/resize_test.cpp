#include "frame.h"

namespace zelto {

static int32_t bufferSize(RegionRect srcRoi, RegionRect dstRoi, int32_t channels, int32_t interpolation) {
    int32_t size = -1;
    EXPECT_EQ(vekiResizeGetBufSize(&srcRoi, &dstRoi, channels, interpolation, &size), vekStsNoErr);
    return size;
}

// What a source pixel at distance t weighs.
static double weight(int32_t mode, double t) {
    t = std::abs(t);
    // The cubics in their usual form, by the parameters of the family.
    auto cubic = [t](double b, double c) {
        return t < 1   ? ((12 - 9 * b - 6 * c) * t * t * t + (-18 + 12 * b + 6 * c) * t * t + 6 - 2 * b) / 6
               : t < 2 ? ((-b - 6 * c) * t * t * t + (6 * b + 30 * c) * t * t + (-12 * b - 48 * c) * t +
                          8 * b + 24 * c) /
                             6
                       : 0;
    };
    auto sinc = [](double x) { return x == 0 ? 1 : std::sin(M_PI * x) / (M_PI * x); };
    switch (mode) {
    case resizeModeLinear:
        return std::max(0.0, 1 - t);
    case resizeModeCubic: // the polynomial through four points
        return t < 1 ? (1 - t * t) * (2 - t) / 2 : t < 2 ? (1 - t) * (2 - t) * (3 - t) / 6 : 0;
    case resizeModeBSpline:
        return cubic(1, 0);
    case resizeModeCatmullRom:
        return cubic(0, 0.5);
    case resizeModeB05C03:
        return cubic(0.5, 0.3);
    default:
        return t < 3 ? sinc(t) * sinc(t / 3) : 0;
    }
}

// The pixels of a row or column that make the i-th of the destination, with their weights.
static std::vector<std::pair<int, double>> tapsOf(int32_t mode, int i, int srcSize, double factor) {
    std::vector<std::pair<int, double>> taps;
    if (mode == resizeModeNearest) {
        return {{int((i + 0.5) / factor - 1e-10), 1}};
    }
    const double centre = (i + 0.5) / factor - 0.5;
    double sum = 0;
    for (int k = int(i / factor) - 4; k <= i / factor + 1 / factor + 4; ++k) {
        const double covered = std::min(k + 1.0, (i + 1) / factor) - std::max(double(k), i / factor);
        const double w = mode == resizeModeSuper ? std::max(0.0, covered) : weight(mode, k - centre);
        if (w != 0) {
            taps.push_back({std::clamp(k, 0, srcSize - 1), w});
            sum += w;
        }
    }
    for (auto& tap : taps) {
        tap.second /= sum;
    }
    return taps;
}

static int32_t modeFor(int32_t mode, RegionSize src) {
    const int smaller = std::min(src.width, src.height);
    mode = mode == resizeModeLanczos && smaller < 6 ? int32_t(resizeModeCubic) : mode;
    return mode >= resizeModeCubic && mode <= resizeModeB05C03 && smaller < 4 ? int32_t(resizeModeLinear)
                                                                              : mode;
}

TEST(Resize, EveryModeFollowsItsKernel) {
    const std::vector<RegionSize> sizes = {{2, 3},   {3, 5},   {5, 4},   {6, 6},   {7, 9},   {11, 8}, {16, 6},
                                           {19, 17}, {31, 12}, {40, 33}, {67, 10}, {130, 7}, {601, 8}};
    for (int32_t mode : {resizeModeNearest, resizeModeLinear, resizeModeCubic, resizeModeBSpline,
                         resizeModeCatmullRom, resizeModeB05C03, resizeModeSuper, resizeModeLanczos}) {
        for (auto [across, down] : {std::pair(0.5, 0.5), {0.37, 0.61}, {0.12, 0.9}, {1.7, 1.3}, {3.0, 1.0}}) {
            if (mode == resizeModeSuper && across > 1) {
                continue;
            }
            SCOPED_TRACE("mode " + std::to_string(mode) + ", " + std::to_string(across));
            auto factors = [](RegionSize src, RegionSize dst) {
                return std::pair(double(dst.width) / src.width, double(dst.height) / src.height);
            };
            auto dstSize = [=](RegionSize src) {
                return RegionSize{int(std::max(1.0, src.width * across)),
                                  int(std::max(1.0, src.height * down))};
            };
            auto call = [&](auto resize, int channels) {
                return [=](auto src, int srcStep, RegionSize srcSize, auto dst, int dstStep,
                           RegionSize size) {
                    const RegionRect from = {0, 0, srcSize.width, srcSize.height},
                                     to = {0, 0, size.width, size.height};
                    const auto [x, y] = factors(srcSize, size);
                    WorkBuffer buffer(bufferSize(from, to, channels, mode), 1);
                    return resize(src, srcSize, srcStep, &from, dst, dstStep, &to, x, y, 0, 0, mode, buffer);
                };
            };
            auto model = [&](auto src, auto dst) {
                const auto [x, y] = factors(src.size, dst.size);
                const int32_t used = modeFor(mode, src.size);
                std::vector<std::vector<std::pair<int, double>>> columns;
                for (int i = 0; i < dst.size.width; ++i) {
                    columns.push_back(tapsOf(used, i, src.size.width, x));
                }
                for (int j = 0; j < dst.size.height; ++j) {
                    const auto rows = tapsOf(used, j, src.size.height, y);
                    for (int i = 0; i < dst.size.width; ++i) {
                        for (int c = 0; c < dst.layout.used; ++c) {
                            double sum = 0;
                            for (auto [row, w] : rows) {
                                for (auto [column, v] : columns[i]) {
                                    sum += src(column, row, c) * w * v;
                                }
                            }
                            dst.set(i, j, c, uint8_t(std::clamp(sum + 0.5, 0.0, 255.0)));
                        }
                    }
                }
            };
            auto near = [](uint8_t got, uint8_t expected) { return std::abs(got - expected) <= 1; };
            expectImage<uint8_t>({.sizes = sizes, .dstSize = dstSize, .same = near},
                                 call(vekiResizeSqrPixel_8u_C1R, 1), model);
            expectImage<uint8_t>({.layout = AC4, .sizes = sizes, .dstSize = dstSize, .same = near},
                                 call(vekiResizeSqrPixel_8u_AC4R, 4), model);
        }
    }
}

} // namespace zelto
