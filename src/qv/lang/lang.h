// lang.h - the languages of the game's texts and voices, and their names.
//
// Languages are numbers of TextLanguage. All functions accept invalid numbers, because settings and servers may
// contain them.
#pragma once
#include "engine/text/text.h"

bool LangIsTextLanguage(u32 language);
bool LangIsAudioLanguage(u32 language);
u32 LangDefaultAudioLanguage(u32 language);  // the language itself, else the user's, else English
u32 LangAudioFromText(u32 language);         // the audio language that belongs to a text language

TextId LangGetNameTextId(u32 language);
TextId LangGetShortNameTextId(u32 language);

constexpr u32 LANG_SLOTS = 12;
u32 LangFromSlot(u32 slot);  // slot: position in selection lists
