// textcompile.h - makes string files out of texts: for whoever makes content, and for tests.
#pragma once
#include "engine/text/textpack.h"
#include <map>
#include <string>
#include <vector>

struct TextSentence {
    std::u16string text;
    u64 key = 0;  // enciphered, unless 0
};
using TextSentences = std::map<u32, TextSentence>;

// What would go wrong only before a player's eyes: a placeholder or a rule that does not exist, a character that no
// text may hold. Empty when all is well.
std::string TextFindError(const std::u16string & text, TextLanguage language);

// The file of the `count` sentences from `first` on. One that nobody has written reads as its number.
std::vector<u8> TextCompileFile(const TextSentences & sentences, u32 first, u32 count);
