/*
 * ZELTO: image and signal primitives for x86-64.
 *
 * Every function works on buffers that the caller owns and reports its outcome as a StatusCode: 0 on success,
 * negative for an error (nothing was written), positive for a warning (the work was done, or there was none).
 * Functions may be called from any number of threads at once, and take at most 32 KB of a thread's stack.
 *
 * Each function is written for five processor levels: mx (SSE2), m7 (SSE3), u8 (SSSE3), y8 (SSE4.1) and e9
 * (AVX). The library runs the highest that the processor has.
 *
 * Names say what a function takes: `veks` works on vectors, `veki` on images, then follow the operation, the
 * type of the elements (8u, 16u, 32u unsigned; 16s, 32s signed; 32f, 64f floating point) and
 *   C1 C3 C4  pixels of one, three or four interleaved channels
 *   AC4       four channels, of which the fourth (alpha) of the destination keeps its value
 *   R         works on a region of an image
 *   I         works in place
 *   Sfs       scales the result by 2 to the power of minus scaleFactor
 *
 * A region is given by the address of its first pixel, the distance in bytes from one row to the next (its
 * step) and its size. Addresses and steps needn't be multiples of anything, but some functions, whose texts
 * say so, round steps down to whole elements.
 *
 * What a function leaves as it is, alpha above all, it may still read and write back, unless its text says
 * otherwise: no other thread may write it meanwhile.
 */
#ifndef ZELTO_H
#define ZELTO_H

#include <stdint.h>

#ifdef _WIN32
#define VEK_API
#else
#define VEK_API __attribute__((visibility("default")))
#endif

