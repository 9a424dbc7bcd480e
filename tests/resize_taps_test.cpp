/*
 * Checks the resize kernels against plain scalar models. A Call fixes scale, shift and the part
 * written, and yields an Axis for each direction; tapsOf turns a destination index into a first
 * source pixel and four or six weights. resizeByTaps adds each source row's taps first and then
 * the row results, in orders chosen by processor level, and is compared without a tolerance.
 * Through with(), the kernel gets a ResizeState built from the same Call, so both sides share one
 * geometry. Kernels that add differently are held to resizeNearly within a small tolerance.
 * currentLevel() is read while the model runs, so model and kernel must run at the same level.
 */
#include "image/resize/kernels.h"
#include "image/resize/lanczos3_table.h"
#include "kernels.h"

#include <immintrin.h>
#include <numeric>
#include <optional>

using namespace zelto;

namespace {

// Cubic and Lanczos resize to the last bit: every term, and the order in which terms are added, is written
// down here for each level. Orders are taps, added from left to right, brackets first.

// ---- Orders of addition -----------------------------------------------------------------------------------

struct TapOrders {
    // The aggregate initialisers in ordersOf fill these strings by position, so moving a member
    // silently shifts the orders. interiorRows, firstRows and otherRows add up the finished row
    // results; the others add up the taps within one source row.
    std::string interiorRows, interior, otherInterior; // cubic: last (width mod 4) columns; Lanczos: odd ones
    std::string firstRows, otherRows, row, lastRowsTap1, left, right;
    // Taps count from 0, so -1 matches none and sideRow stays unused.
    int sideTap =
        -1; // the source row of this tap is added up in another way in the columns on the left and right
    std::string sideRow = "";
};

// Float addition is not associative: (a+b)+c and a+(b+c) can differ in the last bit, which is why
// orders are kept as strings. A base set for the number of taps and the layout comes first, then
// the changes for the level, then those for the sides, which may overwrite left and right.
TapOrders ordersOf(int taps, Layout layout) {
    const bool mx = currentLevel() == levelMx, e9 = currentLevel() == levelE9, one = layout == C1;
    TapOrders orders;
    if (taps == 4) {
        orders = one ? TapOrders{"(01)(23)", "(01)(23)", "(02)(13)", "1230", "1230",
                                 "3210",     "1230",     "1230",     "1230"}
                     : TapOrders{"(01)(23)", "(03)(12)", "(03)(12)", "1230", "1230",
                                 "3210",     "1230",     "0123",     "0123"};
        if (mx) {
            orders.interiorRows = "0123";
            orders.interior = orders.otherInterior = one ? "3210" : "0123";
        } else if (e9) {
            orders.firstRows = "0321";
            orders.otherRows = orders.row = orders.lastRowsTap1 = "(01)(23)";
            orders.left = orders.right = "0123";
        }
        // AC4 takes neither branch, so its sides keep the strings set above and no tap is treated
        // apart.
        if (e9 && layout != AC4) {
            orders.sideTap = 1;
            orders.sideRow = "0321";
        } else if (!e9 && layout != AC4) {
            orders.left = orders.right = "1230";
        }
    } else {
        orders = one ? TapOrders{"012345", "(042)(153)", "(024)(135)", "123540", "123540",
                                 "012345", "012345",     "012345",     "012345"}
                     : TapOrders{"012345", "(01)(23)(45)", "(01)(23)(45)", "123540", "123540",
                                 "543210", "123540",       "012345",       "012345"};
        if (mx) {
            orders.interior = orders.otherInterior = one ? "543210" : "012345";
        } else if (e9) {
            orders.firstRows = orders.otherRows = "045321";
            orders.row = orders.right = "(01)(23)45";
            orders.lastRowsTap1 = one ? "(01)(23)45" : "045321";
        }
        if (one && !e9) {
            orders.sideTap = 5; // only in the columns on the left that lack one pixel
            orders.sideRow = "543210";
        } else if (!one && layout != AC4) {
            orders.sideTap = 1;
            orders.sideRow = e9 ? "045321" : "123540";
            if (!e9) {
                orders.left = orders.right = "543210";
            }
        }
    }
    return orders;
}

// Types other than bytes differ in some orders.
template <class T>
TapOrders ordersOf(int taps, Layout layout, int channel) {
    if (!std::is_same_v<T, int16_t>) {
        TapOrders orders = ordersOf(taps, layout);
        if (std::is_same_v<T, float> && currentLevel() == levelE9 && taps == 6 && layout != AC4) {
            orders.interiorRows = "(01)(23)(45)";
        }
        return orders;
    }
    // For int16_t, channel 0 of AC4 follows the AC4 orders while its other channels are added up
    // like C4. The orders therefore depend on the channel, and resizeByTaps asks for them once per
    // channel.
    if (layout == AC4 && channel == 0) {
        return ordersOf(taps, AC4);
    }
    TapOrders orders = ordersOf(taps, layout == AC4 ? C4 : layout);
    if (currentLevel() == levelMx) {
        orders.interiorRows = taps == 4 ? "1230" : "123450";
    }
    return orders;
}

// A tap that has merged into another has no term.
struct Terms {
    std::optional<float> of[6];
};

// Reads one bracket level and stops on the closing bracket or the end of the string; the loop's
// ++order in the caller then steps over that bracket. This works only because order is a
// reference. "(01)(23)45" becomes (((t0+t1)+(t2+t3))+t4)+t5.
std::optional<float> add(const char*& order, const Terms& terms) {
    std::optional<float> sum;
    for (; *order && *order != ')'; ++order) {
        const std::optional<float> next = *order == '(' ? add(++order, terms) : terms.of[*order - '0'];
        // A missing term drops out instead of counting as 0: without tap 1, "(01)(23)" gives
        // t0+(t2+t3).
        sum = sum && next ? *sum + *next : sum ? sum : next;
    }
    return sum;
}

float addUp(const std::string& order, const Terms& terms) {
    const char* text = order.c_str();
    // The dereference needs at least one term to be present. merged() keeps one for each group it
    // joins.
    return *add(text, terms);
}

// ---- Columns and rows -------------------------------------------------------------------------------------

struct Axis {
    int srcSize, first, count; // of the destination's pixels that are written
    double factor, shift;
};

struct Taps {
    int first; // tap k reads pixel first + k, or the nearest of the image
    Terms weights;
};

// Takes a distance that is not negative, with one polynomial below 1 and another from 1 to 2. For
// resizeModeCubic, 0.5 gives 0.5625 and 1.5 gives -0.0625, so four taps around a centre halfway
// between pixels sum to 1. Regrouping a formula can change the bits left after the conversion to
// float.
double cubicWeight(int32_t mode, double a) {
    const double q = a * a;
    switch (a < 2 ? mode : 0) {
    case resizeModeCubic:
        return a < 1 ? (a * q - a) * 0.5 + (1 - q) : (-1.0 / 6 * q - 11.0 / 6) * a + (q + 1);
    case resizeModeBSpline:
        return a < 1 ? a * q * 0.5 + 2.0 / 3 - q : a * q * (-1.0 / 6) + 4.0 / 3 + q - a - a;
    case resizeModeCatmullRom:
        return a < 1 ? (a * 1.5 - 2.5) * q + 1 : (-0.5 * a + 2.5) * q + (2 - a * 4);
    case resizeModeB05C03:
        return a < 1 ? (a * 0.95 - 1.7) * q + 5.0 / 6 : (-23.0 / 60 * a + 2) * q + (28.0 / 15 - a * 3.4);
    }
    return 0;
}

// Maps the middle of a destination pixel back to the source. With factor 1, shift 0.5 and pixel 0,
// s is -0.5: the floor is -1, the fraction 0.5, and four taps start at pixel -2 with distances
// 1.5, 0.5, 0.5 and 1.5. i counts from axis.first, not from the start of the whole destination.
Taps tapsOf(const Axis& axis, int32_t mode, int i) {
    const int count = mode == resizeModeLanczos ? 6 : 4;
    // with() hands the kernel the same 1 / factor and negated shift / factor. Dividing by the
    // factor directly could round differently and move a centre across a pixel.
    const double s = ((axis.first + i + 0.5) * (1 / axis.factor) - 0.5) + (0 - axis.shift / axis.factor);
    const float fraction = float(s - std::floor(s));
    Taps taps = {int(std::floor(s)) - count / 2 + 1, {}};
    for (int k = 0; k < count; ++k) {
        const float distance = std::abs(1 - count / 2 - fraction + float(k));
        if (count == 4) {
            taps.weights.of[k] = float(cubicWeight(mode, distance));
        } else {
            // The table has 100 steps per pixel, with linear interpolation between entries:
            // distance 1.255 falls halfway between entries 125 and 126. Distance 3 occurs, for tap
            // 5 at fraction 0, and reads entries 300 and 301, so the table must reach one entry
            // past 300.
            const float place = std::min(distance, 3.0f) * 100, *entry = &lanczos3Table[int(place)];
            taps.weights.of[k] = (place - std::trunc(place)) * (entry[1] - entry[0]) + entry[0];
        }
    }
    if (count == 6) {
        const bool mx = currentLevel() == levelMx;
        // The six weights are scaled to sum to 1, and the sum has its own order too. Oddness is
        // tested first, so the last column or row gets its special order only when its index is
        // even.
        const float sum = addUp(mx                    ? "012345"
                                : i % 2               ? "013452"
                                : i == axis.count - 1 ? "013245"
                                                      : "123054",
                                taps.weights);
        // The reciprocal is an approximation whose exact bits depend on the processor, so the
        // model runs the instruction itself. At levelMx the first four weights use it after one
        // Newton-Raphson step, r + r - sum * r * r; the last two are divided.
        const float r = _mm_cvtss_f32(_mm_rcp_ss(_mm_set_ss(sum)));
        for (int k = 0; k < count; ++k) {
            float& weight = *taps.weights.of[k];
            weight = mx && k < 4 ? weight * ((r + r) - sum * r * r) : weight / sum;
        }
    }
    return taps;
}

// Taps on an edge pixel become one term in the place of the outermost.
Taps merged(Taps taps, int count, int srcSize) {
    // Joins taps from up to but not including to, and empties all their places but one. With first
    // = -2, taps 0 to 2 all read pixel 0 and become tap 0. With four taps from pixel 4 of 7, taps
    // 2 and 3 both read pixel 6 and become tap 3. Sources at least count pixels long need at most
    // one of the two calls below, so no emptied weight is read again.
    auto merge = [&](int from, int to, int place) {
        float sum = *taps.weights.of[from];
        for (int k = from + 1; k < to; ++k) {
            sum += *taps.weights.of[k];
        }
        for (int k = from; k < to; ++k) {
            taps.weights.of[k] = k == place ? std::optional(sum) : std::nullopt;
        }
    };
    if (taps.first < 0) {
        merge(0, 1 - taps.first, 0);
    }
    if (taps.first + count > srcSize) {
        merge(srcSize - 1 - taps.first, count, count - 1);
    }
    return taps;
}

// ---- Pixels -----------------------------------------------------------------------------------------------

template <class T>
T rounded(float sum, int taps, bool border) {
    if constexpr (std::is_floating_point_v<T>) {
        return sum;
    } else {
        const ProcessorLevel level = currentLevel();
        // The exact path adds in double, the other in float, and they can disagree just below a
        // half: 2.4999998 gives 2 in double, but the float sum rounds up to 3.
        const bool exact = border || level == levelMx || (sum < 0 && taps == 4 && level == levelM7);
        // Signed types round the magnitude and get the sign back afterwards, so -2.5 becomes -3.
        // For unsigned types a negative sum ends as 0 through the clamp.
        const float size = std::is_signed_v<T> ? std::abs(sum) : sum;
        const int whole = exact ? int(size + 0.5000001) : int(size + 0.50000012f);
        using Limits = std::numeric_limits<T>;
        return T(
            std::clamp<int>(std::is_signed_v<T> && sum < 0 ? -whole : whole, Limits::min(), Limits::max()));
    }
}

template <class T>
void resizeByTaps(const Image<T>& src, const Image<T>& dst, const Axis& x, const Axis& y, int32_t mode,
                  Layout layoutOfOrders) {
    const int count = mode == resizeModeLanczos ? 6 : 4;
    const bool one = dst.layout == C1;
    const bool e9Floats = std::is_same_v<T, float> && one && count == 6 && currentLevel() == levelE9;
    std::vector<TapOrders> ordersOfChannels;
    for (int c = 0; c < dst.layout.used; ++c) {
        ordersOfChannels.push_back(ordersOf<T>(count, layoutOfOrders, c));
    }
    std::vector<Taps> columns;
    // Centres increase with i, so columns that reach past the left form a prefix and those past
    // the right a suffix. Columns from left up to right have all their taps inside.
    int left = 0, right = x.count;
    for (int i = 0; i < x.count; ++i) {
        columns.push_back(tapsOf(x, mode, i));
        left += columns[i].first < 0;
        right -= columns[i].first + count > x.srcSize;
    }
    const int inner = right - left;
    for (int j = 0; j < y.count; ++j) {
        Taps row = tapsOf(y, mode, j);
        // Only rows above the source merge their taps. Rows reaching below it keep all their
        // weights and repeat the last row through the clamp, which is why the two cases have
        // different orders.
        const bool first = row.first < 0, last = !first && row.first + count > y.srcSize;
        if (first) {
            row = merged(row, count, y.srcSize);
        }
        for (int i = 0; i < x.count; ++i) {
            // In the first and last rows the side columns are not merged and use the same order as
            // the columns between them.
            const bool sides = !first && !last && (i < left || i >= right);
            const bool border = first || last || sides;
            const Taps column = sides ? merged(columns[i], count, x.srcSize) : columns[i];
            auto orderOf = [&](const TapOrders& orders, int tap) -> std::string {
                if (first || last) {
                    return last && tap == 1 ? orders.lastRowsTap1 : orders.row;
                }
                // The strings name just the taps that survive merging: with first = -1 tap 1 is
                // gone, with -2 taps 1 and 2, with -3 taps 1 to 3.
                if (sides && e9Floats && column.first < 0) {
                    return column.first == -1 ? "(02)(34)5" : column.first == -2 ? "(03)(45)" : "045";
                }
                if (sides && tap == orders.sideTap && (tap == 1 || column.first == -1)) {
                    return orders.sideRow;
                }
                if (sides) {
                    return i < left ? orders.left : orders.right;
                }
                if (e9Floats) {
                    // Pairs alternate from the first inner column here, whereas the general
                    // Lanczos case below takes odd and even from the start of the destination.
                    return i >= right - inner % 4 ? "(024)(135)"
                           : (i - left) % 2       ? "(23)(45)(01)"
                                                  : "(01)(23)(45)";
                }
                // With 10 inner columns, cubic uses the other order for the last 2. For Lanczos,
                // an odd number of inner columns leaves the last one unpaired, and it always takes
                // the plain order.
                const bool other =
                    count == 4 ? i >= right - inner % 4 : i % 2 == 1 && !(inner % 2 == 1 && i == right - 1);
                return other ? orders.otherInterior : orders.interior;
            };
            for (int c = 0; c < dst.layout.used; ++c) {
                const TapOrders& orders = ordersOfChannels[c];
                Terms rows;
                for (int t = 0; t < count; ++t) {
                    if (!row.weights.of[t]) {
                        continue;
                    }
                    Terms terms;
                    for (int k = 0; k < count; ++k) {
                        if (const std::optional<float> weight = column.weights.of[k]) {
                            // A merged tap sits at the outer end of its group, so the clamp leads
                            // it to the edge pixel just as it does the taps it replaced.
                            terms.of[k] =
                                *weight * float(src(std::clamp(column.first + k, 0, x.srcSize - 1),
                                                    std::clamp(row.first + t, 0, y.srcSize - 1), c));
                        }
                    }
                    rows.of[t] = addUp(orderOf(orders, t), terms) * *row.weights.of[t];
                }
                const float sum = addUp(first    ? orders.firstRows
                                        : border ? orders.otherRows
                                                 : orders.interiorRows,
                                        rows);
                dst.set(i, j, c, rounded<T>(sum, count, border));
            }
        }
    }
}

// ---- Tests ------------------------------------------------------------------------------------------------

// What is resized, and how.
struct Call {
    int32_t mode;
    double xFactor, yFactor, shift;
    enum Part {
        whole,
        tile,
        inside
    } part; // a tile lacks the first third either way; inside no tap is outside
    bool bottomUp = false;
    int existing = 0; // columns and rows before the source

