/*
 * Puts median filters into the table, from 3x3 up to 101x101, because their cost may depend on the
 * mask as well as on the element type. Anchors are in the middle, so a mask of side n reads n / 2
 * pixels beyond the region on each side.
 */
#include "calls.h"

CALL(vekiFilterMedian_8u_C1R, w.src8u, w.step8, w.dst8u, w.step8, w.size, {3, 3}, {1, 1}).as("3x3");
CALL(vekiFilterMedian_8u_C1R, w.src8u, w.step8, w.dst8u, w.step8, w.size, {5, 5}, {2, 2}).as("5x5");
CALL(vekiFilterMedian_8u_C1R, w.src8u, w.step8, w.dst8u, w.step8, w.size, {7, 7}, {3, 3}).as("7x7");
CALL(vekiFilterMedian_8u_C1R, w.src8u, w.step8, w.dst8u, w.step8, w.size, {11, 11}, {5, 5}).as("11x11");
CALL(vekiFilterMedian_8u_C1R, w.src8u, w.step8, w.dst8u, w.step8, w.size, {31, 31}, {15, 15}).as("31x31");
// The anchor {50, 50} makes this read 50 pixels outside the region, all that Workspace::border
// offers. A larger centred mask needs a larger border.
CALL(vekiFilterMedian_8u_C1R, w.src8u, w.step8, w.dst8u, w.step8, w.size, {101, 101}, {50, 50}).as("101x101");
CALL(vekiFilterMedian_16u_C1R, w.src16u, w.step16, w.dst16u, w.step16, w.size, {3, 3}, {1, 1}).as("3x3");
CALL(vekiFilterMedian_16u_C1R, w.src16u, w.step16, w.dst16u, w.step16, w.size, {5, 5}, {2, 2}).as("5x5");
CALL(vekiFilterMedian_16u_C1R, w.src16u, w.step16, w.dst16u, w.step16, w.size, {7, 7}, {3, 3}).as("7x7");
CALL(vekiFilterMedian_16s_C1R, w.src16s, w.step16, w.dst16s, w.step16, w.size, {3, 3}, {1, 1}).as("3x3");
CALL(vekiFilterMedian_16s_C1R, w.src16s, w.step16, w.dst16s, w.step16, w.size, {5, 5}, {2, 2}).as("5x5");
CALL(vekiFilterMedian_16s_C1R, w.src16s, w.step16, w.dst16s, w.step16, w.size, {7, 7}, {3, 3}).as("7x7");
CALL(vekiFilterMedian_16s_C1R, w.src16s, w.step16, w.dst16s, w.step16, w.size, {11, 11}, {5, 5}).as("11x11");
CALL(vekiFilterMedian_16s_C1R, w.src16s, w.step16, w.dst16s, w.step16, w.size, {31, 31}, {15, 15})
    .as("31x31");
CALL(vekiFilterMedian_16s_C1R, w.src16s, w.step16, w.dst16s, w.step16, w.size, {101, 101}, {50, 50})
    .as("101x101");
// The colour filters take one number for the mask, 33 or 55, and no anchor. Their pixels have four
// channels, hence four times the step.
CALL(vekiFilterMedianColor_8u_AC4R, w.src8u, 4 * w.step8, w.dst8u, 4 * w.step8, w.size, 33).as("3x3");
CALL(vekiFilterMedianColor_8u_AC4R, w.src8u, 4 * w.step8, w.dst8u, 4 * w.step8, w.size, 55).as("5x5");
CALL(vekiFilterMedianColor_16s_AC4R, w.src16s, 4 * w.step16, w.dst16s, 4 * w.step16, w.size, 33).as("3x3");
CALL(vekiFilterMedianColor_16s_AC4R, w.src16s, 4 * w.step16, w.dst16s, 4 * w.step16, w.size, 55).as("5x5");
