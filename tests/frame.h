// What tests stand on. A test gives a call and a plain model of it; the frame runs both at every processor
// level, in many sizes, with buffers at odd addresses and flush with unreadable pages, also in place, and
// compares every byte, those around the destination too:
//
//     expectVector<uint8_t>({}, veksNot_8u, [](uint8_t x) { return ~x; });
//
//     expectImage<uint8_t>({.layout = AC4}, with(vekiThreshold_LTVal_8u_AC4R, thresholds, values),
//                          [&](auto src, int x, int y, int c) {
//                              return src(x, y, c) < thresholds[c] ? values[c] : src(x, y, c);
//                          });
//
// The destination may have a size of its own, and a function may want a work buffer:
//
//     expectImage<uint8_t>({.dstSize = [](RegionSize src) { return RegionSize{2 * src.width, src.height}; }},
//                          [](auto src, int srcStep, RegionSize srcSize, auto dst, int dstStep,
//                             RegionSize dstSize) {
//                              WorkBuffer buffer(bytesFor(dstSize), 5);
//                              return enlarge(src, srcStep, srcSize, dst, dstStep, dstSize, buffer);
//                          },
//                          [](auto src, int x, int y, int c) { return src(x / 2, y, c); });
#pragma once

#include "core/dispatch.h"
#include "core/memory.h"
#include "zelto.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <csignal>
#include <cstring>
#include <functional>
#include <gtest/gtest.h>
#include <iomanip>
#include <limits>
#include <random>
#include <source_location>
#include <sstream>
#include <sys/mman.h>
#include <tuple>
#include <utility>
#include <vector>

namespace zelto {

// ---- Levels -----------------------------------------------------------------------------------------------

inline constexpr const char* levelTags[] = {"mx", "m7", "u8", "y8", "e9"};

inline ProcessorLevel currentLevel() {
    return ProcessorLevel(gDispatchLevel);
}

// Runs body at every level that this machine has.
template <class Body>
void forEachLevel(Body body) {
    const bool supported[] = {true, bool(__builtin_cpu_supports("sse3")),
                              bool(__builtin_cpu_supports("ssse3")), bool(__builtin_cpu_supports("sse4.1")),
                              bool(__builtin_cpu_supports("avx"))};
    const int32_t before = gDispatchLevel;
    for (int32_t level = levelMx; level <= levelE9 && supported[level]; ++level) {
        gDispatchLevel = level;
        SCOPED_TRACE(levelTags[level]);
        body();
    }
    gDispatchLevel = before;
}

// ---- What tests work on -----------------------------------------------------------------------------------

// Elements from one pixel to the next; how many of them count; how many the last pixel has in memory.
struct Layout {
    int channels, used = channels, last = used;

    bool operator==(const Layout&) const = default;
};
inline constexpr Layout C1{1}, C3{3}, C4{4}, AC4{4, 3, 4};
inline constexpr Layout oneOfC4{4, 1}; // one channel of four: the one that the pointer picks

struct Border {
    int left, top, right, bottom;

    bool operator==(const Border&) const = default;
};

// What a filter reads around its region, if pixels lie under the mask's anchor.
inline Border borderOf(RegionSize mask, RegionPoint anchor) {
    return {anchor.x, anchor.y, mask.width - 1 - anchor.x, mask.height - 1 - anchor.y};
}

// An image at any address, or a vector, which has one row. Models read it as `src(x, y, c)` or `src(i)`.
template <class T>
struct Image {
    T* pixels;
    int32_t step;
    RegionSize size;
    Layout layout;
    int64_t distance; // from row to row: the step, unless the function rounds it
    char* block;      // the image's memory and some around it
    size_t blockSize;

    char* at(int x, int y = 0, int c = 0) const {
        return reinterpret_cast<char*>(pixels) + y * distance +
               (x * layout.channels + c) * int64_t(sizeof(T));
    }
    T operator()(int x, int y = 0, int c = 0) const {
        T value;
        memcpy(&value, at(x, y, c), sizeof value);
        return value;
    }
    void set(int x, int y, int c, T value) const { memcpy(at(x, y, c), &value, sizeof value); }

