#include "net/filecli/fileclient.h"
#include "base/archive/exearchive.h"
#include "base/compress/cmp.h"
#include "base/crypt/cptapi.h"
#include "base/crypt/cptsha.h"
#include "base/os/exe/exethread.h"
#include "base/os/install/patch.h"
#include "base/os/system/exetime.h"
#include "base/os/system/path.h"
#include "base/rtl/log.h"
#include "base/rtl/owner.h"
#include "base/rtl/product.h"
#include "base/rtl/str.h"
#include <algorithm>
#include <utility>

static u32 FileOf(u32 id) { return id % FILE_SIDE_ID_STRIDE; }
static u32 StreamOf(u32 id) { return id / FILE_SIDE_ID_STRIDE; }
static bool Exists(u32 id) { return FileExists(nullptr, FileOf(id), StreamOf(id)); }

constexpr u32 FILE_ID_OF_NUMBER = 11;  // apart from the index, which goes with its successor

// What belongs to the player, or to this client: no server ever writes there.
static bool IsOurs(u32 id) {
    constexpr u32 PREFERENCES = 3;
    const u32 fileId = FileOf(id);
    return !fileId || fileId == PREFERENCES || fileId == FILE_ID_OF_NUMBER || fileId == FILE_ID_OF_INDEX ||
           (id & FILE_ID_RESERVED_BIT);
}

static bool HasHash(const void * data, usize bytes, const u8 (&hash)[FILE_HASH_BYTES],
                    u32 * version = nullptr) {
    u8 digest[SHA256_DIGEST_BYTES];
    Sha256Info sha;
    Sha256Init(&sha);
    Sha256Update(&sha, static_cast<u32>(bytes), data);
    Sha256Final(&sha, digest);
    if (version) *version = MemLoad<u32>(digest);
    return std::equal(std::begin(digest), std::end(digest), std::begin(hash));
}

static std::vector<u8> ReadContent(u32 id) {
    if (!Exists(id)) return {};  // and nobody is told that it is wanted
    const HandleOwner<HFile> file(FileOpenArchiveId(nullptr, FileOf(id), StreamOf(id), FILE_OPEN_READ));
    u32 bytes = 0;
    const auto * data = file ? static_cast<const u8 *>(FileLock(file, &bytes)) : nullptr;
    std::vector<u8> content(data, data + (data ? bytes : 0));
    if (data) FileUnlock(file, data);
    return content;
}

// What the server has not packed is not worth it: packing takes ten times as long as all the rest.
static bool WriteStream(u32 id, const std::vector<u8> & data, FilePacking packing) {
    const u32 flags = FILE_OPEN_WRITE | (packing == FILE_PACKING_RAW ? FILE_OPEN_RAW : 0);
    const HandleOwner<HFile> file(FileOpenArchiveId(nullptr, FileOf(id), StreamOf(id), flags));
    return file && FileWrite(file, data.data(), static_cast<u32>(data.size()));
}

// The archive that comes with the program keeps equal files once, under several names. One that gets a side stream is
// not equal any more.
static bool Separate(u32 fileId) {
    u32 lowest, highest;
    if (!FileGetIdRange(nullptr, fileId, &lowest, &highest) || lowest == highest) return true;
    std::map<u32, std::vector<u8>> streams;
    for (u32 stream = 0; stream < FILE_SIDE_STREAMS; ++stream)
        if (const u32 id = FileSideStreamId(fileId, stream); Exists(id)) streams[id] = ReadContent(id);
    FileDelete(nullptr, fileId);
    return std::ranges::all_of(
        streams, [](const auto & one) { return WriteStream(one.first, one.second, FILE_PACKING_RAW); });
}

static bool WriteContent(u32 id, const std::vector<u8> & data, FilePacking packing) {
    if (StreamOf(id) && !Separate(FileOf(id))) return false;
    if (!StreamOf(id) && Exists(id)) FileDelete(nullptr, id);  // with the streams that were made from it
    return WriteStream(id, data, packing);
}

