// gldclitown.h - the guilds that own towns, and the balance of power between the factions.
#pragma once
#include "qv/guild/gldcli.h"

struct TownOwner {
    char16_t name[32];
    char16_t tag[8];
    u32 factionPoints;  // points that the guild has donated
    GuildTabard tabard;
};

const TownOwner * GuildCliGetMapOwner(u32 map);
i32 GuildCliGetFactionBalance();  // thresholds of this value decide which faction controls a town

// --- events ---

struct TownControlChanged {};
