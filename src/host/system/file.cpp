/*
 * Implements file and folder access on top of Linux system calls, with Windows-style paths, error
 * codes and sharing rules. A path first goes through HostPathToSystem, which converts it and
 * corrects its case; then the system call runs, and CheckResult or CheckPathResult turns errno
 * into the calling thread's s_error. HostFileOpen also checks the opened file and takes share
 * locks, which last until HostFileClose. Reads and writes pass explicit offsets, so a handle has
 * no file position that threads could disturb. HostFileReplace is built from the other functions:
 * write a new file, flush it, close it, then rename it over the old one.
 */
#include "host/system/file.h"
#include "host/system/clock.h"
#include "host/system/text.h"
#include <atomic>
#include <cerrno>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <ctime>
#include <dirent.h>
#include <fcntl.h>
#include <string>
#include <sys/file.h>
#include <sys/stat.h>
#include <sys/statvfs.h>
#include <sys/uio.h>
#include <unistd.h>

// One UTF-16 unit needs at most 3 bytes in UTF-8, so 4 per unit hold any path of HOST_PATH_CHARS
// with room to spare.
static constexpr u32 SYSTEM_PATH_BYTES = HOST_PATH_CHARS * 4;
static constexpr mode_t WRITE_PERMISSIONS = 0222, OWNER_WRITE_PERMISSION = 0200;

// --- errors ---

static constexpr struct {
    // An errno value. The rows with -1 match no errno; they only supply texts for codes that are
    // set directly.
    int system;
    u32 error;
    // Null where another row with the same error code has the text.
    const char * text;
} ERRORS[] = {
    {0, 0, "The operation completed successfully."},
    {ENOENT, HOST_ERROR_FILE_NOT_FOUND, "The system cannot find the file specified."},
    {ENOTDIR, HOST_ERROR_PATH_NOT_FOUND, "The system cannot find the path specified."},
    {ELOOP, HOST_ERROR_PATH_NOT_FOUND, nullptr},
    {EACCES, HOST_ERROR_ACCESS_DENIED, "Access is denied."},
    {EPERM, HOST_ERROR_ACCESS_DENIED, nullptr},
    {EROFS, HOST_ERROR_ACCESS_DENIED, nullptr},
    {ETXTBSY, HOST_ERROR_ACCESS_DENIED, nullptr},
    {EISDIR, HOST_ERROR_ACCESS_DENIED, nullptr},
    {EBADF, HOST_ERROR_INVALID_HANDLE, "The handle is invalid."},
    {ENOMEM, HOST_ERROR_OUT_OF_MEMORY, "Not enough memory is available."},
    {EXDEV, HOST_ERROR_NOT_SAME_DEVICE, "The file cannot be moved to another disk."},
    {EWOULDBLOCK, HOST_ERROR_SHARING_VIOLATION, "Another process is using the file."},
    {EEXIST, HOST_ERROR_ALREADY_EXISTS, "The file or folder already exists."},
    {EINVAL, HOST_ERROR_INVALID_PARAMETER, "The parameter is incorrect."},
    {ENOSPC, HOST_ERROR_DISK_FULL, "There is not enough space on the disk."},
    {EDQUOT, HOST_ERROR_DISK_FULL, nullptr},
    {EFBIG, HOST_ERROR_FILE_TOO_LARGE, "The file is too large."},
    {ENAMETOOLONG, HOST_ERROR_INVALID_NAME, "The name of the file or folder is not valid."},
    {ENOTEMPTY, HOST_ERROR_FOLDER_NOT_EMPTY, "The folder is not empty."},
    {-1, HOST_ERROR_BAD_NET_PATH, "The network path was not found."},
    {-1, HOST_ERROR_FILE_EXISTS, "The file exists."},
    {-1, HOST_ERROR_GENERAL, "The device does not work."},
};

// One value per thread, so a failure in one thread does not change what another reads. Most
// functions leave it alone on success, so it means something only after a failure.
static thread_local u32 s_error;

u32 HostError() { return s_error; }
void HostSetError(u32 error) { s_error = error; }

