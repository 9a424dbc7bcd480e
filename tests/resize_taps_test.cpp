#include "frame.h"
#include "image/resize/lanczos3_table.h"

#include <immintrin.h>
#include <optional>

namespace zelto {

// Cubic and Lanczos resize to the last bit: every term, and the order in which terms are added, is written
// down here for each level. Orders are taps, added from left to right, brackets first.

// ---- Orders of addition -----------------------------------------------------------------------------------

struct TapOrders {
    std::string interiorRows, interior, otherInterior; // cubic: last (width mod 4) columns; Lanczos: odd ones
    std::string firstRows, otherRows, row, lastRowsTap1, left, right;
};

static TapOrders ordersOf(int taps, int channels, ProcessorLevel level) {
    const bool mx = level == levelMx, e9 = level == levelE9, one = channels == 1;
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
    }
    return orders;
}

// A tap that has merged into another has no term.
struct Terms {
    std::optional<float> of[6];
};

static std::optional<float> add(const char*& order, const Terms& terms) {
    std::optional<float> sum;
    for (; *order && *order != ')'; ++order) {
        const std::optional<float> next = *order == '(' ? add(++order, terms) : terms.of[*order - '0'];
        sum = sum && next ? *sum + *next : sum ? sum : next;
    }
    return sum;
}

