// exeio.h - buffers and open files, below archives and ordinary files alike. See exearchive.h.
//
// Every function needs the manager lock, but for those marked "any thread".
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

class ExeUnlockGuard {  // for a wait or long work; everything may have changed afterwards
public:
    ExeUnlockGuard() { CritSectLeave(&s_exeLock); }
    ~ExeUnlockGuard() { CritSectEnter(&s_exeLock); }
    ExeUnlockGuard(const ExeUnlockGuard &) = delete;
};

// --- objects kept alive by whoever uses them, operations in flight included ---

class ExeObject {
public:
    virtual ~ExeObject() = default;
    virtual void OnLastRelease() {}  // may take a reference, and so live on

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

enum class Content : u8 {
    SOUND,
    UNREADABLE,  // the disk did not give it
    CORRUPT,
};

struct alignas(16) ExeBuffer {  // its data follows, then BUFFER_ZEROS
    std::atomic<u32> refs = 1;
    u32 bytes = 0;
    u32 extraBytes = 0;  // the trailer's part of them
    u32 crc = 0;
    bool checkCrc = false;  // of what is read
    BufferOp op = BufferOp::READY;
    Content content = Content::SOUND;
    u32 ioId = 0;
    ExeFileBase * owner = nullptr;  // while an operation is in flight

    u8 * Data() { return reinterpret_cast<u8 *>(this + 1); }
};

constexpr u32 BUFFER_ZEROS = 2;  // they end narrow and wide text alike
constexpr u32 BUFFER_BYTES_MAX = MAX_ALLOC - 1 - sizeof(ExeBuffer) - BUFFER_ZEROS;

ExeBuffer * BufferCreate(u32 bytes);                   // any thread; at most BUFFER_BYTES_MAX
ExeBuffer * BufferCopy(const void * data, u32 bytes);  // any thread
void BufferRelease(ExeBuffer * buffer);                // any thread; null is ignored
inline void BufferAddRef(ExeBuffer * buffer) { buffer->refs.fetch_add(1, std::memory_order_relaxed); }
void BufferReplace(ExeBuffer ** held, ExeBuffer * buffer);  // takes over the reference on `buffer`
void BufferWait(ExeBuffer * buffer);                        // for its read; leaves the lock meanwhile

// --- the throttle of archive copies ---

void ExeSetThrottle(u32 bytes);  // of reads and writes in flight; 0: no limit
void ExeThrottle();              // waits, out of the lock, until there is room

// --- open files of the disk, one object for each ---

class ExeFileBase : public ExeObject {
public:
    struct Opened {  // what the system gave for a path that was not open
        const char16_t * path;
        IoFile * file;
        u32 openError;  // why it can only be read
        u64 size;
        u64 time;
    };
    ExeFileBase(const Opened & opened, bool isArchive);
    ~ExeFileBase() override;

    bool IsWritable() const { return m_openError == IO_SUCCESS; }
    IoFile * File() const { return m_file; }
    u64 Time() const { return m_time; }

    // Requests. Each keeps this object and its buffer alive, and ends in OnIoComplete.
    void Read(ExeBuffer * buffer, u64 offset);
    void Write(ExeBuffer * buffer, u64 offset, u32 bytes);
    void Flush(u64 size = IO_FILE_DONT_TRUNCATE);
    void Marker();
    bool IsWriting() const { return m_writes; }
    void Wait(u32 id);                                // leaves the lock meanwhile
    void WaitForLastNotice() { Wait(m_lastNotice); }  // the last flush or marker

    // The object open by that path, with a reference for the caller, or what makes a new one. False: neither.
    static bool Open(const char16_t * path, u32 flags, bool isArchive, ExeFileBase ** found, Opened * opened,
                     u32 * error);
    static bool IsOpen(const char16_t * path);

    THashLink m_link;
    char16_t * m_path;

protected:
    virtual void OnIoComplete(u32 operation, bool success) = 0;  // an IoFileOperation

    u64 m_closeSize = IO_FILE_DONT_TRUNCATE;  // cut to this when closed

private:
    static void OnIoNotify(IoFile * file, u32 operation, IoFileRequest * request, void ** fileUser);
    void EndRequest(u32 operation, const IoFileRequest * request);

    IoFile * m_file;
    u32 m_openError;
    u64 m_time;
    bool m_isArchive;
    u32 m_writes = 0;  // in flight
    u32 m_lastNotice = 0;
};

// --- for copies: streams as they are stored; these take the lock themselves ---

ExeBuffer * ExeArchiveReadStored(ExeArchive * archive, u32 fileId, u32 stream);  // null: absent or unreadable
bool ExeArchiveWriteStored(ExeArchive * archive, u32 fileId, u32 stream, ExeBuffer * stored);
