// Makes every call in the table at every level and prints what it did. It is compiled for Windows, too, where
// it calls ZELTO.dll: tests/windows_library.sh compares the lines.
#include "calls.h"
#include "core/dispatch.h"

#include <cpuid.h>
#include <cstdio>
#include <cstring>
#include <set>
#include <string_view>

#ifdef _WIN32
#include <windows.h>
#endif

using namespace zelto;

static bool allRight = true;

static void expect(bool condition, const std::string& what) {
    if (!condition) {
        fprintf(stderr, "WRONG: %s\n", what.c_str());
        allRight = false;
    }
}

static const std::vector<std::string> exports = {
#define PLAIN(name) #name,
#define DISPATCHED(name) #name,
#include "core/exports.inc"
};

// The level that the library runs.
#ifdef _WIN32
static int32_t& findDispatchLevel() {
    const HMODULE library = GetModuleHandle("ZELTO.dll");
    for (size_t i = 0; i <= exports.size(); ++i) {
        const FARPROC byOrdinal = GetProcAddress(library, MAKEINTRESOURCE(i + 1));
        expect(byOrdinal == (i < exports.size() ? GetProcAddress(library, exports[i].c_str()) : nullptr),
               "ordinal " + std::to_string(i + 1));
    }
    // It is no export, but each begins with the instruction that reads it: three bytes, then the distance.
    char* code = reinterpret_cast<char*>(GetProcAddress(library, "veksNot_8u")) + 3;
    int32_t distance;
    memcpy(&distance, code, sizeof distance);
    return *reinterpret_cast<int32_t*>(code + sizeof distance + distance);
}
#else
static int32_t& findDispatchLevel() {
    return gDispatchLevel;
}
#endif

// While the upper halves of the AVX registers are in use, a caller's code for SSE runs several times slower.
static bool leavesUpperHalvesInUse() {
    uint32_t eax, ebx, ecx, edx;
    if (!__get_cpuid_count(13, 1, &eax, &ebx, &ecx, &edx) || !(eax & 4)) {
        return false; // the processor doesn't tell
    }
    asm volatile("xgetbv" : "=a"(eax), "=d"(edx) : "c"(1));
    return eax & 4;
}

static std::set<std::string> uncalled(exports.begin(), exports.end());

static void run(const Call& call, const std::string& title, Workspace& w) {
    const int status = call.run(w);
    expect(!leavesUpperHalvesInUse(), title + " leaves the upper halves of registers in use");
    const std::string_view bytes(reinterpret_cast<const char*>(w.bytes().data()), w.bytes().size());
    printf("%s, %s: status %d, bytes %016llx\n", title.c_str(), call.name, status,
           static_cast<unsigned long long>(std::hash<std::string_view>()(bytes)));
    uncalled.erase(call.name);
}

// For calls that can't be in the table, since they free memory.
static void useMemory(auto* memory, int64_t bytes, void (*free)(void*)) {
    expect(memory && reinterpret_cast<uintptr_t>(memory) % 32 == 0, "memory");
    memset(memory, 1, bytes);
    free(memory);
}

int main() {
    int32_t& level = findDispatchLevel();
    const int32_t best = level;
    printf("vekStaticInit: status %d, level %d\n", vekStaticInit(), best);
    for (level = 0; level <= best; ++level) {
        const std::string tag = vekiGetLibVersion()->levelTag;
        printf("%s, %s, %s\n", vekiGetLibVersion()->libraryName, veksGetLibVersion()->libraryName,
               vekGetStatusString(vekStsStepErr));
        int32_t step;
        useMemory(vekiMalloc_32f_C4(33, 2, &step), 2 * 544, vekiFree);
        useMemory(veksMalloc_32f(7), 28, veksFree);
        for (const Call& call : calls()) {
            const std::string title = call.name + call.variant + " at level " + tag;
            Workspace w({61, 11});
            for (const Call& before : call.setUp) {
                run(before, title, w);
            }
            run(call, title, w);
            for (const Call& after : call.tearDown) {
                run(after, title, w);
            }
        }
    }
    for (const char* calledHere : {"vekStaticInit", "vekiFree", "veksFree"}) {
        uncalled.erase(calledHere);
    }
    for (const std::string& name : uncalled) {
        expect(false, name + " has no call in tests/calls");
    }
    return allRight ? 0 : 1;
}
