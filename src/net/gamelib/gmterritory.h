// gmterritory.h - the territories of the game: who can meet whom, and in which languages.
//
// Every account belongs to one of seven territories. In Europe, seven languages have their own districts; all other
// territories have one district language. The international district is open to all except the two Chinese
// territories.
#pragma once
#include "host/types.h"

enum Territory : i32 {
    TERRITORY_INTERNATIONAL = -2,  // the international district; accounts never have it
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

bool GmTerritoryMatch(i32 a, i32 b);  // whether players of both may share districts
const u8 * GmTerritoryGetLanguages(i32 territory, u32 * count);
u32 GmDistrictLanguage(i32 territory, u32 language);  // the language itself, or 0 if it has no district there
