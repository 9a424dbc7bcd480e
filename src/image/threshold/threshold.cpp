/*
 * Replaces pixels that lie beyond thresholds, with separate numbers for each channel. One template
 * does the work for every element type and layout: it checks its arguments, spreads the numbers
 * over vectors once, then applies the operation it was given to each row. Exports with a single
 * threshold and value pass them by address to the same template. The tables at the end offer it
 * for all layouts through a kernel object.
 */
#include "signal/threshold.h"
#include "image/region.h"
#include "image/threshold/kernels.h"
#include "simd/map.h"

namespace zelto::LEVEL {

// A number for each channel, in vectors as they meet the elements of a row.
template <Layout layout, class T>
class ChannelNumbers {
public:
    [[gnu::always_inline]] explicit ChannelNumbers(const T* numbers) {
        if constexpr (layout.channels == 1) {
            startingWith[0] = broadcast<Vector<T>>(*numbers);
        } else {
            // Long enough for a whole vector from each start: 16 lanes and three channels need 18
            // elements, a b c a b c and so on.
            constexpr int length = lanesOf<Vector<T>> + count - 1;
            T row[length];
            for (int i = 0; i < length; ++i) {
                const int channel = i % layout.channels;
                // Callers give no number for alpha, so numbers[3] must not be read. What alpha
                // becomes by this 0 is not stored.
                row[i] = layout.keepsAlpha && channel == 3 ? 0 : numbers[channel];
            }
            for (int first = 0; first < count; ++first) {
                startingWith[first] = load<Vector<T>>(row + first);
            }
        }
    }

