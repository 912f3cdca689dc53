// prstore.h - how records, the local profile and resets reach the preferences.
//
// Unlike the operations of prapi.h these take values from storage: they accept everything, put what is out
// of range right, and write nothing back. Those that store tell whether it made a difference.
#pragma once
#include "qv/pref/prapi.h"
#include "qv/pref/prconst.h"

u32 PrefGetEnumIndex(PrefEnum pref);
bool PrefStoreEnumIndex(PrefEnum pref, u32 index);
bool PrefStoreFlag(PrefFlag pref, u32 value);
bool PrefStoreString(PrefString pref, const char16_t * text);

// Some values are stored as another number than the program works with.
u32 PrefGetValueStored(PrefValue pref);
void PrefLoadValue(PrefValue pref, u32 stored);

bool PrefStoreWindow(PrefWindow pref, const PrefPlacement & place);
void PrefStoreDefaultWindow(PrefWindow pref);
bool PrefStoreKeyMap(const u32 * keyMap);