u32 HostErrorFromSystem(int systemError) {
    // The first matching row wins. An errno value without a row becomes HOST_ERROR_GENERAL.
    for (const auto & entry : ERRORS)
        if (entry.system == systemError) return entry.error;
    return HOST_ERROR_GENERAL;
}

u32 HostErrorText(u32 error, char * dest, u32 bytes) {
    if (!bytes) return 0;
    int length = -1;
    for (const auto & entry : ERRORS)
        if (entry.error == error && entry.text) length = std::snprintf(dest, bytes, "%s", entry.text);
    // Still negative: no row has a text for this code, so the number itself is shown.
    if (length < 0) length = std::snprintf(dest, bytes, "System error %u.", error);
    // snprintf returns the length that the full text would have. If that was cut, the length
    // really written is bytes - 1: a text of 20 characters in 10 bytes gives 9.
    return static_cast<u32>(length) < bytes ? static_cast<u32>(length) : bytes - 1;
}

// Passed as the result where a call reports failure in another way, such as a null pointer.
// CheckResult then reads errno, so no other system call may come in between.
static constexpr int FAILED = -1;

static bool CheckResult(int result) {  // result of a system call: negative on failure
    if (result >= 0) return true;
    s_error = HostErrorFromSystem(errno);
    return false;
}

// Always returns false, so that a caller can set the error and fail in a single return statement.
static bool FailWith(u32 error) {
    s_error = error;
    return false;
}

// --- paths ---

// Searches the folder for the name, ignoring case, and replaces it by the actual name, which has the same length.
static bool FixNameCase(const char * folder, char * name, u32 nameBytes) {
    DIR * const directory = opendir(folder);
    if (!directory) return false;
    bool isFound = false;
    // Once the name is found, the condition yields null without reading another entry.
    while (const dirent * entry = isFound ? nullptr : readdir(directory)) {
        const u32 length = static_cast<u32>(std::strlen(entry->d_name));
        isFound = length == nameBytes && TextEqualsIgnoreCase(name, nameBytes, entry->d_name, length);
        if (isFound) std::memcpy(name, entry->d_name, length);
    }
    closedir(directory);
    return isFound;
}

// Corrects the case of each path component. Stops at the first that does not exist in any case.
static void FixPathCase(char * path) {
    char * name = path;
    while (*name == '/') ++name;
    while (*name) {
        // The path is cut after this component for the check and the search, and restored before
        // the loop goes on or returns.
        char * const end = name + std::strcspn(name, "/");
        const char separator = *end;
        *end = 0;
        bool isFound = faccessat(AT_FDCWD, path, F_OK, AT_SYMLINK_NOFOLLOW) == 0;
        if (!isFound) {
            char folder[SYSTEM_PATH_BYTES];
            const auto length = static_cast<usize>(name - path);
            std::memcpy(folder, path, length);
            // Copies the dot and its terminator. "/usr/" becomes "/usr/.", and the empty folder of
            // a relative path's first component becomes ".", the current folder.
            std::memcpy(folder + length, ".", 2);
            isFound = FixNameCase(folder, name, static_cast<u32>(end - name));
        }
        *end = separator;
        // The rest stays as written. So a new file can be created under its given name in a folder
        // whose case was corrected.
        if (!isFound) return;
        name = end;
        while (*name == '/') ++name;
    }
}

// Converts C:\folder\file to /folder/file. Success does not mean that the path exists: callers
// that create files need the result, too, and the others get the error from their own system call.
bool HostPathToSystem(char * dest, u32 bytes, const char16_t * path) {
    if (path[0] && path[1] == ':') {
        if (path[0] != 'C' && path[0] != 'c') return FailWith(HOST_ERROR_PATH_NOT_FOUND);
        path += 2;
    }
    // Tested after the drive was removed. Two equal slashes of either kind at the start mean a
    // network path.
    const bool isNetwork = (path[0] == '\\' || path[0] == '/') && path[1] == path[0];
    if (isNetwork) return FailWith(HOST_ERROR_BAD_NET_PATH);
    const u32 length = TextToUtf8(dest, bytes, path);
    if (!length || length + 2 >= bytes) return FailWith(HOST_ERROR_INVALID_NAME);  // empty or too long
    for (char * cursor = dest; *cursor; ++cursor)
        if (*cursor == '\\') *cursor = '/';
    // The path as written has priority; folders are searched only if it does not exist. Links are
    // not followed, so a link whose target is missing still counts as existing.
    if (faccessat(AT_FDCWD, dest, F_OK, AT_SYMLINK_NOFOLLOW) != 0) FixPathCase(dest);
    return true;
}

