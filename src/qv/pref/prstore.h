// prstore.h - sets preferences from records, the local profile and resets.
//
// Unlike the functions of prapi.h, these accept any value from storage, correct values that are out of range, and do
// not save the change. PrefStore... functions return whether the value has changed.
#pragma once
#include "qv/pref/prapi.h"
#include "qv/pref/prconst.h"

u32 PrefGetEnumIndex(PrefEnum pref);
bool PrefStoreEnumIndex(PrefEnum pref, u32 index);
bool PrefStoreFlag(PrefFlag pref, u32 value);
bool PrefStoreString(PrefString pref, const char16_t * text);

// Values in their stored form (UiPrefGetValueMap).
u32 PrefGetValueStored(PrefValue pref);
void PrefLoadValue(PrefValue pref, u32 stored);

bool PrefStoreWindow(PrefWindow pref, const PrefPlacement & placement);
void PrefStoreDefaultWindow(PrefWindow pref);
bool PrefStoreKeyMap(const u32 * keyMap);
