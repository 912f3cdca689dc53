// exearchive.h - everything that is open: archives, their streams, ordinary files, and what they hold.
//
// Works below the file front end (file.h), which is what everybody else calls. There is one object for each
// open file of the disk and one for each open stream, shared by all who open the same; each holds one buffer
// with its content. Reads start at the opening and run in the background.
//
//     HFile -> ExeStream -> ExeBuffer     a stream of an archive; holds its ExeArchive -> ArchiveStore
//     HFile -> ExeFile   -> ExeBuffer     an ordinary file
//
// One lock, inside, guards all of this and every call into the store. It is never held while something waits,
// computes a checksum, packs or unpacks: each such step works on a buffer that nobody changes, and looks again
// afterwards. The content of a buffer never changes once it is read or written; new content is a new buffer.
// What of it is stored: exestored.h.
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
bool ExeArchiveLink(ExeArchive * archive, u32 linkId, u32 fileId);  // linkId becomes a second name
bool ExeArchiveDelete(ExeArchive * archive, u32 fileId);
bool ExeArchiveGetFileIdRange(ExeArchive * archive, u32 fileId, u32 * lowest, u32 * highest);
void ExeArchiveSetAutoCommit(ExeArchive * archive, bool on);
bool ExeArchiveCommit(ExeArchive * archive);  // waits until all changes are on disk; false: the disk failed
void ExeArchiveList(ExeArchive * archive, TArray<ArchiveListRecord> * records);
void ExeArchiveListIds(ExeArchive * archive, TArray<DirRecord> * ids);  // of one file: with equal mftIndex
u64 ExeArchiveGetTime(ExeArchive * archive);
bool ExeArchiveIsWritable(ExeArchive * archive);       // its file; when not, every change is refused
bool ExeArchiveIsWriteBlocked(ExeArchive * archive);   // FileIsWriteBlocked
u32 ExeArchiveGetRollbackCount(ExeArchive * archive);  // FileGetRollbackCount
// As it is stored; the target is written anew.
bool ExeArchiveCopyStream(ExeArchive * archive, u32 fileId, u32 stream, u32 fromId, u32 fromStream);

// --- streams; `opened` is the caller's own reference, null before the first opening or write ---

// For writing alone the stream need not exist, and opens with its first write.
bool ExeArchiveOpenStream(ExeArchive * archive, u32 fileId, u32 stream, u32 flags, ExeStream ** opened);
void ExeArchiveCloseStream(ExeStream ** opened);
bool ExeArchiveIsLoaded(ExeStream * stream);
bool ExeArchiveIsDeleted(ExeStream * stream);
// Unpacked. Unreadable content has 0 bytes. Release it with ExeBufferUnlock.
const void * ExeArchiveLock(ExeStream * stream, u32 * bytes, bool * isDamaged = nullptr);

constexpr u32 EXE_WRITE_RAW = 1;  // not compressed

// False: the disk failed earlier, or the archive can only be read.
bool ExeArchiveWrite(ExeArchive * archive, u32 fileId, u32 stream, const void * data, u32 bytes, u32 flags,
                     ExeStream ** opened);

// --- ordinary files ---

ExeFile * ExeFileOpen(const char16_t * fullPath, u32 flags, u32 * error);
void ExeFileRelease(ExeFile * file);
bool ExeFileIsLoaded(ExeFile * file);
const void * ExeFileLock(ExeFile * file, u32 * bytes);
bool ExeFileWrite(ExeFile * file, const void * data, u32 bytes, bool ordered);
bool ExeFileFlush(ExeFile * file);  // waits; false: what was written is not all on disk
bool ExeFileDelete(const char16_t * fullPath, u32 * error);
u64 ExeFileGetTime(ExeFile * file);

// --- content ---

void ExeBufferUnlock(const void * data);
// Takes over the caller's lock and gives one on the text, which begins with its byte-order mark.
const char16_t * ExeTextToWide(const void * data, u32 bytes, u32 * textBytes);

// --- copies between archives ---

using ExeCopyProgressProc = bool (*)(void * user, u64 copied, u64 total);  // false cancels

// Copies those streams of the list (ExeArchiveList of the source, or a part of it; its order changes) that the
// target lacks, as they are stored, and commits once at the end, which it waits for. No stream of the target is
// lost. A file gets its new streams all together, and none when one of them cannot be read; it is found by the
// lowest and the highest of its ids. False: canceled, or the target cannot be written. What had arrived of
// unfinished files then stays in the target under ids with FILE_ID_RESERVED_BIT, until a later copy of the same file.
bool ExeArchiveCopy(ExeArchive * source, ExeArchive * target, TArray<ArchiveListRecord> * list,
                    ExeCopyProgressProc progress, void * user);
