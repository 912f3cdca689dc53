// constaccount.h - what an account can hold, the agreements that it is asked to accept, and where people live.
#pragma once
#include "net/gamelib/gmterritory.h"
#include "qv/const/const.h"

// --- features

constexpr u32 ACCOUNT_FEATURES = 232;  // numbered from 1

struct ConstAccountFeature {
    TextId nameText = TEXT_NONE;
    bool isCounted = false;
};
const ConstAccountFeature & ConstContentFeatureGet(u32 feature);
TextId ConstAccountFeatureGetTextId(u32 feature);  // of the five that a window offers to use

// Lines of the page that lists what an account contains, in four tables. A row is shown when each of its masks is 0
// or meets the account's.
enum ConstContentTable : u32 {
    CONTENT_MINOR,
    CONTENT_MAJOR,
    CONTENT_EXTRA,
    CONTENT_BONUS,
    CONTENT_TABLES,
};
struct ConstContent {
    u32 territories = 0;
    u32 accountTypes = 0;
    u64 access = 0;
    u64 access2 = 0;
    u64 alternative = 0;  // the second access that calls it by the other text
    u32 chapter = 0;
    TextId ownedText = TEXT_NONE;
    TextId alternativeText = TEXT_NONE;
};
struct ConstContentAccount {
    u32 territory;
    u32 accountType;
    u64 access;
    u64 access2;
};
using ConstContentProc = bool (*)(const ConstContent & row, void * param);
bool ConstContentFeatureEnum(ConstContentTable table, const ConstContentAccount & account,
                             ConstContentProc proc,
                             void * param);  // whether any call gave true

// --- agreements

struct ConstEula {
    u32 version;    // 0: none is asked for
    u32 files[11];  // by text language
};
const ConstEula & ConstEulaGet(u32 territory);  // below TERRITORIES

// --- countries: names as people there and elsewhere write them in English

constexpr u32 COUNTRIES = 196;
constexpr u32 US_STATES = 61;

const char16_t * ConstCountryGetName(u32 country);  // null behind the last
const char16_t * ConstCountryGetCode(u32 country);  // two letters
const char16_t * ConstUsStateGetName(u32 state);
const char16_t * ConstUsStateGetCode(u32 state);

// --- what changes each week, by the calendar

u32 ConstWeeklyRotationA();
u32 ConstWeeklyRotationB();

// --- whom an announcement is for

constexpr u32 CONST_AUDIENCE_TERRITORY = 0x10000;  // the first one's bit; below it are the languages
u32 ConstAudienceFlag(const char16_t * word);      // "LangGerman", "LocEurope"; 0: there is no such word
