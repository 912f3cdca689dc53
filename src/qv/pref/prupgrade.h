// prupgrade.h - upgrades preference records, one version per step.
#pragma once
#include "base/rtl/array.h"

constexpr u16 PREF_VERSION_ACCT = 8;
constexpr u16 PREF_VERSION_CHAR = 5;

// Return the version of the record in output.
u32 PrefUpgradeAccount(u32 version, u32 bytes, const void * data, TArray<u8> * output);
u32 PrefUpgradeCharacter(u32 version, u32 bytes, const void * data, TArray<u8> * output);
