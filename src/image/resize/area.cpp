// Reducing by the mean of boxes. A destination pixel is the mean of the source pixels that its box covers;
// lines that it covers in part count with their share.
#include "image/resize/resize.h"

#include <algorithm>
#include <cmath>

namespace zelto::LEVEL {

// ---- Boxes -----------------------------------------------------------------------------------------------

constexpr double noShare = 1e-7; // a share up to this counts as none

// Of a box on one axis: `count` whole lines from `from` on, and what it covers of the line before and the one
// behind.
struct Extent {
    double head, tail;
    int64_t from, count;
    int64_t begin() const { return from - (head > 0); }
    int64_t end() const { return from + count + (tail > 0); }
};

// Hands out the boxes of an axis in turn. What one box leaves of a line goes to the next, rounding errors
// included.
class Boxes {
public:
    explicit Boxes(const ResizeAxis& axis) : ratio(axis.invFactor) {
        const double position = double(axis.first) * axis.invFactor + axis.offset,
                     line = std::floor(position + noShare);
        origin = int64_t(line);
        const double start = 1 - position + line;
        next.head = start - std::trunc(start);
        if (next.head <= noShare) {
            next.head = 0;
        }
        isWhole = next.head == 0 && ratio - std::trunc(ratio) <= noShare;
        next.from = next.head > 0;
        // A ratio just below a whole number counts as one for a first box that starts between two lines.
        constexpr double slack = targetLevel == levelU8 || targetLevel == levelY8 ? noShare : 0;
        fill(next.head > 0 ? noShare : slack);
    }

    bool whole() const { return isWhole; }
    int64_t firstLine() const { return origin; } // from which extents count

    Extent take() {
        Extent e = next;
        if (isWhole) {
            e = {0, 0, next.from, int64_t(ratio)};
            next.from += e.count;
            return e;
        }
        next.from += next.count + 1;
        next.head = 1 - next.tail;
        fill(noShare);
        return {e.head > noShare ? e.head : 0, e.tail > noShare ? e.tail : 0, e.from, e.count};
    }

private:
    void fill(double tolerance) {
        const double rest = ratio - next.head;
        next.count = int64_t(std::floor(tolerance + rest));
        next.tail = rest - double(next.count);
    }

    double ratio;
    int64_t origin;
    bool isWhole;
    Extent next;
};

// ---- Sums ------------------------------------------------------------------------------------------------

// Products in double precision, rounded to single.
[[gnu::always_inline]] static inline f32x4 share(f32x4 v, double part) {
#ifdef __AVX__
    return f32x4(_mm256_cvtpd_ps(_mm256_cvtps_pd(__m128(v)) * _mm256_set1_pd(part)));
#else
    auto half = [=](__m128 pair) { return _mm_cvtpd_ps(_mm_cvtps_pd(pair) * _mm_set1_pd(part)); };
    return f32x4(_mm_movelh_ps(half(__m128(v)), half(_mm_movehl_ps(__m128(v), __m128(v)))));
#endif
}

[[gnu::always_inline]] static inline i32x4 roundedProduct(f32x4 v, double scale) {
#ifdef __AVX__
    return i32x4(
        _mm256_cvttpd_epi32(_mm256_cvtps_pd(__m128(v)) * _mm256_set1_pd(scale) + _mm256_set1_pd(0.5)));
#else
    auto half = [=](__m128 pair) {
        return _mm_cvttpd_epi32(_mm_cvtps_pd(pair) * _mm_set1_pd(scale) + _mm_set1_pd(0.5));
    };
    return i32x4(_mm_unpacklo_epi64(half(__m128(v)), half(_mm_movehl_ps(__m128(v), __m128(v)))));
#endif
}

// The sum of an extent's lines. One channel adds long runs in eight parts, from a multiple of four on.
template <bool blocked, class Line>
[[gnu::always_inline]] static inline f32x4 sumLines(const Extent& e, Line line) {
    f32x4 sum = e.head > 0 ? share(line(e.from - 1), e.head) : f32x4{};
    int64_t i = e.from;
    const int64_t end = e.from + e.count, boundary = (e.from + 3) & -4;
    if (blocked && end >= boundary + 8) {
        for (; i < boundary; ++i) {
            sum += line(i);
        }
        f32x4 parts[8] = {sum};
        for (; i + 8 <= end; i += 8) {
            for (int k = 0; k < 8; ++k) {
                parts[k] += line(i + k);
            }
        }
        for (int k = 0; k < 4; ++k) {
            parts[k] += parts[k + 4];
        }
        sum = (parts[0] + parts[2]) + (parts[1] + parts[3]);
    }
    for (; i < end; ++i) {
        sum += line(i);
    }
    return e.tail > 0 ? sum + share(line(end), e.tail) : sum;
}

// A share of bytes, rounded as the product in double precision would be. Its first 16 bits and the rest, as
// floats, give the same for nearly every share; whether they do is tried with all odd bytes, which stand for
// the others.
struct ByteShare {
    FloatVector high, low;
    double part;
    bool isExact;

