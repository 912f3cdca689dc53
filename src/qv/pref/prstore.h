// prstore.h - how records, the local profile and resets reach the preferences.
//
// Unlike the operations of prapi.h these take values from storage: they accept everything, put what is out
// of range right, and write nothing back.
#pragma once
#include "qv/pref/prapi.h"
#include "qv/pref/prconst.h"

u32 PrefGetEnumIndex(u32 pref);
void PrefStoreEnumIndex(u32 pref, u32 index);
void PrefStoreFlag(u32 pref, u32 value);
void PrefStoreString(u32 pref, const char16_t * text);

// Some values are stored as another number than the program works with.
u32 PrefGetValueStored(u32 pref);
void PrefLoadValue(u32 pref, u32 stored);

void PrefStoreWindow(u32 pref, const PrefWindow & window);
void PrefStoreDefaultWindow(u32 pref);
void PrefStoreKeyMap(const u32 * keyMap);
