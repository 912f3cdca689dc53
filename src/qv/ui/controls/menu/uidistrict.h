// uidistrict.h - a district: one of the copies of a map in which players meet. It has a territory, a language, a number.
#pragma once
#include "engine/text/text.h"
#include "net/gamelib/gmterritory.h"
#include "qv/const/constmission.h"

struct UiDistrict {
    u32 map = MISSIONS;
    i32 territory = TERRITORIES;         // none; or TERRITORY_INTERNATIONAL
    u32 language = TEXT_LANGUAGE_COUNT;  // none
    i32 number = -1;                     // none; 0: any
    bool operator==(const UiDistrict &) const = default;
};

constexpr i32 UI_DISTRICT_ANY = 0;
constexpr i32 UI_MAX_DISTRICT = 4095;  // whatever a server says

i32 UiDistrictCount(const UiDistrict & district);  // of its map, territory and language; at least 1
bool UiDistrictIsMine(i32 territory);              // the player's account may go there

const CodedChar * UiDistrictGetName(i32 territory, u32 language);  // "Europe (French)"
const CodedChar * UiDistrictGetNumberName(i32 number);             // "District 3", "Any district"

// Territories as players choose among them: those of Asia have one name, and are told apart by their languages.
enum UiRegion : u32 {
    UI_REGION_AMERICA,
    UI_REGION_ASIA_NORTH,  // these two stand alone
    UI_REGION_ASIA_SOUTH,
    UI_REGION_ASIA,
    UI_REGION_EUROPE,
    UI_REGION_INTERNATIONAL,
    UI_REGIONS,
};
UiRegion UiRegionOf(i32 territory);  // none for a number that no territory has
TextId UiRegionGetName(UiRegion region);
// What it is called after: its own one, or the given.
u32 UiTerritoryGetLanguage(i32 territory, u32 language);
i32 UiTerritoryFind(UiRegion region, u32 language);  // TERRITORIES: none
