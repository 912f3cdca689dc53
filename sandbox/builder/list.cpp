#include "sandbox/builder/list.h"
#include <fstream>
#include <sstream>

static constexpr const char * SETS[] = {"own", "start", "base", "demand"};  // by ContentSet

std::string ToText(const StreamId & id) {
    return std::to_string(id.fileId) + (id.stream ? "." + std::to_string(id.stream) : "");
}

std::string ContentListFormat(const std::vector<ContentListEntry> & lines) {
    std::ostringstream text;
    for (const ContentListEntry & line : lines) {
        text << ToText(line.id) << ' ' << SETS[line.set] << ' ';
        if (line.linkTo)
            text << "= " << line.linkTo;
        else
            text << line.bytes << ' ' << line.hash;
        text << ' ' << line.place << '\n';
    }
    return text.str();
}

static std::string ReadWhole(const std::filesystem::path & path, bool * isRead) {
    std::ifstream in(path, std::ios::binary);
    std::ostringstream text;
    text << in.rdbuf();
    *isRead = !!in;
    return text.str();
}

std::vector<ContentListEntry> ContentListRead(const std::filesystem::path & path) {
    bool isRead;
    std::istringstream text(ReadWhole(path, &isRead));
    if (!isRead) ContentFail(path.c_str(), 0, "cannot be read");
    std::vector<ContentListEntry> lines;
    for (std::string row; std::getline(text, row);) {
        std::istringstream words(row);
        ContentListEntry line;
        std::string set, bytes;
        words >> line.id.fileId;
        if (words.peek() == '.') words.ignore() >> line.id.stream;
        words >> set >> bytes;
        for (u8 i = 0; i < std::size(SETS); ++i)
            if (set == SETS[i]) line.set = ContentSet{i};
        if (bytes == "=")
            words >> line.linkTo;
        else
            line.bytes = std::stoull(bytes), words >> line.hash;
        std::getline(words >> std::ws, line.place);
        lines.push_back(line);
    }
    return lines;
}

void ContentWriteIfChanged(const std::filesystem::path & path, const std::string & text) {
    bool isRead;
    if (ReadWhole(path, &isRead) == text && isRead) return;
    std::ofstream out(path, std::ios::binary);
    out << text;
    if (!out.flush()) ContentFail(path.c_str(), 0, "cannot be written");
}
