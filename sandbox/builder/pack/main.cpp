// sandbox.pack LIST... OUT - puts the streams of all topics into one folder, OUT, for `content make`, and writes what
// there is into OUT.list. OUT.start becomes the same with what a client has from the first moment on. A file that
// two topics write ends it.
#include "net/const/filemsg.h"
#include "sandbox/builder/list.h"
#include <cstdio>
#include <map>

namespace fs = std::filesystem;

struct Packed {
    ContentListEntry line;
    fs::path file;
};
using All = std::map<StreamId, Packed>;

static void ReadTopic(const fs::path & list, All * all) {
    const fs::path folder = fs::path(list).replace_extension();
    for (const ContentListEntry & line : ContentListRead(list)) {
        const std::string id = ToText(line.id);
        if (line.id.fileId >= FILE_SIDE_ID_STRIDE || line.id.stream >= FILE_SIDE_STREAMS)
            ContentFail(line.place.c_str(), 0, "no index has room for %s", id.c_str());
        const auto [at, isNew] = all->emplace(line.id, Packed{line, folder / id});
        if (!isNew)
            ContentFail(line.place.c_str(), 0, "%s is given twice, first in %s", id.c_str(),
                        at->second.line.place.c_str());
    }
}

// Side streams are there from the start, also under the file's other names.
static void AddSideStreams(const fs::path & out, const All & all, const Packed & link) {
    const u32 target = link.line.linkTo;
    for (auto at = all.lower_bound({target, 1}); at != all.end() && at->first.fileId == target; ++at)
        fs::create_hard_link(at->second.file, out / ToText({link.line.id.fileId, at->first.stream}));
}

static void MakeFolder(const fs::path & out, const All & all, ContentSet lastSet) {
    std::string links;
    fs::remove_all(out);
    fs::create_directories(out);
    for (const auto & [id, packed] : all) {
        const bool isLater = packed.line.set > lastSet;
        if (isLater && !id.stream) {
            if (packed.line.linkTo) AddSideStreams(out, all, packed);
            continue;
        }
        if (packed.line.linkTo)
            links += ToText(id) + " " + std::to_string(packed.line.linkTo) + "\n";
        else
            fs::create_hard_link(packed.file, out / ToText(id));
    }
    if (!links.empty()) ContentWriteIfChanged(out / "links", links);
}

int main(int count, char ** arguments) {
    if (count < 3) {
        std::fputs("usage: sandbox.pack LIST... OUT\n", stderr);
        return 2;
    }
    const std::string out = arguments[count - 1];
    All all;
    for (i32 i = 1; i < count - 1; ++i) ReadTopic(arguments[i], &all);
    MakeFolder(out + ".start", all, CONTENT_START);
    std::erase_if(all, [](const auto & file) { return file.second.line.set == CONTENT_LOCAL; });
    MakeFolder(out, all, CONTENT_DEMAND);
    std::vector<ContentListEntry> lines;
    for (const auto & [id, packed] : all) lines.push_back(packed.line);
    ContentWriteIfChanged(out + ".list", ContentListFormat(lines));
}
