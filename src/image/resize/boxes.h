// What the destination pixels of a reduction cover of the source.
#pragma once

#include "image/region.h"
#include "image/resize/state.h"

#include <cmath>

namespace zelto::LEVEL {

// What a box covers along one axis: `count` whole lines from `first` on, and shares of the lines before and
// behind them.
struct Box {
    int64_t first, count;
    double before, behind;
};

// The boxes of an axis, one after the other. What one leaves of a line goes to the next, rounding errors
// included.
class Boxes {
public:
    explicit Boxes(const ResizeAxis& axis) : ratio(axis.invFactor) {
        const double start = double(axis.first) * ratio + axis.offset, line = std::floor(start + noShare);
        const double rest = 1 - start + line;
        before = orNone(rest - std::trunc(rest));
        first = int64_t(line) + (before > 0);
        // Two levels take a ratio just below a whole number for whole from the first box on, others from the
        // second.
        tolerance = before > 0 || targetLevel == levelU8 || targetLevel == levelY8 ? noShare : 0;
    }

    // The line in which the next box begins.
    int64_t firstLine() const { return first - (before > 0); }

    // Whether no line has to be divided. If that is so along both axes, rounding errors don't add up either.
    bool fitLines() const { return before == 0 && ratio - std::trunc(ratio) <= noShare; }
    void keepWhole() {
        ratio = std::trunc(ratio);
        whole = true;
    }

    Box take() {
        const double rest = ratio - before, count = std::floor(rest + tolerance), behind = rest - count;
        const Box box = {first, int64_t(count), orNone(before), orNone(behind)};
        first += box.count;
        if (!whole) {
            ++first;
            before = 1 - behind;
            tolerance = noShare;
        }
        return box;
    }

private:
    static constexpr double noShare = 1e-7; // up to this a share counts as none
    static double orNone(double share) { return share > noShare ? share : 0; }

    double ratio, before, tolerance;
    int64_t first;
    bool whole = false;
};

// What boxes cover beyond an image repeats its outermost columns: `left` pixels of sums before a row of
// `width`, for which there is room, and `right` behind it.
template <Layout layout>
static void repeatOutermost(void* row, int64_t width, int64_t left, int64_t right) {
    auto copy = [pixels = pixels<layout.channels>(static_cast<float*>(row))](int64_t from, int64_t to) {
        __builtin_memcpy(pixels + to, pixels + from, layout.used() * sizeof(float));
    };
    for (int64_t i = 0; i < left; ++i) {
        copy(left, i);
    }
    for (int64_t i = left + width; i < left + width + right; ++i) {
        copy(left + width - 1, i);
    }
}

} // namespace zelto::LEVEL