// As it is stored.
static bool CopyContent(u32 id, u32 fromId) {
    if (StreamOf(id) && !Separate(FileOf(id))) return false;
    if (!StreamOf(id) && Exists(id)) FileDelete(nullptr, id);
    return ExeArchiveCopyStream(FileGetObject(nullptr), FileOf(id), StreamOf(id), FileOf(fromId),
                                StreamOf(fromId));
}

static u32 OutdatedId() { return FileSideStreamId(FILE_ID_OF_INDEX, 1); }  // goes when another index is kept

static std::set<u32> ReadOutdated() {
    std::set<u32> outdated;
    const std::vector<u8> ids = ReadContent(OutdatedId());
    for (usize at = 0; at + sizeof(u32) <= ids.size(); at += sizeof(u32))
        outdated.insert(MemLoad<u32>(&ids[at]));
    return outdated;
}

static void WriteOutdated(const std::set<u32> & outdated) {
    std::vector<u8> ids(outdated.size() * sizeof(u32));
    u8 * at = ids.data();
    for (const u32 id : outdated) MemStore(std::exchange(at, at + sizeof(id)), id);
    WriteStream(OutdatedId(), ids, FILE_PACKING_RAW);
}

struct KeptNumber {
    u64 key;  // whose: another maker counts for himself
    u64 number;
};

static u64 NameKey(const RsaKey & key) {
    u8 digest[SHA256_DIGEST_BYTES];
    CryptHash(CRYPT_SHA256, digest, sizeof(key), &key);
    return MemLoad<u64>(digest);
}

static u64 ReadNumber(const RsaKey & key) {
    KeptNumber kept = {};
    const std::vector<u8> data = ReadContent(FILE_ID_OF_NUMBER);
    if (data.size() == sizeof(kept)) MemCopy(&kept, data.data(), sizeof(kept));
    return kept.key == NameKey(key) ? kept.number : 0;
}

// --- the thread -------------------------------------------------------------------------------------

FileClient::FileClient(const FileClientParam & param)
    : m_param(param), m_startMs(ExeTimeGetMs()), m_stepMs(m_startMs) {
    if (param.host) StrCopy(m_host, param.host, ArrayLength(m_host));
    m_rollbackCount = FileGetRollbackCount(nullptr);
    ReadFormer();
    m_hasPlayed = m_previous.Count() && HasStartFiles();
    m_isUpdated = m_previous.Header().programBytes && m_previous.Header().build < ProductGetBuild();
    m_retryAtMs = m_startMs;
    m_thread = ThreadCreate(Run, this, u"Downloads");
}

void FileClient::ReadFormer() {
    const std::vector<u8> kept = ReadContent(FILE_ID_OF_INDEX);
    FileIndex previous;
    previous.Load(static_cast<u32>(kept.size()), kept.data(), m_param.releaseKey);
    m_outdated = ReadOutdated();
    m_number = std::max(m_number, ReadNumber(m_param.releaseKey));
    CritSectGuard guard(&m_lock);
    m_previous = std::move(previous);
}

FileClient::~FileClient() { Stop(); }

void FileClient::Stop() {
    if (!m_thread) return;
    m_isEnding = true;
    m_wake.Set();
    ExeThreadWaitAndClose(std::exchange(m_thread, nullptr));
    m_writes.Commit();
    if (m_session) m_session->line->Close();
    m_session.reset();
}

void FileClient::OnGameStarted() {
    m_isRunning = true;
    m_wake.Set();
}

// A program that has come whole by the end is kept: the next start would have to fetch it first.
u32 FileClient::Run(void * client) {
    auto * self = static_cast<FileClient *>(client);
    FileArrival arrival;
    while (!self->m_isEnding) self->m_wake.Wait(self->Work());
    const std::optional<Session> & session = self->m_session;
    while (session && session->isProgramAsked && session->line->Take(&arrival) &&
           arrival.kind != FileArrival::ENDED)
        if (self->m_rows.TakeAnswered() == DownloadQueue::PROGRAM) self->OnProgram(arrival);
    return 0;
}

