// joined.h - the files of the archive that every topic adds to: texts and forms. They are made as one more topic,
// whose sources are those of all others.
//
// texts: english.txt and its like in each topic's folder. A line is an id, a tab and the text, as UTF-8:
//
//     ; who speaks in the market
//     25400	Fresh bread!
//     25401	%str1% buys %num1% [nosep]loaves.\nThe baker nods.
//     25402-25409,25417	The baker shakes his head.
//
// "\n" is a line feed. A line that begins with ';' and an empty one say nothing. English has every text; what
// another language lacks shows in English. An id stands in one topic alone.
#pragma once
#include "sandbox/builder/content.h"
#include <filesystem>
#include <map>
#include <vector>

struct JoinedText {
    std::string text;  // UTF-8
    std::string file;  // where it stands
    u32 line;
};
using JoinedTexts = std::map<u32, JoinedText>;  // by id

// By the text system's numbers: the names of the sources, "" for a number that has none.
constexpr const char * JOINED_LANGUAGES[] = {
    "english",
    "korean",
    "french",
    "german",
    "italian",
    "spanish",
    "chinese_traditional",
    "chinese_simplified",
    "japanese",
    "polish",
    "russian",
};

std::vector<std::filesystem::path> JoinedSources(const char * name);  // of every topic that has one, in order

JoinedTexts JoinedTextsRead(const char * language);

void JoinedStringsWrite(const JoinedTexts (&languages)[std::size(JOINED_LANGUAGES)]);  // the string files
void JoinedFormsWrite();                                                               // one profile
