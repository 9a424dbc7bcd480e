// In which order cubic and Lanczos filters add up their terms, which decides the last bit of a sum.
#pragma once

#include "image/resize/resize.h"

namespace zelto::LEVEL {

enum Brackets { noBrackets, pairs, triples, pairsThenRest };

// An order written as its taps, added from left to right, brackets first: "(03)(12)". Terms are stored in
// the sequence in which they are added, so that code has to know the brackets only.
struct TapOrder {
    int taps[6] = {};
    Brackets brackets = noBrackets;

    constexpr TapOrder(const char* text) {
        int count = 0;
        char last = 0;
        for (const char* p = text; *p; last = *p++) {
            if (*p >= '0') {
                taps[count++] = *p - '0';
            }
        }
        if (text[0] == '(') {
            brackets = text[3] != ')' ? triples : last == ')' ? pairs : pairsThenRest;
        }
    }
};

template <Brackets brackets = noBrackets, class V, int count>
[[gnu::always_inline]] inline V addUp(const V (&terms)[count]) {
    if constexpr (brackets == noBrackets) {
        V sum = terms[0];
        for (int k = 1; k < count; ++k) {
            sum += terms[k];
        }
        return sum;
    } else if constexpr (brackets == triples) {
        return (terms[0] + terms[1] + terms[2]) + (terms[3] + terms[4] + terms[5]);
    } else if constexpr (count == 4) {
        return (terms[0] + terms[1]) + (terms[2] + terms[3]);
    } else {
        const V sum = (terms[0] + terms[1]) + (terms[2] + terms[3]);
        return brackets == pairs ? sum + (terms[4] + terms[5]) : (sum + terms[4]) + terms[5];
    }
}

// `row` adds up the pixels of a source row, `rows` the sums of all of them.
struct InteriorOrders {
    TapOrder rows, row;
    TapOrder others; // cubic: of the last (width mod 4) columns; Lanczos: of odd ones, but not of a last one
};

// The same for a side of the destination, where taps lie outside the source.
struct SideOrders {
    TapOrder rows, row;
    int otherTap = -1; // whose source row has another order
    TapOrder other = "0";
};
struct BorderOrders {
    SideOrders top, bottom; // in their whole width
    SideOrders left, right;
};

// Here the first channel has the orders of bytes, the others have those of C4.
template <class T, Layout layout>
constexpr bool firstChannelDiffers = (layout.keepsAlpha && std::is_same_v<T, int16_t>);

// Here columns are taken by fours, and so are the pixels on the left.
template <class T, Layout layout, int taps>
constexpr bool inFours = (targetLevel == levelE9 && taps == 6 && layout.channels == 1 &&
                          std::is_same_v<T, float>);
constexpr TapOrder restOfFours = "(024)(135)"; // of the last (width mod 4) columns
// With one, two or three pixels lacking on the left.
constexpr TapOrder leftInFours[] = {"(02)(34)51", "(03)(45)12", "(04)(12)53"};

template <class T, Layout layout, int taps>
constexpr InteriorOrders interiorOrders() {
    constexpr bool oneChannel = layout.channels == 1, mx = targetLevel == levelMx;
    if (taps == 4) {
        constexpr TapOrder mxRows = std::is_same_v<T, int16_t> ? "1230" : "0123";
        return mx && oneChannel ? InteriorOrders{mxRows, "3210", "3210"}
               : mx             ? InteriorOrders{mxRows, "0123", "0123"}
               : oneChannel     ? InteriorOrders{"(01)(23)", "(01)(23)", "(02)(13)"}
                                : InteriorOrders{"(01)(23)", "(03)(12)", "(03)(12)"};
    }
    constexpr bool e9Floats = targetLevel == levelE9 && std::is_same_v<T, float>;
    constexpr TapOrder rows = mx && std::is_same_v<T, int16_t> ? "123450"
                              : e9Floats && !layout.keepsAlpha ? "(01)(23)(45)"
                                                               : "012345";
    return mx && oneChannel         ? InteriorOrders{rows, "543210", "543210"}
           : mx                     ? InteriorOrders{rows, "012345", "012345"}
           : e9Floats && oneChannel ? InteriorOrders{rows, "(01)(23)(45)", "(23)(45)(01)"}
           : oneChannel             ? InteriorOrders{rows, "(042)(153)", "(024)(135)"}
                                    : InteriorOrders{rows, "(01)(23)(45)", "(01)(23)(45)"};
}

template <Layout layout, int taps>
constexpr BorderOrders borderOrders() {
    constexpr bool oneChannel = layout.channels == 1, alpha = layout.keepsAlpha, e9 = targetLevel == levelE9;
    if (taps == 4 && e9) {
        const TapOrder byTwos = "(01)(23)";
        const SideOrders beside = {byTwos, "0123", alpha ? -1 : 1, "0321"};
        return {{"0321", byTwos}, {byTwos, byTwos}, beside, beside};
    }
    const TapOrder rows = taps == 4 ? "1230" : e9 ? "045321" : "123540";
    if (taps == 4) {
        const SideOrders beside = {rows, alpha ? "0123" : "1230"};
        return {{rows, "3210"}, {rows, "3210", 1, rows}, beside, beside};
    }
    const int otherBeside = oneChannel || alpha ? -1 : 1;
    if (e9) {
        const TapOrder andRest = "(01)(23)45";
        return {{rows, andRest},
                {rows, andRest, oneChannel ? -1 : 1, rows},
                {rows, "012345", otherBeside, rows},
                {rows, andRest, otherBeside, rows}};
    }
    if (oneChannel) { // the other order only where no more than one pixel is lacking
        const SideOrders usual = {rows, "012345"};
        return {usual, usual, {rows, "012345", 5, "543210"}, usual};
    }
    const SideOrders beside = {rows, alpha ? "012345" : "543210", otherBeside, rows};
    return {{rows, "543210"}, {rows, "543210", 1, rows}, beside, beside};
}

} // namespace zelto::LEVEL