u32 FileClient::Work() {
    constexpr u32 SOON = 0, LATER = 250;
    constexpr i32 PATIENCE_MS = 15000;  // a line that was cut somewhere on the way says nothing
    FileArrival arrival;
    bool isBusy = false;
    const bool hasRoom = HasRoom();
    if (m_isStale) DropIndex();
    if (!m_session && m_isAwaited) RetrySoon();
    if (!m_session && ExeTimeDiff(ExeTimeGetMs(), m_retryAtMs) >= 0) Connect();
    for (u32 i = 0; i < 64 && !m_isEnding && m_session && m_session->line->Take(&arrival); ++i) {
        isBusy = true;
        switch (arrival.kind) {
        case FileArrival::INDEX: OnIndex(arrival.data); break;
        case FileArrival::ENDED: OnEnd(); break;
        default:
            OnAnswer(arrival);
            if (hasRoom) SendRequests();  // the server never waits for us
        }
    }
    CountBytes();
    // What has come may have waited here while this thread waited for the disk.
    if (m_session && (isBusy || m_session->line->TryNextAddr()))
        m_session->heardMs = ExeTimeGetMs();
    else if (m_session && ExeTimeDiff(ExeTimeGetMs(), m_session->heardMs) > PATIENCE_MS)
        OnEnd();
    m_writes.Update(isBusy, m_rows.IsFlying());
    if (!m_session) return LATER;
    isBusy |= CompareSome();
    FetchProgram();
    if (hasRoom) SendRequests();
    KeepIndex();
    if (!isBusy && IsReady() && !m_rows.IsFlying()) m_failures = 0;  // nothing is wanted, and the line stands
    return isBusy ? SOON : LATER;
}

// Once a full disk has room again, what was written last may be gone: nobody but the archive knows what is there.
bool FileClient::HasRoom() {
    const bool isStuck = FileIsWriteBlocked(nullptr);
    const u32 losses = FileGetRollbackCount(nullptr);
    if (std::exchange(m_rollbackCount, losses) != losses) {
        ReadFormer();
        m_isStale = true;
    }
    return !isStuck;
}

void FileClient::CountBytes() {
    if (!m_session) return;
    const u64 received = m_session->line->receivedBytes.exchange(0);
    const bool isOwed = !IsReady() || m_rows.IsFlying();
    if (received || !isOwed) m_session->heardMs = ExeTimeGetMs();
    CritSectGuard guard(&m_lock);
    m_rows.CountReceived(received, ExeTimeGetMs());
    m_partBytes = m_session->line->partBytes;
    m_bytesReceived += received;
    if (received && !m_isRefused) m_stepMs = ExeTimeGetMs();
}

void FileWriteGathering::Update(bool isBusy, bool isFlying) {
    constexpr u64 MOST_BYTES = 64 << 20;
    constexpr u32 MOST_MS = 15000, QUIET_MS = 200;
    const u32 nowMs = ExeTimeGetMs();
    if (isBusy && !m_isOpen) {
        FileSetAutoCommit(nullptr, false);
        m_isOpen = true;
        m_sinceMs = nowMs;
    }
    if (isBusy || isFlying) m_lastBusyMs = nowMs;
    if (m_bytes > MOST_BYTES || nowMs - m_sinceMs >= MOST_MS || nowMs - m_lastBusyMs >= QUIET_MS) Commit();
}

void FileWriteGathering::Commit() {
    if (std::exchange(*this, {}).m_isOpen) FileSetAutoCommit(nullptr, true);
}

