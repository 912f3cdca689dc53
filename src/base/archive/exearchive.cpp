#include "base/archive/exestored.h"
#include "base/archive/exewritebatch.h"
#include "base/os/exe/exetimer.h"
#include "base/rtl/bitarray.h"
#include "base/rtl/crc.h"
#include "base/rtl/log.h"

struct ExeStream : ExeObject {
    ExeStream(ExeArchive * archive, u32 entry, u32 fileId, u32 stream);
    ~ExeStream() override;

    ExeArchive * archive;
    u32 entry;  // index in the store; 0: the stream was deleted or lost, but its readers keep the content
    u32 fileId;
    u32 stream;
    ExeBuffer * buffer = nullptr;
    THashLink link;
};

class ExeArchive : public ExeFileBase {
public:
    explicit ExeArchive(const OpenResult & openedStream) : ExeFileBase(openedStream, ARCHIVE_FILE) {}
    ~ExeArchive() override;
    bool OpenStore(u64 fileSize, bool writable, FileProgressProc progress);
    void OnIoComplete(u32 operation, bool success) override;
    void OnLastRelease() override;

    TLink m_openLink;
    ArchiveStore * m_store = nullptr;
    ExeBuffer * m_activeBuffer = nullptr;  // the buffer that ArchiveWriteStream is writing
    ExeWriteBatch m_writeBatch{this};
    BitArray m_unwrittenEntries;  // entries whose streams may not have been written to the file yet
    bool m_checkOnCorrupt = false;
    bool m_modified = false;
    u32 m_failedMs = 0;  // time of the last failed request or retry
    u32 m_rollbackCount = 0;
    THash<ExeStream, &ExeStream::link, &ExeStream::entry> m_streams;
};

// --- callbacks for the store ---

static ExeArchive * ToArchive(void * userData) { return static_cast<ExeArchive *>(userData); }

static void OnStoreFlush(void * userData) {
    ToArchive(userData)->m_writeBatch.Post();
    ToArchive(userData)->Flush();
}

static void OnStoreMarker(void * userData) { ToArchive(userData)->PostMarker(); }

// The header is rewritten in place, so it is never batched. While the archive opens, there is no store yet, and
// little to write.
static bool IsBatched(const ExeArchive * archive, u64 offset, u32 bytes) {
    return archive->m_store && offset >= HEADER_SIZE && bytes <= ExeWriteBatch::MAX_WRITE_BYTES;
}

// Large streams are written directly from their buffers. The store's tables may change before they are written, so
// they are copied.
static void OnStoreWrite(void * userData, u64 offset, const void * data, u32 bytes) {
    ExeArchive * archive = ToArchive(userData);
    if (IsBatched(archive, offset, bytes))
        return archive->m_writeBatch.Write(offset, data, bytes, archive->m_store->header.blockSize);
    if (archive->m_activeBuffer && archive->m_activeBuffer->Data() == data)
        return archive->Write(archive->m_activeBuffer, offset, bytes);
    ExeBuffer * copy = BufferCopy(data, bytes);
    archive->Write(copy, offset, bytes);
    BufferRelease(copy);
}

// One timer serves all archives, so a delay may be shorter than this.
constexpr i32 COMMIT_DELAY_MS = 1000;
static ExeTimer * s_commitDelayTimer;
static bool s_isShuttingDown;  // the process is shutting down: commits are not delayed any more

using ArchiveList = TList<ExeArchive, &ExeArchive::m_openLink>;

static ArchiveList & GetOpenArchives() {  // never destroyed: archives may close during process exit
    static auto * archives = new ArchiveList;
    return *archives;
}

static i32 OnCommitDelayTimer(void *) {
    ExeLockGuard lock;
    bool isDelayed = false;
    for (ExeArchive * archive : GetOpenArchives()) {
        if (archive->m_store->commitDelayed) ArchiveOnCommitDelayEnd(archive->m_store);
        isDelayed |= archive->m_store->commitDelayed;  // true again if that has started a commit
    }
    return isDelayed ? COMMIT_DELAY_MS : TIMER_NEVER;
}

