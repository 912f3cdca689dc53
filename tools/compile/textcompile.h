// textcompile.h - compiles texts to string files, for the content builder and for tests.
#pragma once
#include "engine/text/textpack.h"
#include <map>
#include <string>
#include <vector>

struct TextSentence {
    std::u16string text;
    u64 key = 0;  // for encryption; 0: not encrypted
};
using TextSentences = std::map<u32, TextSentence>;

// Finds errors that would otherwise appear only in the game: unknown placeholders and rules, invalid characters. Returns a
// description, or an empty string.
std::string TextFindError(const std::u16string & text, TextLanguage language);

// Compiles the texts `first` to `first + count - 1` to one file. A missing text is replaced by its number.
std::vector<u8> TextCompileFile(const TextSentences & sentences, u32 first, u32 count);
