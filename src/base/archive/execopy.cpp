// Copying between archives. The source is read in disk order, where the streams of different files are mixed. So the
// streams of each file are collected in the target under a temporary id. When the file is complete, its real ids are
// linked to them.
#include "base/archive/exeio.h"

constexpr u32 MAX_BYTES_IN_FLIGHT = 64 << 20;
constexpr u32 UNLIMITED = 0;

struct FileCopy {
    u32 lowestId;
    u32 highestId;
    u32 remainingStreams;
    bool hasStarted;
    bool hasFailed;

    u32 GetTemporaryId() const { return highestId | FILE_ID_RESERVED_BIT; }
};

static bool HasLowerId(const ArchiveListRecord & a, const ArchiveListRecord & b) {
    return a.lowestId != b.lowestId ? a.lowestId < b.lowestId : a.stream < b.stream;
}

static bool HasLowerOffset(const ArchiveListRecord & a, const ArchiveListRecord & b) {
    return a.offset != b.offset ? a.offset < b.offset : HasLowerId(a, b);
}

// Removes the streams from the list that the target already has. Returns the files of the others, ordered by id.
static TArray<FileCopy> PlanCopy(ExeArchive * target, TArray<ArchiveListRecord> * list) {
    TArray<FileCopy> files;
    std::sort(list->begin(), list->end(), HasLowerId);
    u32 keptCount = 0;
    for (const ArchiveListRecord & record : *list) {
        if (record.highestId & FILE_ID_RESERVED_BIT) continue;  // incomplete copies in the source itself
        if (ExeArchiveStreamExists(target, record.lowestId, record.stream)) continue;
        if (files.IsEmpty() || files.Top().lowestId != record.lowestId)
            files.Add({.lowestId = record.lowestId,
                       .highestId = record.highestId,
                       .remainingStreams = 0,
                       .hasStarted = false,
                       .hasFailed = false});
        ++files.Top().remainingStreams;
        (*list)[keptCount++] = record;
    }
    list->SetCount(keptCount);
    std::sort(list->begin(), list->end(), HasLowerOffset);
    return files;
}

static FileCopy * FindFile(TArray<FileCopy> * files, u32 lowestId) {
    return std::lower_bound(files->begin(), files->end(), lowestId,
                            [](const FileCopy & file, u32 id) { return file.lowestId < id; });
}

static bool CopyStream(ExeArchive * source, u32 sourceId, ExeArchive * target, u32 targetId, u32 stream) {
    ExeBuffer * stored = ExeArchiveReadStored(source, sourceId, stream);
    if (!stored) return false;
    const bool isCopied = ExeArchiveWriteStored(target, targetId, stream, stored);
    BufferRelease(stored);
    return isCopied;
}

// Also copies the streams that exist only in the target, since the temporary file will replace the existing one.
static bool CopyMissingStreams(ExeArchive * target, u32 fileId, const FileCopy & file) {
    for (u32 stream = 0; stream < ARCHIVE_MAX_STREAMS; ++stream) {
        if (!ExeArchiveStreamExists(target, fileId, stream)) continue;
        if (ExeArchiveStreamExists(target, file.GetTemporaryId(), stream)) continue;
        if (!CopyStream(target, fileId, target, file.GetTemporaryId(), stream)) return false;
    }
    return true;
}

static void FinishFile(ExeArchive * target, const FileCopy & file) {
    if (!file.hasFailed && CopyMissingStreams(target, file.lowestId, file) &&
        CopyMissingStreams(target, file.highestId, file)) {
        // Lets both ids refer to the new streams.
        ExeArchiveLink(target, file.lowestId, file.GetTemporaryId());
        ExeArchiveLink(target, file.highestId, file.GetTemporaryId());
    }
    ExeArchiveDelete(target, file.GetTemporaryId());
}

static bool CopyStreams(ExeArchive * source, ExeArchive * target, const TArray<ArchiveListRecord> & list,
                        TArray<FileCopy> * files, ExeCopyProgressProc progress, void * userData) {
    u64 totalBytes = 0;
    u64 copiedBytes = 0;
    for (const ArchiveListRecord & record : list) totalBytes += record.size;
    for (const ArchiveListRecord & record : list) {
        FileCopy * file = FindFile(files, record.lowestId);
        if (!file->hasStarted)
            ExeArchiveDelete(target, file->GetTemporaryId());  // remains of a cancelled copy
        file->hasStarted = true;
        if (!CopyStream(source, record.highestId, target, file->GetTemporaryId(), record.stream))
            file->hasFailed = true;
        copiedBytes += record.size;
        if (!progress(userData, copiedBytes, totalBytes)) return false;
        if (!--file->remainingStreams) FinishFile(target, *file);
    }
    return true;
}

static void SetThrottle(u32 bytes) {
    ExeLockGuard lock;
    ExeSetThrottle(bytes);
}

bool ExeArchiveCopy(ExeArchive * source, ExeArchive * target, TArray<ArchiveListRecord> * list,
                    ExeCopyProgressProc progress, void * userData) {
    ASSERT(source && target && progress);
    if (!ExeArchiveIsWritable(target)) return false;
    TArray<FileCopy> files = PlanCopy(target, list);
    ExeArchiveSetAutoCommit(target, false);
    SetThrottle(MAX_BYTES_IN_FLIGHT);
    const bool isFinished = CopyStreams(source, target, *list, &files, progress, userData);
    SetThrottle(UNLIMITED);
    ExeArchiveSetAutoCommit(target, true);
    return ExeArchiveCommit(target) && isFinished;
}