// Archives that are still open when the worker threads end also save their last changes.
static void CommitAtShutdown() {
    ExeTimer * timer;
    {
        ExeLockGuard lock;
        s_isShuttingDown = true;
        timer = std::exchange(s_commitDelayTimer, nullptr);
    }
    if (timer) ExeTimerDestroy(timer, TIMER_WAIT);
    ExeLockGuard lock;
    for (ExeArchive * archive : GetOpenArchives()) {
        ArchiveSetAutoCommit(archive->m_store, true);
        ArchiveOnCommitDelayEnd(archive->m_store);
    }
}

static void OnStoreDelayCommits(void *) {
    if (s_isShuttingDown) return;
    if (s_commitDelayTimer) return ExeTimerSet(s_commitDelayTimer, COMMIT_DELAY_MS, TIMER_ONLY_EARLIER);
    ExeTimerCreate(&s_commitDelayTimer, OnCommitDelayTimer, COMMIT_DELAY_MS);
}

static bool OnStoreReadNow(void * userData, u64 offset, void * data, u32 bytes) {
    return IoFileRead(ToArchive(userData)->File(), data, offset, bytes, IO_SYNCHRONOUS, nullptr);
}

static bool OnStoreWriteNow(void * userData, u64 offset, const void * data, u32 bytes) {
    return IoFileWrite(ToArchive(userData)->File(), data, offset, bytes, IO_SYNCHRONOUS, nullptr);
}

static bool OnStoreFlushNow(void * userData, u64 size) {
    static_assert(ARCHIVE_KEEP_SIZE == IO_FILE_DONT_TRUNCATE);
    return IoFileFlush(ToArchive(userData)->File(), IO_SYNCHRONOUS, size, nullptr);
}

// --- archives ---

bool ExeArchive::OpenStore(u64 fileSize, bool writable, FileProgressProc progress) {
    ExeIoSetShutdownProc(CommitAtShutdown);
    ArchiveCallbacks io = {.readNow = OnStoreReadNow, .progress = progress};
    if (IsWritable()) {
        io.flush = OnStoreFlush;
        io.marker = OnStoreMarker;
        io.write = OnStoreWrite;
        io.delayCommits = OnStoreDelayCommits;
        io.writeNow = OnStoreWriteNow;
        io.flushNow = OnStoreFlushNow;
    }
    m_checkOnCorrupt = writable;
    m_store = ArchiveStoreOpen(fileSize, writable, io, this);
    if (m_store) GetOpenArchives().LinkTail(this);
    return m_store;
}

ExeArchive::~ExeArchive() {
    if (!m_store) return;
    const bool needsTruncation = m_modified && !m_store->failed;
    const u64 end = ArchiveStoreClose(m_store);
    if (needsTruncation) m_closeSize = end;
    m_openLink.Unlink();
    // The timer's thread may end next, and requires that no timer exists any more.
    if (s_commitDelayTimer && GetOpenArchives().IsEmpty())
        ExeTimerDestroy(std::exchange(s_commitDelayTimer, nullptr));
}

void ExeArchive::OnIoComplete(u32 operation, bool success) {
    if (!IsWriting() && m_writeBatch.IsEmpty()) m_unwrittenEntries.Clear();
    if (!success) m_failedMs = ExeTimeGetMs();
    if (operation == NOTIFY_FILE_WRITE && !success) ArchiveOnFailure(m_store);
    if (operation == IO_FILE_FLUSH) ArchiveOnIoComplete(m_store, ARCHIVE_IO_FLUSH, success);
    if (operation == IO_FILE_MARKER) ArchiveOnIoComplete(m_store, ARCHIVE_IO_MARKER, success);
}

// Commits pending changes first. The flush of that commit keeps the archive alive until it is done.
void ExeArchive::OnLastRelease() {
    if (m_store) ArchiveCommitPending(m_store);
}

