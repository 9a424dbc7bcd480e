#include "frame.h"

using namespace zelto;

namespace {

// The weights from the upper left to the lower right.
struct Mask {
    int side;
    std::vector<int> weights;
    int divisor = 1;
};
const Mask gauss3x3 = {3, {1, 2, 1, 2, 4, 2, 1, 2, 1}, 16};
const Mask gauss5x5 = {5,
                       {2, 7, 12, 7, 2, 7, 31, 52, 31, 7, 12, 52, 127, 52, 12, 7, 31, 52, 31, 7, 2, 7, 12, 7, 2},
                       571};
const Mask hipass3x3 = {3, {-1, -1, -1, -1, 8, -1, -1, -1, -1}};
const Mask hipass5x5 = {
    5, {-1, -1, -1, -1, -1, -1, -1, -1, -1, -1, -1, -1, 24, -1, -1, -1, -1, -1, -1, -1, -1, -1, -1, -1, -1}};
const Mask laplace5x5 = {
    5, {-1, -3, -4, -3, -1, -3, 0, 6, 0, -3, -4, 6, 20, 6, -4, -3, 0, 6, 0, -3, -1, -3, -4, -3, -1}};
const Mask prewittHoriz = {3, {-1, -1, -1, 0, 0, 0, 1, 1, 1}};
const Mask prewittVert = {3, {1, 0, -1, 1, 0, -1, 1, 0, -1}};
const Mask sobelHoriz = {3, {-1, -2, -1, 0, 0, 0, 1, 2, 1}};
const Mask sobelVert = {3, {1, 0, -1, 2, 0, -2, 1, 0, -1}};

template <class T>
void expectFiltered(const Mask& mask, Layout layout, auto call) {
    const int radius = mask.side / 2;
    const OddSteps oddSteps = std::is_same_v<T, int16_t> ? OddSteps::roundedDownAtMx : OddSteps::followed;
    expectImage<T>({.layout = layout, .border = {radius, radius, radius, radius}, .oddSteps = oddSteps}, call,
                   [&](auto src, int x, int y, int c) {
                       double sum = 0;
                       for (size_t i = 0; i < mask.weights.size(); ++i) {
                           sum += mask.weights[i] * src(x + int(i) % mask.side - radius, y + int(i) / mask.side - radius, c);
                       }
                       const double result = std::nearbyint(sum / mask.divisor); // halves to the even neighbour
                       return T(std::clamp<double>(result, std::numeric_limits<T>::min(), std::numeric_limits<T>::max()));
                   });
}

void expectMaskFilter(const Mask& mask, int32_t code, auto on8u, auto on8uAC4, auto on16s, auto on16sAC4) {
    SCOPED_TRACE(code);
    expectFiltered<uint8_t>(mask, C1, with(on8u, code));
    expectFiltered<uint8_t>(mask, AC4, with(on8uAC4, code));
    expectFiltered<int16_t>(mask, C1, with(on16s, code));
    expectFiltered<int16_t>(mask, AC4, with(on16sAC4, code));
}

TEST(FixedFilters, weighIntegersExactly) {
    expectMaskFilter(gauss3x3, 33, vekiFilterGauss_8u_C1R, vekiFilterGauss_8u_AC4R, vekiFilterGauss_16s_C1R, vekiFilterGauss_16s_AC4R);
    expectMaskFilter(gauss5x5, 55, vekiFilterGauss_8u_C1R, vekiFilterGauss_8u_AC4R, vekiFilterGauss_16s_C1R, vekiFilterGauss_16s_AC4R);
    expectFiltered<uint16_t>(gauss3x3, C1, with(vekiFilterGauss_16u_C1R, 33));
    expectFiltered<uint16_t>(gauss5x5, C1, with(vekiFilterGauss_16u_C1R, 55));
    expectMaskFilter(hipass3x3, 33, vekiFilterHipass_8u_C1R, vekiFilterHipass_8u_AC4R, vekiFilterHipass_16s_C1R, vekiFilterHipass_16s_AC4R);
    expectMaskFilter(hipass5x5, 55, vekiFilterHipass_8u_C1R, vekiFilterHipass_8u_AC4R, vekiFilterHipass_16s_C1R, vekiFilterHipass_16s_AC4R);
    expectMaskFilter(hipass3x3, 33, vekiFilterLaplace_8u_C1R, vekiFilterLaplace_8u_AC4R, vekiFilterLaplace_16s_C1R, vekiFilterLaplace_16s_AC4R);
    expectMaskFilter(laplace5x5, 55, vekiFilterLaplace_8u_C1R, vekiFilterLaplace_8u_AC4R, vekiFilterLaplace_16s_C1R, vekiFilterLaplace_16s_AC4R);
}

// A pixel of a float image with the sums of its neighbourhood. A level's results are given to the bit, by the
// order of the additions: the baseline adds along the rows first, the others down the columns.
struct Neighbourhood {
    const Image<float>& src;
    int x, y;
    bool baseline = currentLevel() == levelMx;
    bool inQuad = x < src.size.width / 4 * 4; // the other levels treat the pixels behind differently

