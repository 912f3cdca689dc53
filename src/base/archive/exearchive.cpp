#include "base/archive/exegather.h"
#include "base/archive/exestored.h"
#include "base/os/exe/exetimer.h"
#include "base/rtl/bitarray.h"
#include "base/rtl/crc.h"
#include "base/rtl/log.h"

struct ExeStream : ExeObject {
    ExeStream(ExeArchive * archive, u32 entry, u32 fileId, u32 stream);
    ~ExeStream() override;

    ExeArchive * archive;
    u32 entry;  // 0 when the stream was deleted: who holds it open still reads it
    u32 fileId;
    u32 stream;
    ExeBuffer * buffer = nullptr;
    THashLink link;
};

class ExeArchive : public ExeFileBase {
public:
    explicit ExeArchive(const Opened & opened) : ExeFileBase(opened, true) {}
    ~ExeArchive() override;
    bool OpenStore(u64 fileSize, bool writable, FileProgressProc progress);
    void OnIoComplete(u32 operation, bool success) override;
    void OnLastRelease() override;

    TLink m_openLink;
    ArchiveStore * m_store = nullptr;
    ExeBuffer * m_active = nullptr;  // what the store is told to write
    ExeGather m_gather{this};
    BitArray m_unwritten;  // entries whose streams may still be on their way to the file
    bool m_checkOnCorrupt = false;
    bool m_modified = false;
    u32 m_failedMs = 0;       // when the disk last refused something
    u32 m_rollbackCount = 0;  // how often the store has gone back
    THash<ExeStream, &ExeStream::link, &ExeStream::entry> m_streams;
};

// --- what the store calls ---

static ExeArchive * Archive(void * user) { return static_cast<ExeArchive *>(user); }

static void StoreFlush(void * user) {
    Archive(user)->m_gather.Post();
    Archive(user)->Flush();
}

static void StoreMarker(void * user) { Archive(user)->Marker(); }

// The header is rewritten in place. While the archive opens, there is little to write, and no store to ask.
static bool IsGathered(const ExeArchive * archive, u64 offset, u32 bytes) {
    return archive->m_store && offset >= HEADER_SIZE && bytes <= ExeGather::BYTES_EACH;
}

// Large streams go to the disk from their buffers. The store's own tables change again at once, and are copied.
static void StoreWrite(void * user, u64 offset, const void * data, u32 bytes) {
    ExeArchive * archive = Archive(user);
    if (IsGathered(archive, offset, bytes))
        return archive->m_gather.Write(offset, data, bytes, archive->m_store->header.blockSize);
    if (archive->m_active && archive->m_active->Data() == data)
        return archive->Write(archive->m_active, offset, bytes);
    ExeBuffer * copy = BufferCopy(data, bytes);
    archive->Write(copy, offset, bytes);
    BufferRelease(copy);
}

// One timer for all archives: each rests for a second at most.
constexpr i32 REST_MS = 1000;
static ExeTimer * s_restTimer;
static bool s_isEnding;  // the process: nothing rests any more

using OpenArchives = TList<ExeArchive, &ExeArchive::m_openLink>;

static OpenArchives & Archives() {  // never destroyed, like the open files
    static auto * archives = new OpenArchives;
    return *archives;
}

static i32 EndRests(void *) {
    ExeLockGuard lock;
    bool isResting = false;
    for (ExeArchive * archive : Archives()) {
        if (archive->m_store->commitDelayed) ArchiveOnCommitDelayEnd(archive->m_store);
        isResting |= archive->m_store->commitDelayed;  // anew, since a commit began
    }
    return isResting ? REST_MS : TIMER_NEVER;
}

// An archive that is still open when the threads end keeps its last changes too.
static void CommitAtShutdown() {
    ExeTimer * timer;
    {
        ExeLockGuard lock;
        s_isEnding = true;
        timer = std::exchange(s_restTimer, nullptr);
    }
    if (timer) ExeTimerDestroy(timer, TIMER_WAIT);
    ExeLockGuard lock;
    for (ExeArchive * archive : Archives()) {
        ArchiveSetAutoCommit(archive->m_store, true);
        ArchiveOnCommitDelayEnd(archive->m_store);
    }
}

