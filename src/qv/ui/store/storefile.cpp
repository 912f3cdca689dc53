#include "qv/ui/store/storefile.h"
#include "base/archive/file.h"
#include "qv/download/dn.h"
#include "qv/ui/store/storecart.h"
#include <unordered_map>

namespace {
struct Entry {
    HFile file = nullptr;  // open during the download
    bool isAvailable = false;
};
}  // namespace

static std::unordered_map<u32, Entry> & Files() {
    static std::unordered_map<u32, Entry> s_files;
    return s_files;
}

bool StoreFileRequest(u32 file) {
    if (!file) return false;
    const auto [entryAt, isNew] = Files().try_emplace(file);
    Entry & entry = entryAt->second;
    if (isNew) DnRequestFiles(1, &file, DN_REQUEST_HIGH_PRIORITY);
    if (entry.isAvailable) return true;
    if (!entry.file) entry.file = FileOpenId(file, FILE_OPEN_READ);
    if (!entry.file || !FileIsLoaded(entry.file)) return false;
    HandleClose(entry.file);
    entry = {nullptr, true};
    FrameBroadcast(StoreFileReady{file});
    return true;
}

void StoreFilePrefetch(u32 category) {
    const u32 region = StoreGetRegion();
    for (const u32 product : StoreGetCategory(category)) {
        const ConstStore & row = ConstStoreGet(product);
        if (row.region && row.region != region) continue;
        for (const u32 file : row.files) StoreFileRequest(file);
    }
}

void StoreFileCacheClear() {
    for (const auto & [id, entry] : Files())
        if (entry.file) HandleClose(entry.file);
    Files().clear();
}
