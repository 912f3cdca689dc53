// exearchive.h - the manager of open archives, streams and ordinary files, and of their content.
//
// An internal layer below file.h, which all other modules use. Each open file on disk and each open stream has one
// object, which all its users share, and which has one buffer with the content. Reading starts when it is opened, and
// runs in the background.
//
//     HFile -> ExeStream -> ExeBuffer     a stream of an archive; refers to its ExeArchive -> ArchiveStore
//     HFile -> ExeFile   -> ExeBuffer     an ordinary file
//
// One internal lock (the manager lock) guards all of this, including all calls to the store. It is released during
// waits, checksums and compression: those work on a buffer that does not change, and check the state again
// afterwards. The content of a buffer is constant once it was read or written; new content gets a new buffer.
// exestored.h describes how content is stored.
#pragma once
#include "base/archive/arstore.h"
#include "base/archive/file.h"

struct ExeStream;
class ExeArchive;
class ExeFile;

// --- archives ---

ExeArchive * ExeArchiveOpen(const char16_t * fullPath, u32 flags, u32 * error, FileProgressProc progress);
void ExeArchiveAddRef(ExeArchive * archive);
void ExeArchiveRelease(ExeArchive * archive);

bool ExeArchiveStreamExists(ExeArchive * archive, u32 fileId, u32 stream);
// linkId becomes an additional id of the file.
bool ExeArchiveLink(ExeArchive * archive, u32 linkId, u32 fileId);
bool ExeArchiveDelete(ExeArchive * archive, u32 fileId);
bool ExeArchiveGetFileIdRange(ExeArchive * archive, u32 fileId, u32 * lowest, u32 * highest);
void ExeArchiveSetAutoCommit(ExeArchive * archive, bool isEnabled);
bool ExeArchiveCommit(ExeArchive * archive);  // waits until all changes are on disk; false: the disk failed
void ExeArchiveList(ExeArchive * archive, TArray<ArchiveListRecord> * records);
// Ids with the same mftIndex refer to the same file.
void ExeArchiveListIds(ExeArchive * archive, TArray<DirRecord> * ids);
u64 ExeArchiveGetTime(ExeArchive * archive);
// False: the file is read-only, and all changes are rejected.
bool ExeArchiveIsWritable(ExeArchive * archive);
bool ExeArchiveIsWriteBlocked(ExeArchive * archive);
u32 ExeArchiveGetRollbackCount(ExeArchive * archive);
// Copies the stored form, without unpacking. An existing target stream is replaced.
bool ExeArchiveCopyStream(ExeArchive * archive, u32 fileId, u32 stream, u32 sourceId, u32 sourceStream);

// --- streams ---

// `opened` is the caller's reference to the stream. It must be null before the first call.

// A stream that is opened only for writing need not exist: `opened` then stays null until the first write.
bool ExeArchiveOpenStream(ExeArchive * archive, u32 fileId, u32 stream, u32 flags, ExeStream ** opened);
void ExeArchiveCloseStream(ExeStream ** opened);
bool ExeArchiveIsLoaded(ExeStream * stream);
bool ExeArchiveIsDeleted(ExeStream * stream);
// Waits for the unpacked content. Unreadable content has 0 bytes. Release it with ExeBufferUnlock.
const void * ExeArchiveLock(ExeStream * stream, u32 * bytes, bool * isDamaged = nullptr);

constexpr u32 EXE_WRITE_RAW = 1;  // do not compress

// False: the disk has failed, or the archive is read-only.
bool ExeArchiveWrite(ExeArchive * archive, u32 fileId, u32 stream, const void * data, u32 bytes, u32 flags,
                     ExeStream ** opened);

// --- ordinary files ---

ExeFile * ExeFileOpen(const char16_t * fullPath, u32 flags, u32 * error);
void ExeFileRelease(ExeFile * file);
bool ExeFileIsLoaded(ExeFile * file);
const void * ExeFileLock(ExeFile * file, u32 * bytes);
bool ExeFileWrite(ExeFile * file, const void * data, u32 bytes, bool ordered);
bool ExeFileFlush(ExeFile * file);  // waits until the data is on disk; false: a write failed
bool ExeFileDelete(const char16_t * fullPath, u32 * error);
u64 ExeFileGetTime(ExeFile * file);

// --- content ---

void ExeBufferUnlock(const void * data);
// Replaces the caller's lock by one on the converted text, which begins with a byte-order mark.
const char16_t * ExeTextToWide(const void * data, u32 bytes, u32 * textBytes);

// --- copies between archives ---

using ExeCopyProgressProc = bool (*)(void * userData, u64 copied, u64 total);  // false: cancel

// Copies the streams of `list` that the target lacks, in their stored form, and commits once at the end. `list` is
// the result of ExeArchiveList(source), or a part of it, and is reordered. Existing streams of the target are kept.
// All new streams of a file appear at the same time, or none if one of them cannot be read. Only the lowest and the
// highest id of each file are linked. Returns false if the copy was cancelled, or if the target cannot be written.
// Streams of incomplete files then stay in the target under ids with FILE_ID_RESERVED_BIT, until the file is copied
// again.
bool ExeArchiveCopy(ExeArchive * source, ExeArchive * target, TArray<ArchiveListRecord> * list,
                    ExeCopyProgressProc progress, void * userData);
