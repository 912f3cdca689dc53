/*
 * Reads and writes run asynchronously on reference-counted buffers, and everyone who opens the
 * same path shares one file object. Starting a request takes a reference to the buffer and to the
 * file under the manager lock. The completion callback OnIoNotify takes that lock again, makes the
 * buffer READY, calls OnIoComplete and drops both references. Waits therefore leave the lock, or
 * the callback could not finish.
 */
#include "base/archive/exeio.h"
#include "base/rtl/crc.h"
#include "base/rtl/str.h"

constinit CritSect s_exeLock;

// --- buffers ---

ExeBuffer * BufferCreate(u32 bytes) {
    ASSERT(bytes <= MAX_BUFFER_BYTES);
    auto * buffer = new (MemAlloc(sizeof(ExeBuffer) + bytes + BUFFER_PADDING_BYTES)) ExeBuffer;
    buffer->bytes = bytes;
    // Only the padding is cleared; the caller fills the rest. With 5 bytes of text, bytes 5 and 6
    // become zero and terminate it.
    MemZero(buffer->Data() + bytes, BUFFER_PADDING_BYTES);
    return buffer;
}

ExeBuffer * BufferCopy(const void * data, u32 bytes) {
    ExeBuffer * buffer = BufferCreate(bytes);
    MemCopy(buffer->Data(), data, bytes);
    return buffer;
}

void BufferRelease(ExeBuffer * buffer) {
    // fetch_sub returns the count before the subtraction, so 1 means that this was the last
    // reference.
    if (buffer && buffer->refs.fetch_sub(1, std::memory_order_acq_rel) == 1) MemFree(buffer);
}

void BufferReplace(ExeBuffer ** target, ExeBuffer * buffer) { BufferRelease(std::exchange(*target, buffer)); }

void ExeBufferUnlock(const void * data) {
    // The pointer must be exactly what Data() returned, since the header is found by stepping back
    // one ExeBuffer from it.
    BufferRelease(static_cast<ExeBuffer *>(const_cast<void *>(data)) - 1);
}

// --- limit on requests in flight ---

static u64 s_bytesInFlight;
static u32 s_maxBytesInFlight;

void ExeSetThrottle(u32 bytes) { s_maxBytesInFlight = bytes; }

void ExeThrottle() {
    // The size of the coming request is not counted, so the limit can be exceeded by one request:
    // at a limit of 100, a caller with 99 bytes in flight passes at once. The first pass sleeps 0
    // ms, later ones 1 ms, and the lock is held again whenever the condition is tested.
    for (u32 sleepMs = 0; s_maxBytesInFlight && s_bytesInFlight >= s_maxBytesInFlight; sleepMs = 1) {
        ExeUnlockGuard unlocked;
        ExeSleep(sleepMs);
    }
}

// --- requests ---

static void BeginBufferOp(ExeBuffer * buffer, BufferOp op, u32 bytes, ExeFileBase * owner) {
    // A buffer has one `op`, `owner` and `ioId`, hence room for one request at a time.
    ASSERT(buffer->op == BufferOp::READY);
    BufferAddRef(buffer);
    owner->AddRef();
    buffer->op = op;
    buffer->owner = owner;
    s_bytesInFlight += bytes;
}

static void EndBufferOp(ExeBuffer * buffer, u32 bytes, BufferStatus status) {
    // A failed read leaves an empty, terminated buffer. The padding guarantees room for the two
    // zeros even if the buffer was created with 0 bytes.
    if (status != BufferStatus::VALID) {
        buffer->status = status;
        buffer->bytes = buffer->extraBytes = 0;
        MemZero(buffer->Data(), BUFFER_PADDING_BYTES);
    }
    buffer->op = BufferOp::READY;
    buffer->owner = nullptr;
    s_bytesInFlight -= bytes;
    BufferRelease(buffer);
}

void ExeFileBase::Read(ExeBuffer * buffer, u64 offset) {
    BeginBufferOp(buffer, BufferOp::READING, buffer->bytes, this);
    // The completion needs the lock that the caller holds, so `ioId` is stored before the
    // operation can end.
    buffer->ioId = IoFileRead(m_file, buffer->Data(), offset, buffer->bytes, IO_NOTIFY, buffer);
}

void ExeFileBase::Write(ExeBuffer * buffer, u64 offset, u32 bytes) {
    ASSERT(bytes <= buffer->bytes);
    BeginBufferOp(buffer, BufferOp::WRITING, bytes, this);
    ++m_pendingWrites;
    buffer->ioId = IoFileWrite(m_file, buffer->Data(), offset, bytes, IO_NOTIFY, buffer);
}

void ExeFileBase::Flush(u64 size) {
    AddRef();
    m_lastNotificationId = IoFileFlush(m_file, IO_NOTIFY, size, this);
}

void ExeFileBase::PostMarker() {
    AddRef();
    // The notification arrives after all earlier requests have finished.
    m_lastNotificationId = IoFileNotify(m_file, true, this);
}

