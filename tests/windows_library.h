// Loads a Windows library into this process, to run it where there is no Windows.
#pragma once

#include <cstdint>
#include <map>
#include <set>
#include <string>

namespace zelto {

// It stays loaded until the process ends.
struct WindowsLibrary {
    // Throws std::runtime_error if the file can't be read or needs a function that the loader doesn't offer.
    explicit WindowsLibrary(const std::string& path);

    struct Export {
        int ordinal;
        void* entry; // to be called as a function with __attribute__((ms_abi))
    };
    std::map<std::string, Export> exports;
    std::set<std::string> neededLibraries;
    int32_t* dispatchLevel; // the library's own gDispatchLevel
};

} // namespace zelto