    explicit ByteShare(double value) : part(value) {
        const float first =
            __builtin_bit_cast(float, __builtin_bit_cast(uint32_t, float(value)) & 0xFFFFFF00);
        high = broadcast<FloatVector>(first);
        low = broadcast<FloatVector>(float(value - double(first)));
        i32x4 wrong{};
        for (f32x4 v = {1, 3, 5, 7}; v[0] < 256; v += 8) {
            wrong |= share(v, part) != product(v);
        }
        isExact = _mm_movemask_epi8(__m128i(wrong)) == 0;
    }
    template <class V>
    [[gnu::always_inline]] V product(V v) const {
        return v * load<V>(&high) + v * load<V>(&low);
    }
};

template <class V, bool exact>
[[gnu::always_inline]] static inline V shareOf(const uint8_t* p, const ByteShare& s) {
    if constexpr (exact) {
        return s.product(loadWidened<V>(p));
    } else if constexpr (sizeof(V) == 32) {
        return V(_mm256_set_m128(__m128(share(loadWidened<f32x4>(p + 4), s.part)),
                                 __m128(share(loadWidened<f32x4>(p), s.part))));
    } else {
        return share(loadWidened<f32x4>(p), s.part);
    }
}

// Adds up a few rows: one of which the box has a part, whole ones, and one in part again.
template <int whole, bool exact>
static void sumFew(const uint8_t* const* rows, const ByteShare& head, const ByteShare& tail, int64_t count,
                   float* sums) {
    const uint8_t* row[whole + 2];
    for (int k = 0; k < whole + 2; ++k) {
        row[k] = rows[k];
    }
    const ByteShare first = head, last = tail;
    auto step = [&](int64_t x) {
        FloatVector sum = shareOf<FloatVector, exact>(row[0] + x, first);
        for (int k = 1; k <= whole; ++k) {
            sum += loadWidened<FloatVector>(row[k] + x);
        }
        store(sums + x, sum + shareOf<FloatVector, exact>(row[whole + 1] + x, last));
    };
    for (int64_t x = 0; x <= count - floatLanes; x += floatLanes) {
        step(x);
    }
    if (count % floatLanes) {
        step(count - floatLanes);
    }
}

// Whole rows, as integers.
static void sumWhole(const uint8_t* const* rows, int whole, int64_t count, float* sums) {
    auto step = [&](int64_t x) {
        u16x8 low{}, high{};
        for (int k = 0; k < whole; ++k) {
            const u8x16 v = load<u8x16>(rows[k] + x);
            low += widenLow<u16x8>(v);
            high += widenHigh<u16x8>(v);
        }
        store(sums + x, toFloat(widenLow<i32x4>(low)));
        store(sums + x + 4, toFloat(widenHigh<i32x4>(low)));
        store(sums + x + 8, toFloat(widenLow<i32x4>(high)));
        store(sums + x + 12, toFloat(widenHigh<i32x4>(high)));
    };
    for (int64_t x = 0; x <= count - 16; x += 16) {
        step(x);
    }
    if (count & 15) {
        step(count - 16);
    }
}

static void sumRows(const ResizeState& state, const Region<uint8_t>& image, int64_t firstLine,
                    const Extent& e, int64_t left, int64_t count, float* sums) {
    constexpr int most = 32;
    const uint8_t* rows[most + 2];
    auto row = [&](int64_t i) {
        return image.srcRow(std::clamp<int64_t>(firstLine + i, 0, state.y.size - 1)) + left;
    };
    if (count >= 16 && e.count <= most) {
        for (int k = 0; k < e.count + 2; ++k) {
            rows[k] = row(e.from - 1 + k);
        }
        if (e.head == 0 && e.tail == 0) {
            return sumWhole(rows + 1, int(e.count), count, sums);
        }
        // A share of 0 adds nothing.
        const ByteShare head(e.head), tail(e.tail);
        auto few = [&]<int whole>(std::integral_constant<int, whole>) {
            head.isExact&& tail.isExact ? sumFew<whole, true>(rows, head, tail, count, sums)
                                        : sumFew<whole, false>(rows, head, tail, count, sums);
        };
        switch (e.count) {
        case 0:
            return few(std::integral_constant<int, 0>());
        case 1:
            return few(std::integral_constant<int, 1>());
        case 2:
            return few(std::integral_constant<int, 2>());
        case 3:
            return few(std::integral_constant<int, 3>());
        case 4:
            return few(std::integral_constant<int, 4>());
        }
    }
    int64_t i = e.from;
    const int64_t end = e.from + e.count;
    bool first = true;
    do {
        const int whole = int(std::min<int64_t>(most, end - i));
        for (int k = 0; k < whole; ++k) {
            rows[k] = row(i + k);
        }
        i += whole;
        const uint8_t* head = first && e.head > 0 ? row(e.from - 1) : nullptr;
        const uint8_t* tail = i == end && e.tail > 0 ? row(end) : nullptr;
        auto step = [&](int64_t x, auto loadBytes) {
            f32x4 sum = first ? f32x4{} : load<f32x4>(sums + x);
            if (head) {
                sum = share(loadBytes(head + x), e.head);
            }
            for (int k = 0; k < whole; ++k) {
                sum += loadBytes(rows[k] + x);
            }
            if (tail) {
                sum += share(loadBytes(tail + x), e.tail);
            }
            store(sums + x, sum);
        };
        int64_t x = 0;
        for (; x + 4 <= count; x += 4) {
            step(x, [](const uint8_t* p) { return loadWidened<f32x4>(p); });
        }
        if (x < count) {
            step(x, [&](const uint8_t* p) {
                f32x4 v{};
                for (int k = 0; k < count - x; ++k) {
                    v[k] = p[k];
                }
                return v;
            });
        }
        first = false;
    } while (i < end);
}

// The same for boxes of `few` or one more whole lines, without a branch: the count changes from box to box.
template <int few>
[[gnu::always_inline]] static inline f32x4 sumFewLines(const Extent& e, const f32x4* cells) {
    const f32x4 none{};
    const f32x4* from = cells + e.from;
    f32x4 sum = e.head > 0 ? share(from[-1], e.head) : f32x4{}; // rarely none
    for (int k = 0; k < few; ++k) {
        sum += from[k];
    }
    sum += *(e.count > few ? from + few : &none);
    return e.tail > 0 ? sum + share(from[e.count], e.tail) : sum;
}

// Large boxes, each on its own and in double precision: floats would lose the last bits of their sums. Lines
// beyond the image count as copies of the one at the edge, however many they are.
template <int channels>
static void meansOfLarge(const ResizeState& state, const Region<uint8_t>& image) {
    struct Lines {
        int64_t from, to; // those of the image
        double head, tail, before, behind;
        Lines(int64_t origin, const Extent& e, int64_t size) {
            const int64_t begin = origin + e.begin(), end = origin + e.end();
            from = std::clamp<int64_t>(begin, 0, size - 1);
            to = std::clamp<int64_t>(end, from + 1, size);
            head = e.head > 0 ? 1 - e.head : 0; // what the outermost lines lack
            tail = e.tail > 0 ? 1 - e.tail : 0;
            before = double(std::min(from, end - 1) - begin); // copies
            behind = double(end - std::max(to, begin + 1));
        }
        double weight(int64_t i) const {
            return 1 + (i == from ? before - head : 0) + (i == to - 1 ? behind - tail : 0);
        }
    };
    Boxes rows(state.y);
    for (int64_t y = 0; y < state.y.count; ++y) {
        const Lines down(rows.firstLine(), rows.take(), state.y.size);
        Boxes columns(state.x);
        for (int64_t x = 0; x < state.x.count; ++x) {
            const Lines across(columns.firstLine(), columns.take(), state.x.size);
            double sums[channels] = {};
            for (int64_t j = down.from; j < down.to; ++j) {
                const uint8_t* row = image.srcRow(j);
                double rowSums[channels] = {};
                for (int64_t i = across.from; i < across.to; ++i) {
                    for (int c = 0; c < channels; ++c) {
                        rowSums[c] += row[i * channels + c] * across.weight(i);
                    }
                }
                for (int c = 0; c < channels; ++c) {
                    sums[c] += rowSums[c] * down.weight(j);
                }
            }
            for (int c = 0; c < std::min(channels, 3); ++c) {
                image.dstRow(y)[x * channels + c] =
                    uint8_t(std::min(sums[c] * state.superScale + 0.5, 255.0));
            }
        }
    }
}

// Means of two by two pixels; `count` bytes of them.
template <int channels>
static void halve(const uint8_t* a, const uint8_t* b, uint8_t* dst, int64_t count) {
    auto eight = [&](int64_t i) {
        auto pairs = [](const uint8_t* p) {
            u8x16 v = load<u8x16>(p);
            if constexpr (channels == 4) {
#ifdef __SSSE3__
                v = shuffleBytes(v, i8x16{0, 4, 1, 5, 2, 6, 3, 7, 8, 12, 9, 13, 10, 14, 11, 15});
#else
                const __m128i next = _mm_srli_epi64(__m128i(v), 32);
                v = u8x16(_mm_unpacklo_epi64(_mm_unpacklo_epi8(__m128i(v), next),
                                             _mm_unpackhi_epi8(__m128i(v), next)));
#endif
            }
#ifdef __SSSE3__
            return mulAddPairs(v, broadcast<i8x16>(1));
#else
            return i16x8((u16x8(v) & 255) + (u16x8(v) >> 8));
#endif
        };
        return (pairs(a + 2 * i) + pairs(b + 2 * i) + 2) >> 2;
    };
    auto step = [&](int64_t i) {
        u8x16 v = pack<u8x16>(eight(i), eight(i + 8));
        if (channels == 4) {
            v = keepAlpha(v, load<u8x16>(dst + i));
        }
        store(dst + i, v);
    };
    int64_t i = 0;
    for (; i <= count - 16; i += 16) {
        step(i);
    }
    if (i < count) {
        step(count - 16);
    }
}

template <class T, Layout layout>
bool resizeByHalves(const ResizeState& state, int64_t column, int64_t row) {
    constexpr int channels = layout.channels;
    const int64_t bytes = int64_t(state.x.count) * channels;
    auto fits = [](const ResizeAxis& axis, int64_t first) {
        return axis.invFactor == 2 && first >= 0 && first + 2 * int64_t(axis.count) <= axis.size;
    };
    if (bytes < 16 || !fits(state.x, column) || !fits(state.y, row)) {
        return false;
    }
    forEachPlane<T, layout>(state, [&](const Region<T>& image) {
        for (int64_t y = 0; y < state.y.count; ++y) {
            const uint8_t* src = image.srcRow(row + 2 * y) + column * channels;
            halve<channels>(src, src + image.srcStep, image.dstRow(y), bytes);
        }
    });
    return true;
}

template bool resizeByHalves<uint8_t, C1>(const ResizeState&, int64_t, int64_t);
template bool resizeByHalves<uint8_t, AC4>(const ResizeState&, int64_t, int64_t);

template <Layout layout>
static void resizeByArea(const ResizeState& state, const Region<uint8_t>& image) {
    constexpr int channels = layout.channels;
    // A cell holds four sums: of a pixel's channels, or of a column in four destination rows.
    constexpr int together = channels == 1 ? 4 : 1, most = 1024, strip = 512;
    alignas(32) float sums[together][(most + 4) * channels];
    alignas(32) f32x4 cellMemory[channels == 1 ? most + 4 : 1];
    Extent extents[strip];

    Boxes columns(state.x);
    const int64_t firstColumn = columns.firstLine(), lastColumn = state.x.size - 1;
    const Boxes down(state.y);
    const bool allWhole = columns.whole() && down.whole();
    if (state.x.invFactor > most - 2 || state.y.invFactor > 1 << 16 ||
        (allWhole && state.x.invFactor * state.y.invFactor > 65793)) {
        meansOfLarge<channels>(state, image);
        return;
    }
    if (allWhole && resizeByHalves<uint8_t, layout>(state, firstColumn, down.firstLine())) {
        return;
    }
    for (int64_t left = 0; left < state.x.count;) {
        int count = 0;
        int64_t begin = 0, end = 0;
        for (; count < strip && left + count < state.x.count; ++count) {
            Boxes after = columns;
            extents[count] = after.take();
            if (count == 0) {
                begin = extents[0].begin();
            }
            if (extents[count].end() - begin > most) {
                break;
            }
            end = extents[count].end();
            columns = after;
        }
        int few = int(std::min(state.x.invFactor, 4.0)) - 1; // -1 where it isn't so
        for (int i = 0; i < count; ++i) {
            const Extent& e = extents[i];
            if (e.count < few || e.count > few + 1 || few > 2) {
                few = -1;
            }
        }
        // The pixels that are there; beyond them the outermost is repeated.
        const int64_t from = std::clamp<int64_t>(firstColumn + begin, 0, lastColumn);
        const int64_t to = std::clamp<int64_t>(firstColumn + end - 1, 0, lastColumn) + 1;
        const int64_t missing = std::clamp<int64_t>(-(firstColumn + begin), 0, end - begin - 1);

        Boxes rows(state.y);
        for (int64_t y = 0; y < state.y.count; y += together) {
            const int height = int(std::min<int64_t>(together, state.y.count - y));
            for (int r = 0; r < height; ++r) {
                float* s = sums[r] + missing * channels;
                sumRows(state, image, rows.firstLine(), rows.take(), from * channels, (to - from) * channels,
                        s);
                for (int64_t i = 0; i < missing * channels; ++i) {
                    sums[r][i] = s[i % channels];
                }
                for (int64_t i = (missing + to - from) * channels; i < (end - begin) * channels; ++i) {
                    sums[r][i] = sums[r][i - channels];
                }
            }
            const f32x4* cells = reinterpret_cast<const f32x4*>(sums[0]);
            if constexpr (channels == 1) {
                for (int64_t i = 0; i < end - begin; i += 4) {
                    __m128 a = _mm_load_ps(sums[0] + i), b = _mm_load_ps(sums[1] + i),
                           c = _mm_load_ps(sums[2] + i), d = _mm_load_ps(sums[3] + i);
                    _MM_TRANSPOSE4_PS(a, b, c, d);
                    cellMemory[i] = f32x4(a);
                    cellMemory[i + 1] = f32x4(b);
                    cellMemory[i + 2] = f32x4(c);
                    cellMemory[i + 3] = f32x4(d);
                }
                cells = cellMemory;
            }
            cells -= begin;
            uint8_t* dst = image.dstRow(y) + left * channels;
            for (int x = 0; x < count; x += 4) {
                i32x4 means[4];
                const int n = std::min(4, count - x);
                auto meansOfFour = [&](auto sum) {
#pragma GCC unroll 4
                    for (int k = 0; k < 4; ++k) {
                        means[k] = roundedProduct(sum(extents[std::min(x + k, count - 1)]), state.superScale);
                    }
                };
                if (few == 1) {
                    meansOfFour([=](const Extent& e) { return sumFewLines<1>(e, cells); });
                } else if (few == 2) {
                    meansOfFour([=](const Extent& e) { return sumFewLines<2>(e, cells); });
                } else if (few == 0) {
                    meansOfFour([=](const Extent& e) { return sumFewLines<0>(e, cells); });
                } else {
                    meansOfFour([=](const Extent& e) {
                        return sumLines<channels == 1>(e, [=](int64_t i) { return cells[i]; });
                    });
                }
                u8x16 v = pack<u8x16>(pack<i16x8>(means[0], means[1]), pack<i16x8>(means[2], means[3]));
                if constexpr (channels == 4) {
                    v = keepAlpha(v, n < 4 ? loadPart<u8x16>(dst + 4 * x, 4 * n) : load<u8x16>(dst + 4 * x));
                    n < 4 ? storePart(dst + 4 * x, v, 4 * n) : store(dst + 4 * x, v);
                } else {
                    for (int pass = 0; pass < 2; ++pass) {
                        v = u8x16(_mm_unpacklo_epi8(__m128i(v), _mm_srli_si128(__m128i(v), 8)));
                    }
                    const u32x4 rowsOfFour = u32x4(v);
                    for (int r = 0; r < height; ++r) {
                        const uint32_t four = rowsOfFour[r];
                        uint8_t* to4 = dst + r * image.dstStep + x;
                        n == 4 ? store(to4, four) : copyPart(to4, &four, n);
                    }
                }
            }
        }
        left += count;
    }
}

template <class T, Layout layout>
void resizeByArea(const ResizeState& state) {
    forEachPlane<T, layout>(state, [&](const Region<T>& image) { resizeByArea<layout>(state, image); });
}

template void resizeByArea<uint8_t, C1>(const ResizeState&);
template void resizeByArea<uint8_t, AC4>(const ResizeState&);

} // namespace zelto::LEVEL
