#include "qv/const/constaccount.h"
#include "base/rtl/str.h"
#include "base/rtl/time.h"

// --- features ---

static constexpr ConstAccountFeature FEATURE_ROWS[ACCOUNT_FEATURES + 1] = {
#include <table/feature.inc>
};
const ConstAccountFeature & ConstContentFeatureGet(u32 feature) { return ConstGetRow(FEATURE_ROWS, feature); }

TextId ConstAccountFeatureGetTextId(u32 feature) {
    enum : u32 {
        UNLOCK_SKILL = 2,
        UNLOCK_ELITE_SKILL = 3,
        UNLOCK_WEAPON_UPGRADE = 4,
        UNLOCK_RUNE = 5,
        UNLOCK_UPGRADE = 36,
    };
    switch (feature) {
    case UNLOCK_SKILL: return TextId{2074};
    case UNLOCK_ELITE_SKILL: return TextId{2075};
    case UNLOCK_WEAPON_UPGRADE: return TextId{2077};
    case UNLOCK_RUNE: return TextId{2076};
    case UNLOCK_UPGRADE: return TextId{78987};
    default: VERIFY(!"No such feature"); return TEXT_UNKNOWN;
    }
}

static constexpr ConstContent CONTENT_ROWS[] = {
#include <table/content.inc>
};

// The rows of each table are contiguous and begin at a round number.
static constexpr struct {
    u32 first;
    u32 count;
} CONTENT_RANGES[CONTENT_TABLES] = {{0, 45}, {50, 5}, {60, 3}, {70, 10}};

bool ConstContentFeatureEnum(ConstContentTable table, const ConstContentAccount & account,
                             ConstContentProc proc, void * param) {
    if (!VERIFY(table < CONTENT_TABLES)) return false;
    const auto matches = [](u64 mask, u64 value) { return !mask || mask & value; };
    bool isAnyAccepted = false;
    for (u32 i = 0; i < CONTENT_RANGES[table].count; ++i) {
        const u32 index = CONTENT_RANGES[table].first + i;
        if (index >= ArrayLength(CONTENT_ROWS) || CONTENT_ROWS[index].ownedText == TEXT_NONE) continue;
        const ConstContent & row = CONTENT_ROWS[index];
        if (matches(row.territories, u64{1} << (account.territory & 31)) &&
            matches(row.accountTypes, u64{1} << (account.accountType & 31)) &&
            matches(row.access, account.access) && matches(row.access2, account.access2))
            isAnyAccepted |= proc(row, param);
    }
    return isAnyAccepted;
}

// --- licence agreements ---

const ConstEula & ConstEulaGet(u32 territory) {
    static constexpr u32 AMERICA = 144741, EUROPE = 144742, KOREA = 350944, TAIWAN = 156332;
    // The version of the agreement (0: none is needed), then its file in each text language.
    static constexpr ConstEula ROWS[TERRITORIES] = {
        {17,
         {AMERICA, AMERICA, 151419, AMERICA, AMERICA, 156337, AMERICA, AMERICA, AMERICA, AMERICA, AMERICA}},
        {1, {KOREA, KOREA, KOREA, KOREA, KOREA, KOREA, KOREA, KOREA, KOREA, KOREA, KOREA}},
        {23, {EUROPE, EUROPE, 144743, 144744, 144745, 144746, EUROPE, EUROPE, EUROPE, 276452, 331960}},
        {10, {TAIWAN, TAIWAN, TAIWAN, TAIWAN, TAIWAN, TAIWAN, TAIWAN, TAIWAN, TAIWAN, TAIWAN, TAIWAN}},
        {0,
         {AMERICA, AMERICA, AMERICA, AMERICA, AMERICA, AMERICA, AMERICA, AMERICA, AMERICA, AMERICA, AMERICA}},
        {0,
         {AMERICA, AMERICA, AMERICA, AMERICA, AMERICA, AMERICA, AMERICA, AMERICA, AMERICA, AMERICA, AMERICA}},
        {0,
         {AMERICA, AMERICA, AMERICA, AMERICA, AMERICA, AMERICA, AMERICA, AMERICA, AMERICA, AMERICA, AMERICA}},
    };
    return ConstGetRow(ROWS, territory);
}

// --- countries and US states ---

struct ConstNamedCode {
    const char16_t * code = nullptr;
    const char16_t * name = nullptr;
};
static constexpr ConstNamedCode COUNTRY_ROWS[COUNTRIES] = {
#include <table/country.inc>
};
static constexpr ConstNamedCode US_STATE_ROWS[US_STATES] = {
#include <table/usstate.inc>
};
static_assert(COUNTRY_ROWS[COUNTRIES - 1].code && US_STATE_ROWS[US_STATES - 1].code);

const char16_t * ConstCountryGetName(u32 country) {
    return country < COUNTRIES ? COUNTRY_ROWS[country].name : nullptr;
}
const char16_t * ConstCountryGetCode(u32 country) {
    return country < COUNTRIES ? COUNTRY_ROWS[country].code : nullptr;
}
const char16_t * ConstUsStateGetName(u32 state) {
    return state < US_STATES ? US_STATE_ROWS[state].name : nullptr;
}
const char16_t * ConstUsStateGetCode(u32 state) {
    return state < US_STATES ? US_STATE_ROWS[state].code : nullptr;
}

// --- weekly rotations ---

static u32 GetWeekNumber() {
    constexpr u32 ROTATION_START_MINUTE = 222660, MINUTES_PER_WEEK = 7 * 24 * 60;
    const u32 nowMinutes = TimeGetMinutes();
    return nowMinutes > ROTATION_START_MINUTE ? (nowMinutes - ROTATION_START_MINUTE) / MINUTES_PER_WEEK : 0;
}

u32 ConstWeeklyRotationA() {
    static constexpr u32 BONUS_IDS[] = {12, 130, 25, 24, 131, 129, 23, 132, 128};
    return BONUS_IDS[GetWeekNumber() % ArrayLength(BONUS_IDS)];
}

u32 ConstWeeklyRotationB() {
    static constexpr u32 BONUS_IDS[] = {28, 9, 14, 92, 6, 30};
    return BONUS_IDS[GetWeekNumber() % ArrayLength(BONUS_IDS)];
}

u32 ConstAudienceParseFlag(const char16_t * word) {
    static constexpr struct {
        const char16_t * word;
        u32 flag;
    } FLAGS[] = {{u"LangEnglish", 0x1},  {u"LangKorean", 0x2},    {u"LangFrench", 0x4},
                 {u"LangGerman", 0x8},   {u"LangItalian", 0x10},  {u"LangSpanish", 0x20},
                 {u"LangCHT", 0x40},     {u"LangCHS", 0x80},      {u"LangJPN", 0x100},
                 {u"LangPolish", 0x200}, {u"LangRussian", 0x400}, {u"LocAmerica", 0x10000},
                 {u"LocKorea", 0x20000}, {u"LocEurope", 0x40000}, {u"LocCHT", 0x80000},
                 {u"LocJPN", 0x100000},  {u"LocCHS", 0x200000},   {u"LocCHN", 0x400000}};
    for (const auto & row : FLAGS)
        if (!StrCmpI(row.word, word)) return row.flag;
    return 0;
}
