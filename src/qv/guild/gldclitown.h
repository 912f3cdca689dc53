// gldclitown.h - which guild holds which town.
#pragma once
#include "qv/state/gameevents.h"

struct TownOwner {
    char16_t name[32];
    char16_t tag[8];
};

const TownOwner * GuildCliGetMapOwner(u32 map);