    // For the elements from the i-th on.
    [[gnu::always_inline]] Vector<T> at(int64_t i) const { return startingWith[i % count]; }

private:
    // Three channels don't divide a vector evenly. With 16 lanes the second vector starts at
    // element 16, which is channel 16 % 3 = 1, so it needs the numbers from the second channel on.
    static constexpr int count = layout.channels == 3 ? 3 : 1; // all others fill whole vectors
    Vector<T> startingWith[count];
};

// Makes op(x, the numbers of its channel...) of each element x.
template <auto op, Layout layout, class T, class... Numbers>
static StatusCode threshold(const T* pSrc, int32_t srcStep, T* pDst, int32_t dstStep, RegionSize roiSize,
                            Numbers... numbers) {
    if (StatusCode error = nullError(pSrc, pDst) ?: sizeError(roiSize) ?: stepError(srcStep, dstStep)
                                                ?: nullError(numbers...)) {
        return error;
    }
    // The baseline advances by whole elements and, between images that lie on them, by pixels of four bytes.
    constexpr int unit = layout.channels == 1 ? sizeof(T) : layout.keepsAlpha && sizeof(T) == 1 ? 4 : 1;
    if (targetLevel == levelMx && (layout.channels == 1 || (uintptr_t(pSrc) | uintptr_t(pDst)) % unit == 0)) {
        // Rounds a step down to a multiple of unit, so 103 becomes 100 for a unit of 4. A unit of
        // 1 changes nothing.
        srcStep &= -unit;
        dstStep &= -unit;
    }
    using V = Vector<T>;
    // The numbers are read here, once, before any pixel is written. The position i matters for
    // three channels alone; the other layouts use the same vector everywhere.
    auto replaced = [... channels = ChannelNumbers<layout, T>(numbers)](V x, int64_t i = 0) {
        return op(x, channels.at(i)...);
    };
    auto replaceRow = [&](const T* src, T* dst, int64_t n) {
        if constexpr (layout.channels == 3) {
            forEachVector<V>(
                n, [&](int64_t i, auto lanes) { lanes.store(dst + i, replaced(lanes.load(src + i), i)); });
        } else if constexpr (layout.keepsAlpha && sizeof(T) == 4) {
            // One pixel at a time, of which three floats are written, so the destination's alpha
            // isn't touched.
            for (int64_t i = 0; i < n; i += 4) {
                storePart(dst + i, replaced(load<V>(src + i)), 3);
            }
        } else if constexpr (layout.keepsAlpha) {
            // Here whole vectors are written, so the destination is read too and its alpha is put
            // back.
            map([&](V x, V old) { return keepAlpha(replaced(x), old); }, dst, n, src, dst);
        } else {
            map([&](V x) { return replaced(x); }, dst, n, src);
        }
    };
    regionOf(pSrc, srcStep, pDst, dstStep, roiSize, layout).forEachRow(replaceRow);
    return vekStsNoErr;
}

// With one threshold and one value.
template <ThresholdCmpCode code, class T>
static StatusCode thresholdC1(const T* pSrc, int32_t srcStep, T* pDst, int32_t dstStep, RegionSize roiSize,
                              T level, T value) {
    // The addresses are those of this call's own parameters, which last until threshold returns.
    // C1 reads just one number through each.
    return threshold<replaceBeyond<code>, C1>(pSrc, srcStep, pDst, dstStep, roiSize, &level, &value);
}

// Names all template arguments, so that inPlace gets one definite function.
template <ThresholdCmpCode code>
constexpr auto threshold_8u_AC4 =
    threshold<replaceBeyond<code>, AC4, uint8_t, const uint8_t*, const uint8_t*>;

EXPORT(vekiThreshold_GTVal_8u_C1IR) = inPlace<thresholdC1<greater, uint8_t>>;
EXPORT(vekiThreshold_GTVal_16s_C1IR) = inPlace<thresholdC1<greater, int16_t>>;
EXPORT(vekiThreshold_GTVal_16u_C1IR) = inPlace<thresholdC1<greater, uint16_t>>;
EXPORT(vekiThreshold_GTVal_32f_C1IR) = inPlace<thresholdC1<greater, float>>;
EXPORT(vekiThreshold_LTVal_8u_C1R) = thresholdC1<less>;
EXPORT(vekiThreshold_LTVal_16s_C1R) = thresholdC1<less>;
EXPORT(vekiThreshold_LTVal_16u_C1R) = thresholdC1<less>;
EXPORT(vekiThreshold_LTVal_32f_C1R) = thresholdC1<less>;
EXPORT(vekiThreshold_LTVal_8u_AC4R) = threshold_8u_AC4<less>;
EXPORT(vekiThreshold_GTVal_8u_AC4IR) = inPlace<threshold_8u_AC4<greater>>;
EXPORT(vekiThreshold_LTVal_8u_AC4IR) = inPlace<threshold_8u_AC4<less>>;

// The order C1, C3, C4, AC4 has to match the members of Layouts.
template <auto op, class T, class... Numbers>
constexpr Layouts<T, Numbers...> everyLayout = {
    threshold<op, C1, T, Numbers...>, threshold<op, C3, T, Numbers...>, threshold<op, C4, T, Numbers...>,
    threshold<op, AC4, T, Numbers...>};

template <class T, class Numbers = const T*>
constexpr ThresholdsOf<T> thresholdsOf = {
    .gtVal = everyLayout<replaceBeyond<greater>, T, Numbers, Numbers>,
    .ltVal = everyLayout<replaceBeyond<less>, T, Numbers, Numbers>,
    .gt = everyLayout<clampBeyond<greater>, T, Numbers>,
    .lt = everyLayout<clampBeyond<less>, T, Numbers>,
    .ltValGTVal = everyLayout<replaceOutside, T, Numbers, Numbers, Numbers, Numbers>,
};

const ThresholdKernels* thresholdKernels() {
    // The types must come in the order of the bases of ThresholdKernels.
    static constexpr ThresholdKernels kernels = {thresholdsOf<uint8_t>, thresholdsOf<int16_t>,
                                                 thresholdsOf<uint16_t>, thresholdsOf<float>};
    return &kernels;
}

} // namespace zelto::LEVEL
