#include "qv/const/consttext.h"
#include "sandbox/builder/merged/merged.h"
#include <cstdio>
#include <fstream>
#include <set>
#include <sstream>

static bool IsUtf8(const std::string & text) {
    constexpr u32 INVALID = 4;
    for (usize i = 0; i < text.size();) {
        const u8 first = static_cast<u8>(text[i++]);
        const u32 continuationBytes = first < 0x80   ? 0
                                      : first < 0xC2 ? INVALID
                                      : first < 0xE0 ? 1
                                      : first < 0xF0 ? 2
                                      : first < 0xF5 ? 3
                                                     : INVALID;
        if (continuationBytes == INVALID) return false;
        for (u32 byte = 0; byte < continuationBytes; ++byte, ++i)
            if (i == text.size() || (static_cast<u8>(text[i]) & 0xC0) != 0x80) return false;
    }
    return true;
}

static std::string UnescapeLineFeeds(std::string text) {
    for (usize start = 0; (start = text.find("\\n", start)) != std::string::npos; ++start)
        text.replace(start, 2, "\n");
    return text;
}

// Parses "7", or "7-9,12" for several ids with the same text.
static std::vector<u32> ParseIds(const std::string & lineText, const std::string & file, u32 line) {
    const usize tab = lineText.find('\t');
    std::istringstream in(tab == std::string::npos ? "" : lineText.substr(0, tab));
    std::vector<u32> ids;
    for (std::string range; std::getline(in, range, ',') || ids.empty();) {
        u32 first = 0, last = 0;
        i32 parsedChars = 0;
        if (sscanf(range.c_str(), "%6u%n-%6u%n", &first, &parsedChars, &last, &parsedChars) == 1)
            last = first;
        if (!parsedChars || static_cast<usize>(parsedChars) != range.size() || last < first ||
            last > CONST_TEXTS)
            ContentFail(file.c_str(), line, "expected an id up to %u, a tab and the text", CONST_TEXTS);
        for (u32 id = first; id <= last; ++id) ids.push_back(id);
    }
    return ids;
}

static bool HasText(const std::string & lineText) { return !lineText.empty() && lineText[0] != ';'; }

static u32 FindFreeId(u32 id) {
    std::set<u32> usedIds;
    for (const std::filesystem::path & path : FindTopicFiles("english.txt")) {
        std::ifstream in(path);
        u32 line = 0;
        for (std::string lineText; std::getline(in, lineText);)
            if (++line; HasText(lineText))
                for (const u32 textId : ParseIds(lineText, path, line)) usedIds.insert(textId);
    }
    while (usedIds.contains(id)) ++id;
    return id;
}

static void AddLine(MergedTexts * texts, const std::string & lineText, const std::string & file, u32 line) {
    const std::vector<u32> ids = ParseIds(lineText, file, line);
    const std::string text = lineText.substr(lineText.find('\t') + 1);
    // The game would show an empty text instead.
    if (text.find_first_of("\t\r") != std::string::npos)
        ContentFail(file.c_str(), line, "a tab or carriage return in a text");
    if (!IsUtf8(text)) ContentFail(file.c_str(), line, "the text is not valid UTF-8");
    const MergedText parsed = {UnescapeLineFeeds(text), file, line};
    for (const u32 id : ids) {
        const MergedText & existing = texts->try_emplace(id, parsed).first->second;
        if (existing.text != parsed.text)  // several topics may repeat the same text
            ContentFail(file.c_str(), line, "text %u differs from the one in %s:%u; id %u is free", id,
                        existing.file.c_str(), existing.line, FindFreeId(id));
    }
}

MergedTexts MergedTextsRead(const char * language) {
    MergedTexts texts;
    for (const std::filesystem::path & path : FindTopicFiles((std::string(language) + ".txt").c_str())) {
        std::ifstream in(path);
        u32 line = 0;
        for (std::string lineText; std::getline(in, lineText);) {
            ++line;
            if (HasText(lineText)) AddLine(&texts, lineText, path, line);
        }
        if (in.bad() || !line) ContentFail(path.c_str(), 0, "cannot be read");
    }
    return texts;
}
