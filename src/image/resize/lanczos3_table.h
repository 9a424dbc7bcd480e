// The Lanczos kernel at every hundredth of a pixel, for linear interpolation.
#pragma once

#include <array>
#include <cstdint>

namespace zelto {

// With eight decimals. Those of some entries aren't the nearest, and results depend on them. The last entry
// is there to be read.
inline constexpr std::array<float, 302> lanczos3Table = [] {
    std::array<float, 302> table = {1};
    auto sine = [](double x) { // which not every compiler knows in advance
        double sum = x, term = x;
        for (int i = 2; i < 40; i += 2) {
            term *= -x * x / (i * (i + 1));
            sum += term;
        }
        return sum;
    };
    for (int i = 1; i < 300; ++i) {
        const double x = 3.14159265358979323846 * i / 100;
        const double exact = i % 100 ? 3 * sine(x) * sine(x / 3) / (x * x) : 0;
        table[i] = float(double(int64_t(exact * 1e8 + (exact < 0 ? -0.5 : 0.5))) / 1e8);
    }
    constexpr struct {
        int i;
        double value;
    } others[] = {{1, 0.99981719},   {2, 0.99926907},    {10, 0.98183489},   {75, 0.27018979},
                  {99, 0.00838497},  {101, -0.00815418}, {175, -0.06779135}, {199, -0.00210047},
                  {201, 0.00203415}, {250, 0.02431709},  {275, 0.00735592}};
    for (auto [i, value] : others) {
        table[i] = float(value);
    }
    return table;
}();

} // namespace zelto
