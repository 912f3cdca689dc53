// sandbox.pack LIST... OUT - puts the streams of all topics into one folder, OUT, for `content make`, and writes what
// there is into OUT.list. A file that two topics write ends it.
#include "sandbox/builder/list.h"
#include <cstdio>
#include <map>

namespace fs = std::filesystem;

int main(int count, char ** arguments) {
    if (count < 3) {
        std::fputs("usage: sandbox.pack LIST... OUT\n", stderr);
        return 2;
    }
    const fs::path                      out = arguments[count - 1];
    std::map<StreamId, ContentListLine> all;
    std::string                         links;
    fs::remove_all(out);
    fs::create_directories(out);
    for (i32 i = 1; i < count - 1; ++i) {
        const fs::path list = arguments[i];
        for (const ContentListLine & line : ContentListRead(list)) {
            const std::string id = ToText(line.id);
            const auto [at, isNew] = all.emplace(line.id, line);
            if (!isNew)
                ContentFail(line.place.c_str(), 0, "%s is given twice, first in %s", id.c_str(),
                            at->second.place.c_str());
            if (line.linkTo)
                links += id + " " + std::to_string(line.linkTo) + "\n";
            else
                fs::create_hard_link(fs::path(list).replace_extension() / id, out / id);
        }
    }
    if (!links.empty()) ContentWriteChanged(out / "links", links);
    std::vector<ContentListLine> lines;
    for (const auto & [id, line] : all) lines.push_back(line);
    ContentWriteChanged(out.string() + ".list", ContentListFormat(lines));
}
