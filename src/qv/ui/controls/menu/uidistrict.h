// uidistrict.h - districts: copies of a map, each with a territory, a language and a number.
#pragma once
#include "engine/text/text.h"
#include "net/gamelib/gmterritory.h"
#include "qv/const/constmission.h"

constexpr u32 UI_NO_LANGUAGE = TEXT_LANGUAGE_COUNT;
constexpr i32 UI_NO_TERRITORY = TERRITORIES;

struct UiDistrict {
    u32 map = NO_MAP;
    i32 territory = UI_NO_TERRITORY;
    u32 language = UI_NO_LANGUAGE;
    i32 number = -1;  // -1: none, 0: any
    bool operator==(const UiDistrict &) const = default;
};

constexpr i32 UI_DISTRICT_ANY = 0;
constexpr i32 UI_MAX_DISTRICT = 4095;  // limits the server's count

// Returns the number of districts with the same map, territory and language; at least 1.
i32 UiDistrictGetCount(const UiDistrict & district);
bool UiTerritoryIsAllowed(i32 territory);  // for the player's account

const CodedChar * UiDistrictGetName(i32 territory, u32 language);  // "Europe (French)"
const CodedChar * UiDistrictGetNumberName(i32 number);             // "District 3", "Any district"

// Regions group the territories for the player. Several territories of Asia form one region, and are distinguished by
// their languages.
enum UiRegion : u32 {
    UI_REGION_AMERICA,
    UI_REGION_ASIA_NORTH,
    UI_REGION_ASIA_SOUTH,
    UI_REGION_ASIA,
    UI_REGION_EUROPE,
    UI_REGION_INTERNATIONAL,
    UI_REGIONS,
    UI_REGION_NONE = UI_REGIONS,
};
UiRegion UiTerritoryGetRegion(i32 territory);  // UI_REGION_NONE: no such territory
TextId UiRegionGetNameTextId(UiRegion region);
// The only language of the territory if it has just one, else `language`.
u32 UiTerritoryResolveLanguage(i32 territory, u32 language);
i32 UiTerritoryFind(UiRegion region, u32 language);  // UI_NO_TERRITORY: none
