#include "base/os/exe/fileio.h"
#include "base/os/exe/error.h"
#include "base/os/exe/exethread.h"
#include "base/os/exe/worker.h"
#include "base/rtl/log.h"
#include "base/rtl/mem.h"
#include "host/system/file.h"
#include <new>

// `host` is closed when the owner has closed the file and all requests were performed, but before the last
// notification. So that notification can open the same file again.
struct IoFile : WorkQueue {
    HostFile * host;
    std::atomic<u32> hostReferences;
    IoFileNotifyProc notifyProc;
    void * userData;
    u64 closeSize;  // length to which the file is truncated when closed; IO_FILE_DONT_TRUNCATE: unchanged
    std::atomic<u32> writeError;  // the first write error since the last flush
};

struct IoFileItem : WorkItem {
    u32 operation;
    bool mustNotify;
    IoFileRequest request;
};

// Avoids repeating the message until there was free space again.
static std::atomic_flag s_isDiskFullReported;

static void ReportDiskFull() {
    if (!s_isDiskFullReported.test_and_set()) ErrorShowMessage("Error", "Disk full!");
}
void IoResetDiskFullWarning() { s_isDiskFullReported.clear(); }

u32 ExeErrorFromWin32() {
    switch (const u32 error = HostError()) {
    case 0: return IO_SUCCESS;
    case HOST_ERROR_FILE_NOT_FOUND: return IO_ERROR_NOT_FOUND;
    case HOST_ERROR_PATH_NOT_FOUND:
    case HOST_ERROR_BAD_NET_PATH:
    case HOST_ERROR_BAD_NET_NAME:
    case HOST_ERROR_INVALID_NAME:
    case HOST_ERROR_NETWORK_UNREACHABLE:
    case HOST_ERROR_HOST_UNREACHABLE:
    case HOST_ERROR_DOMAIN: return IO_ERROR_BAD_PATH;
    case HOST_ERROR_ACCESS_DENIED:
    case HOST_ERROR_FILE_EXISTS:
    case HOST_ERROR_ALREADY_EXISTS: return IO_ERROR_ACCESS;
    case HOST_ERROR_SHARING_VIOLATION: return IO_ERROR_SHARING;
    case HOST_ERROR_DISK_FULL: ReportDiskFull(); return IO_ERROR_BAD_PATH;
    default: LogMsg(LOG_NOTICE, "Unexpected Win32 error [%#x]", error); return IO_ERROR_BAD_PATH;
    }
}

// --- performing requests ---

static u32 ReadNow(IoFile * file, u64 offset, void * buffer, u32 bytes) {
    const usize bytesRead = HostFileRead(file->host, offset, buffer, bytes);
    if (bytesRead == bytes) return IO_SUCCESS;
    MemZero(static_cast<u8 *>(buffer) + bytesRead, bytes - bytesRead);
    return ExeErrorFromWin32();
}

static u32 WriteNow(IoFile * file, u64 offset, const void * buffer, u32 bytes) {
    if (HostFileWrite(file->host, offset, buffer, bytes)) return IO_SUCCESS;
    const u32 hostError = HostError();
    const u32 error = ExeErrorFromWin32();
    u32 expectedError = IO_SUCCESS;
    if (file->writeError.compare_exchange_strong(expectedError, error))
        LogMsg(LOG_ERROR, "Writing %u bytes at %llu failed [%#x]", bytes, offset, hostError);
    return error;
}

// Sets the size and flushes even after a write error, to save as much as possible. Returns the earliest error.
static u32 FlushNow(IoFile * file, u64 size) {
    const u32 sizeError =
        size == IO_FILE_DONT_TRUNCATE || HostFileSetSize(file->host, size) ? IO_SUCCESS : ExeErrorFromWin32();
    const u32 flushError = HostFileFlush(file->host) ? IO_SUCCESS : ExeErrorFromWin32();
    const u32 writeError = file->writeError.exchange(IO_SUCCESS);
    return writeError ? writeError : sizeError ? sizeError : flushError;
}

static u32 PerformNow(IoFile * file, const IoFileItem & item) {
    const IoFileRequest & request = item.request;
    switch (item.operation) {
    case IO_FILE_FLUSH: return FlushNow(file, request.size);
    case NOTIFY_FILE_READ: return ReadNow(file, request.offset, request.buffer, request.bytes);
    case IO_FILE_MARKER: return IO_SUCCESS;
    case NOTIFY_FILE_WRITE: return WriteNow(file, request.offset, request.buffer, request.bytes);
    default: ASSERT_NO_CASE(item.operation);
    }
}

static void ReleaseHostFile(IoFile * file) {
    if (--file->hostReferences) return;
    if (file->closeSize != IO_FILE_DONT_TRUNCATE && !HostFileSetSize(file->host, file->closeSize))
        LogMsg(LOG_ERROR, "A file keeps its size when closed [%#x]", HostError());
    HostFileClose(file->host);
}

static void FilePerform(WorkQueue * queue, WorkItem * workItem) {
    IoFile * const file = static_cast<IoFile *>(queue);
    IoFileItem * const item = static_cast<IoFileItem *>(workItem);
    item->request.result = PerformNow(file, *item);
    ReleaseHostFile(file);
}

static void FileNotify(WorkQueue * queue, WorkItem * workItem) {
    IoFile * const file = static_cast<IoFile *>(queue);
    IoFileItem * const item = static_cast<IoFileItem *>(workItem);
    if (!item->mustNotify) return;
    item->request.id = item->id;
    const ExeNoWaitScope scope;
    file->notifyProc(file, item->operation, &item->request, &file->userData);
}