ExeArchive * ExeArchiveOpen(const char16_t * fullPath, u32 flags, u32 * error, FileProgressProc progress) {
    ExeLockGuard lock;
    ExeFileBase * openFile;
    ExeFileBase::OpenResult openResult;
    const bool isWritable = flags & FILE_OPEN_WRITE;
    if (!ExeFileBase::FindOrOpen(fullPath, flags, ExeFileBase::ARCHIVE_FILE, &openFile, &openResult, error))
        return nullptr;
    if (openFile) {
        auto * archive = static_cast<ExeArchive *>(openFile);
        archive->m_checkOnCorrupt |= isWritable;
        return archive;
    }
    auto * archive = new ExeArchive(openResult);
    if (archive->OpenStore(openResult.size, isWritable, progress)) return archive;
    archive->Release();
    *error = FILE_ERROR_BAD_CONTENT;
    return nullptr;
}

void ExeArchiveAddRef(ExeArchive * archive) {
    ExeLockGuard lock;
    archive->AddRef();
}

void ExeArchiveRelease(ExeArchive * archive) {
    ExeLockGuard lock;
    archive->Release();
}

u64 ExeArchiveGetTime(ExeArchive * archive) { return archive->Time(); }
bool ExeArchiveIsWritable(ExeArchive * archive) { return archive->IsWritable(); }

bool ExeArchiveStreamExists(ExeArchive * archive, u32 fileId, u32 stream) {
    ExeLockGuard lock;
    return ArchiveFindStream(archive->m_store, fileId, stream);
}

bool ExeArchiveGetFileIdRange(ExeArchive * archive, u32 fileId, u32 * lowest, u32 * highest) {
    ExeLockGuard lock;
    return ArchiveGetFileIdRange(archive->m_store, fileId, lowest, highest);
}

void ExeArchiveList(ExeArchive * archive, TArray<ArchiveListRecord> * records) {
    ExeLockGuard lock;
    ArchiveListFiles(archive->m_store, records);
}

void ExeArchiveListIds(ExeArchive * archive, TArray<DirRecord> * ids) {
    ExeLockGuard lock;
    ArchiveListIds(archive->m_store, ids);
}

// The store will reuse freed entries for other streams.
static void DetachStreams(ExeArchive * archive, const TArray<u32> & freedEntries) {
    for (const u32 entry : freedEntries) {
        ExeStream * stream = archive->m_streams.Find(entry);
        if (!stream) continue;
        archive->m_streams.Remove(stream);
        stream->entry = 0;
    }
}

// Readers keep the content that they have loaded, but the store may no longer contain it after a rollback.
static void DetachAllStreams(ExeArchive * archive) {
    while (ExeStream * stream = archive->m_streams.Head()) {
        archive->m_streams.Remove(stream);
        stream->entry = 0;
    }
}

// Called before each change. After a failure, retries every few seconds, when no request is in flight. If the disk
// works again, rolls the archive back to the last commit.
static bool EnsureWritable(ExeArchive * archive) {
    constexpr u32 RETRY_INTERVAL_MS = 2000;
    ArchiveStore * store = archive->m_store;
    if (!archive->IsWritable()) return false;
    if (!store->failed) return true;
    const bool hasPendingIo = archive->IsWriting() || store->pendingFlushes || store->isMarkerPending;
    if (hasPendingIo || ExeTimeGetMs() - archive->m_failedMs < RETRY_INTERVAL_MS) return false;
    archive->m_failedMs = ExeTimeGetMs();
    if (!ArchiveRollBack(store)) return false;
    archive->m_writeBatch.Discard();
    archive->m_unwrittenEntries.Clear();
    DetachAllStreams(archive);
    ++archive->m_rollbackCount;
    IoResetDiskFullWarning();
    return true;
}

bool ExeArchiveIsWriteBlocked(ExeArchive * archive) {
    ExeLockGuard lock;
    return !EnsureWritable(archive);
}

u32 ExeArchiveGetRollbackCount(ExeArchive * archive) {
    ExeLockGuard lock;
    return archive->m_rollbackCount;
}

