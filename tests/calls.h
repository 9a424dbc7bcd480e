// The table of calls: one line for each export, written as a user would call it.
//     CALL(veksCopy_8u, w.src8u, w.dst8u, w.len);
// The benchmark times these calls, and the test of the Windows library compares what they do there and here.
// A call may need others before, such as calls/stats.cpp has, and a work buffer; and what it makes may have a
// size of its own: see calls/resize.cpp and calls/transform.cpp.
#pragma once

#include "zelto.h"

#include <algorithm>
#include <deque>
#include <memory>
#include <span>
#include <string>
#include <vector>

namespace zelto {

// Pictures of every element type to call functions with. Two workspaces of one size hold the same data.
class Workspace {
public:
    static constexpr int border = 50; // pixels around the region, on every side, that filters may read

    explicit Workspace(RegionSize);

    RegionSize size;
    int32_t len; // the pixels of a picture, taken as a vector

    // The size of a picture that is enlarged or reduced.
    RegionSize scaled(double factor) const {
        return {std::max(1, int(size.width * factor)), std::max(1, int(size.height * factor))};
    }

    // The first pixels of the regions. There is room for four channels, in dst8u also for twice the width and
    // height, with twice the step. The second source is a vector.
    const uint8_t *src8u, *second8u;
    const uint16_t *src16u, *second16u;
    const int16_t *src16s, *second16s;
    const uint32_t *src32u, *second32u;
    const int32_t *src32s, *second32s;
    const float *src32f, *second32f;

    // They hold data like the sources, for functions that work in place.
    uint8_t* dst8u;
    uint16_t* dst16u;
    int16_t* dst16s;
    uint32_t* dst32u;
    int32_t* dst32s;
    float* dst32f;
    double* dst64f; // a few single results

    void* object = nullptr; // one that calls before have made

    // From row to row in bytes, where an element has 8, 16 or 32 bits. Four channels: 4 * w.step8.
    int32_t step8, step16, step32;

    // All pictures with their surroundings and gaps: what a call did, and must not have done.
    std::span<const uint8_t> bytes() const { return {memory[0].bytes, lines * sizeof(CacheLine)}; }

    // Memory for a call to work in, the same each time unless more is wanted than before.
    uint8_t* buffer(size_t size) {
        if (work.size() * sizeof(CacheLine) < size) {
            work.resize(size / sizeof(CacheLine) + 1);
        }
        return reinterpret_cast<uint8_t*>(work.data());
    }

private:
    struct alignas(64) CacheLine {
        uint8_t bytes[64];
    };
    std::unique_ptr<CacheLine[]> memory;
    size_t lines = 0;
    std::vector<CacheLine> work;
};

struct Call {
    const char* name;       // the export's
    int (*run)(Workspace&); // gives the status
    std::string variant = {};
    std::vector<Call> setUp = {}, tearDown = {};
    RegionSize (*made)(const Workspace&) = [](const Workspace& w) { return w.size; };

    // Tells further lines for one export apart: `CALL(...).as("5x5");`
    Call& as(std::string text) {
        variant = "/" + text;
        return *this;
    }
    // The size of what the call makes, if it isn't w.size.
    Call& makes(RegionSize (*region)(const Workspace&)) {
        made = region;
        return *this;
    }
    // Calls to make once before and after: `CALL(...).before(STEP(...)).after(STEP(...));`
    Call& before(Call call) {
        setUp.push_back(std::move(call));
        return *this;
    }
    Call& after(Call call) {
        tearDown.push_back(std::move(call));
        return *this;
    }
};

// Filled before main() starts.
inline std::deque<Call>& calls() {
    static std::deque<Call> all;
    return all;
}

// The status of a call, whatever it returns. Memory that it allocated goes back at once.
inline int statusOf(StatusCode status) {
    return status;
}
inline int statusOf(const void* record) {
    return record ? vekStsNoErr : vekStsNullPtrErr;
}
inline int statusOf(void* block) {
    veksFree(block);
    return block ? vekStsNoErr : vekStsMemAllocErr;
}

} // namespace zelto

#define STEP(name, ...)                                                                                      \
    zelto::Call(#name, []([[maybe_unused]] zelto::Workspace& w) -> int {                                     \
        return zelto::statusOf(::name(__VA_ARGS__));                                                         \
    })
#define CALL(name, ...)                                                                                      \
    [[maybe_unused]] static zelto::Call& JOIN(callAtLine, __LINE__) =                                        \
        zelto::calls().emplace_back(STEP(name, __VA_ARGS__))
#define JOIN(a, b) JOIN_EXPANDED(a, b)
#define JOIN_EXPANDED(a, b) a##b
