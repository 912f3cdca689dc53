// lang.h - the languages of the game: which there are for texts and for voices, and what they are called.
//
// Numbers are those of TextLanguage. Settings and servers bring numbers too: any is taken.
#pragma once
#include "engine/text/text.h"

bool LangIsTextLanguage(u32 language);
bool LangIsAudioLanguage(u32 language);
u32 LangDefaultAudioLanguage(u32 language);  // itself, else the user's, else English
u32 LangAudioFromText(u32 language);         // the voices that go with texts

TextId LangGetNameTextId(u32 language);
TextId LangGetShortNameTextId(u32 language);

constexpr u32 LANG_SLOTS = 12;
u32 LangFromSlot(u32 slot);  // the order of lists to choose from