void FileClient::RetrySoon() {
    constexpr u32 SOON_MS = 2000;
    const u32 soon = ExeTimeGetMs() + SOON_MS;
    if (ExeTimeDiff(m_retryAtMs, soon) > 0) m_retryAtMs = soon;
}

void FileClient::Connect() {
    FileConnection * const line = FileConnection::Open(m_host[0] ? m_host : nullptr, m_param.addr,
                                                       ProductGetBuild(), &m_wake, KnownIndex().Version());
    m_session = Session{.line = line, .heardMs = ExeTimeGetMs()};
}

void FileClient::OnEnd() {
    constexpr u32 FIRST_MS = 500, MOST_DOUBLINGS = 6;
    m_retryAtMs = ExeTimeGetMs() + (FIRST_MS << std::min<u32>(m_failures, MOST_DOUBLINGS));
    ++m_failures;
    {
        CritSectGuard guard(&m_lock);
        if (m_rows.OnConnectionBroken(m_session->line->partBytes, ExeTimeGetMs()))
            m_programState = Program::FAILED;
    }
    Disconnect();
}

void FileClient::Disconnect() {
    CountBytes();
    m_session->line->Close();
    m_session.reset();
    CritSectGuard guard(&m_lock);
    m_rows.RequeueInFlight();
    m_partBytes = 0;
    // Who has all that he asked for can wait: many lose their connection at once, and the servers have to come back.
    if (m_rows.HasIndex()) m_isAwaited = m_rows.IsAwaited();
}

// A server tells its index once a connection.
void FileClient::DropIndex() {
    if (m_session) Disconnect();
    m_failures = 0;
    m_retryAtMs = ExeTimeGetMs();
    CritSectGuard guard(&m_lock);
    m_rows.DropIndex();
    m_isStale = false;
}
void FileClient::Renew() {
    m_isStale = true;
    m_wake.Set();
}

// One that stands under the same hash would else be fetched again for ever.
static bool IsNewProgram(const FileIndexHeader & offered) {
    char16_t path[MAX_PATH];
    TArray<u8> own;
    if (!offered.programBytes || offered.build <= ProductGetBuild()) return false;
    PathGetModuleFile(path, ArrayLength(path));
    return OsPatchRead(path, &own) && !HasHash(own.Data(), own.Count(), offered.programHash);
}

// --- comparing --------------------------------------------------------------------------------------

// What the previous index has otherwise may come from now on. Its word for such a file counts no more, also when the maker
// takes his change back before all the others have come.
std::vector<FileState> FileClient::FindFiles(const FileIndex & index) {
    std::vector<FileState> found(index.Count());
    const usize outdated = m_outdated.size();
    for (u32 i = 0; i < index.Count(); ++i) {
        const u32 id = index[i].id, previous = m_previous.Find(id);
        if (IsOurs(id)) continue;
        const bool isSame =
            previous != FileIndex::NONE && std::ranges::equal(index[i].hash, m_previous[previous].hash);
        if (previous != FileIndex::NONE && !isSame) m_outdated.insert(id);
        const bool isRight =
            isSame && !m_param.checksAll && !m_outdated.contains(id) && id != m_param.startFileId;
        found[i] = !Exists(id) ? FileState::ABSENT : isRight ? FileState::THERE : FileState::UNCOMPARED;
    }
    if (m_outdated.size() != outdated) WriteOutdated(m_outdated);
    return found;
}

void FileClient::RefuseIndex(const char * why) {
    constexpr u32 LATER_MS = 60000;
    LogMsg(LOG_ERROR, "The file server's index is %s", why);
    Disconnect();
    m_retryAtMs = ExeTimeGetMs() + LATER_MS;
    m_isRefused = true;
    ++m_failures;
}

void FileClient::KeepNumber(u64 number) {
    m_number = number;
    if (number == ReadNumber(m_param.releaseKey)) return;
    const KeptNumber kept = {NameKey(m_param.releaseKey), number};
    const auto * data = reinterpret_cast<const u8 *>(&kept);
    WriteStream(FILE_ID_OF_NUMBER, {data, data + sizeof(kept)}, FILE_PACKING_RAW);
}

