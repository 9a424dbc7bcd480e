// Rows of floats that become integers, for filters that add up in floats.
#pragma once

#include "level/level.h"

namespace zelto::LEVEL {

// Three of four channels, rounded as the caller's thread does; the destination's alpha stays. count is that
// of the elements, alpha included.
void convertRow_32f16s_AC4(const float* src, int16_t* dst, int64_t count);

// To the nearest integer, halves to the even one. What is no number becomes 0.
void convertSfsEntry_32f16u(const float* src, uint16_t* dst, int64_t len);

} // namespace zelto::LEVEL
