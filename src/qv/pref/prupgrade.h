// prupgrade.h - records of older versions, step by step.
#pragma once
#include "base/rtl/array.h"

constexpr u16 PREF_VERSION_ACCT = 8;
constexpr u16 PREF_VERSION_CHAR = 5;

// Gives the version reached; the record in output is of that version.
u32 PrefUpgradeAccount(u32 version, u32 bytes, const void * data, TArray<u8> * output);
u32 PrefUpgradeCharacter(u32 version, u32 bytes, const void * data, TArray<u8> * output);
