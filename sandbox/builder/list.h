// list.h - the list of files that a topic wrote, one stream per line: id, download time, size, SHA-256, source line.
//
//     134723 start 4224 9f86d0... sandbox/content/skin/buttons.cpp:41
//     134724 start = 134723 sandbox/content/skin/buttons.cpp:45         a second id of the same file
//
// The archive is packed from these lists, and the file server offers the files that they name.
#pragma once
#include "sandbox/builder/content.h"
#include <compare>
#include <filesystem>
#include <vector>

struct StreamId {
    u32 fileId;
    u32 stream;
    auto operator<=>(const StreamId &) const = default;
};
std::string ToText(const StreamId & id);  // "7" for the main stream, "7.2" for stream 2

struct ContentListEntry {
    StreamId id = {};
    DownloadTime downloadTime = DOWNLOAD_AT_START;
    u32 linkTarget = 0;  // not 0: a second id of that file, without size and hash
    usize bytes = 0;
    std::string hash;
    std::string location;
};

std::string ContentListFormat(const std::vector<ContentListEntry> & entries);
// Ends the program on an error.
std::vector<ContentListEntry> ContentListRead(const std::filesystem::path & path);

// Does not touch a file with the same content, so that the build does not remake its dependents.
void ContentWriteIfChanged(const std::filesystem::path & path, const std::string & text);