void FileClient::DeleteUnpublished(const FileIndex & index) {
    for (u32 i = 0; i < m_previous.Count(); ++i) {
        const u32 id = m_previous[i].id;
        if (index.Find(id) == FileIndex::NONE && index.Find(FileOf(id)) == FileIndex::NONE && !IsOurs(id) &&
            Exists(id))
            FileDelete(nullptr, FileOf(id));
    }
}

void FileClient::OnIndex(const std::vector<u8> & data) {
    const TArray<u8> & known = KnownIndex().Bytes();
    const bool isKnown = data.empty();
    FileIndex index;
    if (!index.Load(isKnown ? known.Count() : static_cast<u32>(data.size()),
                    isKnown ? known.Data() : data.data(), m_param.releaseKey))
        return RefuseIndex("not the maker's");
    if (index.Number() < m_number) return RefuseIndex("a previous one");
    KeepNumber(index.Number());
    DeleteUnpublished(index);
    const std::vector<FileState> found = FindFiles(index);
    const bool isNewer = IsNewProgram(index.Header());
    const bool hasNewer =
        m_program && HasHash(m_program->data(), m_program->size(), index.Header().programHash);
    m_isAwaited = false;
    m_isRefused = false;
    m_session->stage = Session::COMPARES;
    const u32 nowMs = m_session->indexMs = ExeTimeGetMs();

    CritSectGuard guard(&m_lock);
    m_rows.SetIndex(std::move(index), found, nowMs);
    if (m_param.downloadsAll)
        for (const FileSet set : {FILE_SET_START, FILE_SET_BASE, FILE_SET_ON_DEMAND})
            m_rows.WantSet(set, FILE_PRIORITY_URGENT, nowMs);
    if (hasNewer)
        m_programState = Program::THERE;
    else if (m_programState != Program::FAILED)
        m_programState = isNewer ? Program::COMING : Program::NONE;
}

bool FileClient::CompareSome() {
    constexpr u32 SLICE_BYTES = 4 << 20;
    if (m_session->stage != Session::COMPARES) return false;
    for (u64 bytes = 0; bytes <= SLICE_BYTES;) {
        u32 row;
        {
            CritSectGuard guard(&m_lock);
            row = m_rows.NextUncompared();
        }
        if (row == DownloadQueue::NONE) {
            m_session->stage = Session::FETCHES;
            return false;
        }
        bytes += m_rows.Index()[row].bytes;
        Compare(row);
    }
    return true;
}

void FileClient::Compare(u32 row) {
    const FileIndexEntry & wanted = m_rows.Index()[row];
    const std::vector<u8> content = ReadContent(wanted.id);
    u32 version;
    const bool isRight = HasHash(content.data(), content.size(), wanted.hash, &version);
    const bool isDeleted = !isRight && wanted.set == FILE_SET_ON_DEMAND;  // it comes when it is wanted
    if (isDeleted) FileDelete(nullptr, FileOf(wanted.id));
    CritSectGuard guard(&m_lock);
    if (isDeleted) FetchSides(FileOf(wanted.id));
    m_stepMs = ExeTimeGetMs();
    m_rows.OnCompared(row, isRight, isDeleted ? 0 : version);
}

void FileClient::FetchSides(u32 fileId) {
    for (u32 stream = 1; stream < FILE_SIDE_STREAMS; ++stream) {
        const u32 id = FileSideStreamId(fileId, stream), row = m_rows.Index().Find(id);
        if (row != FileIndex::NONE && m_rows.GetState(row) == FileState::THERE && !Exists(id))
            m_rows.OnLost(row, ExeTimeGetMs());
    }
}

