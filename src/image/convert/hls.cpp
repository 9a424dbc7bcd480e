#include "image/region.h"
#include "simd/vector.h"

namespace zelto::LEVEL {

using IntVector = Vector<int32_t, floatLanes>;

// Several pixels, a vector for each channel. Elements of integer types count from the least one up.
struct Channels {
    FloatVector first, second, third;
};

// What a channel has at full strength.
template <class T>
constexpr float full = sizeof(T) == 1 ? 255 : sizeof(T) == 2 ? 65535 : 1;

// ---- Pixels in memory ----

// Lanes a0 a1 .. and b0 b1 .. from a0 b0 a1 b1 .. and the other way round. Wide vectors mix their halves in
// the one, which is quicker, and sort them again in the other.
template <class V>
struct Pair {
    V a, b;
};

template <class V>
[[gnu::always_inline]] static inline Pair<V> unzip(V low, V high) {
    if constexpr (lanesOf<V> == 4) {
        return {__builtin_shufflevector(low, high, 0, 2, 4, 6), __builtin_shufflevector(low, high, 1, 3, 5, 7)};
    } else {
        return {__builtin_shufflevector(low, high, 0, 2, 8, 10, 4, 6, 12, 14),
                __builtin_shufflevector(low, high, 1, 3, 9, 11, 5, 7, 13, 15)};
    }
}

template <class V>
[[gnu::always_inline]] static inline Pair<V> zip(V a, V b) {
    if constexpr (lanesOf<V> == 4) {
        return {__builtin_shufflevector(a, b, 0, 4, 1, 5), __builtin_shufflevector(a, b, 2, 6, 3, 7)};
    } else {
        return {__builtin_shufflevector(a, b, 0, 8, 1, 9, 4, 12, 5, 13),
                __builtin_shufflevector(a, b, 2, 10, 3, 11, 6, 14, 7, 15)};
    }
}

[[gnu::always_inline]] static inline Channels loadPixels(const uint8_t* p) {
    const IntVector pixels = load<IntVector>(p);
    return {toFloat(pixels & 0xFF), toFloat(pixels & 0xFF00) / 0x100, toFloat(pixels & 0xFF0000) / 0x10000};
}

[[gnu::always_inline]] static inline Channels loadPixels(const int16_t* p) {
    const auto pixels = unzip(load<FloatVector>(p), load<FloatVector>(p + 2 * floatLanes));
    const IntVector ab = IntVector(pixels.a) ^ 0x8000, c = IntVector(pixels.b) ^ 0x8000;
    return {toFloat(ab & 0xFFFF), toFloat(ab & 0xFFFF0000) / 0x10000 + 0x8000, toFloat(c & 0xFFFF)};
}

[[gnu::always_inline]] static inline Channels loadPixels(const float* p) {
    constexpr int lanes = floatLanes;
    const auto low = unzip(load<FloatVector>(p), load<FloatVector>(p + lanes)),
               high = unzip(load<FloatVector>(p + 2 * lanes), load<FloatVector>(p + 3 * lanes));
    const auto ac = unzip(low.a, high.a);
    return {ac.a, unzip(low.b, high.b).a, ac.b};
}

enum Rounding { halfUp, nearlyHalfUp, truncate, callersMode };

template <Rounding rounding>
[[gnu::always_inline]] static inline IntVector toInteger(FloatVector v) {
    if (rounding == callersMode) {
        return roundToInt(v);
    }
    return truncateToInt(rounding == halfUp ? v + 0.5f : rounding == nearlyHalfUp ? v + 0.49999f : v);
}

template <Rounding rounding>
[[gnu::always_inline]] static inline void storePixels(uint8_t* p, Channels v) {
    store(p, toInteger<rounding>(v.first) | toInteger<rounding>(v.second) << 8 | toInteger<rounding>(v.third) << 16);
}

template <Rounding rounding>
[[gnu::always_inline]] static inline void storePixels(int16_t* p, Channels v) {
    const auto pixels = zip(FloatVector(toInteger<rounding>(v.first) | toInteger<rounding>(v.second) << 16), FloatVector(toInteger<rounding>(v.third)));
    store(p, IntVector(pixels.a) ^ 0x80008000);
    store(p + 2 * floatLanes, IntVector(pixels.b) ^ 0x80008000);
}

template <Rounding>
[[gnu::always_inline]] static inline void storePixels(float* p, Channels v) {
    const auto ac = zip(v.first, v.third), b = zip(v.second, FloatVector{});
    const auto low = zip(ac.a, b.a), high = zip(ac.b, b.b);
    store(p, low.a);
    store(p + floatLanes, low.b);
    store(p + 2 * floatLanes, high.a);
    store(p + 3 * floatLanes, high.b);
}

template <class T, class Convert>
[[gnu::always_inline]] static inline StatusCode convertPixels(const T* pSrc, int64_t srcStep, T* pDst, int64_t dstStep,
                                RegionSize roiSize, Convert convert) {
    if (StatusCode error = nullError(pSrc, pDst) ?: sizeError(roiSize)) {
        return error;
    }
    srcStep = wholeElements<T>(srcStep);
    dstStep = wholeElements<T>(dstStep);
    for (int y = 0; y < roiSize.height; ++y) {
        const T* src = rowAt(pSrc, srcStep, y);
        T* dst = rowAt(pDst, dstStep, y);
        int64_t left = roiSize.width;
        T pixels[4 * floatLanes];
        for (; left >= floatLanes; left -= floatLanes, src += 4 * floatLanes, dst += 4 * floatLanes) {
            convert(src, pixels, std::true_type());
#ifdef WHOLE
            if (sizeof(T) == 1) {
                using U = Vector<uint32_t, floatLanes>;
                store(dst, (load<U>(pixels) & 0xFFFFFF) | (load<U>(dst) & 0xFF000000));
                continue;
            } 
#endif
#pragma GCC unroll 8
            for (int i = 0; i < floatLanes; ++i) {
                __builtin_memcpy(dst + 4 * i, pixels + 4 * i, 3 * sizeof(T));
            }
        }
        auto convertPart = [&](int count, auto inGroup) {
            if (count == 0) return;
            __builtin_memcpy(pixels, src, count * 4 * sizeof(T));
            convert(pixels, pixels, inGroup);
            for (int i = 0; i < count; ++i) {
                __builtin_memcpy(dst + 4 * i, pixels + 4 * i, 3 * sizeof(T));
            }
        };
        const int groups = left & 4;
        convertPart(groups, std::true_type());
        src += 4 * groups; dst += 4 * groups;
        convertPart(left & 3, std::false_type());
    }
    return vekStsNoErr;
}

template <class T>
[[gnu::always_inline]] static inline Channels hlsOf(Channels rgb) {
    using V = FloatVector;
    const auto [r, g, b] = rgb;
    const V highest = max(max(r, g), b), lowest = min(min(r, g), b), spread = highest - lowest,
            sum = highest + lowest, lightness = 0.5f * sum;
    const auto isRed = r == highest, isGreen = g == highest;
    V hue = (isRed ? g - b : isGreen ? b - r : r - g) * 60 / spread + (isRed ? V{} : isGreen ? 120 + V{} : 240 + V{});
    hue = hue < 0 ? hue + 360 : hue;
    V saturation = spread / min(sum, 2 * full<T> - sum);
    const auto coloured = spread > (sizeof(T) == 4 ? 0x1p-23f : 0);
    hue = targetLevel == levelMx || sizeof(T) == 4 ? hue * full<T> / 360 : hue * (full<T> / 360);
    saturation *= full<T>;
    return {coloured ? hue : 0, lightness, coloured ? saturation : 0};
}

template <class T>
static StatusCode rgbToHls(const T* pSrc, int64_t srcStep, T* pDst, int64_t dstStep, RegionSize roiSize) {
    return convertPixels(pSrc, srcStep, pDst, dstStep, roiSize, [](const T* src, T* dst, auto inGroup) {
        constexpr Rounding rounding = targetLevel == levelMx ? halfUp : targetLevel <= levelU8 || (sizeof(T) == 2 && !inGroup) ? truncate : callersMode;
        storePixels<rounding>(dst, hlsOf<T>(loadPixels(src)));
    });
}

enum Formula { dividing, early, late };

template <class T, Formula formula>
[[gnu::always_inline]] static inline Channels rgbOf(Channels hls) {
    using V = FloatVector;
    auto [h, l, s] = hls;
    if (sizeof(T) == 4) {
        h *= 360;
    } else if (formula == dividing) {
        h = h * 360 / full<T>;
        l /= full<T>;
        s /= full<T>;
    } else {
        h *= 360 / full<T>;
        l *= 1 / full<T>;
        s *= 1 / full<T>;
    }
    const V product = l * s;
    const V dark = formula == dividing ? (s + 1) * l : product + l,
            light = formula == late ? (s - product) + l : (l + s) - product;
    const V upper = l <= 0.5f ? dark : light, lower = (l + l) - upper, difference = upper - lower;
    auto channel = [&](V hue) {
        const V x = min(hue, 240 - hue);
        const V ramp = lower + (formula == dividing ? difference * x / 60 : formula == early ? x * (1 / 60.f) * difference : difference * x * (1 / 60.f));
        V v = hue < 240 ? ramp : lower;
        v = hue < 180 ? upper : v;
        v = hue < 60 ? ramp : v;
        if (sizeof(T) == 4) {
            v = s == 0 ? l : v;
        }
        return v * full<T>;
    };
    const V red = h + 120, blue = h - 120;
    return {channel(red > 360 ? red - 360 : red), channel(h), channel(blue < 0 ? blue + 360 : blue)};
}

template <class T>
static StatusCode hlsToRgb(const T* pSrc, int64_t srcStep, T* pDst, int64_t dstStep, RegionSize roiSize) {
    return convertPixels(pSrc, srcStep, pDst, dstStep, roiSize, [](const T* src, T* dst, auto inGroup) {
        constexpr bool old = targetLevel <= levelU8;
        constexpr Formula formula = targetLevel == levelMx ? dividing
           : sizeof(T) == 4 ? (inGroup ? early : dividing)
           : sizeof(T) == 2 ? (old ? (inGroup ? early : dividing) : (inGroup ? late : early))
           : old ? early : inGroup ? late : dividing;
        constexpr Rounding rounding = targetLevel == levelMx ? halfUp
           : sizeof(T) == 2 ? (old ? (inGroup ? truncate : nearlyHalfUp) : callersMode)
           : old ? truncate : inGroup ? callersMode : truncate;
        storePixels<rounding>(dst, rgbOf<T, formula>(loadPixels(src)));
    });
}

#define EXPORT(name, T, function)                                                                            \
    StatusCode name(const T* pSrc, int32_t srcStep, T* pDst, int32_t dstStep, RegionSize roiSize) {          \
        return function(pSrc, srcStep, pDst, dstStep, roiSize);                                              \
    }
EXPORT(vekiRGBToHLS_8u_AC4R, uint8_t, rgbToHls)
EXPORT(vekiRGBToHLS_16s_AC4R, int16_t, rgbToHls)
EXPORT(vekiRGBToHLS_32f_AC4R, float, rgbToHls)
EXPORT(vekiHLSToRGB_8u_AC4R, uint8_t, hlsToRgb)
EXPORT(vekiHLSToRGB_16s_AC4R, int16_t, hlsToRgb)
EXPORT(vekiHLSToRGB_32f_AC4R, float, hlsToRgb)

} // namespace zelto::LEVEL