u32 HostPathFromSystem(char16_t * dest, u32 chars, const char * systemPath) {
    // Only absolute paths get a drive: /home/a becomes C:\home\a, while a relative path just has
    // its slashes turned.
    const u32 driveChars = systemPath[0] == '/' ? 2 : 0;
    if (chars <= driveChars + 1) return 0;
    if (driveChars) {
        dest[0] = 'C';
        dest[1] = ':';
    }
    const u32 length = driveChars + TextFromUtf8(dest + driveChars, chars - driveChars, systemPath);
    for (u32 i = 0; i < length; ++i)
        if (dest[i] == '/') dest[i] = '\\';
    // A result that fills the buffer may have been cut, so it counts as not fitting. With 10
    // chars, a length of 8 is accepted and 9 is not; dest is then made empty.
    if (length + 1 < chars) return length;
    dest[0] = 0;
    return 0;
}

// If the folder is missing, too, the error is "path not found" instead of "file not found".
static bool CheckPathResult(const char * path, int result) {
    if (CheckResult(result)) return true;
    const char * const name = std::strrchr(path, '/');
    // Without a slash, or with the only one at the start, the folder is the current one or the
    // root, so there is nothing to check.
    if (s_error == HOST_ERROR_FILE_NOT_FOUND && name && name != path) {
        char folder[SYSTEM_PATH_BYTES];
        std::snprintf(folder, sizeof(folder), "%.*s", static_cast<int>(name - path), path);
        if (access(folder, F_OK) != 0) s_error = HOST_ERROR_PATH_NOT_FOUND;
    }
    return false;
}

// --- sharing ---

// Each open file holds shared locks on up to four bytes, far beyond the end of any file. They state what this handle
// does, and what it forbids others. Opening holds the whole-file lock, so that no other process opens the file
// between checking the locks and taking them.
enum ShareLock : u32 {
    LOCK_READS,
    LOCK_WRITES,
    LOCK_FORBIDS_READING,
    LOCK_FORBIDS_WRITING,
    SHARE_LOCKS
};
// The last lock byte is at this offset plus 3, which is still within the range of off_t.
static constexpr off_t LOCK_OFFSET = 0x7FFFFFFFFFFFFF00;
static constexpr u32 OPEN_TIMEOUT_MS = 2000;  // another program may hold the whole-file lock

static struct flock MakeLock(u32 lockId, short type, u32 count = 1) {
    // The zeroed l_pid matters: the F_OFD commands reject a lock in which it is not 0.
    struct flock lock = {};
    lock.l_type = type;
    lock.l_whence = SEEK_SET;
    lock.l_start = LOCK_OFFSET + static_cast<off_t>(lockId);
    lock.l_len = count;
    return lock;
}

static bool IsLockedByOthers(int fd, u32 lockId) {
    // Asks for an exclusive lock, because only that conflicts with the shared locks of others.
    // Nothing is taken. Locks of the same open file are not reported, but those of another handle
    // in this process are.
    struct flock lock = MakeLock(lockId, F_WRLCK);
    return fcntl(fd, F_OFD_GETLK, &lock) == 0 && lock.l_type != F_UNLCK;
}