void FileClient::KeepIndex() {
    if (!m_session || m_session->stage != Session::FETCHES || m_rows.HasOldVersions()) return;
    if (FileIsWriteBlocked(nullptr) || FileGetRollbackCount(nullptr) != m_rollbackCount)
        return;                                                    // what is there may be gone
    if ((m_hasPlayed || m_isRunning) && !HasStartFiles()) return;  // with the previous one he can start
    m_session->stage = Session::KEPT;
    if (m_outdated.empty() && m_rows.Index().Version() == m_previous.Version()) return;
    const TArray<u8> & bytes = m_rows.Index().Bytes();
    m_previous.Load(bytes.Count(), bytes.Data(), m_param.releaseKey);
    WriteContent(FILE_ID_OF_INDEX, {bytes.begin(), bytes.end()}, FILE_PACKING_RAW);
    m_outdated.clear();
}

// --- fetching ---------------------------------------------------------------------------------------

void FileClient::SendRequests() {
    if (!IsReady()) return;
    for (;;) {
        DownloadTask order;
        FileIndexEntry file, twin;
        {
            CritSectGuard guard(&m_lock);
            if (!m_rows.TakeNext(&order)) return;
            file = m_rows.Index()[order.row];
            if (order.twin == DownloadQueue::NONE) {
                m_session->line->Request(file.id, order.version, file.bytes);
                continue;
            }
            twin = m_rows.Index()[order.twin];
        }
        const bool isCopied = CopyContent(file.id, twin.id);
        CritSectGuard guard(&m_lock);
        m_rows.OnOutcome(order.row, isCopied ? FileOutcome::GOOD : FileOutcome::COPY_FAILED, ExeTimeGetMs());
        if (isCopied) FetchSides(file.id);
    }
}

static bool Unpack(const FileArrival & arrival, u32 fileId, std::vector<u8> * data) {
    const FileMsgHeader & header = arrival.header;
    if (header.packing == FILE_PACKING_RAW)
        return *data = arrival.data, header.storedBytes == header.unpackedBytes;
    const std::vector<u8> older =
        header.packing == FILE_PACKING_DELTA ? ReadContent(fileId) : std::vector<u8>();
    data->resize(header.unpackedBytes);
    return CmpDecompress(data->data(), header.unpackedBytes, arrival.data.data(), header.storedBytes,
                         older.empty() ? nullptr : older.data(), static_cast<u32>(older.size()));
}

FileOutcome FileClient::OnFile(u32 row, const FileArrival & arrival) {
    std::vector<u8> data;
    if (arrival.kind != FileArrival::FILE) return FileOutcome::MISSING;
    const FileIndexEntry & file = m_rows.Index()[row];
    if (!Unpack(arrival, file.id, &data) || data.size() != file.bytes ||
        !HasHash(data.data(), data.size(), file.hash))
        return FileOutcome::DAMAGED;
    m_writes.Count(data.size());
    const auto packing = static_cast<FilePacking>(arrival.header.packing);
    return WriteContent(file.id, data, packing) ? FileOutcome::GOOD : FileOutcome::DISK_FULL;
}

void FileClient::OnAnswer(const FileArrival & arrival) {
    constexpr u32 INDEX_MS = 60000;
    const u32 row = m_rows.TakeAnswered();
    if (row == DownloadQueue::PROGRAM) return OnProgram(arrival);
    const FileOutcome outcome = OnFile(row, arrival);
    if (outcome == FileOutcome::GOOD) m_failures = 0;
    const u32 nowMs = ExeTimeGetMs();
    CritSectGuard guard(&m_lock);
    m_rows.OnOutcome(row, outcome, nowMs);
    if (outcome == FileOutcome::GOOD) FetchSides(m_rows.Index()[row].id);
    // Mostly it is newer than the index: the maker has published another one meanwhile.
    const bool isOther = m_rows.GetState(row) == FileState::FAILED && outcome == FileOutcome::DAMAGED;
    if (isOther && nowMs - m_session->indexMs > INDEX_MS) m_isStale = true;
}

