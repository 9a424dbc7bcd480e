// Red, green and blue to hue, lightness and saturation, and back. Every type is worked on in floats, a vector
// of pixels at a time.
#include "image/convert/kernels.h"
#include "image/region.h"
#include "simd/map.h"

namespace zelto::LEVEL {

// As many pixels as a vector has lanes. The values of integer types count from the least one up.
struct Colours {
    FloatVector first, second, third;
};

template <class T>
constexpr bool isFloat = std::is_floating_point_v<T>;

// A channel at full strength.
template <class T>
constexpr float full = isFloat<T>       ? 1
                       : sizeof(T) == 1 ? 255
                                        : 65535;

// ---- Pixels in memory ----

// Upper bits become floats where they are and are divided then: AVX can't shift its wide vectors.
[[gnu::always_inline]] static inline Colours loadColours(const uint8_t* p) {
    const IntVector bits = load<IntVector>(p);
    return {toFloat(bits & 0xFF), toFloat(bits & 0xFF00) / 0x100, toFloat(bits & 0xFF0000) / 0x10000};
}

[[gnu::always_inline]] static inline Colours loadColours(const int16_t* p) {
    const auto [ab, c] = separate(load<FloatVector>(p), load<FloatVector>(p + 2 * floatLanes));
    const IntVector a = IntVector(ab) ^ 0x8000, b = IntVector(ab) & 0xFFFF0000;
    return {toFloat(a & 0xFFFF), toFloat(b) / 0x10000 + 0x8000, toFloat((IntVector(c) ^ 0x8000) & 0xFFFF)};
}

[[gnu::always_inline]] static inline Colours loadColours(const float* p) {
    const auto low = separate(load<FloatVector>(p), load<FloatVector>(p + floatLanes)),
               high = separate(load<FloatVector>(p + 2 * floatLanes), load<FloatVector>(p + 3 * floatLanes));
    const auto [first, third] = separate(low.even, high.even);
    return {first, separate(low.odd, high.odd).even, third};
}

enum Rounding { halfUp, nearlyHalfUp, down, callersMode };

template <Rounding rounding>
[[gnu::always_inline]] static inline IntVector toInteger(FloatVector v) {
    if (rounding == callersMode) {
        return roundToInt(v);
    }
    return truncateToInt(rounding == halfUp ? v + 0.5f : rounding == nearlyHalfUp ? v + 0.49999f : v);
}

// The fourth channel gets no useful value.
template <Rounding rounding>
[[gnu::always_inline]] static inline void storeColours(uint8_t* p, Colours v) {
    store(p, toInteger<rounding>(v.first) | toInteger<rounding>(v.second) << 8 |
                 toInteger<rounding>(v.third) << 16);
}

template <Rounding rounding>
[[gnu::always_inline]] static inline void storeColours(int16_t* p, Colours v) {
    const IntVector ab = toInteger<rounding>(v.first) | toInteger<rounding>(v.second) << 16,
                    c = toInteger<rounding>(v.third);
    const auto pixels = interleave(ab ^ 0x80008000, c ^ 0x8000);
    store(p, pixels.low);
    store(p + 2 * floatLanes, pixels.high);
}

template <Rounding>
[[gnu::always_inline]] static inline void storeColours(float* p, Colours v) {
    FloatVector pixels[4] = {v.first, v.second, v.third, v.second};
    transpose(pixels);
    for (int i = 0; i < 4; ++i) {
        store(p + i * floatLanes, pixels[i]);
    }
}

// Copies everything but alpha.
template <class T>
[[gnu::always_inline]] static inline void copyColours(const T* src, T* dst, int count) {
    if (sizeof(T) == 1 && targetLevel != levelMx && count == floatLanes) {
        // It is quicker to write alpha with its own value than to go round it.
        using Bytes = Vector<uint8_t, widestVector>;
        store(dst, keepAlpha(load<Bytes>(src), load<Bytes>(dst)));
        return;
    }
#pragma GCC unroll 8
    for (int i = 0; i < 4 * count; i += 4) {
        __builtin_memcpy(elements(dst + i), elements(src + i), 3 * sizeof(T));
    }
}

// Calls convert(src, dst, inGroup) for a vector of pixels at a time. The last pixels of a row, fewer than
// `group`, are in no group: some levels convert them in another way.
template <int group, class T, class Convert>
static StatusCode convertPixels(const T* pSrc, int64_t srcStep, T* pDst, int64_t dstStep, RegionSize roiSize,
                                Convert convert) {
    if (StatusCode error = nullError(pSrc, pDst) ?: sizeError(roiSize)) {
        return error;
    }
    T converted[4 * floatLanes];
    constexpr int64_t groupBytes = sizeof converted;
    for (int y = 0; y < roiSize.height; ++y) {
        const T* src = rowAt(pSrc, wholeElements<T>(srcStep), y);
        T* dst = rowAt(pDst, wholeElements<T>(dstStep), y);
        int inGroups = roiSize.width & -group;
        for (; inGroups >= floatLanes; inGroups -= floatLanes) {
            // The processor doesn't foresee what lies beyond a page, which shows where pixels are large.
            for (int64_t i = 4096; sizeof(T) > 1 && i < 4096 + groupBytes; i += 64) {
                __builtin_prefetch(reinterpret_cast<const char*>(src) + i);
                __builtin_prefetch(reinterpret_cast<const char*>(dst) + i, 1);
            }
            convert(src, converted, std::true_type());
            copyColours(converted, dst, floatLanes);
            src += 4 * floatLanes;
            dst += 4 * floatLanes;
        }
        auto convertSome = [&](int count, auto inGroup) {
            const Part<Pixel<T, 4>, floatLanes> some(pixels<4>(src), count);
            convert(reinterpret_cast<const T*>(some.vectors), converted, inGroup);
            copyColours(converted, dst, count);
            src += 4 * count;
            dst += 4 * count;
        };
        if (inGroups > 0) {
            convertSome(inGroups, std::true_type());
        }
        if (roiSize.width % group > 0) {
            convertSome(roiSize.width % group, std::false_type());
        }
    }
    return vekStsNoErr;
}

// The same for pixels of three elements, with groups of eight where those are bytes.
template <class T, class Convert>
static StatusCode convertPackedPixels(const T* pSrc, int64_t srcStep, T* pDst, int64_t dstStep,
                                      RegionSize roiSize, Convert convert) {
    if (StatusCode error = nullError(pSrc, pDst) ?: sizeError(roiSize)) {
        return error;
    }
    const int inGroups = roiSize.width & (sizeof(T) == 1 ? ~7 : ~3);
    for (int y = 0; y < roiSize.height; ++y) {
        const auto* src = pixels<3>(rowAt(pSrc, srcStep, y));
        auto* dst = pixels<3>(rowAt(pDst, dstStep, y));
        auto convertSome = [&](int x, int count, auto inGroup) {
            T unpacked[4 * floatLanes] = {};
            for (int i = 0; i < count; ++i) {
                __builtin_memcpy(unpacked + 4 * i, src + x + i, 3 * sizeof(T));
            }
            convert(unpacked, unpacked, inGroup);
            for (int i = 0; i < count; ++i) {
                __builtin_memcpy(dst + x + i, unpacked + 4 * i, 3 * sizeof(T));
            }
        };
        int x = 0;
        for (; x < inGroups; x += 4) {
            convertSome(x, 4, std::true_type());
        }
        for (; x < roiSize.width; ++x) {
            convertSome(x, 1, std::false_type());
        }
    }
    return vekStsNoErr;
}

template <Layout layout, int group, class T, class Convert>
static StatusCode convertPixelsOf(const T* pSrc, int64_t srcStep, T* pDst, int64_t dstStep,
                                  RegionSize roiSize, Convert convert) {
    return layout.channels == 3 ? convertPackedPixels(pSrc, srcStep, pDst, dstStep, roiSize, convert)
                                : convertPixels<group>(pSrc, srcStep, pDst, dstStep, roiSize, convert);
}

// ---- Colours ----

// The levels agree about a colour except for its last bit: each has its own rounding and order of operations,
// and hosts have pictures to compare with.

template <class T>
[[gnu::always_inline]] static inline Colours hlsOf(Colours rgb) {
    const auto [r, g, b] = rgb;
    const FloatVector most = max(max(r, g), b), least = min(min(r, g), b);
    const FloatVector spread = most - least, sum = most + least;
    const auto isRed = r == most, isGreen = g == most;

    // Grey pixels have neither hue nor saturation, and nothing is to be divided by their zeros.
    const auto isColoured = spread > (isFloat<T> ? 0x1p-23f : 0);
    auto over = [&](FloatVector x, FloatVector divisor) {
        divisor = isColoured ? divisor : 1;
        asm("" : "+x"(divisor)); // or Clang divides by the zeros and drops the results
        return x / divisor;
    };

    FloatVector hue = isRed ? g - b : isGreen ? b - r : r - g;
    hue = over(hue * 60, spread) + (isRed ? 0 : isGreen ? 120.f : 240.f);
    hue = hue < 0 ? hue + 360 : hue;
    hue = targetLevel == levelMx || isFloat<T> ? hue * full<T> / 360 : hue * (full<T> / 360);
    const FloatVector saturation = over(spread, min(sum, 2 * full<T> - sum)) * full<T>;
    return {isColoured ? hue : 0, sum * 0.5f, isColoured ? saturation : 0};
}

template <Layout layout, class T>
static StatusCode rgbToHls(const T* pSrc, int32_t srcStep, T* pDst, int32_t dstStep, RegionSize roiSize) {
    constexpr int group = std::is_same_v<T, int16_t> ? 4 : 1;
    return convertPixelsOf<layout, group>(
        pSrc, srcStep, pDst, dstStep, roiSize, [](const T* src, T* dst, auto inGroup) {
            constexpr Rounding rounding = targetLevel == levelMx               ? halfUp
                                          : targetLevel <= levelU8 || !inGroup ? down
                                                                               : callersMode;
            storeColours<rounding>(dst, hlsOf<T>(loadColours(src)));
        });
}

enum Arithmetic {
    dividing,
    slopeFirst, // multiplies with reciprocals: hue / 60 * difference
    slopeLast,  //                              difference * hue / 60
};

template <class T, Arithmetic arithmetic>
[[gnu::always_inline]] static inline Colours rgbOf(Colours hls) {
    auto over = [](FloatVector x, float divisor) {
        return arithmetic == dividing ? x / divisor : x * (1 / divisor);
    };
    const FloatVector h = arithmetic == dividing ? hls.first * 360 / full<T> : hls.first * (360 / full<T>),
                      l = over(hls.second, full<T>), s = over(hls.third, full<T>);

    const FloatVector dark = arithmetic == dividing ? (s + 1) * l : l * s + l,
                      light = arithmetic == slopeLast ? (s - l * s) + l : (l + s) - l * s;
    const FloatVector most = l <= 0.5f ? dark : light, least = (l + l) - most, difference = most - least;

    // A channel rises over 60 degrees, stays for 120 and falls over 60.
    auto channel = [&](FloatVector hue) {
        const FloatVector x = min(hue, 240 - hue);
        const FloatVector slope =
            least + (arithmetic == slopeFirst ? over(x, 60) * difference : over(difference * x, 60));
        FloatVector value = hue < 240 ? slope : least;
        value = hue < 180 ? most : value;
        value = hue < 60 ? slope : value;
        if (!isFloat<T>) { // whose colours may lie outside 0 to 1
            value = min(value * full<T>, broadcast<FloatVector>(full<T>)); // a caller's mode may round up
        }
        constexpr bool copiesGrey =
            isFloat<T> || (std::is_same_v<T, int16_t> && targetLevel >= levelY8 && arithmetic == slopeFirst);
        return copiesGrey && s == 0 ? hls.second : value;
    };
    const FloatVector red = h + 120, blue = h - 120;
    return {channel(red > 360 ? red - 360 : red), channel(h), channel(blue < 0 ? blue + 360 : blue)};
}

struct RgbRule {
    Arithmetic arithmetic;
    Rounding rounding;
};

template <class T>
constexpr RgbRule rgbRule(bool inGroup) {
    if (targetLevel == levelMx) {
        return {dividing, halfUp};
    }
    if (isFloat<T>) {
        return {inGroup ? slopeFirst : dividing, {}}; // floats aren't rounded
    }
    constexpr bool rounds = targetLevel >= levelY8;
    if (inGroup) {
        return rounds ? RgbRule{slopeLast, callersMode} : RgbRule{slopeFirst, down};
    }
    if (sizeof(T) == 1) {
        return {rounds ? dividing : slopeFirst, down};
    }
    return rounds ? RgbRule{slopeFirst, callersMode} : RgbRule{dividing, nearlyHalfUp};
}

template <Layout layout, class T>
static StatusCode hlsToRgb(const T* pSrc, int32_t srcStep, T* pDst, int32_t dstStep, RegionSize roiSize) {
    return convertPixelsOf<layout, 4>(
        pSrc, srcStep, pDst, dstStep, roiSize, [](const T* src, T* dst, auto inGroup) {
            constexpr RgbRule rule = rgbRule<T>(inGroup);
            storeColours<rule.rounding>(dst, rgbOf<T, rule.arithmetic>(loadColours(src)));
        });
}

EXPORT(vekiRGBToHLS_8u_AC4R) = rgbToHls<AC4>;
EXPORT(vekiRGBToHLS_16s_AC4R) = rgbToHls<AC4>;
EXPORT(vekiRGBToHLS_32f_AC4R) = rgbToHls<AC4>;
EXPORT(vekiHLSToRGB_8u_AC4R) = hlsToRgb<AC4>;
EXPORT(vekiHLSToRGB_16s_AC4R) = hlsToRgb<AC4>;
EXPORT(vekiHLSToRGB_32f_AC4R) = hlsToRgb<AC4>;

template <class T>
constexpr ColoursOf<T> coloursOf = {rgbToHls<C3, T>, hlsToRgb<C3, T>};

const ColourKernels* colourKernels() {
    static constexpr ColourKernels kernels = {coloursOf<uint8_t>, coloursOf<int16_t>, coloursOf<float>};
    return &kernels;
}

} // namespace zelto::LEVEL
