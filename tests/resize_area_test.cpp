/*
 * Checks area-averaging reduction bit by bit against a model that repeats the kernels' order of
 * additions and their precision. Axis turns a size, factor and shift into boxes of source lines;
 * reduce adds each box down its columns, then across, and scales the sum. expectReduced runs the
 * `reductions` through this model and through a resize function, either an export or a kernel that
 * gets a ResizeState from stateOf. The remaining tests take the kernels' steps alone: planes, row
 * sums, repeated edges and the table for powers of two. The model asks for the current dispatch
 * level, since levels differ in rounding and order.
 */
#include "image/resize/kernels.h"
#include "kernels.h"

using namespace zelto;

namespace {

// What a box covers along an axis, whose lines count from the first one that boxes touch.
struct Box {
    double before; // of line first - 1
    int first, count;
    double behind; // of line first + count
};

// Members are initialized in the order of declaration, and `start` needs `from` and `ratio`, so
// they must stay ahead of it. With factor 0.25 and shift 2.5, `from` is int(2.9999999999) = 2 and
// `start` is 2 * 4 - 10 = -2: the first box begins two lines outside the image.
struct Axis {
    int size, from, count; // of the source; what is written of the destination
    double ratio, start;   // the first box begins here

    Axis(int srcSize, int dstSize, double factor, double shift)
        : size(srcSize), from(int(std::max(shift, 0.0) + 0.4999999999)),
          count(int(std::min(srcSize * factor + shift, double(dstSize)) + 0.5000000001) - from),
          ratio(1 / factor), start(from * ratio + (0 - shift / factor)) {}

    // The slack lets a start that lies just below a whole line through rounding count as that
    // line.
    int firstLine() const { return int(std::floor(start + 1e-7)); }
    // The part of the first line that lies behind `start`, or 0 if the box begins at a line's
    // edge. A start of -1.2 has first line -2 and gives 1 + 1.2 - 2 = 0.2. A start of 0 gives 1,
    // whose fraction is 0: that line is whole and belongs to the box's count.
    double firstShare() const {
        const double share = 1 - start + firstLine();
        return share - std::trunc(share) > 1e-7 ? share - std::trunc(share) : 0;
    }
    // Only an excess is tolerated: a ratio of 3.00000005 is whole, but 2.99999998 has a fraction
    // of 0.99999998 and is not.
    bool whole() const { return firstShare() == 0 && ratio - std::trunc(ratio) <= 1e-7; }
    // The ratio is 2, 4, 8 or 16, and no box reaches beyond the image.
    bool isPower() const {
        const int lines = int(ratio);
        return (lines == 2 || lines == 4 || lines == 8 || lines == 16) && firstLine() >= 0 &&
               std::ceil(start + count * ratio - 1e-10) <= size;
    }
    // Lines beyond the image repeat the outermost.
    int lineAt(int line) const { return std::clamp(firstLine() + line, 0, size - 1); }