    // The destination size is rounded and is at least 1. For a tile, 7 pixels at factor 4 give 28,
    // of which the first 9 are skipped and 19 written. For inside, pixels are dropped from both
    // ends while a tap lies outside: 40 pixels at 0.7 with Lanczos give 28, of which 2 to 25
    // remain. At least one pixel is kept even if its taps do not fit.
    Axis axis(int srcSize, double factor) const {
        const int end = std::max(1, int(srcSize * factor + shift + 0.5000000001));
        Axis axis = {srcSize, part == tile ? end / 3 : 0, end, factor, shift};
        axis.count -= axis.first;
        auto outside = [&](int i) {
            const int first = tapsOf(axis, mode, i).first;
            const int end = first + (mode == resizeModeLanczos ? 6 : 4);
            return part == inside && axis.count > 1 && (first < 0 || end > srcSize);
        };
        while (outside(0)) {
            ++axis.first;
            --axis.count;
        }
        while (outside(axis.count - 1)) {
            --axis.count;
        }
        return axis;
    }
    RegionSize dstSize(RegionSize src) const {
        return {axis(src.width, xFactor).count, axis(src.height, yFactor).count};
    }
    // The first source row that is used, and how many there are above it.
    int firstRow(RegionSize src) const {
        return std::max(tapsOf(axis(src.height, yFactor), mode, 0).first + 2, 0);
    }
    // Lanczos reaches two rows above the row its centre falls in, so more than two are never
    // announced. Rows of the source itself count as well as the existing ones around it.
    int topRows(RegionSize src) const { return std::min(firstRow(src) + existing, 2); }
};

// kernel(state) as the frame calls it.
template <class Kernel>
auto with(Call call, Layout layout, Kernel kernel) {
    return [=](auto src, int srcStep, RegionSize srcSize, auto dst, int dstStep, RegionSize dstSize) {
        ResizeState state = {};
        auto to = [](const Axis& a) {
            return ResizeAxis{a.srcSize, a.first, a.count, 1 / a.factor, 0 - a.shift / a.factor, 0, 0};
        };
        state.x = to(call.axis(srcSize.width, call.xFactor));
        state.y = to(call.axis(srcSize.height, call.yFactor));
        state.mode = call.mode;
        state.planes = 1;
        const int64_t lastRow = int64_t(srcSize.height - 1) * srcStep;
        // Bottom-up sources start at the last row and step backwards. The offset is computed in 64
        // bits so that the product of height and step cannot overflow an int.
        state.src[0] = reinterpret_cast<const char*>(src) + (call.bottomUp ? lastRow : 0);
        state.srcStep = call.bottomUp ? -srcStep : srcStep;
        state.dst[0] = dst;
        state.dstStep = dstStep;
        state.leftColumns = call.existing;
        state.topRows = call.topRows(srcSize);
        const RegionRect from = {0, 0, srcSize.width, srcSize.height},
                         all = {0, 0, dstSize.width, dstSize.height};
        int32_t bytes = 0;
        EXPECT_EQ(vekiResizeGetBufSize(&from, &all, layout.channels, call.mode, &bytes), vekStsNoErr);
        // The kernel works in this memory, so the buffer has to live until kernel(state) returns.
        WorkBuffer buffer(bytes, 1);
        state.buffer = buffer;
        kernel(state);
        return vekStsNoErr;
    };
}

// Ramps make as many results as possible ties, which a wrong order decides wrongly: at the borders those
// along the other axis.
template <class T>
std::vector<T> ramp(int width, int channels, int across, int down) {
    std::vector<T> values;
    for (int i = 0; i < 256 * width; ++i) {
        // The byte conversion wraps the ramp at 256. Signed types, float among them, are moved
        // down by 100 to run from -100 to 155, which brings negative sums into play.
        const int value = uint8_t(i % width * across + i / width * down);
        values.insert(values.end(), channels, T(std::is_signed_v<T> ? value - 100 : value));
    }
    return values;
}

template <class T>
void expectEveryBit(Call call, int slope) {
    SCOPED_TRACE("mode " + std::to_string(call.mode) + ", " + std::to_string(call.xFactor));
    auto model = [=](auto src, auto dst) {
        resizeByTaps(src, dst, call.axis(src.size.width, call.xFactor),
                     call.axis(src.size.height, call.yFactor), call.mode, dst.layout);
    };
    auto expect = [=](Layout layout, auto kernel) {
        for (RegionSize size : {RegionSize{7, 8}, {11, 40}, {150, 7}}) {
            // With slope 1 and centres halfway between pixels, a ramp along one axis gives results
            // such as 3.5. Along both axes two halves add up to a whole and the tie is lost, so
            // each axis is also tried alone.
            for (auto [across, down] : {std::pair(slope, slope), {slope, 0}, {0, slope}}) {
                expectImage<T>({.layout = layout,
                                .sizes = {size},
                                .dstSize = [=](RegionSize src) { return call.dstSize(src); },
                                .values = ramp<T>(size.width, layout.channels, across, down)},
                               with(call, layout, kernel), model);
            }
        }
    };
    forEachLayout(call.mode == resizeModeLanczos ? lanczosKernels : cubicKernels,
                  &ResizeKernelsOf<T>::kernels, expect);
}

// Each kernel's weights, and every order of addition with one kernel for each number of taps.
void expectWeights(int32_t mode) {
    expectEveryBit<uint8_t>({mode, 1, 1, 0.5, Call::whole}, 1);
    // Factor 4 gives the fractions 0.125, 0.375, 0.625 and 0.875, and slope 4 turns these into
    // steps that end in a half.
    expectEveryBit<uint8_t>({mode, 4, 0.12, 0, Call::tile}, 4);
}

// For the span of four columns below: three steps at 0.24 are 12.5 pixels, so the first taps lie
// 12 or 13 apart and four taps make 16 or 17. Lanczos at 0.28 moves 10.7, that is 10 or 11, plus
// six taps.
void expectOrders(int32_t mode) {
    expectEveryBit<uint8_t>({mode, 0.37, 0.61, 0, Call::tile}, 1);
    expectEveryBit<uint8_t>({mode, 0.12, 3, 0, Call::whole}, 7);
    expectEveryBit<uint8_t>({mode, 3, 3, 1, Call::whole}, 4); // a centre a hair before the first pixel
    // The taps of four columns span 16 pixels, or 17.
    expectEveryBit<uint8_t>({mode, mode == resizeModeLanczos ? 0.28 : 0.24, 1, 0, Call::whole}, 7);
    expectEveryBit<uint16_t>({mode, 1, 1, 0.5, Call::whole}, 1);
    expectEveryBit<int16_t>({mode, 1, 1, 0.5, Call::whole}, 1);
    expectEveryBit<float>({mode, 1, 1, 0.5, Call::whole}, 1);
    expectEveryBit<float>({mode, 6.1, 0.5, 0, Call::tile}, 3); // the last weights show their order
}

TEST(ResizeTaps, CubicsFollowTheLevelsOrderToTheLastBit) {
    for (int32_t mode : {resizeModeCubic, resizeModeBSpline, resizeModeCatmullRom, resizeModeB05C03}) {
        expectWeights(mode);
    }
    // The orders depend on the number of taps and not on the mode, so one cubic stands for all
    // four.
    expectOrders(resizeModeBSpline);
}

TEST(ResizeTaps, LanczosFollowsTheLevelsOrderToTheLastBit) {
    expectWeights(resizeModeLanczos);
    // The table's sum below is compared exactly, so it must be accumulated in double, from 0.0 and
    // from the first entry on.
    expectOrders(resizeModeLanczos);
    // Any other entry would change hosts' pictures.
    EXPECT_EQ(std::accumulate(lanczos3Table.begin(), lanczos3Table.end(), 0.0), 50.352767331169161);
}

// Here the baseline adds up one channel like several.
TEST(ResizeTaps, LanczosWithinAPictureFollowsTheLevelsOrderToTheLastBit) {
    const Call call = {resizeModeLanczos, 0.7, 1.3, 0, Call::inside};
    forEachLayout(borderedLanczosKernels, &ResizeKernelsOf<float>::kernels, [&](Layout layout, auto kernel) {
        expectImage<float>({.layout = layout,
                            .sizes = {{40, 11}},
                            .dstSize = [=](RegionSize src) { return call.dstSize(src); },
                            .values = ramp<float>(7, 1, 31, 5)},
                           with(call, layout, kernel), [=](auto src, auto dst) {
                               // The layout for the orders is passed apart from the picture's own,
                               // so that at levelMx even C1 uses the strings of C4.
                               resizeByTaps(src, dst, call.axis(src.size.width, call.xFactor),
                                            call.axis(src.size.height, call.yFactor), call.mode,
                                            currentLevel() == levelMx ? C4 : layout);
                           });
    });
}

// The other kernels give the same pictures, but for the last bits. They make no difference between a source
// and what is around it, if there is something.
template <class T>
void resizeNearly(Image<T> src, const Image<T>& dst, const Call& call) {
    const Axis x = call.axis(src.size.width, call.xFactor), y = call.axis(src.size.height, call.yFactor);
    // The topmost row the kernel was told it may read. With one existing row and a first row of 0
    // this is -1; with a first row of 5 it is 3, still within the source.
    const int top = call.firstRow(src.size) - call.topRows(src.size);
    // src is a copy, so turning it upside down here leaves the caller's picture as it was.
    if (call.bottomUp) {
        src.pixels = reinterpret_cast<T*>(src.at(0, src.size.height - 1));
        src.distance = -src.distance;
    }
    const int count = call.mode == resizeModeLanczos ? 6 : 4;
    for (int j = 0; j < y.count; ++j) {
        const Taps rows = tapsOf(y, call.mode, j);
        for (int i = 0; i < x.count; ++i) {
            const Taps columns = tapsOf(x, call.mode, i);
            for (int c = 0; c < dst.layout.used; ++c) {
                double sum = 0;
                for (int k = 0; k < count * count; ++k) {
                    // Negative columns and rows are real pixels around the source, which the
                    // border given in expectNearly provides. Only beyond them is the nearest pixel
                    // repeated.
                    const int column = std::clamp(columns.first + k % count, -call.existing, x.srcSize - 1);
                    const int row = std::clamp(rows.first + k / count, top, y.srcSize - 1);
                    sum += double(src(column, row, c)) * *columns.weights.of[k % count] *
                           *rows.weights.of[k / count];
                }
                // Passing true for border selects the same rounding at every level; the tolerance
                // absorbs the difference.
                dst.set(i, j, c, rounded<T>(float(sum), count, true));
            }
        }
    }
}

template <class T>
void expectNearly(const Call& call, auto table) {
    SCOPED_TRACE(std::to_string(call.xFactor) + ", " + std::to_string(call.yFactor));
    forEachLayout(table, &ResizeKernelsOf<T>::kernels, [&](Layout layout, auto kernel) {
        // In a bottom-up picture the rows before the first one lie after the last in memory, so
        // the existing rows move to the other end.
        expectImage<T>({.layout = layout,
                        .border = {call.existing, call.bottomUp ? 0 : call.existing, 0,
                                   call.bottomUp ? call.existing : 0},
                        .sizes = {{9, 20}, {40, 31}},
                        .dstSize = [=](RegionSize src) { return call.dstSize(src); },
                        .values = ramp<T>(7, 1, 31, 5),
                        .same =
                            [](T got, T expected) {
                                return std::abs(double(got) - double(expected)) <=
                                       (std::is_floating_point_v<T> ? 0.003 : 1);
                            }},
                       with(call, layout, kernel), [=](auto src, auto dst) { resizeNearly(src, dst, call); });
    });
}

template <class T>
void expectOtherKernels() {
    // Successive rows lie from half a source row to about 7 apart. At 0.2 they are 5 apart, so two
    // Lanczos rows still share one source row; at 0.16 and 0.14 they share none.
    for (double rows : {2.0, 1.0, 0.5, 0.34, 0.25, 0.2, 0.16, 0.14}) {
        for (bool bottomUp : {false, true}) {
            expectNearly<T>({resizeModeCubic, 1.7, rows, 0, Call::inside, bottomUp}, lagrangeCubicKernels);
            for (int existing : {0, 1, 2}) {
                expectNearly<T>({resizeModeLanczos, 0.7, rows, 0, Call::whole, bottomUp, existing},
                                borderedLanczosKernels);
            }
        }
    }
}

TEST(ResizeTaps, CubicByDifferencesAndLanczosWithinAPictureGiveTheSame) {
    expectOtherKernels<uint8_t>();
    expectOtherKernels<uint16_t>();
    expectOtherKernels<float>();
}

} // namespace
