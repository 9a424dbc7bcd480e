/*
 * Checks the filters with fixed masks against models that compute each pixel from its
 * neighbourhood. Integer results are compared with an exactly weighed sum, so one table of masks
 * serves the exports and the kernels alike. Float results depend on the order of additions, so
 * their models repeat that order for each level, layout and position in the row; some keep running
 * sums over the whole image. The last tests cover argument errors, rows too long for the buffers
 * and a heap that has no memory to give.
 */
#include "image/filter/kernels.h"
#include "kernels.h"

#include <xmmintrin.h>

using namespace zelto;

namespace {

// ---- Integers ---------------------------------------------------------------------------------------------

struct Mask {
    // The side is odd, 3 or 5, so that side / 2 is the radius. The weights must number side *
    // side, as expectWeighed walks through them without a check.
    int side;
    std::vector<int> weights; // row by row
    // Masks whose weights add up to 0 keep this 1. The means divide by the sum of their weights,
    // so that even areas stay as they are.
    int divisor = 1;
};
const Mask gauss3x3 = {3, {1, 2, 1, 2, 4, 2, 1, 2, 1}, 16};
const Mask gauss5x5 = {
    5, {2, 7, 12, 7, 2, 7, 31, 52, 31, 7, 12, 52, 127, 52, 12, 7, 31, 52, 31, 7, 2, 7, 12, 7, 2}, 571};
const Mask hipass3x3 = {3, {-1, -1, -1, -1, 8, -1, -1, -1, -1}};
const Mask hipass5x5 = {
    5, {-1, -1, -1, -1, -1, -1, -1, -1, -1, -1, -1, -1, 24, -1, -1, -1, -1, -1, -1, -1, -1, -1, -1, -1, -1}};
const Mask laplace5x5 = {
    5, {-1, -3, -4, -3, -1, -3, 0, 6, 0, -3, -4, 6, 20, 6, -4, -3, 0, 6, 0, -3, -1, -3, -4, -3, -1}};
// The horizontal masks take the lower row minus the upper one, the vertical masks the left column
// minus the right one. The float models below keep these signs.
const Mask prewittHoriz = {3, {-1, -1, -1, 0, 0, 0, 1, 1, 1}};
const Mask prewittVert = {3, {1, 0, -1, 1, 0, -1, 1, 0, -1}};
const Mask sobelHoriz = {3, {-1, -2, -1, 0, 0, 0, 1, 2, 1}};
const Mask sobelVert = {3, {1, 0, -1, 2, 0, -2, 1, 0, -1}};

template <class S, class D = S>
void expectWeighed(const Mask& mask, Layout layout, auto filter,
                   const std::vector<RegionSize>& sizes = imageSizes({{2100, 1}})) {
    const int radius = mask.side / 2;
    Given<S, D> given = {.layout = layout, .border = {radius, radius, radius, radius}, .sizes = sizes};
    if (std::is_same_v<D, int16_t>) {
        given.oddSteps = OddSteps::roundedDownAtMx;
    }
    // Results don't depend on the rounding mode.
    auto call = [&](const S* src, int32_t srcStep, D* dst, int32_t dstStep, RegionSize size) {
        // Rounding up stands in for a caller's own mode. The filter must round to the nearest all
        // the same and leave the mode as it found it. Nearest is restored before returning, since
        // the model's std::nearbyint follows the mode too.
        _MM_SET_ROUNDING_MODE(_MM_ROUND_UP);
        const StatusCode status = filter(src, srcStep, dst, dstStep, size);
        EXPECT_EQ(_MM_GET_ROUNDING_MODE(), _MM_ROUND_UP);
        _MM_SET_ROUNDING_MODE(_MM_ROUND_NEAREST);
        return status;
    };
    expectImage<S, D>(given, call, [&](auto src, int x, int y, int c) {
        // A double holds these sums of 8-bit and 16-bit pixels exactly, so the order of additions
        // doesn't matter here.
        double sum = 0;
        const int* weight = mask.weights.data();
        for (int dy = -radius; dy <= radius; ++dy) {
            for (int dx = -radius; dx <= radius; ++dx) {
                // dy runs outside and dx inside, which matches weights stored row by row.
                sum += *weight++ * src(x + dx, y + dy, c);
            }
        }
        // Ties go to the even number: with gauss3x3 a sum of 24 is 1.5 and gives 2, and a sum of
        // 40 is 2.5 and gives 2 as well.
        sum = std::nearbyint(sum / mask.divisor);
        using Limits = std::numeric_limits<D>;
        // Results of the pixel's own size saturate: hipass3x3 on a lone 255 among zeros makes
        // 2040, stored as 255 in a byte. Wider results keep their low 16 bits instead: the 5x5
        // smoothing mask adds up to 256, so an area of 255 makes 65280, which is -256 as int16_t.
        return sizeof(S) < sizeof(D) ? D(int(sum)) // which may take the sign's bit
                                     : D(std::clamp<double>(sum, Limits::min(), Limits::max()));
    });
}

// Runs one mask through four exports, which must come in this order: bytes, then 16-bit pixels,
// each with C1 before AC4.
void expectWeighed(const Mask& mask, auto on8u, auto on8uAC4, auto on16s, auto on16sAC4) {
    expectWeighed<uint8_t>(mask, C1, on8u);
    expectWeighed<uint8_t>(mask, AC4, on8uAC4);
    expectWeighed<int16_t>(mask, C1, on16s);
    expectWeighed<int16_t>(mask, AC4, on16sAC4);
}

TEST(FixedFilters, weighIntegersExactly) {
    auto expectMasks = [](const Mask& mask3x3, const Mask& mask5x5, auto... filters) {
        // The pack expands to four filters with their mask size bound, which selects the overload
        // of expectWeighed that takes four functions.
        expectWeighed(mask3x3, with(filters, 33)...);
        expectWeighed(mask5x5, with(filters, 55)...);
    };
    expectMasks(gauss3x3, gauss5x5, vekiFilterGauss_8u_C1R, vekiFilterGauss_8u_AC4R, vekiFilterGauss_16s_C1R,
                vekiFilterGauss_16s_AC4R);
    expectMasks(hipass3x3, hipass5x5, vekiFilterHipass_8u_C1R, vekiFilterHipass_8u_AC4R,
                vekiFilterHipass_16s_C1R, vekiFilterHipass_16s_AC4R);
    // Laplace and hipass share their 3x3 mask and differ only at 5x5.
    expectMasks(hipass3x3, laplace5x5, vekiFilterLaplace_8u_C1R, vekiFilterLaplace_8u_AC4R,
                vekiFilterLaplace_16s_C1R, vekiFilterLaplace_16s_AC4R);
    expectWeighed<uint16_t>(gauss3x3, C1, with(vekiFilterGauss_16u_C1R, 33));
    expectWeighed<uint16_t>(gauss5x5, C1, with(vekiFilterGauss_16u_C1R, 55));

    expectWeighed(prewittHoriz, vekiFilterPrewittHoriz_8u_C1R, vekiFilterPrewittHoriz_8u_AC4R,
                  vekiFilterPrewittHoriz_16s_C1R, vekiFilterPrewittHoriz_16s_AC4R);
    expectWeighed(prewittVert, vekiFilterPrewittVert_8u_C1R, vekiFilterPrewittVert_8u_AC4R,
                  vekiFilterPrewittVert_16s_C1R, vekiFilterPrewittVert_16s_AC4R);
    expectWeighed(sobelHoriz, vekiFilterSobelHoriz_8u_C1R, vekiFilterSobelHoriz_8u_AC4R,
                  vekiFilterSobelHoriz_16s_C1R, vekiFilterSobelHoriz_16s_AC4R);
    expectWeighed(sobelVert, vekiFilterSobelVert_8u_C1R, vekiFilterSobelVert_8u_AC4R,
                  vekiFilterSobelVert_16s_C1R, vekiFilterSobelVert_16s_AC4R);
}

// ---- What no export reaches -------------------------------------------------------------------------------

const Mask lowpass3x3 = {3, std::vector<int>(9, 1), 9}, lowpass5x5 = {5, std::vector<int>(25, 1), 25};
// The weights add up to 8, the divisor, so even areas stay unchanged. A lone 10 among zeros
// becomes 160 / 8 = 20.
const Mask sharpen3x3 = {3, {-1, -1, -1, -1, 16, -1, -1, -1, -1}, 8};

// Calls expect(mask, member) for the filters that every layout has.
template <class T>
void forEachMean(auto expect) {
    using Means = MeansOf<T>;
    expect(gauss3x3, &Means::gauss3x3);
    expect(gauss5x5, &Means::gauss5x5);
    expect(lowpass3x3, &Means::lowpass3x3);
    expect(lowpass5x5, &Means::lowpass5x5);
}
template <class T>
void forEachDifference(auto expect) {
    using Differences = DifferencesOf<T>;
    expect(hipass3x3, &Differences::hipass3x3);
    expect(hipass5x5, &Differences::hipass5x5);
    expect(laplace5x5, &Differences::laplace5x5);
    expect(sharpen3x3, &Differences::sharpen3x3);
    expect(prewittHoriz, &Differences::prewittHoriz);
    expect(prewittVert, &Differences::prewittVert);
    expect(sobelHoriz, &Differences::sobelHoriz);
    expect(sobelVert, &Differences::sobelVert);
}

const std::vector<RegionSize> fewSizes = {{1, 1}, {2, 2}, {13, 5}, {700, 2}};

TEST(FixedFilters, weighEveryTypeAndLayout) {
    // T and Group are both deduced from the member pointer, whose type names the struct that
    // declares the member. So one lambda serves the means and the differences of each pixel type.
    auto expect = []<class T, class Group>(const Mask& mask, Layouts<T> Group::*filter) {
        forEachLayout(fixedFilterKernels, filter, [&](Layout layout, auto function) {
            expectWeighed<T>(mask, layout, function, fewSizes);
        });
    };
    forEachMean<uint8_t>(expect);
    forEachMean<int16_t>(expect);
    forEachMean<uint16_t>(expect);
    forEachDifference<uint8_t>(expect);
    forEachDifference<int16_t>(expect);
}

// Every weight is the product of its row's and its column's factor. Both lists must be equally
// long, since the side is taken from down alone. {-1, 0, 1} down and {3, 10, 3} along make the
// rows -3 -10 -3, 0 0 0 and 3 10 3.
Mask product(const std::vector<int>& down, const std::vector<int>& along) {
    Mask mask = {int(down.size()), {}};
    for (int a : down) {
        for (int b : along) {
            mask.weights.push_back(a * b);
        }
    }
    return mask;
}

// Calls expect(member, mask) for the derivatives that bytes and floats have.
template <class S, class D>
void forEachDerivative(auto expect) {
    using Narrow = DerivativesOf<S, D>;
    expect(&Narrow::scharrHoriz, product({-1, 0, 1}, {3, 10, 3}));
    expect(&Narrow::scharrVert, product({3, 10, 3}, {-1, 0, 1}));
    expect(&Narrow::secondHoriz3x3, product({1, -2, 1}, {1, 2, 1}));
    expect(&Narrow::secondVert3x3, product({1, 2, 1}, {1, -2, 1}));
}

// Calls expect(member, down, along) with the weights down the columns and along the rows.
template <class S, class D>
void forEachWideDerivative(auto expect) {
    // first and negativeFirst differ in sign because horizontal derivatives take lower rows minus
    // upper ones, and vertical ones take left columns minus right ones.
    const std::vector<int> smooth = {1, 4, 6, 4, 1}, first = {1, 2, 0, -2, -1},
                           negativeFirst = {-1, -2, 0, 2, 1}, second = {1, 0, -2, 0, 1};
    using Wide = WideDerivativesOf<S, D>;
    expect(&Wide::firstHoriz5x5, negativeFirst, smooth);
    expect(&Wide::firstVert5x5, smooth, first);
    expect(&Wide::secondHoriz5x5, second, smooth);
    expect(&Wide::secondVert5x5, smooth, second);
    expect(&Wide::cross5x5, negativeFirst, first);
    expect(&Wide::firstHorizSecondVert5x5, negativeFirst, second);
    expect(&Wide::secondHorizFirstVert5x5, second, first);
    expect(&Wide::secondHorizSecondVert5x5, second, second);
    expect(&Wide::smooth5x5, smooth, smooth);
}

template <class S>
void expectDerivatives() {
    auto expect = []<class Group>(ImageFunction<S, int16_t> Group::*filter, const Mask& mask) {
        // The parameter type of the inner lambda tells kernelOf which group of filters to fetch
        // the member from.
        auto function = kernelOf(fixedFilterKernels, [=](const Group& filters) { return filters.*filter; });
        expectWeighed<S, int16_t>(mask, C1, function, fewSizes);
    };
    forEachDerivative<S, int16_t>(expect);
    // Integer sums don't depend on the order, so the two lists can be multiplied out to one mask.
    // The float test below keeps them apart.
    forEachWideDerivative<S, int16_t>(
        [&](auto filter, auto& down, auto& along) { expect(filter, product(down, along)); });
    using Wide = WideDifferencesOf<S>;
    expect(&Wide::laplace3x3, hipass3x3);
    expect(&Wide::laplace5x5, laplace5x5);
    expect(&Wide::prewittVert, prewittVert);
    expect(&Wide::sobelHoriz, sobelHoriz);
    expect(&Wide::sobelVert, sobelVert);
    expect(&Wide::cross3x3, product({-1, 0, 1}, {1, 0, -1}));
}

TEST(FixedFilters, derivativesOfBytes) {
    expectDerivatives<uint8_t>();
    expectDerivatives<int8_t>();
}

// ---- Floats -----------------------------------------------------------------------------------------------

// A pixel with sums of its neighbourhood. Results are given to the bit, so the order of the additions counts:
// the baseline adds along the rows first, the other levels down the columns.
struct Neighbourhood {
    // Held by reference, so a Neighbourhood must not outlive the model call that receives the
    // image.
    const Image<float>& src;
    int x, y, c = 0;
    // Read anew for each object, so the model follows the level under test.
    bool baseline = currentLevel() == levelMx;

