/*
 * Compares in-place absolute values with scalar references: integers through the library's calls,
 * which also have their errors checked, floating-point numbers through kernels picked from a
 * table.
 */
#include "frame.h"
#include "signal/kernels.h"

using namespace zelto;

namespace {

template <class T>
void expectAbsoluteValues(StatusCode (*function)(T*, int32_t)) {
    // Worked out in 64 bits, where -32768 becomes 32768 without overflow and is then clamped to
    // 32767.
    expectVector<T>({}, function, [](int64_t x) {
        return T(std::min<int64_t>(std::abs(x), std::numeric_limits<T>::max()));
    });
    // The first case has both faults, so the pointer must be checked before the length.
    expectErrors(function, {{vekStsNullPtrErr, nullptr, 0}, {vekStsSizeErr, anyDst, 0}});
}

TEST(AbsoluteValue, ofTheSmallestIsTheLargest) {
    expectAbsoluteValues(veksAbs_16s_I);
    expectAbsoluteValues(veksAbs_32s_I);
}

TEST(AbsoluteValue, floatsLoseTheirSign) {
    expectVector<float>({}, kernelOf(absKernels, [](const AbsKernels& all) { return all.absKernel_32f; }),
                        [](float x) { return std::abs(x); });
    expectVector<double>({}, kernelOf(absKernels, [](const AbsKernels& all) { return all.absKernel_64f; }),
                         [](double x) { return std::abs(x); });
}

} // namespace
