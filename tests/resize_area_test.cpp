#include "frame.h"

namespace zelto {

// What a box covers along an axis, whose lines count from the first one that boxes touch.
struct Box {
    double before; // of line first - 1
    int first, count;
    double behind; // of line first + count
};

struct Axis {
    int size, from, count; // of the source; what is written of the destination
    double ratio, start;   // the first box begins here

    Axis(int srcSize, int dstSize, double factor, double shift)
        : size(srcSize), from(int(std::max(shift, 0.0) + 0.4999999999)),
          count(int(std::min(srcSize * factor + shift, double(dstSize)) + 0.5000000001) - from),
          ratio(1 / factor), start(from * ratio + (0 - shift / factor)) {}

    int firstLine() const { return int(std::floor(start + 1e-7)); }
    double firstShare() const {
        const double share = 1 - start + firstLine();
        return share - std::trunc(share) > 1e-7 ? share - std::trunc(share) : 0;
    }
    bool whole() const { return firstShare() == 0 && ratio - std::trunc(ratio) <= 1e-7; }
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
        double share = firstShare(), slack = share > 0 || roundsFirst ? 1e-7 : 0;
        int line = share > 0;
        for (int i = 0; i < count; ++i) {
            const double rest = ratio - share;
            const int lines = int(std::floor(rest + slack));
            const double left = rest - lines;
            all.push_back({share > 1e-7 ? share : 0, line, lines, left > 1e-7 ? left : 0});
            line += lines + 1; // what is left of a line goes to the next box
            share = 1 - left;
            slack = 1e-7;
        }
        return all;
    }
};

static float part(float value, double share) {
    return float(double(value) * share);
}

// The sum of a box's whole columns, in the order in which one channel adds them.
static float addInEights(float sum, const std::vector<float>& columns, int first, int count) {
    const int apart = -first & 3, end = first + count;
    int i = first;
    if (count >= apart + 8) {
        for (; i < first + apart; ++i) {
            sum += columns[i];
        }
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

struct Reduction {
    RegionSize src;
    double xFactor, yFactor, xShift = 0, yShift = 0;
};

static void reduce(const Reduction& given, const Image<uint8_t>& src, const Image<uint8_t>& dst) {
    const Axis x(src.size.width, dst.size.width, given.xFactor, given.xShift),
        y(src.size.height, dst.size.height, given.yFactor, given.yShift);
    const bool whole = x.whole() && y.whole();
    const bool large = x.ratio > 1022 || y.ratio > 65536 || whole;
    const std::vector<Box> columns = x.boxes(whole), rows = y.boxes(whole);
    for (int j = 0; j < y.count; ++j) {
        for (int c = 0; c < dst.layout.used; ++c) {
            const Box& row = rows[j];
            std::vector<float> sums;
            std::vector<double> exact;
            for (int i = 0; i <= columns.back().first + columns.back().count; ++i) {
                auto at = [&](int line) { return src(x.lineAt(i), y.lineAt(line), c); };
                float sum = part(at(row.first - 1), row.before);
                double exactSum = at(row.first - 1) * row.before;
                for (int k = 0; k < row.count; ++k) {
                    sum += at(row.first + k);
                    exactSum += at(row.first + k);
                }
                sums.push_back(sum + part(at(row.first + row.count), row.behind));
                exact.push_back(exactSum + at(row.first + row.count) * row.behind);
            }
            for (int i = 0; i < x.count; ++i) {
                const Box& box = columns[i];
                const int end = box.first + box.count;
                double sum = 0;
                if (large) {
                    sum = (box.before > 0 ? exact[box.first - 1] * box.before : 0) + exact[end] * box.behind;
                    for (int k = box.first; k < end; ++k) {
                        sum += exact[k];
                    }
                } else {
                    float all = box.before > 0 ? part(sums[box.first - 1], box.before) : 0;
                    if (dst.layout == C1) {
                        all = addInEights(all, sums, box.first, box.count);
                    } else {
                        for (int k = box.first; k < end; ++k) {
                            all += sums[k];
                        }
                    }
                    sum = all + part(sums[end], box.behind);
                }
                dst.set(x.from + i, y.from + j, c, uint8_t(sum * (given.xFactor * given.yFactor) + 0.5));
            }
        }
    }
}

// Every value to the bit: sums of floats depend on their order.
static void expectReduced(const Reduction& given, std::vector<uint8_t> values = {}) {
    SCOPED_TRACE(testing::Message() << given.src.width << " x " << given.src.height << " by " << given.xFactor
                                    << ", " << given.yFactor << " moved by " << given.xShift << ", "
                                    << given.yShift);
    auto dstSize = [&](RegionSize src) {
        return RegionSize{std::max(1, int(src.width * given.xFactor + given.xShift + 0.5)),
                          std::max(1, int(src.height * given.yFactor + given.yShift + 0.5))};
    };
    auto call = [&](auto resize) {
        return
            [&, resize](auto src, int srcStep, RegionSize srcSize, auto dst, int dstStep, RegionSize size) {
                const RegionRect from = {0, 0, srcSize.width, srcSize.height},
                                 to = {0, 0, size.width, size.height};
                WorkBuffer buffer(16, 1); // nothing is written there
                return resize(src, srcSize, srcStep, &from, dst, dstStep, &to, given.xFactor, given.yFactor,
                              given.xShift, given.yShift, resizeModeSuper, buffer);
            };
    };
    auto model = [&](auto src, auto dst) { reduce(given, src, dst); };
    expectImage<uint8_t>({.sizes = {given.src}, .dstSize = dstSize, .values = values},
                         call(vekiResizeSqrPixel_8u_C1R), model);
    expectImage<uint8_t>({.layout = AC4, .sizes = {given.src}, .dstSize = dstSize, .values = values},
                         call(vekiResizeSqrPixel_8u_AC4R), model);
}

TEST(ResizeArea, MeansAreExactForEveryFactor) {
    for (const Reduction& given :
         std::vector<Reduction>{// whole boxes
                                {{2, 2}, 0.5, 0.5},
                                {{32, 6}, 0.5, 0.5},
                                {{67, 9}, 0.5, 0.5},
                                {{40, 12}, 0.5, 0.25},
                                {{50, 12}, 1 / 3.0, 1 / 3.0},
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
                                {{1100, 3}, 0.0023, 0.4},
                                // boxes that begin within a line or outside the image
                                {{33, 17}, 0.5, 0.5, 0.5, 0.5},
                                {{45, 21}, 0.37, 0.61, 0.3, 0.45},
                                {{45, 21}, 0.25, 0.2, 0.4375, 0.3},
                                {{30, 3}, 0.4, 0.2, 0, 0.3},
                                {{30, 2}, 0.25, 0.25, 2.5, 1.3},
                                // ratios just beside a whole number
                                {{500, 190}, 1 / 93.0, 1 / 93.0},
                                {{60, 20}, 1 / 3.00000005, 1 / 2.99999995},
                                {{90, 30}, 0.2f, 0.2f},
                                // more than a strip or a float holds
                                {{1500, 3}, 1 / 1023.0, 0.5},
                                {{600, 300}, 1 / 300.0, 1 / 300.0},
                                {{2, 70000}, 0.5, 1 / 70000.0}}) {
        expectReduced(given);
        expectReduced(given, {255});
    }
}

} // namespace zelto
