/*
 * Lists calls that compare elements with a threshold and replace those above or below it. One
 * channel takes the threshold 100 and the value 0 directly, four channels take arrays. The forms
 * in place read and write the destination pixels.
 */
#include "calls.h"

// Three entries, one for each colour channel, as the fourth channel of AC4 takes no part.
static constexpr uint8_t thresholds[] = {100, 120, 140}, values[] = {0, 255, 7};

CALL(vekiThreshold_GTVal_8u_C1IR, w.dst8u, w.step8, w.size, 100, 0);
CALL(vekiThreshold_GTVal_16s_C1IR, w.dst16s, w.step16, w.size, 100, 0);
CALL(vekiThreshold_GTVal_16u_C1IR, w.dst16u, w.step16, w.size, 100, 0);
CALL(vekiThreshold_GTVal_32f_C1IR, w.dst32f, w.step32, w.size, 100, 0);
CALL(vekiThreshold_GTVal_8u_AC4IR, w.dst8u, 4 * w.step8, w.size, thresholds, values);
CALL(vekiThreshold_LTVal_8u_C1R, w.src8u, w.step8, w.dst8u, w.step8, w.size, 100, 0);
CALL(vekiThreshold_LTVal_16s_C1R, w.src16s, w.step16, w.dst16s, w.step16, w.size, 100, 0);
CALL(vekiThreshold_LTVal_16u_C1R, w.src16u, w.step16, w.dst16u, w.step16, w.size, 100, 0);
CALL(vekiThreshold_LTVal_32f_C1R, w.src32f, w.step32, w.dst32f, w.step32, w.size, 100, 0);
CALL(vekiThreshold_LTVal_8u_AC4R, w.src8u, 4 * w.step8, w.dst8u, 4 * w.step8, w.size, thresholds, values);
CALL(vekiThreshold_LTVal_8u_AC4IR, w.dst8u, 4 * w.step8, w.size, thresholds, values);
