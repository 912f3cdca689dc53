// prconst.h - every preference that there is: one row each, in five tables.
//
// A preference is known to the program by its row, in the records that the servers keep by its id, and in
// the local profile by its name. Rows and ids never change their meaning.
#pragma once
#include "qv/pref/prapi.h"
#include <array>

enum PrefLocation : u32 {
    PREF_LOCATION_ACCT,   // the account's record, kept by the server
    PREF_LOCATION_CHAR,   // the character's
    PREF_LOCATION_LOCAL,  // the profile of this machine
    PREF_LOCATION_COUNT,
};

// A default that leaves the preference as it is: nobody resets it, or the machine decides.
constexpr u32 PREF_KEEP = 0xFFFFFFFF;

struct PrefEnumInfo {
    const char16_t * name;
    u32 id;
    u32 location;
    i32 firstOption;  // the options follow each other
    u32 optionCount;
    u32 defaultIndex;
};

struct PrefFlagInfo {
    u32 id;
    u32 location;
    u32 defaultValue;
    const char16_t * name = nullptr;  // of local ones
};

struct PrefStringInfo {
    const char16_t * name;
    u32 id;
    u32 location;
    bool isExact;  // a change of case is a change
};

struct PrefRange {
    u32 minimum;  // also what a value out of range becomes
    u32 maximum;
};
using PrefClampProc = u32 (*)(u32 value);

constexpr u32 PREF_VALUE_CHECKED = 1;  // a caller's value out of range is a fault of the program
constexpr u32 PREF_VALUE_MAPPED = 2;   // stored as another number: UiPrefGetValueMap

struct PrefValueInfo {
    const char16_t * name;
    u32 id;
    u32 location;
    u32 defaultValue;
    PrefRange range = {0, 0xFFFFFFFF};
    u32 flags = 0;
    PrefClampProc clampProc = nullptr;  // in place of the range
};

struct PrefWindowInfo {
    u32 id;
    u32 location;
    bool isShown;  // by default
};

constexpr u32 PREF_ENUMS = 8;
constexpr u32 PREF_FLAGS = 93;
constexpr u32 PREF_STRINGS = 3;
constexpr u32 PREF_VALUES = 41;
constexpr u32 PREF_WINDOW_OF_CHARACTER = PREF_WINDOW_MINIONS;  // the only one in the character's record

extern const PrefEnumInfo s_enumInfo[PREF_ENUMS];
extern const PrefFlagInfo s_flagInfo[PREF_FLAGS];
extern const PrefStringInfo s_stringInfo[PREF_STRINGS];
extern const PrefValueInfo s_valueInfo[PREF_VALUES];
extern const std::array<PrefWindowInfo, PREF_WINDOWS> s_windowInfo;

u32 PrefClampLanguage(u32 value);

// What windows keep as a place in a list is stored as what the place stands for: lists may change.
struct PrefMapping {  // a value in memory, and as it is stored
    u32 value;
    u32 stored;
};
void UiPrefGetValueMap(u32 pref, const PrefMapping ** table,
                       u32 * count);  // null and 0: it is stored as it is
u32 PrefClampLanguageAudio(u32 value);

// The row with this id at this location, or the table's size.
template <class Table>
u32 PrefFindById(const Table & table, u32 location, u32 id) {
    u32 pref = 0;
    while (pref < std::size(table) && (table[pref].id != id || table[pref].location != location)) ++pref;
    return pref;
}
