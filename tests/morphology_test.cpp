/*
 * Compares 3x3 dilation and erosion with a plain model that takes the largest or smallest of nine
 * neighbours, channel by channel. Exported functions are passed in directly, with their in-place
 * forms; layouts without an export are fetched from the kernel table by member pointers. A last
 * test fixes which status wins when several arguments are bad.
 */
#include "frame.h"
#include "image/filter/kernels.h"

using namespace zelto;

namespace {

template <class T>
void expectExtremes(Layout layout, auto pick, auto filter, auto filterInPlace) {
    auto extreme = [&](auto src, int x, int y, int c) {
        T result = src(x, y, c);
        // The nine steps go row by row: i = 5 gives the offsets (1, 0). The centre comes up again
        // at i = 4, which changes no maximum or minimum.
        for (int i = 0; i < 9; ++i) {
            result = pick(result, src(x + i % 3 - 1, y + i / 3 - 1, c));
        }
        return result;
    };
    const Given<T> given = {
        .layout = layout, .border = {1, 1, 1, 1}, .sizes = imageSizes({{8200, 3}, {5000, 3}})};
    expectImage<T>(given, filter, extreme);
    // Passing nullptr for the in-place form removes this call at compile time. A form that is
    // given must meet the same model, so it cannot let results already written count as
    // neighbours.
    if constexpr (!std::is_null_pointer_v<decltype(filterInPlace)>) {
        expectImage<T>(given, filterInPlace, extreme);
    }
}

// Layouts that no export has.
template <class T>
void expectExtremesOfPixels(ImageFunction<T, T> Layouts<T>::*function, Layout layout) {
    // Two member pointers lead to the kernel: `operation` picks dilation or erosion, `function`
    // the layout within it.
    auto pick = [=](auto operation) {
        return kernelOf(morphologyKernels,
                        [=](const MorphologyOf<T>& kernels) { return kernels.*operation.*function; });
    };
    expectExtremes<T>(
        layout, [](auto a, auto b) { return std::max(a, b); }, pick(&MorphologyOf<T>::dilate3x3), nullptr);
    expectExtremes<T>(
        layout, [](auto a, auto b) { return std::min(a, b); }, pick(&MorphologyOf<T>::erode3x3), nullptr);
}

TEST(Morphology, takesTheExtremeOfNine) {
    auto largest = [](auto a, auto b) { return std::max(a, b); };
    expectExtremes<uint8_t>(C1, largest, vekiDilate3x3_8u_C1R, vekiDilate3x3_8u_C1IR);
    expectExtremes<uint8_t>(AC4, largest, vekiDilate3x3_8u_AC4R, vekiDilate3x3_8u_AC4IR);
    expectExtremes<uint16_t>(C1, largest, vekiDilate3x3_16u_C1R, vekiDilate3x3_16u_C1IR);
    auto smallest = [](auto a, auto b) { return std::min(a, b); };
    expectExtremes<uint8_t>(C1, smallest, vekiErode3x3_8u_C1R, vekiErode3x3_8u_C1IR);
    expectExtremes<uint8_t>(AC4, smallest, vekiErode3x3_8u_AC4R, vekiErode3x3_8u_AC4IR);
    expectExtremes<uint16_t>(C1, smallest, vekiErode3x3_16u_C1R, vekiErode3x3_16u_C1IR);
}

TEST(Morphology, ofEveryLayout) {
    expectExtremesOfPixels(&Layouts<uint8_t>::c3, C3);
    expectExtremesOfPixels(&Layouts<uint16_t>::c3, C3);
    expectExtremesOfPixels(&Layouts<uint16_t>::ac4, AC4);
}

// Null pointers win over bad steps, steps over sizes, sizes over strides. The source row needs its
// border as well: 10 pixels and 2 beside them are 24 bytes, so 23 fails, while the destination
// needs just 20.
TEST(Morphology, errors) {
    expectErrors(vekiDilate3x3_16u_C1R,
                 {{vekStsNullPtrErr, nullptr, 0, anyDst, 0, {0, 0}},
                  {vekStsNullPtrErr, anySrc, 0, nullptr, 0, {0, 0}},
                  {vekStsStepErr, anySrc, 0, anyDst, 20, {0, 0}},
                  {vekStsStepErr, anySrc, 20, anyDst, 0, {0, 0}},
                  {vekStsSizeErr, anySrc, 1, anyDst, 1, {0, 1}},
                  {vekStsSizeErr, anySrc, 1, anyDst, 1, {1, 0}},
                  {vekStsStrideErr, anySrc, 23, anyDst, 20, {10, 1}},
                  {vekStsStrideErr, anySrc, 24, anyDst, 19, {10, 1}},
                  {vekStsStrideErr, anySrc, INT32_MAX, anyDst, INT32_MAX, {INT32_MAX, 1}}});
    // Here 12 pixels of 4 bytes need 48. A width of 1 << 28 needs (1 << 30) + 8 bytes, which a
    // step of INT32_MAX covers, so that call gets past the stride check and fails for memory.
    expectErrors(vekiErode3x3_8u_AC4IR, {{vekStsNullPtrErr, nullptr, 0, {0, 0}},
                                         {vekStsStepErr, anyDst, 0, {0, 0}},
                                         {vekStsSizeErr, anyDst, 1, {0, 1}},
                                         {vekStsStrideErr, anyDst, 47, {10, 1}},
                                         {vekStsStrideErr, anyDst, INT32_MAX, {1 << 30, 1}},
                                         {vekStsMemAllocErr, anyDst, INT32_MAX, {1 << 28, 1}}});
}

} // namespace