#ifdef __cplusplus
extern "C" {
#endif

/* ---- Types --------------------------------------------------------------------------------------------- */

typedef int32_t StatusCode;

/* The codes that the library returns; vekGetStatusString knows their messages. */
enum {
    vekStsNotSupportedModeErr = -9999,
    vekStsHistoNofLevelsErr = -107,
    vekStsLUTNofLevelsErr = -106,
    vekStsNumChannelsErr = -53,
    vekStsDivisorErr = -51,
    vekStsChannelErr = -47,
    vekStsStrideErr = -37,
    vekStsAnchorErr = -34,
    vekStsMaskSizeErr = -33,
    vekStsShiftErr = -32,
    vekStsResizeFactorErr = -23,
    vekStsInterpolationErr = -22,
    vekStsContextMatchErr = -17,
    vekStsFftFlagErr = -16,
    vekStsFftOrderErr = -15,
    vekStsStepErr = -14,
    vekStsDivByZeroErr = -10,
    vekStsMemAllocErr = -9,
    vekStsNullPtrErr = -8,
    vekStsSizeErr = -6,
    vekStsBadArgErr = -5,
    vekStsNoErr = 0,
    vekStsNoOperation = 1,
    vekStsDivByZero = 6,
    vekStsNonKavroCpu = 20,
    vekStsWrongIntersectROI = 29,
    vekStsNotSupportedCpu = 36,
    vekStsUnknownCacheSize = 37
};

typedef struct RegionSize {
    int32_t width, height;
} RegionSize;

typedef struct RegionPoint {
    int32_t x, y;
} RegionPoint;

typedef struct RegionRect {
    int32_t x, y, width, height;
} RegionRect;

/* How floats become integers. Any other value rounds to nearest, halves away from zero. */
typedef int32_t RoundingMode;
enum { roundTowardZero = 0, roundNearestEven = 1 /* halves become the even neighbour */ };

/* Which build of the library is running, and for which processor level. */
typedef struct LibVersionRecord {
    int32_t major, minor, majorBuild, build;
    char levelTag[4]; /* "mx", "m7", "u8", "y8" or "e9" */
    const char* libraryName;
    const char* versionText;
    const char* buildDate;
} LibVersionRecord;

/* ---- Start-up and messages ----------------------------------------------------------------------------- */

/* Chooses the implementations for this processor. The library does so itself when it is loaded; calling it
 * again changes nothing. Returns vekStsNonKavroCpu, a warning, on processors of other makers. */
VEK_API StatusCode vekStaticInit(void);

/* The message of a status code: a constant text, never null. */
VEK_API const char* vekGetStatusString(StatusCode code);

/* The version of the image functions and of the signal functions: constant records, never null. */
VEK_API const LibVersionRecord* vekiGetLibVersion(void);
VEK_API const LibVersionRecord* veksGetLibVersion(void);

/* ---- Memory -------------------------------------------------------------------------------------------- */

/* Blocks start at a multiple of 32 bytes and hold at most 2^31 - 1 bytes; null when that isn't to be had.
 * They aren't cleared, and AC4 functions leave alpha as it is: set it where it matters. Any block may be
 * released with either free function; releasing null does nothing. */
VEK_API uint8_t* veksMalloc_8u(int32_t len);
VEK_API float* veksMalloc_32f(int32_t len);
VEK_API void veksFree(void* p);

/* An image of width x height pixels. *pStep receives the distance between its rows, a multiple of 32 bytes,
 * or 0 when width or height is below 1 or a row is too long. */
VEK_API float* vekiMalloc_32f_C1(int32_t width, int32_t height, int32_t* pStep);
VEK_API float* vekiMalloc_32f_C4(int32_t width, int32_t height, int32_t* pStep);
VEK_API float* vekiMalloc_32f_AC4(int32_t width, int32_t height, int32_t* pStep);
VEK_API void vekiFree(void* p);

/* ---- Vectors: copy and set ----------------------------------------------------------------------------- */

/* All functions on vectors return vekStsNullPtrErr for a null pointer, then vekStsSizeErr for len below 1.
 * Vectors mustn't overlap, apart from a source that is the destination. */

/* pDst[i] = pSrc[i] */
VEK_API StatusCode veksCopy_8u(const uint8_t* pSrc, uint8_t* pDst, int32_t len);
VEK_API StatusCode veksCopy_16s(const int16_t* pSrc, int16_t* pDst, int32_t len);
VEK_API StatusCode veksCopy_32s(const int32_t* pSrc, int32_t* pDst, int32_t len);

/* pDst[i] = val */
VEK_API StatusCode veksSet_8u(uint8_t val, uint8_t* pDst, int32_t len);
VEK_API StatusCode veksSet_16s(int16_t val, int16_t* pDst, int32_t len);
VEK_API StatusCode veksSet_32s(int32_t val, int32_t* pDst, int32_t len);

/* ---- Vectors: logic and shifts ------------------------------------------------------------------------- */

/* pDst[i] = pSrc[i] & val, and pDst[i] = pSrc1[i] & pSrc2[i]. A source may be the destination. */
VEK_API StatusCode veksAndC_8u(const uint8_t* pSrc, uint8_t val, uint8_t* pDst, int32_t len);
VEK_API StatusCode veksAndC_16u(const uint16_t* pSrc, uint16_t val, uint16_t* pDst, int32_t len);
VEK_API StatusCode veksAndC_32u(const uint32_t* pSrc, uint32_t val, uint32_t* pDst, int32_t len);
VEK_API StatusCode veksAnd_8u(const uint8_t* pSrc1, const uint8_t* pSrc2, uint8_t* pDst, int32_t len);
VEK_API StatusCode veksAnd_16u(const uint16_t* pSrc1, const uint16_t* pSrc2, uint16_t* pDst, int32_t len);
VEK_API StatusCode veksAnd_32u(const uint32_t* pSrc1, const uint32_t* pSrc2, uint32_t* pDst, int32_t len);

/* pDst[i] = pSrc[i] | val, and pDst[i] = pSrc1[i] | pSrc2[i]. A source may be the destination. */
VEK_API StatusCode veksOrC_8u(const uint8_t* pSrc, uint8_t val, uint8_t* pDst, int32_t len);
VEK_API StatusCode veksOrC_16u(const uint16_t* pSrc, uint16_t val, uint16_t* pDst, int32_t len);
VEK_API StatusCode veksOrC_32u(const uint32_t* pSrc, uint32_t val, uint32_t* pDst, int32_t len);
VEK_API StatusCode veksOr_8u(const uint8_t* pSrc1, const uint8_t* pSrc2, uint8_t* pDst, int32_t len);
VEK_API StatusCode veksOr_16u(const uint16_t* pSrc1, const uint16_t* pSrc2, uint16_t* pDst, int32_t len);
VEK_API StatusCode veksOr_32u(const uint32_t* pSrc1, const uint32_t* pSrc2, uint32_t* pDst, int32_t len);

/* pDst[i] = pSrc[i] ^ val, and pDst[i] = pSrc1[i] ^ pSrc2[i]. A source may be the destination. */
VEK_API StatusCode veksXorC_8u(const uint8_t* pSrc, uint8_t val, uint8_t* pDst, int32_t len);
VEK_API StatusCode veksXorC_16u(const uint16_t* pSrc, uint16_t val, uint16_t* pDst, int32_t len);
VEK_API StatusCode veksXorC_32u(const uint32_t* pSrc, uint32_t val, uint32_t* pDst, int32_t len);
VEK_API StatusCode veksXor_8u(const uint8_t* pSrc1, const uint8_t* pSrc2, uint8_t* pDst, int32_t len);
VEK_API StatusCode veksXor_16u(const uint16_t* pSrc1, const uint16_t* pSrc2, uint16_t* pDst, int32_t len);
VEK_API StatusCode veksXor_32u(const uint32_t* pSrc1, const uint32_t* pSrc2, uint32_t* pDst, int32_t len);

/* pDst[i] = ~pSrc[i], and the same in place */
VEK_API StatusCode veksNot_8u(const uint8_t* pSrc, uint8_t* pDst, int32_t len);
VEK_API StatusCode veksNot_16u(const uint16_t* pSrc, uint16_t* pDst, int32_t len);
VEK_API StatusCode veksNot_32u(const uint32_t* pSrc, uint32_t* pDst, int32_t len);
VEK_API StatusCode veksNot_8u_I(uint8_t* pSrcDst, int32_t len);
VEK_API StatusCode veksNot_16u_I(uint16_t* pSrcDst, int32_t len);
VEK_API StatusCode veksNot_32u_I(uint32_t* pSrcDst, int32_t len);

/* pDst[i] = pSrc[i] << val. Bits shifted out are lost; with val as wide as the element or wider the result is
 * 0. vekStsShiftErr for a negative val. The source may be the destination. */
VEK_API StatusCode veksLShiftC_8u(const uint8_t* pSrc, int32_t val, uint8_t* pDst, int32_t len);
VEK_API StatusCode veksLShiftC_16u(const uint16_t* pSrc, int32_t val, uint16_t* pDst, int32_t len);
VEK_API StatusCode veksLShiftC_32s(const int32_t* pSrc, int32_t val, int32_t* pDst, int32_t len);

/* pDst[i] = pSrc[i] >> val, that is, pSrc[i] / 2^val rounded down: 0, or -1 for negative elements, when val
 * is as wide as the element or wider. vekStsShiftErr for a negative val. The source may be the destination.
 */
VEK_API StatusCode veksRShiftC_8u(const uint8_t* pSrc, int32_t val, uint8_t* pDst, int32_t len);
VEK_API StatusCode veksRShiftC_16u(const uint16_t* pSrc, int32_t val, uint16_t* pDst, int32_t len);
VEK_API StatusCode veksRShiftC_32s(const int32_t* pSrc, int32_t val, int32_t* pDst, int32_t len);

/* ---- Vectors: add, subtract and multiply --------------------------------------------------------------- */

/* The exact result times 2^-scaleFactor, rounded to the nearest integer (halfway to the even one) and
 * saturated. Every scaleFactor is allowed, negative ones too. A source may be the destination. */

/* pSrc[i] + val, and pSrc1[i] + pSrc2[i] */
VEK_API StatusCode veksAddC_8u_Sfs(const uint8_t* pSrc, uint8_t val, uint8_t* pDst, int32_t len,
                                   int32_t scaleFactor);
VEK_API StatusCode veksAddC_16u_Sfs(const uint16_t* pSrc, uint16_t val, uint16_t* pDst, int32_t len,
                                    int32_t scaleFactor);
VEK_API StatusCode veksAddC_16s_Sfs(const int16_t* pSrc, int16_t val, int16_t* pDst, int32_t len,
                                    int32_t scaleFactor);
VEK_API StatusCode veksAddC_32s_Sfs(const int32_t* pSrc, int32_t val, int32_t* pDst, int32_t len,
                                    int32_t scaleFactor);
VEK_API StatusCode veksAdd_8u_Sfs(const uint8_t* pSrc1, const uint8_t* pSrc2, uint8_t* pDst, int32_t len,
                                  int32_t scaleFactor);
VEK_API StatusCode veksAdd_16u_Sfs(const uint16_t* pSrc1, const uint16_t* pSrc2, uint16_t* pDst, int32_t len,
                                   int32_t scaleFactor);
VEK_API StatusCode veksAdd_16s_Sfs(const int16_t* pSrc1, const int16_t* pSrc2, int16_t* pDst, int32_t len,
                                   int32_t scaleFactor);
VEK_API StatusCode veksAdd_32s_Sfs(const int32_t* pSrc1, const int32_t* pSrc2, int32_t* pDst, int32_t len,
                                   int32_t scaleFactor);

/* pSrc[i] - val, but pSrc2[i] - pSrc1[i]: the first vector is subtracted from the second. */
VEK_API StatusCode veksSubC_8u_Sfs(const uint8_t* pSrc, uint8_t val, uint8_t* pDst, int32_t len,
                                   int32_t scaleFactor);
VEK_API StatusCode veksSubC_16u_Sfs(const uint16_t* pSrc, uint16_t val, uint16_t* pDst, int32_t len,
                                    int32_t scaleFactor);
VEK_API StatusCode veksSubC_16s_Sfs(const int16_t* pSrc, int16_t val, int16_t* pDst, int32_t len,
                                    int32_t scaleFactor);
VEK_API StatusCode veksSubC_32s_Sfs(const int32_t* pSrc, int32_t val, int32_t* pDst, int32_t len,
                                    int32_t scaleFactor);
VEK_API StatusCode veksSub_8u_Sfs(const uint8_t* pSrc1, const uint8_t* pSrc2, uint8_t* pDst, int32_t len,
                                  int32_t scaleFactor);
VEK_API StatusCode veksSub_16u_Sfs(const uint16_t* pSrc1, const uint16_t* pSrc2, uint16_t* pDst, int32_t len,
                                   int32_t scaleFactor);
VEK_API StatusCode veksSub_16s_Sfs(const int16_t* pSrc1, const int16_t* pSrc2, int16_t* pDst, int32_t len,
                                   int32_t scaleFactor);
VEK_API StatusCode veksSub_32s_Sfs(const int32_t* pSrc1, const int32_t* pSrc2, int32_t* pDst, int32_t len,
                                   int32_t scaleFactor);

/* pSrc[i] * val, and pSrc1[i] * pSrc2[i]. With a scaleFactor above 22, veksMul_32s_Sfs rounds products of
 * more than 53 bits before it scales them, except at processor level mx; that can change a result by 1. */
VEK_API StatusCode veksMulC_8u_Sfs(const uint8_t* pSrc, uint8_t val, uint8_t* pDst, int32_t len,
                                   int32_t scaleFactor);
VEK_API StatusCode veksMulC_16u_Sfs(const uint16_t* pSrc, uint16_t val, uint16_t* pDst, int32_t len,
                                    int32_t scaleFactor);
VEK_API StatusCode veksMulC_16s_Sfs(const int16_t* pSrc, int16_t val, int16_t* pDst, int32_t len,
                                    int32_t scaleFactor);
VEK_API StatusCode veksMulC_32s_Sfs(const int32_t* pSrc, int32_t val, int32_t* pDst, int32_t len,
                                    int32_t scaleFactor);
VEK_API StatusCode veksMul_8u_Sfs(const uint8_t* pSrc1, const uint8_t* pSrc2, uint8_t* pDst, int32_t len,
                                  int32_t scaleFactor);
VEK_API StatusCode veksMul_16u_Sfs(const uint16_t* pSrc1, const uint16_t* pSrc2, uint16_t* pDst, int32_t len,
                                   int32_t scaleFactor);
VEK_API StatusCode veksMul_16s_Sfs(const int16_t* pSrc1, const int16_t* pSrc2, int16_t* pDst, int32_t len,
                                   int32_t scaleFactor);
VEK_API StatusCode veksMul_32s_Sfs(const int32_t* pSrc1, const int32_t* pSrc2, int32_t* pDst, int32_t len,
                                   int32_t scaleFactor);

/* ---- Vectors: divide ----------------------------------------------------------------------------------- */

/* pDst[i] = pSrc[i] / val and pDst[i] = pSrc2[i] / pSrc1[i], times 2^-scaleFactor, rounded and saturated.
 * Every scaleFactor is allowed. The first vector of two holds the divisors. Halves go to the even neighbour:
 * 5 / 2 gives 2 and 7 / 2 gives 4. Quotients next to a half may go either way, and not the same at every
 * level: those of 16 bits up to 1/128 from it. So may halves in veksDivC, which multiplies by the rounded
 * reciprocal of val: 91 / 14 gives 7, but 6 for 16 bits at mx.
 *
 * A val of 0 is vekStsDivByZeroErr. A zero among the divisors gives the largest value of the type for a
 * positive element, the smallest for a negative one and 0 for 0; then the whole vector is done all the same
 * and vekStsDivByZero returned.
 *
 * The current rounding mode of the processor holds, except at level mx and for veksDivC_16u_Sfs with a val of
 * 1, which round to nearest. It rounds reciprocals, too: 3 / 3 gives 2 upward and 0 toward zero by veksDivC.
 * A source may be the destination. */
VEK_API StatusCode veksDivC_8u_Sfs(const uint8_t* pSrc, uint8_t val, uint8_t* pDst, int32_t len,
                                   int32_t scaleFactor);
VEK_API StatusCode veksDivC_16u_Sfs(const uint16_t* pSrc, uint16_t val, uint16_t* pDst, int32_t len,
                                    int32_t scaleFactor);
VEK_API StatusCode veksDivC_16s_Sfs(const int16_t* pSrc, int16_t val, int16_t* pDst, int32_t len,
                                    int32_t scaleFactor);
VEK_API StatusCode veksDiv_8u_Sfs(const uint8_t* pSrc1, const uint8_t* pSrc2, uint8_t* pDst, int32_t len,
                                  int32_t scaleFactor);
VEK_API StatusCode veksDiv_16u_Sfs(const uint16_t* pSrc1, const uint16_t* pSrc2, uint16_t* pDst, int32_t len,
                                   int32_t scaleFactor);
VEK_API StatusCode veksDiv_16s_Sfs(const int16_t* pSrc1, const int16_t* pSrc2, int16_t* pDst, int32_t len,
                                   int32_t scaleFactor);
VEK_API StatusCode veksDiv_32s_Sfs(const int32_t* pSrc1, const int32_t* pSrc2, int32_t* pDst, int32_t len,
                                   int32_t scaleFactor);

/* ---- Vectors: absolute value, sum and threshold -------------------------------------------------------- */

/* The absolute value, in place. The smallest value, which has none, becomes the largest. */
VEK_API StatusCode veksAbs_16s_I(int16_t* pSrcDst, int32_t len);
VEK_API StatusCode veksAbs_32s_I(int32_t* pSrcDst, int32_t len);

/* *pSum = the sum of the vector. With hint 1 it is added up in floats, except at level mx: that is faster and
 * less exact, and may overflow where the sum doesn't. With any other it is added up in doubles. The last bits
 * also depend on the level, on the vector's address and on how the caller's thread rounds floats. */
VEK_API StatusCode veksSum_32f(const float* pSrc, int32_t len, float* pSum, int32_t hint);

/* Raises elements below level to it (relOp 0) or lowers those above (relOp 4), in place; vekStsBadArgErr for
 * any other relOp. An element becomes level, too, when either is a NaN or both are zeros; at processor level
 * mx it stays. */
VEK_API StatusCode veksThreshold_32f_I(float* pSrcDst, int32_t len, float level, int32_t relOp);

/* All functions on images return vekStsNullPtrErr for a null pointer, vekStsSizeErr for a region without
 * pixels and vekStsStepErr for a step below 1, unless they say otherwise. */

/* ---- Images: type conversion --------------------------------------------------------------------------- */

/* Each element becomes one of the destination's type. The images mustn't overlap. */

/* To types that hold every value of the source's. vekiConvert_16u32s_C1R takes any step: 0 repeats a row, a
 * negative one leads upward. */
VEK_API StatusCode vekiConvert_8u16s_C1R(const uint8_t* pSrc, int32_t srcStep, int16_t* pDst, int32_t dstStep,
                                         RegionSize roiSize);
VEK_API StatusCode vekiConvert_8u16s_C4R(const uint8_t* pSrc, int32_t srcStep, int16_t* pDst, int32_t dstStep,
                                         RegionSize roiSize);
VEK_API StatusCode vekiConvert_8u16u_C1R(const uint8_t* pSrc, int32_t srcStep, uint16_t* pDst,
                                         int32_t dstStep, RegionSize roiSize);
VEK_API StatusCode vekiConvert_8u32s_C1R(const uint8_t* pSrc, int32_t srcStep, int32_t* pDst, int32_t dstStep,
                                         RegionSize roiSize);
VEK_API StatusCode vekiConvert_8u32f_C1R(const uint8_t* pSrc, int32_t srcStep, float* pDst, int32_t dstStep,
                                         RegionSize roiSize);
VEK_API StatusCode vekiConvert_8u32f_C4R(const uint8_t* pSrc, int32_t srcStep, float* pDst, int32_t dstStep,
                                         RegionSize roiSize);
VEK_API StatusCode vekiConvert_8u32f_AC4R(const uint8_t* pSrc, int32_t srcStep, float* pDst, int32_t dstStep,
                                          RegionSize roiSize);
VEK_API StatusCode vekiConvert_16s32f_C1R(const int16_t* pSrc, int32_t srcStep, float* pDst, int32_t dstStep,
                                          RegionSize roiSize);
VEK_API StatusCode vekiConvert_16s32f_C4R(const int16_t* pSrc, int32_t srcStep, float* pDst, int32_t dstStep,
                                          RegionSize roiSize);
VEK_API StatusCode vekiConvert_16s32f_AC4R(const int16_t* pSrc, int32_t srcStep, float* pDst, int32_t dstStep,
                                           RegionSize roiSize);
VEK_API StatusCode vekiConvert_16u32s_C1R(const uint16_t* pSrc, int32_t srcStep, int32_t* pDst,
                                          int32_t dstStep, RegionSize roiSize);
VEK_API StatusCode vekiConvert_16u32f_C1R(const uint16_t* pSrc, int32_t srcStep, float* pDst, int32_t dstStep,
                                          RegionSize roiSize);

/* To types that don't: elements beyond their range become their least or greatest value. */
VEK_API StatusCode vekiConvert_16s8u_C1R(const int16_t* pSrc, int32_t srcStep, uint8_t* pDst, int32_t dstStep,
                                         RegionSize roiSize);
VEK_API StatusCode vekiConvert_16s8u_C4R(const int16_t* pSrc, int32_t srcStep, uint8_t* pDst, int32_t dstStep,
                                         RegionSize roiSize);
VEK_API StatusCode vekiConvert_16u8u_C1R(const uint16_t* pSrc, int32_t srcStep, uint8_t* pDst,
                                         int32_t dstStep, RegionSize roiSize);
VEK_API StatusCode vekiConvert_32s8u_C1R(const int32_t* pSrc, int32_t srcStep, uint8_t* pDst, int32_t dstStep,
                                         RegionSize roiSize);

/* The same from floats, rounded as roundMode says. What a NaN becomes depends on the processor level: 0 or
 * the greatest value. */
VEK_API StatusCode vekiConvert_32f8u_C1R(const float* pSrc, int32_t srcStep, uint8_t* pDst, int32_t dstStep,
                                         RegionSize roiSize, RoundingMode roundMode);
VEK_API StatusCode vekiConvert_32f8u_C4R(const float* pSrc, int32_t srcStep, uint8_t* pDst, int32_t dstStep,
                                         RegionSize roiSize, RoundingMode roundMode);
VEK_API StatusCode vekiConvert_32f16s_C4R(const float* pSrc, int32_t srcStep, int16_t* pDst, int32_t dstStep,
                                          RegionSize roiSize, RoundingMode roundMode);
VEK_API StatusCode vekiConvert_32f16u_C1R(const float* pSrc, int32_t srcStep, uint16_t* pDst, int32_t dstStep,
                                          RegionSize roiSize, RoundingMode roundMode);

/* ---- Images: channels ---------------------------------------------------------------------------------- */

/* These functions take any step: 0 repeats a row, a negative one leads upward. The images mustn't overlap. */

/* One channel to one of four, or from one of four: the pointer to the image of four channels picks it, by the
 * address of that channel in the first pixel. The other three are left alone, so that several threads may
 * each fill a channel of one image. */
VEK_API StatusCode vekiCopy_8u_C1C4R(const uint8_t* pSrc, int32_t srcStep, uint8_t* pDst, int32_t dstStep,
                                     RegionSize roiSize);
VEK_API StatusCode vekiCopy_16s_C1C4R(const int16_t* pSrc, int32_t srcStep, int16_t* pDst, int32_t dstStep,
                                      RegionSize roiSize);
VEK_API StatusCode vekiCopy_8u_C4C1R(const uint8_t* pSrc, int32_t srcStep, uint8_t* pDst, int32_t dstStep,
                                     RegionSize roiSize);
VEK_API StatusCode vekiCopy_16s_C4C1R(const int16_t* pSrc, int32_t srcStep, int16_t* pDst, int32_t dstStep,
                                      RegionSize roiSize);

/* Three channels to the first three of four; the alpha stays. */
VEK_API StatusCode vekiCopy_8u_C3AC4R(const uint8_t* pSrc, int32_t srcStep, uint8_t* pDst, int32_t dstStep,
                                      RegionSize roiSize);

/* One channel to all three. */
VEK_API StatusCode vekiDup_8u_C1C3R(const uint8_t* pSrc, int32_t srcStep, uint8_t* pDst, int32_t dstStep,
                                    RegionSize roiSize);

/* ---- Images: colour models ----------------------------------------------------------------------------- */

/* Red comes first in memory, then green and blue. Windows bitmaps have blue first.
 *
 * From four channels to one: 0.299 R + 0.587 G + 0.114 B. Any steps are followed, 0 and negative ones too.
 * The result may differ by one between processor levels, and between the last pixels of a row and the others.
 */
VEK_API StatusCode vekiRGBToGray_8u_AC4C1R(const uint8_t* pSrc, int32_t srcStep, uint8_t* pDst,
                                           int32_t dstStep, RegionSize roiSize);

/* Red, green and blue to hue, lightness and saturation, and back.
 *
 * All of them go from 0 to 1 in 32f, from 0 to 255 in 8u and from -32768 to 32767 in 16s; a whole turn of the
 * hue goes from red over green and blue to red. Colours without saturation have the least hue. Floats outside
 * 0 to 1 are not clamped. Results may differ by one unit between processor levels, and between the last
 * pixels of a row and the others, and follow the rounding mode of the caller's thread.
 *
 * The destination may be the source. Any steps are followed, 0 and negative ones too, rounded down to whole
 * elements. */
VEK_API StatusCode vekiRGBToHLS_8u_AC4R(const uint8_t* pSrc, int32_t srcStep, uint8_t* pDst, int32_t dstStep,
                                        RegionSize roiSize);
VEK_API StatusCode vekiRGBToHLS_16s_AC4R(const int16_t* pSrc, int32_t srcStep, int16_t* pDst, int32_t dstStep,
                                         RegionSize roiSize);
VEK_API StatusCode vekiRGBToHLS_32f_AC4R(const float* pSrc, int32_t srcStep, float* pDst, int32_t dstStep,
                                         RegionSize roiSize);
VEK_API StatusCode vekiHLSToRGB_8u_AC4R(const uint8_t* pSrc, int32_t srcStep, uint8_t* pDst, int32_t dstStep,
                                        RegionSize roiSize);
VEK_API StatusCode vekiHLSToRGB_16s_AC4R(const int16_t* pSrc, int32_t srcStep, int16_t* pDst, int32_t dstStep,
                                         RegionSize roiSize);
VEK_API StatusCode vekiHLSToRGB_32f_AC4R(const float* pSrc, int32_t srcStep, float* pDst, int32_t dstStep,
                                         RegionSize roiSize);

/* ---- Images: thresholds -------------------------------------------------------------------------------- */

/* With four channels each of the first three has a threshold and a value of its own. Elements equal to the
 * threshold stay. At processor level mx a NaN counts as greater than all others, or as less if its sign bit
 * is set, -0 counts as less than 0, and steps are rounded down to whole elements (for AC4 to 4 bytes, if the
 * addresses are multiples of 4). */

/* Elements greater than the threshold become value, in place. Above level mx a NaN stays. */
VEK_API StatusCode vekiThreshold_GTVal_8u_C1IR(uint8_t* pSrcDst, int32_t srcDstStep, RegionSize roiSize,
                                               uint8_t threshold, uint8_t value);
VEK_API StatusCode vekiThreshold_GTVal_16s_C1IR(int16_t* pSrcDst, int32_t srcDstStep, RegionSize roiSize,
                                                int16_t threshold, int16_t value);
VEK_API StatusCode vekiThreshold_GTVal_16u_C1IR(uint16_t* pSrcDst, int32_t srcDstStep, RegionSize roiSize,
                                                uint16_t threshold, uint16_t value);
VEK_API StatusCode vekiThreshold_GTVal_32f_C1IR(float* pSrcDst, int32_t srcDstStep, RegionSize roiSize,
                                                float threshold, float value);
VEK_API StatusCode vekiThreshold_GTVal_8u_AC4IR(uint8_t* pSrcDst, int32_t srcDstStep, RegionSize roiSize,
                                                const uint8_t threshold[3], const uint8_t value[3]);

/* Elements less than the threshold become value, the others are copied; the destination may be the source.
 * Above level mx a NaN becomes value. */
VEK_API StatusCode vekiThreshold_LTVal_8u_C1R(const uint8_t* pSrc, int32_t srcStep, uint8_t* pDst,
                                              int32_t dstStep, RegionSize roiSize, uint8_t threshold,
                                              uint8_t value);
VEK_API StatusCode vekiThreshold_LTVal_16s_C1R(const int16_t* pSrc, int32_t srcStep, int16_t* pDst,
                                               int32_t dstStep, RegionSize roiSize, int16_t threshold,
                                               int16_t value);
VEK_API StatusCode vekiThreshold_LTVal_16u_C1R(const uint16_t* pSrc, int32_t srcStep, uint16_t* pDst,
                                               int32_t dstStep, RegionSize roiSize, uint16_t threshold,
                                               uint16_t value);
VEK_API StatusCode vekiThreshold_LTVal_32f_C1R(const float* pSrc, int32_t srcStep, float* pDst,
                                               int32_t dstStep, RegionSize roiSize, float threshold,
                                               float value);
VEK_API StatusCode vekiThreshold_LTVal_8u_AC4R(const uint8_t* pSrc, int32_t srcStep, uint8_t* pDst,
                                               int32_t dstStep, RegionSize roiSize,
                                               const uint8_t threshold[3], const uint8_t value[3]);
VEK_API StatusCode vekiThreshold_LTVal_8u_AC4IR(uint8_t* pSrcDst, int32_t srcDstStep, RegionSize roiSize,
                                                const uint8_t threshold[3], const uint8_t value[3]);

/* ---- Images: lookup tables ----------------------------------------------------------------------------- */

/* Maps pixels through intervals between levels, given in any order and as any numbers:
 *   LUT         a pixel v with pLevels[k] <= v < pLevels[k+1] becomes pValues[k]
 *   LUT_Linear  it becomes the value at v of the line from pValues[k] at pLevels[k] to pValues[k+1] at
 *               pLevels[k+1], rounded, or pValues[k] if no other pixel lies between the two
 * for k from 0 to nLevels - 2. Results are limited to what a pixel can hold. Where intervals overlap, the
 * last one counts. Pixels in no interval stay as they are, and so do those from the last level on, whatever
 * intervals they are in. AC4 takes three arrays of values, three of levels and their three lengths, for a
 * colour channel each. The source may be the destination. With levels that fall, vekiLUT_16u_C1R may choose
 * other intervals in regions of up to 6400 pixels.
 *
 * Fewer than two levels return vekStsLUTNofLevelsErr. The 16u functions return vekStsMemAllocErr when there
 * is no memory for a table. */
VEK_API StatusCode vekiLUT_8u_C1R(const uint8_t* pSrc, int32_t srcStep, uint8_t* pDst, int32_t dstStep,
                                  RegionSize roiSize, const int32_t* pValues, const int32_t* pLevels,
                                  int32_t nLevels);
VEK_API StatusCode vekiLUT_16u_C1R(const uint16_t* pSrc, int32_t srcStep, uint16_t* pDst, int32_t dstStep,
                                   RegionSize roiSize, const int32_t* pValues, const int32_t* pLevels,
                                   int32_t nLevels);
VEK_API StatusCode vekiLUT_8u_AC4R(const uint8_t* pSrc, int32_t srcStep, uint8_t* pDst, int32_t dstStep,
                                   RegionSize roiSize, const int32_t* const pValues[3],
                                   const int32_t* const pLevels[3], const int32_t nLevels[3]);
VEK_API StatusCode vekiLUT_8u_AC4IR(uint8_t* pSrcDst, int32_t srcDstStep, RegionSize roiSize,
                                    const int32_t* const pValues[3], const int32_t* const pLevels[3],
                                    const int32_t nLevels[3]);
VEK_API StatusCode vekiLUT_Linear_8u_C1R(const uint8_t* pSrc, int32_t srcStep, uint8_t* pDst, int32_t dstStep,
                                         RegionSize roiSize, const int32_t* pValues, const int32_t* pLevels,
                                         int32_t nLevels);
VEK_API StatusCode vekiLUT_Linear_16u_C1R(const uint16_t* pSrc, int32_t srcStep, uint16_t* pDst,
                                          int32_t dstStep, RegionSize roiSize, const int32_t* pValues,
                                          const int32_t* pLevels, int32_t nLevels);
VEK_API StatusCode vekiLUT_Linear_8u_AC4R(const uint8_t* pSrc, int32_t srcStep, uint8_t* pDst,
                                          int32_t dstStep, RegionSize roiSize,
                                          const int32_t* const pValues[3], const int32_t* const pLevels[3],
                                          const int32_t nLevels[3]);
VEK_API StatusCode vekiLUT_Linear_8u_AC4IR(uint8_t* pSrcDst, int32_t srcDstStep, RegionSize roiSize,
                                           const int32_t* const pValues[3], const int32_t* const pLevels[3],
                                           const int32_t nLevels[3]);

/* ---- Images: histogram, minimum and maximum, moments --------------------------------------------------- */

/* pHist[k] = the number of pixels v with pLevels[k] <= v < pLevels[k+1], modulo 2^32, for k from 0 to
 * nLevels - 2. The levels come in any order and as any numbers; intervals may overlap. AC4 takes three arrays
 * of counts, three of levels and their three lengths, for a colour channel each.
 *
 * Fewer than two levels return vekStsHistoNofLevelsErr. The 16u function returns vekStsMemAllocErr when there
 * is no memory for its counters, and sets the counts to 0. */
VEK_API StatusCode vekiHistogramRange_8u_C1R(const uint8_t* pSrc, int32_t srcStep, RegionSize roiSize,
                                             int32_t* pHist, const int32_t* pLevels, int32_t nLevels);
VEK_API StatusCode vekiHistogramRange_8u_AC4R(const uint8_t* pSrc, int32_t srcStep, RegionSize roiSize,
                                              int32_t* const pHist[3], const int32_t* const pLevels[3],
                                              const int32_t nLevels[3]);
VEK_API StatusCode vekiHistogramRange_16u_C1R(const uint16_t* pSrc, int32_t srcStep, RegionSize roiSize,
                                              int32_t* pHist, const int32_t* pLevels, int32_t nLevels);

/* The smallest and the largest pixel; of AC4 images, those of the three colour channels. Any step will do,
 * also 0 and negative ones. */
VEK_API StatusCode vekiMinMax_8u_C1R(const uint8_t* pSrc, int32_t srcStep, RegionSize roiSize, uint8_t* pMin,
                                     uint8_t* pMax);
VEK_API StatusCode vekiMinMax_8u_AC4R(const uint8_t* pSrc, int32_t srcStep, RegionSize roiSize,
                                      uint8_t pMin[3], uint8_t pMax[3]);

/* The moments of one image at a time. Threads may read a state at once, but not while it is filled. */
typedef struct MomentState MomentState;

/* A new state, which vekiMomentFree_64f releases; vekStsMemAllocErr when there is no memory. The hint is of
 * no consequence. */
VEK_API StatusCode vekiMomentInitAlloc_64f(MomentState** ppState, uint32_t hint);
VEK_API StatusCode vekiMomentFree_64f(MomentState* pState);

/* Fills the state with the moments of a region, in place of those it had. Returns vekStsStrideErr when the
 * step is shorter than a row. This function and those around it return vekStsContextMatchErr for what isn't a
 * state. */
VEK_API StatusCode vekiMoments64f_32f_C1R(const float* pSrc, int32_t srcStep, RegionSize roiSize,
                                          MomentState* pState);

/* *pValue = the sum of (x + roiOffset.x)^mOrd * (y + roiOffset.y)^nOrd * pixel(x, y) over the region, with x
 * and y counted from its first pixel. Returns vekStsSizeErr for negative orders or a sum of them above 3, and
 * vekStsChannelErr unless the state has been filled and channel is 0. */
VEK_API StatusCode vekiGetSpatialMoment_64f(const MomentState* pState, int32_t mOrd, int32_t nOrd,
                                            int32_t channel, RegionPoint roiOffset, double* pValue);

/* ---- Images: box filter -------------------------------------------------------------------------------- */

/* Each pixel becomes the mean of the maskSize.width x maskSize.height source pixels under a mask, whose cell
 * `anchor`, counted from its top left one, lies over the pixel. The source must have all of them: rows above
 * and below the region and pixels to its left and right, as far as the mask reaches. With four channels the
 * first three are averaged. Means of 8u are rounded down, or up where they almost are the next number; under
 * more than 65536 pixels, or 8100 where the caller's thread rounds down, even an area of one colour may get 1
 * darker. Means of 16u and 16s are rounded as the caller's thread rounds floats, or to the nearest, and next
 * to a half either way. Steps are rounded down to whole elements.
 *
 * The means of 32f come from running sums in the rounding mode of the caller's thread: an infinity, a huge
 * value or a NaN in the source spoils the results behind and below it.
 *
 * The destination must not overlap the source.
 *
 * After the errors of all functions on images: vekStsMaskSizeErr for a mask without pixels, vekStsAnchorErr
 * for an anchor outside of it, vekStsMemAllocErr. */
VEK_API StatusCode vekiFilterBox_8u_C1R(const uint8_t* pSrc, int32_t srcStep, uint8_t* pDst, int32_t dstStep,
                                        RegionSize roiSize, RegionSize maskSize, RegionPoint anchor);
VEK_API StatusCode vekiFilterBox_8u_AC4R(const uint8_t* pSrc, int32_t srcStep, uint8_t* pDst, int32_t dstStep,
                                         RegionSize roiSize, RegionSize maskSize, RegionPoint anchor);
VEK_API StatusCode vekiFilterBox_16u_C1R(const uint16_t* pSrc, int32_t srcStep, uint16_t* pDst,
                                         int32_t dstStep, RegionSize roiSize, RegionSize maskSize,
                                         RegionPoint anchor);
VEK_API StatusCode vekiFilterBox_16s_C1R(const int16_t* pSrc, int32_t srcStep, int16_t* pDst, int32_t dstStep,
                                         RegionSize roiSize, RegionSize maskSize, RegionPoint anchor);
VEK_API StatusCode vekiFilterBox_16s_AC4R(const int16_t* pSrc, int32_t srcStep, int16_t* pDst,
                                          int32_t dstStep, RegionSize roiSize, RegionSize maskSize,
                                          RegionPoint anchor);
VEK_API StatusCode vekiFilterBox_32f_C1R(const float* pSrc, int32_t srcStep, float* pDst, int32_t dstStep,
                                         RegionSize roiSize, RegionSize maskSize, RegionPoint anchor);

/* ---- Images: median filters ---------------------------------------------------------------------------- */

/* Each pixel becomes the median of the maskSize.width x maskSize.height source pixels under a mask, whose
 * cell `anchor`, counted from its top left one, lies over the pixel. Both sides of the mask must be odd. The
 * source must have all of these pixels, as for the box filter, and the destination must not overlap it. If
 * the mask is a single pixel, the source may be the destination.
 *
 * Medians of 8u take hardly longer under larger masks, over twice as long under more than 255 rows. Those of
 * 16u and 16s do: ten times as long under 199 x 199 pixels as under 11 x 11, thirty times from 201 x 201 on.
 *
 * After the errors of all functions on images: vekStsMaskSizeErr for an even side or one below 1,
 * vekStsAnchorErr for an anchor outside the mask, vekStsMemAllocErr. */
VEK_API StatusCode vekiFilterMedian_8u_C1R(const uint8_t* pSrc, int32_t srcStep, uint8_t* pDst,
                                           int32_t dstStep, RegionSize roiSize, RegionSize maskSize,
                                           RegionPoint anchor);
VEK_API StatusCode vekiFilterMedian_16u_C1R(const uint16_t* pSrc, int32_t srcStep, uint16_t* pDst,
                                            int32_t dstStep, RegionSize roiSize, RegionSize maskSize,
                                            RegionPoint anchor);
VEK_API StatusCode vekiFilterMedian_16s_C1R(const int16_t* pSrc, int32_t srcStep, int16_t* pDst,
                                            int32_t dstStep, RegionSize roiSize, RegionSize maskSize,
                                            RegionPoint anchor);

/* Each pixel becomes that one of the 3 x 3 (mask 33) or 5 x 5 (mask 55) source pixels around it whose colour
 * is closest to all the others: the sum of its distances, |R - R'| + |G - G'| + |B - B'|, is the least. Of
 * equals the first from the top left is taken. So no colour appears that the source doesn't have. The source
 * must have a border of one or two pixels around the region; the destination must not overlap it and keeps
 * its fourth channel. After the errors of all functions on images, vekStsMaskSizeErr for any other mask. */
VEK_API StatusCode vekiFilterMedianColor_8u_AC4R(const uint8_t* pSrc, int32_t srcStep, uint8_t* pDst,
                                                 int32_t dstStep, RegionSize roiSize, int32_t mask);
VEK_API StatusCode vekiFilterMedianColor_16s_AC4R(const int16_t* pSrc, int32_t srcStep, int16_t* pDst,
                                                  int32_t dstStep, RegionSize roiSize, int32_t mask);

/* ---- Images: dilation and erosion ---------------------------------------------------------------------- */

/* Each pixel becomes the largest (dilation) or smallest (erosion) of the 3 x 3 source pixels around it, with
 * four channels each of the first three by itself. The source must have a border of one pixel around the
 * region; it is read and never written. Steps must have room for a row of the region, the source's with its
 * border, else the status is vekStsStrideErr. In place, also vekStsMemAllocErr; otherwise the destination
 * must not overlap the source. */
VEK_API StatusCode vekiDilate3x3_8u_C1R(const uint8_t* pSrc, int32_t srcStep, uint8_t* pDst, int32_t dstStep,
                                        RegionSize roiSize);
VEK_API StatusCode vekiDilate3x3_8u_AC4R(const uint8_t* pSrc, int32_t srcStep, uint8_t* pDst, int32_t dstStep,
                                         RegionSize roiSize);
VEK_API StatusCode vekiDilate3x3_16u_C1R(const uint16_t* pSrc, int32_t srcStep, uint16_t* pDst,
                                         int32_t dstStep, RegionSize roiSize);
VEK_API StatusCode vekiDilate3x3_8u_C1IR(uint8_t* pSrcDst, int32_t srcDstStep, RegionSize roiSize);
VEK_API StatusCode vekiDilate3x3_8u_AC4IR(uint8_t* pSrcDst, int32_t srcDstStep, RegionSize roiSize);
VEK_API StatusCode vekiDilate3x3_16u_C1IR(uint16_t* pSrcDst, int32_t srcDstStep, RegionSize roiSize);
VEK_API StatusCode vekiErode3x3_8u_C1R(const uint8_t* pSrc, int32_t srcStep, uint8_t* pDst, int32_t dstStep,
                                       RegionSize roiSize);
VEK_API StatusCode vekiErode3x3_8u_AC4R(const uint8_t* pSrc, int32_t srcStep, uint8_t* pDst, int32_t dstStep,
                                        RegionSize roiSize);
VEK_API StatusCode vekiErode3x3_16u_C1R(const uint16_t* pSrc, int32_t srcStep, uint16_t* pDst,
                                        int32_t dstStep, RegionSize roiSize);
VEK_API StatusCode vekiErode3x3_8u_C1IR(uint8_t* pSrcDst, int32_t srcDstStep, RegionSize roiSize);
VEK_API StatusCode vekiErode3x3_8u_AC4IR(uint8_t* pSrcDst, int32_t srcDstStep, RegionSize roiSize);
VEK_API StatusCode vekiErode3x3_16u_C1IR(uint16_t* pSrcDst, int32_t srcDstStep, RegionSize roiSize);

/* ---- Images: fixed filters ----------------------------------------------------------------------------- */

/* Each pixel becomes a weighted sum of the pixels around it. Around its region the source must have further
 * pixels: one on every side for a 3x3 mask, two for a 5x5 one. Results for integers are exact, rounded to the
 * nearest, halves to the even neighbour, and limited to the range of their type. Those for floats follow the
 * rounding mode of the caller's thread and may differ in their last bits from one processor level or region
 * to another. Steps of 16s and 32f are rounded down to whole elements at level mx. The destination must not
 * overlap the source.
 * vekStsMemAllocErr: memory is short, or a row has tens of millions of pixels. */

/* mask is 33 (3x3 pixels) or 55 (5x5); anything else gives vekStsMaskSizeErr.
 *
 *     Gauss smooths                       Laplace finds edges         Hipass finds details
 *     1 2 1        2  7  12  7  2         -1 -1 -1  -1 -3 -4 -3 -1    the pixel times the number
 *     2 4 2 / 16   7 31  52 31  7         -1  8 -1  -3  0  6  0 -3    of pixels in the mask, less
 *     1 2 1       12 52 127 52 12 / 571   -1 -1 -1  -4  6 20  6 -4    all of them
 *                  7 31  52 31  7                   -3  0  6  0 -3
 *                  2  7  12  7  2                   -1 -3 -4 -3 -1
 *
 * Hipass 5x5 of 32f works with running sums: an infinity, a huge value or a NaN in the source spoils the
 * results behind and below it. */
VEK_API StatusCode vekiFilterGauss_8u_C1R(const uint8_t* pSrc, int32_t srcStep, uint8_t* pDst,
                                          int32_t dstStep, RegionSize roiSize, int32_t mask);
VEK_API StatusCode vekiFilterGauss_8u_AC4R(const uint8_t* pSrc, int32_t srcStep, uint8_t* pDst,
                                           int32_t dstStep, RegionSize roiSize, int32_t mask);
VEK_API StatusCode vekiFilterGauss_16s_C1R(const int16_t* pSrc, int32_t srcStep, int16_t* pDst,
                                           int32_t dstStep, RegionSize roiSize, int32_t mask);
VEK_API StatusCode vekiFilterGauss_16s_AC4R(const int16_t* pSrc, int32_t srcStep, int16_t* pDst,
                                            int32_t dstStep, RegionSize roiSize, int32_t mask);
VEK_API StatusCode vekiFilterGauss_16u_C1R(const uint16_t* pSrc, int32_t srcStep, uint16_t* pDst,
                                           int32_t dstStep, RegionSize roiSize, int32_t mask);
VEK_API StatusCode vekiFilterGauss_32f_C1R(const float* pSrc, int32_t srcStep, float* pDst, int32_t dstStep,
                                           RegionSize roiSize, int32_t mask);

VEK_API StatusCode vekiFilterHipass_8u_C1R(const uint8_t* pSrc, int32_t srcStep, uint8_t* pDst,
                                           int32_t dstStep, RegionSize roiSize, int32_t mask);
VEK_API StatusCode vekiFilterHipass_8u_AC4R(const uint8_t* pSrc, int32_t srcStep, uint8_t* pDst,
                                            int32_t dstStep, RegionSize roiSize, int32_t mask);
VEK_API StatusCode vekiFilterHipass_16s_C1R(const int16_t* pSrc, int32_t srcStep, int16_t* pDst,
                                            int32_t dstStep, RegionSize roiSize, int32_t mask);
VEK_API StatusCode vekiFilterHipass_16s_AC4R(const int16_t* pSrc, int32_t srcStep, int16_t* pDst,
                                             int32_t dstStep, RegionSize roiSize, int32_t mask);
VEK_API StatusCode vekiFilterHipass_32f_C1R(const float* pSrc, int32_t srcStep, float* pDst, int32_t dstStep,
                                            RegionSize roiSize, int32_t mask);

VEK_API StatusCode vekiFilterLaplace_8u_C1R(const uint8_t* pSrc, int32_t srcStep, uint8_t* pDst,
                                            int32_t dstStep, RegionSize roiSize, int32_t mask);
VEK_API StatusCode vekiFilterLaplace_8u_AC4R(const uint8_t* pSrc, int32_t srcStep, uint8_t* pDst,
                                             int32_t dstStep, RegionSize roiSize, int32_t mask);
VEK_API StatusCode vekiFilterLaplace_16s_C1R(const int16_t* pSrc, int32_t srcStep, int16_t* pDst,
                                             int32_t dstStep, RegionSize roiSize, int32_t mask);
VEK_API StatusCode vekiFilterLaplace_16s_AC4R(const int16_t* pSrc, int32_t srcStep, int16_t* pDst,
                                              int32_t dstStep, RegionSize roiSize, int32_t mask);
VEK_API StatusCode vekiFilterLaplace_32f_C1R(const float* pSrc, int32_t srcStep, float* pDst, int32_t dstStep,
                                             RegionSize roiSize, int32_t mask);

/* Gradients. Horiz finds horizontal edges: the row below less the row above, positive where it gets brighter
 * downwards. Vert finds vertical ones: the column on the left less that on the right. Prewitt weighs the
 * three pixels of a row or column alike, Sobel 1 2 1. */
VEK_API StatusCode vekiFilterPrewittHoriz_8u_C1R(const uint8_t* pSrc, int32_t srcStep, uint8_t* pDst,
                                                 int32_t dstStep, RegionSize roiSize);
VEK_API StatusCode vekiFilterPrewittHoriz_8u_AC4R(const uint8_t* pSrc, int32_t srcStep, uint8_t* pDst,
                                                  int32_t dstStep, RegionSize roiSize);
VEK_API StatusCode vekiFilterPrewittHoriz_16s_C1R(const int16_t* pSrc, int32_t srcStep, int16_t* pDst,
                                                  int32_t dstStep, RegionSize roiSize);
VEK_API StatusCode vekiFilterPrewittHoriz_16s_AC4R(const int16_t* pSrc, int32_t srcStep, int16_t* pDst,
                                                   int32_t dstStep, RegionSize roiSize);
VEK_API StatusCode vekiFilterPrewittHoriz_32f_C1R(const float* pSrc, int32_t srcStep, float* pDst,
                                                  int32_t dstStep, RegionSize roiSize);

VEK_API StatusCode vekiFilterPrewittVert_8u_C1R(const uint8_t* pSrc, int32_t srcStep, uint8_t* pDst,
                                                int32_t dstStep, RegionSize roiSize);
VEK_API StatusCode vekiFilterPrewittVert_8u_AC4R(const uint8_t* pSrc, int32_t srcStep, uint8_t* pDst,
                                                 int32_t dstStep, RegionSize roiSize);
VEK_API StatusCode vekiFilterPrewittVert_16s_C1R(const int16_t* pSrc, int32_t srcStep, int16_t* pDst,
                                                 int32_t dstStep, RegionSize roiSize);
VEK_API StatusCode vekiFilterPrewittVert_16s_AC4R(const int16_t* pSrc, int32_t srcStep, int16_t* pDst,
                                                  int32_t dstStep, RegionSize roiSize);
VEK_API StatusCode vekiFilterPrewittVert_32f_C1R(const float* pSrc, int32_t srcStep, float* pDst,
                                                 int32_t dstStep, RegionSize roiSize);

VEK_API StatusCode vekiFilterSobelHoriz_8u_C1R(const uint8_t* pSrc, int32_t srcStep, uint8_t* pDst,
                                               int32_t dstStep, RegionSize roiSize);
VEK_API StatusCode vekiFilterSobelHoriz_8u_AC4R(const uint8_t* pSrc, int32_t srcStep, uint8_t* pDst,
                                                int32_t dstStep, RegionSize roiSize);
VEK_API StatusCode vekiFilterSobelHoriz_16s_C1R(const int16_t* pSrc, int32_t srcStep, int16_t* pDst,
                                                int32_t dstStep, RegionSize roiSize);
VEK_API StatusCode vekiFilterSobelHoriz_16s_AC4R(const int16_t* pSrc, int32_t srcStep, int16_t* pDst,
                                                 int32_t dstStep, RegionSize roiSize);
VEK_API StatusCode vekiFilterSobelHoriz_32f_C1R(const float* pSrc, int32_t srcStep, float* pDst,
                                                int32_t dstStep, RegionSize roiSize);

VEK_API StatusCode vekiFilterSobelVert_8u_C1R(const uint8_t* pSrc, int32_t srcStep, uint8_t* pDst,
                                              int32_t dstStep, RegionSize roiSize);
VEK_API StatusCode vekiFilterSobelVert_8u_AC4R(const uint8_t* pSrc, int32_t srcStep, uint8_t* pDst,
                                               int32_t dstStep, RegionSize roiSize);
VEK_API StatusCode vekiFilterSobelVert_16s_C1R(const int16_t* pSrc, int32_t srcStep, int16_t* pDst,
                                               int32_t dstStep, RegionSize roiSize);
VEK_API StatusCode vekiFilterSobelVert_16s_AC4R(const int16_t* pSrc, int32_t srcStep, int16_t* pDst,
                                                int32_t dstStep, RegionSize roiSize);
VEK_API StatusCode vekiFilterSobelVert_32f_C1R(const float* pSrc, int32_t srcStep, float* pDst,
                                               int32_t dstStep, RegionSize roiSize);

/* ---- Images: filter with any kernel -------------------------------------------------------------------- */

/* Each pixel becomes the sum of the source pixels under a kernel, each times its tap, divided by divisor.
 * pKernel holds kernelSize.height rows of kernelSize.width taps. Its cell `anchor`, counted from the top left
 * one, lies over the pixel. This is a convolution, which mirrors the kernel both ways:
 *
 *     dst(x, y) = sum of kernel(i, j) * src(x + anchor.x - i, y + anchor.y - j) / divisor
 *
 * So the taps to the right of the anchor meet the pixels to its left. Around the region the source must have
 * what this reads: anchor.x pixels on the right, kernelSize.width - 1 - anchor.x on the left, anchor.y rows
 * below and kernelSize.height - 1 - anchor.y above. The anchor may lie outside the kernel. With four channels
 * the first three are filtered, each by itself. The destination must not overlap the source. Steps of 16s,
 * 16u and 32f are rounded down to whole elements.
 *
 * Integers are rounded to the nearest, halves to the even one, and limited to the range of their type. With a
 * power of two as divisor 8u and 16s_C1R are exact; otherwise floats decide about quotients next to a half,
 * which may then be 1 off, and the rounding mode of the caller's thread holds, except at level mx, under
 * kernels of 1 or 2 columns and in rows of less than 16 elements. 16u and 16s_AC4R divide the taps beforehand
 * and add up floats, as 32f does: in the rounding mode of the caller's thread, and in an order that the level
 * and, for 32f, the source's address may change. Apart from 8u, results may therefore differ in their last
 * bit from one level to another.
 *
 * Small taps are fast: 8u and 16s_C1R take up to four times as long when a tap needs more than 16 bits or,
 * of 16s_C1R, when the magnitudes of all taps add up to more than 65534, as those of a kernel scaled to 65536
 * do. They may take 25 times as long when that sum times the number of taps exceeds 500 million.
 *
 * After vekStsNullPtrErr come vekStsSizeErr, also for a kernel without taps, vekStsDivisorErr for a divisor
 * of 0 and vekStsStepErr for a step that is shorter than a row of the region, in the source with
 * kernelSize.width - 1 pixels more. 16u and 16s_AC4R check the kernel and the divisor before all else, and
 * return vekStsMemAllocErr if there is no memory for a kernel of more than 256 taps. */
VEK_API StatusCode vekiFilter_8u_C1R(const uint8_t* pSrc, int32_t srcStep, uint8_t* pDst, int32_t dstStep,
                                     RegionSize roiSize, const int32_t* pKernel, RegionSize kernelSize,
                                     RegionPoint anchor, int32_t divisor);
VEK_API StatusCode vekiFilter_8u_AC4R(const uint8_t* pSrc, int32_t srcStep, uint8_t* pDst, int32_t dstStep,
                                      RegionSize roiSize, const int32_t* pKernel, RegionSize kernelSize,
                                      RegionPoint anchor, int32_t divisor);
VEK_API StatusCode vekiFilter_16u_C1R(const uint16_t* pSrc, int32_t srcStep, uint16_t* pDst, int32_t dstStep,
                                      RegionSize roiSize, const int32_t* pKernel, RegionSize kernelSize,
                                      RegionPoint anchor, int32_t divisor);
VEK_API StatusCode vekiFilter_16s_C1R(const int16_t* pSrc, int32_t srcStep, int16_t* pDst, int32_t dstStep,
                                      RegionSize roiSize, const int32_t* pKernel, RegionSize kernelSize,
                                      RegionPoint anchor, int32_t divisor);
VEK_API StatusCode vekiFilter_16s_AC4R(const int16_t* pSrc, int32_t srcStep, int16_t* pDst, int32_t dstStep,
                                       RegionSize roiSize, const int32_t* pKernel, RegionSize kernelSize,
                                       RegionPoint anchor, int32_t divisor);
VEK_API StatusCode vekiFilter_32f_C1R(const float* pSrc, int32_t srcStep, float* pDst, int32_t dstStep,
                                      RegionSize roiSize, const float* pKernel, RegionSize kernelSize,
                                      RegionPoint anchor);

/* ---- Images: resize ------------------------------------------------------------------------------------ */

/* How a pixel comes from those of the source: a mode, and one of the flags if its bit is added. All but Super
 * look at 6 x 6 source pixels at most, however far they reduce: thumbnails want Super. */
typedef int32_t ResizeInterpolation;
enum {
    resizeModeNearest = 1,    /* the nearest one */
    resizeModeLinear = 2,     /* between the nearest 2 x 2 */
    resizeModeCubic = 4,      /* of 4 x 4: the cubic through them */
    resizeModeBSpline = 5,    /* B-spline: smooth, without any overshoot */
    resizeModeCatmullRom = 6, /* Catmull-Rom: sharp */
    resizeModeB05C03 = 7,     /* between the two */
    resizeModeSuper = 8,      /* the mean of all that it covers; both factors below 1 */
    resizeModeLanczos = 16,   /* of 6 x 6: the sharpest */

    /* Without a flag all pixels are written whose centre the source region reaches. With one, those that it
     * covers wholly, and those around them that it covers in part get a share: of black or, smoothly, of what
     * was there. */
    resizeFlagSubpixelEdge = 0x40000000,
    resizeFlagSmoothEdge = INT32_MIN
};

/* *pSize = the bytes that a resize with these regions and this interpolation needs as its work buffer.
 * nChannel: 1, or 4 for AC4 (3 will do); anything else is vekStsNumChannelsErr. */
VEK_API StatusCode vekiResizeGetBufSize(const RegionRect* srcRoi, const RegionRect* dstRoi, int32_t nChannel,
                                        ResizeInterpolation interpolation, int32_t* pSize);

/* Enlarges or reduces the region srcRoi of an image. The source's point (x, y) lands at (x * xFactor +
 * xShift, y * yFactor + yShift) of the destination; whole numbers are corners of pixels. For srcRoi to land
 * in the destination's corner, xShift is -srcRoi->x * xFactor, and yShift likewise.
 *
 * Only pixels in dstRoi are written, so that a picture can be made in tiles: calls that differ in dstRoi
 * alone fit together, but with an edge flag a tile that has no wholly covered pixel stays as it is. Pixels of
 * the source around srcRoi are read, too, but none outside the image. Source and destination mustn't overlap.
 *
 * Both pointers are to the first pixel of the whole image, srcSize is that of the source. The steps aren't
 * checked and may be negative. pBuffer, at any address, serves one call at a time and needs no preparation.
 * Sources with a side below 6 pixels get cubic for Lanczos, below 4 linear for all cubics. All but Nearest
 * may differ by 1 between rounding modes of the caller's thread, and all but Nearest and Linear between
 * processor levels and tiles, too.
 *
 * In this order: vekStsNullPtrErr, vekStsSizeErr, also for regions that begin left of or above an image,
 * vekStsResizeFactorErr for factors that aren't positive, vekStsInterpolationErr, vekStsResizeFactorErr for a
 * factor of 1 or more with resizeModeSuper; then warnings that nothing was written: vekStsWrongIntersectROI
 * if srcRoi begins outside the source, vekStsNoOperation if nothing of it falls into dstRoi. */
VEK_API StatusCode vekiResizeSqrPixel_8u_C1R(const uint8_t* pSrc, RegionSize srcSize, int32_t srcStep,
                                             const RegionRect* srcRoi, uint8_t* pDst, int32_t dstStep,
                                             const RegionRect* dstRoi, double xFactor, double yFactor,
                                             double xShift, double yShift, ResizeInterpolation interpolation,
                                             uint8_t* pBuffer);
VEK_API StatusCode vekiResizeSqrPixel_8u_AC4R(const uint8_t* pSrc, RegionSize srcSize, int32_t srcStep,
                                              const RegionRect* srcRoi, uint8_t* pDst, int32_t dstStep,
                                              const RegionRect* dstRoi, double xFactor, double yFactor,
                                              double xShift, double yShift, ResizeInterpolation interpolation,
                                              uint8_t* pBuffer);

/* ---- Images: Fourier and cosine transforms ------------------------------------------------------------- */

/* The Fourier transform of real images whose width W and height H are powers of two:
 *     F(u, v) = sum of f(x, y) * e^(-2 pi i (u x / W + v y / H))
 * As F(W - u, H - v) is the conjugate of F(u, v), half of the spectrum tells all of it and takes as much room
 * as the image. So it is packed, for an image of 4 x 4:
 *     F(0, 0)      Re F(1, 0)   Im F(1, 0)   F(2, 0)
 *     Re F(0, 1)   Re F(1, 1)   Im F(1, 1)   Re F(2, 1)
 *     Im F(0, 1)   Re F(1, 2)   Im F(1, 2)   Im F(2, 1)
 *     F(0, 2)      Re F(1, 3)   Im F(1, 3)   F(2, 2)
 * Columns 2u - 1 and 2u hold F(u, v) in row v. The first and the last column hold u = 0 and W / 2, which need
 * no more than v = 0 to H / 2: rows 2v - 1 and 2v, the first and the last row for v = 0 and H / 2, whose
 * imaginary part is 0. Every channel has a spectrum of its own. The last bits of results follow the rounding
 * mode of the calling thread; so do those of cosine transforms.
 *
 *     ImageFftSpec* spec;
 *     vekiFFTInitAlloc_R_32f(&spec, 9, 8, 2, 0);                            // images of 512 x 256
 *     vekiFFTFwd_RToPack_32f_C1R(image, step, spectrum, step, spec, 0);
 *     ...
 *     vekiFFTInv_PackToR_32f_C1R(spectrum, step, image, step, spec, 0);
 *     vekiFFTFree_R_32f(spec);
 */
typedef struct ImageFftSpec ImageFftSpec;

/* What the transforms of images of 2^orderX x 2^orderY pixels need; vekiFFTFree_R_32f releases it. Any number
 * of threads may use it at once. The orders go from 0 to 27, or vekStsFftOrderErr is returned; but several
 * columns of 2^27 pixels give vekStsMemAllocErr. The flag says where to divide, so that an image comes back
 * as it was; any other gives vekStsFftFlagErr:
 *     1   forward by W * H
 *     2   inverse by W * H
 *     4   both by the square root of W * H
 *     8   nowhere: the image comes back W * H times as bright
 * The hint is of no effect. */
VEK_API StatusCode vekiFFTInitAlloc_R_32f(ImageFftSpec** ppFFTSpec, int32_t orderX, int32_t orderY,
                                          int32_t flag, int32_t hint);
VEK_API StatusCode vekiFFTFree_R_32f(ImageFftSpec* pFFTSpec);

/* Forward to the packed spectrum, and back. The source may be the destination, with the same step. pBuffer is
 * null or, to keep the heap out of a loop, memory to work in: behind its first 16-byte boundary 64 bytes for
 * each row or 16 for each column, whichever is more. Images of 256 x 256 pixels or more are faster without
 * it, single rows and columns of 2^23 or more with it. Without it vekStsMemAllocErr says that the heap has
 * too little, or that several columns of 2^25 pixels or more, or several rows of 2^27, need it. Returns
 * vekStsContextMatchErr for an object that vekiFFTInitAlloc_R_32f didn't make. */
VEK_API StatusCode vekiFFTFwd_RToPack_32f_C1R(const float* pSrc, int32_t srcStep, float* pDst,
                                              int32_t dstStep, const ImageFftSpec* pFFTSpec,
                                              uint8_t* pBuffer);
VEK_API StatusCode vekiFFTFwd_RToPack_32f_C4R(const float* pSrc, int32_t srcStep, float* pDst,
                                              int32_t dstStep, const ImageFftSpec* pFFTSpec,
                                              uint8_t* pBuffer);
VEK_API StatusCode vekiFFTFwd_RToPack_32f_AC4R(const float* pSrc, int32_t srcStep, float* pDst,
                                               int32_t dstStep, const ImageFftSpec* pFFTSpec,
                                               uint8_t* pBuffer);
VEK_API StatusCode vekiFFTInv_PackToR_32f_C1R(const float* pSrc, int32_t srcStep, float* pDst,
                                              int32_t dstStep, const ImageFftSpec* pFFTSpec,
                                              uint8_t* pBuffer);
VEK_API StatusCode vekiFFTInv_PackToR_32f_C4R(const float* pSrc, int32_t srcStep, float* pDst,
                                              int32_t dstStep, const ImageFftSpec* pFFTSpec,
                                              uint8_t* pBuffer);
VEK_API StatusCode vekiFFTInv_PackToR_32f_AC4R(const float* pSrc, int32_t srcStep, float* pDst,
                                               int32_t dstStep, const ImageFftSpec* pFFTSpec,
                                               uint8_t* pBuffer);
VEK_API StatusCode vekiFFTInv_PackToR_32f_C1IR(float* pSrcDst, int32_t srcDstStep,
                                               const ImageFftSpec* pFFTSpec, uint8_t* pBuffer);
VEK_API StatusCode vekiFFTInv_PackToR_32f_AC4IR(float* pSrcDst, int32_t srcDstStep,
                                                const ImageFftSpec* pFFTSpec, uint8_t* pBuffer);

/* The cosine transform of images of any size:
 *     X(u, v) = c(u, W) * c(v, H) * sum of f(x, y) * cos(pi (2x + 1) u / 2W) * cos(pi (2y + 1) v / 2H)
 * with c(0, n) = sqrt(1 / n), else sqrt(2 / n), in column u of row v. Sides without a prime factor above 7
 * are the fast ones. */
typedef struct ImageDctSpec ImageDctSpec;

/* What the transforms of images of one size need; vekiDCTFwdFree_32f releases it. Any number of threads may
 * use it at once. The hint is of no effect. */
VEK_API StatusCode vekiDCTFwdInitAlloc_32f(ImageDctSpec** ppDCTSpec, RegionSize roiSize, int32_t hint);
VEK_API StatusCode vekiDCTFwdFree_32f(ImageDctSpec* pDCTSpec);

/* The source may be the destination, with the same step. pBuffer isn't used and may be null: all but small
 * images take memory from the heap, and vekStsMemAllocErr says that it has too little. Sides of more than 8
 * million pixels may need more than it can give. Returns vekStsContextMatchErr for an object that
 * vekiDCTFwdInitAlloc_32f didn't make. */
VEK_API StatusCode vekiDCTFwd_32f_C1R(const float* pSrc, int32_t srcStep, float* pDst, int32_t dstStep,
                                      const ImageDctSpec* pDCTSpec, uint8_t* pBuffer);
VEK_API StatusCode vekiDCTFwd_32f_AC4R(const float* pSrc, int32_t srcStep, float* pDst, int32_t dstStep,
                                       const ImageDctSpec* pDCTSpec, uint8_t* pBuffer);

#ifdef __cplusplus
}
#endif

#endif