bool ExeArchiveLink(ExeArchive * archive, u32 linkId, u32 fileId) {
    ExeLockGuard lock;
    if (!EnsureWritable(archive)) return false;
    TArray<u32> freedEntries;
    archive->m_modified = true;
    const bool isLinked = ArchiveLinkFile(archive->m_store, linkId, fileId, &freedEntries);
    DetachStreams(archive, freedEntries);
    return isLinked;
}

bool ExeArchiveDelete(ExeArchive * archive, u32 fileId) {
    ExeLockGuard lock;
    if (!EnsureWritable(archive)) return false;
    TArray<u32> freedEntries;
    archive->m_modified = true;
    const bool isDeleted = ArchiveDeleteFile(archive->m_store, fileId, &freedEntries);
    DetachStreams(archive, freedEntries);
    return isDeleted;
}

void ExeArchiveSetAutoCommit(ExeArchive * archive, bool isEnabled) {
    ExeLockGuard lock;
    ArchiveSetAutoCommit(archive->m_store, isEnabled);
}

// Waits only for changes made before the call, not for those that other threads make meanwhile.
bool ExeArchiveCommit(ExeArchive * archive) {
    ExeLockGuard lock;
    ArchiveStore * store = archive->m_store;
    // Waits for the commit in flight, and for one more if there are newer changes.
    const u32 targetCommits = store->durableCommits + (store->state != STATE_READY) + store->dirty;
    while (!store->failed && static_cast<i32>(store->durableCommits - targetCommits) < 0) {
        ArchiveCommitPending(store);
        archive->WaitForLastNotification();
    }
    return !store->failed;
}

// --- streams ---

ExeStream::ExeStream(ExeArchive * archive, u32 entry, u32 fileId, u32 stream)
    : archive(archive), entry(entry), fileId(fileId), stream(stream) {
    archive->AddRef();
    archive->m_streams.Add(this);
}

ExeStream::~ExeStream() {
    if (entry) archive->m_streams.Remove(this);
    BufferRelease(buffer);
    archive->Release();
}

static ExeBuffer * CreateStoredBuffer(const ArchiveStreamInfo & info) {
    ExeBuffer * buffer = BufferCreate(info.bytes);
    buffer->extraBytes = info.extraBytes;
    buffer->crc = info.crc;
    buffer->checkCrc = true;
    return buffer;
}

static void StartReadingStream(ExeStream * stream) {
    const ArchiveStreamInfo info = ArchiveGetStreamInfo(stream->archive->m_store, stream->entry);
    if (info.bytes > MAX_BUFFER_BYTES) {
        stream->buffer = BufferCreateCorrupt();
        return;
    }
    stream->buffer = CreateStoredBuffer(info);
    if (!info.bytes) return;
    if (stream->archive->m_unwrittenEntries.Test(stream->entry)) stream->archive->m_writeBatch.Post();
    stream->archive->Read(stream->buffer, info.offset);
}

static bool ReadCached(IoFile * file, const ArchiveStreamInfo & info, u8 * data) {
    return IoFileRead(file, data, info.offset, info.bytes, IO_ONLY_IF_CACHED, nullptr) &&
           Crc32(0, data, info.bytes) == info.crc;
}

// A stream that is open already has its content, and one whose write is pending has other data in the file.
static bool CanReadImmediately(const ExeArchive * archive, u32 entry) {
    return entry && !archive->m_streams.Find(entry) && !archive->m_unwrittenEntries.Test(entry);
}