    Image moved(ptrdiff_t bytes) const {
        Image other = *this;
        other.pixels = reinterpret_cast<T*>(at(0) + bytes);
        other.block += bytes;
        return other;
    }
};

template <class T>
bool sameBits(T got, T expected) {
    return memcmp(&got, &expected, sizeof(T)) == 0 || (got != got && expected != expected);
}

// What a function makes of steps that are no whole number of elements.
enum class OddSteps { followed, roundedDown, roundedDownAtMx, untried };

// What a test may choose: `{.layout = AC4, .border = {1, 1, 1, 1}}`.
template <class S, class D = S>
struct Given {
    Layout layout = C1, dstLayout = layout;
    Border border = {}; // pixels around the source's region that the function may read
    OddSteps oddSteps = OddSteps::followed;
    // The source is tried as destination too, unless types or layouts differ or there is a border.
    bool inPlace = true;
    std::vector<RegionSize> sizes = {}; // none: many; a vector has one row, `{{length, 1}}`
    std::function<RegionSize(RegionSize src)> dstSize = {}; // none: the source's
    std::vector<S> values = {}, secondValues = {}; // the sources' elements, taken in turn; none: random
    StatusCode status = vekStsNoErr;
    bool (*same)(D got, D expected) = sameBits<D>; // or two NaNs
    double error = 0; // that any value may have besides, in units of the largest that is expected
    ProcessorLevel lowestLevel = levelMx; // that has the function
};

// Every value of an 8- or 16-bit type, and every pair of values of an 8-bit type, as vectors.
template <class S, class D = S>
Given<S, D> everyValue();
template <class T>
Given<T> everyPair();

// Numbers of every magnitude, many at the limits of integer types; floats with fractions and ties. These are
// the usual values, but every 31st float is then a NaN, infinite, huge or tiny, which running sums don't
// survive.
template <class T>
std::vector<T> finiteValues(uint32_t seed = 0);

// Every short length and width, so that all tails occur, and some longer ones. A function that works on wide
// images in parts wants one more.
inline std::vector<RegionSize> vectorSizes();
inline std::vector<RegionSize> imageSizes(std::initializer_list<RegionSize> more = {});

// ---- Checks -----------------------------------------------------------------------------------------------

// `call` is a function or what calls it:
//     call(src, dst, len), call(src1, src2, dst, len) or, in place, call(srcDst, len)
// `model` gives an element of the result: model(x) or model(x1, x2).
template <class T, class Call, class Model>
void expectVector(Given<T> given, Call call, Model model,
                  std::source_location where = std::source_location::current());

// call(src, srcStep, dst, dstStep, size) or, in place, call(srcDst, step, size), or with two sizes
// call(src, srcStep, srcSize, dst, dstStep, dstSize)
// model(src, x, y, c) gives an element; or model(src, dst) sets them all with `dst.set(x, y, c, value)`.
template <class S, class D = S, class Call, class Model>
void expectImage(Given<S, D> given, Call call, Model model,
                 std::source_location where = std::source_location::current());

// For results that are no image: body(src) calls the function with `src.pixels, src.step, src.size` and
// expects. For vectors `{.sizes = vectorSizes()}`.
template <class T, class Body>
void forEachImage(Given<T> given, Body body, std::source_location where = std::source_location::current());

// A function with the arguments that follow the buffers and their size:
//     with(vekiThreshold_LTVal_8u_C1R, threshold, value)
template <class Function, class... Last>
auto with(Function function, Last... last) {
    return
        [=](auto... first) -> decltype(function(first..., last...)) { return function(first..., last...); };
}

// A function that no export reaches, for each call picked anew from the running level's table:
//     kernelOf(thresholdKernels, [](const ThresholdsOf<T>& kernels) { return kernels.gtVal.c3; })
template <class Table, class Pick>
auto kernelOf(const Table* (*table)(), Pick pick) {
    return [=](auto... all) -> decltype(pick(*table())(all...)) { return pick(*table())(all...); };
}

// The same where a constant stands between source and destination:
//     withConstant(veksMulC_8u_Sfs, constant, scaleFactor)
template <class T, class Constant, class... Last>
auto withConstant(StatusCode (*function)(const T*, Constant, T*, int32_t, Last...),
                  std::type_identity_t<Constant> constant, std::type_identity_t<Last>... last) {
    return [=](const T* src, T* dst, int32_t len) { return function(src, constant, dst, len, last...); };
}

// An argument that converts to any pointer, to memory that must stay as it is.
struct AnyPointer {
    std::array<char, 4096> memory;

