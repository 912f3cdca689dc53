// file.h - files and folders of the host.
//
// The only place that knows both kinds of path: callers write C:\folder\file, relative names and '/' are
// taken too. Drive C: is the root folder; another drive does not exist. A name that does not exist as
// written is looked up without case, folder by folder, so that files from case-blind systems are found.
//
// Who opens a file says what he does with it and what others may do meanwhile, in this process and in any
// other that opens files here; when the two do not agree, the later one gets HOST_ERROR_SHARING_VIOLATION. The rule
// ends with the file's last handle, also when its process is killed.
//
// A call that fails gives null, false or 0, and HostError tells why, by the numbers that log lines and
// decisions know. Reads and writes name their place: threads share a file without disturbing each other.
#pragma once
#include "host/types.h"

constexpr u32 HOST_PATH_CHARS = 260;  // with the terminator

enum HostErrorCode : u32 {
    HOST_ERROR_FILE_NOT_FOUND = 2,
    HOST_ERROR_PATH_NOT_FOUND = 3,
    HOST_ERROR_ACCESS_DENIED = 5,
    HOST_ERROR_INVALID_HANDLE = 6,
    HOST_ERROR_OUT_OF_MEMORY = 8,
    HOST_ERROR_NOT_SAME_DEVICE = 17,
    HOST_ERROR_GENERAL = 31,  // what has no number of its own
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

u32 HostError();  // the calling thread's last one
void HostSetError(u32 error);
u32 HostErrorFromSystem(int systemError);
u32 HostErrorText(u32 error, char * dest, u32 bytes);  // in English; gives the length

// --- files ---

struct HostFile;

enum HostFileFlags : u32 {
    HOST_FILE_READ = 1,               // what the caller does
    HOST_FILE_WRITE = 2,              //
    HOST_FILE_SHARE_READ = 4,         // what others may do meanwhile
    HOST_FILE_SHARE_WRITE = 8,        //
    HOST_FILE_CREATE = 0x10,          // when missing
    HOST_FILE_FAIL_IF_EXISTS = 0x20,  // with CREATE: must be missing
    HOST_FILE_TRUNCATE = 0x40,        // cut it to nothing
    HOST_FILE_DELETE_ON_CLOSE = 0x80,
    HOST_FILE_PRIVATE = 0x100,  // from now on nobody but its owner reads it
};

HostFile * HostFileOpen(const char16_t * path, u32 flags);
void HostFileClose(HostFile * file);
// Less at the end or on an error.
usize HostFileRead(HostFile * file, u64 offset, void * buffer, usize bytes);
// False: not all of it is in memory; never waits for the disk.
bool HostFileReadCached(HostFile * file, u64 offset, void * buffer, usize bytes);
bool HostFileWrite(HostFile * file, u64 offset, const void * buffer, usize bytes);  // all, or an error
bool HostFileFlush(HostFile * file);                                                // until the disk has it
bool HostFileGetSize(HostFile * file, u64 * bytes);
bool HostFileSetSize(HostFile * file, u64 bytes);   // cuts, or adds zeros
bool HostFileGetTime(HostFile * file, u64 * time);  // last write, 100 ns units since 1601-01-01
bool HostFileSetTime(HostFile * file, u64 time);
bool HostFileIsRegular(HostFile * file);  // no device, no pipe

// A small file whole: whenever the program or the machine ends, the previous one is there, or this one. It is written beside
// it first, as PATH.new. flags: HOST_FILE_PRIVATE.
bool HostFileReplace(const char16_t * path, const void * data, usize bytes, u32 flags = 0);

// --- names ---

enum HostFileKind : u32 {
    HOST_KIND_FOLDER = 1,
    HOST_KIND_HIDDEN = 2,  // the name starts with a dot
    HOST_KIND_READ_ONLY = 4,
    HOST_KIND_LINK = 8,  // leads elsewhere; the rest describes its target
};

struct HostFileInfo {
    u32 kind;
    u64 bytes;
    u64 time;
    char16_t name[HOST_PATH_CHARS];  // without the folder
};

bool HostPathGetInfo(const char16_t * path, HostFileInfo * info);
bool HostPathSetReadOnly(const char16_t * path, bool readOnly);
bool HostPathDelete(const char16_t * path);  // a file
bool HostPathMove(const char16_t * from, const char16_t * to, bool replace);
bool HostFolderCreate(const char16_t * path);       // its parent must exist
bool HostFolderRemove(const char16_t * path);       // must be empty
u64 HostFolderGetFreeBytes(const char16_t * path);  // bytes that the caller may still write there

// Calls back for every entry but "." and ".."; false from the procedure ends the search. Gives false when
// the folder cannot be read.
using HostFolderProc = bool (*)(const HostFileInfo & entry, void * param);
bool HostFolderList(const char16_t * path, HostFolderProc proc, void * param);

// These give the length written, 0 when it does not fit.
u32 HostFolderGetCurrent(char16_t * dest, u32 chars);
bool HostFolderSetCurrent(const char16_t * path);
u32 HostPathGetExecutable(char16_t * dest, u32 chars);  // this program's file
u32 HostPathFromSystem(char16_t * dest, u32 chars, const char * systemPath);
// For host code that hands a path to a library. Looks the name up without case when it does not exist.
bool HostPathToSystem(char * dest, u32 bytes, const char16_t * path);
