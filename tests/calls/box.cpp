/*
 * Puts box filters of bytes, words and floats into the table, with the anchor in the middle of the
 * mask. The widest, 17x17, reads 8 pixels beyond the region, within the 50 of Workspace::border.
 */
#include "calls.h"

// The three masks share one export, so as() has to tell their lines apart.
CALL(vekiFilterBox_8u_C1R, w.src8u, w.step8, w.dst8u, w.step8, w.size, {3, 3}, {1, 1}).as("3x3");
CALL(vekiFilterBox_8u_C1R, w.src8u, w.step8, w.dst8u, w.step8, w.size, {15, 15}, {7, 7}).as("15x15");
CALL(vekiFilterBox_8u_C1R, w.src8u, w.step8, w.dst8u, w.step8, w.size, {17, 17}, {8, 8}).as("17x17");
CALL(vekiFilterBox_8u_AC4R, w.src8u, 4 * w.step8, w.dst8u, 4 * w.step8, w.size, {5, 5}, {2, 2});
CALL(vekiFilterBox_16u_C1R, w.src16u, w.step16, w.dst16u, w.step16, w.size, {5, 5}, {2, 2});
CALL(vekiFilterBox_16s_C1R, w.src16s, w.step16, w.dst16s, w.step16, w.size, {5, 5}, {2, 2});
CALL(vekiFilterBox_16s_AC4R, w.src16s, 4 * w.step16, w.dst16s, 4 * w.step16, w.size, {5, 5}, {2, 2});
CALL(vekiFilterBox_32f_C1R, w.src32f, w.step32, w.dst32f, w.step32, w.size, {5, 5}, {2, 2});
