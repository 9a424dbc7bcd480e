/*
 * Lists absolute values, sums and a threshold for signals, partly in place.
 */
#include "calls.h"

CALL(veksAbs_16s_I, w.dst16s, w.len);
CALL(veksAbs_32s_I, w.dst32s, w.len);
CALL(veksSum_32f, w.src32f, w.len, w.dst32f, 0);
CALL(veksSum_32f, w.src32f, w.len, w.dst32f, 1).as("hint");
CALL(veksThreshold_32f_I, w.dst32f, w.len, 100, 0);
