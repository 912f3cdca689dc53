// file.h - every subsystem's way to content: streams of the data archive and ordinary files.
//
// All content lies in one archive, where a numeric file id and a stream number (0 the main content, up
// to 255 side streams) name each piece. An ordinary path reaches a file on disk; a path of two or three
// characters at or above 256 is a file id in disguise (FileIdToPath), so an id travels wherever a path
// does. Callers that take a name from a person make it a full path first.
//
//     u32   error;
//     HFile file = FileOpen(path, FILE_OPEN_READ, &error);  // the read goes on in the background
//     if (!file) return error;
//     u32 bytes;
//     const void * data = FileLock(file, &bytes);           // waits for it; 0 bytes when unreadable
//     ...
//     FileUnlock(file, data);
//     HandleClose(file);
//
// A file has one content in memory, shared by all who hold it open. Locked content stays as it is until it
// is unlocked, also when somebody writes the file meanwhile; it starts at a multiple of 16 bytes and two
// zero bytes follow it. Any thread may call; one handle's locks belong to one thread at a time.
//
// A write replaces the whole content. It is seen at once and reaches the disk in the background; only who is some
// megabytes of small streams ahead of the disk waits for it. Content of the archive survives a power cut whole, in
// its previous or its new form.
//
// When the disk fails, mostly because it is full, the archive takes no more changes. It tries again every few seconds that
// somebody has one; once there is room, it goes on from what had reached the disk.
#pragma once
#include "base/rtl/handle.h"

HANDLE_TYPE(HFile);
HANDLE_TYPE(HArchive);

enum FileError : u32 {
    FILE_SUCCESS = 0,
    FILE_ERROR_NO_ARCHIVE = 1,  // no default archive is set, or the path is null
    FILE_ERROR_NOT_FOUND = 2,
    FILE_ERROR_BAD_PATH = 3,
    FILE_ERROR_ACCESS = 4,       // denied, or exists already
    FILE_ERROR_SHARING = 5,      // open elsewhere, or open as the other kind
    FILE_ERROR_BAD_CONTENT = 6,  // no archive, an unreadable one, or a file too large to be held in memory
};

constexpr u32 FILE_OPEN_READ = 1;
constexpr u32 FILE_OPEN_WRITE = 2;          // created when missing
constexpr u32 FILE_OPEN_ORDERED_WRITE = 4;  // on disk, the new tail comes before the changed part
constexpr u32 FILE_OPEN_SHARED_READ = 8;    // read only, beside other readers
constexpr u32 FILE_OPEN_RAW = 16;      // what is written into the archive is not packed, which takes time
constexpr u32 FILE_OPEN_PRIVATE = 32;  // an archive: from now on nobody but its owner reads or locks it

constexpr u32 FILE_ID_UNUSED = 0;
constexpr u32 FILE_ID_RESERVED_BIT = 0x80000000;  // ids of copies in progress
constexpr u32 FILE_ID_MAX_PATH = 4;

// --- file ids in paths; an id of 0 or above FILE_ID_MAX gives an empty path ---

constexpr u32 FILE_ID_MAX = 65280u * 65280u;

void FileIdToPath(u32 fileId, char16_t (&path)[FILE_ID_MAX_PATH]);
void FileIdStreamToPath(u32 fileId, u32 stream, char16_t (&path)[FILE_ID_MAX_PATH]);
u32 ExtractArchiveFileId(const char16_t * path, u32 * stream = nullptr);  // 0: an ordinary path
// For log lines: the path, or an id like "0x00012f".
void FileRefGetName(const char16_t * path, char16_t * name, u32 chars);

// --- opening; null and an error when it fails ---

HFile FileOpen(const char16_t * path, u32 flags, u32 * error = nullptr);
HFile FileOpenId(u32 fileId, u32 flags, u32 * error = nullptr);
HFile FileOpenArchiveId(HArchive archive, u32 fileId, u32 stream, u32 flags, u32 * error = nullptr);

// What a repair has read so far, and in all.
using FileProgressProc = void (*)(u32 numerator, u32 denominator);

// An archive opened for writing is repaired when damaged, and made anew when the file is none.
HArchive FileOpenArchive(const char16_t * path, u32 flags, u32 * error = nullptr,
                         FileProgressProc progress = nullptr);
// Serves every call that names no archive, until its handle closes. Both in the default property context.
void FileSetDefaultArchive(HArchive archive);

// Somebody wants to read a main stream of the default archive, and it is not there, or damaged: on his thread, as often as
// he tries. Whoever fetches content gives the procedure.
using FileAbsentProc = void (*)(u32 fileId, bool isDamaged);
void FileSetAbsentProc(FileAbsentProc proc);

// --- content ---

bool FileIsLoaded(HFile file);  // FileLock will not wait
// Somebody has deleted the stream since it was opened, and may have put another one there. Who makes something of a stream,
// and stores that beside it, asks first.
bool FileIsDeleted(HFile file);
const void * FileLock(HFile file, u32 * bytes = nullptr);
// The same as UTF-16 with its byte-order mark in front, whatever the file holds. The mark counts.
const char16_t * FileLockText(HFile file, u32 * bytes = nullptr);
void FileUnlock(HFile file, const void * data);
bool FileWrite(HFile file, const void * data, u32 bytes);  // false: the disk takes nothing
bool FileFlush(HFile file);                                // waits until all is on disk; false: it failed
u64 FileGetTime(HFile file);                               // last write; of the archive for a stream

// --- the archive's files; a null archive is the default one ---

bool FileExists(HArchive archive, u32 fileId, u32 stream = 0);
bool FileExistsPath(HArchive archive, const char16_t * idPath);
bool FileDelete(HArchive archive, u32 fileId);
bool FileDeletePath(const char16_t * path, u32 * error = nullptr);  // of the default archive, or on disk
// Several ids may name one file: the lowest and the highest of them.
bool FileGetIdRange(HArchive archive, u32 fileId, u32 * lowest, u32 * highest);
// Off: changes gather and reach the disk together when it is switched on again.
void FileSetAutoCommit(HArchive archive, bool on);
// True: it takes no changes for now. This may take a moment: it looks for room.
bool FileIsWriteBlocked(HArchive archive);
// How often it had to go on from an earlier state. Whoever finds another number than before looks at what he has written.
u32 FileGetRollbackCount(HArchive archive);

class ExeArchive;
ExeArchive * FileGetObject(HArchive archive);  // for listing and copying whole archives (exearchive.h)

void FileOnFatalExit();  // the process ends out of order: what is still open then is no leak