static bool TryTakeLocks(int fd, u32 flags) {
    // For each lock, the one that must not be held by others: reading conflicts with "forbids
    // reading", and the other way round. Say one handle reads and shares only reading, so it holds
    // LOCK_READS and LOCK_FORBIDS_WRITING. A second one that wants to write finds
    // LOCK_FORBIDS_WRITING held and fails; one that reads and shares everything checks only
    // LOCK_FORBIDS_READING and succeeds.
    static constexpr u32 CONFLICTING_LOCKS[SHARE_LOCKS] = {LOCK_FORBIDS_READING, LOCK_FORBIDS_WRITING,
                                                           LOCK_READS, LOCK_WRITES};
    const bool neededLocks[SHARE_LOCKS] = {
        (flags & HOST_FILE_READ) != 0,
        (flags & HOST_FILE_WRITE) != 0,
        !(flags & HOST_FILE_SHARE_READ),
        !(flags & HOST_FILE_SHARE_WRITE),
    };
    for (u32 lockId = 0; lockId < SHARE_LOCKS; ++lockId)
        if (neededLocks[lockId] && IsLockedByOthers(fd, CONFLICTING_LOCKS[lockId])) return false;
    // If this fails halfway, the locks already taken stay until the caller runs UnlockAndClose.
    for (u32 lockId = 0; lockId < SHARE_LOCKS; ++lockId) {
        // Shared, so that any number of handles can hold the same byte. A shared lock needs a
        // descriptor that can read, which is why HostFileOpen uses O_RDWR even for handles that
        // only write.
        struct flock lock = MakeLock(lockId, F_RDLCK);
        // Only EAGAIN means a conflict. With other errors the file is opened without this lock, as
        // on a file system that does not support it.
        if (neededLocks[lockId] && fcntl(fd, F_OFD_SETLK, &lock) != 0 && errno == EAGAIN) return false;
    }
    return true;
}

static bool TakeLocks(int fd, u32 flags) {
    // Tries about once per millisecond. After 2000 pauses it gives up, and the open fails with a
    // sharing violation.
    for (u32 waitedMs = 0; flock(fd, LOCK_EX | LOCK_NB) != 0; ++waitedMs) {
        if (errno != EWOULDBLOCK && errno != EINTR) return true;  // the file system has no locks
        if (waitedMs == OPEN_TIMEOUT_MS) return false;
        const timespec pause = {0, 1'000'000};
        nanosleep(&pause, nullptr);
    }
    const bool hasLocks = TryTakeLocks(fd, flags);
    // The whole-file lock only protects checking and taking. Keeping it would block every later
    // open of this file.
    flock(fd, LOCK_UN);
    return hasLocks;
}

// A child process that another thread is starting may have inherited the descriptor. Closing ours would then not
// release the locks, and the next open would fail. So they are released explicitly.
static void UnlockAndClose(int fd) {
    constexpr u32 FIRST_LOCK_ID = 0;
    struct flock allLocks = MakeLock(FIRST_LOCK_ID, F_UNLCK, SHARE_LOCKS);
    fcntl(fd, F_OFD_SETLK, &allLocks);
    close(fd);
}

// --- files ---

struct HostFile {
    // Owned by the handle. The share locks belong to this open file, not to the process.
    int fd;
    char * deletePath;                      // null: do not delete the file on close
    // Atomic because several threads may write through one handle.
    std::atomic<usize> pendingBytes = {0};  // written, but write-back has not been started
};

static u64 TimeFromSystem(const timespec & time) { return HostUtcFromSystem(time.tv_sec, time.tv_nsec); }

// Rejects what the system allows, but the rules of HostFileOpen do not: folders, and write access to read-only files,
// which root has. Returns the error, or 0.
static u32 PrepareOpenedFile(int fd, u32 flags) {
    struct stat info;
    if (fstat(fd, &info) != 0) return HostErrorFromSystem(errno);
    if (S_ISDIR(info.st_mode)) return HOST_ERROR_ACCESS_DENIED;
    // Pipes and devices are accepted here, without share locks or truncation.
    if (!S_ISREG(info.st_mode)) return 0;
    if ((flags & HOST_FILE_WRITE) && !(info.st_mode & WRITE_PERMISSIONS)) return HOST_ERROR_ACCESS_DENIED;
    // The mode given to open counts only for new files, so an existing one is restricted here:
    // 0644 becomes 0600.
    if (flags & HOST_FILE_PRIVATE) fchmod(fd, info.st_mode & 0700);  // fails if this user is not the owner
    if (!TakeLocks(fd, flags)) return HOST_ERROR_SHARING_VIOLATION;
    // Truncation must wait for the locks. With O_TRUNC, open would already have emptied a file
    // that another handle protects from writing.
    if ((flags & HOST_FILE_TRUNCATE) && ftruncate(fd, 0) != 0) return HostErrorFromSystem(errno);
    return 0;
}

