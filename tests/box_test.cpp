/*
 * Checks the box filters by making the mean of every window a second way and comparing whole
 * pictures. The picture tests choose masks, anchors, sizes and values, and hand expectImage() the
 * filter, bound to its mask by with(), together with a model. ofExactSum() adds up each window
 * anew in integers, while ofRunningSums() repeats float additions in a fixed order, since rounding
 * lets that order show in the result. Kernels without an export are reached through boxOf(). A
 * test that changes the rounding mode has to put it back, because it stays set for the thread.
 */
#include "frame.h"
#include "image/filter/kernels.h"

#include <cfenv>

using namespace zelto;

namespace {

// A model that makes every element of its window's sum: mean(sum, x, width).
auto ofExactSum(RegionSize mask, RegionPoint anchor, auto mean) {
    return [=](auto src, int x, int y, int c) {
        // 70000 words of 65535 add up to 4587450000, more than 32 bits hold.
        int64_t sum = 0;
        for (int i = 0; i < mask.height; ++i) {
            for (int k = 0; k < mask.width; ++k) {
                sum += src(x - anchor.x + k, y - anchor.y + i, c);
            }
        }
        // The column and the width go along because unsignedMean below rounds the last columns
        // differently.
        return mean(sum, x, src.size.width);
    };
}

// A model with the running sums of floats: of columns from row to row, of windows along a row.
auto ofRunningSums(RegionSize mask, RegionPoint anchor, auto firstWindow, auto mean) {
    return [=](auto src, auto dst) {
        const int columns = src.size.width + mask.width - 1;
        for (int c = 0; c < src.layout.used; ++c) {
            auto at = [&](int x, int y) { return float(src(x - anchor.x, y - anchor.y, c)); };
            // One element more than there are columns: after the last pixel the window still
            // slides and reads sums[columns], which stays 0. That window is not used.
            std::vector<float> sums(columns + 1);
            for (int y = 0; y < mask.height; ++y) {
                for (int x = 0; x < columns; ++x) {
                    sums[x] += at(x, y);
                }
            }
            for (int y = 0; y < src.size.height; ++y) {
                // Row 0 takes the sums made above, so y > 0 ends the loop at once there. Later
                // rows first subtract the leaving row from the entering one and then add the old
                // sum; another order could round differently.
                for (int x = 0; x < columns && y > 0; ++x) {
                    sums[x] = (at(x, y - 1 + mask.height) - at(x, y - 1)) + sums[x];
                }
                // Added up anew in each row, so rounding errors from sliding along a row end with
                // it. Errors in the column sums go on to the next row.
                float window = firstWindow(sums, mask.width);
                for (int x = 0; x < src.size.width; ++x) {
                    dst.set(x, y, c, mean(window));
                    // The entering column is added before the leaving one is subtracted. With a
                    // mask 3 wide, the step from x = 0 to x = 1 adds sums[3] and takes away
                    // sums[0].
                    window = (window + sums[x + mask.width]) - sums[x];
                }
            }
        }
    };
}

// What sums holds beyond count belongs to later windows and is left out.
float leftToRight(const std::vector<float>& sums, int count) {
    float total = 0;
    for (int i = 0; i < count; ++i) {
        total += sums[i];
    }
    return total;
}

// Adds as vector code does: `block` partial sums side by side, these joined into one, then the
// remaining columns singly. With fewer columns than a block, the result is that of leftToRight().
template <ProcessorLevel level>
float inOrderOf(const std::vector<float>& sums, int count) {
    constexpr int block = level >= levelE9 ? 16 : 8;
    // For 41 columns this is 40 with blocks of 8, but 32 with blocks of 16.
    const int blocked = count / block * block;
    // Partial sum i takes the columns i, i + block, i + 2 * block and so on.
    auto every = [&](int i) {
        float total = 0;
        for (; i < blocked; i += block) {
            total += sums[i];
        }
        return total;
    };
    auto fourth = [&](int i) {
        // Joins the partial sums whose numbers leave the remainder i when divided by 4. Of 16, the
        // upper eight are first added to the lower eight.
        return block == 16 ? (every(i) + every(i + 8)) + (every(i + 4) + every(i + 12))
                           : every(i) + every(i + 4);
    };
    // The four that are left are joined in another order at levelMx than elsewhere, which can
    // change the last bit.
    float total = level == levelMx ? (fourth(0) + fourth(2)) + (fourth(1) + fourth(3))
                                   : (fourth(0) + fourth(1)) + (fourth(2) + fourth(3));
    for (int i = blocked; i < count; ++i) {
        total += sums[i];
    }
    return total;
}

// A layout that no export has.
template <class T>
using BoxLayouts = Layouts<T, RegionSize, RegionPoint>;
// The pointer to member selects the layout, so one helper serves c3, c4 and ac4 of any element
// type. Its result goes through with() just as an export does.
template <class T>
auto boxOf(ImageFunction<T, T, RegionSize, RegionPoint> BoxLayouts<T>::*layout) {
    return kernelOf(boxKernels, [=](const BoxesOf<T>& kernels) { return kernels.box.*layout; });
}

TEST(FilterBox, bytes) {
    const struct {
        RegionSize mask;
        RegionPoint anchor;
        // The multiplier is 2^shift / area, rounded up. For 3x3, 32768 / 9 = 3640.9 gives 3641,
        // and nine times 255 gives 2295 * 3641 >> 15 = 255. With 3640 white would turn into 254.
        uint32_t multiplier, shift; // mean = sum * multiplier >> shift
    } cases[] = {
        {{1, 1}, {0, 0}, 4096, 12},  {{1, 2}, {0, 1}, 4096, 13},   {{3, 3}, {1, 1}, 3641, 15},
        {{5, 5}, {0, 4}, 2622, 16},  {{17, 1}, {16, 0}, 3856, 16}, {{257, 1}, {3, 0}, 4081, 20},
        {{43, 6}, {9, 0}, 4065, 20}, {{3, 90}, {1, 45}, 3884, 20}, {{90, 90}, {45, 89}, 2072, 24},
    };
    for (const auto& [mask, anchor, multiplier, shift] : cases) {
        SCOPED_TRACE(mask.width);
        auto mean = [multiplier = multiplier, shift = shift](uint32_t sum, int, int) {
            return uint8_t(sum * multiplier >> shift);
        };
        Given<uint8_t> given = {
            .border = borderOf(mask, anchor), .inPlace = false, .sizes = {{5, 2}, {19, 5}}};
        // Taller masks keep the two small pictures: the model adds up the whole window for each
        // element, 8100 additions under 90x90.
        if (mask.height < 10) {
            given.sizes = imageSizes({{8195, 2}});
        }
        expectImage<uint8_t>(given, with(vekiFilterBox_8u_C1R, mask, anchor), ofExactSum(mask, anchor, mean));
        given.layout = given.dstLayout = AC4;
        expectImage<uint8_t>(given, with(vekiFilterBox_8u_AC4R, mask, anchor),
                             ofExactSum(mask, anchor, mean));
        given.layout = given.dstLayout = C3;
        expectImage<uint8_t>(given, with(boxOf(&BoxLayouts<uint8_t>::c3), mask, anchor),
                             ofExactSum(mask, anchor, mean));
        given.layout = given.dstLayout = AC4;
        // Under 90x90 the sum is 2065500, and times 2072 it is 4279716000, which still fits the 32
        // bits of the product in mean.
        given.values = {255}; // the largest sums there are
        given.sizes = {{40, 2}};
        expectImage<uint8_t>(given, with(vekiFilterBox_8u_AC4R, mask, anchor),
                             ofExactSum(mask, anchor, mean));
    }
}

TEST(FilterBox, bytesUnder3x3NeedNoMemory) {
    const EmptyHeap emptyHeap;
    constexpr RegionSize mask = {3, 3};
    constexpr RegionPoint anchor = {1, 1};
    auto expect = [&](Layout layout, auto filter) {
        // Dividing by 9 and cutting off agrees with 3641 >> 15 of the test above for every sum up
        // to 2295: 2294 gives 254 both ways.
        expectImage<uint8_t>(
            {.layout = layout, .border = borderOf(mask, anchor), .sizes = {{1, 1}, {8200, 3}}},
            with(filter, mask, anchor),
            ofExactSum(mask, anchor, [](int64_t sum, int, int) { return uint8_t(sum / 9); }));
    };
    expect(C1, vekiFilterBox_8u_C1R);
    expect(AC4, vekiFilterBox_8u_AC4R);
}

// The sums are floats. Under the last mask they are too large to be exact, which shows where means are close
// to an integer.
TEST(FilterBox, bytesUnderHugeMasks) {
    std::vector<uint8_t> values = {250};
    for (int difference = 0; difference < 1000; ++difference) {
        // The squares modulo 6 are 0, 1, 3 or 4, and each is both added and subtracted. So the
        // values vary from 246 to 254, while their mean stays at exactly 250, an integer.
        values.push_back(uint8_t(250 + difference * difference % 6));
        values.push_back(uint8_t(250 - difference * difference % 6));
    }
    // 8101 is one more than the 90 * 90 elements for which the test of bytes still expects an
    // integer mean. Under the first four masks the sums stay below 2^24 and are exact in any
    // order; 301000 * 250 = 75250000 is in a range where floats are 8 apart.
    for (RegionSize mask : {RegionSize{8101, 1}, {91, 90}, {148, 190}, {1, 8200}, {1000, 301}}) {
        SCOPED_TRACE(mask.width);
        const RegionPoint anchor = {mask.width / 3, mask.height - 1};
        // Near 250 floats are 2^-16 apart, about 1.5e-5. As 9e-6 is more than half of that, a mean
        // one step below 250 is rounded to 250 before the fraction is cut off.
        auto mean = [r = 1.0f / float(mask.width * mask.height)](float sum) {
            return uint8_t(sum * r + 9e-6f);
        };
        Given<uint8_t> given = {
            .border = borderOf(mask, anchor), .sizes = {{1, 1}, {200, 6}}, .values = values};
        // One channel starts each row in the order of levelMx whatever the current level is, four
        // channels from left to right.
        expectImage<uint8_t>(given, with(vekiFilterBox_8u_C1R, mask, anchor),
                             ofRunningSums(mask, anchor, inOrderOf<levelMx>, mean));
        given.layout = given.dstLayout = AC4;
        expectImage<uint8_t>(given, with(vekiFilterBox_8u_AC4R, mask, anchor),
                             ofRunningSums(mask, anchor, leftToRight, mean));
    }
    // Where all errors go up, those of a long white row don't lead beyond white.
    const int before = fegetround();
    fesetround(FE_UPWARD);
    // 65801 * 255 = 16779255 is above 2^24, where floats are 2 apart. Rounded up, a window slid as
    // in ofRunningSums() goes from 16779256 to 16779258 in one step. Over 40000 pixels that adds
    // nearly 80000, enough for a mean of 256, which a byte can't hold.
    expectImage<uint8_t>({.border = {0, 0, 65800, 0}, .sizes = {{40000, 1}}, .values = {255}},
                         with(vekiFilterBox_8u_C1R, RegionSize{65801, 1}, RegionPoint{0, 0}),
                         [](auto, int, int, int) { return 255; });
    // Without this the tests that follow would round upward too.
    fesetround(before);
}

// Signed means are rounded as the caller has set the processor. Unsigned ones too, except at the baseline and
// in the last one to four columns, where halves and what is nearly a half go up.
TEST(FilterBox, wordsInEveryRoundingMode) {
    const int before = fegetround();
    for (int mode : {FE_TONEAREST, FE_UPWARD}) {
        // With the largest words, 32768 elements still add up to less than 2^31, 32769 to more,
        // and 70000 to more than 2^32.
        for (RegionSize mask :
             {RegionSize{1, 1}, {2, 1}, {82, 1}, {5, 7}, {1, 32768}, {32769, 1}, {70000, 1}}) {
            SCOPED_TRACE(testing::Message()
                         << "mode " << mode << ", mask " << mask.width << " x " << mask.height);
            // Set before the filter and the model run, since both the float arithmetic and
            // lrintf() in the means depend on it.
            fesetround(mode);
            const RegionPoint anchor = {mask.width - 1, mask.height / 2};
            const int area = mask.width * mask.height;
            auto signedMean = [=](int64_t sum, int, int) {
                // Adding 32768 for each element makes the sum non-negative, so the rounding is
                // done on the range of unsigned words and the offset taken off afterwards. The
                // product needs 64 bits: 32768 * 70000 is more than an int holds.
                const float mean = float(sum + int64_t(32768) * area) * (1.0f / float(area));
                // Rounding upward can lead past the top: 32769 elements of 65535 give a mean
                // slightly above 65535, which lrintf() makes 65536.
                return int16_t(std::min(lrintf(mean), 65535l) - 32768);
            };
            auto unsignedMean = [=](int64_t sum, int x, int width) {
                const float mean = float(sum) * (1.0f / float(area));
                // Width 9 gives 8, so one column is left over; width 8 gives 4, which leaves four.
                const bool likeSigned = currentLevel() != levelMx && x < (width - 1) / 4 * 4;
                // A mean of 2.5 becomes 2 with lrintf() to nearest even, but 3 in the leftover
                // columns.
                return uint16_t(likeSigned ? std::min(lrintf(mean), 65535l) : int(double(mean) + 0.5000001));
            };
            auto check = [&]<class T>(Layout layout, auto function, auto mean,
                                      const std::vector<RegionSize>& sizes = imageSizes({{8199, 1}})) {
                Given<T> given = {.layout = layout,
                                  .border = borderOf(mask, anchor),
                                  .oddSteps = OddSteps::roundedDown,
                                  .inPlace = false,
                                  .sizes = sizes};
                if (area > 1000) { // the largest sums there are
                    given.sizes = {{6, 2}};
                    given.values = {std::numeric_limits<T>::max()};
                } else { // any, and some that make halves
                    given.values = finiteValues<T>();
                    // Every second thousand becomes 0, 1, 0, 1 and so on. Under {2, 1} a window
                    // with a 0 and a 1 has the mean 0.5.
                    for (size_t i = 0; i < given.values.size(); ++i) {
                        given.values[i] = i / 1000 % 2 ? T(i % 2) : given.values[i];
                    }
                }
                expectImage<T>(given, with(function, mask, anchor), ofExactSum(mask, anchor, mean));
            };
            check.operator()<uint16_t>(C1, vekiFilterBox_16u_C1R, unsignedMean);
            check.operator()<int16_t>(C1, vekiFilterBox_16s_C1R, signedMean);
            check.operator()<int16_t>(AC4, vekiFilterBox_16s_AC4R, signedMean);
            // These sizes hold for areas up to 1000 only; beyond that, check() replaces them.
            const std::vector<RegionSize> few = {{1, 1}, {9, 4}, {30, 2}};
            check.operator()<int16_t>(C3, boxOf(&BoxLayouts<int16_t>::c3), signedMean, few);
            // Of several channels no column is special.
            auto unsignedMeanOfPixels = [=](int64_t sum, int, int) { return unsignedMean(sum, 0, 6); };
            // Column 0 of 6 passes the test 0 < 4, so all columns follow the rounding mode, except
            // at levelMx, where halves go up.
            check.operator()<uint16_t>(C3, boxOf(&BoxLayouts<uint16_t>::c3), unsignedMeanOfPixels, few);
            check.operator()<uint16_t>(C4, boxOf(&BoxLayouts<uint16_t>::c4), unsignedMeanOfPixels, few);
            check.operator()<uint16_t>(AC4, boxOf(&BoxLayouts<uint16_t>::ac4), unsignedMeanOfPixels, few);
        }
    }
    fesetround(before);
}

TEST(FilterBox, floatsByRunningSums) {
    // Widths 1 and 3 are less than any block, 8 fills a block of 8 but not one of 16, and 21 and
    // 41 leave columns over with both.
    for (RegionSize mask : {RegionSize{1, 1}, {3, 3}, {8, 1}, {21, 2}, {41, 1}}) {
        SCOPED_TRACE(mask.width);
        const RegionPoint anchor = {mask.width / 2, 0};
        Given<float> given = {.border = borderOf(mask, anchor),
                              .oddSteps = OddSteps::roundedDown,
                              .inPlace = false,
                              .values = finiteValues<float>()};
        // The order depends on the level, so it is looked up at each call and not when the model
        // is made.
        auto firstWindow = [](const std::vector<float>& sums, int count) {
            return currentLevel() == levelMx   ? inOrderOf<levelMx>(sums, count)
                   : currentLevel() == levelE9 ? inOrderOf<levelE9>(sums, count)
                                               : inOrderOf<levelM7>(sums, count);
        };
        auto mean = [r = 1.0f / float(mask.width * mask.height)](float sum) { return sum * r; };
        expectImage<float>(given, with(vekiFilterBox_32f_C1R, mask, anchor),
                           ofRunningSums(mask, anchor, firstWindow, mean));

        // Here e9 adds 8 partial sums of 16 columns, the other levels none.
        auto firstWindowOfPixels = [](const std::vector<float>& sums, int count) {
            if (currentLevel() < levelE9) {
                return leftToRight(sums, count);
            }
            float total = 0, part[8] = {};
            for (int i = 0; i < count / 16 * 16; ++i) {
                // Two columns of each 16 go to the same part: of 21 columns, 0 and 8 go to
                // part[0], and 16 to 20 are added singly below.
                part[i % 8] += sums[i];
            }
            total = ((part[0] + part[4]) + (part[1] + part[5])) + ((part[2] + part[6]) + (part[3] + part[7]));
            for (int i = count / 16 * 16; i < count; ++i) {
                total += sums[i];
            }
            return total;
        };
        for (const auto& [layout, function] :
             {std::pair(C3, &BoxLayouts<float>::c3), {AC4, &BoxLayouts<float>::ac4}}) {
            given.layout = given.dstLayout = layout;
            expectImage<float>(given, with(boxOf(function), mask, anchor),
                               ofRunningSums(mask, anchor, firstWindowOfPixels, mean));
        }
    }
}

TEST(FilterBox, withoutMemory) {
    const EmptyHeap emptyHeap;
    // {7, 7} is small enough for integer sums; {91, 90} is one of the masks with float sums.
    for (RegionSize mask : {RegionSize{7, 7}, {91, 90}}) { // each way to add up that asks for memory
        expectErrors(vekiFilterBox_8u_C1R, {{vekStsMemAllocErr, anySrc, 9, anyDst, 9, {9, 2}, mask, {0, 0}}});
    }
    forEachLevel([] {
        // Made inside the lambda, so that each level begins with a new one.
        const EmptyHeap twoOfThree(2);
        EXPECT_EQ(vekiFilterBox_32f_C1R(anySrc, 36, anyDst, 36, {9, 2}, {7, 7}, {0, 0}), vekStsMemAllocErr);
    });
}

TEST(FilterBox, errors) {
    constexpr RegionSize none = {0, 0}, one = {1, 1}; // the first fault decides
    constexpr RegionPoint corner = {0, 0}, outside = {5, 5};
    // Pointers come first, then steps, size, mask and anchor. Each line repairs what the lines
    // before it report and leaves later arguments wrong. A step of 1 passes even for words, so
    // steps are not compared with the width of a row. An anchor has to lie inside the mask, from 0
    // to 2 for a side of 3.
    expectErrors(vekiFilterBox_16s_C1R, {{vekStsNullPtrErr, nullptr, 0, anyDst, 0, none, none, outside},
                                         {vekStsNullPtrErr, anySrc, 0, nullptr, 0, none, none, outside},
                                         {vekStsStepErr, anySrc, 0, anyDst, 1, none, none, outside},
                                         {vekStsStepErr, anySrc, 1, anyDst, 0, none, none, outside},
                                         {vekStsSizeErr, anySrc, 1, anyDst, 1, none, none, outside},
                                         {vekStsMaskSizeErr, anySrc, 1, anyDst, 1, one, {0, 3}, outside},
                                         {vekStsMaskSizeErr, anySrc, 1, anyDst, 1, one, {3, 0}, outside},
                                         {vekStsAnchorErr, anySrc, 1, anyDst, 1, one, {3, 3}, {3, 0}},
                                         {vekStsAnchorErr, anySrc, 1, anyDst, 1, one, {3, 3}, {0, 3}},
                                         {vekStsAnchorErr, anySrc, 1, anyDst, 1, one, {3, 3}, {-1, 0}},
                                         {vekStsAnchorErr, anySrc, 1, anyDst, 1, one, {3, 3}, {0, -1}}});
    // The narrowest regions whose column sums take more than 2^31 - 1 bytes.
    expectErrors(vekiFilterBox_8u_C1R,
                 {{vekStsMemAllocErr, anySrc, 1, anyDst, 1, {536870904, 1}, {3, 5}, corner},
                  {vekStsMemAllocErr, anySrc, 1, anyDst, 1, {1, 1}, {INT32_MAX, 1}, corner}});
    // About a third of the width above is enough here, as each column has a sum for several
    // channels.
    expectErrors(vekiFilterBox_8u_AC4R,
                 {{vekStsMemAllocErr, anySrc, 1, anyDst, 1, {178956963, 1}, {5, 5}, corner},
                  {vekStsMemAllocErr, anySrc, 1, anyDst, 1, {178956878, 1}, {91, 90}, corner}});
    expectErrors(vekiFilterBox_32f_C1R,
                 {{vekStsMemAllocErr, anySrc, 1, anyDst, 1, {536870910, 1}, {1, 1}, corner}});
}

} // namespace
