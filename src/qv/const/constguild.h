// constguild.h - what guilds decorate themselves with, and what their services cost.
#pragma once
#include "qv/const/const.h"

constexpr u32 GUILD_EMBLEMS = 174;
constexpr u32 GUILD_EMBLEMS_OFFERED = GUILD_EMBLEMS - 2;  // the last two are given, never chosen
constexpr u32 GUILD_PATTERNS = 9;
constexpr u32 GUILD_PATTERN_VARIANTS = 32;
constexpr u32 GUILD_SERVICES = 15;

constexpr bool ConstGuildIsDesignValid(u32 pattern, u32 variant, u32 emblem) {
    return pattern < GUILD_PATTERNS && variant < GUILD_PATTERN_VARIANTS && emblem < GUILD_EMBLEMS;
}

u32 ConstGuildGetEmblem(u32 emblem);        // its picture's file; that of the first for one that there is not
u32 ConstGuildGetServiceCost(u32 service);  // gold
