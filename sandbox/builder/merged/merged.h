// merged.h - files of the archive that all topics contribute to: texts and forms. The build treats them as a topic of
// its own, which reads the sources of all others.
//
// Texts are in english.txt, german.txt and so on, in each topic's folder. A line is an id, a tab and the text, in
// UTF-8:
//
//     ; the market's vendors
//     25400	Fresh bread!
//     25401	%str1% buys %num1% [nosep]loaves.\nThe baker nods.
//     25402-25409,25417	The baker shakes his head.
//
// "\n" is a line feed. Empty lines and lines that begin with ';' are ignored. English has all texts; a text that is
// missing in another language is shown in English. Two topics may only use the same id for the same text.
#pragma once
#include "sandbox/builder/content.h"
#include <filesystem>
#include <map>
#include <vector>

struct MergedText {
    std::string text;  // UTF-8
    std::string file;  // source file
    u32 line;
};
using MergedTexts = std::map<u32, MergedText>;  // by id

// File names of the sources, indexed by TextLanguage.
constexpr const char * MERGED_LANGUAGES[] = {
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

// the file of that name of each topic, sorted
std::vector<std::filesystem::path> FindTopicFiles(const char * name);

MergedTexts MergedTextsRead(const char * language);

// writes the string files
void MergedStringsWrite(const MergedTexts (&languages)[std::size(MERGED_LANGUAGES)]);
void MergedFormsWrite();  // writes the profile with all forms