// The server answers in the order of the requests. So who wants something while it is on its way needs another line.
void FileClient::FetchProgram() {
    bool isAwaited;
    {
        CritSectGuard guard(&m_lock);
        if (!IsReady() || m_programState != Program::COMING) return;
        const bool isComparing = m_session->stage == Session::COMPARES;
        isAwaited = m_isRunning && (isComparing || m_rows.GetRemaining(FILE_PRIORITY_DEFAULT).files);
        if (!isAwaited && !m_session->isProgramAsked) {
            m_session->line->Request(FILE_ID_OF_PROGRAM, 0, m_rows.Index().Header().programBytes);
            m_rows.AskProgram();
            m_session->isProgramAsked = true;
        }
    }
    if (!isAwaited || !m_session->isProgramAsked) return;
    Disconnect();
    m_retryAtMs = ExeTimeGetMs();
    m_wake.Set();
}

void FileClient::OnProgram(const FileArrival & arrival) {
    m_session->isProgramAsked = false;
    const FileIndexHeader & wanted = m_rows.Index().Header();
    std::vector<u8> data;
    const bool isGood = arrival.kind == FileArrival::FILE && Unpack(arrival, FILE_ID_OF_PROGRAM, &data) &&
                        data.size() == wanted.programBytes &&
                        HasHash(data.data(), data.size(), wanted.programHash);
    if (!isGood) LogMsg(LOG_ERROR, "The newer program is damaged: this one goes on");
    CritSectGuard guard(&m_lock);
    m_programState = isGood ? Program::THERE : Program::NONE;
    if (!isGood) return;
    m_failures = 0;
    m_program = std::make_shared<const std::vector<u8>>(std::move(data));
}

// --- for the others ---------------------------------------------------------------------------------

void FileClient::Request(u32 count, const u32 * fileIds, FilePriority priority) {
    bool isNew = false;
    {
        CritSectGuard guard(&m_lock);
        for (u32 i = 0; i < count; ++i) {
            const bool isThere = !fileIds[i] || (!m_rows.HasIndex() && FileExists(nullptr, fileIds[i]));
            isNew |= !isThere && m_rows.Want(fileIds[i], priority, ExeTimeGetMs());
        }
    }
    if (!isNew) return;
    if (priority == FILE_PRIORITY_URGENT) m_isAwaited = true;
    m_wake.Set();
}

void FileClient::Replace(u32 fileId) {
    {
        CritSectGuard guard(&m_lock);
        const u32 row = m_rows.HasIndex() ? m_rows.Index().Find(fileId) : DownloadQueue::NONE;
        if (row == DownloadQueue::NONE || m_rows.GetState(row) != FileState::THERE ||
            !m_replaced.insert(fileId).second)
            return;
        m_rows.OnLost(row, ExeTimeGetMs());
    }
    m_wake.Set();
}

void FileClient::RequestSet(FileSet set, FilePriority priority) {
    {
        CritSectGuard guard(&m_lock);
        m_rows.WantSet(set, priority, ExeTimeGetMs());
    }
    m_wake.Set();
}

void FileClient::Cancel() {
    CritSectGuard guard(&m_lock);
    m_rows.Cancel();
}

void FileClient::SetBackground(bool isFast) {
    CritSectGuard guard(&m_lock);
    m_rows.SetBackground(isFast);
}

