// textcompile.h - makes string files out of texts that people write: for whoever makes content, and for tests.
//
// A source is UTF-8, a sentence a line: its id, a tab, the text. "\n" is a line feed; lines that begin with '#' and
// empty ones count for nothing. What would go wrong only before a player's eyes (a placeholder or a rule that does
// not exist, a character that no text may hold) is an error here.
#pragma once
#include "engine/text/textpack.h"
#include <map>
#include <string>
#include <vector>

struct TextSentence {
    std::u16string text;
    u64            key = 0;  // enciphered, unless 0
};
using TextSentences = std::map<u32, TextSentence>;

// Adds the sentences of a source. False: the error says what is wrong, and in which line.
bool TextReadSource(const std::string & source, TextLanguage language, TextSentences * sentences,
                    std::string * error);

// The file of the `count` sentences from `first` on. One that nobody has written reads as its number.
std::vector<u8> TextCompileFile(const TextSentences & sentences, u32 first, u32 count);
