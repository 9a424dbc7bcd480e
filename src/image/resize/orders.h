// In which order cubic and Lanczos filters add up their terms, which decides the last bit of a sum.
#pragma once

#include "image/resize/resize.h"

namespace zelto::LEVEL {

enum Brackets { inTurn, pairs, triples, pairsThenRest };

// An order written as its taps, added from left to right, brackets first: "(03)(12)". Terms are stored in
// the sequence in which they are added, so that code has to know the brackets only.
struct Order {
    int taps[6] = {};
    Brackets brackets = inTurn;

    constexpr Order(const char* text) {
        int count = 0;
        for (const char* p = text; *p; ++p) {
            if (*p >= '0') {
                taps[count++] = *p - '0';
            }
        }
        if (text[0] == '(') {
            brackets = text[3] != ')' ? triples : count == 4 || text[8] == '(' ? pairs : pairsThenRest;
        }
    }
};

template <Brackets brackets = inTurn, class V, int count>
[[gnu::always_inline]] inline V addUp(const V (&terms)[count]) {
    if constexpr (brackets == inTurn) {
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
    Order rows, row;
    Order others; // cubic: of the last (width mod 4) columns; Lanczos: of odd ones, but not of a last one
};
struct BorderOrders {
    Order firstRows, rows; // in the first destination rows, in all others
    Order row, lastRow1;   // in the first and last ones; there in the source row of tap 1
    Order left, right;     // in the columns there
    // In these the source row of one tap has another order; in Lanczos only the columns on the left that lack
    // no more than one pixel.
    int sideTap = -1;
    Order sideRow = "0";
};

template <int taps, bool oneChannel>
constexpr InteriorOrders interiorOrders() {
    constexpr bool mx = targetLevel == levelMx;
    if (taps == 4) {
        return mx && oneChannel ? InteriorOrders{"0123", "3210", "3210"}
               : mx             ? InteriorOrders{"0123", "0123", "0123"}
               : oneChannel     ? InteriorOrders{"(01)(23)", "(01)(23)", "(02)(13)"}
                                : InteriorOrders{"(01)(23)", "(03)(12)", "(03)(12)"};
    }
    return mx && oneChannel ? InteriorOrders{"012345", "543210", "543210"}
           : mx             ? InteriorOrders{"012345", "012345", "012345"}
           : oneChannel     ? InteriorOrders{"012345", "(042)(153)", "(024)(135)"}
                            : InteriorOrders{"012345", "(01)(23)(45)", "(01)(23)(45)"};
}

template <int taps, bool oneChannel>
constexpr BorderOrders borderOrders() {
    constexpr bool e9 = targetLevel == levelE9;
    constexpr Order pairs = "(01)(23)", andRest = "(01)(23)45";
    if (taps == 4) {
        return e9 && oneChannel ? BorderOrders{"0321", pairs, pairs, pairs, "0123", "0123", 1, "0321"}
               : e9             ? BorderOrders{"0321", pairs, pairs, pairs, "0123", "0123"}
               : oneChannel     ? BorderOrders{"1230", "1230", "3210", "1230", "1230", "1230"}
                                : BorderOrders{"1230", "1230", "3210", "1230", "0123", "0123"};
    }
    return e9 && oneChannel ? BorderOrders{"045321", "045321", andRest, andRest, "012345", andRest}
           : e9             ? BorderOrders{"045321", "045321", andRest, "045321", "012345", andRest}
           : oneChannel
               ? BorderOrders{"123540", "123540", "012345", "012345", "012345", "012345", 5, "543210"}
               : BorderOrders{"123540", "123540", "543210", "123540", "012345", "012345"};
}

} // namespace zelto::LEVEL
