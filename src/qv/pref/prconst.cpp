/*
 * Builds the constant tables with the properties of the preferences by expanding the row macros of
 * prlist.h into one array per kind. ROW drops the first argument of a row and makes an initializer
 * of the rest, which is why the short constants are defined before the tables. Two checks during
 * compilation reject rows that could not be saved correctly.
 */
#include "qv/pref/prconst.h"

static constexpr PrefLocation ACCT = PREF_LOCATION_ACCT;
static constexpr PrefLocation CHAR = PREF_LOCATION_CHAR;
static constexpr PrefLocation LOCAL = PREF_LOCATION_LOCAL;

static constexpr u32 KEEP = PREF_KEEP;
// An invalid language: the clamp procedure replaces it by the user's.
static constexpr u32 USERS = 0xFFFFFFFE;
static constexpr u32 CHECKED = PREF_VALUE_CHECKED;
static constexpr u32 MAPPED = PREF_VALUE_MAPPED;
static constexpr bool SHOWN = true;
static constexpr bool HIDDEN = false;

static constexpr u32 MAX = 0xFFFFFFFF;
static constexpr PrefRange ANY = {0, MAX};
static constexpr PrefRange TEXT_LANGUAGES = {0, MAX, PrefClampLanguage};
static constexpr PrefRange AUDIO_LANGUAGES = {0, MAX, PrefClampLanguageAudio};

#define ROW(NAME, ...) {__VA_ARGS__},
// The extern declarations in prconst.h give these constexpr arrays external linkage. PrefInfo
// indexes them with the preference itself, so the rows must keep the order of the enumeration.
constexpr PrefFlagInfo s_flagInfo[PREF_FLAGS] = {PREF_FLAG_ROWS(ROW)};
constexpr PrefEnumInfo s_enumInfo[PREF_ENUMS] = {PREF_ENUM_ROWS(ROW)};
constexpr PrefStringInfo s_stringInfo[PREF_STRINGS] = {PREF_STRING_ROWS(ROW)};
constexpr PrefValueInfo s_valueInfo[PREF_VALUES] = {PREF_VALUE_ROWS(ROW)};
constexpr PrefWindowInfo s_windowInfo[PREF_WINDOWS] = {PREF_WINDOW_ROWS(ROW)};
#undef ROW

// Two preferences with the same id would overwrite each other in the records.
template <class PrefRow, u32 N>
static constexpr bool HaveUniqueIds(const PrefRow (&table)[N]) {
    for (u32 a = 0; a < N; ++a)
        for (u32 b = 0; b < a; ++b)
            if (table[a].id == table[b].id && table[a].location == table[b].location) return false;
    return true;
}
static_assert(HaveUniqueIds(s_flagInfo) && HaveUniqueIds(s_enumInfo) && HaveUniqueIds(s_stringInfo) &&
              HaveUniqueIds(s_valueInfo) && HaveUniqueIds(s_windowInfo));

// Entries of the local profile are found by name instead of id.
template <class PrefRow, u32 N>
static constexpr bool AreLocalPrefsNamed(const PrefRow (&table)[N]) {
    for (const PrefRow & row : table)
        if (row.location == LOCAL && !row.name) return false;
    return true;
}
static_assert(AreLocalPrefsNamed(s_flagInfo) && AreLocalPrefsNamed(s_stringInfo) &&
              AreLocalPrefsNamed(s_valueInfo));
