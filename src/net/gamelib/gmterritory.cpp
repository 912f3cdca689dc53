#include "net/gamelib/gmterritory.h"
#include <algorithm>

static i32 GetMeetingGroup(i32 territory) {
    return territory >= TERRITORY_CHINA ? territory : TERRITORY_INTERNATIONAL;
}

bool GmTerritoryMatch(i32 a, i32 b) { return GetMeetingGroup(a) == GetMeetingGroup(b); }

const u8 * GmTerritoryGetLanguages(i32 territory, u32 * count) {
    // Language ids. Language 0 has districts everywhere.
    static constexpr u8 EUROPEAN_LANGUAGES[] = {0, 2, 3, 4, 5, 9, 10}, OTHER_LANGUAGES[] = {0};
    const bool isEurope = territory == TERRITORY_EUROPE;
    *count = isEurope ? ArrayLength(EUROPEAN_LANGUAGES) : ArrayLength(OTHER_LANGUAGES);
    return isEurope ? EUROPEAN_LANGUAGES : OTHER_LANGUAGES;
}

u32 GmDistrictLanguage(i32 territory, u32 language) {
    // The language itself if it has districts in the territory, otherwise language 0.
    u32 count;
    const u8 * languages = GmTerritoryGetLanguages(territory, &count);
    return std::find(languages, languages + count, language) != languages + count ? language : 0;
}
