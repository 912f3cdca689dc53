#include "qv/ui/store/storefile.h"
#include "base/archive/file.h"
#include "qv/download/dn.h"
#include "qv/ui/store/storecart.h"
#include <unordered_map>

namespace {
struct RequestedFile {
    HFile handle = nullptr;  // open during the download
    bool isAvailable = false;
};
}  // namespace

static std::unordered_map<u32, RequestedFile> & GetRequestedFiles() {
    static std::unordered_map<u32, RequestedFile> s_files;
    return s_files;
}

bool StoreFileRequest(u32 fileId) {
    if (!fileId) return false;
    const auto [entry, isFirstRequest] = GetRequestedFiles().try_emplace(fileId);
    RequestedFile & file = entry->second;
    if (isFirstRequest) DnRequestFiles(1, &fileId, DN_REQUEST_HIGH_PRIORITY);
    if (file.isAvailable) return true;  // the result tells whether the file can be used
    if (!file.handle) file.handle = FileOpenId(fileId, FILE_OPEN_READ);
    if (!file.handle || !FileIsLoaded(file.handle)) return false;
    HandleClose(file.handle);
    file = {.handle = nullptr, .isAvailable = true};
    FrameBroadcast(StoreFileReady{fileId});
    return true;
}

void StoreFilePrefetchCategory(u32 category) {
    const u32 region = StoreGetRegion();
    for (const u32 product : StoreGetCategory(category)) {
        const ConstStore & productRow = ConstStoreGet(product);
        if (productRow.region && productRow.region != region) continue;  // sold elsewhere
        for (const u32 fileId : productRow.files) StoreFileRequest(fileId);
    }
}

void StoreFileCacheClear() {
    for (const auto & [id, entry] : GetRequestedFiles())
        if (entry.handle) HandleClose(entry.handle);
    GetRequestedFiles().clear();
}