static void StoreRest(void *) {
    if (s_isEnding) return;
    if (s_restTimer) return ExeTimerSet(s_restTimer, REST_MS, TIMER_ONLY_EARLIER);
    ExeTimerCreate(&s_restTimer, EndRests, REST_MS, nullptr, nullptr);
}

static bool StoreReadNow(void * user, u64 offset, void * data, u32 bytes) {
    return IoFileRead(Archive(user)->File(), data, offset, bytes, IO_SYNCHRONOUS, nullptr);
}

static bool StoreWriteNow(void * user, u64 offset, const void * data, u32 bytes) {
    return IoFileWrite(Archive(user)->File(), data, offset, bytes, IO_SYNCHRONOUS, nullptr);
}

static bool StoreFlushNow(void * user, u64 size) {
    static_assert(ARCHIVE_KEEP_SIZE == IO_FILE_DONT_TRUNCATE);
    return IoFileFlush(Archive(user)->File(), IO_SYNCHRONOUS, size, nullptr);
}

// --- archives ---

bool ExeArchive::OpenStore(u64 fileSize, bool writable, FileProgressProc progress) {
    ExeIoSetShutdownProc(CommitAtShutdown);
    ArchiveCallbacks io = {.readNow = StoreReadNow, .progress = progress};
    if (IsWritable()) {
        io.flush = StoreFlush;
        io.marker = StoreMarker;
        io.write = StoreWrite;
        io.rest = StoreRest;
        io.writeNow = StoreWriteNow;
        io.flushNow = StoreFlushNow;
    }
    m_checkOnCorrupt = writable;
    m_store = ArchiveStoreOpen(fileSize, writable, io, this);
    if (m_store) Archives().LinkTail(this);
    return m_store;
}

ExeArchive::~ExeArchive() {
    if (!m_store) return;
    const bool cut = m_modified && !m_store->failed;
    const u64 end = ArchiveStoreClose(m_store);
    if (cut) m_closeSize = end;
    m_openLink.Unlink();
    // The timer's thread may be the next to end, and expects that every timer is gone.
    if (s_restTimer && Archives().IsEmpty()) ExeTimerDestroy(std::exchange(s_restTimer, nullptr));
}

void ExeArchive::OnIoComplete(u32 operation, bool success) {
    if (!IsWriting() && m_gather.IsEmpty()) m_unwritten.Clear();
    if (!success) m_failedMs = ExeTimeGetMs();
    if (operation == NOTIFY_FILE_WRITE && !success) ArchiveOnFailure(m_store);
    if (operation == IO_FILE_FLUSH) ArchiveOnIoComplete(m_store, ARCHIVE_IO_FLUSH, success);
    if (operation == IO_FILE_MARKER) ArchiveOnIoComplete(m_store, ARCHIVE_IO_MARKER, success);
}

// What no commit holds yet goes to the disk first; its flush keeps the archive.
void ExeArchive::OnLastRelease() {
    if (m_store) ArchiveCommitPending(m_store);
}

