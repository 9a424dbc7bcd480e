/*
 * Calls that return pointers: statusOf() turns them into statuses and frees blocks that were
 * allocated.
 */
#include "calls.h"

CALL(vekGetStatusString, vekStsStepErr);
CALL(vekiGetLibVersion);
CALL(veksGetLibVersion);

CALL(veksMalloc_8u, w.len);
CALL(veksMalloc_32f, w.len);
CALL(vekiMalloc_32f_C1, w.size.width, w.size.height, w.dst32s);
CALL(vekiMalloc_32f_C4, w.size.width, w.size.height, w.dst32s);
CALL(vekiMalloc_32f_AC4, w.size.width, w.size.height, w.dst32s);
