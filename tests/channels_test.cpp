#include "frame.h"

using namespace zelto;

namespace {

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
    constexpr int32_t page = 4096, bytes = 3 * page, elements = bytes / sizeof(T), width = elements / 4;
    struct sigaction before, onWrite = {};
    onWrite.sa_flags = SA_SIGINFO;
    onWrite.sa_sigaction = [](int, siginfo_t* info, void*) {
        T* pixels = reinterpret_cast<T*>(uintptr_t(info->si_addr) & -page);
        mprotect(pixels, page, PROT_READ | PROT_WRITE);
        for (size_t i = 0; i < page / sizeof(T); ++i) {
            pixels[i] = i % 4 == 0 ? 0 : 2;
        }
    };
    sigaction(SIGSEGV, &onWrite, &before);
    forEachLevel([&] {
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
        EXPECT_EQ(vekiDup_8u_C1C3R(src, 0, &dst[6], -6, {2, 2}), vekStsNoErr);
        EXPECT_EQ(dst, (std::array<uint8_t, 12>{1, 1, 1, 2, 2, 2, 1, 1, 1, 2, 2, 2}));
    });
}

TEST(Channels, checkArguments) {
    constexpr RegionSize none = {1, 0};
    for (auto function : {vekiCopy_8u_C1C4R, vekiCopy_8u_C4C1R, vekiCopy_8u_C3AC4R, vekiDup_8u_C1C3R}) {
        expectErrors(function, {{vekStsNullPtrErr, nullptr, 4, anyDst, 4, none},
                                {vekStsNullPtrErr, anySrc, 4, nullptr, 4, none},
                                {vekStsSizeErr, anySrc, 4, anyDst, 4, none}});
    }
}

} // namespace