    float at(int dx, int dy) const { return src(x + dx, y + dy, c); }

    float row111(int dy) const { return (at(-1, dy) + at(0, dy)) + at(1, dy); }
    // The middle pixel is added twice, not doubled first. With 2^24 on the left, 1 in the middle
    // and 0 on the right this stays 2^24, as each 1 is rounded away, while 2^24 + 2 * 1 would be
    // exact.
    float row121(int dy) const { return ((at(-1, dy) + at(0, dy)) + at(0, dy)) + at(1, dy); }
    float rowDifference(int dy) const { return at(-1, dy) - at(1, dy); }

    float column111(int dx) const { return (at(dx, -1) + at(dx, 0)) + at(dx, 1); }
    float column121(int dx) const {
        // Columns are counted from the one left of the image, so there are width + 2 of them, and
        // those in full groups of eight are added in another order than the rest. A width of 13
        // has 15 columns, of which the first eight are x + dx from -1 to 6.
        const bool inOctet = x + dx + 1 < (src.size.width + 2) / 8 * 8;
        // The order within these groups also depends on the addresses: the row above must start at
        // a multiple of 4, the step must be one too, and the row below must start at a multiple of
        // 16.
        const bool aligned = uintptr_t(src.at(-1, y - 1)) % 4 == 0 && src.step % 4 == 0 &&
                             uintptr_t(src.at(-1, y + 1)) % 16 == 0;
        return inOctet && !aligned ? (at(dx, -1) + 2 * at(dx, 0)) + at(dx, 1)
                                   : (at(dx, -1) + at(dx, 1)) + 2 * at(dx, 0);
    }
    float columnDifference(int dx) const { return at(dx, 1) - at(dx, -1); }

