#include "qv/const/constcolor.h"
#include <algorithm>

static constexpr f32 DEGREE = 3.14159265f / 180;

static constexpr GrColorAdjustment TEAM_SHIFTS[CONST_TEAMS] = {
    {.hue = 220 * DEGREE},                                     // blue
    {},                                                        // red
    {.hue = 48 * DEGREE},                                      // yellow
    {.hue = 120 * DEGREE, .saturation = 0.8f, .value = 0.8f},  // green
    {.hue = 280 * DEGREE, .saturation = 0.8f},                 // violet
    {.hue = 180 * DEGREE, .saturation = 0.8f, .value = 0.9f},  // teal
    {.saturation = 0, .value = 0.8f},                          // grey
};

const GrColorAdjustment & ConstColorGetTeamShift(u32 team) {
    return TEAM_SHIFTS[VERIFY(team) ? std::min(team, CONST_TEAMS) - 1 : 0];
}
