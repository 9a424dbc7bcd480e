/*
 * Tests copies between one, three and four channels, and the setting of rows with or without a
 * mask. Most tests hand expectImage the layouts, the function and a model of the right pixel. The
 * others call the function themselves at each processor level, where memory protection, unusual
 * steps or wrong arguments matter. The last tests take kernels straight from copyKernels instead
 * of going through a public function.
 */
#include "image/convert/kernels.h"
#include "kernels.h"

using namespace zelto;

namespace {

// The model of a plain copy: the destination has the element that the source has in the same place
// and channel.
auto same = [](auto src, int x, int y, int c) { return src(x, y, c); };

TEST(Channels, copyOneFromOrToFour) {
    expectImage<uint8_t>({.layout = C1, .dstLayout = oneOfC4}, vekiCopy_8u_C1C4R, same);
    expectImage<int16_t>({.layout = C1, .dstLayout = oneOfC4}, vekiCopy_16s_C1C4R, same);
    expectImage<uint8_t>({.layout = oneOfC4, .dstLayout = C1}, vekiCopy_8u_C4C1R, same);
    expectImage<int16_t>({.layout = oneOfC4, .dstLayout = C1}, vekiCopy_16s_C4C1R, same);
}

// The first time that a copy writes to a page, another thread seems to have filled the other three channels
// there an instant before: a signal handler does it. What the copy may have read earlier must not come back.
template <class T>
void expectOthersUntouched(StatusCode (*copy)(const T*, int32_t, T*, int32_t, RegionSize)) {
    // Three pages, so that the copy also crosses from one page to the next. For 8 bits these are
    // 12288 elements, or 3072 pixels of four.
    constexpr int32_t page = 4096, bytes = 3 * page, elements = bytes / sizeof(T), width = elements / 4;
    struct sigaction before, onWrite = {};
    onWrite.sa_flags = SA_SIGINFO;
    // Runs on the first write to a page that is still read-only. After it returns, the same write
    // is tried again and succeeds, as the page is writable by then. The lambda captures nothing,
    // since sa_sigaction takes a plain function pointer.
    onWrite.sa_sigaction = [](int, siginfo_t* info, void*) {
        // -page has its low 12 bits clear, so the mask leads from the faulting address to the
        // start of its page.
        T* pixels = reinterpret_cast<T*>(uintptr_t(info->si_addr) & -page);
        mprotect(pixels, page, PROT_READ | PROT_WRITE);
        for (size_t i = 0; i < page / sizeof(T); ++i) {
            // The copied channel gets 0, which only the copy can turn into 1. The others get 2: a
            // copy that read them as 0 before the fault and wrote them back would undo that.
            pixels[i] = i % 4 == 0 ? 0 : 2;
        }
    };
    sigaction(SIGSEGV, &onWrite, &before);
    forEachLevel([&] {
        // New for each level, because the handler leaves the pages writable and a second copy
        // would no longer fault.
        void* memory = mmap(nullptr, bytes, PROT_READ, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
        ASSERT_NE(memory, MAP_FAILED);
        T* image = static_cast<T*>(memory);
        copy(std::vector<T>(width, 1).data(), bytes / 4, image, bytes, {width, 1});
        int wrong = 0;
        for (int i = 0; i < elements; ++i) {
            wrong += image[i] != (i % 4 == 0 ? 1 : 2);
        }
        EXPECT_EQ(wrong, 0);
        munmap(memory, bytes);
    });
    // From here on, a bad access in another test must end in a crash again and not in the handler.
    sigaction(SIGSEGV, &before, nullptr);
}

TEST(Channels, othersMayFillTheOtherThree) {
    expectOthersUntouched(vekiCopy_8u_C1C4R);
    expectOthersUntouched(vekiCopy_16s_C1C4R);
}

TEST(Channels, spread) {
    expectImage<uint8_t>({.layout = C3, .dstLayout = AC4}, vekiCopy_8u_C3AC4R, same);
    expectImage<uint8_t>({.layout = C1, .dstLayout = C3}, vekiDup_8u_C1C3R,
                         [](auto src, int x, int y, int) { return src(x, y); });
}

TEST(Channels, followAnyStep) {
    forEachLevel([] {
        const uint8_t src[] = {1, 2};
        std::array<uint8_t, 12> dst;
        // A source step of 0 reads the same row twice. The destination starts with its second half
        // and goes back 6 bytes, so both halves are filled with the same row.
        EXPECT_EQ(vekiDup_8u_C1C3R(src, 0, &dst[6], -6, {2, 2}), vekStsNoErr);
        EXPECT_EQ(dst, (std::array<uint8_t, 12>{1, 1, 1, 2, 2, 2, 1, 1, 1, 2, 2, 2}));
    });
}

TEST(Channels, checkArguments) {
    // A size without rows is an error too, so the first two cases also show that null pointers are
    // reported before the size.
    constexpr RegionSize none = {1, 0};
    for (auto function : {vekiCopy_8u_C1C4R, vekiCopy_8u_C4C1R, vekiCopy_8u_C3AC4R, vekiDup_8u_C1C3R}) {
        expectErrors(function, {{vekStsNullPtrErr, nullptr, 4, anyDst, 4, none},
                                {vekStsNullPtrErr, anySrc, 4, nullptr, 4, none},
                                {vekStsSizeErr, anySrc, 4, anyDst, 4, none},
                                {vekStsNoErr, anySrc, 0, anyDst, 0, {1, 1}}}); // any step will do
    }
}

// Pixels that a mask selects, or all, from one value or a row.
template <class T>
void expectRowsSet() {
    // Has to be at least as long as the widest row of vectorSizes().
    std::vector<uint8_t> mask(5000);
    for (size_t i = 0; i < mask.size(); ++i) {
        // Three pixels of seven are candidates, with changing values, as any byte but 0 selects: 8
        // does so with the value 8, while 10 is skipped.
        mask[i] = i % 7 < 3 ? uint8_t(i) : 0;
    }
    static constexpr T value[] = {1, 2, 3, 4};
    for (const uint8_t* selected :
         {static_cast<const uint8_t*>(nullptr), static_cast<const uint8_t*>(mask.data())}) {
        auto expect = [=](bool isCopy) {
            return [=](Layout layout, auto function) {
                // Fits a kernel for rows to the form that expectImage calls: steps are dropped,
                // and when setting, the four values take the place of the source.
                auto call = [=](const T* src, int32_t, T* dst, int32_t, RegionSize size) {
                    return function(isCopy ? src : value, dst, size.width, selected);
                };
                expectImage<T>({.layout = layout, .inPlace = false, .sizes = vectorSizes()}, call,
                               [=](const Image<T>& src, const Image<T>& dst) {
                                   for (int x = 0; x < src.size.width; ++x) {
                                       // Pixels that aren't selected are left out here, so the
                                       // destination has to keep what it had there.
                                       for (int c = 0; c < layout.used && (!selected || selected[x]); ++c) {
                                           dst.set(x, 0, c, isCopy ? src(x, 0, c) : value[c]);
                                       }
                                   }
                               });
            };
        };
        forEachLayout(copyKernels, &RowsOf<T>::set, expect(false));
        forEachLayout(copyKernels, &RowsOf<T>::copy, expect(true));
    }
}

TEST(Channels, setRows) {
    expectRowsSet<uint8_t>();
    expectRowsSet<uint16_t>();
    expectRowsSet<int32_t>();
}

TEST(Channels, gainOrLoseAlpha) {
    // Wraps a member of CopyKernels in a function that expectImage can call, by way of kernelOf.
    auto copy = [](auto member) {
        return kernelOf(copyKernels, [=](const CopyKernels& kernels) { return kernels.*member; });
    };
    expectImage<uint8_t>({.layout = AC4, .dstLayout = C3}, copy(&CopyKernels::copy_8u_AC4C3), same);
    expectImage<uint16_t>({.layout = AC4, .dstLayout = C3}, copy(&CopyKernels::copy_16u_AC4C3), same);
    expectImage<uint16_t>({.layout = C3, .dstLayout = AC4}, copy(&CopyKernels::copy_16u_C3AC4), same);
}

} // namespace