// The previous owner may have deleted the file between our open and our locks. Such a file is invisible to all
// others.
static bool IsDeleted(int fd) {
    struct stat info;
    return fstat(fd, &info) == 0 && !info.st_nlink;
}

HostFile * HostFileOpen(const char16_t * path, u32 flags) {
    char systemPath[SYSTEM_PATH_BYTES];
    if (!HostPathToSystem(systemPath, sizeof(systemPath), path)) return nullptr;
    // O_NONBLOCK: opening a pipe without a writer must not block.
    int mode = O_CLOEXEC | O_NOCTTY | O_NONBLOCK | ((flags & HOST_FILE_WRITE) ? O_RDWR : O_RDONLY);
    if (flags & HOST_FILE_CREATE) mode |= O_CREAT;
    if (flags & HOST_FILE_FAIL_IF_EXISTS) mode |= O_EXCL;
    const int fd = open(systemPath, mode, (flags & HOST_FILE_PRIVATE) ? 0600 : 0666);
    if (!CheckPathResult(systemPath, fd)) {
        // EEXIST has one row in the table, but opening reports a different code than creating a
        // folder or moving.
        if (s_error == HOST_ERROR_ALREADY_EXISTS) s_error = HOST_ERROR_FILE_EXISTS;
        return nullptr;
    }
    // The error is returned rather than set, and stored only after the cleanup.
    if (const u32 error = PrepareOpenedFile(fd, flags)) {
        UnlockAndClose(fd);
        s_error = error;
        return nullptr;
    }
    // The path no longer leads to this file, so opening again creates a new one or finds its
    // successor.
    if ((flags & HOST_FILE_CREATE) && IsDeleted(fd)) {
        UnlockAndClose(fd);
        return HostFileOpen(path, flags);
    }
    // The handle owns the copied path; HostFileClose frees it.
    return new HostFile{fd, (flags & HOST_FILE_DELETE_ON_CLOSE) ? strdup(systemPath) : nullptr};
}

void HostFileClose(HostFile * file) {
    // Deletes while the locks are still held. Were they released first, another process could open
    // the file and then lose it. An opener with HOST_FILE_CREATE that gets the locks afterwards
    // notices the deletion through IsDeleted.
    if (file->deletePath) unlink(file->deletePath);
    std::free(file->deletePath);
    UnlockAndClose(file->fd);
    delete file;
}

usize HostFileRead(HostFile * file, u64 offset, void * buffer, usize bytes) {
    usize totalRead = 0;
    // Cleared so that after a short read the caller can tell the end of the file, error 0, from a
    // failure.
    s_error = 0;
    while (totalRead < bytes) {
        const ssize_t bytesRead = pread(file->fd, static_cast<u8 *>(buffer) + totalRead, bytes - totalRead,
                                        static_cast<off_t>(offset + totalRead));
        // A signal interrupted the call before any byte was read, so the same range is tried
        // again.
        if (bytesRead < 0 && errno == EINTR) continue;
        if (bytesRead <= 0) {
            if (bytesRead < 0) s_error = HostErrorFromSystem(errno);
            break;
        }
        totalRead += static_cast<usize>(bytesRead);
    }
    return totalRead;
}

bool HostFileReadCached(HostFile * file, u64 offset, void * buffer, usize bytes) {
    const iovec destRange = {buffer, bytes};
    // RWF_NOWAIT makes the call return early instead of waiting for the disk. If only part was
    // cached, the result is false although the buffer may already be partly filled. HostError is
    // not set.
    return preadv2(file->fd, &destRange, 1, static_cast<off_t>(offset), RWF_NOWAIT) ==
           static_cast<ssize_t>(bytes);
}

