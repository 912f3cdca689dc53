// gldclitown.h - which guild holds which town, and which of the two factions has the upper hand.
#pragma once
#include "qv/guild/gldcli.h"

struct TownOwner {
    char16_t name[32];
    char16_t tag[8];
    u32 faction;  // points that the guild gave for it
    GuildTabard tabard;
};

const TownOwner * GuildCliGetMapOwner(u32 map);
i32 GuildCliGetFactionBalance();  // each town changes hands at a number of its own

// --- Events

struct TownControlChanged {};