static void FileDestroy(WorkQueue * queue) { delete static_cast<IoFile *>(queue); }

// --- opening ---

static IoFile * WrapHostFile(HostFile * host, IoFileNotifyProc notifyProc, u32 * error, void * userData,
                             u64 * size, u64 * time) {
    if (!HostFileIsRegular(host)) {
        *error = IO_ERROR_NOT_FOUND;
        HostFileClose(host);
        return nullptr;
    }
    if ((size && !HostFileGetSize(host, size)) || (time && !HostFileGetTime(host, time))) {
        *error = ExeErrorFromWin32();
        HostFileClose(host);
        return nullptr;
    }
    IoFile * const file = new IoFile{};
    file->perform = FilePerform;
    file->notify = FileNotify;
    file->destroy = FileDestroy;
    file->host = host;
    file->hostReferences = 1;
    file->notifyProc = notifyProc;
    file->userData = userData;
    file->closeSize = IO_FILE_DONT_TRUNCATE;
    return file;
}

IoFile * FileIoOpenAs(const char16_t * path, IoFileNotifyProc notifyProc, u32 * error, u32 hostFlags,
                      void * userData, u64 * size, u64 * time) {
    HostFile * const host = HostFileOpen(path, hostFlags);
    *error = host ? IO_SUCCESS : ExeErrorFromWin32();
    return host ? WrapHostFile(host, notifyProc, error, userData, size, time) : nullptr;
}

IoFile * FileIoOpen(const char16_t * path, IoFileNotifyProc notifyProc, u32 * error, u32 flags,
                    void * userData, u64 * size, u64 * time) {
    ASSERT(!(flags & IO_OPEN_WRITE) || !(flags & IO_OPEN_SHARED_READ));
    HostFile * host = nullptr;
    *error = IO_ERROR_SHARING;
    if (!(flags & IO_OPEN_SHARED_READ)) {
        const bool mayCreate = (flags & (IO_OPEN_WRITE | IO_OPEN_EXISTING)) == IO_OPEN_WRITE;
        host = HostFileOpen(path, HOST_FILE_READ | HOST_FILE_WRITE | (mayCreate ? HOST_FILE_CREATE : 0) |
                                      (flags & IO_OPEN_PRIVATE ? HOST_FILE_PRIVATE : 0));
        *error = host ? IO_SUCCESS : ExeErrorFromWin32();
    }
    if (!host && !(flags & IO_OPEN_WRITE)) {
        host = HostFileOpen(path, HOST_FILE_READ | HOST_FILE_SHARE_READ);
        if (!host) *error = ExeErrorFromWin32();
    }
    return host ? WrapHostFile(host, notifyProc, error, userData, size, time) : nullptr;
}

void FileIoClose(IoFile * file, u64 size) {
    file->closeSize = size;
    ReleaseHostFile(file);
    WorkRelease(file);
}

// --- requests ---

static u32 PostRequest(IoFile * file, u32 operation, bool notify, const IoFileRequest & request) {
    IoFileItem * const item = new (MemAlloc(sizeof(IoFileItem))) IoFileItem{};
    item->isSlow = operation == IO_FILE_FLUSH && request.size == IO_FILE_DONT_TRUNCATE;
    item->isShared = item->isSlow || operation == NOTIFY_FILE_READ;
    item->operation = operation;
    item->mustNotify = notify;
    item->request = request;
    ++file->hostReferences;
    return WorkPost(file, item);
}

u32 FileIoRead(IoFile * file, u64 offset, void * buffer, u32 bytes, u32 flags, void * userData) {
    // Reads from the cache and synchronous reads return whether they succeeded, all others their request id.
    if (flags & IO_ONLY_IF_CACHED) return HostFileReadCached(file->host, offset, buffer, bytes);
    if (flags & IO_SYNCHRONOUS) return ReadNow(file, offset, buffer, bytes) == IO_SUCCESS;
    return PostRequest(file, NOTIFY_FILE_READ, (flags & IO_NOTIFY) != 0,
                       {.userData = userData, .offset = offset, .buffer = buffer, .bytes = bytes});
}

u32 FileIoWrite(IoFile * file, u64 offset, const void * buffer, u32 bytes, u32 flags, void * userData) {
    // A synchronous write returns whether it succeeded, all others their request id.
    if (flags & IO_SYNCHRONOUS) return WriteNow(file, offset, buffer, bytes) == IO_SUCCESS;
    return PostRequest(
        file, NOTIFY_FILE_WRITE, (flags & IO_NOTIFY) != 0,
        {.userData = userData, .offset = offset, .buffer = const_cast<void *>(buffer), .bytes = bytes});
}

u32 FileIoFlush(IoFile * file, u64 size, u32 flags, void * userData) {
    if (flags & IO_SYNCHRONOUS) return FlushNow(file, size) == IO_SUCCESS;
    return PostRequest(file, IO_FILE_FLUSH, (flags & IO_NOTIFY) != 0, {.userData = userData, .size = size});
}

u32 FileIoNotify(IoFile * file, bool notify, void * userData) {
    return PostRequest(file, IO_FILE_MARKER, notify, {.userData = userData});
}

bool FileIoSetTime(IoFile * file, u64 time) { return HostFileSetTime(file->host, time); }