    std::vector<Box> boxes(bool allWhole) const {
        std::vector<Box> all;
        if (allWhole) {
            for (int i = 0; i < count; ++i) {
                all.push_back({0, i * int(ratio), int(ratio), 0});
            }
            return all;
        }
        // Two levels round the first count like the others.
        const bool roundsFirst = currentLevel() == levelU8 || currentLevel() == levelY8;
        // Without slack, a first box of 2.99999998 lines has two whole lines and a share of
        // 0.99999998; with it, the box has three whole lines.
        double share = firstShare(), slack = share > 0 || roundsFirst ? 1e-7 : 0;
        int line = share > 0;
        for (int i = 0; i < count; ++i) {
            const double rest = ratio - share;
            const int lines = int(std::floor(rest + slack));
            const double left = rest - lines;
            // Slack can make `left` slightly negative; the comparison turns this into no share at
            // all.
            all.push_back({share > 1e-7 ? share : 0, line, lines, left > 1e-7 ? left : 0});
            line += lines + 1; // what is left of a line goes to the next box
            share = 1 - left;
            slack = 1e-7;
        }
        return all;
    }
};

// The product is formed in double and rounded to float once; a product of floats could differ in
// the last bit.
float part(float value, double share) {
    return float(double(value) * share);
}

// The sum of a box's whole columns, in the order in which one channel adds them.
float addInEights(float sum, const std::vector<float>& columns, int first, int count) {
    // Columns up to the next multiple of 4: 3 for first = 5. With 13 columns from 5 on, columns 5
    // to 7 are added singly, 8 to 15 in lanes, and 16 and 17 singly again. With fewer than apart +
    // 8 columns, all are added singly.
    const int apart = -first & 3, end = first + count;
    int i = first;
    if (count >= apart + 8) {
        for (; i < first + apart; ++i) {
            sum += columns[i];
        }
        // The sum so far goes into the first lane and the others start at 0. Adding it after the
        // lanes were joined would round differently.
        float lanes[8] = {sum};
        for (; i + 8 <= end; i += 8) {
            for (int k = 0; k < 8; ++k) {
                lanes[k] += columns[i + k];
            }
        }
        sum =
            ((lanes[0] + lanes[4]) + (lanes[2] + lanes[6])) + ((lanes[1] + lanes[5]) + (lanes[3] + lanes[7]));
    }
    for (; i < end; ++i) {
        sum += columns[i];
    }
    return sum;
}

// Floats have an order of their own for squares of 2, 4, 8 or 16 pixels a side.
float sumSquare(int side, bool last, auto at) {
    auto down = [&](int i) -> float {
        if (side == 4 && !last) {
            return (at(i, 0) + at(i, 1)) + (at(i, 2) + at(i, 3));
        }
        float sum = at(i, 0);
        for (int k = 1; k < side; ++k) {
            sum += at(i, k);
        }
        return sum;
    };
    auto two = [&](int i, int k) { return down(i) + down(k); };
    // Used for a side of 16 alone: four(0) joins columns 0, 4, 8 and 12.
    auto four = [&](int i) { return two(i, i + 4) + two(i + 8, i + 12); };
    return side == 2   ? two(0, 1)
           : side == 4 ? last ? two(0, 2) + two(1, 3) : two(0, 1) + two(2, 3)
           : side == 8 ? (two(0, 4) + two(2, 6)) + (two(1, 5) + two(3, 7))
                       : (four(0) + four(2)) + (four(1) + four(3));
}

struct Reduction {
    RegionSize src;
    double xFactor, yFactor, xShift = 0, yShift = 0;
};

template <class T>
T toPixel(double mean) {
    // Integers round halves away from zero: 2.5 becomes 3 and -2.5 becomes -3. A mean of 255
    // becomes 255.5 and is cut back to 255, so the largest value needs no clamp.
    return std::is_same_v<T, float> ? T(mean) : T(std::trunc(mean + (mean < 0 ? -0.5 : 0.5)));
}

template <class T>
void reduce(const Reduction& given, const Image<T>& src, const Image<T>& dst) {
    constexpr bool floats = std::is_same_v<T, float>;
    const Axis x(src.size.width, dst.size.width, given.xFactor, given.xShift),
        y(src.size.height, dst.size.height, given.yFactor, given.yShift);
    const bool whole = x.whole() && y.whole();
    // Integers in whole boxes are summed in double, and so is any type when the two ratios
    // together exceed 65536. Otherwise sums are floats, even for integer pixels, and carry their
    // rounding errors into the result.
    const bool inDoubles = x.ratio + y.ratio > 65536 || (whole && !floats);
    const bool powers = floats && dst.layout == C1 && whole && x.isPower() && y.isPower();
    // levelMx has no order of its own for squares and adds them like other powers of two.
    const bool squares = powers && int(x.ratio) == int(y.ratio) && currentLevel() != levelMx;
    const double scale = given.xFactor * given.yFactor;
    const std::vector<Box> columns = x.boxes(whole), rows = y.boxes(whole);
    for (int j = 0; j < y.count; ++j) {
        for (int c = 0; c < dst.layout.used; ++c) {
            const Box& row = rows[j];
            std::vector<float> sums;
            std::vector<double> exact;
            // The loop includes the column behind the last box, since exact[end] and sums[end] are
            // read if that box has a share there.
            for (int i = 0; i <= columns.back().first + columns.back().count; ++i) {
                auto at = [&](int line) { return src(x.lineAt(i), y.lineAt(line), c); };
                float sum = 0;
                double exactSum = 0;
                // Both sums are kept for each column, and the branches below pick one. The order,
                // first the share before, then whole lines, then the share behind, must stay,
                // because float sums depend on it.
                auto add = [&](int line, double share) {
                    sum += part(at(line), share);
                    exactSum += at(line) * share;
                };
                if (row.before > 0) {
                    add(row.first - 1, row.before);
                }
                for (int k = 0; k < row.count; ++k) {
                    add(row.first + k, 1);
                }
                if (row.behind > 0) {
                    add(row.first + row.count, row.behind);
                }
                sums.push_back(sum);
                exact.push_back(exactSum);
            }
            for (int i = 0; i < x.count; ++i) {
                const Box& box = columns[i];
                const int end = box.first + box.count;
                auto set = [&](double mean) { dst.set(x.from + i, y.from + j, c, toPixel<T>(mean)); };
                if (squares) {
                    const int side = int(x.ratio);
                    // The last box of an odd number of boxes has no partner and takes the other
                    // order: with 5 boxes this is i = 4, with 6 there is none.
                    const float sum =
                        sumSquare(side, i + 1 == x.count && i % 2 == 0, [&](int column, int line) {
                            return src(x.lineAt(box.first + column), y.lineAt(row.first + line), c);
                        });
                    set(sum / float(side * side));
                } else if (inDoubles) {
                    double sum = box.before > 0 ? exact[box.first - 1] * box.before : 0;
                    for (int k = box.first; k < end; ++k) {
                        sum += exact[k];
                    }
                    set((box.behind > 0 ? sum + exact[end] * box.behind : sum) * scale);
                } else {
                    float sum = box.before > 0 ? part(sums[box.first - 1], box.before) : 0;
                    // Only a single channel is added in eights. More channels, and powers of two
                    // that are no squares, go from left to right.
                    if (dst.layout == C1 && !powers) {
                        sum = addInEights(sum, sums, box.first, box.count);
                    } else {
                        for (int k = box.first; k < end; ++k) {
                            sum += sums[k];
                        }
                    }
                    set((box.behind > 0 ? sum + part(sums[end], box.behind) : sum) * scale);
                }
            }
        }
    }
}

const std::vector<Reduction> reductions = {
    // whole boxes
    {{2, 2}, 0.5, 0.5},
    {{32, 6}, 0.5, 0.5},
    {{67, 9}, 0.5, 0.5},
    {{40, 12}, 0.5, 0.25},
    {{50, 12}, 1 / 3.0, 1 / 3.0},
    {{36, 9}, 0.25, 0.25},
    {{64, 32}, 0.125, 0.125},
    {{64, 32}, 0.0625, 0.0625},
    {{97, 40}, 0.1, 0.05},
    // shares along one axis or both
    {{64, 10}, 0.5, 0.37},
    {{48, 10}, 1 / 12.0, 0.7},
    {{300, 7}, 1 / 25.0, 0.9},
    {{61, 12}, 0.37, 0.5},
    {{130, 11}, 0.37, 0.61},
    {{90, 31}, 0.8, 0.95},
    {{101, 33}, 0.21, 0.13},
    {{400, 50}, 0.043, 0.04},
    {{1300, 5}, 0.93, 0.7},
    {{460, 420}, 0.97, 0.7}, // several strips of many rows
    {{1100, 3}, 0.002296, 0.4},
    // boxes that begin within a line or outside the image
    {{33, 17}, 0.5, 0.5, 0.5, 0.5},
    {{45, 21}, 0.37, 0.61, 0.3, 0.45},
    {{45, 21}, 0.25, 0.2, 0.4375, 0.3},
    {{30, 3}, 0.4, 0.2, 0, 0.3},
    {{30, 2}, 0.25, 0.25, 2.5, 1.3},
    // ratios just beside a whole number
    {{500, 190}, 1 / 93.0, 1 / 93.0},
    {{60, 20}, 1 / 3.00000005, 1 / 2.99999998},
    {{60, 20}, 1 / 2.00000005, 1 / 2.00000005},
    {{90, 30}, 0.2f, 0.2f},
    // more than a strip or a float holds
    {{900, 2}, 1 / 430.5, 0.8},
    {{600, 5}, 1 / 1100.5, 0.4}, // and beyond the image as much as that
    {{597, 301}, 1 / 298.0, 1 / 301.0},
    {{3, 70000}, 2 / 3.0, 1 / 69999.7},
    {{2, 9}, 0.5, 1 / 65535.7, 0, 0.49995}, // the same around the image
};

// Every value to the bit: sums of floats depend on their order.
template <class T>
void expectReduced(Layout layout, const std::vector<T>& values, auto resize) {
    for (const Reduction& given : reductions) {
        SCOPED_TRACE(testing::Message()
                     << given.src.width << " x " << given.src.height << " by " << given.xFactor << ", "
                     << given.yFactor << " moved by " << given.xShift << ", " << given.yShift);
        // Rounds to the nearest size but never below 1: 600 pixels by 1 / 1100.5 are 0.55 and give
        // 1, and the box reaches far beyond the image.
        auto dstSize = [&](RegionSize src) {
            return RegionSize{std::max(1, int(src.width * given.xFactor + given.xShift + 0.5)),
                              std::max(1, int(src.height * given.yFactor + given.yShift + 0.5))};
        };
        auto call = [&](const T* src, int srcStep, RegionSize srcSize, T* dst, int dstStep, RegionSize size) {
            return resize(given, src, srcStep, srcSize, dst, dstStep, size);
        };
        auto model = [&](auto src, auto dst) { reduce<T>(given, src, dst); };
        expectImage<T>({.layout = layout, .sizes = {given.src}, .dstSize = dstSize, .values = values}, call,
                       model);
    }
}

TEST(ResizeArea, MeansAreExactForEveryFactor) {
    // Gives an export the signature that expectReduced calls, with both rectangles covering their
    // whole images.
    auto exported = [](auto function) {
        return [=](const Reduction& given, auto src, int srcStep, RegionSize srcSize, auto dst, int dstStep,
                   RegionSize size) {
            const RegionRect from = {0, 0, srcSize.width, srcSize.height},
                             to = {0, 0, size.width, size.height};
            WorkBuffer buffer(16, 1); // nothing is written there
            return function(src, srcSize, srcStep, &from, dst, dstStep, &to, given.xFactor, given.yFactor,
                            given.xShift, given.yShift, resizeModeSuper, buffer);
        };
    };
    // Also the largest sums, and large ones whose means end in a half.
    for (const std::vector<uint8_t>& values : {std::vector<uint8_t>{}, {255}, {254, 255}}) {
        expectReduced<uint8_t>(C1, values, exported(vekiResizeSqrPixel_8u_C1R));
        expectReduced<uint8_t>(AC4, values, exported(vekiResizeSqrPixel_8u_AC4R));
    }
}

// What exports make of a reduction, for functions that none reaches.
ResizeState stateOf(const Reduction& given, RegionSize srcSize, RegionSize dstSize) {
    // The first index and the count come from Axis, so kernel and model write the same pixels. The
    // fifth value is the shift in source pixels, from which the kernel has to find the start
    // itself.
    auto axis = [](int srcLength, int dstLength, double factor, double shift) {
        const Axis a(srcLength, dstLength, factor, shift);
        return ResizeAxis{srcLength, a.from, a.count, a.ratio, 0 - shift / factor, 0, 0};
    };
    ResizeState state = {};
    state.x = axis(srcSize.width, dstSize.width, given.xFactor, given.xShift);
    state.y = axis(srcSize.height, dstSize.height, given.yFactor, given.yShift);
    state.mode = resizeModeSuper;
    state.superScale = given.xFactor * given.yFactor;
    state.planes = 1;
    return state;
}

template <class T>
class ResizeAreaOf : public testing::Test {};
using ResizeTypes = testing::Types<uint8_t, uint16_t, int16_t, float>;
TYPED_TEST_SUITE(ResizeAreaOf, ResizeTypes);

TYPED_TEST(ResizeAreaOf, MeansAreExactForEveryLayout) {
    using T = TypeParam;
    forEachLayout(areaKernels, &ResizeKernelsOf<T>::kernels, [](Layout layout, auto kernel) {
        auto resize = [=](const Reduction& given, auto src, int srcStep, RegionSize srcSize, auto dst,
                          int dstStep, RegionSize size) {
            ResizeState state = stateOf(given, srcSize, size);
            state.src[0] = src;
            state.srcStep = srcStep;
            // Kernels expect the destination at the first pixel that is written, but the source at
            // its origin. With shifts 2.5 and 1.3 this is column 2 of row 1. Steps are in bytes,
            // hence the char pointer.
            state.dst[0] = reinterpret_cast<char*>(dst) + state.y.first * dstStep +
                           state.x.first * layout.channels * int64_t(sizeof(T));
            state.dstStep = dstStep;
            kernel(state);
            return vekStsNoErr;
        };
        expectReduced<T>(layout, {}, resize);
        // In a float, 0 + -0 is 0, while a sum that starts with the first pixel stays -0.
        // sumSquare starts that way and reduce's column sums start with 0, so the sign shows which
        // path a kernel took.
        expectReduced<T>(layout, {T(-0.0F)}, resize); // floats tell whether a sum begins with 0
    });
}

TEST(ResizeArea, EachPlaneIsReducedAlike) {
    const Reduction given = {{50, 20}, 0.37, 0.61};
    const std::vector<uint16_t> values = finiteValues<uint16_t>();
    forEachLevel([&] {
        ResizeState state = stateOf(given, given.src, {18, 12});
        state.srcStep = 2 * given.src.width;
        state.dstStep = 2 * 18;
        // Both start as zeros of the same size, so planes that were skipped or written at the
        // wrong place show up in the comparison.
        std::vector<uint16_t> together(3 * 18 * 12), alone = together;
        auto resize = [&](std::vector<uint16_t>& dst, int first, int planes) {
            state.planes = planes;
            for (int i = 0; i < planes; ++i) {
                // A source plane is 50 * 20 = 1000 values, so the three planes use the first 3000
                // of `values`.
                state.src[i] = values.data() + (first + i) * 1000;
                state.dst[i] = dst.data() + (first + i) * 18 * 12;
            }
            // The table is asked for again at each level, and the cast picks its part for this
            // pixel type, since other types have a `kernels` member too.
            static_cast<const ResizeKernelsOf<uint16_t>*>(areaKernels())->kernels.c1(state);
        };
        resize(together, 0, 3);
        for (int i = 0; i < 3; ++i) {
            resize(alone, i, 1);
        }
        EXPECT_EQ(together, alone);
    });
}

// The steps of reductions, as a plain definition has them.
TYPED_TEST(ResizeAreaOf, RowsAddUp) {
    using T = TypeParam;
    using Sum = typename RowAccumulatorsOf<T>::Sum;
    const std::vector<T> values = finiteValues<T>();
    forEachLayout(superKernels, &RowAccumulatorsOf<T>::superAccumulateRows, [&](Layout layout, auto add) {
        for (auto [pixels, rows] : {std::pair{1, 1}, {3, 40}, {21, 7}}) {
            const int row = pixels * layout.channels + 1; // the last one has to stay as it is
            const Sum untouched = 77;
            std::vector<Sum> expected(row);
            for (int i = 0; i < row; ++i) {
                // Channels that the layout does not use, such as the fourth of AC4, have to keep
                // 77 like the item at the end.
                const bool counts = i < row - 1 && i % layout.channels < layout.used;
                expected[i] = counts ? 0 : untouched;
                for (int y = 0; counts && y < rows; ++y) {
                    expected[i] += values[y * row + i];
                }
            }
            forEachLevel([&] {
                // Starting from 77 also proves that the kernel overwrites the sums: if it added to
                // them, every counted item would be 77 too large.
                std::vector<Sum> sums(row, untouched);
                add(values.data(), int(row * sizeof(T)), pixels, rows, sums.data());
                EXPECT_EQ(sums, expected) << pixels << " x " << rows;
            });
        }
    });
}

// The row is extended in place. Its pixels lie at the start and move right by `left`, so a kernel
// must not overwrite pixels it has yet to read. Width 4 with 3 and 2 gives pixels 0 0 0 0 1 2 3 3
// 3. With width 1, both ends repeat the same pixel.
TEST(ResizeArea, OutermostPixelsAreRepeated) {
    forEachLayout(superKernels, &SuperKernels::extendRow32, [](Layout layout, auto extend) {
        for (auto [width, left, right] : {std::tuple{3, 0, 0}, {4, 3, 2}, {1, 2, 2}, {5, 1, 0}, {5, 0, 3}}) {
            const int all = left + width + right;
            // The additional pixel at the end and unused channels keep their numbers, so writing
            // too far is noticed.
            std::vector<int32_t> row((all + 1) * layout.channels);
            std::iota(row.begin(), row.end(), 0);
            std::vector<int32_t> expected = row;
            for (int i = 0; i < all; ++i) {
                for (int c = 0; c < layout.used; ++c) {
                    expected[i * layout.channels + c] =
                        row[std::clamp(i - left, 0, width - 1) * layout.channels + c];
                }
            }
            forEachLevel([&] {
                std::vector<int32_t> extended = row;
                extend(extended.data(), width, left, right);
                EXPECT_EQ(extended, expected) << width << " and " << left << " + " << right;
            });
        }
    });
}

// Each slot has its box, and rectangles the scale that is given.
TEST(ResizeArea, PowersOfTwoLieByWidthThenHeight) {
    constexpr int columns = 33, rows = 32; // one column is left over
    std::vector<float> src(columns * rows);
    std::iota(src.begin(), src.end(), 0.0F);
    forEachLevel([&] {
        for (int slot = 0; slot < 16; ++slot) {
            // Division and remainder bind tighter than the shift: slot 6 has width 2 << 1 = 4 and
            // height 2 << 2 = 8, and 33 columns hold 8 such boxes.
            const int width = 2 << slot / 4, height = 2 << slot % 4, across = columns / width;
            // The additional -1 at the end must survive, which shows that the leftover column
            // makes no box.
            std::vector<float> expected(across * rows / height + 1, -1), dst = expected;
            for (int i = 0; i + 1 < int(expected.size()); ++i) {
                const int x = i % across * width, y = i / across * height;
                // The source grows evenly along both axes, so a box's mean is that of its first
                // and last pixel. Its sums are whole numbers of at most 256 * 1055, which a float
                // holds exactly, so here the order of additions makes no difference.
                expected[i] = (src[y * columns + x] + src[(y + height - 1) * columns + x + width - 1]) / 2;
            }
            superKernels()->superPow2Table[slot](src.data(), dst.data(), 4 * columns, 4 * across, columns,
                                                 rows / height, 1.0 / (width * height));
            EXPECT_EQ(dst, expected) << width << " x " << height;
        }
    });
}

} // namespace