static float addUp(const std::string& order, const Terms& terms) {
    const char* text = order.c_str();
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

static double cubicWeight(int32_t mode, double a) {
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

static Taps tapsOf(const Axis& axis, int32_t mode, int i) {
    const int count = mode == resizeModeLanczos ? 6 : 4;
    const double s = ((axis.first + i + 0.5) * (1 / axis.factor) - 0.5) + (0 - axis.shift / axis.factor);
    const float fraction = float(s - std::floor(s));
    Taps taps = {int(std::floor(s)) - count / 2 + 1, {}};
    for (int k = 0; k < count; ++k) {
        const float distance = std::abs(1 - count / 2 - fraction + float(k));
        if (count == 4) {
            taps.weights.of[k] = float(cubicWeight(mode, distance));
        } else {
            const float place = std::min(distance, 3.0f) * 100, *entry = &lanczos3Table[int(place)];
            taps.weights.of[k] = (place - std::trunc(place)) * (entry[1] - entry[0]) + entry[0];
        }
    }
    if (count == 6) {
        const bool mx = currentLevel() == levelMx;
        const float sum = addUp(mx                    ? "012345"
                                : i % 2               ? "013452"
                                : i == axis.count - 1 ? "013245"
                                                      : "123054",
                                taps.weights);
        const float r = _mm_cvtss_f32(_mm_rcp_ss(_mm_set_ss(sum)));
        for (int k = 0; k < count; ++k) {
            float& weight = *taps.weights.of[k];
            weight = mx && k < 4 ? weight * ((r + r) - sum * r * r) : weight / sum;
        }
    }
    return taps;
}

// Taps on an edge pixel become one term in the place of the outermost.
static Taps merged(Taps taps, int count, int srcSize) {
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

static void resizeByTaps(const Image<uint8_t>& src, const Image<uint8_t>& dst, const Axis& x, const Axis& y,
                         int32_t mode) {
    const int count = mode == resizeModeLanczos ? 6 : 4, channels = dst.layout.channels;
    const ProcessorLevel level = currentLevel();
    const TapOrders orders = ordersOf(count, channels, level);
    std::vector<Taps> columns;
    int left = 0, right = x.count;
    for (int i = 0; i < x.count; ++i) {
        columns.push_back(tapsOf(x, mode, i));
        left += columns[i].first < 0;
        right -= columns[i].first + count > x.srcSize;
    }
    for (int j = 0; j < y.count; ++j) {
        Taps row = tapsOf(y, mode, j);
        const bool first = row.first < 0, last = !first && row.first + count > y.srcSize;
        if (first) {
            row = merged(row, count, y.srcSize);
        }
        for (int i = 0; i < x.count; ++i) {
            const bool sides = !first && !last && (i < left || i >= right);
            const bool border = first || last || sides;
            const Taps column = sides ? merged(columns[i], count, x.srcSize) : columns[i];
            auto orderFor = [&](int tap) -> std::string {
                if (first || last) {
                    return last && tap == 1 ? orders.lastRowsTap1 : orders.row;
                }
                if (sides) {
                    if (channels == 1 && count == 4 && level == levelE9 && tap == 1) {
                        return "0321";
                    }
                    if (channels == 1 && count == 6 && level < levelE9 && column.first == -1 && tap == 5) {
                        return "543210";
                    }
                    return i < left ? orders.left : orders.right;
                }
                const int inner = right - left;
                const bool other =
                    count == 4 ? i >= right - inner % 4 : i % 2 == 1 && !(inner % 2 == 1 && i == right - 1);
                return other ? orders.otherInterior : orders.interior;
            };
            for (int c = 0; c < dst.layout.used; ++c) {
                Terms rows;
                for (int t = 0; t < count; ++t) {
                    if (!row.weights.of[t]) {
                        continue;
                    }
                    Terms terms;
                    for (int k = 0; k < count; ++k) {
                        if (const std::optional<float> weight = column.weights.of[k]) {
                            terms.of[k] = *weight * src(std::clamp(column.first + k, 0, x.srcSize - 1),
                                                        std::clamp(row.first + t, 0, y.srcSize - 1), c);
                        }
                    }
                    rows.of[t] = addUp(orderFor(t), terms) * *row.weights.of[t];
                }
                const float sum = addUp(first    ? orders.firstRows
                                        : border ? orders.otherRows
                                                 : orders.interiorRows,
                                        rows);
                const int value = border || level == levelMx ? int(sum + 0.5000001) : int(sum + 0.50000012f);
                dst.set(i, j, c, uint8_t(std::clamp(value, 0, 255)));
            }
        }
    }
}

// ---- Tests ------------------------------------------------------------------------------------------------

// Ramps make as many results as possible ties, which a wrong order decides wrongly: at the borders those
// along the other axis.
static std::vector<uint8_t> ramp(int width, int channels, int across, int down) {
    std::vector<uint8_t> values;
    for (int i = 0; i < 256 * width; ++i) {
        values.insert(values.end(), channels, uint8_t(i % width * across + i / width * down));
    }
    return values;
}

TEST(ResizeTaps, EveryBitFollowsTheLevelsOrder) {
    struct {
        double xFactor, yFactor, shift;
        int slope;
        bool tile; // that lacks the first third of the picture either way
    } const cases[] = {{1, 1, 0.5, 1, false},     {2, 2, 0, 2, true},    {0.5, 0.5, 0, 1, false},
                       {1.7, 1.3, 0.25, 3, true}, {4, 0.5, 0, 4, false}, {0.37, 0.61, 0, 1, true},
                       {0.12, 3, 0, 7, false}};
    const RegionSize sizes[] = {{6, 6}, {7, 8}, {11, 40}, {90, 9}, {260, 6}};
    const std::pair<int, int> directions[] = {{1, 1}, {1, 0}, {0, 1}};
    for (int32_t mode :
         {resizeModeCubic, resizeModeBSpline, resizeModeCatmullRom, resizeModeB05C03, resizeModeLanczos}) {
        for (const auto& [xFactor, yFactor, shift, slope, tile] : cases) {
            SCOPED_TRACE("mode " + std::to_string(mode) + ", " + std::to_string(xFactor));
            auto axis = [=](int srcSize, double factor) {
                const int whole = std::max(1, int(srcSize * factor + shift + 0.5000000001));
                const int first = tile ? whole / 3 : 0;
                return Axis{srcSize, first, whole - first, factor, shift};
            };
            auto dstSize = [=](RegionSize src) {
                return RegionSize{axis(src.width, xFactor).count, axis(src.height, yFactor).count};
            };
            auto call = [=](auto resize, int channels) {
                return
                    [=](auto src, int srcStep, RegionSize srcSize, auto dst, int dstStep, RegionSize size) {
                        const RegionRect from = {0, 0, srcSize.width, srcSize.height};
                        const RegionRect to = {axis(srcSize.width, xFactor).first,
                                               axis(srcSize.height, yFactor).first, size.width, size.height};
                        int32_t bytes = 0;
                        EXPECT_EQ(vekiResizeGetBufSize(&from, &to, channels, mode, &bytes), vekStsNoErr);
                        WorkBuffer buffer(bytes, 1);
                        return resize(src, srcSize, srcStep, &from, dst - to.y * dstStep - to.x * channels,
                                      dstStep, &to, xFactor, yFactor, shift, shift, mode, buffer);
                    };
            };
            auto model = [=](auto src, auto dst) {
                resizeByTaps(src, dst, axis(src.size.width, xFactor), axis(src.size.height, yFactor), mode);
            };
            for (RegionSize size : sizes) {
                for (auto [across, down] : directions) {
                    auto values = [=](int channels) {
                        return ramp(size.width, channels, across * slope, down * slope);
                    };
                    expectImage<uint8_t>({.sizes = {size}, .dstSize = dstSize, .values = values(1)},
                                         call(vekiResizeSqrPixel_8u_C1R, 1), model);
                    expectImage<uint8_t>(
                        {.layout = AC4, .sizes = {size}, .dstSize = dstSize, .values = values(4)},
                        call(vekiResizeSqrPixel_8u_AC4R, 4), model);
                }
            }
        }
    }
}

} // namespace zelto
