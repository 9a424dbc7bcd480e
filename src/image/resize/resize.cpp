// The exports: checks, the way from the source region to the pixels that are written, and their edges.
#include "image/resize/resize.h"

#include <algorithm>
#include <cmath>

namespace zelto::LEVEL {

// Computes the size of the work buffer for a resize, and resizes 8-bit images in the C1 and AC4
// layouts. Arguments are checked first; then the source region is projected onto the destination
// along x and along y and clipped there, which leaves in a ResizeState the pixels to write and the
// way back to the source. The image pointers are added and the kernel of the mode fills the
// rectangle. With an edge flag, the partly covered pixels around it are painted last, since they
// take their colours from what the kernel wrote.
constexpr int32_t edgeFlags = resizeFlagSmoothEdge | resizeFlagSubpixelEdge;

static StatusCode rectError(const RegionRect& r) {
    return errorIf(r.x < 0 || r.y < 0 || r.width < 1 || r.height < 1, vekStsSizeErr);
}

// With the edge flags masked out, what is left must equal one of the modes, so a stray bit ends in
// the error below. Both edge flags together are an error too.
static StatusCode modeError(int32_t interpolation) {
    switch (interpolation & ~edgeFlags) {
    case resizeModeNearest:
    case resizeModeLinear:
    case resizeModeCubic:
    case resizeModeBSpline:
    case resizeModeCatmullRom:
    case resizeModeB05C03:
    case resizeModeSuper:
    case resizeModeLanczos:
        return errorIf((interpolation & edgeFlags) == edgeFlags, vekStsInterpolationErr);
    }
    return vekStsInterpolationErr;
}

static StatusCode getBufferSize(const RegionRect* srcRoi, const RegionRect* dstRoi, int32_t nChannel,
                                int32_t interpolation, int32_t* pSize) {
    // Each ?: stops at the first status that is not zero. The null check must stand first, as the
    // rectangles are dereferenced right after it.
    if (StatusCode error = nullError(srcRoi, dstRoi, pSize) ?: rectError(*srcRoi) ?: rectError(*dstRoi)
                               ?: errorIf(nChannel != 1 && nChannel != 3 && nChannel != 4, vekStsNumChannelsErr)
                               ?: modeError(interpolation)) {
        return error;
    }
    // Hosts have been promised these sizes. No resize needs more.
    auto up = [](int64_t v, int64_t unit) { return (v + unit - 1) / unit * unit; };
    // down(2 * w + 127, 64) is 2 * w rounded up to a multiple of 64, plus another 64: w = 100
    // gives 320.
    auto down = [](int64_t v, int64_t unit) { return v / unit * unit; };
    const int32_t mode = interpolation & ~edgeFlags;
    const int64_t w = dstRoi->width, h = dstRoi->height, n = nChannel;
    int64_t floats = up(w, 16) + up(h, 16);
    if (mode == resizeModeSuper) {
        // Depends on the source's width alone and replaces the sum above instead of adding to it.
        floats = 2 * n * up(srcRoi->width, 16);
    } else if (mode == resizeModeLinear) {
        // For w = 100, h = 50 and one channel: 112 + 64, then 128 + 64 + 320, are 688 floats or
        // 2768 bytes with the last 16.
        floats += up(w, 64) + up(h, 64) + n * down(2 * w + 127, 64);
    } else if (mode == resizeModeLanczos) {
        floats += up(w, 32) + up(h, 32) + (n + 1) * down(6 * w + 191, 32) + down(6 * h + 191, 32);
    } else if (mode != resizeModeNearest) {
        floats +=
            up(w, 32) + up(h, 32) + n * down(4 * w + 255, 64) + down(4 * w + 127, 32) + down(4 * h + 127, 32);
    }
    const int64_t size = 4 * floats + 16;
    if (size > INT32_MAX) {
        return vekStsSizeErr;
    }
    *pSize = int32_t(size);
    return vekStsNoErr;
}

// ---- Edges -----------------------------------------------------------------------------------------------

// Rounding puts the edges of regions that lie far from the origin a little beside those of pixels. So a pixel
// counts as uncovered if less than this of it is covered, and as covered if less is left out. Else a picture
// gets a black line beside it, or repeats its last column.
constexpr double roundingError = 1e-7;

// Paints the pixels around the rectangle that the source region covers in part: those beside them, blended
// over what is there or over black.
template <Layout layout>
static void resizeEdge(const ResizeState& state, bool smooth) {
    // The covered share of the pixels next to the rectangle along one axis. If min is 10.3 and
    // first is 11, pixel 10 has 0.7; if max is 20.25 and the rectangle ends before 20, pixel 20
    // has 0.25.
    struct Cover {
        double before, after;
        explicit Cover(const ResizeAxis& axis)
            : before(share(double(axis.first) - axis.min)),
              after(share(axis.max - double(axis.first + axis.count))) {}
        // Differences can be slightly negative where mapAxis rounded in favour of a pixel; these
        // become 0 as well.
        static double share(double covered) { return covered > roundingError ? covered : 0; }
        double at(int64_t i, int64_t count) const { return i < 0 ? before : i == count ? after : 1; }
    };
    const Cover columns(state.x), rows(state.y);
    const int64_t width = state.x.count, height = state.y.count;
    forEachPlane<uint8_t, layout>(state, [&](const Region<uint8_t>& image) {
        auto paint = [&](int64_t x, int64_t y) {
            const float cover = float(rows.at(y, height) * columns.at(x, width));
            // Has to return before any access: mapAxis clips to the destination rectangle, so
            // neighbours outside that have cover 0. Without smoothing they would also be painted
            // black.
            if (cover == 0) {
                return;
            }
            uint8_t* out = image.dstRow(y) + x * layout.channels;
            // The nearest pixel inside the rectangle; for a corner, the rectangle's own corner.
            const uint8_t* in = image.dstRow(std::clamp<int64_t>(y, 0, height - 1)) +
                                std::clamp<int64_t>(x, 0, width - 1) * layout.channels;
            for (int c = 0; c < layout.used(); ++c) {
                // With in 200, out 100 and cover 0.25, smoothing gives 125, and blending over
                // black gives 50.
                const float v = smooth ? float(in[c] - out[c]) * cover + float(out[c]) : float(in[c]) * cover;
                out[c] = uint8_t(std::clamp(int32_t(double(v) + 0.5000001), 0, 255));
            }
        };
        // These rows include the corners, so the columns below leave them out. A pixel painted
        // twice would be blended twice.
        for (int64_t x = -1; x <= width; ++x) {
            paint(x, -1);
            paint(x, height);
        }
        for (int64_t y = 0; y < height; ++y) {
            paint(-1, y);
            paint(width, y);
        }
    });
}

// ---- Exports ---------------------------------------------------------------------------------------------

// Maps the source region and finds the pixels to write; false when there are none.
static bool mapAxis(ResizeAxis& axis, int32_t from, int32_t length, double factor, double shift, int32_t dst,
                    int32_t dstLength, bool edges) {
    axis.min = std::max(from * factor + shift, double(dst));
    // Cutting the length first keeps from + length from overflowing. axis.size - from is positive
    // because the setup has turned away regions that begin beyond the image.
    axis.max =
        std::min((from + std::min(length, axis.size - from)) * factor + shift, double(dst) + dstLength);
    // Without edges a pixel counts if its centre lies in the region: 10.3 to 20.25 gives pixels 10
    // to 19. With edges it must be covered whole, so 11 to 19.
    const double begin = edges ? std::ceil(axis.min - roundingError) : std::trunc(axis.min + 0.4999999999);
    const double end = edges ? std::floor(axis.max + roundingError) : std::trunc(axis.max + 0.5000000001);
    // Negated so that NaN, from an absurd shift for instance, counts as empty too and never
    // reaches the integer casts.
    if (!(begin < end)) {
        return false;
    }
    axis.first = int64_t(begin);
    axis.count = int32_t(end - begin);
    // The inverse mapping: factor 2 and shift 10 give 0.5 and -5, so destination place 10 leads
    // back to source place 0.
    axis.invFactor = 1 / factor;
    axis.offset = 0 - shift / factor;
    return true;
}

// Checks the arguments and fills all of the state but the images.
static StatusCode resizeSqrPixelSetup(const void* pSrc, RegionSize srcSize, const RegionRect* srcRoi,
                                      const void* pDst, const RegionRect* dstRoi, double xFactor,
                                      double yFactor, double xShift, double yShift, int32_t interpolation,
                                      uint8_t* pBuffer, ResizeState& state) {
    // The negated comparison of the factors rejects NaN as well. A buffer is demanded whatever the
    // mode.
    if (StatusCode error = nullError(pSrc, srcRoi, pDst, dstRoi, pBuffer) ?: sizeError(srcSize)
                               ?: rectError(*srcRoi) ?: rectError(*dstRoi)
                               ?: errorIf(!(xFactor > 0 && yFactor > 0), vekStsResizeFactorErr)
                               ?: modeError(interpolation)) {
        return error;
    }
    state.mode = interpolation & ~edgeFlags;
    const int32_t smaller = std::min(srcSize.width, srcSize.height);
    if (state.mode == resizeModeLanczos && smaller < 6) {
        state.mode = resizeModeCubic;
    }
    // Comes after the Lanczos test so that both can apply: a side of 5 pixels turns Lanczos into
    // cubic, one of 3 turns it into linear.
    if (state.mode >= resizeModeCubic && state.mode <= resizeModeB05C03 && smaller < 4) {
        state.mode = resizeModeLinear;
    }
    // Below the least factor a box is larger than any image.
    constexpr double leastFactor = 0x1p-31;
    if (state.mode == resizeModeSuper &&
        (std::max(xFactor, yFactor) >= 1 || std::min(xFactor, yFactor) < leastFactor)) {
        return vekStsResizeFactorErr;
    }
    // Must precede mapAxis, which counts on at least one source pixel from the region's start on.
    if (srcRoi->x >= srcSize.width || srcRoi->y >= srcSize.height) {
        return vekStsWrongIntersectROI;
    }
    const bool edges = interpolation & edgeFlags;
    state.x.size = srcSize.width;
    state.y.size = srcSize.height;
    // One over the area of a box: factors 0.5 and 0.25 give 0.125, for boxes of 8 pixels.
    state.superScale = xFactor * yFactor;
    state.buffer = pBuffer;
    const bool found =
        mapAxis(state.x, srcRoi->x, srcRoi->width, xFactor, xShift, dstRoi->x, dstRoi->width, edges) &&
        mapAxis(state.y, srcRoi->y, srcRoi->height, yFactor, yShift, dstRoi->y, dstRoi->height, edges);
    return found ? vekStsNoErr : vekStsNoOperation;
}

template <Layout layout>
static StatusCode resizeSqrPixel(const uint8_t* pSrc, RegionSize srcSize, int32_t srcStep,
                                 const RegionRect* srcRoi, uint8_t* pDst, int32_t dstStep,
                                 const RegionRect* dstRoi, double xFactor, double yFactor, double xShift,
                                 double yShift, int32_t interpolation, uint8_t* pBuffer) {
    ResizeState state = {};
    if (StatusCode status = resizeSqrPixelSetup(pSrc, srcSize, srcRoi, pDst, dstRoi, xFactor, yFactor, xShift,
                                                yShift, interpolation, pBuffer, state)) {
        return status;
    }
    state.planes = 1;
    state.src[0] = pSrc;
    state.srcStep = srcStep;
    // Only the destination moves to the first pixel written. The source stays whole, since the
    // axes hold places in the full image and taps may lie outside the region.
    state.dst[0] = rowAt(pDst, dstStep, state.y.first) + state.x.first * layout.channels;
    state.dstStep = dstStep;

    // The setup may have replaced the mode for a small image, so the argument must not be used
    // here.
    switch (state.mode) {
    case resizeModeNearest:
        resizeNearest<uint8_t, layout>(state);
        break;
    case resizeModeLinear:
        resizeRowsLinear<uint8_t, layout>(state);
        break;
    case resizeModeSuper:
        resizeSuper<uint8_t, layout>(state);
        break;
    case resizeModeLanczos:
        resizeRowsLanczos<uint8_t, layout>(state);
        break;
    default:
        resizeRowsCubic<uint8_t, layout>(state);
    }
    if (interpolation & edgeFlags) {
        resizeEdge<layout>(state, interpolation & resizeFlagSmoothEdge);
    }
    return vekStsNoErr;
}

EXPORT(vekiResizeGetBufSize) = getBufferSize;
EXPORT(vekiResizeSqrPixel_8u_C1R) = resizeSqrPixel<C1>;
EXPORT(vekiResizeSqrPixel_8u_AC4R) = resizeSqrPixel<AC4>;

} // namespace zelto::LEVEL
