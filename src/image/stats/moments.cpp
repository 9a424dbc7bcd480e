// The sums of x^p * y^q * pixel for p + q <= 3, and what they are around another point.
#include "image/region.h"
#include "level/objects.h"
#include "simd/vector.h"

#include <cstring>

namespace zelto::LEVEL {

struct Moments : MomentState {
    int32_t nChannels = -1; // those whose sums are valid
    double sums[3][4][4];   // of each channel: x^p * y^q * pixel at [q][p], p + q <= 3

    explicit Moments(Arena&) : MomentState{momentKind} {}
};

static StatusCode makeMoments(MomentState** ppState, uint32_t) {
    if (StatusCode error = nullError(ppState)) {
        return error;
    }
    auto* state = makeObject<Moments>();
    if (!state) {
        return vekStsMemAllocErr;
    }
    *ppState = state;
    return vekStsNoErr;
}

static StatusCode freeMoments(MomentState* pState) {
    return freeObject(pState, momentKind);
}

// The order of additions within a row decides the last bits. The baseline adds pixel by pixel. The other
// levels have a sum for even and one for odd x, but add the last width % 4 pixels to the first.
constexpr int sumsPerRow = targetLevel == levelMx ? 1 : 2;
using PixelPerSum = std::conditional_t<sumsPerRow == 1, uint32_t, uint64_t>;

// As every addition waits for the one before, several rows are added up at once.
using Sums = DoubleVector;
constexpr int rowsPerVector = lanesOf<Sums> / sumsPerRow, vectors = 2, rowsAtOnce = vectors * rowsPerVector;

// The next pixel for each sum, or with Piece = uint32_t for the first of each row.
template <class Piece>
[[gnu::always_inline]] static inline Sums pixelsAt(const float* const* rows, int64_t x) {
    const Vector<PixelPerSum> pixels = {load<Piece>(rows[0] + x),
                                        rowsPerVector == 1 ? 0 : load<Piece>(rows[1] + x)};
    return toDouble(f32x4(pixels));
}

static void momentRows_32f(const float* pSrc, int64_t srcStep, int64_t width, int64_t height,
                           double moments[4][4]) {
    for (int64_t y = 0; y < height; y += rowsAtOnce) {
        const float* rows[rowsAtOnce];
        for (int r = 0; r < rowsAtOnce; ++r) {
            rows[r] = rowAt(pSrc, srcStep, min(y + r, height - 1));
        }
        Sums sums[4][vectors] = {}, column = {};
        for (int i = 0; i < lanesOf<Sums>; ++i) {
            column[i] = i % sumsPerRow;
        }
        auto add = [&]<class Piece>(Piece, int64_t x) {
            for (int v = 0; v < vectors; ++v) {
                Sums term = pixelsAt<Piece>(rows + v * rowsPerVector, x);
                for (int p = 0; p < 4; ++p) {
                    sums[p][v] += term;
                    term *= column;
                }
            }
        };
        int64_t x = 0;
        for (; x < width - width % 4; x += sumsPerRow, column += sumsPerRow) {
            add(PixelPerSum(), x);
        }
        for (; x < width; ++x, column += 1) {
            add(uint32_t(), x);
        }
        for (int r = 0; r < rowsAtOnce && y + r < height; ++r) {
            double term[4];
            for (int p = 0; p < 4; ++p) {
                const Sums all = sums[p][r / rowsPerVector];
                const int first = r % rowsPerVector * sumsPerRow;
                term[p] = sumsPerRow == 1 ? all[first] : all[first] + all[first + 1];
            }
            for (int q = 0; q < 4; ++q) {
                for (int p = 0; p + q < 4; ++p) {
                    moments[q][p] += term[p];
                    term[p] *= double(y + r);
                }
            }
        }
    }
}

static StatusCode findMoments(const float* pSrc, int32_t srcStep, RegionSize roiSize, MomentState* pState) {
    if (StatusCode error =
            nullError(pSrc, pState) ?: kindError(pState, momentKind) ?: stepError(srcStep) ?: sizeError(roiSize)
                                    ?: errorIf(srcStep < int64_t(4) * roiSize.width, vekStsStrideErr)) {
        return error;
    }
    auto* moments = static_cast<Moments*>(pState);
    memset(moments->sums, 0, sizeof moments->sums);
    moments->nChannels = 1;
    momentRows_32f(pSrc, srcStep, roiSize.width, roiSize.height, moments->sums[0]);
    return vekStsNoErr;
}

// The sum of (x + d)^n * pixel from sums[p] = those of x^p * pixel. The grouping decides the last bits.
static double shifted1(double s0, double s1, double d) {
    return s0 * d + s1;
}

static double shifted2(double s0, double s1, double s2, double d) {
    return (2 * d * s1 + s2) + d * d * s0;
}

static double shifted3(double s0, double s1, double s2, double s3, double d) {
    return targetLevel == levelE9 ? ((s1 * d + s2) * 3 + d * d * s0) * d + s3
                                  : (s1 * d + s2) * (3 * d) + (d * d * d * s0 + s3);
}

static double spatialMoment(const double m[4][4], int32_t mOrd, int32_t nOrd, double x, double y) {
    switch (10 * mOrd + nOrd) {
    case 10:
        return shifted1(m[0][0], m[0][1], x);
    case 1:
        return shifted1(m[0][0], m[1][0], y);
    case 20:
        return shifted2(m[0][0], m[0][1], m[0][2], x);
    case 11:
        return shifted1(shifted1(m[0][0], m[1][0], y), shifted1(m[0][1], m[1][1], y), x);
    case 2:
        return shifted2(m[0][0], m[1][0], m[2][0], y);
    case 30:
        return shifted3(m[0][0], m[0][1], m[0][2], m[0][3], x);
    case 21:
        return shifted1(shifted2(m[0][0], m[0][1], m[0][2], x), shifted2(m[1][0], m[1][1], m[1][2], x), y);
    case 12:
        return targetLevel == levelE9 ? (shifted1(m[0][0], m[0][1], x) * y + 2 * x * m[1][0]) * y +
                                            (shifted1(m[2][0], m[2][1], x) + 2 * y * m[1][1])
                                      : shifted1(m[0][0], m[2][0], y * y) * x +
                                            (shifted2(m[0][1], m[1][1], m[2][1], y) + 2 * x * y * m[1][0]);
    case 3:
        return shifted3(m[0][0], m[1][0], m[2][0], m[3][0], y);
    default:
        return m[0][0];
    }
}

static StatusCode getSpatialMoment(const MomentState* pState, int32_t mOrd, int32_t nOrd, int32_t channel,
                                   RegionPoint roiOffset, double* pValue) {
    const auto* moments = static_cast<const Moments*>(pState);
    if (StatusCode error = nullError(pState, pValue) ?: kindError(pState, momentKind)
                               ?: errorIf(mOrd < 0 || nOrd < 0 || int64_t(mOrd) + nOrd > 3, vekStsSizeErr)
                               ?: errorIf(channel < 0 || channel >= moments->nChannels, vekStsChannelErr)) {
        return error;
    }
    store(pValue, spatialMoment(moments->sums[channel], mOrd, nOrd, roiOffset.x, roiOffset.y));
    return vekStsNoErr;
}

EXPORT(vekiMomentInitAlloc_64f) = makeMoments;
EXPORT(vekiMomentFree_64f) = freeMoments;
EXPORT(vekiMoments64f_32f_C1R) = findMoments;
EXPORT(vekiGetSpatialMoment_64f) = getSpatialMoment;

} // namespace zelto::LEVEL
