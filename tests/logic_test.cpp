/*
 * Checks the bitwise and shift functions on vectors against models of one line in plain C++. A
 * template takes the functions of one element type and hands each to expectVector, together with a
 * lambda that computes a single element; the tests then name the functions for each type. Faulty
 * calls go to expectErrors, whose rows hold the expected status and then the arguments.
 */
#include "frame.h"
#include "signal/kernels.h"

using namespace zelto;

namespace {

template <class T>
void expectLogic(auto andC, auto orC, auto xorC, auto and2, auto or2, auto xor2, auto complement,
                 auto complementInPlace) {
    // No bits, a mixed pattern and all bits. The cast keeps the pattern's low part: 0x71 for
    // bytes, 0x0F71 for 16 bits.
    for (T val : {T(0), T(0xA53C0F71), T(-1)}) {
        expectVector<T>({}, withConstant(andC, val), [&](T x) { return x & val; });
        expectVector<T>({}, withConstant(orC, val), [&](T x) { return x | val; });
        expectVector<T>({}, withConstant(xorC, val), [&](T x) { return x ^ val; });
    }
    expectVector<T>({}, and2, [](T a, T b) { return a & b; });
    expectVector<T>({}, or2, [](T a, T b) { return a | b; });
    expectVector<T>({}, xor2, [](T a, T b) { return a ^ b; });
    expectVector<T>({}, complement, [](T x) { return ~x; });
    expectVector<T>({}, complementInPlace, [](T x) { return ~x; });
}

TEST(Logic, combinesBits) {
    expectLogic<uint8_t>(veksAndC_8u, veksOrC_8u, veksXorC_8u, veksAnd_8u, veksOr_8u, veksXor_8u, veksNot_8u,
                         veksNot_8u_I);
    expectLogic<uint16_t>(veksAndC_16u, veksOrC_16u, veksXorC_16u, veksAnd_16u, veksOr_16u, veksXor_16u,
                          veksNot_16u, veksNot_16u_I);
    expectLogic<uint32_t>(veksAndC_32u, veksOrC_32u, veksXorC_32u, veksAnd_32u, veksOr_32u, veksXor_32u,
                          veksNot_32u, veksNot_32u_I);
}

TEST(Logic, checksArguments) {
    // The null pointers with a length of 0 show that pointers are checked before the length.
    expectErrors(veksAndC_16u, {{vekStsNullPtrErr, nullptr, 0, anyDst, 0},
                                {vekStsNullPtrErr, anySrc, 1, nullptr, 1},
                                {vekStsSizeErr, anySrc, 0, anyDst, 0}});
    expectErrors(veksXor_32u, {{vekStsNullPtrErr, nullptr, anySrc, anyDst, 0},
                               {vekStsNullPtrErr, anySrc, nullptr, anyDst, 1},
                               {vekStsNullPtrErr, anySrc, anySrc, nullptr, 1},
                               {vekStsSizeErr, anySrc, anySrc, anyDst, -1}});
    expectErrors(veksNot_8u_I, {{vekStsNullPtrErr, nullptr, 0}, {vekStsSizeErr, anyDst, 0}});
}

template <class T>
void expectShifts(auto left, auto right) {
    constexpr int bits = 8 * sizeof(T);
    // The counts lie around the element's width and at the far end. C++ leaves shifts by the
    // operand's width or more undefined, so the models never do them: on the left nothing remains
    // from bits on, and on the right 63 places already leave just the sign. A right shift rounds
    // down, so -5 by 1 gives -3.
    for (int32_t val : {0, 1, bits - 1, bits, bits + 1, INT32_MAX}) {
        expectVector<T>({}, withConstant(left, val),
                        [&](T x) { return val < bits ? uint64_t(x) << val : 0; });
        expectVector<T>({}, withConstant(right, val), [&](T x) { return int64_t(x) >> std::min(val, 63); });
    }
    // A count of -1 is an error only once the length is valid, and a count of bits is no error of
    // its own.
    expectErrors(left, {{vekStsNullPtrErr, nullptr, bits, anyDst, 0},
                        {vekStsNullPtrErr, anySrc, -1, nullptr, 0},
                        {vekStsSizeErr, anySrc, -1, anyDst, 0},
                        {vekStsSizeErr, anySrc, bits, anyDst, 0},
                        {vekStsShiftErr, anySrc, -1, anyDst, 1}});
}

TEST(Shifts, leftLosesBitsAndRightRoundsDown) {
    expectShifts<uint8_t>(veksLShiftC_8u, veksRShiftC_8u);
    expectShifts<uint16_t>(veksLShiftC_16u, veksRShiftC_16u);
    expectShifts<int32_t>(veksLShiftC_32s, veksRShiftC_32s);
}

TEST(Shifts, rightOfShortIntegers) {
    // For 16 bits a shift by 15 leaves 0 or -1, and further places change nothing, so the model
    // stops there.
    for (int count : {0, 1, 15, 16, INT32_MAX}) {
        expectVector<int16_t>(
            {},
            [=](const int16_t* src, int16_t* dst, int32_t len) {
                return shiftKernels()->rShiftCKernel_16s(src, count, dst, len);
            },
            [=](int16_t x) { return int16_t(x >> std::min(count, 15)); });
    }
}

} // namespace
