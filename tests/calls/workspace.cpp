/*
 * Lays out the memory for the calls: source, second source and destination for six element types,
 * in one block of cache lines. The constructor works out steps and sizes first, then place takes
 * one array after another from the block and fills it. The random numbers start from a fixed
 * state, so the contents depend on nothing but the size.
 */
#include "calls.h"

namespace zelto {

// Any bits for 8 and 16 bits, numbers of every magnitude for 32, floats from 0 to 256.
template <class T>
static T randomElement(uint64_t& state) {
    state = state * 6364136223846793005 + 1442695040888963407;
    // The upper half, since the low bits of such a generator repeat after a few steps.
    const uint32_t bits = state >> 32;
    if constexpr (std::is_floating_point_v<T>) {
        // 24 bits fit a float exactly. The largest result is 16777215 / 65536, just under 256.
        return T(bits >> 8) / 65536;
    } else if constexpr (sizeof(T) == 4) {
        return T(bits) >> (state >> 27) % 32;
    } else {
        return T(bits >> 8);
    }
}

Workspace::Workspace(RegionSize pictureSize) : size(pictureSize), len(size.width * size.height) {
    // An odd number of cache lines, since rows a multiple of 2048 bytes apart push each other out of the
    // cache.
    constexpr size_t channels = 4, line = sizeof(CacheLine);
    // The last step makes the number of lines odd: 10 become 11, and 11 stay 11.
    const size_t rowLength = ((size.width + 2 * border + line - 1) / line | 1) * line;
    const size_t above = channels * (border * rowLength + line);
    const size_t room = 2 * above + channels * rowLength * size.height;
    step8 = int32_t(rowLength);
    step16 = 2 * step8;
    step32 = 4 * step8;

    constexpr size_t sizeOfAllTypes = 1 + 2 + 2 + 4 + 4 + 4;
    // The 8-bit destination takes four times the room, hence 3 * room more. The 32 extra lines
    // make up for place starting each array on a new line.
    memory = std::make_unique<CacheLine[]>(((2 * room + len) * sizeOfAllTypes + 3 * room) / line + 32);
    uint64_t state = 1;
    auto place = [&]<class T>(T*& pixels, size_t before, size_t elements) {
        using Element = std::remove_const_t<T>;
        Element* start = reinterpret_cast<Element*>(memory[lines].bytes);
        for (size_t i = 0; i < elements; ++i) {
            start[i] = randomElement<Element>(state);
        }
        pixels = start + before;
        lines += elements * sizeof(T) / line + 1;
    };
    auto placeAll = [&](auto*& src, auto*& second, auto*& dst) {
        place(src, above, room);
        place(second, 0, len);
        // A picture enlarged by 1.7 both ways has 2.89 times the pixels, which the fourfold room
        // can hold.
        place(dst, above, sizeof *dst == 1 ? 4 * room : room);
    };
    placeAll(src8u, second8u, dst8u);
    placeAll(src16u, second16u, dst16u);
    placeAll(src16s, second16s, dst16s);
    placeAll(src32u, second32u, dst32u);
    placeAll(src32s, second32s, dst32s);
    placeAll(src32f, second32f, dst32f);
    place(dst64f, 0, 16);
}

} // namespace zelto
