// file.h - files and folders.
//
// Paths have the form C:\\folder\\file; relative paths and '/' are accepted, too. Drive C: is the root folder, and no
// other drive exists. If a name does not exist as written, each folder is searched ignoring case, so that files from
// case-insensitive systems are found.
//
// When opening a file, the caller states what it does with the file, and what others may do at the same time, in this
// process and in all others that use these functions. If the two conflict, the later one fails with
// HOST_ERROR_SHARING_VIOLATION. The restriction ends with the last handle, even if the process is killed.
//
// Functions that fail return null, false or 0, and HostError has the reason. Reads and writes take an offset, so
// threads can share a file.
#pragma once
#include "host/types.h"

constexpr u32 HOST_PATH_CHARS = 260;  // including the terminator

enum HostErrorCode : u32 {
    HOST_ERROR_FILE_NOT_FOUND = 2,
    HOST_ERROR_PATH_NOT_FOUND = 3,
    HOST_ERROR_ACCESS_DENIED = 5,
    HOST_ERROR_INVALID_HANDLE = 6,
    HOST_ERROR_OUT_OF_MEMORY = 8,
    HOST_ERROR_NOT_SAME_DEVICE = 17,
    HOST_ERROR_GENERAL = 31,  // all other errors
    HOST_ERROR_SHARING_VIOLATION = 32,
    HOST_ERROR_BAD_NET_PATH = 53,
    HOST_ERROR_BAD_NET_NAME = 67,
    HOST_ERROR_FILE_EXISTS = 80,
    HOST_ERROR_INVALID_PARAMETER = 87,
    HOST_ERROR_DISK_FULL = 112,
    HOST_ERROR_INVALID_NAME = 123,
    HOST_ERROR_FOLDER_NOT_EMPTY = 145,
    HOST_ERROR_ALREADY_EXISTS = 183,
    HOST_ERROR_FILE_TOO_LARGE = 223,
    HOST_ERROR_NETWORK_UNREACHABLE = 1231,
    HOST_ERROR_HOST_UNREACHABLE = 1232,
    HOST_ERROR_DOMAIN = 1351,
};

u32 HostError();  // last error of the calling thread
void HostSetError(u32 error);
u32 HostErrorFromSystem(int systemError);
u32 HostErrorText(u32 error, char * dest, u32 bytes);  // in English; returns the length

// --- files ---

struct HostFile;

enum HostFileFlags : u32 {
    HOST_FILE_READ = 1,
    HOST_FILE_WRITE = 2,
    HOST_FILE_SHARE_READ = 4,         // others may read at the same time
    HOST_FILE_SHARE_WRITE = 8,        // others may write at the same time
    HOST_FILE_CREATE = 0x10,          // create the file if it is missing
    HOST_FILE_FAIL_IF_EXISTS = 0x20,  // with HOST_FILE_CREATE: fail if the file exists
    HOST_FILE_TRUNCATE = 0x40,        // delete the old content
    HOST_FILE_DELETE_ON_CLOSE = 0x80,
    HOST_FILE_PRIVATE = 0x100,  // only the owner may read the file
};

HostFile * HostFileOpen(const char16_t * path, u32 flags);
void HostFileClose(HostFile * file);
constexpr u64 HOST_FILE_START = 0;  // offset of the first byte
// Returns the bytes read: fewer than requested at the end of the file or after an error.
usize HostFileRead(HostFile * file, u64 offset, void * buffer, usize bytes);
// Never waits for the disk. False: not all of the bytes are in the system's cache.
bool HostFileReadCached(HostFile * file, u64 offset, void * buffer, usize bytes);
bool HostFileWrite(HostFile * file, u64 offset, const void * buffer, usize bytes);  // writes all, or fails
bool HostFileFlush(HostFile * file);  // waits until the data is on the disk
bool HostFileGetSize(HostFile * file, u64 * bytes);
bool HostFileSetSize(HostFile * file, u64 bytes);   // truncates, or appends zeros
bool HostFileGetTime(HostFile * file, u64 * time);  // last write, in units of 100 ns since 1601-01-01
bool HostFileSetTime(HostFile * file, u64 time);
bool HostFileIsRegular(HostFile * file);  // false for devices and pipes

// Writes a small file atomically: after a crash or power failure, the file has either the old or the new content. The
// new content is first written to PATH.new. flags: 0 or HOST_FILE_PRIVATE.
bool HostFileReplace(const char16_t * path, const void * data, usize bytes, u32 flags = 0);

// --- names ---

enum HostFileKind : u32 {
    HOST_KIND_FOLDER = 1,
    HOST_KIND_HIDDEN = 2,  // the name starts with a dot
    HOST_KIND_READ_ONLY = 4,
    HOST_KIND_LINK = 8,  // symbolic link; all other information is about its target
};

struct HostFileInfo {
    u32 kind;
    u64 bytes;
    u64 time;
    char16_t name[HOST_PATH_CHARS];  // file name without the folder
};

bool HostPathGetInfo(const char16_t * path, HostFileInfo * info);
bool HostPathSetReadOnly(const char16_t * path, bool readOnly);
bool HostPathDelete(const char16_t * path);  // files only
enum HostMoveMode : bool {
    HOST_KEEP_EXISTING,  // fail if the target exists
    HOST_REPLACE_EXISTING,
};
bool HostPathMove(const char16_t * from, const char16_t * to, HostMoveMode mode);
bool HostFolderCreate(const char16_t * path);       // its parent must exist
bool HostFolderRemove(const char16_t * path);       // must be empty
u64 HostFolderGetFreeBytes(const char16_t * path);  // free bytes available to this user

// Calls the procedure for each entry except "." and ".."; the procedure returns false to stop. Returns false if the
// folder cannot be read.
using HostFolderProc = bool (*)(const HostFileInfo & entry, void * param);
bool HostFolderList(const char16_t * path, HostFolderProc proc, void * param);

// These functions return the length written, or 0 if the path does not fit.
u32 HostFolderGetCurrent(char16_t * dest, u32 chars);
bool HostFolderSetCurrent(const char16_t * path);
u32 HostPathGetExecutable(char16_t * dest, u32 chars);  // file of the running program
u32 HostPathFromSystem(char16_t * dest, u32 chars, const char * systemPath);
// For host code that passes paths to a library. If the path does not exist as written, its case is corrected.
bool HostPathToSystem(char * dest, u32 bytes, const char16_t * path);
