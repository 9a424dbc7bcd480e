/*
 * Lists calls of 3x3 dilation and erosion in the same six forms each: 8 and 16 bits with one
 * channel, and 8 bits with four, both from source to destination and in place. Steps are in bytes,
 * so four 8-bit channels take 4 * w.step8.
 */
#include "calls.h"

CALL(vekiDilate3x3_8u_C1R, w.src8u, w.step8, w.dst8u, w.step8, w.size);
CALL(vekiDilate3x3_8u_C1IR, w.dst8u, w.step8, w.size);
CALL(vekiDilate3x3_16u_C1R, w.src16u, w.step16, w.dst16u, w.step16, w.size);
CALL(vekiDilate3x3_16u_C1IR, w.dst16u, w.step16, w.size);
CALL(vekiDilate3x3_8u_AC4R, w.src8u, 4 * w.step8, w.dst8u, 4 * w.step8, w.size);
CALL(vekiDilate3x3_8u_AC4IR, w.dst8u, 4 * w.step8, w.size);
CALL(vekiErode3x3_8u_C1R, w.src8u, w.step8, w.dst8u, w.step8, w.size);
CALL(vekiErode3x3_8u_C1IR, w.dst8u, w.step8, w.size);
CALL(vekiErode3x3_16u_C1R, w.src16u, w.step16, w.dst16u, w.step16, w.size);
CALL(vekiErode3x3_16u_C1IR, w.dst16u, w.step16, w.size);
CALL(vekiErode3x3_8u_AC4R, w.src8u, 4 * w.step8, w.dst8u, 4 * w.step8, w.size);
CALL(vekiErode3x3_8u_AC4IR, w.dst8u, 4 * w.step8, w.size);
