/*
 * Divides vectors by a constant or by another vector. The last argument is -2 except in the final
 * line, whose label sets it apart.
 */
#include "calls.h"

CALL(veksDivC_8u_Sfs, w.src8u, 7, w.dst8u, w.len, -2);
CALL(veksDivC_16u_Sfs, w.src16u, 7, w.dst16u, w.len, -2);
CALL(veksDivC_16s_Sfs, w.src16s, -7, w.dst16s, w.len, -2);
CALL(veksDiv_8u_Sfs, w.second8u, w.src8u, w.dst8u, w.len, -2);
CALL(veksDiv_16u_Sfs, w.second16u, w.src16u, w.dst16u, w.len, -2);
CALL(veksDiv_16s_Sfs, w.second16s, w.src16s, w.dst16s, w.len, -2);
CALL(veksDiv_32s_Sfs, w.second32s, w.src32s, w.dst32s, w.len, -2);
CALL(veksDiv_16s_Sfs, w.second16s, w.src16s, w.dst16s, w.len, -12).as("doubles");
