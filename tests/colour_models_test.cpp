/*
 * Tests the conversions from RGB to HLS, back again and to gray, against models that repeat the
 * arithmetic in plain code. Results have to match to the last bit, so the models choose rounding
 * and order of operations by processor level, by element type and by whether a pixel belongs to a
 * full group or to the rest of its row. eachPixel applies hlsOf and rgbOf to a picture, and
 * element turns their results into pixels. Further tests check known colours, rounding modes,
 * floating-point exceptions, odd steps and arguments, and the last ones take kernels directly.
 */
#include "image/convert/kernels.h"
#include "kernels.h"

#include <cfenv>

using namespace zelto;

namespace {

template <class T>
constexpr bool isFloat = std::is_same_v<T, float>;
// The models count from the least element, so that int16_t runs from 0 to 65535 instead of -32768
// to 32767. Floats need a case of their own, as their numeric_limits min() is the smallest
// positive number.
template <class T>
constexpr float least = isFloat<T> ? 0 : std::numeric_limits<T>::min();
template <class T>
constexpr float full = isFloat<T> ? 1 : std::numeric_limits<T>::max() - least<T>;

// For 2.5, halfUp gives 3, while nearlyHalfUp and down give 2. nearest follows the current
// rounding mode, and by default gives the even 2.
enum Rounding { halfUp, nearlyHalfUp, down, nearest };

// Floats pass unchanged, even beyond 1. Integers are rounded, limited at the top and moved back to
// the range of the type: for int16_t, 70000 becomes 65535 and then 32767. Nothing is limited at
// the bottom.
template <class T>
T element(float value, Rounding rounding) {
    if (isFloat<T>) {
        return T(value);
    }
    const float whole = rounding == halfUp         ? std::trunc(value + 0.5f)
                        : rounding == nearlyHalfUp ? std::trunc(value + 0.49999f)
                        : rounding == down         ? std::trunc(value)
                                                   : std::nearbyint(value);
    return T(std::min(whole, full<T>) + least<T>);
}

// Sets pixels to model(a, b, c, in a group of four, or of eight bytes each in packed pixels): numbers counted
// from the least element.
template <class T, class Model>
auto eachPixel(Model model) {
    return [=](const Image<T>& src, const Image<T>& dst) {
        // Of 13 pixels in a row, groups of four hold the first 12, and groups of eight only the
        // first 8. The rest may be rounded differently.
        const int group = src.layout == C3 && sizeof(T) == 1 ? 8 : 4;
        for (int y = 0; y < src.size.height; ++y) {
            for (int x = 0; x < src.size.width; ++x) {
                auto channel = [&](int c) { return float(src(x, y, c)) - least<T>; };
                const std::array<T, 3> pixel =
                    model(channel(0), channel(1), channel(2), x < src.size.width / group * group);
                // The fourth channel isn't set, so the functions must leave it alone.
                for (int c = 0; c < 3; ++c) {
                    dst.set(x, y, c, pixel[c]);
                }
            }
        }
    };
}

// For 8 bits and the colour 20, 200, 120, the sum is 220 and l is 110. s is 180 / 220, or 208.6 of
// 255. Green is the largest, so h is 100 * 60 / 180 + 120 = 153.3 degrees, or 108.6 of 255. That
// gives 109 110 209 when rounded to nearest and 108 110 208 when rounded down.
template <class T, bool packed = false>
std::array<T, 3> hlsOf(float r, float g, float b, bool inGroup) {
    const ProcessorLevel level = currentLevel();
    const float max = std::max({r, g, b}), min = std::min({r, g, b}), delta = max - min, sum = max + min,
                l = 0.5f * sum;
    float h = 0, s = 0;
    // Grey keeps hue and saturation 0 and skips the divisions, which for black would be 0 / 0.
    // Floats count as grey up to a difference of 2^-23.
    if (delta > (isFloat<T> ? 0x1p-23f : 0)) {
        s = delta / (l <= full<T> / 2 ? sum : 2 * full<T> - sum);
        h = r == max   ? (g - b) * 60 / delta
            : g == max ? (b - r) * 60 / delta + 120
                       : (r - g) * 60 / delta + 240;
        // Only a red maximum with more blue than green gets here: 1, 0, 0.5 gives -30 degrees,
        // which become 330.
        h = h < 0 ? 360 + h : h;
    }
    // Dividing last or multiplying by a ready quotient can differ in the last bit, and rounding
    // down can turn that into a whole step.
    h = isFloat<T> || level == levelMx ? h * full<T> / 360 : h * (full<T> / 360);
    // Above u8, pixels outside the groups are still rounded down if they are packed or have 16
    // bits. In AC4 with 8 bits the whole row is rounded to nearest.
    const Rounding rounding = level == levelMx                                   ? halfUp
                              : level <= levelU8                                 ? down
                              : (packed || std::is_same_v<T, int16_t>)&&!inGroup ? down
                                                                                 : nearest;
    return {element<T>(h, rounding), element<T>(l, rounding), element<T>(s * full<T>, rounding)};
}

// The order of the operations, which decides the last bit.
struct Order {
    // Whether l and s are divided by the full range or multiplied by its reciprocal, which is
    // itself rounded.
    char normalise; // '/' or '*' the reciprocal
    // The form of m2 in rgbOf. P differs from the others up to a lightness of 0.5, R above it.
    char upper;     // P, Q, R
    char ramp;      // '/', A, B
    Rounding rounding;
};

// Chooses by level first, then by type, then by whether the pixel is in a group. mx handles a
// whole row in one way, so inGroup doesn't matter there. The rounding given for floats has no
// effect, as element returns them unchanged.
template <class T>
Order orderOf(bool inGroup) {
    const ProcessorLevel level = currentLevel();
    if (level == levelMx) {
        return {'/', 'P', '/', halfUp};
    }
    if (isFloat<T>) {
        return inGroup ? Order{'/', 'Q', 'A', nearest} : Order{'/', 'P', '/', nearest};
    }
    if (sizeof(T) == 1) {
        return level <= levelU8 ? Order{'*', 'Q', 'A', down}
               : inGroup        ? Order{'*', 'R', 'B', nearest}
                                : Order{'/', 'P', '/', down};
    }
    if (level <= levelU8) {
        return inGroup ? Order{'*', 'Q', 'A', down} : Order{'/', 'P', '/', nearlyHalfUp};
    }
    return inGroup ? Order{'*', 'R', 'B', nearest} : Order{'*', 'Q', 'A', nearest};
}

// Works with h in degrees and with l and s from 0 to 1. m1 and m2 are the lowest and highest
// channel, lying equally far from l. For 8 bits, 0 128 255 has l = 0.502 and s = 1, so m2 is 1 and
// m1 is 0.0039, which makes the colour 255 1 1.
template <class T>
std::array<T, 3> rgbOf(float h, float l, float s, bool inGroup) {
    const Order order = orderOf<T>(inGroup);
    const bool divides = order.normalise == '/';
    h = isFloat<T> ? h * 360 : divides ? h * 360 / full<T> : h * (360 / full<T>);
    l = divides ? l / full<T> : l * (1 / full<T>);
    s = divides ? s / full<T> : s * (1 / full<T>);
    // The branches for P, Q and R are equal on paper. They are kept apart because floats round
    // after each operation.
    const float m2 = l <= 0.5f            ? (order.upper == 'P' ? (s + 1) * l : l * s + l)
                     : order.upper == 'R' ? (s - l * s) + l
                                          : (l + s) - l * s;
    const float m1 = (l + l) - m2, d = m2 - m1;
    auto ramp = [&](float x) {
        return m1 + (order.ramp == '/'   ? (d * x) / 60
                     : order.ramp == 'A' ? x * (1 / 60.f) * d
                                         : (d * x) * (1 / 60.f));
    };
    auto channel = [&](float x) {
        // A channel rises from m1 to m2 over 60 degrees, stays there until 180, falls until 240
        // and is m1 for the rest of the circle. Without saturation l is used directly, so grey
        // stays exact and an infinite l doesn't become NaN through m2.
        const float value = s == 0 ? l : x < 60 ? ramp(x) : x < 180 ? m2 : x < 240 ? ramp(240 - x) : m1;
        return element<T>(value * full<T>, order.rounding);
    };
    const float red = h + 120, blue = h - 120;
    // The channels follow one curve, 120 degrees apart. Red and blue are brought back into the
    // circle after the shift, but green takes h as it comes.
    return {channel(red > 360 ? red - 360 : red), channel(h), channel(blue < 0 ? blue + 360 : blue)};
}

// Colours in steps, so that channels are often equal and hues on the boundaries, and some far outside.
std::vector<float> floatColours() {
    std::vector<float> values = finiteValues<float>();
    for (size_t i = 0; i < values.size(); ++i) {
        // 63 of 64 values are multiples of 1/48 from 0 to 1: i = 10 gives 100 % 97 = 3, or 0.0625.
        // The others keep their magnitude.
        values[i] = i % 64 ? float(i * i % 97 % 49) / 48 : std::abs(values[i]);
    }
    return values;
}

TEST(ColourModels, rgbToGray) {
    expectImage<uint8_t>(
        {.layout = AC4, .dstLayout = C1}, vekiRGBToGray_8u_AC4C1R, [](auto src, int x, int y, int) {
            // The weights add up to 4096, so white stays 255 after the shift by 12.
            const int r = 1225 * src(x, y, 0), g = 2404 * src(x, y, 1), b = 467 * src(x, y, 2);
            const bool exact = currentLevel() == levelMx || x >= src.size.width / 8 * 8;
            // The quick way drops 8 bits of each product before adding, which keeps the sum within
            // 16 bits. It can differ by one: a green of 1 alone gives (2404 + 256) >> 12 = 0
            // exactly, but (9 + 8) >> 4 = 1 quickly.
            return exact ? (r + g + b + 256) >> 12 : ((r >> 8) + (g >> 8) + (b >> 8) + 8) >> 4;
        });
}

TEST(ColourModels, rgbToHls) {
    expectImage<uint8_t>({.layout = AC4}, vekiRGBToHLS_8u_AC4R, eachPixel<uint8_t>(hlsOf<uint8_t>));
    expectImage<int16_t>({.layout = AC4, .oddSteps = OddSteps::roundedDown}, vekiRGBToHLS_16s_AC4R,
                         eachPixel<int16_t>(hlsOf<int16_t>));
    expectImage<float>({.layout = AC4, .oddSteps = OddSteps::roundedDown, .values = floatColours()},
                       vekiRGBToHLS_32f_AC4R, eachPixel<float>(hlsOf<float>));
}

TEST(ColourModels, hlsToRgb) {
    expectImage<uint8_t>({.layout = AC4}, vekiHLSToRGB_8u_AC4R, eachPixel<uint8_t>(rgbOf<uint8_t>));
    expectImage<int16_t>({.layout = AC4, .oddSteps = OddSteps::roundedDown}, vekiHLSToRGB_16s_AC4R,
                         eachPixel<int16_t>(rgbOf<int16_t>));
    for (const std::vector<float>& values : {floatColours(), anyValues<float>(0)}) {
        expectImage<float>({.layout = AC4, .oddSteps = OddSteps::roundedDown, .values = values},
                           vekiHLSToRGB_32f_AC4R, eachPixel<float>(rgbOf<float>));
    }
}

// White doesn't become black.
TEST(ColourModels, roundingUpStaysInRange) {
    // Rounded up, white can come out a little above 255 and then as 256, which is 0 in a byte. The
    // limit to the full range has to come after the rounding.
    std::fesetround(FE_UPWARD);
    expectImage<uint8_t>({.layout = AC4}, vekiHLSToRGB_8u_AC4R, eachPixel<uint8_t>(rgbOf<uint8_t>));
    // The mode belongs to the thread and would change the results of later tests.
    std::fesetround(FE_TONEAREST);
}

TEST(ColourModels, greyIsSafeFromRoundingAndDivision) {
    forEachLevel([] {
        const float grey[4] = {0.25f, 0.25f, 0.25f, 0};
        float hls[4];
        // The flags stay set until they are cleared, so earlier arithmetic could make the check
        // below fail.
        std::feclearexcept(FE_ALL_EXCEPT);
        vekiRGBToHLS_32f_AC4R(grey, sizeof grey, hls, sizeof hls, {1, 1});
        EXPECT_FALSE(std::fetestexcept(FE_INVALID | FE_DIVBYZERO)); // which a host may have made fatal

        if (currentLevel() >= levelY8) {
            // Lightness -32767 is 1, counted from the least. Scaled down and up again with
            // truncation, it may end just below 1, and truncating once more would give -32768.
            const int16_t dark[4] = {5, -32767, -32768, 0};
            int16_t rgb[4];
            std::fesetround(FE_TOWARDZERO);
            vekiHLSToRGB_16s_AC4R(dark, sizeof dark, rgb, sizeof rgb, {1, 1});
            std::fesetround(FE_TONEAREST);
            EXPECT_EQ(rgb[0], -32767);
        }
    });
}

// What a row of five equal pixels becomes: those in the group of four, and the last. Levels may differ: mx,
// m7 and u8, y8 and e9.
template <class T>
void expectColours(StatusCode (*function)(const T*, int32_t, T*, int32_t, RegionSize),
                   std::array<T, 3> colour, std::array<std::string, 3> expected) {
    // Five pixels are one group of four and one left over. Elements 0 to 2 show the first pixel,
    // 16 to 18 the last.
    T src[20];
    for (int i = 0; i < 20; ++i) {
        src[i] = i % 4 < 3 ? colour[i % 4] : T(7);
    }
    forEachLevel([&] {
        T dst[20] = {};
        EXPECT_EQ(function(src, sizeof src, dst, sizeof dst, {5, 1}), vekStsNoErr);
        std::ostringstream got;
        // The plus signs turn bytes into ints, which would otherwise be printed as characters.
        got << +dst[0] << ' ' << +dst[1] << ' ' << +dst[2] << ", " << +dst[16] << ' ' << +dst[17] << ' '
            << +dst[18];
        // Levels 0 to 4 lead to the entries 0, 1, 1, 2, 2.
        EXPECT_EQ(got.str(), expected[(currentLevel() + 1) / 2]);
    });
}

TEST(ColourModels, knownColours) {
    expectColours<uint8_t>(
        vekiRGBToHLS_8u_AC4R, {20, 200, 120},
        {"109 110 209, 109 110 209", "108 110 208, 108 110 208", "109 110 209, 109 110 209"});
    // Counted from the least, blue is the largest and the hue is 276 degrees, or 50243.5 of 65535.
    // This tie tells the ways of rounding apart: 50244 is 17476, and 50243 is 17475.
    expectColours<int16_t>(vekiRGBToHLS_16s_AC4R, {100, -200, 300},
                           {"17476 50 -32267, 17476 50 -32267", "17475 50 -32268, 17475 50 -32268",
                            "17476 50 -32267, 17475 50 -32268"});
    expectColours<uint8_t>(vekiHLSToRGB_8u_AC4R, {0, 128, 255},
                           {"255 1 1, 255 1 1", "254 1 1, 254 1 1", "255 1 1, 254 1 1"});
    expectColours<int16_t>(vekiHLSToRGB_16s_AC4R, {32767, 0, 32767},
                           {"32767 -32767 -32767, 32767 -32767 -32767",
                            "32767 -32768 -32768, 32767 -32767 -32767",
                            "32767 -32767 -32767, 32767 -32767 -32767"});

    // The stream prints six digits, which hides differences in the last bit. So one text serves
    // for both pixels at all levels.
    auto expectFloats = [](auto function, std::array<float, 3> colour, std::string expected) {
        const std::string both = expected + ", " + expected;
        expectColours<float>(function, colour, {both, both, both});
    };
    expectFloats(vekiRGBToHLS_32f_AC4R, {1, 0, 0.5f}, "0.916667 0.5 1");
    // 0.5000001f is 2^-23 above 0.5, which is not more than the bound in hlsOf.
    expectFloats(vekiRGBToHLS_32f_AC4R, {0.5f, 0.5000001f, 0.5f}, "0 0.5 0"); // as good as grey
    // A hue of -36 degrees isn't wrapped for green, which gets -36 / 60 = -0.6 from the ramp. Blue
    // is at -156 + 360 = 204 and gets 36 / 60.
    expectFloats(vekiHLSToRGB_32f_AC4R, {-0.1f, 0.5f, 1}, "1 -0.6 0.6");
    expectFloats(vekiHLSToRGB_32f_AC4R, {0, INFINITY, 0}, "inf inf inf");
}

// Steps are rounded down to whole elements: 1 byte to none, 7 bytes upwards to 8.
TEST(ColourModels, followsAnyStep) {
    const int16_t grey[4] = {5, 5, 5, 5};
    int16_t dst[3][4] = {};
    EXPECT_EQ(vekiRGBToHLS_16s_AC4R(grey, 1, dst[2], -7, {1, 3}), vekStsNoErr);
    for (const auto& row : dst) {
        // Hue and saturation are 0 counted from the least, hence -32768. The last element is still
        // the 0 from above and not the 5 of the source.
        EXPECT_EQ(std::vector(row, row + 4), (std::vector<int16_t>{-32768, 5, -32768, 0}));
    }
}

TEST(ColourModels, checksArguments) {
    // Empty sizes together with a null pointer show that the pointer is checked first.
    expectErrors(vekiRGBToGray_8u_AC4C1R, {{vekStsNullPtrErr, anySrc, 4, nullptr, 1, {0, 1}},
                                           {vekStsSizeErr, anySrc, 4, anyDst, 1, {1, 0}},
                                           {vekStsNoErr, anySrc, 0, anyDst, 0, {1, 1}}}); // any step will do
    expectErrors(vekiHLSToRGB_32f_AC4R, {{vekStsNullPtrErr, nullptr, 16, anyDst, 16, {0, 1}},
                                         {vekStsSizeErr, anySrc, 16, anyDst, 16, {0, 1}}});
}

// Pixels of three elements have no public function here, so the kernels are called directly. Only
// hlsOf needs to know that they are packed. For both directions eachPixel finds the group from the
// layout: eight pixels for bytes, four otherwise.
template <class T>
void expectPacked(const std::vector<T>& values = {}) {
    auto kernel = [](auto member) {
        return kernelOf(colourKernels, [=](const ColoursOf<T>& kernels) { return kernels.*member; });
    };
    const Given<T> given = {.layout = C3, .values = values};
    expectImage<T>(given, kernel(&ColoursOf<T>::rgbToHls), eachPixel<T>(hlsOf<T, true>));
    expectImage<T>(given, kernel(&ColoursOf<T>::hlsToRgb), eachPixel<T>(rgbOf<T>));
}

TEST(ColourModels, pixelsOfThreeElements) {
    expectPacked<uint8_t>();
    expectPacked<int16_t>();
    expectPacked<float>(floatColours());
}

TEST(ColourModels, grayByOwnWeights) {
    // In units of 1/4096 these are 1229, 32768 and 69632. The last two are too large for a signed
    // weight of 16 bits, and the last even for an unsigned one. A null pointer stands for the
    // usual weights.
    static constexpr float own[] = {0.3f, 8, 17};
    for (const float* weights : {static_cast<const float*>(nullptr), own}) {
        auto expect = [=](Layout layout, int quickGroup, auto pick) {
            expectImage<uint8_t>(
                {.layout = layout, .dstLayout = C1}, with(kernelOf(grayKernels, pick), weights),
                [=](auto src, int x, int y, int) {
                    const bool isMx = currentLevel() == levelMx;
                    // 17 * 4096 is 69632, of which 16 bits keep 69632 - 65536 = 4096.
                    const int blue = isMx ? 17 * 4096 : 4096; // above mx a weight has 16 bits
                    const int r = (weights ? 1229 : 1225) * src(x, y, 0),
                              g = (weights ? 32768 : 2404) * src(x, y, 1),
                              b = (weights ? blue : 467) * src(x, y, 2),
                              quick = ((r >> 8) + (g >> 8) + (b >> 8) + 8) >> 4;
                    const bool exact = isMx || x >= src.size.width / quickGroup * quickGroup;
                    // From 2048 on, the sum before the shift was at least 32768, which is negative
                    // as a signed 16-bit number and ends as 0. A green of 255 alone gives 2040 and
                    // is limited to 255, but white gives 2372 and turns black.
                    return exact ? (r + g + b + 256) >> 12 : quick < 2048 ? std::min(quick, 255) : 0;
                });
        };
        // The quick way takes four pixels at a time from three channels, and eight from four.
        expect(C3, 4, [](const GrayKernels& kernels) { return kernels.c3; });
        expect(AC4, 8, [](const GrayKernels& kernels) { return kernels.ac4; });
    }
}

} // namespace
