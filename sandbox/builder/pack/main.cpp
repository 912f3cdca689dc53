// sandbox.pack LIST... OUT - links the files of all topics into the folder OUT, for `content make`, and writes their
// list to OUT.list. OUT.start gets only the files that a client has from the start. Fails if two topics write the same
// file.
#include "net/const/filemsg.h"
#include "sandbox/builder/list.h"
#include <cstdio>
#include <map>

namespace fs = std::filesystem;

struct PackedFile {
    ContentListEntry entry;
    fs::path file;
};
using PackedFiles = std::map<StreamId, PackedFile>;

static void ReadTopic(const fs::path & list, PackedFiles * files) {
    const fs::path folder = fs::path(list).replace_extension();
    for (const ContentListEntry & entry : ContentListRead(list)) {
        const std::string id = ToText(entry.id);
        if (entry.id.fileId >= FILE_SIDE_ID_STRIDE || entry.id.stream >= FILE_SIDE_STREAMS)
            ContentFail(entry.location.c_str(), 0, "id %s is too high for the archive's index", id.c_str());
        const auto [packed, isNew] = files->emplace(entry.id, PackedFile{entry, folder / id});
        if (!isNew)
            ContentFail(entry.location.c_str(), 0, "duplicate id %s, first defined in %s", id.c_str(),
                        packed->second.entry.location.c_str());
    }
}

// Clients have side streams from the start, also those of linked files.
static void LinkSideStreams(const fs::path & out, const PackedFiles & files, const PackedFile & link) {
    const u32 target = link.entry.linkTarget;
    for (auto stream = files.lower_bound({target, 1});
         stream != files.end() && stream->first.fileId == target; ++stream)
        fs::create_hard_link(stream->second.file, out / ToText({link.entry.id.fileId, stream->first.stream}));
}

static void LinkFilesIntoFolder(const fs::path & out, const PackedFiles & files,
                                DownloadTime latestDownloadTime) {
    std::string links;
    fs::remove_all(out);
    fs::create_directories(out);
    for (const auto & [id, packed] : files) {
        const bool isDownloadedLater = packed.entry.downloadTime > latestDownloadTime;
        // Clients have all side streams from the start. Main streams (0) follow at their download time.
        if (isDownloadedLater && !id.stream) {
            if (packed.entry.linkTarget) LinkSideStreams(out, files, packed);
            continue;
        }
        if (packed.entry.linkTarget)
            links += ToText(id) + " " + std::to_string(packed.entry.linkTarget) + "\n";
        else
            fs::create_hard_link(packed.file, out / ToText(id));
    }
    if (!links.empty()) ContentWriteIfChanged(out / "links", links);
}

int main(int argumentCount, char ** arguments) {
    if (argumentCount < 3) {
        std::fputs("usage: sandbox.pack LIST... OUT\n", stderr);
        return 2;
    }
    const std::string out = arguments[argumentCount - 1];
    PackedFiles files;
    for (i32 i = 1; i < argumentCount - 1; ++i) ReadTopic(arguments[i], &files);
    LinkFilesIntoFolder(out + ".start", files, DOWNLOAD_AT_START);
    std::erase_if(files, [](const auto & file) { return file.second.entry.downloadTime == DOWNLOAD_NEVER; });
    LinkFilesIntoFolder(out, files, DOWNLOAD_ON_DEMAND);
    std::vector<ContentListEntry> entries;
    for (const auto & [id, packed] : files) entries.push_back(packed.entry);
    ContentWriteIfChanged(out + ".list", ContentListFormat(entries));
}