ExeArchive * ExeArchiveOpen(const char16_t * fullPath, u32 flags, u32 * error, FileProgressProc progress) {
    ExeLockGuard lock;
    ExeFileBase * found;
    ExeFileBase::Opened opened;
    const bool writable = flags & FILE_OPEN_WRITE;
    if (!ExeFileBase::Open(fullPath, flags, true, &found, &opened, error)) return nullptr;
    if (found) {
        auto * archive = static_cast<ExeArchive *>(found);
        archive->m_checkOnCorrupt |= writable;
        return archive;
    }
    auto * archive = new ExeArchive(opened);
    if (archive->OpenStore(opened.size, writable, progress)) return archive;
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

// A freed entry soon names another stream.
static void ForgetStreams(ExeArchive * archive, const TArray<u32> & freed) {
    for (const u32 entry : freed) {
        ExeStream * stream = archive->m_streams.Find(entry);
        if (!stream) continue;
        archive->m_streams.Remove(stream);
        stream->entry = 0;
    }
}

// Whoever holds a stream open still reads what he has; of what the store lost, nobody knows more.
static void ForgetAllStreams(ExeArchive * archive) {
    while (ExeStream * stream = archive->m_streams.Head()) {
        archive->m_streams.Remove(stream);
        stream->entry = 0;
    }
}

// Before each change. After a failure the disk is tried anew now and then, as soon as nothing is under way.
static bool TakesChanges(ExeArchive * archive) {
    constexpr u32 PATIENCE_MS = 2000;
    ArchiveStore * store = archive->m_store;
    if (!archive->IsWritable()) return false;
    if (!store->failed) return true;
    const bool isBusy = archive->IsWriting() || store->flushes || store->marker;
    if (isBusy || ExeTimeGetMs() - archive->m_failedMs < PATIENCE_MS) return false;
    archive->m_failedMs = ExeTimeGetMs();
    if (!ArchiveRollBack(store)) return false;
    archive->m_gather.Drop();
    archive->m_unwritten.Clear();
    ForgetAllStreams(archive);
    ++archive->m_rollbackCount;
    IoResetDiskFullWarning();
    return true;
}

bool ExeArchiveIsWriteBlocked(ExeArchive * archive) {
    ExeLockGuard lock;
    return !TakesChanges(archive);
}

u32 ExeArchiveGetRollbackCount(ExeArchive * archive) {
    ExeLockGuard lock;
    return archive->m_rollbackCount;
}

bool ExeArchiveLink(ExeArchive * archive, u32 linkId, u32 fileId) {
    ExeLockGuard lock;
    if (!TakesChanges(archive)) return false;
    TArray<u32> freed;
    archive->m_modified = true;
    const bool linked = ArchiveLinkFile(archive->m_store, linkId, fileId, &freed);
    ForgetStreams(archive, freed);
    return linked;
}

bool ExeArchiveDelete(ExeArchive * archive, u32 fileId) {
    ExeLockGuard lock;
    if (!TakesChanges(archive)) return false;
    TArray<u32> freed;
    archive->m_modified = true;
    const bool deleted = ArchiveDeleteFile(archive->m_store, fileId, &freed);
    ForgetStreams(archive, freed);
    return deleted;
}

void ExeArchiveSetAutoCommit(ExeArchive * archive, bool on) {
    ExeLockGuard lock;
    ArchiveSetAutoCommit(archive->m_store, on);
}

// Changes that others make meanwhile are theirs to wait for.
bool ExeArchiveCommit(ExeArchive * archive) {
    ExeLockGuard lock;
    ArchiveStore * store = archive->m_store;
    const u32 enough = store->durable + (store->state != STATE_READY) + store->dirty;
    while (!store->failed && static_cast<i32>(store->durable - enough) < 0) {
        ArchiveCommitPending(store);
        archive->WaitForLastNotice();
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

static ExeBuffer * StoredBuffer(const ArchiveStreamInfo & info) {
    ExeBuffer * buffer = BufferCreate(info.bytes);
    buffer->extraBytes = info.extraBytes;
    buffer->crc = info.crc;
    buffer->checkCrc = true;
    return buffer;
}

static void ReadStream(ExeStream * stream) {
    const ArchiveStreamInfo info = ArchiveGetStreamInfo(stream->archive->m_store, stream->entry);
    if (info.bytes > BUFFER_BYTES_MAX) {
        stream->buffer = StoredCorrupt();
        return;
    }
    stream->buffer = StoredBuffer(info);
    if (!info.bytes) return;
    if (stream->archive->m_unwritten.Test(stream->entry)) stream->archive->m_gather.Post();
    stream->archive->Read(stream->buffer, info.offset);
}

static bool ReadCached(IoFile * file, const ArchiveStreamInfo & info, u8 * data) {
    return IoFileRead(file, data, info.offset, info.bytes, IO_ONLY_IF_CACHED, nullptr) &&
           Crc32(0, data, info.bytes) == info.crc;
}

// Who holds it open has its content already, and where a write is still to come the file holds something else.
static bool MayReadAtOnce(const ExeArchive * archive, u32 entry) {
    return entry && !archive->m_streams.Find(entry) && !archive->m_unwritten.Test(entry);
}

// A stream that the system has in memory is read at once, and no worker woken. False: the read has to take its
// turn, which also tells what is wrong with it.
static bool OpenCached(ExeArchive * archive, u32 fileId, u32 stream, ExeStream ** opened) {
    constexpr u32 BYTES_MAX = 1 << 20;  // more would hold the caller for long
    const ArchiveStore * store = archive->m_store;
    const u32 entry = ArchiveFindStream(store, fileId, stream);
    if (!MayReadAtOnce(archive, entry)) return false;
    const ArchiveStreamInfo info = ArchiveGetStreamInfo(store, entry);
    if (!info.bytes || info.bytes > BYTES_MAX) return false;
    ExeBuffer * buffer;
    bool isRead;
    {
        ExeUnlockGuard unlocked;
        buffer = StoredBuffer(info);
        isRead = ReadCached(archive->File(), info, buffer->Data());
    }
    const bool isSame = ArchiveFindStream(store, fileId, stream) == entry && MayReadAtOnce(archive, entry) &&
                        ArchiveGetStreamInfo(store, entry) == info;
    if (!isRead || !isSame) {
        BufferRelease(buffer);
        return false;
    }
    *opened = new ExeStream(archive, entry, fileId, stream);
    (*opened)->buffer = buffer;
    return true;
}

bool ExeArchiveOpenStream(ExeArchive * archive, u32 fileId, u32 stream, u32 flags, ExeStream ** opened) {
    ASSERT(!*opened);
    ExeLockGuard lock;
    if (flags & FILE_OPEN_READ) ExeThrottle();
    if ((flags & FILE_OPEN_READ) && OpenCached(archive, fileId, stream, opened)) return true;
    const u32 entry = ArchiveFindStream(archive->m_store, fileId, stream);
    if (!entry) return flags & FILE_OPEN_WRITE;
    if (!(flags & FILE_OPEN_READ)) return true;
    if (ExeStream * found = archive->m_streams.Find(entry)) {
        found->AddRef();
        *opened = found;
    } else {
        *opened = new ExeStream(archive, entry, fileId, stream);
        ReadStream(*opened);
    }
    return true;
}

void ExeArchiveCloseStream(ExeStream ** opened) {
    if (!*opened) return;
    ExeLockGuard lock;
    std::exchange(*opened, nullptr)->Release();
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

static void ReportBadContent(const ExeStream * stream, Content content) {
    if (content == Content::UNREADABLE) {
        LogMsgAt(LOG_ERROR, __FILE__, __LINE__, "File 0x%x stream 0x%x cannot be read", stream->fileId,
                 stream->stream);
        return;
    }
    LogMsgAt(LOG_ERROR, __FILE__, __LINE__, "File 0x%x stream 0x%x is corrupt", stream->fileId,
             stream->stream);
    if (stream->archive->m_checkOnCorrupt) ArchiveRequestCheck(stream->archive->m_store);
}

// Two threads may unpack the same stream at once; the first result serves both. What does not unpack was stored
// like that: no check would find it, and each start would check again.
static void UnpackStream(ExeStream * stream, ExeBuffer * stored) {
    ExeBuffer * content;
    {
        ExeUnlockGuard unlocked;
        content = StoredUnpack(stored);
    }
    if (stream->buffer != stored) return BufferRelease(content);
    BufferReplace(&stream->buffer, content);
    const ExeArchive * archive = stream->archive;
    if (content->content == Content::CORRUPT && stream->entry && archive->m_checkOnCorrupt)
        ArchiveCondemnStream(archive->m_store, stream->entry);
}

const void * ExeArchiveLock(ExeStream * stream, u32 * bytes, bool * isDamaged) {
    ASSERT(stream);
    ExeLockGuard lock;
    for (;;) {
        ExeBuffer * buffer = stream->buffer;
        BufferAddRef(buffer);
        BufferWait(buffer);
        if (stream->buffer == buffer && !buffer->extraBytes) {
            if (buffer->content != Content::SOUND) ReportBadContent(stream, buffer->content);
            if (isDamaged) *isDamaged = buffer->content != Content::SOUND;
            *bytes = buffer->bytes;
            return buffer->Data();
        }
        if (stream->buffer == buffer) UnpackStream(stream, buffer);
        BufferRelease(buffer);
    }
}

// --- writing ---

// Takes over the reference on the buffer. Called without the lock.
static bool StoreStream(ExeArchive * archive, u32 fileId, u32 stream, ExeBuffer * buffer,
                        ExeStream ** opened) {
    const u32 crc = Crc32(0, buffer->Data(), buffer->bytes);
    ExeLockGuard lock;
    ExeThrottle();
    u32 entry = 0;
    if (TakesChanges(archive)) {
        archive->m_modified = true;
        archive->m_active = buffer;
        entry = ArchiveWriteStream(archive->m_store, fileId, stream, buffer->Data(), buffer->bytes,
                                   buffer->extraBytes, crc);
        archive->m_active = nullptr;
    }
    if (!entry) {
        BufferRelease(buffer);
        return false;
    }
    archive->m_unwritten.Set(entry);
    ExeStream * written = archive->m_streams.Find(entry);
    if (written)
        written->AddRef();
    else
        written = new ExeStream(archive, entry, fileId, stream);
    BufferReplace(&written->buffer, buffer);
    ExeArchiveCloseStream(opened);  // another one when its file was deleted
    *opened = written;
    archive->m_gather.KeepPace();
    return true;
}

bool ExeArchiveWrite(ExeArchive * archive, u32 fileId, u32 stream, const void * data, u32 bytes, u32 flags,
                     ExeStream ** opened) {
    ExeBuffer * buffer = flags & EXE_WRITE_RAW ? BufferCopy(data, bytes) : StoredPack(data, bytes);
    return StoreStream(archive, fileId, stream, buffer, opened);
}

// --- copies ---

ExeBuffer * ExeArchiveReadStored(ExeArchive * archive, u32 fileId, u32 stream) {
    ExeStream * opened = nullptr;
    if (!ExeArchiveOpenStream(archive, fileId, stream, FILE_OPEN_READ, &opened)) return nullptr;
    ExeBuffer * buffer;
    {
        ExeLockGuard lock;
        buffer = opened->buffer;
        BufferAddRef(buffer);
        BufferWait(buffer);
    }
    ExeArchiveCloseStream(&opened);
    if (buffer->content == Content::SOUND && buffer->extraBytes <= buffer->bytes) return buffer;
    BufferRelease(buffer);
    return nullptr;
}

bool ExeArchiveWriteStored(ExeArchive * archive, u32 fileId, u32 stream, ExeBuffer * stored) {
    ExeBuffer * buffer = BufferCopy(stored->Data(), stored->bytes);
    buffer->extraBytes = stored->extraBytes;
    ExeStream * opened = nullptr;
    const bool written = StoreStream(archive, fileId, stream, buffer, &opened);
    ExeArchiveCloseStream(&opened);
    return written;
}

bool ExeArchiveCopyStream(ExeArchive * archive, u32 fileId, u32 stream, u32 fromId, u32 fromStream) {
    ExeBuffer * stored = ExeArchiveReadStored(archive, fromId, fromStream);
    const bool isCopied = stored && ExeArchiveWriteStored(archive, fileId, stream, stored);
    BufferRelease(stored);
    return isCopied;
}
