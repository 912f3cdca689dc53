// exeio.h - buffers and open files, shared by archives and ordinary files. See exearchive.h.
//
// All functions need the manager lock, except those marked "any thread".
#pragma once
#include "base/archive/exearchive.h"
#include "base/os/exe/ops.h"
#include "base/os/system/lock.h"
#include "base/rtl/hash.h"

extern CritSect s_exeLock;

class ExeLockGuard : public CritSectGuard {
public:
    ExeLockGuard() : CritSectGuard(&s_exeLock) {}
};

class ExeUnlockGuard {  // releases the lock for a wait or long work; check all state again afterwards
public:
    ExeUnlockGuard() { CritSectLeave(&s_exeLock); }
    ~ExeUnlockGuard() { CritSectEnter(&s_exeLock); }
    ExeUnlockGuard(const ExeUnlockGuard &) = delete;
};

// --- reference-counted objects; requests in flight also count as references ---

class ExeObject {
public:
    virtual ~ExeObject() = default;
    virtual void OnLastRelease() {}  // may add a reference to keep the object alive

    void AddRef() { ++m_refs; }

    void Release() {
        if (m_refs == 1) OnLastRelease();
        if (!--m_refs) delete this;
    }

private:
    u32 m_refs = 1;
};

class ExeFileBase;

// --- buffers ---

enum class BufferOp : u8 {
    READY,
    READING,
    WRITING,
};

enum class BufferStatus : u8 {
    VALID,
    UNREADABLE,  // the disk reported an error
    CORRUPT,
};

struct alignas(16) ExeBuffer {  // the data follows the struct, then BUFFER_PADDING_BYTES
    std::atomic<u32> refs = 1;
    u32 bytes = 0;
    u32 extraBytes = 0;  // size of the trailer, included in `bytes`
    u32 crc = 0;
    bool checkCrc = false;  // compare the data with `crc` after reading it
    BufferOp op = BufferOp::READY;
    BufferStatus status = BufferStatus::VALID;
    u32 ioId = 0;
    ExeFileBase * owner = nullptr;  // set while a request is in flight

    u8 * Data() { return reinterpret_cast<u8 *>(this + 1); }
};

constexpr u32 BUFFER_PADDING_BYTES = 2;  // terminate narrow and wide text
constexpr u32 MAX_BUFFER_BYTES = MAX_ALLOC - 1 - sizeof(ExeBuffer) - BUFFER_PADDING_BYTES;

ExeBuffer * BufferCreate(u32 bytes);                   // any thread; at most MAX_BUFFER_BYTES
ExeBuffer * BufferCopy(const void * data, u32 bytes);  // any thread
void BufferRelease(ExeBuffer * buffer);                // any thread; null is ignored
inline void BufferAddRef(ExeBuffer * buffer) { buffer->refs.fetch_add(1, std::memory_order_relaxed); }
void BufferReplace(ExeBuffer ** target, ExeBuffer * buffer);  // takes over the reference to `buffer`
void BufferWait(ExeBuffer * buffer);  // waits until it has been read; releases the lock meanwhile

// --- limit on requests in flight, for archive copies ---

void ExeSetThrottle(u32 bytes);  // maximum of bytes in flight; 0: no limit
void ExeThrottle();              // waits until the limit allows a new request; releases the lock meanwhile

// --- open files on disk; one object per file ---

class ExeFileBase : public ExeObject {
public:
    enum FileKind : bool {
        ORDINARY_FILE,
        ARCHIVE_FILE
    };
    struct OpenResult {  // result of opening a file that had no object yet
        const char16_t * path;
        IoFile * file;
        u32 openError;  // why it is read-only; IO_SUCCESS: it is writable
        u64 size;
        u64 time;
    };
    ExeFileBase(const OpenResult & openResult, FileKind kind);
    ~ExeFileBase() override;

    bool IsWritable() const { return m_openError == IO_SUCCESS; }
    IoFile * File() const { return m_file; }
    u64 Time() const { return m_time; }

    // Requests. Each keeps this object and its buffer alive, and calls OnIoComplete when done.
    void Read(ExeBuffer * buffer, u64 offset = 0);
    void Write(ExeBuffer * buffer, u64 offset, u32 bytes);
    void Flush(u64 size = IO_FILE_DONT_TRUNCATE);
    void PostMarker();
    bool IsWriting() const { return m_pendingWrites; }
    void WaitForRequest(u32 id);  // releases the lock meanwhile
    void WaitForLastNotification() {
        WaitForRequest(m_lastNotificationId);
    }  // waits for the last flush or marker

    // Returns the object if the path is already open, with a reference for the caller; else the data for creating
    // one. False: it could not be opened.
    static bool FindOrOpen(const char16_t * path, u32 flags, FileKind kind, ExeFileBase ** found,
                           OpenResult * openResult, u32 * error);
    static bool IsOpen(const char16_t * path);

    THashLink m_link;
    char16_t * m_path;

protected:
    virtual void OnIoComplete(u32 operation, bool success) = 0;  // operation: an IoFileOperation

    u64 m_closeSize = IO_FILE_DONT_TRUNCATE;  // length to which the file is truncated when it is closed

private:
    static void OnIoNotify(IoFile * file, u32 operation, IoFileRequest * request, void ** fileUser);
    void EndRequest(u32 operation, const IoFileRequest * request);

    IoFile * m_file;
    u32 m_openError;
    u64 m_time;
    FileKind m_kind;
    u32 m_pendingWrites = 0;
    u32 m_lastNotificationId = 0;
};

// --- for copying: streams in their stored form; these functions take the lock themselves ---

// Null: missing or unreadable.
ExeBuffer * ExeArchiveReadStored(ExeArchive * archive, u32 fileId, u32 stream);
bool ExeArchiveWriteStored(ExeArchive * archive, u32 fileId, u32 stream, ExeBuffer * stored);
