// path.h - names of files and folders, and the calls that work on names.
//
// Inside the program a path looks like C:\folder\file or \\server\share\folder\file: at most MAX_PATH
// characters with the terminator, compared without case. '\' and '/' both separate; what these
// functions write has '\'. Only src/host knows how the system below writes its paths.
//
// A path has four parts: drive ("C:" or "\\server\share"), directory (with its separators at both
// ends), file name, and extension with its dot. PathSplit takes it apart, PathMake joins it, and
// everything else builds on these two. Nothing here looks at the disk unless its comment says so.
//
// Functions that give a bool leave an empty destination behind when they fail, also when the result
// does not fit. Any thread may call.
#pragma once
#include "host/types.h"

template <class T>
class TArray;

constexpr u32 MAX_PATH = 260;

// The outputs may be null and must not be the path itself. Bounds: drive and dir MAX_PATH, fname and
// ext 256.
void PathSplit(const char16_t * path, char16_t * drive, char16_t * dir, char16_t * fname, char16_t * ext);
// Every part may be null or empty. Adds the separator behind the directory and the dot of the extension.
void PathMake(char16_t * dest, u32 chars, const char16_t * drive, const char16_t * dir,
              const char16_t * fname, const char16_t * ext);

// Built from the two. dest may be one of the sources; chars is not 0, and what does not fit is cut. PathGetDir
// gives drive and directory with its separator, PathCopyFileName the name with its extension; a default
// extension joins a name without one.
void PathCombine(char16_t * dest, const char16_t * folder, const char16_t * name, u32 chars);
void PathSetExt(char16_t * dest, const char16_t * source, const char16_t * ext, u32 chars);
void PathSetDefaultExt(char16_t * dest, const char16_t * source, const char16_t * ext, u32 chars);
void PathStripExt(char16_t * dest, const char16_t * source, u32 chars);
void PathGetDir(char16_t * dest, const char16_t * source, u32 chars);
void PathCopyFileName(char16_t * dest, const char16_t * source, u32 chars);

const char16_t * PathGetExt(const char16_t * path);       // the dot, or the terminator when there is none
const char16_t * PathGetFileName(const char16_t * path);  // behind the last separator or ':'
bool PathIsRelative(const char16_t * path);               // neither a drive nor a leading separator

// The full path: relative names stand below the current or the base folder, "." and ".." are worked out.
bool PathFromString(char16_t * dest, const char16_t * source, u32 chars);  // dest may be the source
bool PathFromStringRelative(char16_t * dest, const char16_t * source, u32 chars, const char16_t * baseDir);

constexpr u32 PATH_FROM_FOLDER = 2;  // "from" names a folder, not a file
// How to reach "to" from "from"; false when they share no start.
bool PathMakeRelative(char16_t * dest, u32 fromFlags, const char16_t * from, u32 toFlags, const char16_t * to,
                      u32 chars);

// Places of the machine.
bool PathGetModuleFile(char16_t * dest, u32 chars);  // this program's file
void PathGetProgramDir(char16_t * dest, u32 chars);  // its folder, with a separator
u32 PathGetPersonalDir(char16_t * dest, u32 chars);  // the user's documents; gives the length
void PathGetTempDir(char16_t * dest, u32 chars);     // with a separator
void PathSetCurrentToProgramDir();
// As the player knows it from his system; empty when it has no name there.
TArray<char16_t> PathGetNative(const char16_t * path);

// On the disk.
constexpr u32 PATH_CREATE_ALL = 1;       // every level, not only the last
constexpr u32 PATH_CREATE_NEW = 2;       // an existing folder is a failure
constexpr u32 PATH_CREATE_OS_ERROR = 4;  // give the system's error number in place of the ones below
constexpr u32 PATH_NAMES_FILE = 8;       // the path names a file: its folder is meant
constexpr u32 PATH_REMOVE_PARENTS = 1;

enum PathCreateResult : u32 {
    PATH_CREATED = 0,
    PATH_CREATE_FAILED = 1,
    PATH_CREATE_DENIED = 2,
    PATH_CREATE_FILE_IN_WAY = 3,
    PATH_CREATE_EXISTS = 4,
};

u32 PathCreateDirectory(const char16_t * path, u32 flags);     // PathCreateResult, or an error number
void PathRemoveDirectories(const char16_t * path, u32 flags);  // as far as they are empty
bool PathDeleteFile(const char16_t * path);
bool PathIsFile(const char16_t * path);  // exists and is no folder

constexpr u32 FILE_ATTRIBUTE_READONLY = 1;
constexpr u32 FILE_ATTRIBUTE_NORMAL = 0x80;
bool FileSetAttributes(const char16_t * path, u32 attributes);  // only read-only means something here

constexpr u32 PATH_FIND_FILES = 1;
constexpr u32 PATH_FIND_FOLDERS = 2;
constexpr u32 PATH_FIND_HIDDEN = 4;
constexpr u32 PATH_FIND_SYSTEM = 8;
constexpr u32 PATH_FIND_RECURSE = 0x10;  // so does a pattern with "**"

struct PathFindResult {
    u32 kind;  // PATH_FIND_FILES or _FOLDERS, with _HIDDEN and _SYSTEM
    u64 size;
    u64 lastWrite;  // 100 ns since 1601
    char16_t path[MAX_PATH];
};
void PathFindFiles(TArray<PathFindResult> * found, const char16_t * pattern, u32 flags);  // appends

// Small services of the system around files and the process.
void OsGetErrorText(u32 error, u32 chars, char16_t * dest);  // one line
u64 OsGetDiskFree(const char16_t * path);                    // bytes that we may use; 0: unknown
const char16_t * OsGetCommandLine();                         // program first, arguments quoted whole
