#include "windows_library.h"

#include <sys/mman.h>

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <cstring>
#include <fstream>
#include <iterator>
#include <map>
#include <span>
#include <stdexcept>

namespace zelto {

// A function of this system's C library, made callable for Windows code.
template <auto function>
struct ForWindows;
template <class Result, class... Arguments, Result (*function)(Arguments...) noexcept>
struct ForWindows<function> {
    [[gnu::ms_abi]] static Result call(Arguments... arguments) { return function(arguments...); }
    static uint64_t address() { return reinterpret_cast<uint64_t>(call); }
};

static const std::map<std::string, uint64_t> hostFunctions = {
    {"malloc", ForWindows<malloc>::address()},   {"calloc", ForWindows<calloc>::address()},
    {"realloc", ForWindows<realloc>::address()}, {"free", ForWindows<free>::address()},
    {"memcpy", ForWindows<memcpy>::address()},   {"memmove", ForWindows<memmove>::address()},
    {"memset", ForWindows<memset>::address()},   {"sin", ForWindows<sin>::address()},
    {"cos", ForWindows<cos>::address()},         {"floor", ForWindows<floor>::address()},
    {"ceil", ForWindows<ceil>::address()},
};

// ---- The file's format. Addresses count from the start of the loaded image. ----

namespace {

struct Section {
    char name[8];
    uint32_t size, address, fileSize, filePosition, unused[3], flags;
};

struct Header {
    uint32_t signature;
    uint16_t machine, sectionCount;
    uint32_t time, symbols, symbolCount, flags;
    uint32_t sizes[4], entryRoutine, code;
    uint64_t preferredBase;
    uint32_t alignments[2], versions[4], imageSize, headersSize, checksum, system;
    uint64_t stackAndHeapSizes[4];
    uint32_t loaderFlags, tableCount;
    struct {
        uint32_t address, size;
    } exports, imports, resources, exceptions, certificates, relocations, others[10];
    Section sections[];
};

struct RelocationBlock {
    uint32_t page, size;
    uint16_t places[]; // in the page, with the kind in the upper four bits
};

struct ImportTable {
    uint32_t names, time, forwarder, libraryName, entries;
};

struct ExportTable {
    uint32_t flags, time, version, libraryName, firstOrdinal, entryCount, nameCount, entries, names, places;
};

struct [[gnu::packed]] Symbol {
    uint32_t shortName, longName, value;
    int16_t section;
    uint16_t type;
    uint8_t storageClass, recordsToSkip;
};

} // namespace

template <class T>
static T* at(void* base, uint64_t offset) {
    return reinterpret_cast<T*>(static_cast<char*>(base) + offset);
}

// ---- Loading ----

static void relocate(char* image, const Header& header) {
    constexpr int wholeAddress = 10;
    const uint64_t distance = reinterpret_cast<uint64_t>(image) - header.preferredBase;
    auto* block = at<RelocationBlock>(image, header.relocations.address);
    const void* end = at<void>(block, header.relocations.size);
    for (; block < end; block = at<RelocationBlock>(block, block->size)) {
        for (uint16_t place : std::span(block->places, (block->size - sizeof *block) / sizeof(uint16_t))) {
            if (place >> 12 == wholeAddress) {
                *at<uint64_t>(image, block->page + (place & 0xFFF)) += distance;
            }
        }
    }
}

static void bind(char* image, const ImportTable& table) {
    uint64_t* entry = at<uint64_t>(image, table.entries);
    for (const uint64_t* name = at<uint64_t>(image, table.names); *name != 0; ++name, ++entry) {
        const std::string text = at<char>(image, *name + sizeof(uint16_t));
        const auto function = hostFunctions.find(text);
        if (function == hostFunctions.end()) {
            throw std::runtime_error("the Windows library imports " + text + ", which hostFunctions lacks");
        }
        *entry = function->second;
    }
}

static void protect(char* image, const Section& section) {
    const auto protection = [&](int flag, int value) { return section.flags >> flag & 1 ? value : 0; };
    mprotect(image + section.address, section.size,
             protection(29, PROT_EXEC) | protection(30, PROT_READ) | protection(31, PROT_WRITE));
}

static int32_t* findDispatchLevel(char* image, char* file, const Header& header) {
    auto* symbol = at<Symbol>(file, header.symbols);
    auto* end = symbol + header.symbolCount; // where the long names begin
    for (; symbol < end; symbol += 1 + symbol->recordsToSkip) {
        if (symbol->shortName == 0 && strcmp(at<char>(end, symbol->longName), "gDispatchLevel") == 0) {
            return at<int32_t>(image, header.sections[symbol->section - 1].address + symbol->value);
        }
    }
    throw std::runtime_error("the Windows library's symbol table lacks gDispatchLevel");
}

WindowsLibrary::WindowsLibrary(const std::string& path) {
    std::ifstream stream(path, std::ios::binary);
    std::string content(std::istreambuf_iterator<char>(stream), {});
    if (content.empty()) {
        throw std::runtime_error("cannot read " + path);
    }
    char* file = content.data();
    const Header& header = *at<Header>(file, *at<uint32_t>(file, 0x3C));
    const std::span sections(header.sections, header.sectionCount);

    char* image = static_cast<char*>(
        mmap(nullptr, header.imageSize, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0));
    for (const Section& section : sections) {
        memcpy(image + section.address, file + section.filePosition,
               std::min(section.size, section.fileSize));
    }
    relocate(image, header);
    for (auto* table = at<ImportTable>(image, header.imports.address); table->libraryName != 0; ++table) {
        neededLibraries.insert(at<char>(image, table->libraryName));
        bind(image, *table);
    }
    for (const Section& section : sections) {
        protect(image, section);
    }

    const ExportTable& table = *at<ExportTable>(image, header.exports.address);
    for (uint32_t i = 0; i < table.nameCount; ++i) {
        const char* name = at<char>(image, at<uint32_t>(image, table.names)[i]);
        const uint16_t place = at<uint16_t>(image, table.places)[i];
        exports[name] = {int(table.firstOrdinal + place), image + at<uint32_t>(image, table.entries)[place]};
    }
    dispatchLevel = findDispatchLevel(image, file, header);

    constexpr uint32_t processAttach = 1;
    using EntryRoutine = int32_t(__attribute__((ms_abi))*)(void*, uint32_t, void*);
    if (!reinterpret_cast<EntryRoutine>(image + header.entryRoutine)(image, processAttach, nullptr)) {
        throw std::runtime_error("the Windows library refuses to be loaded");
    }
}

} // namespace zelto
