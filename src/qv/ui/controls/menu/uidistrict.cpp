/*
 * Translates between territories, the regions and languages that the player sees, and their
 * display names, and bounds the number of districts. One constant table drives the lookups: each
 * searches it from the top, takes the first match, and has a fallback if there is none. Names are
 * built as coded text from a region name and, except in the international region, a language name.
 */
#include "qv/ui/controls/menu/uidistrict.h"
#include "base/rtl/log.h"
#include "qv/lang/lang.h"
#include "qv/net/cli/gc.h"
#include "qv/ui/uidistrictcounts.h"
#include <algorithm>

static constexpr TextId TEXT_ANY_DISTRICT{68155}, TEXT_DISTRICT_NUMBER{68157}, TEXT_REGION_LANGUAGE{68160};

static constexpr u32 SEVERAL_LANGUAGES = TEXT_LANGUAGE_COUNT;

static constexpr struct {
    i32 territory;
    UiRegion region;
    u32 language;
} TERRITORY_INFOS[] = {
    {TERRITORY_AMERICA, UI_REGION_AMERICA, SEVERAL_LANGUAGES},
    {TERRITORY_KOREA, UI_REGION_ASIA, TEXT_KOREAN},
    {TERRITORY_EUROPE, UI_REGION_EUROPE, SEVERAL_LANGUAGES},
    {TERRITORY_TAIWAN, UI_REGION_ASIA, TEXT_CHINESE_TRADITIONAL},
    {TERRITORY_JAPAN, UI_REGION_ASIA, TEXT_JAPANESE},
    {TERRITORY_CHINA, UI_REGION_ASIA_SOUTH, TEXT_CHINESE_SIMPLIFIED},
    {TERRITORY_CHINA_2, UI_REGION_ASIA_NORTH, TEXT_CHINESE_SIMPLIFIED},
    {TERRITORY_INTERNATIONAL, UI_REGION_INTERNATIONAL, SEVERAL_LANGUAGES},
};

UiRegion UiTerritoryGetRegion(i32 territory) {
    for (const auto & info : TERRITORY_INFOS)
        if (info.territory == territory) return info.region;
    LogMsgAt(LOG_ERROR, __FILE__, __LINE__, "There is no territory %d", territory);
    return UI_REGION_NONE;
}

TextId UiRegionGetNameTextId(UiRegion region) {
    // Indexed by region.
    static constexpr TextId NAMES[] = {TextId{68161}, TextId{68162}, TextId{68162},
                                       TextId{68162}, TextId{68163}, TextId{68164}};
    // UI_REGION_NONE equals UI_REGIONS, so an unknown territory gets the empty text here instead
    // of a read past the array. A new region needs an entry in NAMES at its own position.
    return region < UI_REGIONS ? NAMES[region] : TEXT_EMPTY;
}

u32 UiTerritoryResolveLanguage(i32 territory, u32 language) {
    for (const auto & info : TERRITORY_INFOS)
        if (info.territory == territory && info.language != SEVERAL_LANGUAGES) return info.language;
    return language;
}

// Asia with TEXT_JAPANESE gives TERRITORY_JAPAN, but Asia with a language that has no row there
// gives UI_NO_TERRITORY. For other regions the language is ignored.
i32 UiTerritoryFind(UiRegion region, u32 language) {
    for (const auto & info : TERRITORY_INFOS)
        // Only Asia has a territory per language.
        if (info.region == region && (region != UI_REGION_ASIA || info.language == language))
            return info.territory;
    return UI_NO_TERRITORY;
}

i32 UiDistrictGetCount(const UiDistrict & district) {
    const u32 count = district.language < DISTRICT_LANGUAGES
                          ? DistrictCountsGet(district.map, district.territory, district.language)
                          : 0;
    // Clamped while still unsigned, so that a huge count becomes 4095 and not a negative number; 0
    // becomes 1.
    return static_cast<i32>(std::clamp<u32>(count, 1, UI_MAX_DISTRICT));
}

bool UiTerritoryIsAllowed(i32 territory) { return GmTerritoryMatch(GcGetAccountTerritory(), territory); }

const CodedChar * UiDistrictGetName(i32 territory, u32 language) {
    const UiRegion region = UiTerritoryGetRegion(territory);
    const TextId name = UiRegionGetNameTextId(region);
    if (region == UI_REGION_INTERNATIONAL) return TextEncode(name);
    const TextId languageName = LangGetNameTextId(UiTerritoryResolveLanguage(territory, language));
    return TextEncode(TEXT_REGION_LANGUAGE,
                      {{TEXT_CODED1, TextEncode(name)}, {TEXT_CODED2, TextEncode(languageName)}});
}

const CodedChar * UiDistrictGetNumberName(i32 number) {
    if (number == UI_DISTRICT_ANY) return TextEncode(TEXT_ANY_DISTRICT);
    return TextEncode(TEXT_DISTRICT_NUMBER, {{TEXT_NUM1, static_cast<u32>(number)}});
}