    AnyPointer() { memory.fill(0x5A); }

    template <class T>
    operator T*() const {
        return reinterpret_cast<T*>(const_cast<char*>(memory.data()));
    }
};
inline AnyPointer anySrc, anyDst;

// While it lives, the heap has nothing to give, or only some blocks.
class EmptyHeap {
public:
    explicit EmptyHeap(int blocks = 0) : leftBefore(std::exchange(left, blocks)) {
        gMemoryFunctions.allocate = [](size_t size) { return left-- > 0 ? malloc(size) : nullptr; };
    }
    EmptyHeap(const EmptyHeap&) = delete;
    ~EmptyHeap() {
        gMemoryFunctions = before;
        left = leftBefore;
    }

private:
    static inline int left;
    const int leftBefore;
    const MemoryFunctions before = gMemoryFunctions;
};

// The work buffer that a function wants from its caller, up to an unreadable page. A misalignment, its
// address modulo 64, may leave up to 63 bytes before the page, where only writing is noticed. Made within the
// call, one at a time.
class WorkBuffer {
public:
    explicit WorkBuffer(int32_t bytes) : WorkBuffer(bytes, -bytes & 63) {}
    WorkBuffer(int32_t bytes, int misalignment);
    WorkBuffer(const WorkBuffer&) = delete;
    ~WorkBuffer();

    operator uint8_t*() const { return image.pixels; }

private:
    Image<uint8_t> image;
};

// In each line a status and the arguments that give it:
//     expectErrors(veksCopy_8u, {{vekStsNullPtrErr, nullptr, anyDst, 1},
//                                {vekStsSizeErr, anySrc, anyDst, 0}});
template <class... Parameters>
void expectErrors(StatusCode (*function)(Parameters...),
                  std::initializer_list<std::type_identity_t<std::tuple<StatusCode, Parameters...>>> cases,
                  std::source_location where = std::source_location::current()) {
    for (const auto& line : cases) {
        std::string faults;
        forEachLevel([&] {
            const StatusCode got =
                std::apply([&](StatusCode, Parameters... all) { return function(all...); }, line);
            const bool changed = anyDst.memory != AnyPointer().memory;
            if (got != std::get<0>(line) || changed) {
                faults += std::string("\n  ") + levelTags[currentLevel()] + " returned " +
                          std::to_string(got) + (changed ? " and wrote to the destination" : "");
                anyDst = {};
            }
        });
        if (!faults.empty()) {
            ADD_FAILURE_AT(where.file_name(), int(where.line())) << testing::PrintToString(line) << faults;
        }
    }
}

// ---- Values and sizes -------------------------------------------------------------------------------------

template <class T>
std::vector<T> finiteValues(uint32_t seed) {
    std::mt19937 random(seed);
    std::vector<T> values(65521);
    for (T& value : values) {
        const int nearby = int(random() % 3) - 1;
        if constexpr (std::is_floating_point_v<T>) {
            static constexpr T limits[] = {0, 1, 255, 32767, 32768, 65535, 2147483648};
            const T choices[] = {T(random() >> 8) / 65536, T(random() % 600) / 2,
                                 std::nextafter(limits[random() % 7] + T(nearby) / 2, T(random() % 256))};
            value = choices[random() % 3] * (random() % 4 ? 1 : -1);
        } else {
            using Limits = std::numeric_limits<T>;
            const T limits[] = {Limits::min(), Limits::max(), 0, Limits::max() / 2 + 1}, any = T(random());
            const T choices[] = {any, T(any >> random() % Limits::digits),
                                 T(limits[random() % 4] + unsigned(nearby))};
            value = choices[random() % 3];
        }
    }
    return values;
}

template <class T>
std::vector<T> anyValues(uint32_t seed) {
    std::vector<T> values = finiteValues<T>(seed);
    if constexpr (std::is_floating_point_v<T>) {
        using Limits = std::numeric_limits<T>;
        const T special[] = {Limits::quiet_NaN(), Limits::infinity(), Limits::max(), Limits::min(),
                             Limits::denorm_min()};
        for (size_t i = 0; i < values.size(); i += 31) {
            values[i] = std::copysign(special[i % 5], values[i]);
        }
    }
    return values;
}

template <class S, class D>
Given<S, D> everyValue() {
    Given<S, D> given;
    for (int i = 0; i < 1 << 8 * sizeof(S); ++i) {
        given.values.push_back(S(i));
    }
    given.sizes = {{1 << 8 * sizeof(S), 1}};
    return given;
}

template <class T>
Given<T> everyPair() {
    Given<T> given;
    for (int i = 0; i < 1 << 16; ++i) {
        given.values.push_back(T(i));
        given.secondValues.push_back(T(i >> 8));
    }
    given.sizes = {{1 << 16, 1}};
    return given;
}

inline std::vector<RegionSize> vectorSizes() {
    std::vector<RegionSize> sizes;
    for (int length = 1; length <= 70; ++length) {
        sizes.push_back({length, 1});
    }
    sizes.insert(sizes.end(), {{255, 1}, {4099, 1}});
    return sizes;
}

inline std::vector<RegionSize> imageSizes(std::initializer_list<RegionSize> more) {
    std::vector<RegionSize> sizes;
    for (int width = 1; width <= 40; ++width) {
        sizes.push_back({width, 1 + width % 4});
    }
    sizes.insert(sizes.end(), {{1, 40}, {33, 33}, {67, 3}, {130, 2}});
    sizes.insert(sizes.end(), more);
    return sizes;
}

// ---- Buffers between unreadable pages ---------------------------------------------------------------------

namespace frame {

// Each has two shadows, at the same addresses within a page: what was given, for models to read, and what is
// expected.
struct GuardedMemory {
    static constexpr ptrdiff_t room = 64 << 20, guard = 1 << 20;
    static constexpr ptrdiff_t toGiven = room + guard, toExpected = 2 * toGiven;
    char *begin, *end;

