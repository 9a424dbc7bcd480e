/*
 * Lists copies and fills of w.len elements with 8, 16 and 32 bits.
 */
#include "calls.h"

CALL(veksCopy_8u, w.src8u, w.dst8u, w.len);
CALL(veksCopy_16s, w.src16s, w.dst16s, w.len);
CALL(veksCopy_32s, w.src32s, w.dst32s, w.len);
CALL(veksSet_8u, 7, w.dst8u, w.len);
CALL(veksSet_16s, -7, w.dst16s, w.len);
CALL(veksSet_32s, -7, w.dst32s, w.len);
