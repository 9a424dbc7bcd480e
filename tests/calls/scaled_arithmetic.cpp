/*
 * Lists sums, differences and products of 8, 16 and 32-bit vectors, with a constant or with a
 * second vector. The last argument is the scale factor: 3 in the calls without a label, something
 * else in those with one.
 */
#include "calls.h"

// A name alone stands for a general scale factor. 1 and 0 have code of their own, and so have negative ones.
CALL(veksAddC_8u_Sfs, w.src8u, 100, w.dst8u, w.len, 3);
CALL(veksAddC_16u_Sfs, w.src16u, 100, w.dst16u, w.len, 3);
CALL(veksAddC_16s_Sfs, w.src16s, 100, w.dst16s, w.len, 3);
CALL(veksAddC_32s_Sfs, w.src32s, 100, w.dst32s, w.len, 3);
CALL(veksAdd_8u_Sfs, w.src8u, w.second8u, w.dst8u, w.len, 3);
CALL(veksAdd_16u_Sfs, w.src16u, w.second16u, w.dst16u, w.len, 3);
CALL(veksAdd_16s_Sfs, w.src16s, w.second16s, w.dst16s, w.len, 3);
CALL(veksAdd_32s_Sfs, w.src32s, w.second32s, w.dst32s, w.len, 3);
CALL(veksSubC_8u_Sfs, w.src8u, 100, w.dst8u, w.len, 3);
CALL(veksSubC_16u_Sfs, w.src16u, 100, w.dst16u, w.len, 3);
CALL(veksSubC_16s_Sfs, w.src16s, 100, w.dst16s, w.len, 3);
CALL(veksSubC_32s_Sfs, w.src32s, 100, w.dst32s, w.len, 3);
CALL(veksSub_8u_Sfs, w.src8u, w.second8u, w.dst8u, w.len, 3);
CALL(veksSub_16u_Sfs, w.src16u, w.second16u, w.dst16u, w.len, 3);
CALL(veksSub_16s_Sfs, w.src16s, w.second16s, w.dst16s, w.len, 3);
CALL(veksSub_32s_Sfs, w.src32s, w.second32s, w.dst32s, w.len, 3);
CALL(veksMulC_8u_Sfs, w.src8u, 100, w.dst8u, w.len, 3);
CALL(veksMulC_16u_Sfs, w.src16u, 100, w.dst16u, w.len, 3);
CALL(veksMulC_16s_Sfs, w.src16s, 100, w.dst16s, w.len, 3);
CALL(veksMulC_32s_Sfs, w.src32s, 100, w.dst32s, w.len, 3);
CALL(veksMul_8u_Sfs, w.src8u, w.second8u, w.dst8u, w.len, 3);
CALL(veksMul_16u_Sfs, w.src16u, w.second16u, w.dst16u, w.len, 3);
CALL(veksMul_16s_Sfs, w.src16s, w.second16s, w.dst16s, w.len, 3);
CALL(veksMul_32s_Sfs, w.src32s, w.second32s, w.dst32s, w.len, 3);
// With factor 0 nothing is divided away, so a result can be too large for its type: 200 + 100 is
// more than the 255 that 8 bits hold.
CALL(veksAdd_8u_Sfs, w.src8u, w.second8u, w.dst8u, w.len, 0).as("saturated");
// Half a sum of two elements fits their type again: 255 + 255 is 510, and half of that is 255.
CALL(veksAdd_8u_Sfs, w.src8u, w.second8u, w.dst8u, w.len, 1).as("halved");
// A negative factor multiplies: -2 stands for four times the sum, so 8-bit sums from 64 on are out
// of range.
CALL(veksAdd_8u_Sfs, w.src8u, w.second8u, w.dst8u, w.len, -2).as("scaled up");
CALL(veksAdd_16s_Sfs, w.src16s, w.second16s, w.dst16s, w.len, 0).as("saturated");
CALL(veksAdd_16s_Sfs, w.src16s, w.second16s, w.dst16s, w.len, 1).as("halved");
CALL(veksAdd_16s_Sfs, w.src16s, w.second16s, w.dst16s, w.len, -2).as("scaled up");
CALL(veksAdd_32s_Sfs, w.src32s, w.second32s, w.dst32s, w.len, 0).as("saturated");
CALL(veksAdd_32s_Sfs, w.src32s, w.second32s, w.dst32s, w.len, 1).as("halved");
CALL(veksAdd_32s_Sfs, w.src32s, w.second32s, w.dst32s, w.len, -2).as("scaled up");
CALL(veksAddC_8u_Sfs, w.src8u, 100, w.dst8u, w.len, 0).as("saturated");
// Divided by 2^16, a product of two 16-bit elements always fits: 65535 * 65535 / 65536 is just
// over 65534.
CALL(veksMul_16u_Sfs, w.src16u, w.second16u, w.dst16u, w.len, 16).as("fractions");
// The constant is about 0.707 of 2^31, so the scaled result is no larger than the source element,
// though the product before scaling can exceed 32 bits.
CALL(veksMulC_32s_Sfs, w.src32s, 0x5A827999, w.dst32s, w.len, 31).as("fractions");
