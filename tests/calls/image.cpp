/*
 * Adds one threshold call, on bytes of one channel.
 */
#include "calls.h"

CALL(vekiThreshold_LTVal_8u_C1R, w.src8u, w.step8, w.dst8u, w.step8, w.size, 100, 0);
