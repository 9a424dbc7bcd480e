/*
 * Checks the 8-bit resize exports against slow models in plain arithmetic, and resizeMain, called
 * directly, for types and layouts without an export. resized() and resizedByMain() wrap a call
 * into the form that expectImage takes; the model beside it computes the same picture through
 * tapsOf() or through Mapped and Between. Where no model is at hand the code is held against
 * itself: planes against single images, tiles against one call, one slot of the kernel table
 * against another. The buffer has to be measured for the same sizes, channels and mode as the call
 * it serves, which bufferSize() does for the wrappers.
 */
#include "frame.h"
#include "image/resize/kernels.h"

using namespace zelto;

namespace {

using ResizeFunction = decltype(&vekiResizeSqrPixel_8u_C1R);

// Couples an export with the layout it works on, so that one test body serves both and can ask the
// layout for channels per pixel and for those that get written.
struct Resize {
    Layout layout;
    ResizeFunction function;
};
const Resize resizes[] = {{C1, vekiResizeSqrPixel_8u_C1R}, {AC4, vekiResizeSqrPixel_8u_AC4R}};

// Modes alone, without edge flags: a test that wants a flag adds it with a bitwise or.
constexpr int32_t everyMode[] = {resizeModeNearest,    resizeModeLinear, resizeModeCubic, resizeModeBSpline,
                                 resizeModeCatmullRom, resizeModeB05C03, resizeModeSuper, resizeModeLanczos};

// A source position p lands on p * factor + shift in the destination. The shifts may be left out
// and are zero then.
struct Mapping {
    double xFactor, yFactor, xShift = 0, yShift = 0;
};

RegionRect whole(RegionSize size) {
    return {0, 0, size.width, size.height};
}

int32_t bufferSize(RegionRect srcRoi, RegionRect dstRoi, int32_t channels, int32_t interpolation) {
    // Starts at -1, so a call that reports success but leaves the size alone doesn't pass for one
    // that needs no buffer.
    int32_t size = -1;
    EXPECT_EQ(vekiResizeGetBufSize(&srcRoi, &dstRoi, channels, interpolation, &size), vekStsNoErr);
    return size;
}

// A call from whole image to whole image, with the least buffer that may be given, at an odd address.
auto resized(const Resize& resize, int32_t mode, std::function<Mapping(RegionSize, RegionSize)> map) {
    // Captures by value: the callable keeps its own copies of the Resize and of map and may
    // outlive the arguments.
    return [=](const uint8_t* src, int srcStep, RegionSize srcSize, uint8_t* dst, int dstStep,
               RegionSize dstSize) {
        const RegionRect from = whole(srcSize), to = whole(dstSize);
        const Mapping m = map(srcSize, dstSize);
        WorkBuffer buffer(bufferSize(from, to, resize.layout.used, mode), 1);
        return resize.function(src, srcSize, srcStep, &from, dst, dstStep, &to, m.xFactor, m.yFactor,
                               m.xShift, m.yShift, mode, buffer);
    };
}

// What a source pixel at distance t weighs.
double weight(int32_t mode, double t) {
    t = std::abs(t);
    // The cubics in their usual form, by the parameters of the family.
    auto cubic = [t](double b, double c) {
        // By pieces for t below 1 and below 2. The B-spline, b = 1 and c = 0, gives 4/6 at t = 0
        // and 1/6 at t = 1, so even a pixel that is hit exactly gets mixed with its neighbours.
        // Catmull-Rom gives 1 and 0 there and keeps it.
        return t < 1   ? ((12 - 9 * b - 6 * c) * t * t * t + (-18 + 12 * b + 6 * c) * t * t + 6 - 2 * b) / 6
               : t < 2 ? ((-b - 6 * c) * t * t * t + (6 * b + 30 * c) * t * t + (-12 * b - 48 * c) * t +
                          8 * b + 24 * c) /
                             6
                       : 0;
    };
    // The case of zero avoids 0 / 0; the limit there is 1.
    auto sinc = [](double x) { return x == 0 ? 1 : std::sin(M_PI * x) / (M_PI * x); };
    // The default is for Lanczos. Nearest and super don't come here, because tapsOf() weighs them
    // itself.
    switch (mode) {
    case resizeModeLinear:
        return std::max(0.0, 1 - t);
    case resizeModeCubic: // the polynomial through four points
        // Halfway between two pixels the distances are 0.5 and 1.5, with weights 0.5625 and
        // -0.0625: twice each makes 1. The negative ones are why a result may leave the range of a
        // byte.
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
std::vector<std::pair<int, double>> tapsOf(int32_t mode, int i, int srcSize, double factor) {
    std::vector<std::pair<int, double>> taps;
    if (mode == resizeModeNearest) {
        // A position on the border of two pixels goes to the lower one. With factor 0.5, i = 0
        // gives 0.5 / 0.5 = 1, and the small subtraction makes that pixel 0 instead of 1.
        return {{int((i + 0.5) / factor - 1e-10), 1}};
    }
    // Pixel centres lie at halves, hence the shift by 0.5 both ways: with factor 0.5 the first
    // destination pixel has its centre at 0.5, midway between source pixels 0 and 1.
    const double centre = (i + 0.5) / factor - 0.5;
    double sum = 0;
    // Wide enough for the reach of 3 that Lanczos has and for the whole span of a shrunk pixel in
    // super mode; what weighs nothing is dropped below. Kernel distances are in source pixels and
    // aren't stretched when the picture shrinks.
    for (int k = int(i / factor) - 4; k <= i / factor + 1 / factor + 4; ++k) {
        // How much of source pixel k lies under destination pixel i. With factor 0.37, pixel 0
        // spans 0 to 2.703 and gets 1, 1 and 0.703 of the first three. Without overlap this is
        // negative, so the next line cuts it at zero.
        const double covered = std::min(k + 1.0, (i + 1) / factor) - std::max(double(k), i / factor);
        const double w = mode == resizeModeSuper ? std::max(0.0, covered) : weight(mode, k - centre);
        if (w != 0) {
            // Places beyond the picture repeat its edge pixel. The same index can then occur
            // several times, and its weights add up in the model's sum.
            taps.push_back({std::clamp(k, 0, srcSize - 1), w});
            sum += w;
        }
    }
    for (auto& tap : taps) {
        // Makes the weights add up to 1, so that an even area keeps its value. Lanczos weights
        // miss 1 by a little, and those of super mode add up to 1 / factor.
        tap.second /= sum;
    }
    return taps;
}

// A source too small for a kernel gets a narrower one: Lanczos needs 6 pixels in both directions,
// the cubics 4. The second test sees the outcome of the first, so Lanczos on 5 by 4 becomes cubic,
// but on 3 by 5 it becomes linear. The range test needs the cubic modes to be numbered in a row
// from resizeModeCubic to resizeModeB05C03.
int32_t modeFor(int32_t mode, RegionSize src) {
    const int smaller = std::min(src.width, src.height);
    mode = mode == resizeModeLanczos && smaller < 6 ? int32_t(resizeModeCubic) : mode;
    return mode >= resizeModeCubic && mode <= resizeModeB05C03 && smaller < 4 ? int32_t(resizeModeLinear)
                                                                              : mode;
}

TEST(Resize, EveryModeFollowsItsKernel) {
    // Has sources with a side below 4 and below 6, for the fallbacks of modeFor(), beside long and
    // narrow ones.
    const std::vector<RegionSize> sizes = {{2, 3},   {3, 5},   {5, 4},   {6, 6},   {7, 9},
                                           {11, 5},  {16, 6},  {12, 3},  {19, 17}, {31, 12},
                                           {40, 33}, {67, 10}, {130, 7}, {621, 8}};
    for (int32_t mode : everyMode) {
        for (auto [across, down] : {std::pair(0.5, 0.5), {0.37, 0.61}, {0.12, 0.9}, {1.7, 1.3}, {3.0, 1.0}}) {
            // Super mode averages the pixels that are covered, and is tried here just for
            // shrinking.
            if (mode == resizeModeSuper && across > 1) {
                continue;
            }
            SCOPED_TRACE("mode " + std::to_string(mode) + ", " + std::to_string(across));
            // Taken from the whole sizes, not from across and down, so that the source fills the
            // destination exactly: 7 columns at 0.37 make 2, and the factor becomes 2 / 7.
            auto factors = [](RegionSize src, RegionSize dst) {
                return Mapping{double(dst.width) / src.width, double(dst.height) / src.height};
            };
            auto dstSize = [=](RegionSize src) {
                // At least one pixel each way, since 3 * 0.12 would leave none.
                return RegionSize{int(std::max(1.0, src.width * across)),
                                  int(std::max(1.0, src.height * down))};
            };
            auto model = [&](auto src, auto dst) {
                const Mapping m = factors(src.size, dst.size);
                // The size of the source decides, so the kernel can differ from picture to picture
                // within one mode.
                const int32_t used = modeFor(mode, src.size);
                // The weights of a column are the same in each row, so they are worked out once
                // per picture.
                std::vector<std::vector<std::pair<int, double>>> columns;
                for (int i = 0; i < dst.size.width; ++i) {
                    columns.push_back(tapsOf(used, i, src.size.width, m.xFactor));
                }
                for (int j = 0; j < dst.size.height; ++j) {
                    const auto rows = tapsOf(used, j, src.size.height, m.yFactor);
                    for (int i = 0; i < dst.size.width; ++i) {
                        for (int c = 0; c < dst.layout.used; ++c) {
                            double sum = 0;
                            for (auto [row, w] : rows) {
                                for (auto [column, v] : columns[i]) {
                                    // The kernel is separable: a pixel's weight is that of its row
                                    // times that of its column.
                                    sum += src(column, row, c) * w * v;
                                }
                            }
                            // Rounds halves up. The clamp has to come before the conversion, as
                            // overshoot of the cubics and Lanczos can go below 0 or above 255, and
                            // such a double has no defined value as a byte.
                            dst.set(i, j, c, uint8_t(std::clamp(sum + 0.5, 0.0, 255.0)));
                        }
                    }
                }
            };
            // The difference is taken as int, so 0 against 1 doesn't wrap around to 255.
            auto near = [](uint8_t got, uint8_t expected) { return std::abs(got - expected) <= 1; };
            for (const Resize& resize : resizes) {
                // Where whole pixels are covered but for rounding errors, a flag changes nothing.
                const int32_t flag = resize.layout == AC4 ? resizeFlagSubpixelEdge : 0;
                expectImage<uint8_t>(
                    {.layout = resize.layout, .sizes = sizes, .dstSize = dstSize, .same = near},
                    resized(resize, mode | flag, factors), model);
            }
        }
    }
}

// It has no neighbours to read.
TEST(Resize, OnePixelFillsThePicture) {
    auto dstSize = [](RegionSize) { return RegionSize{20, 3}; };
    auto factors = [](RegionSize, RegionSize) { return Mapping{20, 3}; };
    for (int32_t mode : {resizeModeNearest, resizeModeLinear}) {
        for (const Resize& resize : resizes) {
            // This model returns the value for a place instead of writing through dst: whatever
            // the position, it is the one source pixel in the same channel.
            expectImage<uint8_t>({.layout = resize.layout, .sizes = {{1, 1}}, .dstSize = dstSize},
                                 resized(resize, mode, factors),
                                 [](auto src, int, int, int c) { return src(0, 0, c); });
        }
    }
}

// The columns or rows that a call writes, and where they come from.
struct Mapped {
    // Half open: first is written, end isn't.
    int first, end;
    // The way back: a destination position p comes from p * inverse + offset.
    double inverse, offset;

    // A pixel is written if its centre lies on the enlarged or shrunk source, borders included;
    // the tiny deviations from 0.5 decide ties. Four columns with factor 0.5 and shift 1.25 cover
    // 1.25 to 3.25: first is int(1.7499...) = 1 and end is int(3.75) = 3, so columns 1 and 2 are
    // written. The shift shouldn't be below zero, because int() cuts toward zero.
    Mapped(int srcSize, int dstSize, double factor, double shift)
        : first(int(shift + 0.4999999999)),
          end(int(std::min(srcSize * factor + shift, double(dstSize)) + 0.5000000001)), inverse(1 / factor),
          offset(0 - shift / factor) {}

    // Has the same tie rule as tapsOf(). With factor 0.5 and shift 1.25, column 1 gives 1.5 * 2 -
    // 2.5 = 0.5 and so pixel 0.
    int nearest(int i) const { return int(((i + 0.5) * inverse + offset) - 1e-10); }
    // Keep the order of the operations: the results are compared exactly, and another order may
    // round otherwise.
    double centre(int i) const { return ((i + 0.5) * inverse - 0.5) + offset; }
};

// The numbers matter, not just the names: they go to resizeMain as they are and are added to a
// slot of the kernel table, so the order can't be changed here alone.
enum DataType { type8u, type16u, type32f, type16s };
template <class T>
constexpr DataType typeOf = sizeof(T) == 1               ? type8u
                            : std::is_same_v<T, float>   ? type32f
                            : std::is_same_v<T, int16_t> ? type16s
                                                         : type16u;

// The same as resized() for types and layouts that no export has.
template <class T>
auto resizedByMain(Layout layout, int32_t mode, Mapping m) {
    // Does the caller's share of the work: resizeMain gets the range to write and the inverse
    // mapping ready-made, where the exports get regions, factors and shifts. The final 0 says that
    // the pointers lead to pixels and not to a list of planes.
    return [=](const T* src, int srcStep, RegionSize srcSize, T* dst, int dstStep, RegionSize dstSize) {
        const Mapped x(srcSize.width, dstSize.width, m.xFactor, m.xShift);
        const Mapped y(srcSize.height, dstSize.height, m.yFactor, m.yShift);
        WorkBuffer buffer(bufferSize(whole(srcSize), whole(dstSize), layout.used, mode), 1);
        return resizeMain(src, srcSize, srcStep, dst, dstStep, x.first, y.first, x.end - x.first,
                          y.end - y.first, x.inverse, y.inverse, x.offset, y.offset, m.xFactor * m.yFactor,
                          mode, buffer, layout.channels, layout.used, typeOf<T>, 0);
    };
}

// The place between two neighbours, in the arithmetic of each type: what is outside is the edge.
struct Between {
    int pixel[2];
    double fraction;
    bool outside;

    // From s, a position counted in pixel centres, come the two neighbours and the place between
    // them. In a row of 4, s = 2.25 gives pixels 2 and 3 with fraction 0.25; s = 3 or more is
    // outside and gives pixel 3 twice, as s below 0 gives pixel 0 twice. So pixel[1] stays below
    // size.
    Between(const Mapped& axis, int i, int size) {
        const double s = axis.centre(i);
        fraction = s - std::floor(s);
        outside = s < 0 || s >= size - 1;
        pixel[0] = std::clamp(int(std::floor(s)), 0, size - 1);
        pixel[1] = outside ? pixel[0] : pixel[0] + 1;
    }
    // Weights of 14 bits that add up to 16384, so the result is the value times 16384; even 65535
    // fits an int that way. The 1e-7 keeps a weight that rounding left just under a whole number
    // from losing one.
    int sum(int a, int b) const {
        const int weight = int(fraction * 16384 + 1e-7);
        return a * (16384 - weight) + b * weight;
    }
    // Rounds differently from left + (right - left) * fraction, which linear() for float uses
    // between columns. The two aren't interchangeable where bits are compared.
    float sum(float a, float b) const { return (1 - float(fraction)) * a + float(fraction) * b; }
};

// Below or above the source a single rounding from 14 bits is enough. Otherwise each row keeps 6
// bits of fraction, and the second step adds 14, which makes the 20 that are dropped. Four pixels
// of 100 give 1638400 per row, 6400 after the first shift, and 100 at the end.
uint8_t linear(const Between& x, const Between& y, uint8_t a, uint8_t b, uint8_t c, uint8_t d) {
    return y.outside ? (x.sum(a, b) + 8192) >> 14
                     : (y.sum((x.sum(a, b) + 128) >> 8, (x.sum(c, d) + 128) >> 8) + (1 << 19)) >> 20;
}

// Which formula mixes the columns depends on whether the row is outside: x.sum() if so, the
// difference form if not. Both mean the same, but the last bit can differ.
float linear(const Between& x, const Between& y, float a, float b, float c, float d) {
    auto across = [&](float left, float right) {
        return x.outside ? left : left + (right - left) * float(x.fraction);
    };
    return y.outside ? x.sum(a, b) : y.sum(across(a, b), across(c, d));
}

// Serves the 16-bit types, as the plain functions above win for uint8_t and float.
template <class T>
T linear(const Between& x, const Between& y, T a, T b, T c, T d) {
    // Rounds to a whole number after the columns and again after the rows. With fractions of one
    // half, the pixels 0, 1 over 0, 0 give 1 and 0, and then 1, though the mean is 0.25. The shift
    // floors, so halves go up for negative values too.
    auto whole = [](int sum) { return (sum + 8192) >> 14; };
    return T(whole(y.sum(whole(x.sum(a, b)), whole(x.sum(c, d)))));
}

// Positions beside whole numbers, ties of the weights and the pixels outside of what becomes of the source.
TEST(Resize, NearestAndLinearAreExact) {
    const std::vector<RegionSize> sizes = {{3, 4},   {4, 3},   {9, 5},   {17, 4},  {18, 6},    {25, 7},
                                           {33, 9},  {40, 12}, {64, 8},  {67, 21}, {130, 6},   {333, 5},
                                           {701, 4}, {4, 90},  {129, 5}, {65, 65}, {17003, 2}, {20, 20}};
    for (Mapping m : {Mapping{0.5, 0.5},
                      {0.5, 0.5, 1.25, 0.25},
                      {0.5, 0.5, 0, 0.25},
                      {0.37, 0.71},
                      {0.4, 1, 0.3, 2.6},
                      {1, 1},
                      {1.7, 1.3},
                      {2, 3, 0.9, 1.5},
                      {9.3, 1.1}}) {
        SCOPED_TRACE(m.xFactor);
        auto dstSize = [=](RegionSize src) {
            // Leaves one column, and below one row, that the call mustn't write: 4 columns at 0.5
            // with shift 1.25 end at 3.25, which makes a width of 4, while Mapped ends at 3.
            return RegionSize{int(src.width * m.xFactor + m.xShift + 1.5),
                              int(src.height * m.yFactor + m.yShift + 1.5)};
        };
        auto model = [=](int32_t mode) {
            return [=](auto src, auto dst) {
                const Mapped across(src.size.width, dst.size.width, m.xFactor, m.xShift);
                const Mapped down(src.size.height, dst.size.height, m.yFactor, m.yShift);
                // Sets just the pixels in the mapped range; the border around it is left as it
                // was.
                for (int j = down.first; j < down.end; ++j) {
                    for (int i = across.first; i < across.end; ++i) {
                        const Between x(across, i, src.size.width), y(down, j, src.size.height);
                        for (int c = 0; c < dst.layout.used; ++c) {
                            // The first index picks the column and the second the row, so linear()
                            // gets upper left, upper right, lower left and lower right.
                            auto at = [&](int k, int l) { return src(x.pixel[k], y.pixel[l], c); };
                            dst.set(i, j, c,
                                    mode == resizeModeNearest
                                        ? src(across.nearest(i), down.nearest(j), c)
                                        : linear(x, y, at(0, 0), at(1, 0), at(0, 1), at(1, 1)));
                        }
                    }
                }
            };
        };
        for (int32_t mode : {resizeModeNearest, resizeModeLinear}) {
            for (const Resize& resize : resizes) {
                expectImage<uint8_t>({.layout = resize.layout, .sizes = sizes, .dstSize = dstSize},
                                     resized(resize, mode, [=](RegionSize, RegionSize) { return m; }),
                                     model(mode));
            }
            // The argument is there for its type alone, since a lambda's template parameter is
            // awkward to name in a call.
            auto expectExact = [&]<class T>(T) {
                expectImage<T>({.oddSteps = OddSteps::untried, .sizes = sizes, .dstSize = dstSize},
                               resizedByMain<T>(C1, mode, m), model(mode));
            };
            expectExact(uint16_t());
            expectExact(int16_t());
            expectExact(float());
        }
    }
}

template <class T>
bool isNear(T a, T b) {
    // A float has to agree in its bits here; the leeway it may have is given apart from this, as
    // .error in ChannelsDontMix. Integers may be off by one.
    return std::is_same_v<T, float> ? sameBits(a, b) : std::abs(int(a) - int(b)) <= 1;
}

template <class T>
struct ResizeOf : testing::Test {};
using ResizeTypes = testing::Types<uint8_t, uint16_t, int16_t, float>;
TYPED_TEST_SUITE(ResizeOf, ResizeTypes);

// Each channel and each plane becomes what an image of its own would.
TYPED_TEST(ResizeOf, ChannelsDontMix) {
    using T = TypeParam;
    for (int32_t mode : everyMode) {
        for (Mapping m : {Mapping{0.5, 0.5}, {0.37, 0.71}, {0.11, 0.2}, {1.7, 1.3, 0.4, 0.8}}) {
            if (mode == resizeModeSuper && m.xFactor > 1) {
                continue;
            }
            SCOPED_TRACE("mode " + std::to_string(mode) + ", " + std::to_string(m.xFactor));
            // Nearest and linear have to give the very same values whatever the number of
            // channels. The other modes may round differently, by one for integers and within 1e-5
            // for float.
            const bool exact = mode == resizeModeNearest || mode == resizeModeLinear;
            auto dstSize = [=](RegionSize src) {
                return RegionSize{int(src.width * m.xFactor + m.xShift + 1.5),
                                  int(src.height * m.yFactor + m.yShift + 1.5)};
            };
            // Copies one channel at a time into a picture without padding, resizes that as C1 and
            // puts it back. So resizeMain is compared with itself, and this shows mixed-up
            // channels, not a wrong kernel.
            auto model = [&](auto src, auto dst) {
                std::vector<T> from(src.size.width * src.size.height), to(dst.size.width * dst.size.height);
                // Goes by used rather than channels, so the alpha of AC4 isn't set.
                for (int c = 0; c < dst.layout.used; ++c) {
                    for (size_t i = 0; i < from.size(); ++i) {
                        from[i] = src(int(i) % src.size.width, int(i) / src.size.width, c);
                    }
                    // Takes over what the destination holds already: the resize leaves a border
                    // unwritten, and those pixels have to go back unchanged.
                    for (size_t i = 0; i < to.size(); ++i) {
                        to[i] = dst(int(i) % dst.size.width, int(i) / dst.size.width, c);
                    }
                    resizedByMain<T>(C1, mode, m)(from.data(), sizeof(T) * src.size.width, src.size,
                                                  to.data(), sizeof(T) * dst.size.width, dst.size);
                    for (size_t i = 0; i < to.size(); ++i) {
                        dst.set(int(i) % dst.size.width, int(i) / dst.size.width, c, to[i]);
                    }
                }
            };
            for (Layout layout : {C3, C4, AC4}) {
                SCOPED_TRACE(layout.channels);
                expectImage<T>({.layout = layout,
                                .oddSteps = OddSteps::untried,
                                .sizes = {{6, 7}, {19, 11}, {40, 9}, {67, 21}, {601, 8}},
                                .dstSize = dstSize,
                                .values = finiteValues<T>(),
                                .same = exact ? sameBits<T> : isNear<T>,
                                .error = exact || !std::is_same_v<T, float> ? 0 : 1e-5},
                               resizedByMain<T>(layout, mode, m), model);
            }
        }
    }
}

template <class T>
void expectPlanesAlike() {
    static constexpr RegionSize size = {37, 20}, made = {23, 12};
    // Steps are counted in bytes, whatever the type.
    constexpr int srcStep = size.width * sizeof(T), dstStep = made.width * sizeof(T);
    const std::vector<T> src = finiteValues<T>();
    std::vector<uint8_t> buffer(1 << 18);
    for (int32_t mode : everyMode) {
        // With several planes, from and to are lists of pointers, with one plane the pixels
        // themselves. Both pass as void pointers, so the last argument has to say which it is.
        // Writing begins at column 2 and row 1.
        auto resize = [&](const void* from, void* to, int planes) {
            resizeMain(from, size, srcStep, to, dstStep, 2, 1, made.width - 2, made.height - 1, 1.6, 1.65,
                       0.2, 0, 1 / (1.6 * 1.65), mode, buffer.data(), planes, planes, typeOf<T>, planes > 1);
        };
        using Picture = std::vector<T>;
        for (int planes : {3, 4}) {
            // Four pictures even for three planes: the fourth stays zero in both lists, so the
            // comparison also shows a write into a plane that wasn't asked for.
            std::vector<Picture> together(4, Picture(made.width * made.height)), apart = together;
            const void* from[4];
            void* to[4];
            for (int i = 0; i < 4; ++i) {
                // The planes are consecutive pieces of 37 * 20 = 740 values and differ in content,
                // so src has to hold 2960.
                from[i] = &src[i * size.width * size.height];
                to[i] = together[i].data();
            }
            resize(from, to, planes);
            for (int i = 0; i < planes; ++i) {
                resize(from[i], apart[i].data(), 1);
                // Without this, calls that write nothing would leave equal pictures of zeros and
                // pass.
                EXPECT_NE(apart[i], Picture(apart[i].size()));
            }
            EXPECT_EQ(together, apart) << "mode " << mode;
        }
    }
}

TEST(Resize, PlanesAreImages) {
    forEachLevel([] {
        expectPlanesAlike<uint8_t>();
        expectPlanesAlike<uint16_t>();
        expectPlanesAlike<int16_t>();
        expectPlanesAlike<float>();
    });
}

// Far from the edges two kernels are the same but for rounding.
template <class T>
void expectSameKernel(int slot, int other, int channels) {
    // Runs two entries of the kernel table on the same input and compares what they write. The
    // table is called directly, so nothing picks the kernel but the slot.
    constexpr int size = 40, written = 24;
    const std::vector<T> src = finiteValues<T>();
    std::vector<uint8_t> buffer(1 << 16);
    auto make = [&](int kernel) {
        std::vector<T> dst(channels * written * written);
        const ResizeAxis axis = {size, 6, written, 1 / 1.1, 0, 0, 0};
        const int64_t step = channels * sizeof(T);
        // The entry is the slot plus the number of the type: slot 36 stands for 36 with uint8_t,
        // 37 with uint16_t and 38 with float.
        resizeKernelTables()[kernel + typeOf<T>]({axis,
                                                  axis,
                                                  resizeModeCubic,
                                                  0,
                                                  buffer.data(),
                                                  1,
                                                  {src.data()},
                                                  {dst.data()},
                                                  size * step,
                                                  written * step,
                                                  channels,
                                                  channels,
                                                  2,
                                                  2});
        return dst;
    };
    const std::vector<T> got = make(slot), expected = make(other);
    // The largest value has two uses: it shows that something was written at all, and it sets the
    // scale of the error for float.
    double largest = 0;
    for (T value : expected) {
        largest = std::max(largest, std::abs(double(value)));
    }
    EXPECT_GT(largest, 0);
    // For float the error is relative to the largest value and not to each one, because a small
    // result can be what is left of large terms that cancel.
    const double error = sizeof(T) == 4 ? 1e-5 * largest : 1;
    for (size_t i = 0; i < got.size(); ++i) {
        ASSERT_NEAR(got[i], expected[i], error) << "slot " << slot;
    }
}

TEST(Resize, SlotsHoldFurtherKernels) {
    forEachLevel([] {
        // The slots on the left are three apart, so int16_t, whose number is 3, would run from 36
        // into 39 and isn't tried.
        for (auto [slot, other, channels] : {std::tuple(36, 20, 3), {39, 24, 1}, {42, 28, 3}, {45, 32, 1}}) {
            expectSameKernel<uint8_t>(slot, other, channels);
            expectSameKernel<uint16_t>(slot, other, channels);
            expectSameKernel<float>(slot, other, channels);
        }
    });
}

TEST(Resize, WhatIsUnknownWritesNothing) {
    const RegionSize size = {9, 9};
    // In turn: a type past the last DataType, a mode that vekiResizeGetBufSize refuses, and a
    // width of zero. resizeMain reports no error for these, so checking the mode is up to its
    // caller.
    expectErrors(
        resizeMain,
        {{vekStsNoErr, anySrc, size, 9, anyDst, 9, 0, 0, 9, 9, 1, 1, 0, 0, 1, 1, anyDst, 1, 1, 4, 0},
         {vekStsNoErr, anySrc, size, 9, anyDst, 9, 0, 0, 9, 9, 1, 1, 0, 0, 1, 3, anyDst, 1, 1, 0, 0},
         {vekStsNoErr, anySrc, size, 9, anyDst, 9, 0, 0, 0, 9, 1, 1, 0, 0, 1, 1, anyDst, 1, 1, 0, 0}});
}

std::vector<uint8_t> upsideDown(const std::vector<uint8_t>& picture, int step) {
    std::vector<uint8_t> turned;
    // Takes the rows from the last to the first. The size has to be a multiple of step, since end
    // is unsigned and would otherwise jump over zero.
    for (size_t end = picture.size(); end > 0; end -= step) {
        turned.insert(turned.end(), &picture[end - step], &picture[end - step] + step);
    }
    return turned;
}

// By tiles of either picture or at once, with both stored downward or upward, or the source's rows far apart.
TEST(Resize, TilesMakeTheWholePicture) {
    constexpr RegionSize size = {90, 70};
    const std::vector<uint8_t> values = finiteValues<uint8_t>();
    std::vector<uint8_t> buffer(1 << 20);
    for (const Resize& resize : resizes) {
        const int channels = resize.layout.channels, step = channels * size.width;
        // Uses the start of values, which has to hold 4 * 90 * 70 = 25200 bytes for the layout
        // with four channels.
        const std::vector<uint8_t> src(values.begin(), values.begin() + step * size.height),
            upward = upsideDown(src, step);
        constexpr int far = 1 << 18; // so that the picture counts as larger than the caches
        std::vector<uint8_t> apart(far * size.height);
        for (int y = 0; y < size.height; ++y) {
            std::copy_n(&src[y * step], step, &apart[y * far]);
        }
        for (auto [mode, factor] : {std::pair(resizeModeNearest, 1.7),
                                    {resizeModeNearest, 0.37},
                                    {resizeModeLinear, 1.7},
                                    {resizeModeLinear, 0.37},
                                    {resizeModeCubic, 1.7},
                                    {resizeModeCubic, 0.37},
                                    {resizeModeSuper, 0.37},
                                    {resizeModeSuper, 0.5},
                                    {resizeModeLanczos, 1.7},
                                    {resizeModeLanczos, 0.37}}) {
            SCOPED_TRACE("mode " + std::to_string(mode) + ", " + std::to_string(factor));
            const RegionSize made = {int(size.width * factor), int(size.height * factor)};
            const int rowLength = channels * made.width;
            // Makes the whole picture by one call per tile, where the tiles divide the destination
            // or, with ofSource, the source. A tile as large as the picture means a single call.
            // The bytes come back in the order in which they are stored.
            auto make = [&, mode = mode, factor = factor](const uint8_t* first, int srcStep, RegionSize tile,
                                                          bool ofSource = false) {
                std::vector<uint8_t> dst(rowLength * made.height, 99); // alpha has to stay
                const bool isUpward = srcStep < 0;
                // With a negative step the top row is the one stored last, and the pointer has to
                // lead to its start. The destination follows the sign of the source's step.
                uint8_t* const dstFirst = isUpward ? &dst[dst.size() - rowLength] : dst.data();
                const RegionSize all = ofSource ? size : made;
                const double shift = factor == 0.5 ? 0 : 0.3; // so that halves are means of four
                for (int y = 0; y < all.height; y += tile.height) {
                    for (int x = 0; x < all.width; x += tile.width) {
                        const RegionRect part = {x, y, std::min(tile.width, all.width - x),
                                                 std::min(tile.height, all.height - y)};
                        // Just the regions move from tile to tile. Pointers, factors and shifts
                        // stay those of the whole picture, which is what lets neighbouring tiles
                        // meet without a seam.
                        const RegionRect from = ofSource ? part : whole(size),
                                         to = ofSource ? whole(made) : part;
                        EXPECT_EQ(resize.function(first, size, srcStep, &from, dstFirst,
                                                  isUpward ? -rowLength : rowLength, &to, factor, factor,
                                                  shift, -shift, mode, buffer.data()),
                                  vekStsNoErr);
                    }
                }
                return dst;
            };
            forEachLevel([&, mode = mode] {
                const std::vector<uint8_t> atOnce = make(src.data(), step, made);
                // One for cubic and Lanczos, which may round differently when a tile begins
                // elsewhere; zero for the rest, which have to match byte for byte.
                const int error = mode == resizeModeCubic || mode == resizeModeLanczos;
                for (bool ofSource : {false, true}) {
                    // 13 doesn't divide the width of 90, so the tiles at the right are cut to 90 -
                    // 78 = 12 columns.
                    const std::vector<uint8_t> inTiles = make(src.data(), step, {13, 7}, ofSource);
                    for (size_t i = 0; i < atOnce.size(); ++i) {
                        ASSERT_NEAR(inTiles[i], atOnce[i], error) << "byte " << i;
                    }
                }
                // The source stored from bottom to top gives a result stored the same way; turned
                // over, it has to equal the usual one exactly.
                EXPECT_EQ(upsideDown(make(&upward[upward.size() - step], -step, made), rowLength), atOnce);
                EXPECT_EQ(make(apart.data(), far, made), atOnce);
            });
        }
    }
}

// The source lands on columns 10.3 to 20.6 and on rows 2.2 to 13.2.
TEST(Resize, EdgesGetTheirShare) {
    constexpr int width = 30, height = 15, before = 100;
    const RegionSize size = {10, 11};
    const RegionRect from = {0, 0, 99, 99}, to = {0, 0, width, height}; // more than the source has
    std::vector<uint8_t> buffer(1 << 16);
    for (const Resize& resize : resizes) {
        const int channels = resize.layout.channels;
        std::vector<uint8_t> src;
        for (int y = 0; y < size.height; ++y) {
            // Each row has a single colour, from 100 to 200 in steps of 10, so columns can differ
            // by their share alone.
            src.insert(src.end(), channels * size.width, 100 + 10 * y);
        }
        for (int32_t flag : {resizeFlagSmoothEdge, resizeFlagSubpixelEdge}) {
            std::vector<uint8_t> expected;
            for (int i = 0; i < width * height * channels; ++i) {
                const int x = i / channels % width, y = i / channels / width;
                // The part of a pixel that the source covers: column 10 from 10.3 on, which is
                // 0.7, and column 20 up to 20.6, which is 0.6. The rows work likewise with 2.2 and
                // 13.2, and a corner has the product of both.
                const double across = x < 10 || x > 20 ? 0 : x == 10 ? 0.7 : x == 20 ? 0.6 : 1;
                const double share = across * (y < 2 || y > 13 ? 0 : y == 2 ? 0.8 : y == 13 ? 0.2 : 1);
                // Row y has its centre at source row y - 2.2, and 100 + 10 * (y - 2.2) is 78 + 10
                // * y. The clamp gives the partly covered rows 2 and 13 the 108 and 198 of rows 3
                // and 12.
                const double colour = 78 + 10 * std::clamp(y, 3, 12); // that of the pixels beside an edge
                // A smooth edge mixes with what the destination held, a subpixel edge with zero.
                // Column 10 of row 5 has colour 128 and share 0.7: that gives 120 over the old
                // 100, but 90 over zero. Uncovered pixels keep their value with both.
                const double ground = share == 0 || flag == resizeFlagSmoothEdge ? before : 0;
                expected.push_back(i % channels == 3 ? before
                                                     : uint8_t(ground + share * (colour - ground) + 0.5));
            }
            forEachLevel([&] {
                std::vector<uint8_t> dst(expected.size(), before);
                EXPECT_EQ(resize.function(src.data(), size, channels * size.width, &from, dst.data(),
                                          channels * width, &to, 1.03, 1, 10.3, 2.2, resizeModeLinear | flag,
                                          buffer.data()),
                          vekStsNoErr);
                EXPECT_EQ(dst, expected);
            });
        }
    }
}

// Places in it don't fit an int32_t. All rows are the same one, of which only the end is touched.
TEST(Resize, RowOfGigabytes) {
    constexpr int width = 1 << 30;
    constexpr int64_t bytes = int64_t(4) * width, atEnd = 100;
    // Reserves 4 GB of addresses, but memory is used just for the pages that are touched.
    // Untouched ones read as zero, so a position that overflowed wouldn't find the 200 written
    // below.
    void* const memory =
        mmap(nullptr, bytes, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE, -1, 0);
    ASSERT_NE(memory, MAP_FAILED);
    auto* const src = static_cast<uint8_t*>(memory);
    memset(src + bytes - atEnd, 200, atEnd);
    // The last 8 of 2^30 columns. With the step of 0 in the call, the 6 rows are all the same
    // memory. The horizontal shift takes away half of from.x, which brings this far region back to
    // the first columns of dst.
    const RegionRect from = {width - 8, 0, 8, 6}, to = {0, 0, 4, 3};
    const double shift = 0.1; // or means of four would do for some
    std::vector<uint8_t> buffer(1 << 16);
    for (int32_t mode : everyMode) {
        forEachLevel([&] {
            std::vector<uint8_t> dst(4 * 4 * 3);
            EXPECT_EQ(vekiResizeSqrPixel_8u_AC4R(src, {width, 6}, 0, &from, dst.data(), 16, &to, 0.5, 0.5,
                                                 shift - 0.5 * from.x, shift, mode, buffer.data()),
                      vekStsNoErr);
            // Three colours in 4 by 3 pixels. The 12 alpha bytes have to stay zero, so a count
            // above 36 is wrong as well.
            EXPECT_EQ(std::ranges::count(dst, 200), 3 * 4 * 3) << "mode " << mode;
        });
    }
    munmap(memory, bytes);
}

// A tile within a picture has no edges, and what lies around it isn't its to write.
TEST(Resize, TilesDontGetEdges) {
    constexpr int width = 60, height = 50;
    const std::vector<uint8_t> src(90 * 70, 200);
    // The source covers columns 3.3 to 51 and rows 2.2 to 44.9, so the tile lies well inside, away
    // from the true edges.
    const RegionRect from = {0, 0, 90, 70}, tile = {20, 15, 9, 7};
    std::vector<uint8_t> buffer(1 << 16);
    for (int32_t flag : {resizeFlagSmoothEdge, resizeFlagSubpixelEdge}) {
        forEachLevel([&] {
            std::vector<uint8_t> dst(width * height, 50);
            vekiResizeSqrPixel_8u_C1R(src.data(), {90, 70}, 90, &from, dst.data(), width, &tile, 0.53, 0.61,
                                      3.3, 2.2, resizeModeLinear | flag, buffer.data());
            // Both colours are counted: 63 pixels of 200 and the other 2937 still 50 leave no room
            // for a mixed value at the tile's border.
            EXPECT_EQ(std::ranges::count(dst, 200), 9 * 7);
            EXPECT_EQ(std::ranges::count(dst, 50), width * height - 9 * 7);
        });
    }
}

// 7 * (29.0 / 7) is a hair more than 29, and the second picture begins a hair before column 1. Far from the
// origin the errors are larger: one picture ends behind column 29, the other before it.
TEST(Resize, RoundingErrorsGetNoShare) {
    constexpr double factor = 29.0 / 7;
    const std::vector<uint8_t> values = finiteValues<uint8_t>();
    std::vector<uint8_t> buffer(1 << 16);
    auto enlarge = [&](int left, double shift, int32_t flag) {
        const int width = left + 8; // a column more than what is enlarged
        const RegionRect from = {left, 0, 7, 7}, to = {0, 0, 31, 31};
        std::vector<uint8_t> src(7 * width), dst(31 * 31, 100);
        for (int y = 0; y < 7; ++y) {
            // Copies 8 values though the region has 7 columns: the eighth lies beside the region
            // and differs from its edge in general, so reading it would show.
            std::copy_n(&values[8 * y], 8, &src[y * width + left]);
        }
        // Subtracting left * factor puts the region back at the origin. With a large left both
        // terms are large, and their rounding error remains in the difference.
        vekiResizeSqrPixel_8u_C1R(src.data(), {width, 7}, width, &from, dst.data(), 31, &to, factor, factor,
                                  shift - left * factor, shift, resizeModeLinear | flag, buffer.data());
        return dst;
    };
    for (auto [left, shift] : {std::pair(0, 0.0), {0, 1 - 1e-16}, {152915, 0.0}, {253099, 0.0}}) {
        // With the flag and without it the pictures have to be the same: a border that misses a
        // whole column by a rounding error must neither add a faint column nor weaken a full one.
        EXPECT_EQ(enlarge(left, shift, resizeFlagSubpixelEdge), enlarge(left, shift, 0));
    }
}

TEST(Resize, BufferSizes) {
    // Exact sizes in bytes, by mode. Callers allocate what is reported, so a kernel that needs
    // more room changes these numbers too.
    struct {
        int srcWidth, width, height, channels, nearest, linear, cubic, super, lanczos;
    } const lines[] = {{1, 1, 1, 1, 144, 1168, 2448, 144, 2704},
                       {1, 1, 1, 4, 144, 2704, 5520, 528, 5008},
                       {100, 100, 100, 4, 912, 7056, 16272, 3600, 20368},
                       {640, 320, 240, 4, 2256, 15824, 37840, 20496, 52560},
                       {17, 17, 17, 3, 272, 2320, 5904, 784, 6288}};
    for (const auto& line : lines) {
        // The regions begin away from the origin, while the expected sizes depend on the table's
        // columns alone.
        const RegionRect from = {1000, 7, line.srcWidth, 5}, to = {3, 9, line.width, line.height};
        auto size = [&](int32_t interpolation) { return bufferSize(from, to, line.channels, interpolation); };
        forEachLevel([&] {
            EXPECT_EQ(size(resizeModeNearest), line.nearest);
            // The edge flags don't count: linear and Lanczos are asked with one and have no
            // separate sizes for it.
            EXPECT_EQ(size(resizeModeLinear | resizeFlagSmoothEdge), line.linear);
            for (int32_t mode :
                 {resizeModeCubic, resizeModeBSpline, resizeModeCatmullRom, resizeModeB05C03}) {
                EXPECT_EQ(size(mode), line.cubic);
            }
            EXPECT_EQ(size(resizeModeSuper), line.super);
            EXPECT_EQ(size(resizeModeLanczos | resizeFlagSubpixelEdge), line.lanczos);
        });
    }

    // The row of huge holds 800 million values with four channels, while the size is returned in
    // an int32_t.
    static constexpr RegionRect good = {0, 0, 9, 9}, before = {-1, 0, 9, 9}, empty = {0, 0, 9, 0},
                                huge = {0, 0, 200000000, 9};
    // Several lines are wrong in two ways and so fix the order of the checks: null pointers first,
    // then sizes, channels and the mode. The last one shows that the two edge flags can't be
    // combined.
    expectErrors(vekiResizeGetBufSize, {{vekStsNullPtrErr, nullptr, &good, 1, 2, anyDst},
                                        {vekStsNullPtrErr, &good, nullptr, 1, 2, anyDst},
                                        {vekStsNullPtrErr, &before, &good, 1, 2, nullptr},
                                        {vekStsSizeErr, &before, &good, 2, 2, anyDst},
                                        {vekStsSizeErr, &good, &empty, 1, 2, anyDst},
                                        {vekStsSizeErr, &good, &huge, 4, 16, anyDst},
                                        {vekStsNumChannelsErr, &good, &good, 2, 3, anyDst},
                                        {vekStsInterpolationErr, &good, &good, 1, 3, anyDst},
                                        {vekStsInterpolationErr, &good, &good, 1, 9, anyDst},
                                        {vekStsInterpolationErr, &good, &good, 1, 32, anyDst},
                                        {vekStsInterpolationErr, &good, &good, 1,
                                         2 | resizeFlagSmoothEdge | resizeFlagSubpixelEdge, anyDst}});
}

TEST(Resize, Errors) {
    // The last two are valid regions that begin just past the 9 rows or columns of the source, so
    // they fail for not meeting it and not for their size.
    static constexpr RegionRect good = {0, 0, 9, 9}, before = {0, -1, 9, 9}, empty = {0, 0, 0, 9},
                                outside = {0, 9, 1, 1}, beside = {9, 0, 1, 1};
    const RegionSize size = {9, 9};
    // Comparisons with NaN are false, so a test for a factor of zero or less wouldn't catch it.
    const double nan = std::nan("");
    for (const Resize& resize : resizes) {
        // As above, lines with two mistakes fix the order: null pointers, sizes, factors, the
        // mode, and then whether region and source meet. A shift that leaves nothing to write
        // gives vekStsNoOperation: at -8.6 the 9 rows end at 0.4, before the centre of row 0.
        expectErrors(
            resize.function,
            {{vekStsNullPtrErr, nullptr, size, 9, &good, anyDst, 9, &good, 0, 0, 0, 0, 2, anyDst},
             {vekStsNullPtrErr, anySrc, size, 9, nullptr, anyDst, 9, &good, 1, 1, 0, 0, 2, anyDst},
             {vekStsNullPtrErr, anySrc, size, 9, &good, nullptr, 9, &good, 1, 1, 0, 0, 2, anyDst},
             {vekStsNullPtrErr, anySrc, size, 9, &good, anyDst, 9, nullptr, 1, 1, 0, 0, 2, anyDst},
             {vekStsNullPtrErr, anySrc, {0, 9}, 9, &good, anyDst, 9, &good, 1, 1, 0, 0, 2, nullptr},
             {vekStsSizeErr, anySrc, {0, 9}, 9, &good, anyDst, 9, &good, 1, 1, 0, 0, 2, anyDst},
             {vekStsSizeErr, anySrc, size, 9, &before, anyDst, 9, &good, 0, 1, 0, 0, 2, anyDst},
             {vekStsSizeErr, anySrc, size, 9, &good, anyDst, 9, &empty, 1, 1, 0, 0, 2, anyDst},
             {vekStsResizeFactorErr, anySrc, size, 9, &good, anyDst, 9, &good, 0, 1, 0, 0, 3, anyDst},
             {vekStsResizeFactorErr, anySrc, size, 9, &good, anyDst, 9, &good, 1, -1, 0, 0, 2, anyDst},
             {vekStsResizeFactorErr, anySrc, size, 9, &good, anyDst, 9, &good, 1, nan, 0, 0, 2, anyDst},
             {vekStsInterpolationErr, anySrc, size, 9, &outside, anyDst, 9, &good, 1, 1, 0, 0, 3, anyDst},
             {vekStsResizeFactorErr, anySrc, size, 9, &outside, anyDst, 9, &good, 0.5, 1, 0, 0, 8, anyDst},
             {vekStsResizeFactorErr, anySrc, size, 9, &good, anyDst, 9, &good, 0.5, 1e-12, 0, 0, 8, anyDst},
             {vekStsWrongIntersectROI, anySrc, size, 9, &outside, anyDst, 9, &good, 1, 1, 0, 0, 2, anyDst},
             {vekStsWrongIntersectROI, anySrc, size, 9, &beside, anyDst, 9, &good, 1, 1, 0, 0, 2, anyDst},
             {vekStsNoOperation, anySrc, size, 9, &good, anyDst, 9, &good, 1, 1, 1e300, 0, 2, anyDst},
             {vekStsNoOperation, anySrc, size, 9, &good, anyDst, 9, &good, 1, 1, 0, -8.6, 2, anyDst},
             {vekStsNoOperation, anySrc, size, 9, &good, anyDst, 9, &good, 1, 1, nan, 0, 2, anyDst}});
    }
}

} // namespace