// Reads a stream synchronously if the operating system has it in its cache, which avoids waking a worker thread.
// False: it must be read asynchronously, which also reports errors.
static bool TryOpenCached(ExeArchive * archive, u32 fileId, u32 stream, ExeStream ** openedStream) {
    constexpr u32 MAX_BYTES = 1 << 20;  // larger ones would block the caller for too long
    const ArchiveStore * store = archive->m_store;
    const u32 entry = ArchiveFindStream(store, fileId, stream);
    if (!CanReadImmediately(archive, entry)) return false;
    const ArchiveStreamInfo info = ArchiveGetStreamInfo(store, entry);
    if (!info.bytes || info.bytes > MAX_BYTES) return false;
    ExeBuffer * buffer;
    bool isIntact;
    {
        ExeUnlockGuard unlocked;
        buffer = CreateStoredBuffer(info);
        isIntact = ReadCached(archive->File(), info, buffer->Data());
    }
    const bool isUnchanged = ArchiveFindStream(store, fileId, stream) == entry &&
                             CanReadImmediately(archive, entry) && ArchiveGetStreamInfo(store, entry) == info;
    if (!isIntact || !isUnchanged) {
        BufferRelease(buffer);
        return false;
    }
    *openedStream = new ExeStream(archive, entry, fileId, stream);
    (*openedStream)->buffer = buffer;
    return true;
}

bool ExeArchiveOpenStream(ExeArchive * archive, u32 fileId, u32 stream, u32 flags,
                          ExeStream ** openedStream) {
    ASSERT(!*openedStream);
    ExeLockGuard lock;
    if (flags & FILE_OPEN_READ) ExeThrottle();
    if ((flags & FILE_OPEN_READ) && TryOpenCached(archive, fileId, stream, openedStream)) return true;
    const u32 entry = ArchiveFindStream(archive->m_store, fileId, stream);
    if (!entry) return flags & FILE_OPEN_WRITE;  // the first write creates the stream
    if (!(flags & FILE_OPEN_READ)) return true;
    if (ExeStream * openStream = archive->m_streams.Find(entry)) {
        openStream->AddRef();
        *openedStream = openStream;
    } else {
        *openedStream = new ExeStream(archive, entry, fileId, stream);
        StartReadingStream(*openedStream);
    }
    return true;
}

void ExeArchiveCloseStream(ExeStream ** openedStream) {
    if (!*openedStream) return;
    ExeLockGuard lock;
    std::exchange(*openedStream, nullptr)->Release();
}

bool ExeArchiveIsLoaded(ExeStream * stream) {
    ExeLockGuard lock;
    if (!stream->entry)
        LogMsgAt(LOG_ERROR, __FILE__, __LINE__, "File 0x%x stream 0x%x deleted while open for reading",
                 stream->fileId, stream->stream);
    return stream->buffer->op != BufferOp::READING;
}

bool ExeArchiveIsDeleted(ExeStream * stream) {
    ExeLockGuard lock;
    return !stream->entry;
}

// --- reading ---

static void ReportBadContent(const ExeStream * stream, BufferStatus status) {
    if (status == BufferStatus::UNREADABLE) {
        LogMsgAt(LOG_ERROR, __FILE__, __LINE__, "File 0x%x stream 0x%x cannot be read", stream->fileId,
                 stream->stream);
        return;
    }
    LogMsgAt(LOG_ERROR, __FILE__, __LINE__, "File 0x%x stream 0x%x is corrupt", stream->fileId,
             stream->stream);
    if (stream->archive->m_checkOnCorrupt) ArchiveRequestCheck(stream->archive->m_store);
}

// Two threads may unpack the same stream at the same time; the first result is used for both. If a stream with a
// correct checksum cannot be unpacked, it was stored that way: a check would not find it, and would be repeated at
// every start. So the stream is invalidated.
static void UnpackStream(ExeStream * stream, ExeBuffer * stored) {
    ExeBuffer * content;
    {
        ExeUnlockGuard unlocked;
        content = BufferUnpack(stored);
    }
    if (stream->buffer != stored) return BufferRelease(content);
    BufferReplace(&stream->buffer, content);
    const ExeArchive * archive = stream->archive;
    if (content->status == BufferStatus::CORRUPT && stream->entry && archive->m_checkOnCorrupt)
        ArchiveInvalidateStream(archive->m_store, stream->entry);
}

