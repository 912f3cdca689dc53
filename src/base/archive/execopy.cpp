// Copying between archives. A file's streams gather in the target under a temporary id, since the source is
// read front to back and its files lie mixed; complete, they join the file's own id.
#include "base/archive/exeio.h"

constexpr u32 COPY_BYTES_IN_FLIGHT = 64 << 20;

struct FileCopy {
    u32 lowestId;
    u32 highestId;
    u32 streams;  // still to come
    bool begun;
    bool failed;

    u32 TemporaryId() const { return highestId | FILE_ID_RESERVED_BIT; }
};

static bool InOrderOfFiles(const ArchiveListRecord & a, const ArchiveListRecord & b) {
    return a.lowestId != b.lowestId ? a.lowestId < b.lowestId : a.stream < b.stream;
}

static bool InOrderOfSource(const ArchiveListRecord & a, const ArchiveListRecord & b) {
    return a.offset != b.offset ? a.offset < b.offset : InOrderOfFiles(a, b);
}

// Takes out of the list what the target has, and gives the files of the rest, in the order of their ids.
static TArray<FileCopy> PlanCopy(ExeArchive * target, TArray<ArchiveListRecord> * list) {
    TArray<FileCopy> files;
    std::sort(list->begin(), list->end(), InOrderOfFiles);
    u32 kept = 0;
    for (const ArchiveListRecord & record : *list) {
        if (record.highestId & FILE_ID_RESERVED_BIT) continue;  // the source's own unfinished copies
        if (ExeArchiveStreamExists(target, record.lowestId, record.stream)) continue;
        if (files.IsEmpty() || files.Top().lowestId != record.lowestId)
            files.Add({record.lowestId, record.highestId, 0, false, false});
        ++files.Top().streams;
        (*list)[kept++] = record;
    }
    list->SetCount(kept);
    std::sort(list->begin(), list->end(), InOrderOfSource);
    return files;
}

static FileCopy * FindFile(TArray<FileCopy> * files, u32 lowestId) {
    return std::lower_bound(files->begin(), files->end(), lowestId,
                            [](const FileCopy & file, u32 id) { return file.lowestId < id; });
}

static bool CopyStream(ExeArchive * source, u32 sourceId, ExeArchive * target, u32 targetId, u32 stream) {
    ExeBuffer * stored = ExeArchiveReadStored(source, sourceId, stream);
    if (!stored) return false;
    const bool copied = ExeArchiveWriteStored(target, targetId, stream, stored);
    BufferRelease(stored);
    return copied;
}

// What the target holds under an id of the file, and the source has not brought, comes along.
static bool CarryStreams(ExeArchive * target, u32 fileId, const FileCopy & file) {
    for (u32 stream = 0; stream < ARCHIVE_MAX_STREAMS; ++stream) {
        if (!ExeArchiveStreamExists(target, fileId, stream)) continue;
        if (ExeArchiveStreamExists(target, file.TemporaryId(), stream)) continue;
        if (!CopyStream(target, fileId, target, file.TemporaryId(), stream)) return false;
    }
    return true;
}

static void FinishFile(ExeArchive * target, const FileCopy & file) {
    if (!file.failed && CarryStreams(target, file.lowestId, file) &&
        CarryStreams(target, file.highestId, file)) {
        ExeArchiveLink(target, file.lowestId, file.TemporaryId());
        ExeArchiveLink(target, file.highestId, file.TemporaryId());
    }
    ExeArchiveDelete(target, file.TemporaryId());
}

static bool CopyStreams(ExeArchive * source, ExeArchive * target, const TArray<ArchiveListRecord> & list,
                        TArray<FileCopy> * files, ExeCopyProgressProc progress, void * user) {
    u64 total = 0;
    u64 done = 0;
    for (const ArchiveListRecord & record : list) total += record.size;
    for (const ArchiveListRecord & record : list) {
        FileCopy * file = FindFile(files, record.lowestId);
        if (!file->begun) ExeArchiveDelete(target, file->TemporaryId());  // what a canceled copy left
        file->begun = true;
        if (!CopyStream(source, record.highestId, target, file->TemporaryId(), record.stream))
            file->failed = true;
        done += record.size;
        if (!progress(user, done, total)) return false;
        if (!--file->streams) FinishFile(target, *file);
    }
    return true;
}

static void SetThrottle(u32 bytes) {
    ExeLockGuard lock;
    ExeSetThrottle(bytes);
}

bool ExeArchiveCopy(ExeArchive * source, ExeArchive * target, TArray<ArchiveListRecord> * list,
                    ExeCopyProgressProc progress, void * user) {
    ASSERT(source && target && progress);
    if (!ExeArchiveIsWritable(target)) return false;
    TArray<FileCopy> files = PlanCopy(target, list);
    ExeArchiveSetAutoCommit(target, false);
    SetThrottle(COPY_BYTES_IN_FLIGHT);
    const bool finished = CopyStreams(source, target, *list, &files, progress, user);
    SetThrottle(0);
    ExeArchiveSetAutoCommit(target, true);
    return ExeArchiveCommit(target) && finished;
}