// Starts write-back early. Otherwise the system may delay all of it until the next flush, which then takes long.
static void StartWriteBack(HostFile * file, usize written) {
    constexpr usize MAX_PENDING_BYTES = 4 << 20;
    // fetch_add returns the old sum, so this write is added again. With writes of 64 KiB, the 64th
    // reaches 4 MiB and starts write-back. This does not wait for the data to be stored;
    // HostFileFlush does.
    if (file->pendingBytes.fetch_add(written) + written < MAX_PENDING_BYTES) return;
    file->pendingBytes = 0;
    sync_file_range(file->fd, 0, 0, SYNC_FILE_RANGE_WRITE);  // 0, 0: the entire file
}

// After a failure, the first part of the data may already be in the file. Zero bytes succeed
// without a system call to write.
bool HostFileWrite(HostFile * file, u64 offset, const void * buffer, usize bytes) {
    usize totalWritten = 0;
    while (totalWritten < bytes) {
        const ssize_t bytesWritten = pwrite(file->fd, static_cast<const u8 *>(buffer) + totalWritten,
                                            bytes - totalWritten, static_cast<off_t>(offset + totalWritten));
        if (bytesWritten < 0 && errno == EINTR) continue;
        if (bytesWritten == 0) return FailWith(HOST_ERROR_DISK_FULL);
        if (bytesWritten < 0) return FailWith(HostErrorFromSystem(errno));
        totalWritten += static_cast<usize>(bytesWritten);
    }
    StartWriteBack(file, bytes);
    return true;
}

// fdatasync leaves out metadata that is not needed to read the data back, such as the modification
// time.
bool HostFileFlush(HostFile * file) { return CheckResult(fdatasync(file->fd)); }

bool HostFileGetSize(HostFile * file, u64 * bytes) {
    struct stat info;
    if (!CheckResult(fstat(file->fd, &info))) return false;
    *bytes = static_cast<u64>(info.st_size);
    return true;
}

bool HostFileSetSize(HostFile * file, u64 bytes) {
    return CheckResult(ftruncate(file->fd, static_cast<off_t>(bytes)));
}

bool HostFileGetTime(HostFile * file, u64 * time) {
    struct stat info;
    if (!CheckResult(fstat(file->fd, &info))) return false;
    *time = TimeFromSystem(info.st_mtim);
    return true;
}

bool HostFileSetTime(HostFile * file, u64 time) {
    // The reverse of HostUtcFromSystem: 116444736010000005 gives second 1 after 1970 and 5 units,
    // which are 500 ns.
    const timespec modifiedTime = {
        static_cast<time_t>(time / HOST_UTC_UNITS_PER_SECOND) - HOST_UTC_SECONDS_TO_1970,
        static_cast<long>(time % HOST_UTC_UNITS_PER_SECOND) * HOST_UTC_NS_PER_UNIT};
    // The first entry is the access time, which stays as it is.
    const timespec times[2] = {{0, UTIME_OMIT}, modifiedTime};
    return CheckResult(futimens(file->fd, times));
}

bool HostFileIsRegular(HostFile * file) {
    struct stat info;
    return fstat(file->fd, &info) == 0 && S_ISREG(info.st_mode);
}

static bool WriteNewFile(const char16_t * path, const void * data, usize bytes, u32 flags) {
    HostFile * const file =
        HostFileOpen(path, HOST_FILE_WRITE | HOST_FILE_CREATE | HOST_FILE_TRUNCATE | flags);
    if (!file) return false;
    // The flush must come before the rename in HostFileReplace. Otherwise a power failure could
    // leave the final name on a file whose content never reached the disk.
    const bool isWritten = HostFileWrite(file, HOST_FILE_START, data, bytes) && HostFileFlush(file);
    HostFileClose(file);
    return isWritten;
}

