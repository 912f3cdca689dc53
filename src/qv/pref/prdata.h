// prdata.h - preferences as bytes: the records of the servers, and the local profile.
//
// A record begins with its version, 16 bits, and goes on with items: a letter, the length of the rest in 16
// bits, and the rest.
//
//     f  flags             bytes a mask, the ids present, their values
//     K  keys              count, then slot and key of each that is not the default; only the account's
//     s  texts             each its length with the terminator, and its characters
//     v  values            bytes a mask, the ids present, then 2 bits of width and the value of each
//     w  windows           bytes a mask, the ids present, then flags and two pairs of each
//
// An unknown letter is skipped. Records of older versions are brought up to date first.
#pragma once
#include "base/rtl/array.h"
#include "qv/pref/prconst.h"

// Builds the present record of the account or the character.
void PrefDataBuild(PrefLocation location, TArray<u8> * record);
// Reads one. What a damaged record holds before its fault stays. False: it is from a newer program, and left alone.
bool PrefDataLoad(PrefLocation location, u32 bytes, const void * data);

void PrefLoadLocal();
bool PrefSaveLocal();
