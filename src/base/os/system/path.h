// path.h - operations on paths, files and folders.
//
// Paths in the program have the form C:\folder\file or \\server\share\folder\file. They have at most MAX_PATH
// characters, including the terminator, and ignore case. Both '\' and '/' are accepted as separators; results use
// '\'. Only src/host converts them to paths of the operating system.
//
// A path has four parts: drive ("C:" or "\\server\share"), directory (including its leading and trailing separators),
// file name, and extension including its dot. PathSplit and PathMake separate and join them. Functions access the
// disk only if their comment says so.
//
// Functions that return bool set the destination to an empty string on failure, also if the result does not fit.
// Thread-safe.
#pragma once
#include "host/types.h"

template <class T>
class TArray;

constexpr u32 MAX_PATH = 260;

// The outputs may be null, but must not be `path` itself. Their sizes: MAX_PATH for drive and dir, 256 for fname and
// ext.
void PathSplit(const char16_t * path, char16_t * drive, char16_t * dir, char16_t * fname, char16_t * ext);
// Each part may be null or empty. Adds a missing separator after the directory, and a missing dot before the
// extension.
void PathMake(char16_t * dest, u32 chars, const char16_t * drive, const char16_t * dir,
              const char16_t * fname, const char16_t * ext);

// `dest` may be one of the sources. Results that do not fit are cut off; chars must not be 0. PathGetDir returns
// drive and directory with a final separator, PathCopyFileName the name with its extension. PathSetDefaultExt only
// adds an extension if there is none.
void PathCombine(char16_t * dest, const char16_t * folder, const char16_t * name, u32 chars);
void PathSetExt(char16_t * dest, const char16_t * source, const char16_t * ext, u32 chars);
void PathSetDefaultExt(char16_t * dest, const char16_t * source, const char16_t * ext, u32 chars);
void PathStripExt(char16_t * dest, const char16_t * source, u32 chars);
void PathGetDir(char16_t * dest, const char16_t * source, u32 chars);
void PathCopyFileName(char16_t * dest, const char16_t * source, u32 chars);

// Points to the dot, or to the terminator if there is no extension.
const char16_t * PathGetExt(const char16_t * path);
const char16_t * PathGetFileName(const char16_t * path);  // the part after the last separator or ':'
bool PathIsRelative(const char16_t * path);  // true if it has neither a drive nor a leading separator

// Return the full path: relative paths are resolved against the current folder or baseDir, "." and ".." are removed.
bool PathFromString(char16_t * dest, const char16_t * source, u32 chars);  // dest may be equal to source
bool PathFromStringRelative(char16_t * dest, const char16_t * source, u32 chars, const char16_t * baseDir);

constexpr u32 PATH_FROM_FOLDER = 2;  // `from` is a folder, not a file
// Returns the path of `to` relative to `from`. False: they have no common root.
bool PathMakeRelative(char16_t * dest, u32 fromFlags, const char16_t * from, u32 toFlags, const char16_t * to,
                      u32 chars);

// System folders. These functions access the disk.
bool PathGetModuleFile(char16_t * dest, u32 chars);  // the path of this executable
void PathGetProgramDir(char16_t * dest, u32 chars);  // the folder of this executable, with a final separator
u32 PathGetPersonalDir(char16_t * dest, u32 chars);  // the user's documents folder; returns the length
void PathGetTempDir(char16_t * dest, u32 chars);     // with a final separator
void PathSetCurrentToProgramDir();
// Returns the path in the operating system's form, for display. Empty if it cannot be converted.
TArray<char16_t> PathGetNative(const char16_t * path);

// Files and folders on disk.
constexpr u32 PATH_CREATE_ALL = 1;       // also create missing parent folders
constexpr u32 PATH_CREATE_NEW = 2;       // fail if the folder already exists
constexpr u32 PATH_CREATE_OS_ERROR = 4;  // return the system's error code instead of a PathCreateResult
constexpr u32 PATH_NAMES_FILE = 8;       // the path is that of a file: use its folder
constexpr u32 PATH_REMOVE_PARENTS = 1;

enum PathCreateResult : u32 {
    PATH_CREATED = 0,
    PATH_CREATE_FAILED = 1,
    PATH_CREATE_DENIED = 2,
    PATH_CREATE_FILE_IN_WAY = 3,
    PATH_CREATE_EXISTS = 4,
};

u32 PathCreateDirectory(const char16_t * path, u32 flags);  // returns a PathCreateResult, or an error code
void PathRemoveDirectories(const char16_t * path, u32 flags = 0);  // removes only empty folders
bool PathDeleteFile(const char16_t * path);
bool PathIsFile(const char16_t * path);  // whether it exists and is not a folder

constexpr u32 FILE_ATTRIBUTE_READONLY = 1;
constexpr u32 FILE_ATTRIBUTE_NORMAL = 0x80;
bool FileSetAttributes(const char16_t * path, u32 attributes);  // only the read-only flag has an effect

constexpr u32 PATH_FIND_FILES = 1;
constexpr u32 PATH_FIND_FOLDERS = 2;
constexpr u32 PATH_FIND_HIDDEN = 4;
constexpr u32 PATH_FIND_SYSTEM = 8;
constexpr u32 PATH_FIND_RECURSE = 0x10;  // also implied by "**" in the pattern

struct PathFindResult {
    u32 kind;  // PATH_FIND_FILES or _FOLDERS, combined with _HIDDEN
    u64 size;
    u64 lastWrite;  // in units of 100 ns since 1601
    char16_t path[MAX_PATH];
};
// Appends to `found`.
void PathFindFiles(TArray<PathFindResult> * found, const char16_t * pattern, u32 flags);

// Other system services.
void OsGetErrorText(u32 error, u32 chars, char16_t * dest);  // returns a single line
u64 OsGetDiskFree(const char16_t * path);                    // bytes available to this user; 0: unknown
const char16_t * OsGetCommandLine();  // the program's name first; all arguments are in quotes
