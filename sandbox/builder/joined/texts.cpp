#include "qv/const/consttext.h"
#include "sandbox/builder/joined/joined.h"
#include <cstdio>
#include <fstream>
#include <set>
#include <sstream>

static bool IsUtf8(const std::string & text) {
    for (usize i = 0; i < text.size();) {
        const u8 first = static_cast<u8>(text[i++]);
        const u32 more = first < 0x80   ? 0
                         : first < 0xC2 ? 4
                         : first < 0xE0 ? 1
                         : first < 0xF0 ? 2
                         : first < 0xF5 ? 3
                                        : 4;
        if (more == 4) return false;
        for (u32 k = 0; k < more; ++k, ++i)
            if (i == text.size() || (static_cast<u8>(text[i]) & 0xC0) != 0x80) return false;
    }
    return true;
}

static std::string WithLineFeeds(std::string text) {
    for (usize at = 0; (at = text.find("\\n", at)) != std::string::npos; ++at) text.replace(at, 2, "\n");
    return text;
}

// "7", or "7-9,12": one sentence for many.
static std::vector<u32> IdsOf(const std::string & row, const std::string & file, u32 line) {
    const usize tab = row.find('\t');
    std::istringstream in(tab == std::string::npos ? "" : row.substr(0, tab));
    std::vector<u32> ids;
    for (std::string part; std::getline(in, part, ',') || ids.empty();) {
        u32 first = 0, last = 0;
        i32 used = 0;
        if (sscanf(part.c_str(), "%6u%n-%6u%n", &first, &used, &last, &used) == 1) last = first;
        if (!used || static_cast<usize>(used) != part.size() || last < first || last > CONST_TEXTS)
            ContentFail(file.c_str(), line, "a text is an id up to %u, a tab and the text", CONST_TEXTS);
        for (u32 id = first; id <= last; ++id) ids.push_back(id);
    }
    return ids;
}

static bool IsText(const std::string & row) { return !row.empty() && row[0] != ';'; }

static u32 FreeIdFrom(u32 id) {
    std::set<u32> taken;
    for (const std::filesystem::path & path : JoinedSources("english.txt")) {
        std::ifstream in(path);
        u32 line = 0;
        for (std::string row; std::getline(in, row);)
            if (++line; IsText(row))
                for (const u32 each : IdsOf(row, path, line)) taken.insert(each);
    }
    while (taken.contains(id)) ++id;
    return id;
}

static void AddLine(JoinedTexts * texts, const std::string & row, const std::string & file, u32 line) {
    const std::vector<u32> ids = IdsOf(row, file, line);
    const std::string text = row.substr(row.find('\t') + 1);
    // Either would empty the whole text in the game.
    if (text.find_first_of("\t\r") != std::string::npos)
        ContentFail(file.c_str(), line, "a tab or carriage return in a text");
    if (!IsUtf8(text)) ContentFail(file.c_str(), line, "the text is no UTF-8");
    const JoinedText given = {WithLineFeeds(text), file, line};
    for (const u32 id : ids) {
        const JoinedText & first = texts->try_emplace(id, given).first->second;
        if (first.text != given.text)  // what several screens say may stand with each of them
            ContentFail(file.c_str(), line, "text %u reads otherwise in %s:%u; %u is free", id,
                        first.file.c_str(), first.line, FreeIdFrom(id));
    }
}

JoinedTexts JoinedTextsRead(const char * language) {
    JoinedTexts texts;
    for (const std::filesystem::path & path : JoinedSources((std::string(language) + ".txt").c_str())) {
        std::ifstream in(path);
        u32 line = 0;
        for (std::string row; std::getline(in, row);) {
            ++line;
            if (IsText(row)) AddLine(&texts, row, path, line);
        }
        if (in.bad() || !line) ContentFail(path.c_str(), 0, "cannot be read");
    }
    return texts;
}
