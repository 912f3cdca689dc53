/*
 * Answers from fixed rules which territories may meet and which languages have districts there;
 * GmDistrictLanguage searches the list that GmTerritoryGetLanguages returns.
 */
#include "net/gamelib/gmterritory.h"
#include <algorithm>

static i32 GetMeetingGroup(i32 territory) {
    // Values from TERRITORY_CHINA up are groups of their own, and all below form one group: 0 and
    // 4 match, 5 and 6 do not.
    return territory >= TERRITORY_CHINA ? territory : TERRITORY_INTERNATIONAL;
}

bool GmTerritoryMatch(i32 a, i32 b) { return GetMeetingGroup(a) == GetMeetingGroup(b); }

enum LanguageId : u8 {
    ENGLISH = 0,  // has districts everywhere
    FRENCH = 2,
    GERMAN = 3,
    ITALIAN = 4,
    SPANISH = 5,
    POLISH = 9,
    RUSSIAN = 10,
};

const u8 * GmTerritoryGetLanguages(i32 territory, u32 * count) {
    static constexpr u8 EUROPEAN_LANGUAGES[] = {ENGLISH, FRENCH, GERMAN, ITALIAN, SPANISH, POLISH, RUSSIAN},
                        OTHER_LANGUAGES[] = {ENGLISH};
    const bool isEurope = territory == TERRITORY_EUROPE;
    *count = isEurope ? ArrayLength(EUROPEAN_LANGUAGES) : ArrayLength(OTHER_LANGUAGES);
    return isEurope ? EUROPEAN_LANGUAGES : OTHER_LANGUAGES;
}

u32 GmDistrictLanguage(i32 territory, u32 language) {
    // The language itself if it has districts in the territory, otherwise English.
    u32 count;
    const u8 * languages = GmTerritoryGetLanguages(territory, &count);
    // German (3) stays 3 in Europe, but becomes 0 in Japan.
    return std::find(languages, languages + count, language) != languages + count ? language : u32{ENGLISH};
}
