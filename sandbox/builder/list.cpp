#include "sandbox/builder/list.h"
#include <fstream>
#include <sstream>

static constexpr const char * DOWNLOAD_TIME_NAMES[] = {"own", "start", "base", "demand"};  // by DownloadTime

std::string ToText(const StreamId & id) {
    return std::to_string(id.fileId) + (id.stream ? "." + std::to_string(id.stream) : "");
}

std::string ContentListFormat(const std::vector<ContentListEntry> & entries) {
    std::ostringstream text;
    for (const ContentListEntry & entry : entries) {
        text << ToText(entry.id) << ' ' << DOWNLOAD_TIME_NAMES[entry.downloadTime] << ' ';
        if (entry.linkTarget)
            text << "= " << entry.linkTarget;
        else
            text << entry.bytes << ' ' << entry.hash;
        text << ' ' << entry.location << '\n';
    }
    return text.str();
}

static std::string ReadFile(const std::filesystem::path & path, bool * wasRead) {
    std::ifstream in(path, std::ios::binary);
    std::ostringstream text;
    text << in.rdbuf();
    *wasRead = !!in;
    return text.str();
}

std::vector<ContentListEntry> ContentListRead(const std::filesystem::path & path) {
    bool wasRead;
    std::istringstream text(ReadFile(path, &wasRead));
    if (!wasRead) ContentFail(path.c_str(), 0, "cannot be read");
    std::vector<ContentListEntry> entries;
    for (std::string line; std::getline(text, line);) {
        std::istringstream words(line);
        ContentListEntry entry;
        std::string timeName, sizeText;
        words >> entry.id.fileId;
        if (words.peek() == '.') words.ignore() >> entry.id.stream;
        words >> timeName >> sizeText;
        for (u8 i = 0; i < std::size(DOWNLOAD_TIME_NAMES); ++i)
            if (timeName == DOWNLOAD_TIME_NAMES[i]) entry.downloadTime = DownloadTime{i};
        if (sizeText == "=")
            words >> entry.linkTarget;
        else
            entry.bytes = std::stoull(sizeText), words >> entry.hash;
        std::getline(words >> std::ws, entry.location);
        entries.push_back(entry);
    }
    return entries;
}

void ContentWriteIfChanged(const std::filesystem::path & path, const std::string & text) {
    bool wasRead;
    if (ReadFile(path, &wasRead) == text && wasRead) return;
    std::ofstream out(path, std::ios::binary);
    out << text;
    if (!out.flush()) ContentFail(path.c_str(), 0, "cannot be written");
}