void ExeFileBase::WaitForRequest(u32 id) {
    // Read before the lock is left, because the wait must not touch this object while other
    // threads may change or release it.
    IoFile * const file = m_file;
    ExeUnlockGuard unlocked;
    IoWait(file, id, EXE_FOREVER);
}

// The caller needs its own reference, since the request's reference is dropped when reading ends.
// A buffer that is being written is not waited for.
void BufferWait(ExeBuffer * buffer) {
    while (buffer->op == BufferOp::READING) buffer->owner->WaitForRequest(buffer->ioId);
}

static BufferStatus CheckReadData(ExeBuffer * buffer, const IoFileRequest * request) {
    if (request->result != IO_SUCCESS) return BufferStatus::UNREADABLE;
    if (buffer->checkCrc && Crc32(0, buffer->Data(), buffer->bytes) != buffer->crc)
        return BufferStatus::CORRUPT;
    return BufferStatus::VALID;
}

void ExeFileBase::EndRequest(u32 operation, const IoFileRequest * request) {
    // Lowered before OnIoComplete, so that IsWriting tells there whether other writes remain.
    // Release comes last because it may delete this object.
    if (operation == NOTIFY_FILE_WRITE) --m_pendingWrites;
    OnIoComplete(operation, request->result == IO_SUCCESS);
    Release();
}

// `userData` is the buffer for reads and writes, and the file object for flushes and markers. The checksum is
// computed before taking the lock, since no other thread uses a buffer while its request is in flight.
void ExeFileBase::OnIoNotify(IoFile *, u32 operation, IoFileRequest * request, void **) {
    if (operation == NOTIFY_FILE_READ || operation == NOTIFY_FILE_WRITE) {
        auto * buffer = static_cast<ExeBuffer *>(request->userData);
        // A failed write leaves the buffer VALID, as its memory is still good; the owner learns of
        // the failure from OnIoComplete.
        const BufferStatus status =
            operation == NOTIFY_FILE_READ ? CheckReadData(buffer, request) : BufferStatus::VALID;
        ExeLockGuard lock;
        // Must be read first: EndBufferOp clears it and may free the buffer.
        ExeFileBase * owner = buffer->owner;
        EndBufferOp(buffer, request->bytes, status);
        owner->EndRequest(operation, request);
    } else {
        ExeLockGuard lock;
        static_cast<ExeFileBase *>(request->userData)->EndRequest(operation, request);
    }
}

// --- open files ---

using OpenFiles = THash<ExeFileBase, &ExeFileBase::m_link, &ExeFileBase::m_path>;

static OpenFiles & GetOpenFiles() {  // never destroyed: files may be closed during process exit
    static OpenFiles * files = new OpenFiles;
    return *files;
}

ExeFileBase::ExeFileBase(const OpenResult & openResult, FileKind kind)
    : m_path(StrDup(openResult.path)), m_file(openResult.file), m_openError(openResult.openError),
      m_time(openResult.time), m_kind(kind) {
    GetOpenFiles().Add(this);
}

ExeFileBase::~ExeFileBase() {
    // The path is the key in the table, so it is freed only after the removal.
    GetOpenFiles().Remove(this);
    IoFileClose(m_file, m_closeSize);
    MemFree(m_path);
}

bool ExeFileBase::IsOpen(const char16_t * path) { return GetOpenFiles().Find(path); }

bool ExeFileBase::FindOrOpen(const char16_t * path, u32 flags, FileKind kind, ExeFileBase ** found,
                             OpenResult * openResult, u32 * error) {
    *found = GetOpenFiles().Find(path);
    if (*found) {
        *error = FILE_SUCCESS;
        // A file that is open as one kind cannot be opened as the other. A writer who finds a
        // read-only object gets the error from its first opening.
        if ((*found)->m_kind != kind)
            *error = FILE_ERROR_SHARING;
        else if (flags & FILE_OPEN_WRITE)
            *error = (*found)->m_openError;
        // `*found` stays set here although no reference was added, so the caller must not release
        // it.
        if (*error) return false;
        (*found)->AddRef();
        return true;
    }
    u32 ioFlags = 0;
    if (flags & FILE_OPEN_WRITE)
        ioFlags = IO_OPEN_WRITE;
    else if (flags & FILE_OPEN_SHARED_READ)
        ioFlags = IO_OPEN_SHARED_READ;
    if (flags & FILE_OPEN_PRIVATE) ioFlags |= IO_OPEN_PRIVATE;
    openResult->path = path;
    openResult->file =
        IoFileOpen(path, OnIoNotify, error, ioFlags, nullptr, &openResult->size, &openResult->time);
    // A file may open and still report an error, which then only means that it is read-only.
    // Without a file, `*error` keeps the reason.
    openResult->openError = *error;
    if (openResult->file) *error = FILE_SUCCESS;
    return openResult->file;
}
