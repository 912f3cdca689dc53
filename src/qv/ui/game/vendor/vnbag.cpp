/*
 * Turns bag 0 to 4 into its preference flag, others into ~0.
 */
#include "qv/ui/game/vendor/vnbag.h"

u32 VnBagPrefFlag(u32 bag) {
    constexpr u32 FLAGS[] = {61, 62, 63, 64, 79};
    return bag < ArrayLength(FLAGS) ? FLAGS[bag] : ~0u;
}
