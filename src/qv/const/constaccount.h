// constaccount.h - account features, licence agreements, countries, and weekly rotations.
#pragma once
#include "net/gamelib/gmterritory.h"
#include "qv/const/const.h"

// --- features ---

constexpr u32 ACCOUNT_FEATURES = 232;  // numbered from 1

struct ConstAccountFeature {
    TextId nameText = TEXT_NONE;
    bool isCounted = false;
};
const ConstAccountFeature & ConstContentFeatureGet(u32 feature);
TextId ConstAccountFeatureGetTextId(u32 feature);  // for the five features that a window offers to use

// Lines of the page that lists the content of an account, in four tables. A row is visible if each of its masks is 0
// or has a bit in common with the account's value.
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
    u64 alternativeAccess2 = 0;  // access2 bits for which alternativeText replaces ownedText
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
// Returns true if any call of `proc` returned true.
bool ConstContentFeatureEnum(ConstContentTable table, const ConstContentAccount & account,
                             ConstContentProc proc, void * param);

// --- licence agreements ---

struct ConstEula {
    u32 version;    // 0: no agreement is needed
    u32 files[11];  // by text language
};
const ConstEula & ConstEulaGet(u32 territory);  // below TERRITORIES

// --- countries and US states, with English names ---

constexpr u32 COUNTRIES = 196;
constexpr u32 US_STATES = 61;

const char16_t * ConstCountryGetName(u32 country);  // null after the last one
const char16_t * ConstCountryGetCode(u32 country);  // two letters
const char16_t * ConstUsStateGetName(u32 state);
const char16_t * ConstUsStateGetCode(u32 state);

// --- weekly rotations ---

u32 ConstWeeklyRotationA();
u32 ConstWeeklyRotationB();

// --- target groups of announcements ---

// The bit of the first territory; the bits below are languages.
constexpr u32 CONST_AUDIENCE_TERRITORY = 0x10000;
u32 ConstAudienceParseFlag(const char16_t * word);  // "LangGerman", "LocEurope"; 0: unknown