bool HostFileReplace(const char16_t * path, const void * data, usize bytes, u32 flags) {
    const std::u16string newPath = std::u16string(path) + u".new";
    if (WriteNewFile(newPath.c_str(), data, bytes, flags) &&
        HostPathMove(newPath.c_str(), path, HOST_REPLACE_EXISTING))
        return true;
    // Kept because deleting the new file may fail as well and overwrite the error that matters.
    const u32 error = HostError();
    HostPathDelete(newPath.c_str());
    return FailWith(error);
}

// --- names ---

static bool GetInfoAt(int folder, const char * name, HostFileInfo * info) {
    struct stat link;
    struct stat target;
    if (!CheckResult(fstatat(folder, name, &link, AT_SYMLINK_NOFOLLOW))) return false;
    // For a link whose target cannot be reached, the information is about the link itself.
    if (!S_ISLNK(link.st_mode) || fstatat(folder, name, &target, 0) != 0) target = link;
    info->kind = 0;
    if (S_ISDIR(target.st_mode)) info->kind |= HOST_KIND_FOLDER;
    if (S_ISLNK(link.st_mode)) info->kind |= HOST_KIND_LINK;
    if (!(target.st_mode & WRITE_PERMISSIONS)) info->kind |= HOST_KIND_READ_ONLY;
    info->bytes = S_ISDIR(target.st_mode) ? 0 : static_cast<u64>(target.st_size);
    info->time = TimeFromSystem(target.st_mtim);
    const char * const lastSlash = std::strrchr(name, '/');
    const char * const baseName = lastSlash ? lastSlash + 1 : name;
    // ".config" is hidden, but "." and ".." are not.
    if (baseName[0] == '.' && baseName[1] && std::strcmp(baseName, "..") != 0) info->kind |= HOST_KIND_HIDDEN;
    const u32 length = TextFromUtf8(info->name, HOST_PATH_CHARS, baseName);
    return length + 1 < HOST_PATH_CHARS || FailWith(HOST_ERROR_INVALID_NAME);
}

bool HostPathGetInfo(const char16_t * path, HostFileInfo * info) {
    char systemPath[SYSTEM_PATH_BYTES];
    if (!HostPathToSystem(systemPath, sizeof(systemPath), path)) return false;
    return GetInfoAt(AT_FDCWD, systemPath, info) || CheckPathResult(systemPath, FAILED);
}

bool HostPathSetReadOnly(const char16_t * path, bool readOnly) {
    char systemPath[SYSTEM_PATH_BYTES];
    struct stat info;
    if (!HostPathToSystem(systemPath, sizeof(systemPath), path)) return false;
    if (!CheckPathResult(systemPath, stat(systemPath, &info))) return false;
    // Setting read-only removes write permission for everyone, but clearing it returns it only to
    // the owner: 0664 becomes 0444, then 0644.
    const mode_t mode = readOnly ? info.st_mode & ~WRITE_PERMISSIONS : info.st_mode | OWNER_WRITE_PERMISSION;
    // The mask drops the file type bits, which st_mode also contains.
    return CheckResult(chmod(systemPath, mode & 07777));
}

bool HostPathDelete(const char16_t * path) {
    char systemPath[SYSTEM_PATH_BYTES];
    return HostPathToSystem(systemPath, sizeof(systemPath), path) &&
           CheckPathResult(systemPath, unlink(systemPath));
}

// Some file systems, such as network file systems, do not support RENAME_NOREPLACE.
static int MoveWithoutReplacing(const char * from, const char * to) {
    const int result = renameat2(AT_FDCWD, from, AT_FDCWD, to, RENAME_NOREPLACE);
    if (!result || errno != EINVAL) return result;
    if (faccessat(AT_FDCWD, to, F_OK, AT_SYMLINK_NOFOLLOW) != 0) return std::rename(from, to);
    // The caller reads errno, so this reports an existing target just as renameat2 would have
    // done.
    errno = EEXIST;
    return -1;
}

bool HostPathMove(const char16_t * from, const char16_t * to, HostMoveMode mode) {
    char systemFrom[SYSTEM_PATH_BYTES];
    char systemTo[SYSTEM_PATH_BYTES];
    if (!HostPathToSystem(systemFrom, sizeof(systemFrom), from)) return false;
    if (!HostPathToSystem(systemTo, sizeof(systemTo), to)) return false;
    return CheckPathResult(systemFrom, mode == HOST_REPLACE_EXISTING
                                           ? std::rename(systemFrom, systemTo)
                                           : MoveWithoutReplacing(systemFrom, systemTo));
}

