// list.h - what a topic wrote, a line a stream: its id, set, bytes, SHA-256, and the source that gave it.
//
//     134723 start 4224 9f86d0... sandbox/content/skin/buttons.cpp:41
//     134724 start = 134723 sandbox/content/skin/buttons.cpp:45         a second id of the same file
//
// The archive is packed from these lists, and a file server offers what stands in them.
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
std::string ToText(const StreamId & id);  // "7", "7.2"

struct ContentListEntry {
    StreamId id = {};
    ContentSet set = CONTENT_START;
    u32 linkTo = 0;  // then there are neither bytes nor hash
    usize bytes = 0;
    std::string hash;
    std::string place;
};

std::string ContentListFormat(const std::vector<ContentListEntry> & lines);
// Ends the program when it cannot.
std::vector<ContentListEntry> ContentListRead(const std::filesystem::path & path);

// Leaves an equal file as it is, so that nothing is made anew from it.
void ContentWriteIfChanged(const std::filesystem::path & path, const std::string & text);