// What cannot be had now is there all the same when its previous version is.
FileStatus FileClient::GetStatus(u32 fileId) {
    CritSectGuard guard(&m_lock);
    if (!fileId) return FileStatus::THERE;
    const bool hasIndex = m_rows.HasIndex() && !m_isStale;
    const u32 row = hasIndex ? m_rows.Index().Find(fileId) : DownloadQueue::NONE;
    if (row == DownloadQueue::NONE)
        return FileExists(nullptr, fileId) ? FileStatus::THERE
               : hasIndex                  ? FileStatus::UNAVAILABLE
                                           : FileStatus::COMING;
    switch (m_rows.GetState(row)) {
    case FileState::THERE: return FileStatus::THERE;
    case FileState::OURS: return FileStatus::UNAVAILABLE;
    case FileState::FAILED: return m_rows.HasOldVersion(row) ? FileStatus::THERE : FileStatus::UNAVAILABLE;
    default: return FileStatus::COMING;
    }
}

FileClientProgress FileClient::GetProgress(FilePriority least) {
    CritSectGuard guard(&m_lock);
    const FileAmount left = m_rows.GetRemaining(least);
    const bool waits = m_isRunning && least > FILE_PRIORITY_BACKGROUND;  // the program, for these files
    const u64 program =
        m_programState == Program::COMING && !waits ? m_rows.Index().Header().programBytes : 0;
    const u64 bytes = left.bytes + program;
    return {left.files, bytes - std::min<u64>(bytes, m_partBytes), m_bytesReceived};
}

bool FileClient::MayDownloadMore() {
    return GetProgress().filesLeft || (!HasIndex() && !IsSilent(m_startMs));
}

bool FileClient::HasIndex() {
    CritSectGuard guard(&m_lock);
    return m_rows.HasIndex() && !m_isStale;
}

// What lies beside them harms nobody when it is missing.
bool FileClient::HasStartFiles() const {
    const FileIndex & index = m_rows.HasIndex() ? m_rows.Index() : m_previous;
    if (!index.Count()) return Exists(m_param.startFileId);
    for (u32 i = 0; i < index.Count(); ++i) {
        const u32 id = index[i].id;
        if (index[i].set == FILE_SET_START && !StreamOf(id) && !IsOurs(id) && !Exists(id)) return false;
    }
    return true;
}

FileReadiness FileClient::GetReadiness() {
    constexpr i32 INDEX_MS = 3000;  // who has all that he needs waits no longer to hear of something new
    constexpr u32 MOST_FAILURES = 6;
    const bool isSilent = m_failures >= MOST_FAILURES || IsSilent(m_startMs);
    CritSectGuard guard(&m_lock);
    const bool hasIndex = m_rows.HasIndex() && !m_isStale;
    if (hasIndex && m_programState != Program::COMING && m_rows.IsSetThere(FILE_SET_START))
        return m_hasPlayed || HasStartFiles() ? FileReadiness::READY : FileReadiness::FAILED;
    const bool isSlow =
        !hasIndex && !m_isUpdated && (m_failures || ExeTimeDiff(ExeTimeGetMs(), m_startMs) >= INDEX_MS);
    if ((isSilent || isSlow) && HasStartFiles()) return FileReadiness::SILENT;
    return isSilent ? FileReadiness::FAILED : FileReadiness::COMING;
}

bool FileClient::IsSilent(u32 sinceMs) {
    constexpr i32 PATIENCE_MS = 30000;
    const u32 nowMs = ExeTimeGetMs();
    CritSectGuard guard(&m_lock);
    return std::min(ExeTimeDiff(nowMs, m_stepMs), ExeTimeDiff(nowMs, sinceMs)) >= PATIENCE_MS;
}

bool FileClient::HasSet(FileSet set) {
    CritSectGuard guard(&m_lock);
    if (m_rows.HasIndex()) return m_rows.IsSetThere(set);
    for (u32 i = 0; i < m_previous.Count(); ++i)
        if (m_previous[i].set == set && !Exists(m_previous[i].id)) return false;
    return m_previous.Count() != 0;
}

std::shared_ptr<const std::vector<u8>> FileClient::GetProgram(bool * isComing) {
    CritSectGuard guard(&m_lock);
    *isComing = m_programState == Program::COMING;
    return m_programState == Program::THERE ? m_program : nullptr;
}
