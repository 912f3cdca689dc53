// prconst.h - the properties of each preference, from its row in prlist.h.
#pragma once
#include "qv/pref/prapi.h"

enum PrefLocation : u32 {
    PREF_LOCATION_ACCT,   // account record on the server
    PREF_LOCATION_CHAR,   // character record on the server
    PREF_LOCATION_LOCAL,  // local profile of this machine
    PREF_LOCATION_COUNT,
};

// A default that does not change the preference.
constexpr u32 PREF_KEEP = 0xFFFFFFFF;

struct PrefFlagInfo {
    u32 id;
    PrefLocation location;
    u32 defaultValue;
    const char16_t * name = nullptr;  // name in the local profile
};

struct PrefEnumInfo {
    u32 id;
    PrefLocation location;
    u32 defaultIndex;
    const char16_t * name;
    i32 firstOption;  // options are consecutive numbers
    u32 optionCount;
};

struct PrefStringInfo {
    u32 id;
    PrefLocation location;
    const char16_t * name;
    bool isExact;  // compare case-sensitively
};

struct PrefRange {
    u32 minimum;  // also replaces values out of range
    u32 maximum;
    u32 (*clampProc)(u32 value) = nullptr;  // replaces the range check
};

constexpr u32 PREF_VALUE_CHECKED = 1;  // PrefSetValue asserts that the value is in range
constexpr u32 PREF_VALUE_MAPPED = 2;   // stored as another value, see UiPrefGetValueMap

struct PrefValueInfo {
    u32 id;
    PrefLocation location;
    u32 defaultValue;
    const char16_t * name = nullptr;
    PrefRange range = {0, 0xFFFFFFFF};
    u32 flags = 0;
};

struct PrefWindowInfo {
    u32 id;
    PrefLocation location;
    bool isShown;  // default visibility
};

extern const PrefFlagInfo s_flagInfo[PREF_FLAGS];
extern const PrefEnumInfo s_enumInfo[PREF_ENUMS];
extern const PrefStringInfo s_stringInfo[PREF_STRINGS];
extern const PrefValueInfo s_valueInfo[PREF_VALUES];
extern const PrefWindowInfo s_windowInfo[PREF_WINDOWS];

inline const auto & PrefTable(PrefFlag) { return s_flagInfo; }
inline const auto & PrefTable(PrefEnum) { return s_enumInfo; }
inline const auto & PrefTable(PrefString) { return s_stringInfo; }
inline const auto & PrefTable(PrefValue) { return s_valueInfo; }
inline const auto & PrefTable(PrefWindow) { return s_windowInfo; }

template <class Pref>
const auto & PrefInfo(Pref pref) {
    const auto & table = PrefTable(pref);
    ASSERT(pref < std::size(table));
    return table[pref];
}

// Calls back with each preference of a kind: PrefForEach<PrefFlag>([](PrefFlag pref, const auto & info) { ... }).
template <class Pref, class Proc>
void PrefForEach(Proc proc) {
    const auto & table = PrefTable(Pref{});
    for (u32 row = 0; row < std::size(table); ++row) proc(static_cast<Pref>(row), table[row]);
}
template <class Pref, class Proc>
void PrefForEachIn(PrefLocation location, Proc proc) {
    PrefForEach<Pref>([&](Pref pref, const auto & info) {
        if (info.location == location) proc(pref, info);
    });
}

// The preference with this id at this location, or the end value of the enumeration, such as PREF_FLAGS.
template <class Pref>
Pref PrefFindById(PrefLocation location, u32 id) {
    const auto & table = PrefTable(Pref{});
    u32 row = 0;
    while (row < std::size(table) && (table[row].id != id || table[row].location != location)) ++row;
    return static_cast<Pref>(row);
}

u32 PrefClampLanguage(u32 language);
u32 PrefClampLanguageAudio(u32 language);

// Some values are indexes in a list that may change between versions. They are stored as fixed ids instead.
struct PrefMapping {  // a value in memory, and its stored form
    u32 value;
    u32 storedValue;
};
// table null, count 0: the value is stored unchanged.
void UiPrefGetValueMap(PrefValue pref, const PrefMapping ** table, u32 * count);
