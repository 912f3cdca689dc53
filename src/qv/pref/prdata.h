// prdata.h - reads and writes the preference records of the servers, and the local profile.
//
// A record starts with its version (16 bits), followed by items: a letter, the length of the data (16 bits), and the
// data.
//
//     f  flags             size of a mask in bytes, mask of the stored ids, mask of their values
//     K  keys              count, then slot and key for each one that differs from the default; account record only
//     s  texts             for each: length with the terminator, characters
//     v  values            size of a mask in bytes, mask of the stored ids, then for each 2 bits of width and the value
//     w  windows           size of a mask in bytes, mask of the stored ids, then flags and two pairs of numbers for each
//
// Unknown items are skipped. Records of older versions are upgraded first.
#pragma once
#include "base/rtl/array.h"
#include "qv/pref/prconst.h"

// Builds a record with the current preferences of the account or the character.
void PrefDataBuild(PrefLocation location, TArray<u8> * record);
// Loads a record. If it is damaged, the items before the damage are used. False: the record is from a newer program,
// and was ignored.
bool PrefDataLoad(PrefLocation location, u32 bytes, const void * data);

void PrefLoadLocal();
bool PrefSaveLocal();