    GuardedMemory() {
        void* all =
            mmap(nullptr, 3 * toGiven + guard, PROT_NONE, MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE, -1, 0);
        begin = static_cast<char*>(all) + guard;
        end = begin + room;
        for (ptrdiff_t shadow : {ptrdiff_t(0), toGiven, toExpected}) {
            if (all == MAP_FAILED || mprotect(begin + shadow, room, PROT_READ | PROT_WRITE) != 0) {
                perror("GuardedMemory");
                abort();
            }
        }
    }
};

enum Buffer { source, secondSource, destination, workBuffer, bufferCount };

// What the running call was given, for messages.
struct RunningCall {
    std::source_location where;
    struct {
        const char* pixels;
        int32_t step;
        RegionSize size;
    } images[bufferCount];

    std::string describe(const void* touched = nullptr) const {
        static const char* const names[] = {"source", "second source", "destination", "work buffer"};
        std::ostringstream text;
        for (int i = 0; i < bufferCount; ++i) {
            if (const auto [pixels, step, size] = images[i]; pixels) {
                text << "\n  " << names[i] << ": " << size.width << " x " << size.height << ", step " << step
                     << ", address % 64 = " << uintptr_t(pixels) % 64;
                const ptrdiff_t distance = uintptr_t(touched) - uintptr_t(pixels);
                if (std::abs(distance) < GuardedMemory::room) {
                    text << ", touched at byte " << distance;
                }
            }
        }
        return text.str();
    }
};
inline RunningCall runningCall;

// Tells which call touched an unreadable page, then lets whoever handled the signal before (the address
// sanitizer) have it.
inline bool reportFaults() {
    static struct sigaction before;
    struct sigaction action = {};
    action.sa_flags = SA_SIGINFO;
    action.sa_sigaction = [](int signal, siginfo_t* info, void*) {
        fprintf(stderr, "%s:%d: outside the buffers at level %s%s\n", runningCall.where.file_name(),
                int(runningCall.where.line()), levelTags[gDispatchLevel],
                runningCall.describe(info->si_addr).c_str());
        sigaction(signal, &before, nullptr);
    };
    return sigaction(SIGSEGV, &action, &before) == 0;
}

inline const GuardedMemory& guardedMemory(Buffer buffer) {
    static const GuardedMemory all[bufferCount];
    static const bool reporting [[maybe_unused]] = reportFaults();
    return all[buffer];
}

constexpr uint8_t untouched = 0xA5; // what destinations and all surroundings hold

struct Placement {
    bool atEnd;
    int offset, gap; // bytes between the unreadable page and the image, and between its rows
};

template <class T>
Image<T> place(Buffer buffer, RegionSize size, Layout layout, Border border, OddSteps oddSteps,
               Placement placement) {
    const int64_t pixelSize = sizeof(T) * layout.channels;
    const int64_t columns = border.left + size.width + border.right,
                  rows = border.top + size.height + border.bottom;
    const int64_t step =
        columns * pixelSize + placement.gap * (oddSteps == OddSteps::untried ? pixelSize : 1);
    const bool rounded = oddSteps == OddSteps::roundedDown ||
                         (oddSteps == OddSteps::roundedDownAtMx && currentLevel() == levelMx);
    const int64_t distance = rounded ? step - step % sizeof(T) : step;
    const int64_t bytes = (rows - 1) * distance + ((columns - 1) * layout.channels + layout.last) * sizeof(T);

    const GuardedMemory& memory = guardedMemory(buffer);
    char* first = placement.atEnd ? memory.end - placement.offset - bytes : memory.begin + placement.offset;
    char* pixels = first + border.top * distance + border.left * pixelSize;
    char* block = std::max(memory.begin, first - 64);
    const size_t blockSize = std::min(memory.end, first + bytes + 64) - block;
    memset(block, untouched, blockSize);
    runningCall.images[buffer] = {pixels, int32_t(step), size};
    return {reinterpret_cast<T*>(pixels), int32_t(step), size, layout, distance, block, blockSize};
}

template <class T>
void fill(const Image<T>& image, Border border, const std::vector<T>& values, size_t& next) {
    const int pixels = border.left + image.size.width + border.right;
    const int elements = (pixels - 1) * image.layout.channels + image.layout.last;
    for (int y = -border.top; y < image.size.height + border.bottom; ++y) {
        char* element = image.at(-border.left, y);
        for (int i = 0; i < elements; ++i, element += sizeof(T)) {
            memcpy(element, &values[next], sizeof(T));
            next = next + 1 < values.size() ? next + 1 : 0;
        }
    }
}

// ---- The runs of a test -----------------------------------------------------------------------------------

template <class T>
using Sources = std::array<Image<T>, 2>; // few functions have a second one

inline int failures() {
    return testing::UnitTest::GetInstance()->current_test_info()->result()->total_part_count();
}

// Calls run(sources, placement of a destination, target) for every size and placement at every level, until
// it returns what is wrong or an expectation fails. The target is the buffer to write to, a source or the
// destination.
template <class S, class D>
void forEachRun(const Given<S, D>& given, int sources, const std::vector<Buffer>& targets,
                std::source_location where,
                const std::function<std::string(const Sources<S>&, Placement, Buffer)>& run) {
    static const std::vector<S> usualValues[] = {anyValues<S>(1), anyValues<S>(2)};
    const std::vector<S>* values[] = {given.values.empty() ? &usualValues[0] : &given.values,
                                      given.secondValues.empty() ? &usualValues[1] : &given.secondValues};
    std::string firstFault, faultyLevels;
    forEachLevel([&] {
        if (currentLevel() < given.lowestLevel) {
            return;
        }
        size_t next[] = {0, 0};
        for (RegionSize size : given.sizes) {
            const int gap = 1 + size.width * 3 % 8, offset = 1 + size.width * 5 % 32;
            const Placement placements[][bufferCount] = {
                {{false, 0, 0}, {false, 0, 0}, {false, 0, 0}},
                {{true, 0, 0}, {true, 0, 0}, {true, 0, 0}},
                {{true, 0, gap}, {false, 0, 0}, {false, 0, 0}},
                {{false, 0, gap + 2}, {true, 0, 0}, {true, 0, gap}},
                {{false, offset, 0}, {true, offset + 5, 0}, {true, offset + 11, gap}},
            };
            const bool large = int64_t(size.width) * size.height > 5000;
            for (size_t i = 0; i < (large ? 1 : std::size(placements) * targets.size()); ++i) {
                const Placement* placement = placements[large ? 1 : i / targets.size()];
                runningCall = {where, {}};
                Sources<S> src = {};
                for (int k = 0; k < sources; ++k) {
                    src[k] =
                        place<S>(Buffer(k), size, given.layout, given.border, given.oddSteps, placement[k]);
                    fill(src[k], given.border, *values[k], next[k]);
                }
                const int before = failures();
                std::string fault = run(src, placement[destination], targets[i % targets.size()]);
                if (fault.empty() && failures() > before) {
                    fault = "The failure above happened with";
                }
                if (!fault.empty()) {
                    if (firstFault.empty()) {
                        firstFault = fault + runningCall.describe();
                    }
                    faultyLevels += std::string(" ") + levelTags[currentLevel()];
                    return;
                }
            }
        }
    });
    if (!firstFault.empty()) {
        ADD_FAILURE_AT(where.file_name(), int(where.line())) << firstFault << "\n  levels:" << faultyLevels;
    }
}

template <class D>
double largest(const Image<D>& image) {
    double most = 0;
    for (int y = 0; y < image.size.height; ++y) {
        for (int x = 0; x < image.size.width; ++x) {
            for (int c = 0; c < image.layout.used; ++c) {
                const double value = std::abs(double(image(x, y, c)));
                most = std::isfinite(value) ? std::max(most, value) : most;
            }
        }
    }
    return most;
}

// What is wrong with an image that a function wrote, or nothing.
template <class D>
std::string difference(const Image<D>& dst, bool (*same)(D, D), double error) {
    const Image<D> expected = dst.moved(GuardedMemory::toExpected);
    if (memcmp(dst.block, expected.block, dst.blockSize) == 0) {
        return "";
    }
    const double mostError = error * largest(expected);
    std::ostringstream text;
    text << std::setprecision(17);
    for (int y = 0; y < dst.size.height; ++y) {
        for (int x = 0; x < dst.size.width; ++x) {
            for (int c = 0; c < dst.layout.used; ++c) {
                const D got = dst(x, y, c), wanted = expected(x, y, c);
                if (!same(got, wanted) && !(std::abs(double(got) - double(wanted)) < mostError)) {
                    text << "At x = " << x << ", y = " << y << ", channel " << c << ": got " << +got
                         << ", expected " << +wanted;
                    return text.str();
                }
                expected.set(x, y, c, got);
            }
        }
    }
    const char* changed = std::mismatch(dst.block, dst.block + dst.blockSize, expected.block).first;
    if (changed != dst.block + dst.blockSize) {
        text << "Changed byte " << changed - dst.at(0)
             << " from the first pixel on, which isn't its to write";
    }
    return text.str();
}

// Demands of call(sources, destination) what model(sources, destination) does.
template <class S, class D>
void expectSame(const Given<S, D>& given, int sources, bool onlyInPlace, std::source_location where,
                const std::function<StatusCode(const Sources<S>&, const Image<D>&)>& call,
                const std::function<void(const Sources<S>&, const Image<D>&)>& model) {
    constexpr bool sameTypes = std::is_same_v<S, D>;
    std::vector<Buffer> targets;
    if (!onlyInPlace) {
        targets.push_back(destination);
    }
    const bool mayBeInPlace = sameTypes && given.inPlace && given.layout == given.dstLayout &&
                              given.border == Border{} && !given.dstSize;
    for (int k = 0; k < sources && (onlyInPlace || mayBeInPlace); ++k) {
        targets.push_back(Buffer(k));
    }
    forEachRun<S, D>(
        given, sources, targets, where,
        [&](const Sources<S>& src, Placement placement, Buffer target) -> std::string {
            Image<D> dst = {};
            if (target == destination) {
                const RegionSize size = given.dstSize ? given.dstSize(src[0].size) : src[0].size;
                dst = place<D>(destination, size, given.dstLayout, {}, given.oddSteps, placement);
                for (size_t i = 0; i < dst.blockSize; ++i) {
                    dst.block[i] ^= i % 13; // so that each alpha shows where it belongs
                }
            } else if constexpr (sameTypes) {
                dst = src[target];
            }
            const Image<D> expected = dst.moved(GuardedMemory::toExpected);
            memcpy(expected.block, dst.block, dst.blockSize);
            Sources<S> readable = src;
            for (int k = 0; k < sources; ++k) {
                readable[k] = src[k].moved(GuardedMemory::toGiven);
                memcpy(readable[k].block, src[k].block, src[k].blockSize);
            }

            const StatusCode status = call(src, dst);
            if (status != given.status) {
                return "Returned " + std::to_string(status) + ", expected " + std::to_string(given.status);
            }
            for (int k = 0; k < sources; ++k) {
                if (k != target && memcmp(src[k].block, readable[k].block, src[k].blockSize) != 0) {
                    return "Changed a source";
                }
            }
            model(readable, expected);
            return difference(dst, given.same, given.error);
        });
}

} // namespace frame

inline WorkBuffer::WorkBuffer(int32_t bytes, int misalignment)
    : image(frame::place<uint8_t>(frame::workBuffer, {bytes, 1}, C1, {}, OddSteps::followed,
                                  {true, -(bytes + misalignment) & 63, 0})) {}

inline WorkBuffer::~WorkBuffer() {
    for (ptrdiff_t i = image.block - image.at(0), end = i + image.blockSize; i < end; ++i) {
        if ((i < 0 || i >= image.size.width) && uint8_t(*(image.at(0) + i)) != frame::untouched) {
            ADD_FAILURE() << "Changed byte " << i << " of a work buffer of " << image.size.width;
            return;
        }
    }
}

template <class T, class Call, class Model>
void expectVector(Given<T> given, Call call, Model model, std::source_location where) {
    if (given.sizes.empty()) {
        given.sizes = vectorSizes();
    }
    constexpr bool twoSources = std::is_invocable_v<Call, T*, T*, T*, int32_t>;
    constexpr bool onlyInPlace = std::is_invocable_v<Call, T*, int32_t>;
    frame::expectSame<T, T>(
        given, twoSources ? 2 : 1, onlyInPlace, where,
        [&](auto& src, auto& dst) {
            const int32_t length = dst.size.width;
            if constexpr (twoSources) {
                return call(src[0].pixels, src[1].pixels, dst.pixels, length);
            } else if constexpr (onlyInPlace) {
                return call(dst.pixels, length);
            } else {
                return call(src[0].pixels, dst.pixels, length);
            }
        },
        [&](auto& src, auto& dst) {
            for (int i = 0; i < dst.size.width; ++i) {
                if constexpr (twoSources) {
                    dst.set(i, 0, 0, model(src[0](i), src[1](i)));
                } else {
                    dst.set(i, 0, 0, model(src[0](i)));
                }
            }
        });
}

template <class S, class D, class Call, class Model>
void expectImage(Given<S, D> given, Call call, Model model, std::source_location where) {
    if (given.sizes.empty()) {
        given.sizes = imageSizes();
    }
    constexpr bool onlyInPlace = std::is_invocable_v<Call, D*, int32_t, RegionSize>;
    constexpr bool twoSizes = std::is_invocable_v<Call, S*, int32_t, RegionSize, D*, int32_t, RegionSize>;
    frame::expectSame<S, D>(
        given, 1, onlyInPlace, where,
        [&](auto& src, auto& dst) {
            if constexpr (onlyInPlace) {
                return call(dst.pixels, dst.step, dst.size);
            } else if constexpr (twoSizes) {
                return call(src[0].pixels, src[0].step, src[0].size, dst.pixels, dst.step, dst.size);
            } else {
                return call(src[0].pixels, src[0].step, dst.pixels, dst.step, dst.size);
            }
        },
        [&](auto& src, auto& dst) {
            if constexpr (std::is_invocable_v<Model, Image<S>, Image<D>>) {
                model(src[0], dst);
            } else {
                for (int y = 0; y < dst.size.height; ++y) {
                    for (int x = 0; x < dst.size.width; ++x) {
                        for (int c = 0; c < dst.layout.used; ++c) {
                            dst.set(x, y, c, model(src[0], x, y, c));
                        }
                    }
                }
            }
        });
}

template <class T, class Body>
void forEachImage(Given<T> given, Body body, std::source_location where) {
    if (given.sizes.empty()) {
        given.sizes = imageSizes();
    }
    frame::forEachRun<T, T>(given, 1, {frame::destination}, where,
                            [&](const frame::Sources<T>& src, frame::Placement, frame::Buffer) {
                                body(src[0]);
                                return "";
                            });
}

} // namespace zelto
