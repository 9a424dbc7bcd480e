#include "level/checks.h"
#include "simd/map.h"

namespace zelto::LEVEL {

StatusCode veksThreshold_32f_I(float* pSrcDst, int32_t len, float level, int32_t relOp) {
    enum { less = 0, greater = 4 };
    if (StatusCode error = nullError(pSrcDst) ?: sizeError(len) ?:
                           errorIf(relOp != less && relOp != greater, vekStsBadArgErr)) {
        return error;
    }
    // min and max give their second argument where one of the two is no number, or both are zeros.
    auto clamp = [&](auto limit) {
        auto limited = [=]<class V>(V x) {
            const V levels = broadcast<V>(level);
            return targetLevel == levelMx ? limit(levels, x) : limit(x, levels);
        };
        map<widestVector>(limited, pSrcDst, len, pSrcDst);
    };
    if (relOp == less) {
        clamp([](auto a, auto b) { return max(a, b); });
    } else {
        clamp([](auto a, auto b) { return min(a, b); });
    }
    return vekStsNoErr;
}

} // namespace zelto::LEVEL
