// sandbox.prepare ARCHIVE OUT - bloats all maps as a client does, for the sandbox's game server. OUT/MAP is the result,
// OUT/MAP.files has the ids of all files that a client needs for the map. Fails if a map cannot be bloated.
#include "base/archive/file.h"
#include "base/rtl/log.h"
#include "base/rtl/owner.h"
#include "base/services/riff.h"
#include "engine/map/mapfile.h"
#include "sandbox/builder/list.h"
#include "sandbox/content/maps/files.h"
#include "sandbox/content/people/files.h"
#include <cstdio>
#include <set>

namespace fs = std::filesystem;

// Writes plain ASCII; any other UTF-16 unit becomes a question mark, so a character made of two
// units shows as two.
static void PrintLog(u32, const char16_t * text) {
    for (; *text; ++text) std::fputc(*text < 128 ? *text : '?', stderr);
    std::fputc('\n', stderr);
}

// Collects the ids from the file names in the bloated map, beginning with the map itself. The set
// drops duplicates and sorts, so the same map gives the same list.
static std::set<u32> FindNeededFiles(u32 mapFileId, const TArray<u8> & bloated) {
    const HandleOwner<HRiff> riff(RiffOpen(RIFF_OPEN_NO_COPY, bloated.Count(), bloated.Data()));
    std::set<u32> fileIds = {mapFileId};
    for (u32 kind = 0; kind < MAP_CHUNK_KINDS; ++kind) {
        u32 bytes = 0;
        const void * data =
            RiffLockChunk(riff, MapChunkId(MAP_STAGE_BLOAT, MAP_CHUNK_FILE_NAMES, kind), &bytes);
        MapFileNames names;
        // A kind without a chunk of names needs no files and is passed over.
        if (!data || !MapFileNamesRead({data, bytes}, &names)) continue;
        for (u32 i = 0; i < names.Count(); ++i) {
            const u32 fileId = ExtractArchiveFileId(names[i]);
            if (!FileExists(DEFAULT_ARCHIVE, fileId))
                ContentFail("map", mapFileId, "it needs file %u, which no topic writes", fileId);
            fileIds.insert(fileId);
            // These names stand for models, whose textures have the ids right after the model's
            // own. Not every model uses all of them, so each id in the range is tried and those
            // present are listed.
            if (kind == MAP_CHUNK_PROPS || kind == MAP_CHUNK_ZONES)
                for (u32 texture = fileId + 1; texture <= fileId + MAX_MODEL_TEXTURES; ++texture)
                    if (FileExists(DEFAULT_ARCHIVE, texture)) fileIds.insert(texture);
        }
    }
    return fileIds;
}

static void BloatMap(u32 mapFileId, const fs::path & out) {
    char16_t path[FILE_ID_MAX_PATH];
    FileIdToPath(mapFileId, path);
    const HandleOwner<HFile> mapFile(FileOpenId(mapFileId, FILE_OPEN_READ));
    u32 bytes = 0;
    // A map that cannot be opened leaves data null and so ends in the same failure below as one
    // that cannot be converted.
    const void * data = mapFile ? FileLock(mapFile, &bytes) : nullptr;
    TArray<u8> bloated;
    MapProgress progress;
    // Bloating converts the downloaded map once, so that it loads quickly.
    if (!data || !MapDataBloat(path, bytes, data, &progress, &bloated))
        ContentFail("map", mapFileId, "it cannot be bloated");
    // Conversion reads from the locked data, so the lock is held until it is done.
    FileUnlock(mapFile, data);
    ContentWriteIfChanged(out / std::to_string(mapFileId),
                          {reinterpret_cast<const char *>(bloated.Data()), bloated.Count()});
    std::string list;
    for (const u32 fileId : FindNeededFiles(mapFileId, bloated)) list += std::to_string(fileId) + "\n";
    ContentWriteIfChanged(out / (std::to_string(mapFileId) + ".files"), list);
}

int main(int argumentCount, char ** arguments) {
    if (argumentCount != 3) {
        std::fputs("usage: sandbox.prepare ARCHIVE OUT\n", stderr);
        return 2;
    }
    LogAddHandler(PrintLog);
    const std::u16string archivePath = fs::path(arguments[1]).u16string();
    const HArchive archive = FileOpenArchive(archivePath.c_str(), FILE_OPEN_READ);
    if (!archive) ContentFail(arguments[1], 0, "it cannot be opened");
    // Must precede BloatMap, whose search for needed files asks the default archive whether they
    // exist.
    FileSetDefaultArchive(archive);
    fs::create_directories(arguments[2]);
    for (const MapFileInfo & map : MAP_FILES) BloatMap(map.file, arguments[2]);
}
