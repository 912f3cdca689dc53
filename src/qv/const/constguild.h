// constguild.h - designs of guild tabards, and the prices of guild services.
#pragma once
#include "qv/const/const.h"

constexpr u32 GUILD_EMBLEMS = 174;
constexpr u32 GUILD_EMBLEMS_OFFERED = GUILD_EMBLEMS - 2;  // the last two are only awarded
constexpr u32 GUILD_PATTERNS = 9;
constexpr u32 GUILD_PATTERN_VARIANTS = 32;
constexpr u32 GUILD_SERVICES = 15;

constexpr bool ConstGuildIsDesignValid(u32 pattern, u32 variant, u32 emblem) {
    return pattern < GUILD_PATTERNS && variant < GUILD_PATTERN_VARIANTS && emblem < GUILD_EMBLEMS;
}

u32 ConstGuildGetEmblem(u32 emblem);        // an image file; unknown emblems return the first one
u32 ConstGuildGetServiceCost(u32 service);  // gold
