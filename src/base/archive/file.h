// file.h - access to content: streams of the data archive, and ordinary files.
//
// All content is in one archive. Each stream has a numeric file id and a stream number: 0 is the main stream, 1 to
// 255 are side streams. A path either refers to a file on disk, or encodes a file id: then it has two or three
// characters, all 256 or above (see FileIdToPath). So an id can be passed wherever a path is expected. Convert paths
// that a player has entered to full paths first.
//
//     u32   error;
//     HFile file = FileOpen(path, FILE_OPEN_READ, &error);  // starts reading in the background
//     if (!file) return error;
//     u32 bytes;
//     const void * data = FileLock(file, &bytes);           // waits until it is loaded; 0 bytes if unreadable
//     ...
//     FileUnlock(file, data);
//     HandleClose(file);
//
// All handles to a file share one copy of its content in memory. Locked content does not change until it is unlocked,
// even if the file is written meanwhile. It is aligned to 16 bytes and followed by two zero bytes. Any thread may
// call, but only one at a time may lock with the same handle.
//
// A write replaces the whole content. Readers see it immediately; it is written to disk in the background. A thread
// waits only if it is several megabytes of small streams ahead of the disk. After a power cut, a stream of the
// archive has either its old or its new content.
//
// If the disk fails, usually because it is full, the archive rejects changes. The next change a few seconds later
// tries again. When there is free space again, the archive continues from its last commit.
#pragma once
#include "base/rtl/handle.h"

HANDLE_TYPE(HFile);
HANDLE_TYPE(HArchive);
constexpr HArchive DEFAULT_ARCHIVE = nullptr;

enum FileError : u32 {
    FILE_SUCCESS = 0,
    FILE_ERROR_NO_ARCHIVE = 1,  // no default archive is set, or the path is null
    FILE_ERROR_NOT_FOUND = 2,
    FILE_ERROR_BAD_PATH = 3,
    FILE_ERROR_ACCESS = 4,  // access denied, or the file already exists
    // Open in another process, or open as an archive instead of a file (or vice versa).
    FILE_ERROR_SHARING = 5,
    FILE_ERROR_BAD_CONTENT = 6,  // not an archive, unreadable, or too large for memory
};

constexpr u32 FILE_OPEN_READ = 1;
constexpr u32 FILE_OPEN_WRITE = 2;          // creates the file if it does not exist
constexpr u32 FILE_OPEN_ORDERED_WRITE = 4;  // writes an appended tail to disk before it changes existing data
constexpr u32 FILE_OPEN_SHARED_READ = 8;    // read-only; other processes can also read it
constexpr u32 FILE_OPEN_RAW = 16;  // do not compress data that is written into the archive, which is faster
constexpr u32 FILE_OPEN_PRIVATE = 32;  // for archives: restricts the file's permissions to its owner

constexpr u32 FILE_ID_UNUSED = 0;
constexpr u32 FILE_ID_RESERVED_BIT = 0x80000000;  // temporary ids of incomplete copies
constexpr u32 FILE_ID_MAX_PATH = 4;

// --- file ids in paths; an id of 0 or above FILE_ID_MAX results in an empty path ---

constexpr u32 FILE_ID_MAX = 65280u * 65280u;

void FileIdToPath(u32 fileId, char16_t (&path)[FILE_ID_MAX_PATH]);
void FileIdStreamToPath(u32 fileId, u32 stream, char16_t (&path)[FILE_ID_MAX_PATH]);
u32 ExtractArchiveFileId(const char16_t * path, u32 * stream = nullptr);  // 0: the path is not an encoded id
// For log messages: the path, or an id such as "0x00012f".
void FileRefGetName(const char16_t * path, char16_t * name, u32 chars);

// --- opening; on failure the functions return null and set `error` ---

HFile FileOpen(const char16_t * path, u32 flags, u32 * error = nullptr);
HFile FileOpenId(u32 fileId, u32 flags, u32 * error = nullptr);
HFile FileOpenArchiveId(HArchive archive, u32 fileId, u32 stream, u32 flags, u32 * error = nullptr);

// Progress of a repair, as a fraction.
using FileProgressProc = void (*)(u32 numerator, u32 denominator);

// When opened for writing, a damaged archive is repaired, and a file that is not an archive is replaced by a new one.
HArchive FileOpenArchive(const char16_t * path, u32 flags, u32 * error = nullptr,
                         FileProgressProc progress = nullptr);
// Sets the archive for all calls that pass a null archive, until its handle is closed. Needs the default property
// context.
void FileSetDefaultArchive(HArchive archive);

enum FileAbsence : bool {
    FILE_MISSING,
    FILE_DAMAGED
};
// Called when a thread tries to open or lock a main stream of the default archive that is missing or damaged. It runs
// on that thread, and is called again for each attempt. The download client uses it to fetch the file.
using FileAbsentProc = void (*)(u32 fileId, FileAbsence absence);
void FileSetAbsentProc(FileAbsentProc proc);

// --- content ---

bool FileIsLoaded(HFile file);  // true: FileLock will not wait
// Whether the stream was deleted since it was opened; another one may have replaced it. Check this before you store
// data that was derived from a stream next to it.
bool FileIsDeleted(HFile file);
const void * FileLock(HFile file, u32 * bytes = nullptr);
// Returns the content as UTF-16 with a byte-order mark, converted if necessary. `bytes` includes the mark.
const char16_t * FileLockText(HFile file, u32 * bytes = nullptr);
void FileUnlock(HFile file, const void * data);
// False: the disk has failed, or the archive is read-only.
bool FileWrite(HFile file, const void * data, u32 bytes);
bool FileFlush(HFile file);   // waits until all data is on disk; false: writing failed
u64 FileGetTime(HFile file);  // time of the last write; for a stream, that of its archive

// --- files of an archive; null stands for the default archive ---

bool FileExists(HArchive archive, u32 fileId, u32 stream = 0);
bool FileExistsPath(HArchive archive, const char16_t * idPath);
bool FileDelete(HArchive archive, u32 fileId);
// A file of the default archive, or on disk.
bool FileDeletePath(const char16_t * path, u32 * error = nullptr);
// Returns the lowest and the highest of the ids that refer to the same file.
bool FileGetIdRange(HArchive archive, u32 fileId, u32 * lowest, u32 * highest);
// Disabled: changes are collected, and committed together when it is enabled again.
void FileSetAutoCommit(HArchive archive, bool on);
// True: changes are rejected at the moment. May take a while, since it tests whether the disk has free space again.
bool FileIsWriteBlocked(HArchive archive);
// Returns how often the archive was rolled back to an earlier commit. If it has changed, recent writes may be lost.
u32 FileGetRollbackCount(HArchive archive);

class ExeArchive;
ExeArchive * FileGetObject(HArchive archive);  // for listing and copying archives (exearchive.h)

void FileOnFatalExit();  // files that are still open are then not reported as leaks
