/*
 * Converts pictures from RGB to grey and between RGB and HLS. Both directions read the same source
 * pictures, so no call depends on another having run before.
 */
#include "calls.h"

// Only the grey result has one channel, hence the single step.
CALL(vekiRGBToGray_8u_AC4C1R, w.src8u, 4 * w.step8, w.dst8u, w.step8, w.size);
CALL(vekiRGBToHLS_8u_AC4R, w.src8u, 4 * w.step8, w.dst8u, 4 * w.step8, w.size);
CALL(vekiRGBToHLS_16s_AC4R, w.src16s, 4 * w.step16, w.dst16s, 4 * w.step16, w.size);
CALL(vekiRGBToHLS_32f_AC4R, w.src32f, 4 * w.step32, w.dst32f, 4 * w.step32, w.size);
CALL(vekiHLSToRGB_8u_AC4R, w.src8u, 4 * w.step8, w.dst8u, 4 * w.step8, w.size);
CALL(vekiHLSToRGB_16s_AC4R, w.src16s, 4 * w.step16, w.dst16s, 4 * w.step16, w.size);
CALL(vekiHLSToRGB_32f_AC4R, w.src32f, 4 * w.step32, w.dst32f, 4 * w.step32, w.size);
