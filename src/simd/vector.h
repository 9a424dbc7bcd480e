// Vectors: the compiler's own vector types. Operators, comparisons and `mask ? a : b` come with them, and the
// compiler finds the level's best instruction for them (minimum and maximum included). Here stand the loads
// and stores at any address and the operations that have no operator.
//
// A vector has 16 bytes. At e9 floats and plain bits have wider ones: AVX has no 256-bit integer arithmetic.
#pragma once

#include "simd/element.h"

#include <cstddef>
#include <immintrin.h>
#include <limits>
#include <type_traits>

namespace zelto::LEVEL {

template <class T, int lanes>
struct VectorOf {
    typedef T type __attribute__((vector_size(sizeof(T) * lanes)));
};
template <class T, int lanes = 16 / sizeof(T)>
using Vector = typename VectorOf<T, lanes>::type;

using u8x16 = Vector<uint8_t>;
using i8x16 = Vector<int8_t>;
using u16x8 = Vector<uint16_t>;
using i16x8 = Vector<int16_t>;
using u32x4 = Vector<uint32_t>;
using i32x4 = Vector<int32_t>;
using u64x2 = Vector<uint64_t>;
using f32x4 = Vector<float>;
using f64x2 = Vector<double>;

// The widest vector of floats or bits that the level has.
constexpr int widestVector = targetLevel >= levelE9 ? 32 : 16;
constexpr int floatLanes = widestVector / sizeof(float);
using FloatVector = Vector<float, floatLanes>;
using DoubleVector = Vector<double, floatLanes / 2>;
using IntVector = Vector<int32_t, floatLanes>; // as floats become

template <class V>
using LaneOf = std::remove_cvref_t<decltype(V()[0])>;
template <class V>
constexpr int lanesOf = sizeof(V) / sizeof(LaneOf<V>);

// The same lanes without a sign: they may overflow.
template <class V>
using Unsigned = Vector<std::make_unsigned_t<LaneOf<V>>, lanesOf<V>>;

// ---- Memory ----

// Any vector or number from any address. To __builtin_memcpy a vector is an integer of 128 bits, which some
// compilers move through memory.
template <class V>
[[gnu::always_inline]] inline V load(const void* p) {
    return static_cast<const Element<V>*>(p)->value;
}

template <class V>
[[gnu::always_inline]] inline void store(void* p, V v) {
    static_cast<Element<V>*>(p)->value = v;
}

// Copies less than `limit` bytes, in pieces that may overlap.
template <int limit = 32>
[[gnu::always_inline]] inline void copyPart(void* to, const void* from, size_t bytes) {
    auto copyEnds = [&]<class Piece>(Piece) {
        auto last = load<Piece>(static_cast<const char*>(from) + bytes - sizeof(Piece));
        store(to, load<Piece>(from));
        store(static_cast<char*>(to) + bytes - sizeof(Piece), last);
    };
    struct TwoVectors {
        u8x16 low, high;
    };
    static_assert(limit <= 64);
    if (limit > 32 && bytes >= 32) {
        copyEnds(TwoVectors());
    } else if (limit > 16 && bytes >= 16) {
        copyEnds(u8x16());
    } else if (limit > 8 && bytes >= 8) {
        copyEnds(uint64_t());
    } else if (bytes >= 4) {
        copyEnds(uint32_t());
    } else if (bytes >= 2) {
        copyEnds(uint16_t());
    } else if (bytes == 1) {
        store(to, load<uint8_t>(from));
    }
}

// Up to 8 bytes as a number.
[[gnu::always_inline]] inline uint64_t loadBytes(const char* p, size_t bytes) {
    auto ends = [&]<class Piece>(Piece) { // what both hold is the same
        const size_t ahead = bytes - sizeof(Piece);
        return load<Piece>(p) | uint64_t(load<Piece>(p + ahead)) << 8 * ahead;
    };
    return bytes >= 4 ? ends(uint32_t()) : bytes >= 2 ? ends(uint16_t()) : bytes ? load<uint8_t>(p) : 0;
}

#ifdef __AVX__
// Which of eight lanes are among the first `count`: AVX loads and stores lanes of 32 bits by such a mask. It
// compares eight floats at once, but not eight integers.
[[gnu::always_inline]] inline __m256i firstOfEight(int count) {
    return __m256i(FloatVector{0, 1, 2, 3, 4, 5, 6, 7} < float(count));
}
#endif

// The first `count` lanes from p, the others 0; nothing behind them is read. Put together in memory, the
// vector would have to wait until its pieces are written.
template <class V>
[[gnu::always_inline]] inline V loadPart(const void* p, int count) {
#ifdef __AVX__
    if constexpr (sizeof(V) == 32 && sizeof(LaneOf<V>) == 4) {
        return V(_mm256_maskload_ps(static_cast<const float*>(p), firstOfEight(count)));
    } else
#endif
    {
        const char* from = static_cast<const char*>(p);
        const size_t bytes = count * sizeof(LaneOf<V>);
        if (bytes <= 8) {
            return V(u64x2{loadBytes(from, bytes)});
        }
        return V(u64x2{load<uint64_t>(from), load<uint64_t>(from + bytes - 8) >> 8 * (16 - bytes)});
    }
}

template <class V>
[[gnu::always_inline]] inline void storePart(void* p, V v, int count) {
#ifdef __AVX__
    if constexpr (sizeof(V) == 32 && sizeof(LaneOf<V>) == 4) {
        _mm256_maskstore_ps(static_cast<float*>(p), firstOfEight(count), __m256(v));
        return;
    }
#endif
    copyPart<sizeof(V)>(p, &v, count * sizeof(LaneOf<V>));
}

// ---- Lane by lane ----

// Where a lane is a NaN or both are zeros, min and max of floats give b.
template <class V>
[[gnu::always_inline]] inline V min(V a, V b) {
    return a < b ? a : b;
}

template <class V>
[[gnu::always_inline]] inline V max(V a, V b) {
    return a > b ? a : b;
}

// Of integers; the smallest one stays as it is.
template <class V>
[[gnu::always_inline]] inline V abs(V a) {
    using Lane = LaneOf<V>;
#ifdef __SSSE3__
    return V(sizeof(Lane) == 2 ? _mm_abs_epi16(__m128i(a)) : _mm_abs_epi32(__m128i(a)));
#else
    if constexpr (sizeof(Lane) == 2) { // of these SSE2 has a maximum
        return max(a, V(-Unsigned<V>(a)));
    }
    const V sign = a >> (8 * sizeof(Lane) - 1);
    return V(Unsigned<V>(a ^ sign) - Unsigned<V>(sign));
#endif
}

template <class V, class T>
[[gnu::always_inline]] inline V broadcast(T value) {
    return LaneOf<V>(value) - V{}; // a sum would lose the sign of a negative zero
}

#define OPERATION(name, type, Register, intrinsic)                                                           \
    [[gnu::always_inline]] inline type name(type a, type b) {                                                \
        return type(intrinsic(Register(a), Register(b)));                                                    \
    }
#define INTEGER_OPERATION(name, type, intrinsic) OPERATION(name, type, __m128i, intrinsic)

INTEGER_OPERATION(addSaturate, u8x16, _mm_adds_epu8)
INTEGER_OPERATION(addSaturate, i8x16, _mm_adds_epi8)
INTEGER_OPERATION(addSaturate, u16x8, _mm_adds_epu16)
INTEGER_OPERATION(addSaturate, i16x8, _mm_adds_epi16)
INTEGER_OPERATION(subSaturate, u8x16, _mm_subs_epu8)
INTEGER_OPERATION(subSaturate, i8x16, _mm_subs_epi8)
INTEGER_OPERATION(subSaturate, u16x8, _mm_subs_epu16)
INTEGER_OPERATION(subSaturate, i16x8, _mm_subs_epi16)
INTEGER_OPERATION(average, u8x16, _mm_avg_epu8) // (a + b + 1) >> 1
INTEGER_OPERATION(average, u16x8, _mm_avg_epu16)
INTEGER_OPERATION(mulHigh, u16x8, _mm_mulhi_epu16) // the upper half of the product
INTEGER_OPERATION(mulHigh, i16x8, _mm_mulhi_epi16)

// The compiler finds these instructions for integers only.
OPERATION(min, f32x4, __m128, _mm_min_ps)
OPERATION(max, f32x4, __m128, _mm_max_ps)
OPERATION(min, f64x2, __m128d, _mm_min_pd)
OPERATION(max, f64x2, __m128d, _mm_max_pd)
#ifdef __AVX__
using f32x8 = Vector<float, 8>;
using f64x4 = Vector<double, 4>;
OPERATION(min, f32x8, __m256, _mm256_min_ps)
OPERATION(max, f32x8, __m256, _mm256_max_ps)
OPERATION(min, f64x4, __m256d, _mm256_min_pd)
OPERATION(max, f64x4, __m256d, _mm256_max_pd)
#endif
#undef INTEGER_OPERATION
#undef OPERATION

#ifndef __SSE4_1__
// SSE2 has neither these nor a comparison of unsigned lanes.
[[gnu::always_inline]] inline u16x8 min(u16x8 a, u16x8 b) {
    return a - subSaturate(a, b);
}

[[gnu::always_inline]] inline u16x8 max(u16x8 a, u16x8 b) {
    return subSaturate(a, b) + b;
}
#endif

[[gnu::always_inline]] inline i32x4 addSaturate(i32x4 a, i32x4 b) {
    const i32x4 sum = i32x4(u32x4(a) + u32x4(b)), overflow = ~(a ^ b) & (a ^ sum);
    return overflow < 0 ? a >> 31 ^ INT32_MAX : sum;
}

[[gnu::always_inline]] inline i32x4 subSaturate(i32x4 a, i32x4 b) {
    const i32x4 difference = i32x4(u32x4(a) - u32x4(b)), overflow = (a ^ b) & (a ^ difference);
    return overflow < 0 ? a >> 31 ^ INT32_MAX : difference;
}

// Shifts by any count: from the lanes' width on they leave 0 or, to the right, the sign.
#define SHIFT(name, type, intrinsic)                                                                         \
    [[gnu::always_inline]] inline type name(type a, int count) {                                             \
        return type(intrinsic(__m128i(a), _mm_cvtsi32_si128(count)));                                        \
    }
SHIFT(shiftLeft, u16x8, _mm_sll_epi16)
SHIFT(shiftLeft, i16x8, _mm_sll_epi16)
SHIFT(shiftLeft, i32x4, _mm_sll_epi32)
SHIFT(shiftRight, u16x8, _mm_srl_epi16)
SHIFT(shiftRight, i16x8, _mm_sra_epi16)
SHIFT(shiftRight, i32x4, _mm_sra_epi32)
#undef SHIFT

// There is no shift of bytes: wider lanes carry bits across, which are cleared. count must be less than 32.
[[gnu::always_inline]] inline u8x16 shiftLeft(u8x16 a, int count) {
    return u8x16(shiftLeft(u16x8(a), count)) & broadcast<u8x16>(0xFF << count);
}

[[gnu::always_inline]] inline u8x16 shiftRight(u8x16 a, int count) {
    return u8x16(shiftRight(u16x8(a), count)) & broadcast<u8x16>(0xFF >> count);
}

// a[2i] * b[2i] + a[2i+1] * b[2i+1]
[[gnu::always_inline]] inline i32x4 mulAddPairs(i16x8 a, i16x8 b) {
    return i32x4(_mm_madd_epi16(__m128i(a), __m128i(b)));
}

// The same for sums that fit 16 bits.
[[gnu::always_inline]] inline i16x8 mulAddPairs(u8x16 a, i8x16 b) {
#ifdef __SSSE3__
    return i16x8(_mm_maddubs_epi16(__m128i(a), __m128i(b)));
#else
    return (i16x8(a) & 0xFF) * (i16x8(b) << 8 >> 8) + i16x8(u16x8(a) >> 8) * (i16x8(b) >> 8);
#endif
}

// ---- Across lanes ----

// The 16 bytes that begin `bytes` bytes into low followed by high.
template <int bytes, class V>
[[gnu::always_inline]] inline V alignBytes(V low, V high) {
    static_assert(bytes >= 0 && bytes <= 16);
#ifdef __SSSE3__
    return V(_mm_alignr_epi8(__m128i(high), __m128i(low), bytes));
#else
    return V(_mm_srli_si128(__m128i(low), bytes) | _mm_slli_si128(__m128i(high), 16 - bytes));
#endif
}

// Byte i of the result is byte order[i] of v, or 0 where order[i] is negative.
[[gnu::always_inline]] inline u8x16 shuffleBytes(u8x16 v, i8x16 order) {
#ifdef __SSSE3__
    return u8x16(_mm_shuffle_epi8(__m128i(v), __m128i(order)));
#else
    u8x16 result;
    for (int i = 0; i < 16; ++i) {
        result[i] = order[i] < 0 ? 0 : v[order[i] & 15];
    }
    return result;
#endif
}

// Lanes in turn: a0 b0 a1 b1 ... in low, the others in high. AVX shuffles within 16 bytes only, so its wide
// vectors are treated as two halves by this and by what follows.
template <class V>
struct Interleaved {
    V low, high;
};
template <class V>
[[gnu::always_inline]] inline Interleaved<V> interleave(V a, V b) {
    constexpr int size = sizeof(LaneOf<V>);
#ifdef __AVX__
    if constexpr (sizeof(V) == 32) {
        static_assert(size == 4);
        return {V(_mm256_unpacklo_ps(__m256(a), __m256(b))), V(_mm256_unpackhi_ps(__m256(a), __m256(b)))};
    } else
#endif
    {
        const __m128i x = __m128i(a), y = __m128i(b);
        if constexpr (size == 1) {
            return {V(_mm_unpacklo_epi8(x, y)), V(_mm_unpackhi_epi8(x, y))};
        } else if constexpr (size == 2) {
            return {V(_mm_unpacklo_epi16(x, y)), V(_mm_unpackhi_epi16(x, y))};
        } else if constexpr (size == 4) {
            return {V(_mm_unpacklo_epi32(x, y)), V(_mm_unpackhi_epi32(x, y))};
        } else {
            return {V(_mm_unpacklo_epi64(x, y)), V(_mm_unpackhi_epi64(x, y))};
        }
    }
}

// The way back, for lanes of 32 bits.
template <class V>
struct Separated {
    V even, odd;
};
template <class V>
[[gnu::always_inline]] inline Separated<V> separate(V low, V high) {
    if constexpr (lanesOf<V> == 8) {
        return {__builtin_shufflevector(low, high, 0, 2, 8, 10, 4, 6, 12, 14),
                __builtin_shufflevector(low, high, 1, 3, 9, 11, 5, 7, 13, 15)};
    } else {
        return {__builtin_shufflevector(low, high, 0, 2, 4, 6),
                __builtin_shufflevector(low, high, 1, 3, 5, 7)};
    }
}

// The halves of a wide vector, and the way back.
template <class V>
using HalfOf = Vector<LaneOf<V>, lanesOf<V> / 2>;
template <class V>
[[gnu::always_inline]] inline HalfOf<V> lowerHalf(V v) {
    return HalfOf<V>(_mm256_castsi256_si128(__m256i(v)));
}
template <class V>
[[gnu::always_inline]] inline HalfOf<V> upperHalf(V v) {
    return HalfOf<V>(_mm256_extractf128_si256(__m256i(v), 1));
}
template <class V>
[[gnu::always_inline]] inline auto joinHalves(V low, V high) {
    return Vector<LaneOf<V>, 2 * lanesOf<V>>(_mm256_set_m128i(__m128i(high), __m128i(low)));
}

// Rows of four lanes become columns and back.
template <class V>
[[gnu::always_inline]] inline void transpose(V (&v)[4]) {
    const Interleaved<V> even = interleave(v[0], v[2]), odd = interleave(v[1], v[3]);
    const Interleaved<V> upper = interleave(even.low, odd.low), lower = interleave(even.high, odd.high);
    v[0] = upper.low;
    v[1] = upper.high;
    v[2] = lower.low;
    v[3] = lower.high;
}

// ---- From one element type to another ----

// The lower or upper half of the lanes, each twice as wide.
template <class Wide, class Narrow>
[[gnu::always_inline]] inline Wide widenHalf(Narrow v, bool upper) {
    static_assert(sizeof(LaneOf<Wide>) == 2 * sizeof(LaneOf<Narrow>));
    const auto [low, high] = interleave(v, std::is_signed_v<LaneOf<Narrow>> ? Narrow(v < 0) : Narrow{});
    return Wide(upper ? high : low);
}

template <class Wide, class Narrow>
[[gnu::always_inline]] inline Wide widenLow(Narrow v) {
    return widenHalf<Wide>(v, false);
}

template <class Wide, class Narrow>
[[gnu::always_inline]] inline Wide widenHigh(Narrow v) {
    return widenHalf<Wide>(v, true);
}

// The lanes of low, then those of high, clamped to the range of the result's lanes.
template <class Narrow>
[[gnu::always_inline]] inline Narrow pack(i16x8 low, i16x8 high) {
    if constexpr (std::is_same_v<Narrow, u8x16>) {
        return u8x16(_mm_packus_epi16(__m128i(low), __m128i(high)));
    } else {
        static_assert(std::is_same_v<Narrow, i8x16>);
        return i8x16(_mm_packs_epi16(__m128i(low), __m128i(high)));
    }
}

template <class Narrow>
[[gnu::always_inline]] inline Narrow pack(i32x4 low, i32x4 high) {
    if constexpr (std::is_same_v<Narrow, i16x8>) {
        return i16x8(_mm_packs_epi32(__m128i(low), __m128i(high)));
    } else {
        static_assert(std::is_same_v<Narrow, u16x8>);
#ifdef __SSE4_1__
        return u16x8(_mm_packus_epi32(__m128i(low), __m128i(high)));
#else
        // Negative lanes become 0 first, so that the shift into the signed range can't overflow.
        low = (low & ~(low >> 31)) - 0x8000;
        high = (high & ~(high >> 31)) - 0x8000;
        return u16x8(_mm_packs_epi32(__m128i(low), __m128i(high))) ^ 0x8000;
#endif
    }
}

template <class Narrow>
[[gnu::always_inline]] inline Narrow pack(u16x8 low, u16x8 high) {
    constexpr u16x8 most = u16x8{} + std::numeric_limits<LaneOf<Narrow>>::max();
    return pack<Narrow>(i16x8(min(low, most)), i16x8(min(high, most)));
}

// Exact or under the caller's rounding mode, from one number type to another of the same width. Floats must
// lie in the integer's range.
[[gnu::always_inline]] inline f32x4 toFloat(i32x4 v) {
    return f32x4(_mm_cvtepi32_ps(__m128i(v)));
}

[[gnu::always_inline]] inline i32x4 roundToInt(f32x4 v) {
    return i32x4(_mm_cvtps_epi32(__m128(v)));
}

[[gnu::always_inline]] inline i32x4 truncateToInt(f32x4 v) {
    return i32x4(_mm_cvttps_epi32(__m128(v)));
}

#ifdef __AVX__
using i32x8 = Vector<int32_t, 8>;

[[gnu::always_inline]] inline Vector<float, 8> toFloat(i32x8 v) {
    return Vector<float, 8>(_mm256_cvtepi32_ps(__m256i(v)));
}

[[gnu::always_inline]] inline i32x8 roundToInt(Vector<float, 8> v) {
    return i32x8(_mm256_cvtps_epi32(__m256(v)));
}

[[gnu::always_inline]] inline i32x8 truncateToInt(Vector<float, 8> v) {
    return i32x8(_mm256_cvttps_epi32(__m256(v)));
}

template <class Narrow>
[[gnu::always_inline]] inline Narrow pack(i32x8 v) {
    return pack<Narrow>(lowerHalf(v), upperHalf(v));
}

template <class V>
[[gnu::always_inline]] inline i32x8 widenAll(V v) {
    return joinHalves(widenLow<i32x4>(v), widenHigh<i32x4>(v));
}
#endif

// The first lanes as doubles, as many as a vector holds. On the way back they are rounded under the current
// mode. What becomes an integer must lie in its range.
#ifdef __AVX__
#define WIDEST(conversion) _mm256_##conversion
#else
#define WIDEST(conversion) _mm_##conversion
#endif
[[gnu::always_inline]] inline DoubleVector toDouble(i32x4 v) {
    return WIDEST(cvtepi32_pd)(__m128i(v));
}

[[gnu::always_inline]] inline DoubleVector toDouble(f32x4 v) {
    return WIDEST(cvtps_pd)(__m128(v));
}

template <class V>
[[gnu::always_inline]] inline V fromDouble(DoubleVector v) {
    if constexpr (std::is_same_v<V, f32x4>) {
        return V(WIDEST(cvtpd_ps)(v));
    } else {
        return V(WIDEST(cvtpd_epi32)(v));
    }
}
#undef WIDEST

// Applies op, which takes and gives vectors of 32-bit lanes, to integers of any width. What it gives must lie
// in their range.
template <class Wide = i32x4, class Op, class V, class... Others>
[[gnu::always_inline]] inline V inWideLanes(Op op, V v, Others... others) {
    if constexpr (sizeof(LaneOf<V>) == 4) {
        return op(v, others...);
    } else if constexpr (sizeof(LaneOf<V>) == 2 && sizeof(Wide) == 32) {
#ifdef __AVX__
        return pack<V>(op(widenAll(v), widenAll(others)...));
#endif
    } else if constexpr (sizeof(LaneOf<V>) == 2) {
        return pack<V>(op(widenLow<i32x4>(v), widenLow<i32x4>(others)...),
                       op(widenHigh<i32x4>(v), widenHigh<i32x4>(others)...));
    } else {
        using Twice = std::conditional_t<std::is_signed_v<LaneOf<V>>, i16x8, u16x8>;
        return pack<V>(i16x8(inWideLanes<Wide>(op, widenLow<Twice>(v), widenLow<Twice>(others)...)),
                       i16x8(inWideLanes<Wide>(op, widenHigh<Twice>(v), widenHigh<Twice>(others)...)));
    }
}

// Applies op to numbers of 32 bits as doubles, as many at a time as a vector holds.
template <class Op, class V, class... Others>
[[gnu::always_inline]] inline V inDoubles(Op op, V v, Others... others) {
    auto first = [&](auto... lanes) { return fromDouble<V>(op(toDouble(lanes)...)); };
    if constexpr (sizeof(V) == 32) {
        return joinHalves(inDoubles(op, lowerHalf(v), lowerHalf(others)...),
                          inDoubles(op, upperHalf(v), upperHalf(others)...));
    } else if constexpr (lanesOf<DoubleVector> == 4) {
        return first(v, others...);
    } else {
        auto upper = []<class L>(L lanes) { return L(interleave(u64x2(lanes), u64x2(lanes)).high); };
        return V(interleave(u64x2(first(v, others...)), u64x2(first(upper(v), upper(others)...))).low);
    }
}

// As many numbers from any address as V has lanes, each made as wide as V's: integers may become floats, and
// floats doubles.
template <class V, class T>
[[gnu::always_inline]] inline V loadWidened(const T* p) {
    using Lane = LaneOf<V>;
    constexpr int lanes = lanesOf<V>;
    if constexpr (std::is_same_v<Lane, double>) {
        static_assert(std::is_same_v<T, float>);
        return toDouble(lanes == 4 ? load<f32x4>(p) : f32x4(u64x2{load<uint64_t>(p)}));
    } else if constexpr (std::is_floating_point_v<Lane>) {
        return toFloat(loadWidened<Vector<int32_t, lanes>>(p));
    } else if constexpr (sizeof(V) == 32 && sizeof(Lane) == 2) {
        // One load for both halves is faster here than two, which are so for wider lanes.
        const auto v = load<Vector<T>>(p);
        return joinHalves(widenLow<Vector<Lane>>(v), widenHigh<Vector<Lane>>(v));
    } else if constexpr (sizeof(V) == 32) {
        return joinHalves(loadWidened<HalfOf<V>>(p), loadWidened<HalfOf<V>>(p + lanes / 2));
    } else if constexpr (sizeof(Lane) == 2 * sizeof(T)) {
        return widenLow<V>(Vector<T>(u64x2{load<uint64_t>(p)}));
    } else {
        static_assert(sizeof(Lane) == 4 && std::is_same_v<T, uint8_t>);
        const u32x4 bytes = {load<uint32_t>(p)};
#ifdef __SSE4_1__
        return V(_mm_cvtepu8_epi32(__m128i(bytes)));
#elif defined __SSSE3__
        constexpr i8x16 apart = {0, -1, -1, -1, 1, -1, -1, -1, 2, -1, -1, -1, 3, -1, -1, -1};
        return V(shuffleBytes(u8x16(bytes), apart));
#else
        return widenLow<V>(widenLow<u16x8>(u8x16(bytes)));
#endif
    }
}

} // namespace zelto::LEVEL