    float sum121(float left, float middle, float right) const {
        // Pixels in full groups of four add left to right, those behind them add the outer columns
        // first. With a width of 13 this is the last pixel alone.
        const bool inQuad = x < src.size.width / 4 * 4;
        return inQuad ? (left + 2 * middle) + right : (left + right) + 2 * middle;
    }
};

// The model is a plain function pointer, so the lambdas passed here can't capture anything.
void expectFloats(int radius, auto filter, float (*model)(const Neighbourhood&)) {
    // The second round has nothing but negative zeros. It shows where a sum starts from or adds a
    // positive zero, as -0 + 0 is +0 while -0 + -0 stays -0.
    for (const std::vector<float>& values : {std::vector<float>(), {-0.f}}) {
        expectImage<float>({.border = {radius, radius, radius, radius},
                            .oddSteps = OddSteps::roundedDownAtMx,
                            .values = values},
                           filter, [&](auto src, int x, int y, int) {
                               return model({src, x, y});
                           });
    }
}

TEST(FixedFilters, addFloatsInOrder) {
    expectFloats(1, with(vekiFilterGauss_32f_C1R, 33), [](auto& p) {
        // The baseline adds the outer rows first and then the middle row twice. Multiplying by
        // 0.0625 is the division by 16.
        return 0.0625f * (p.baseline ? ((p.row121(-1) + p.row121(1)) + p.row121(0)) + p.row121(0)
                                     : p.sum121(p.column121(-1), p.column121(0), p.column121(1)));
    });
    for (auto filter : {vekiFilterHipass_32f_C1R, vekiFilterLaplace_32f_C1R}) {
        expectFloats(1, with(filter, 33), [](auto& p) {
            // Nine times the pixel less all nine pixels, itself included, makes the mask's weight
            // of 8. The other levels subtract columns where the baseline subtracts rows.
            return p.baseline ? ((9 * p.at(0, 0) - p.row111(-1)) - p.row111(0)) - p.row111(1)
                              : ((9 * p.at(0, 0) - p.column111(-1)) - p.column111(0)) - p.column111(1);
        });
    }
    expectFloats(1, vekiFilterPrewittHoriz_32f_C1R, [](auto& p) {
        // The baseline adds up two rows and subtracts them; the other levels subtract within each
        // column and add the three differences. In exact arithmetic both are the same.
        return p.baseline ? p.row111(1) - p.row111(-1)
                          : (p.columnDifference(-1) + p.columnDifference(0)) + p.columnDifference(1);
    });
    expectFloats(1, vekiFilterPrewittVert_32f_C1R, [](auto& p) {
        return p.baseline ? (p.rowDifference(-1) + p.rowDifference(0)) + p.rowDifference(1)
                          : p.column111(-1) - p.column111(1);
    });
    expectFloats(1, vekiFilterSobelHoriz_32f_C1R, [](auto& p) {
        return p.baseline ? p.row121(1) - p.row121(-1)
                          : p.sum121(p.columnDifference(-1), p.columnDifference(0), p.columnDifference(1));
    });
    expectFloats(1, vekiFilterSobelVert_32f_C1R, [](auto& p) {
        return p.baseline
                   ? ((p.rowDifference(-1) + p.rowDifference(1)) + p.rowDifference(0)) + p.rowDifference(0)
                   : p.column121(-1) - p.column121(1);
    });
}

// The sums of a row's five pixels.
float gaussRow(const Neighbourhood& p, int dy) {
    // The row is picked by its distance from the middle row, and the three weights belong to the
    // outer, inner and middle pixels.
    static constexpr float weights[][3] = {{12, 52, 127}, {7, 31, 52}, {2, 7, 12}};
    const float *w = weights[std::abs(dy)], l2 = p.at(-2, dy), l1 = p.at(-1, dy), c = p.at(0, dy),
                r1 = p.at(1, dy), r2 = p.at(2, dy);
    if (p.baseline) {
        // The baseline divides each weight by 571 beforehand, so each quotient is rounded by
        // itself. The other levels leave the division to the caller, who multiplies the finished
        // sum by 1 / 571.
        return w[0] / 571 * l2 + w[1] / 571 * l1 + w[2] / 571 * c + w[1] / 571 * r1 + w[0] / 571 * r2;
    }
    // Adding +0 turns a -0 into +0 and changes no other value.
    const float inner =
        p.src.layout.channels == 4 ? l1 + r1 : (l1 + r1) + 0.f; // zeros keep their sign or don't
    return (w[0] * (l2 + r2) + w[1] * inner) + w[2] * c;
}

float laplaceRow(const Neighbourhood& p, int dy) {
    const float l2 = p.at(-2, dy), l1 = p.at(-1, dy), c = p.at(0, dy), r1 = p.at(1, dy), r2 = p.at(2, dy);
    // 0 - v gives +0 for a zero of either sign, where -v would turn +0 into -0. The baseline's
    // formulas below do use the minus sign.
    const float o = 0 - (l2 + r2), i = 3 * (l1 + r1);
    const int channels = p.src.layout.channels;
    auto fourfold = [=](float v) { return channels == 1 ? 4 * v : v + 3 * v; };
    switch (std::abs(dy)) {
    case 2:
        return p.baseline      ? -l2 - 3 * l1 - 4 * c - 3 * r1 - r2
               : channels == 4 ? ((o - i) - c) - 3 * c
                               : (o - i) - fourfold(c);
    case 1:
        return p.baseline ? 6 * c - 3 * l2 - 3 * r2 : 3 * o + 2 * (3 * c);
    default:
        // The terms add up to the mask's middle row: 4 * o is -4 for the outer pixels, 2 * i is 6
        // for the inner ones, and 2 * 4c + 4 * 3c is 20 for the middle one.
        return p.baseline ? 20 * c - 4 * l2 + 6 * l1 + 6 * r1 - 4 * r2
                          : (fourfold(o) + 2 * i) + (channels == 4 ? 20 * c : 2 * fourfold(c) + 4 * (3 * c));
    }
}

// Adds from the top row down, for any function that sums up a single row.
float sumOfRows(float (*row)(const Neighbourhood&, int), const Neighbourhood& p) {
    return (((row(p, -2) + row(p, -1)) + row(p, 0)) + row(p, 1)) + row(p, 2);
}

TEST(FixedFilters, addFloatsOfFiveRowsInOrder) {
    // The baseline's weights already contain the division by 571, so its sum is left as it is.
    expectFloats(2, with(vekiFilterGauss_32f_C1R, 55),
                 [](auto& p) { return sumOfRows(gaussRow, p) * (p.baseline ? 1 : 1 / 571.f); });
    expectFloats(2, with(vekiFilterLaplace_32f_C1R, 55), [](auto& p) { return sumOfRows(laplaceRow, p); });
}

// The sums run down the image, at the baseline along the rows too, and keep the rounding errors of all
// before.
TEST(FixedFilters, hipassOfFloatsKeepsRunningSums) {
    Given<float> given = {.border = {2, 2, 2, 2}, .oddSteps = OddSteps::roundedDownAtMx};
    // An infinity would never leave a running sum: subtracting it again gives NaN, which then
    // stays down the whole column.
    given.values = finiteValues<float>();
    // A model with src and dst computes the whole image at once, which running sums need, since
    // each row builds on the one before.
    expectImage<float>(given, with(vekiFilterHipass_32f_C1R, 55), [](auto src, auto dst) {
        const bool baseline = currentLevel() == levelMx;
        const int width = src.size.width;
        // rows[0] is image row -2, so rows[y - 1] is row y - 3, which leaves the sum, and rows[y +
        // 4] is row y + 2, which enters it.
        std::vector<std::vector<float>> rows; // pixels, or sums of five of them
        for (int y = -2; y < src.size.height + 2; ++y) {
            std::vector<float>& row = rows.emplace_back();
            // The baseline stores one sum of five pixels per result. The other levels store the
            // pixels themselves with two more on either side, so their entry x is column x - 2.
            for (int x = baseline ? 0 : -2; x < (baseline ? width : width + 2); ++x) {
                row.push_back(!baseline ? src(x, y)
                              : x == 0  ? (((src(-2, y) + src(-1, y)) + src(0, y)) + src(1, y)) + src(2, y)
                                        : (row.back() - src(x - 3, y)) + src(x + 2, y));
            }
        }
        std::vector<float> s(rows[0].size());
        for (int y = 0; y < src.size.height; ++y) {
            for (size_t i = 0; i < s.size(); ++i) {
                // What rounding has lost isn't recovered: 2^24 + 1 gives 2^24, and taking 2^24
                // away again leaves 0, not 1. Adding up five rows afresh for each y would
                // therefore give other bits.
                s[i] = y == 0 ? (((rows[0][i] + rows[1][i]) + rows[2][i]) + rows[3][i]) + rows[4][i]
                              : (s[i] - rows[y - 1][i]) + rows[y + 4][i];
            }
            for (int x = 0; x < width; ++x) {
                // The baseline's s[x] covers all 25 pixels already. At the other levels s[x] to
                // s[x + 4] are the columns from x - 2 to x + 2, bracketed differently in full
                // groups of four than behind them.
                const float all = baseline ? s[x]
                                  : x < width / 4 * 4
                                      ? ((s[x] + s[x + 4]) + (s[x + 1] + s[x + 2])) + s[x + 3]
                                      : (((s[x] + s[x + 1]) + s[x + 2]) + s[x + 3]) + s[x + 4];
                // The sum of 25 contains the pixel itself, so 25 times the pixel leaves the mask's
                // weight of 24.
                dst.set(x, y, 0, 25 * src(x, y) - all);
            }
        }
    });
}

// ---- Floats that no export reaches ------------------------------------------------------------------------

Given<float> floatsIn(Layout layout, int radius) {
    return {.layout = layout,
            .border = {radius, radius, radius, radius},
            .sizes = imageSizes(),
            .values = finiteValues<float>(),
            .lowestLevel = levelM7};
}

void expectWeighedFloats(const Mask& mask, Layout layout, auto function) {
    Given<float> given = floatsIn(layout, mask.side / 2);
    given.values.clear(); // running sums keep what large values leave, so all are of a size
    for (int i = 0; i < 997; ++i) {
        given.values.push_back(float(i * i % 997) / 64);
    }
    // The model adds in double and in mask order, so results are only compared within an error.
    // The tests further down check the exact order.
    given.error = 1e-5;
    expectImage<float>(given, function, [&](auto src, int x, int y, int c) {
        double sum = 0;
        // i counts through the mask row by row: with side 5, i = 7 is column 2 of row 1, the pixel
        // at offset 0, -1.
        for (int i = 0; i < int(mask.weights.size()); ++i) {
            sum += mask.weights[i] *
                   src(x + i % mask.side - mask.side / 2, y + i / mask.side - mask.side / 2, c);
        }
        return float(sum / mask.divisor);
    });
}

TEST(FixedFilters, weighFloatsInEveryLayout) {
    auto expect = []<class Group>(const Mask& mask, Layouts<float> Group::*filter) {
        forEachLayout(fixedFilterKernels32f, filter,
                      [&](Layout layout, auto function) { expectWeighedFloats(mask, layout, function); });
    };
    forEachMean<float>(expect);
    forEachDifference<float>(expect);
    forEachDerivative<float, float>([]<class Group>(ImageFunction<float, float> Group::*filter,
                                                    const Mask& mask) {
        expectWeighedFloats(mask, C1,
                            kernelOf(fixedFilterKernels32f, [=](const Group& all) { return all.*filter; }));
    });
}

// Five neighbours with weights that are the same on both sides, or opposite.
float sumOfFive(const std::vector<int>& weights, float a, float b, float c, float d, float e) {
    // This is 1 for lists that read the same from both ends and -1 for those that change sign, as
    // {1, 2, 0, -2, -1} does. The first weight must not be 0, and the middle one is 0 where the
    // sign changes.
    const int side = weights[4] / weights[0];
    return (weights[1] * (b + side * d) + weights[2] * c) + weights[0] * (a + side * e);
}

TEST(FixedFilters, addFloatsOfWideDerivativesInOrder) {
    forEachWideDerivative<float, float>([](auto filter, auto& down, auto& along) {
        using Group = WideDerivativesOf<float, float>;
        auto function = kernelOf(fixedFilterKernels32f, [=](const Group& all) { return all.*filter; });
        expectImage<float>(floatsIn(C1, 2), function, [&](auto src, int x, int y, int) {
            // Each row is summed along first, then the five sums go down through the same
            // function, so both directions add the inner pair, the middle and the outer pair in
            // that order.
            auto row = [&](int dy) {
                return sumOfFive(along, src(x - 2, y + dy), src(x - 1, y + dy), src(x, y + dy),
                                 src(x + 1, y + dy), src(x + 2, y + dy));
            };
            return sumOfFive(down, row(-2), row(-1), row(0), row(1), row(2));
        });
    });
}

// What three columns' sums and a multiple of the pixel make together, bracket by bracket.
float inOrder(char order, float l, float m, float r, float p) {
    // The letters up to c add three columns, d to f count the middle one twice, and from g on the
    // columns are subtracted from p. With columns 1, 2 and 3, f makes 3 + 5 = 8, as do d and e.
    // The letter k has no case of its own and takes the default.
    switch (order) {
    case 'a':
        return (l + m) + r;
    case 'b':
        return l + (m + r);
    case 'c':
        return (l + r) + m;
    case 'd':
        return (l + 2 * m) + r;
    case 'e':
        return (l + r) + 2 * m;
    case 'f':
        return (l + m) + (m + r);
    case 'g':
        return ((p - l) - m) - r;
    case 'h':
        return (p - (l + m)) - r;
    case 'i':
        return (p - l) - (m + r);
    case 'j':
        return p - ((l + m) + r);
    default:
        return p - (l + (m + r));
    }
}

TEST(FixedFilters, addFloatsOfEveryLayoutInOrder) {
    using Means = MeansOf<float>;
    using Differences = DifferencesOf<float>;
    constexpr float sum[] = {1, 1, 1}, difference[] = {-1, 0, 1};
    // Orders for the first and second half of eight elements, for four behind them, and for the rest.
    auto expect = [&](auto filter, const float* down, float multiple, float scale, const char* c3,
                      const char* c4, const char* ac4) {
        forEachLayout(fixedFilterKernels32f, filter, [&](Layout layout, auto function) {
            const char* orders = layout == C3 ? c3 : layout == C4 ? c4 : ac4;
            if (layout == C1) {
                return; // as the exports'
            }
            expectImage<float>(floatsIn(layout, 1), function, [&](auto src, int x, int y, int c) {
                auto column = [&](int dx) {
                    return (down[0] * src(x + dx, y - 1, c) + down[1] * src(x + dx, y, c)) +
                           down[2] * src(x + dx, y + 1, c);
                };
                // i counts elements, not pixels, with the channels of a row side by side. Five
                // pixels of three channels are 15 elements: 0 to 3 use the first letter, 4 to 7
                // the second, 8 to 11 the third and 12 to 14 the fourth. With four channels the
                // count is a multiple of 4, so three letters suffice.
                const int i = x * layout.channels + c, count = src.size.width * layout.channels;
                const int place = i < count / 8 * 8 ? i / 4 % 2 : i < count / 4 * 4 ? 2 : 3;
                return inOrder(orders[place], column(-1), column(0), column(1), multiple * src(x, y, c)) *
                       scale;
            });
        });
    };
    expect(&Means::lowpass3x3, sum, 0, 1 / 9.f, "aaaa", "bac", "bac");
    expect(&Differences::prewittHoriz, difference, 0, 1, "aaaa", "bac", "bac");
    expect(&Differences::sobelHoriz, difference, 0, 1, "ddde", "fff", "fff");
    // As all nine pixels are subtracted, the multiple is one more than the mask's middle weight: 9
    // for 8, and 17 for 16.
    expect(&Differences::hipass3x3, sum, 9, 1, "hgjg", "kjj", "ihj");
    expect(&Differences::sharpen3x3, sum, 17, 0.125f, "hgjg", "kjj", "ihj");
}

TEST(FixedFilters, addFloatsOfFiveRowsOfEveryLayoutInOrder) {
    auto expectRows = [](auto filter, auto row, float scale) {
        forEachLayout(fixedFilterKernels32f, filter, [&](Layout layout, auto function) {
            Given<float> given = floatsIn(layout, 2);
            // The list copies given.values before the loop starts, so overwriting them inside
            // doesn't disturb the second round.
            for (const std::vector<float>& values : {given.values, {-0.f}}) {
                given.values = values;
                expectImage<float>(given, function, [=](auto src, int x, int y, int c) {
                    return sumOfRows(row, {src, x, y, c}) * scale;
                });
            }
        });
    };
    expectRows(&MeansOf<float>::gauss5x5, gaussRow, 1 / 571.f);
    expectRows(&DifferencesOf<float>::laplace5x5, laplaceRow, 1);

    // Running sums of columns, of which five are added up: with four channels these run along the row too.
    auto expectPlain = [](auto filter, float multiple, float scale) {
        forEachLayout(fixedFilterKernels32f, filter, [&](Layout layout, auto function) {
            if (layout == C1) {
                return; // as the exports'
            }
            expectImage<float>(floatsIn(layout, 2), function, [=](auto src, auto dst) {
                const int next = layout.channels, count = src.size.width * next;
                // s holds the column sums of two pixels on either side as well, so s[i] belongs to
                // pixel i / next - 2, and the five sums for element i lie next elements apart.
                std::vector<float> s(count + 4 * next), all(count);
                for (int y = 0; y < src.size.height; ++y) {
                    for (int i = 0; i < int(s.size()); ++i) {
                        auto at = [&](int row) { return src(i / next - 2, row, i % next); };
                        // Below the first row, row y - 3 leaves the sum and row y + 2 enters it,
                        // in this order.
                        s[i] = y == 0 ? (((at(-2) + at(-1)) + at(0)) + at(1)) + at(2)
                                      : (s[i] - at(y - 3)) + at(y + 2);
                    }
                    for (int i = 0; i < count; ++i) {
                        const float *p = &s[i], l2 = p[0], l1 = p[next], m = p[2 * next], r1 = p[3 * next],
                                    r2 = p[4 * next];
                        const bool inOctet = i < count / 8 * 8, inQuad = !inOctet && i < count / 4 * 4;
                        // Tells whether the three left sums are added in turn or with the middle
                        // one second. Of 15 elements, 4 to 7 and 12 to 14 go in turn, but 0 to 3
                        // and 8 to 11 don't. Behind the groups it depends on whether a group of
                        // four came before: of 9 elements, the last isn't added in turn.
                        const bool inTurn = inOctet ? i / 4 % 2 : !inQuad && count % 8 >= 4;
                        const float left = inTurn ? (l2 + l1) + m : (l2 + m) + l1;
                        // With four channels only the first pixel adds up five sums. Later ones
                        // take the same channel of the pixel before, drop its leftmost sum and add
                        // the new rightmost, so rounding errors pass along the row and elements
                        // must be computed from left to right.
                        all[i] = next == 3 ? (inOctet ? (left + r1) + r2 : (left + r2) + r1)
                                 : i < 4   ? (((l2 + l1) + m) + r1) + r2
                                           : (all[i - 4] - s[i - 4]) + r2;
                        // A channel beyond layout.used is summed like the others but not expected
                        // in the result.
                        if (i % next < layout.used) {
                            const float pixel = multiple * src(i / next, y, i % next);
                            dst.set(i / next, y, i % next, (multiple ? pixel - all[i] : all[i]) * scale);
                        }
                    }
                }
            });
        });
    };
    expectPlain(&MeansOf<float>::lowpass5x5, 0, 0.04f);
    expectPlain(&DifferencesOf<float>::hipass5x5, 25, 1);
}

// ---- Errors -----------------------------------------------------------------------------------------------

TEST(FixedFilters, checkArguments) {
    constexpr RegionSize none = {0, 1}, one = {1, 1};
    for (auto filter : {vekiFilterGauss_8u_C1R, vekiFilterHipass_8u_AC4R, vekiFilterLaplace_8u_C1R}) {
        // The rows show the order of the checks: pointers, size, steps and last the mask size.
        // Each call has a mistake that a later check would report too, down to the unknown mask
        // sizes 35 and 0.
        expectErrors(filter, {{vekStsNullPtrErr, anySrc, 0, nullptr, 0, none, 35},
                              {vekStsSizeErr, anySrc, 0, anyDst, 1, none, 35},
                              {vekStsStepErr, anySrc, 1, anyDst, 0, one, 35},
                              {vekStsMaskSizeErr, anySrc, 1, anyDst, 1, one, 35},
                              {vekStsMaskSizeErr, anySrc, 1, anyDst, 1, one, 0}});
    }
    expectErrors(vekiFilterSobelVert_32f_C1R, {{vekStsNullPtrErr, nullptr, 0, anyDst, 0, none},
                                               {vekStsSizeErr, anySrc, 0, anyDst, 0, none},
                                               {vekStsStepErr, anySrc, 0, anyDst, 4, one}});
}

TEST(FixedFilters, refuseRowsWithTooLargeSums) {
    // The largest step exceeds the byte length of the rows that expect vekStsMemAllocErr, so those
    // calls get past the check of the steps.
    constexpr int32_t step = INT32_MAX;
    expectErrors(vekiFilterSobelVert_8u_C1R,
                 {{vekStsMemAllocErr, anySrc, step, anyDst, step, {(1 << 30) - 31, 1}}});
    expectErrors(vekiFilterPrewittHoriz_8u_C1R,
                 {{vekStsMemAllocErr, anySrc, step, anyDst, step, {(1 << 29) - 47, 1}}});
    expectErrors(vekiFilterLaplace_8u_C1R,
                 {{vekStsMemAllocErr, anySrc, step, anyDst, step, {89478481, 1}, 55}});
    // The mask size is looked at before memory: an even longer row with the unknown mask 35 gets
    // the mask's error.
    expectErrors(vekiFilterGauss_16s_AC4R,
                 {{vekStsMemAllocErr, anySrc, step, anyDst, step, {14913081, 1}, 55},
                  {vekStsMaskSizeErr, anySrc, step, anyDst, step, {1 << 30, 1}, 35}});
}

TEST(FixedFilters, withoutMemory) {
    // Has to stay in scope for all calls below, so it is a named object and not a temporary.
    const EmptyHeap emptyHeap;
    for (auto filter : {vekiFilterGauss_32f_C1R, vekiFilterHipass_32f_C1R}) {
        expectErrors(filter, {{vekStsMemAllocErr, anySrc, 4, anyDst, 4, {1, 1}, 55}});
        // The baseline needs none.
        expectImage<float>({.sizes = {{1, 1}}, .status = vekStsMemAllocErr, .lowestLevel = levelM7},
                           with(filter, 33), [](auto, auto) {});
    }
}

} // namespace
