// gmterritory.h - the parts of the world that the game is run for: who may meet whom, and in which language.
//
// An account belongs to one of seven territories. In Europe each of seven languages has districts of its own; the
// others have one. The international district is open to all but the two territories that stand alone.
#pragma once
#include "host/types.h"

enum Territory : i32 {
    TERRITORY_INTERNATIONAL = -2,  // a district, of no account
    TERRITORY_NONE = -1,
    TERRITORY_AMERICA = 0,
    TERRITORY_KOREA = 1,
    TERRITORY_EUROPE = 2,
    TERRITORY_TAIWAN = 3,
    TERRITORY_JAPAN = 4,
    TERRITORY_CHINA = 5,
    TERRITORY_CHINA_2 = 6,
    TERRITORIES = 7,
};

bool GmTerritoryMatch(i32 a, i32 b);  // whether their players may share districts
const u8 * GmTerritoryGetLanguages(i32 territory, u32 * count);
u32 GmDistrictLanguage(i32 territory, u32 language);  // the language itself, or 0 where it has no district