bool HostFolderCreate(const char16_t * path) {
    char systemPath[SYSTEM_PATH_BYTES];
    if (!HostPathToSystem(systemPath, sizeof(systemPath), path)) return false;
    if (CheckResult(mkdir(systemPath, 0777))) return true;
    // For mkdir, a missing name can only be a parent folder, so no further check is needed.
    if (s_error == HOST_ERROR_FILE_NOT_FOUND) s_error = HOST_ERROR_PATH_NOT_FOUND;
    return false;
}

bool HostFolderRemove(const char16_t * path) {
    char systemPath[SYSTEM_PATH_BYTES];
    return HostPathToSystem(systemPath, sizeof(systemPath), path) &&
           CheckPathResult(systemPath, rmdir(systemPath));
}

u64 HostFolderGetFreeBytes(const char16_t * path) {
    char systemPath[SYSTEM_PATH_BYTES];
    struct statvfs info;
    if (!HostPathToSystem(systemPath, sizeof(systemPath), path)) return 0;
    // f_bavail counts blocks of f_frsize bytes, and the product is computed in 64 bits. 0 can also
    // mean a full disk.
    return CheckPathResult(systemPath, statvfs(systemPath, &info)) ? u64{info.f_bavail} * info.f_frsize : 0;
}

bool HostFolderList(const char16_t * path, HostFolderProc proc, void * param) {
    char systemPath[SYSTEM_PATH_BYTES];
    if (!HostPathToSystem(systemPath, sizeof(systemPath), path)) return false;
    DIR * const directory = opendir(systemPath);
    if (!directory) return CheckPathResult(systemPath, FAILED);
    bool shouldContinue = true;
    while (const dirent * entry = shouldContinue ? readdir(directory) : nullptr) {
        HostFileInfo info;
        if (!std::strcmp(entry->d_name, ".") || !std::strcmp(entry->d_name, "..")) continue;
        // Skip entries that were deleted meanwhile.
        if (GetInfoAt(dirfd(directory), entry->d_name, &info)) shouldContinue = proc(info, param);
    }
    closedir(directory);
    // Also true if the procedure stopped the listing early.
    return true;
}

u32 HostFolderGetCurrent(char16_t * dest, u32 chars) {
    char systemPath[SYSTEM_PATH_BYTES];
    if (!getcwd(systemPath, sizeof(systemPath))) {
        // getcwd reports failure by a null pointer, so errno is converted with FAILED.
        CheckResult(FAILED);
        return 0;
    }
    return HostPathFromSystem(dest, chars, systemPath);
}

bool HostFolderSetCurrent(const char16_t * path) {
    char systemPath[SYSTEM_PATH_BYTES];
    return HostPathToSystem(systemPath, sizeof(systemPath), path) &&
           CheckPathResult(systemPath, chdir(systemPath));
}

u32 HostPathGetExecutable(char16_t * dest, u32 chars) {
    // Suffix of an executable that was replaced while it is running.
    static constexpr char DELETED_SUFFIX[] = " (deleted)";
    char systemPath[SYSTEM_PATH_BYTES];
    // readlink writes no terminator; one byte is kept free for it.
    const ssize_t length = readlink("/proc/self/exe", systemPath, sizeof(systemPath) - 1);
    if (!CheckResult(static_cast<int>(length))) return 0;
    systemPath[length] = 0;
    char * const suffix = systemPath + length - (sizeof(DELETED_SUFFIX) - 1);
    // "/opt/app (deleted)" has 18 characters and the suffix 10, so the path is cut at 8. The first
    // test keeps shorter paths from being compared at an address before the buffer.
    if (suffix > systemPath && !std::strcmp(suffix, DELETED_SUFFIX)) *suffix = 0;
    return HostPathFromSystem(dest, chars, systemPath);
}
