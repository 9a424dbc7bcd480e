/*
 * Lists lookups in tables, histograms, searches for minimum and maximum, and image moments. Tables
 * and levels are static, so pointers to them stay valid whenever a call runs. The moment calls
 * keep their state in w.object: one step allocates it, another fills it where the call itself
 * doesn't, and a last one frees it.
 */
#include "calls.h"

#include <array>
#include <numeric>

using namespace zelto;

static constexpr int32_t levels[] = {0, 30, 60, 90, 150, 220, 256},
                         values[] = {5, 50, 20, 100, 200, 150, 255};
// The channels share one array but start at its first, second and third element. So their lists
// have 7, 6 and 5 entries and all end at the last one.
static constexpr const int32_t *channelLevels[] = {levels, levels + 1, levels + 2},
                               *channelValues[] = {values, values + 1, values + 2};
static constexpr int32_t channelCounts[] = {7, 6, 5};

CALL(vekiLUT_8u_C1R, w.src8u, w.step8, w.dst8u, w.step8, w.size, values, levels, 7);
CALL(vekiLUT_8u_AC4R, w.src8u, 4 * w.step8, w.dst8u, 4 * w.step8, w.size, channelValues, channelLevels,
     channelCounts);
CALL(vekiLUT_8u_AC4IR, w.dst8u, 4 * w.step8, w.size, channelValues, channelLevels, channelCounts);
CALL(vekiLUT_16u_C1R, w.src16u, w.step16, w.dst16u, w.step16, w.size, values, levels, 7);
CALL(vekiLUT_Linear_8u_C1R, w.src8u, w.step8, w.dst8u, w.step8, w.size, values, levels, 7);
CALL(vekiLUT_Linear_8u_AC4R, w.src8u, 4 * w.step8, w.dst8u, 4 * w.step8, w.size, channelValues, channelLevels,
     channelCounts);
CALL(vekiLUT_Linear_8u_AC4IR, w.dst8u, 4 * w.step8, w.size, channelValues, channelLevels, channelCounts);
CALL(vekiLUT_Linear_16u_C1R, w.src16u, w.step16, w.dst16u, w.step16, w.size, values, levels, 7);

// 257 bounds enclose 256 bins of width 1, one for each 8-bit value: 255 falls between the last two
// bounds.
static const std::vector<int32_t> everyLevel = [] {
    std::vector<int32_t> all(257);
    std::iota(all.begin(), all.end(), 0);
    return all;
}();

CALL(vekiHistogramRange_8u_C1R, w.src8u, w.step8, w.size, w.dst32s, everyLevel.data(), 257);
// Seven levels enclose six bins, so histograms 16 elements apart don't overlap.
CALL(vekiHistogramRange_8u_AC4R, w.src8u, 4 * w.step8, w.size,
     std::array{w.dst32s, w.dst32s + 16, w.dst32s + 32}.data(), channelLevels, channelCounts);
CALL(vekiHistogramRange_16u_C1R, w.src16u, w.step16, w.size, w.dst32s, levels, 7);

// Black and white pixels would end the search early.
CALL(vekiMinMax_8u_C1R, w.dst8u, w.size.width, w.size, w.dst8u + w.len, w.dst8u + w.len + 1)
    .before(STEP(veksSet_8u, 7, w.dst8u, w.len));
// The rows have no gaps between them, so a single fill of 4 * w.len bytes covers the picture. The
// results go right behind it, three minima and then three maxima.
CALL(vekiMinMax_8u_AC4R, w.dst8u, 4 * w.size.width, w.size, w.dst8u + 4 * w.len, w.dst8u + 4 * w.len + 3)
    .before(STEP(veksSet_8u, 7, w.dst8u, 4 * w.len));

// A reference, so that the allocating step can store its pointer through &state(w).
static MomentState*& state(Workspace& w) {
    return reinterpret_cast<MomentState*&>(w.object);
}

// Defined above the calls that use them, because objects in one file are initialised from top to
// bottom.
static const Call makeState = STEP(vekiMomentInitAlloc_64f, &state(w), 0),
                  fillState = STEP(vekiMoments64f_32f_C1R, w.src32f, w.step32, w.size, state(w)),
                  freeState = STEP(vekiMomentFree_64f, state(w));
CALL(vekiMoments64f_32f_C1R, w.src32f, w.step32, w.size, state(w)).before(makeState).after(freeState);
CALL(vekiGetSpatialMoment_64f, state(w), 2, 1, 0, {-5, 7}, w.dst64f)
    .before(makeState)
    .before(fillState)
    .after(freeState);
