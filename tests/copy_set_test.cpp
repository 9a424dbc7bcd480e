#include "frame.h"

using namespace zelto;

namespace {

TEST(CopySet, copies) {
    expectVector<uint8_t>({}, veksCopy_8u, [](uint8_t x) { return x; });
    expectVector<int16_t>({}, veksCopy_16s, [](int16_t x) { return x; });
    expectVector<int32_t>({}, veksCopy_32s, [](int32_t x) { return x; });
}

TEST(CopySet, sets) {
    auto withVal = [](auto set, auto val) {
        return [=](decltype(val)* dst, int32_t len) { return set(val, dst, len); };
    };
    expectVector<uint8_t>({}, withVal(veksSet_8u, uint8_t(0xA1)), [](uint8_t) { return 0xA1; });
    expectVector<int16_t>({}, withVal(veksSet_16s, int16_t(-2)), [](int16_t) { return -2; });
    expectVector<int32_t>({}, withVal(veksSet_32s, -0x12345678), [](int32_t) { return -0x12345678; });
}

TEST(CopySet, checkArguments) {
    expectErrors(veksCopy_16s, {{vekStsNullPtrErr, nullptr, anyDst, 0},
                                {vekStsNullPtrErr, anySrc, nullptr, 1},
                                {vekStsSizeErr, anySrc, anyDst, 0}});
    expectErrors(veksSet_32s, {{vekStsNullPtrErr, 7, nullptr, 0}, {vekStsSizeErr, 7, anyDst, -1}});
}

} // namespace