const void * ExeArchiveLock(ExeStream * stream, u32 * bytes, bool * isDamaged) {
    ASSERT(stream);
    ExeLockGuard lock;
    for (;;) {
        ExeBuffer * buffer = stream->buffer;
        BufferAddRef(buffer);
        BufferWait(buffer);
        if (stream->buffer == buffer && !buffer->extraBytes) {
            if (buffer->status != BufferStatus::VALID) ReportBadContent(stream, buffer->status);
            if (isDamaged) *isDamaged = buffer->status != BufferStatus::VALID;
            *bytes = buffer->bytes;
            return buffer->Data();
        }
        if (stream->buffer == buffer) UnpackStream(stream, buffer);
        BufferRelease(buffer);
    }
}

// --- writing ---

// Takes over the caller's reference to the buffer. Call it without the lock.
static bool StoreStream(ExeArchive * archive, u32 fileId, u32 stream, ExeBuffer * buffer,
                        ExeStream ** openedStream) {
    const u32 crc = Crc32(0, buffer->Data(), buffer->bytes);
    ExeLockGuard lock;
    ExeThrottle();
    u32 entry = 0;
    if (EnsureWritable(archive)) {
        archive->m_modified = true;
        archive->m_activeBuffer = buffer;
        entry = ArchiveWriteStream(archive->m_store, fileId, stream, buffer->Data(), buffer->bytes,
                                   buffer->extraBytes, crc);
        archive->m_activeBuffer = nullptr;
    }
    if (!entry) {
        BufferRelease(buffer);
        return false;
    }
    archive->m_unwrittenEntries.Set(entry);
    ExeStream * writtenStream = archive->m_streams.Find(entry);
    if (writtenStream)
        writtenStream->AddRef();
    else
        writtenStream = new ExeStream(archive, entry, fileId, stream);
    BufferReplace(&writtenStream->buffer, buffer);
    ExeArchiveCloseStream(openedStream);  // a different stream if the file was deleted and created again
    *openedStream = writtenStream;
    archive->m_writeBatch.WaitForFreeChunk();
    return true;
}

bool ExeArchiveWrite(ExeArchive * archive, u32 fileId, u32 stream, const void * data, u32 bytes, u32 flags,
                     ExeStream ** openedStream) {
    ExeBuffer * buffer = flags & EXE_WRITE_RAW ? BufferCopy(data, bytes) : BufferPack(data, bytes);
    return StoreStream(archive, fileId, stream, buffer, openedStream);
}

// --- copying stored streams ---

ExeBuffer * ExeArchiveReadStored(ExeArchive * archive, u32 fileId, u32 stream) {
    ExeStream * openedStream = nullptr;
    if (!ExeArchiveOpenStream(archive, fileId, stream, FILE_OPEN_READ, &openedStream)) return nullptr;
    ExeBuffer * buffer;
    {
        ExeLockGuard lock;
        buffer = openedStream->buffer;
        BufferAddRef(buffer);
        BufferWait(buffer);
    }
    ExeArchiveCloseStream(&openedStream);
    if (buffer->status == BufferStatus::VALID && buffer->extraBytes <= buffer->bytes) return buffer;
    BufferRelease(buffer);
    return nullptr;
}

bool ExeArchiveWriteStored(ExeArchive * archive, u32 fileId, u32 stream, ExeBuffer * stored) {
    ExeBuffer * buffer = BufferCopy(stored->Data(), stored->bytes);
    buffer->extraBytes = stored->extraBytes;
    ExeStream * openedStream = nullptr;
    const bool isWritten = StoreStream(archive, fileId, stream, buffer, &openedStream);
    ExeArchiveCloseStream(&openedStream);
    return isWritten;
}

bool ExeArchiveCopyStream(ExeArchive * archive, u32 fileId, u32 stream, u32 sourceId, u32 sourceStream) {
    ExeBuffer * stored = ExeArchiveReadStored(archive, sourceId, sourceStream);
    const bool isCopied = stored && ExeArchiveWriteStored(archive, fileId, stream, stored);
    BufferRelease(stored);
    return isCopied;
}
