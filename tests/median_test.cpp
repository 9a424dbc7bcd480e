/*
 * Checks median filters for grey and colour images against slow models that gather the whole
 * window of each pixel. medianOf builds the model for a mask and an anchor, middle picks the
 * element, and colourMedianOf instead fills a whole destination with the pixel closest to the
 * others. The expect templates choose anchors, borders, sizes and pixel values and pass them to
 * expectImage along with the exported function or an internal kernel. Further tests limit the
 * heap, spread rows over gigabytes and fix the order of the argument checks.
 */
#include "image/filter/kernels.h"
#include "kernels.h"

#include <algorithm>

using namespace zelto;

namespace {

template <class T>
T middle(std::vector<T>& elements) {
    // nth_element puts in order only what this place needs, and so shuffles the caller's vector.
    // There must be at least one element; with an odd number this is the true median.
    const auto place = elements.begin() + elements.size() / 2;
    std::nth_element(elements.begin(), place, elements.end());
    return *place;
}

auto medianOf(RegionSize mask, RegionPoint anchor) {
    return [=](auto src, int x, int y, int c) {
        std::vector<decltype(src(0))> window;
        window.reserve(mask.width * mask.height);
        for (int i = 0; i < mask.height; ++i) {
            for (int k = 0; k < mask.width; ++k) {
                // The anchor is the cell of the mask that lies on the pixel. For a 3 x 5 mask with
                // anchor (1, 4), the window covers x - 1 to x + 1 and y - 4 to y.
                window.push_back(src(x - anchor.x + k, y - anchor.y + i, c));
            }
        }
        return middle(window);
    };
}

template <class T>
void expectMedians(auto function, RegionSize mask, std::vector<RegionSize> sizes,
                   std::vector<T> values = {}) {
    SCOPED_TRACE(testing::Message() << mask.width << " x " << mask.height);
    // Off the centre for most masks, so that a filter which ignores the anchor or mixes up its
    // sides fails: 7 x 7 gives (2, 6), two columns to the left and four to the right.
    const RegionPoint anchor = {mask.width / 3, mask.height - 1};
    expectImage<T>({.border = borderOf(mask, anchor), .sizes = sizes, .values = values},
                   with(function, mask, anchor), medianOf(mask, anchor));
}

TEST(FilterMedian, smallMasks) {
    const std::vector<RegionSize> sizes = imageSizes({{1030, 4}});
    for (RegionSize mask :
         {RegionSize{1, 1}, {3, 1}, {1, 3}, {5, 1}, {1, 7}, {9, 1}, {3, 5}, {3, 3}, {5, 5}, {7, 7}}) {
        expectMedians<uint8_t>(vekiFilterMedian_8u_C1R, mask, sizes);
        expectMedians<uint16_t>(vekiFilterMedian_16u_C1R, mask, sizes);
        expectMedians<int16_t>(vekiFilterMedian_16s_C1R, mask, sizes);
    }
}

// Counts have as many bits as the height and the area of the mask ask for. Equal pixels fill them.
TEST(FilterMedian, bytesUnderLargeMasks) {
    // The masks lie around the limits of 8 and 16 bits: heights of 255 and 257, areas of 257 * 255
    // = 65535 and 259 * 255 = 66045. Since the model collects each window anew, large masks get
    // tiny images.
    for (RegionSize mask : {RegionSize{7, 3}, {1, 255}, {257, 1}, {1, 257}, {257, 255}, {259, 255}}) {
        const bool isLarge = mask.width * mask.height > 1000;
        expectMedians<uint8_t>(vekiFilterMedian_8u_C1R, mask,
                               isLarge ? std::vector<RegionSize>{{9, 2}}
                                       : std::vector<RegionSize>{{1, 3}, {50, 9}, {1000, 3}});
        expectMedians<uint8_t>(vekiFilterMedian_8u_C1R, mask, {{3, 2}}, {0});
    }
    // A smooth picture, in which neighbours have their upper digits in common.
    std::vector<uint8_t> slope;
    for (int i = 0; i < 1024; ++i) {
        // Rises from 0 to 255 and falls back to 0, with each value twice on either side, so
        // neighbours differ by 1 at most.
        slope.push_back(uint8_t(i < 512 ? i / 2 : (1023 - i) / 2));
    }
    expectMedians<uint8_t>(vekiFilterMedian_8u_C1R, {9, 5}, {{300, 20}}, slope);
}

TEST(FilterMedian, wordsUnderLargeMasks) {
    for (RegionSize mask : {RegionSize{7, 3}, {17, 15}, {1, 199}, {199, 199}, {201, 1}, {3, 257}, {257, 3}}) {
        const bool isLarge = mask.width * mask.height > 1000;
        const std::vector<RegionSize> sizes = isLarge ? std::vector<RegionSize>{{5, 2}, {43, 1}}
                                                      : std::vector<RegionSize>{{1, 3}, {5, 1}, {180, 90}};
        expectMedians<uint16_t>(vekiFilterMedian_16u_C1R, mask, sizes);
        expectMedians<int16_t>(vekiFilterMedian_16s_C1R, mask, sizes);
        // Equal negative pixels must come back with their sign.
        expectMedians<int16_t>(vekiFilterMedian_16s_C1R, mask, {{4, 3}}, {-5});
    }
}

// Medians of several channels and of crosses, which no export has.
template <class T>
void expectMediansOfPixels() {
    using Kernels = MediansOf<T>;
    const std::vector<RegionSize> sizes = {{1, 3}, {18, 2}, {45, 5}};
    for (RegionSize mask :
         {RegionSize{1, 1}, {1, 5}, {9, 1}, {25, 1}, {49, 1}, {3, 3}, {5, 5}, {7, 7}, {7, 3}}) {
        SCOPED_TRACE(testing::Message() << mask.width << " x " << mask.height);
        // In the middle of the top row, so the border has equal sides left and right, nothing
        // above and height - 1 rows below: 3, 0, 3, 2 for a 7 x 3 mask.
        const RegionPoint anchor = {mask.width / 2, 0};
        const Border border = {anchor.x, 0, anchor.x, mask.height - 1};
        forEachLayout(medianKernels, &Kernels::median, [&](Layout layout, auto function) {
            expectImage<T>({.layout = layout, .border = border, .sizes = sizes}, with(function, mask, anchor),
                           medianOf(mask, anchor));
        });
        // Any number of channels, of which the last may stay.
        auto histogram = kernelOf(medianKernels, [](const Kernels& kernels) { return kernels.histogram; });
        // This kernel takes no anchor. Its window starts at the pixel itself and reaches only to
        // the right and down, as the model's anchor of (0, 0) says.
        const Border below = {0, 0, mask.width - 1, mask.height - 1};
        for (bool skipLast : {false, true}) {
            // Two channels, of which skipLast leaves just the first to be filtered.
            expectImage<T>({.layout = {2, 2 - skipLast, 2}, .border = below, .sizes = sizes},
                           with(histogram, mask, 2, skipLast), medianOf(mask, {0, 0}));
        }
    }
    for (int reach : {1, 2}) {
        forEachLayout(medianKernels, reach == 1 ? &Kernels::cross3x3 : &Kernels::cross5x5,
                      [&](Layout layout, auto function) {
                          expectImage<T>(
                              {.layout = layout, .border = {reach, reach, reach, reach}, .sizes = sizes},
                              function, [=](auto src, int x, int y, int c) {
                                  std::vector<T> cross = {src(x, y, c)};
                                  // The centre counts once and each step outwards adds four
                                  // pixels, so the crosses have 5 and 9 elements, an odd number as
                                  // middle wants.
                                  for (int i = 1; i <= reach; ++i) {
                                      cross.insert(cross.end(), {src(x - i, y, c), src(x + i, y, c),
                                                                 src(x, y - i, c), src(x, y + i, c)});
                                  }
                                  return middle(cross);
                              });
                      });
    }
}

TEST(FilterMedian, ofPixelsAndCrosses) {
    expectMediansOfPixels<uint8_t>();
    expectMediansOfPixels<int16_t>();
    expectMediansOfPixels<uint16_t>();
}

// With memory for some of what a call wants, all channels stay as they are.
TEST(FilterMedian, asksForAllMemoryFirst) {
    // The element serves only to name the type.
    auto expectAllOrNothing = [](auto element, RegionSize mask) {
        using T = decltype(element);
        const std::vector<T> src(3 * mask.width * mask.height, 1);
        forEachLevel([&] {
            // Starting with the error lets the loop begin. Each round allows one block more, until
            // the call succeeds or 8 blocks didn't suffice, which the check behind the loop
            // reports.
            StatusCode status = vekStsMemAllocErr;
            for (int most = 0; status == vekStsMemAllocErr && most < 9; ++most) {
                const EmptyHeap heap(most);
                std::array<T, 3> dst = {};
                const MediansOf<T>& kernels = *medianKernels();
                status = kernels.histogram(src.data(), 3 * mask.width * sizeof(T), dst.data(), sizeof(dst),
                                           {1, 1}, mask, 3, false);
                // The source is all ones and dst starts as zeros, so a call that filters some
                // channels before it runs out of memory leaves a 1 and fails here.
                const T expected = status == vekStsNoErr;
                EXPECT_EQ(dst, (std::array<T, 3>{expected, expected, expected})) << most << " blocks";
            }
            EXPECT_EQ(status, vekStsNoErr);
        });
    };
    expectAllOrNothing(int16_t(), {9, 3});
    expectAllOrNothing(int16_t(), {3, 201});
}

TEST(FilterMedian, bytesNeedNoMemory) {
    const EmptyHeap emptyHeap;
    expectMedians<uint8_t>(vekiFilterMedian_8u_C1R, {9, 5}, {{1, 3}, {50, 9}});
}

TEST(FilterMedian, errors) {
    constexpr RegionSize none = {0, 0}, one = {1, 1}, even = {3, 2}; // the first fault decides
    constexpr RegionPoint corner = {0, 0}, outside = {5, 5};
    // From row to row the earlier faults are mended while later ones stay, which shows the order:
    // pointers, size, steps, mask, anchor, memory. The last mask has 65537 * 65537 = 4295098369
    // pixels, more than 32 bits hold.
    expectErrors(vekiFilterMedian_16s_C1R,
                 {{vekStsNullPtrErr, nullptr, 0, anyDst, 0, none, even, outside},
                  {vekStsNullPtrErr, anySrc, 0, nullptr, 0, none, even, outside},
                  {vekStsSizeErr, anySrc, 0, anyDst, 0, {1, 0}, even, outside},
                  {vekStsStepErr, anySrc, 0, anyDst, 1, one, even, outside},
                  {vekStsStepErr, anySrc, 1, anyDst, 0, one, even, outside},
                  {vekStsMaskSizeErr, anySrc, 1, anyDst, 1, one, even, outside},
                  {vekStsMaskSizeErr, anySrc, 1, anyDst, 1, one, {2, 3}, outside},
                  {vekStsMaskSizeErr, anySrc, 1, anyDst, 1, one, {-3, 3}, outside},
                  {vekStsAnchorErr, anySrc, 1, anyDst, 1, one, {3, 3}, {3, 0}},
                  {vekStsAnchorErr, anySrc, 1, anyDst, 1, one, {1, 1}, {0, -1}},
                  // More pixels than are counted.
                  {vekStsMemAllocErr, anySrc, 1, anyDst, 1, one, {65537, 65537}, corner}});
    expectErrors(vekiFilterMedian_8u_C1R,
                 {{vekStsMemAllocErr, anySrc, 1, anyDst, 1, one, {65537, 65537}, corner}});
    const MediansOf<uint8_t>& kernels = *medianKernels();
    expectErrors(kernels.histogram, {{vekStsNumChannelsErr, anySrc, 1, anyDst, 1, one, {9, 9}, 0, false}});
}

// The pixel with the least sum of distances to the others, the first of equals.
auto colourMedianOf(int side) {
    return [=](auto src, auto dst) {
        for (int y = 0; y < dst.size.height; ++y) {
            for (int x = 0; x < dst.size.width; ++x) {
                // k numbers the window's pixels row by row: with a side of 3, k = 5 is column 2 of
                // row 1, the right neighbour of the centre.
                auto inWindow = [&](int k, int c) {
                    return src(x - side / 2 + k % side, y - side / 2 + k / side, c);
                };
                int best = 0, least = INT32_MAX;
                for (int k = 0; k < side * side; ++k) {
                    int sum = 0;
                    for (int i = 0; i < side * side; ++i) {
                        for (int c = 0; c < 3; ++c) {
                            sum += std::abs(inWindow(k, c) - inWindow(i, c));
                        }
                    }
                    // best has to be set before least, which it is compared with. The strict
                    // comparison keeps the first of equal sums, and starting from INT32_MAX makes
                    // pixel 0 the first choice.
                    best = sum < least ? k : best;
                    least = std::min(least, sum);
                }
                for (int c = 0; c < 3; ++c) {
                    dst.set(x, y, c, inWindow(best, c));
                }
            }
        }
    };
}

template <class T>
void expectColourMedians(Layout layout, auto function) {
    using Limits = std::numeric_limits<T>;
    // The extremes give differences that don't fit T itself, such as 65535 for int16_t. With only
    // 0 and 1 many pixels have equal sums, so the rule for ties decides.
    const std::vector<T> choices[] = {
        {}, {Limits::min(), Limits::max(), 0, 0, Limits::max()}, {0, 1, 0, 0, 1, 1, 0}};
    for (int side : {3, 5}) {
        for (const auto& values : choices) { // any; the largest sums; many ties
            SCOPED_TRACE(testing::Message() << "side " << side << ", " << values.size() << " values");
            const int reach = side / 2;
            // Another thread may own the destination's alpha: that of its last pixel is no memory at all.
            const Layout colours = {layout.channels, 3, 3};
            // The functions take the mask as 33 or 55, which 11 * side gives.
            expectImage<T>({.layout = layout,
                            .dstLayout = colours,
                            .border = {reach, reach, reach, reach},
                            .values = values},
                           with(function, 11 * side), colourMedianOf(side));
        }
    }
}

TEST(FilterMedianColor, takesTheClosestToAllOthers) {
    expectColourMedians<uint8_t>(AC4, vekiFilterMedianColor_8u_AC4R);
    expectColourMedians<int16_t>(AC4, vekiFilterMedianColor_16s_AC4R);
    expectColourMedians<uint8_t>(C3,
                                 kernelOf(colourMedianKernels, [](auto& all) { return all.median_8u_C3; }));
    expectColourMedians<int16_t>(C3,
                                 kernelOf(colourMedianKernels, [](auto& all) { return all.median_16s_C3; }));
}

// Rows so far apart that their distance doesn't fit 32 bits.
TEST(FilterMedianColor, reachesFarRows) {
    constexpr int64_t step = 1 << 30, size = 5 * step;
    // 5 GiB of addresses, of which only the touched pages take memory; MAP_NORESERVE asks the
    // system not to set aside swap space for the rest.
    void* const memory =
        mmap(nullptr, size, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE, -1, 0);
    ASSERT_NE(memory, MAP_FAILED);
    uint8_t* const src = static_cast<uint8_t*>(memory);
    for (int y = 0; y < 5; ++y) {
        memset(src + y * step, y, 20);
    }
    forEachLevel([=] {
        std::array<uint8_t, 4> dst = {9, 9, 9, 9};
        // The call starts at row 2, pixel 2, the centre of the 5 x 5 pixels filled above. Two rows
        // further are 2^31 bytes, one more than a signed 32 bit offset holds. Row y has the value
        // y, so 2 is closest to the others, and the destination's alpha stays 9.
        EXPECT_EQ(vekiFilterMedianColor_8u_AC4R(src + 2 * step + 8, step, dst.data(), 4, {1, 1}, 55), 0);
        EXPECT_EQ(dst, (std::array<uint8_t, 4>{2, 2, 2, 9}));
    });
    munmap(memory, size);
}

TEST(FilterMedianColor, errors) {
    // The last row is valid but for its mask: 35 isn't square, and only 33 and 55 are used above.
    expectErrors(vekiFilterMedianColor_8u_AC4R, {{vekStsNullPtrErr, nullptr, 0, anyDst, 0, {0, 0}, 0},
                                                 {vekStsNullPtrErr, anySrc, 0, nullptr, 0, {0, 0}, 0},
                                                 {vekStsSizeErr, anySrc, 0, anyDst, 0, {0, 1}, 0},
                                                 {vekStsStepErr, anySrc, 1, anyDst, 0, {1, 1}, 0},
                                                 {vekStsMaskSizeErr, anySrc, 1, anyDst, 1, {1, 1}, 35}});
}

} // namespace
