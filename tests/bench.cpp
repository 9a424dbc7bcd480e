// The speed of every call in the table at every level. Besides the options of Google Benchmark, such as
// --benchmark_filter=veksCopy, it takes --size=64x1 for pictures other than 1920x1080.
//
// `copies` is the time in copies of as many bytes as the call makes pixels, made right before and after.
// Both times are the fastest of many, which is what other work on the machine disturbs least.
#include "calls.h"
#include "core/dispatch.h"

#include <benchmark/benchmark.h>
#include <chrono>
#include <cstdio>
#include <cstring>

using namespace zelto;

static RegionSize pictureSize = {1920, 1080};

static double secondsFor(int64_t times, auto&& work) {
    const auto start = std::chrono::steady_clock::now();
    for (int64_t i = 0; i < times; ++i) {
        work();
    }
    return std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
}

// How often short work must run for the clock not to matter.
static int64_t batchFor(auto&& work) {
    int64_t times = 1;
    while (secondsFor(times, work) < 10e-6) {
        times *= 2;
    }
    return times;
}

static double fastestCopy(size_t bytes) {
    static std::vector<char> from, to;
    if (from.size() < bytes) {
        from.assign(bytes, 1);
        to.assign(bytes, 1);
    }
    auto copy = [&] {
        memcpy(to.data(), from.data(), bytes);
        benchmark::ClobberMemory();
    };
    const int64_t times = batchFor(copy);
    double fastest = 1;
    for (double spent = 0; spent < 1e-3;) {
        const double seconds = secondsFor(times, copy);
        spent += seconds;
        fastest = std::min(fastest, seconds / times);
    }
    return fastest;
}

static void measure(benchmark::State& state, const Call& call, int32_t level) {
    static Workspace w(pictureSize);
    gDispatchLevel = level;
    for (const Call& step : call.setUp) {
        step.run(w);
    }
    if (const int status = call.run(w); status < vekStsNoErr) {
        state.SkipWithError(vekGetStatusString(status));
        return;
    }

    auto work = [&] { call.run(w); };
    const int64_t times = batchFor(work);
    const RegionSize made = call.made(w);
    const int64_t pixels = int64_t(made.width) * made.height;
    double copy = fastestCopy(pixels), fastest = 1;
    while (state.KeepRunningBatch(times)) {
        fastest = std::min(fastest, secondsFor(times, work) / times);
    }
    copy = std::min(copy, fastestCopy(pixels));
    state.counters["ns/pixel"] = fastest * 1e9 / pixels;
    state.counters["copies"] = fastest / copy;

    for (const Call& step : call.tearDown) {
        step.run(w);
    }
}

int main(int argc, char** argv) {
    // Short rows unless the user asks for longer ones: the last of equal options holds.
    char shortRows[] = "--benchmark_min_time=0.05";
    std::vector<char*> arguments = {argv[0], shortRows};
    for (int i = 1; i < argc; ++i) {
        if (sscanf(argv[i], "--size=%dx%d", &pictureSize.width, &pictureSize.height) != 2) {
            arguments.push_back(argv[i]);
        }
    }
    argc = int(arguments.size());
    benchmark::Initialize(&argc, arguments.data());
    if (benchmark::ReportUnrecognizedArguments(argc, arguments.data())) {
        return 1;
    }

    // The library chose the machine's highest level when it was loaded.
    const int32_t highest = gDispatchLevel;
    for (const Call& call : calls()) {
        for (int32_t level = 0; level <= highest; ++level) {
            gDispatchLevel = level;
            const std::string name =
                call.name + call.variant + "/" + std::string(vekiGetLibVersion()->levelTag, 2);
            benchmark::RegisterBenchmark(name.c_str(), measure, call, level);
        }
    }
    benchmark::RunSpecifiedBenchmarks();
}
