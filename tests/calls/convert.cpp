/*
 * Changes the element type of pictures or their number of channels. The sources are const and each
 * call writes to a destination only, so the lines work in any order. Each side has the step of its
 * own element type, times its channels.
 */
#include "calls.h"

// Both steps are in bytes, so the words of the result need w.step16 where the source has w.step8.
CALL(vekiConvert_8u16s_C1R, w.src8u, w.step8, w.dst16s, w.step16, w.size);
CALL(vekiConvert_8u16s_C4R, w.src8u, 4 * w.step8, w.dst16s, 4 * w.step16, w.size);
CALL(vekiConvert_8u16u_C1R, w.src8u, w.step8, w.dst16u, w.step16, w.size);
CALL(vekiConvert_8u32s_C1R, w.src8u, w.step8, w.dst32s, w.step32, w.size);
CALL(vekiConvert_8u32f_C1R, w.src8u, w.step8, w.dst32f, w.step32, w.size);
CALL(vekiConvert_8u32f_C4R, w.src8u, 4 * w.step8, w.dst32f, 4 * w.step32, w.size);
CALL(vekiConvert_8u32f_AC4R, w.src8u, 4 * w.step8, w.dst32f, 4 * w.step32, w.size);
CALL(vekiConvert_16s8u_C1R, w.src16s, w.step16, w.dst8u, w.step8, w.size);
CALL(vekiConvert_16s8u_C4R, w.src16s, 4 * w.step16, w.dst8u, 4 * w.step8, w.size);
CALL(vekiConvert_16s32f_C1R, w.src16s, w.step16, w.dst32f, w.step32, w.size);
CALL(vekiConvert_16s32f_C4R, w.src16s, 4 * w.step16, w.dst32f, 4 * w.step32, w.size);
CALL(vekiConvert_16s32f_AC4R, w.src16s, 4 * w.step16, w.dst32f, 4 * w.step32, w.size);
CALL(vekiConvert_16u8u_C1R, w.src16u, w.step16, w.dst8u, w.step8, w.size);
CALL(vekiConvert_16u32s_C1R, w.src16u, w.step16, w.dst32s, w.step32, w.size);
CALL(vekiConvert_16u32f_C1R, w.src16u, w.step16, w.dst32f, w.step32, w.size);
CALL(vekiConvert_32s8u_C1R, w.src32s, w.step32, w.dst8u, w.step8, w.size);
// These three differ in the last argument, the rounding. As their labels say, 2.5 becomes 2, 2 and
// 3, and 3.5 becomes 3, 4 and 4.
CALL(vekiConvert_32f8u_C1R, w.src32f, w.step32, w.dst8u, w.step8, w.size, roundTowardZero).as("truncated");
CALL(vekiConvert_32f8u_C1R, w.src32f, w.step32, w.dst8u, w.step8, w.size, roundNearestEven).as("nearest");
CALL(vekiConvert_32f8u_C1R, w.src32f, w.step32, w.dst8u, w.step8, w.size, 2).as("half-away");
CALL(vekiConvert_32f8u_C4R, w.src32f, 4 * w.step32, w.dst8u, 4 * w.step8, w.size, roundNearestEven);
CALL(vekiConvert_32f16s_C4R, w.src32f, 4 * w.step32, w.dst16s, 4 * w.step16, w.size, roundNearestEven);
CALL(vekiConvert_32f16u_C1R, w.src32f, w.step32, w.dst16u, w.step16, w.size, roundNearestEven);

// From here the element type stays and the channels change, so the steps differ by the factor
// only.
CALL(vekiCopy_8u_C1C4R, w.src8u, w.step8, w.dst8u, 4 * w.step8, w.size);
CALL(vekiCopy_16s_C1C4R, w.src16s, w.step16, w.dst16s, 4 * w.step16, w.size);
CALL(vekiCopy_8u_C4C1R, w.src8u, 4 * w.step8, w.dst8u, w.step8, w.size);
CALL(vekiCopy_16s_C4C1R, w.src16s, 4 * w.step16, w.dst16s, w.step16, w.size);
// Pixels of three channels lie in the memory that has room for four; a step of 3 * w.step8 is
// enough for them.
CALL(vekiCopy_8u_C3AC4R, w.src8u, 3 * w.step8, w.dst8u, 4 * w.step8, w.size);
CALL(vekiDup_8u_C1C3R, w.src8u, w.step8, w.dst8u, 3 * w.step8, w.size);