    float at(int dx, int dy) const { return src(x + dx, y + dy); }

    float row111(int dy) const { return (at(-1, dy) + at(0, dy)) + at(1, dy); }
    float row121(int dy) const { return ((at(-1, dy) + at(0, dy)) + at(0, dy)) + at(1, dy); }
    float rowDifference(int dy) const { return at(-1, dy) - at(1, dy); }

    float column111(int dx) const { return (at(dx, -1) + at(dx, 0)) + at(dx, 1); }
    float column121(int dx) const {
        const bool inOctet = x + dx + 1 < (src.size.width + 2) / 8 * 8;
        const bool aligned = uintptr_t(src.at(-1, y - 1)) % 4 == 0 && src.step % 4 == 0 &&
                             uintptr_t(src.at(-1, y + 1)) % 16 == 0;
        return inOctet && !aligned ? (at(dx, -1) + 2 * at(dx, 0)) + at(dx, 1)
                                   : (at(dx, -1) + at(dx, 1)) + 2 * at(dx, 0);
    }
    float columnDifference(int dx) const { return at(dx, 1) - at(dx, -1); }

    float along121(float left, float middle, float right) const {
        return inQuad ? (left + 2 * middle) + right : (left + right) + 2 * middle;
    }
};

void expectFloats(auto call, float (*model)(const Neighbourhood&), int radius = 1) {
    expectImage<float>(
        {.border = {radius, radius, radius, radius}, .oddSteps = OddSteps::roundedDownAtMx}, call,
        [&](auto src, int x, int y, int) { return model({src, x, y}); });
}

TEST(FixedFilters, addFloatsInTheLevelsOrder) {
    expectFloats(with(vekiFilterGauss_32f_C1R, 33), [](auto& p) {
        return 0.0625f * (p.baseline ? ((p.row121(-1) + p.row121(1)) + p.row121(0)) + p.row121(0)
                                     : p.along121(p.column121(-1), p.column121(0), p.column121(1)));
    });
    for (auto filter : {vekiFilterHipass_32f_C1R, vekiFilterLaplace_32f_C1R}) {
        expectFloats(with(filter, 33), [](auto& p) {
            return p.baseline ? ((9 * p.at(0, 0) - p.row111(-1)) - p.row111(0)) - p.row111(1)
                              : ((9 * p.at(0, 0) - p.column111(-1)) - p.column111(0)) - p.column111(1);
        });
    }
    expectFloats(vekiFilterPrewittHoriz_32f_C1R, [](auto& p) {
        return p.baseline ? p.row111(1) - p.row111(-1)
                          : (p.columnDifference(-1) + p.columnDifference(0)) + p.columnDifference(1);
    });
    expectFloats(vekiFilterPrewittVert_32f_C1R, [](auto& p) {
        return p.baseline ? (p.rowDifference(-1) + p.rowDifference(0)) + p.rowDifference(1)
                          : p.column111(-1) - p.column111(1);
    });
    expectFloats(vekiFilterSobelHoriz_32f_C1R, [](auto& p) {
        return p.baseline
                   ? p.row121(1) - p.row121(-1)
                   : p.along121(p.columnDifference(-1), p.columnDifference(0), p.columnDifference(1));
    });
    expectFloats(vekiFilterSobelVert_32f_C1R, [](auto& p) {
        return p.baseline
                   ? ((p.rowDifference(-1) + p.rowDifference(1)) + p.rowDifference(0)) + p.rowDifference(0)
                   : p.column121(-1) - p.column121(1);
    });
}

// The weighted sum of five pixels of a row: `distance` is the number of rows from there to the result's.
float gaussRow(const Neighbourhood& p, int dy) {
    static constexpr float weights[][3] = {{12, 52, 127}, {7, 31, 52}, {2, 7, 12}};
    const float* w = weights[std::abs(dy)];
    if (p.baseline) {
        return p.at(-2, dy) * (w[0] / 571) + p.at(-1, dy) * (w[1] / 571) + p.at(0, dy) * (w[2] / 571) +
               p.at(1, dy) * (w[1] / 571) + p.at(2, dy) * (w[0] / 571);
    }
    const float outer = p.at(-2, dy) + p.at(2, dy), inner = (p.at(-1, dy) + p.at(1, dy)) + 0.f;
    return (w[0] * outer + w[1] * inner) + w[2] * p.at(0, dy);
}

float laplaceRow(const Neighbourhood& p, int dy) {
    const float l2 = p.at(-2, dy), l1 = p.at(-1, dy), c = p.at(0, dy), r1 = p.at(1, dy), r2 = p.at(2, dy);
    const float o = 0 - (l2 + r2), i = 3 * (l1 + r1);
    switch (std::abs(dy)) {
    case 2: return p.baseline ? -l2 - 3 * l1 - 4 * c - 3 * r1 - r2 : (o - i) - 4 * c;
    case 1: return p.baseline ? 6 * c - 3 * l2 - 3 * r2 : 3 * o + 2 * (3 * c);
    default:
        return p.baseline ? 20 * c - 4 * l2 + 6 * l1 + 6 * r1 - 4 * r2
                          : (4 * o + 2 * i) + (2 * (4 * c) + 4 * (3 * c));
    }
}

template <float (*row)(const Neighbourhood&, int)>
float fiveRows(const Neighbourhood& p) {
    return (((row(p, -2) + row(p, -1)) + row(p, 0)) + row(p, 1)) + row(p, 2);
}

TEST(FixedFilters, addFloatsOfFiveRowsInTheLevelsOrder) {
    expectFloats(with(vekiFilterLaplace_32f_C1R, 55), fiveRows<laplaceRow>, 2);
    expectFloats(with(vekiFilterGauss_32f_C1R, 55), [](auto& p) { return fiveRows<gaussRow>(p) * (p.baseline ? 1 : 1 / 571.f); }, 2);
}

// Sums that run along the rows and down the image keep the rounding errors of all before.
TEST(FixedFilters, hipassOfFloatsKeepsRunningSums) {
    Given<float> given = {.border = {2, 2, 2, 2}, .oddSteps = OddSteps::roundedDownAtMx, .values = finiteValues<float>()};
    expectImage<float>(given, with(vekiFilterHipass_32f_C1R, 55), [](auto src, auto dst) {
        const int width = src.size.width;
        const bool baseline = currentLevel() == levelMx;
        // At the baseline the sums of the rows' five pixels are added up, else the pixels themselves.
        std::vector<std::vector<float>> terms;
        for (int y = -2; y < src.size.height + 2; ++y) {
            std::vector<float> row;
            for (int x = -2; x < width + 2; ++x) {
                row.push_back(src(x, y));
            }
            if (baseline) {
                std::vector<float> sums = {(((row[0] + row[1]) + row[2]) + row[3]) + row[4]};
                for (int x = 1; x < width; ++x) {
                    sums.push_back((sums.back() - row[x - 1]) + row[x + 4]);
                }
                row = sums;
            }
            terms.push_back(row);
        }
        std::vector<float> s;
        for (int y = 0; y < src.size.height; ++y) {
            for (size_t i = 0; i < terms[0].size(); ++i) {
                if (y == 0) {
                    s.push_back((((terms[0][i] + terms[1][i]) + terms[2][i]) + terms[3][i]) + terms[4][i]);
                } else {
                    s[i] = (s[i] - terms[y - 1][i]) + terms[y + 4][i];
                }
            }
            for (int x = 0; x < width; ++x) {
                const float all = baseline              ? s[x]
                                  : x < width / 4 * 4 ? ((s[x] + s[x + 4]) + (s[x + 1] + s[x + 2])) + s[x + 3]
                                                      : (((s[x] + s[x + 1]) + s[x + 2]) + s[x + 3]) + s[x + 4];
                dst.set(x, y, 0, 25 * src(x, y) - all);
            }
        }
    });
}

} // namespace
