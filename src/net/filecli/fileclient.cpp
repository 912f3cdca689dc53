#include "net/filecli/fileclient.h"
#include "base/archive/file.h"
#include "base/compress/cmp.h"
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

static u32 FileOf(u32 id) { return id % FILE_SIDE_UNIT; }
static u32 StreamOf(u32 id) { return id / FILE_SIDE_UNIT; }
static bool Exists(u32 id) { return FileExists(nullptr, FileOf(id), StreamOf(id)); }

// What belongs to the player, or to this client: no server ever writes there.
static bool IsOurs(u32 id) {
    constexpr u32 PREFERENCES = 3, RECONNECT = 11;
    const u32 fileId = FileOf(id);
    return !fileId || fileId == PREFERENCES || fileId == RECONNECT || fileId == FILE_ID_OF_INDEX ||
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
        if (const u32 id = FileSideId(fileId, stream); Exists(id)) streams[id] = ReadContent(id);
    FileDelete(nullptr, fileId);
    return std::ranges::all_of(
        streams, [](const auto & one) { return WriteStream(one.first, one.second, FILE_PACKING_RAW); });
}

static bool WriteContent(u32 id, const std::vector<u8> & data, FilePacking packing) {
    if (StreamOf(id) && !Separate(FileOf(id))) return false;
    if (!StreamOf(id) && Exists(id)) FileDelete(nullptr, id);  // with the streams that were made from it
    return WriteStream(id, data, packing);
}

static u32 OutdatedId() { return FileSideId(FILE_ID_OF_INDEX, 1); }  // goes when another index is kept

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

// --- the thread -------------------------------------------------------------------------------------

FileClient::FileClient(const FileClientParam & param)
    : m_param(param), m_startMs(ExeTimeGetMs()), m_stepMs(m_startMs) {
    if (param.host) StrCopy(m_host, param.host, ArrayLength(m_host));
    const std::vector<u8> former = ReadContent(FILE_ID_OF_INDEX);
    m_former.Load(static_cast<u32>(former.size()), former.data(), param.releaseKey);
    m_outdated = ReadOutdated();
    m_retryAtMs = m_startMs;
    m_thread = ThreadCreate(Run, this, u"Downloads");
}

FileClient::~FileClient() {
    m_isEnding = true;
    m_wake.Set();
    ExeThreadWaitAndClose(m_thread);
    CommitWrites();
    if (m_line) m_line->Close();
}

u32 FileClient::Run(void * client) {
    auto * self = static_cast<FileClient *>(client);
    while (!self->m_isEnding) self->m_wake.Wait(self->Work());
    return 0;
}

u32 FileClient::Work() {
    constexpr u32 SOON = 0, LATER = 250;
    constexpr i32 PATIENCE_MS = 15000;  // a line that was cut somewhere on the way says nothing
    FileArrival arrival;
    bool isBusy = false;
    if (m_isStale) DropIndex();
    if (!m_line && m_isAwaited) RetrySoon();
    if (!m_line && ExeTimeDiff(ExeTimeGetMs(), m_retryAtMs) >= 0) Connect();
    for (u32 i = 0; i < 64 && m_line && m_line->Take(&arrival) && !m_isEnding; ++i) {
        isBusy = true;
        switch (arrival.kind) {
        case FileArrival::INDEX: OnIndex(arrival.data); break;
        case FileArrival::ENDED: OnEnd(); break;
        default: OnFile(arrival); SendRequests();  // the server never waits for us
        }
    }
    if (isBusy) m_heardMs = ExeTimeGetMs();  // it may have waited here while this thread waited for the disk
    CountBytes();
    const i32 silentMs = ExeTimeDiff(ExeTimeGetMs(), m_heardMs);
    if (m_line && m_line->TryNext())
        m_heardMs = ExeTimeGetMs();
    else if (m_line && silentMs > PATIENCE_MS)
        OnEnd();
    GatherWrites(isBusy);
    if (!m_line) return LATER;
    isBusy |= CompareSome();
    SendRequests();
    KeepIndex();
    if (!isBusy && m_isLineReady && m_flight.empty())
        m_failures = 0;  // nothing is wanted, and the line stands
    return isBusy ? SOON : LATER;
}

void FileClient::CountBytes() {
    if (!m_line) return;
    const u64 received = m_line->receivedBytes.exchange(0);
    const bool isOwed = !m_isLineReady || !m_flight.empty();
    if (received || !isOwed) m_heardMs = ExeTimeGetMs();
    CritSectGuard guard(&m_lock);
    m_partBytes = m_line->partBytes;
    m_bytesReceived += received;
    if (received) m_stepMs = ExeTimeGetMs();
}

// A commit waits for the disk. So there is one when nothing more comes, and now and then.
void FileClient::GatherWrites(bool isBusy) {
    constexpr u64 MOST_BYTES = 64 << 20;
    constexpr u32 MOST_MS = 3000, QUIET_MS = 200;
    const u32 nowMs = ExeTimeGetMs();
    if (isBusy) {
        if (!m_isGathering) {
            FileSetAutoCommit(nullptr, false);
            m_isGathering = true;
            m_gathered = 0;
            m_gatheringSinceMs = nowMs;
        }
        m_lastBusyMs = nowMs;
    }
    if (!m_isGathering) return;
    if (m_gathered <= MOST_BYTES && nowMs - m_gatheringSinceMs < MOST_MS && nowMs - m_lastBusyMs < QUIET_MS)
        return;
    CommitWrites();
}

void FileClient::CommitWrites() {
    if (std::exchange(m_isGathering, false)) FileSetAutoCommit(nullptr, true);
}

void FileClient::RetrySoon() {
    constexpr u32 SOON_MS = 2000;
    const u32 soon = ExeTimeGetMs() + SOON_MS;
    if (ExeTimeDiff(m_retryAtMs, soon) > 0) m_retryAtMs = soon;
}

void FileClient::Connect() {
    m_heardMs = ExeTimeGetMs();
    m_line = FileLine::Open(m_host[0] ? m_host : nullptr, m_param.addr, ProductGetBuild(), &m_wake);
}

void FileClient::OnEnd() {
    constexpr u32 FIRST_MS = 500, MOST_DOUBLINGS = 6;
    m_retryAtMs = ExeTimeGetMs() + (FIRST_MS << std::min<u32>(m_failures, MOST_DOUBLINGS));
    ++m_failures;
    if (!m_flight.empty() && CountBreak(m_flight.front())) {
        CritSectGuard guard(&m_lock);
        if (m_flight.front() == PROGRAM)
            m_programState = Program::FAILED;
        else
            GiveUp(m_flight.front());
        m_flight.pop_front();
    }
    Disconnect();
}

// A bad line breaks now here, now there. A file that the server cannot send ends it each time at the same place, but
// for what was still under way. The program can wait for the next start, whatever the reason.
bool FileClient::CountBreak(u32 row) {
    constexpr u32 MOST_BREAKS = 4;
    const u32 fileId = row == PROGRAM ? FILE_ID_OF_PROGRAM : u32{m_index[row].id};
    const u32 place = row == PROGRAM ? 0 : m_line->partBytes.load();
    Break & last = m_breaks[fileId];
    const u32 apart = std::max(place, last.place) - std::min(place, last.place);
    last = {place, apart <= FILE_WINDOW_BYTES ? last.times + 1 : 1};
    return last.times >= MOST_BREAKS;
}

void FileClient::Disconnect() {
    CountBytes();
    std::exchange(m_line, nullptr)->Close();
    m_isLineReady = false;
    CritSectGuard guard(&m_lock);
    for (const u32 row : m_flight) {   // the one in which the line broke comes behind them
        if (row == PROGRAM) continue;  // the next index asks for it again
        m_rows[row].state = ABSENT;
        m_queues[m_rows[row].priority].push_front(row);
    }
    m_flight.clear();
    m_flightBytes = 0;
    m_partBytes = 0;
    // Who has all that he asked for can wait: many lose their connection at once, and the servers have to come back.
    if (m_hasIndex)
        m_isAwaited = std::ranges::any_of(m_rows, [](const Row & row) {
            return row.priority == FILE_PRIORITY_FIRST && row.state != THERE && row.state != FAILED;
        });
}

// A server tells its index once a connection.
void FileClient::DropIndex() {
    if (m_line) Disconnect();
    m_failures = 0;
    m_retryAtMs = ExeTimeGetMs();
    CritSectGuard guard(&m_lock);
    m_hasIndex = m_isStale = false;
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

// What the former index has otherwise may come from now on. Its word for such a file counts no more, also when the maker
// takes his change back before all the others have come.
std::vector<FileClient::Row> FileClient::MakeRows(const FileIndex & index) {
    std::vector<Row> rows(index.Count());
    const usize outdated = m_outdated.size();
    for (u32 i = 0; i < index.Count(); ++i) {
        const u32 id = index[i].id, former = m_former.Find(id);
        const bool isSame =
            former != FileIndex::NONE && std::ranges::equal(index[i].hash, m_former[former].hash);
        if (former != FileIndex::NONE && !isSame) m_outdated.insert(id);
        const bool isRight = isSame && !m_param.checksAll && !m_outdated.contains(id);
        rows[i].state = IsOurs(id) ? FAILED : !Exists(id) ? ABSENT : isRight ? THERE : UNCOMPARED;
    }
    if (m_outdated.size() != outdated) WriteOutdated(m_outdated);
    return rows;
}

void FileClient::OnIndex(const std::vector<u8> & data) {
    FileIndex index;
    if (!index.Load(static_cast<u32>(data.size()), data.data(), m_param.releaseKey)) {
        LogMsg(LOG_ERROR, "The file server's index is not the maker's");
        Disconnect();
        m_retryAtMs = ExeTimeGetMs() + 60000;
        ++m_failures;
        return;
    }
    for (u32 i = 0; i < m_former.Count(); ++i) {
        const u32 id = m_former[i].id;
        if (index.Find(id) == FileIndex::NONE && index.Find(FileOf(id)) == FileIndex::NONE && !IsOurs(id) &&
            Exists(id))
            FileDelete(nullptr, FileOf(id));
    }
    std::vector<Row> rows = MakeRows(index);
    const bool isNewer = IsNewProgram(index.Header());
    const bool hasNewer =
        m_program && HasHash(m_program->data(), m_program->size(), index.Header().programHash);
    m_isLineReady = true;
    m_isAwaited = false;
    m_nextCompared = 0;
    m_isIndexKept = false;

    CritSectGuard guard(&m_lock);
    for (u32 i = 0; i < m_rows.size(); ++i) {  // a connection later: who waits still waits
        const Row & former = m_rows[i];
        if (former.priority) m_early[u32{m_index[i].id}] = static_cast<FilePriority>(former.priority);
        if (former.state != FAILED) continue;
        const u32 row = index.Find(m_index[i].id);
        if (row != FileIndex::NONE && std::ranges::equal(index[row].hash, m_index[i].hash))
            rows[row] = former;
    }
    m_index = std::move(index);
    m_rows = std::move(rows);
    for (auto & queue : m_queues) queue.clear();
    m_doubted.clear();
    m_hasIndex = true;
    m_isCompared = false;
    for (u32 i = 0; i < m_rows.size(); ++i)
        Want(i, m_param.wantsAll ? FILE_PRIORITY_FIRST : m_sets[m_index[i].set]);
    for (const auto & [id, priority] : std::exchange(m_early, {}))
        if (const u32 row = m_index.Find(id); row != FileIndex::NONE) Want(row, priority);
    if (hasNewer)
        m_programState = Program::THERE;
    else if (m_programState != Program::FAILED)
        m_programState = isNewer ? Program::COMING : Program::NONE;
    if (m_programState == Program::COMING) {
        m_line->Request(FILE_ID_OF_PROGRAM, 0, m_index.Header().programBytes);
        m_flight.push_back(PROGRAM);
    }
}

// What somebody waits for goes first, and of the rest the start set.
u32 FileClient::NextUncompared() {
    CritSectGuard guard(&m_lock);
    while (!m_doubted.empty()) {
        const u32 row = m_doubted.front();
        m_doubted.pop_front();
        if (m_rows[row].state == UNCOMPARED) return row;
    }
    for (const u32 count = m_index.Count(); m_nextCompared < 2 * count;) {
        const bool isFirstRound = m_nextCompared < count;
        const u32 row = m_nextCompared++ % count;
        if (m_rows[row].state == UNCOMPARED && (!isFirstRound || m_index[row].set == FILE_SET_START))
            return row;
    }
    m_isCompared = true;
    return FileIndex::NONE;
}

bool FileClient::CompareSome() {
    constexpr u32 SLICE_BYTES = 4 << 20;
    if (!m_hasIndex || m_isCompared) return false;
    for (u64 bytes = 0; bytes <= SLICE_BYTES;) {
        const u32 row = NextUncompared();
        if (row == FileIndex::NONE) return false;
        bytes += m_index[row].bytes;
        Compare(row);
    }
    return true;
}

void FileClient::Compare(u32 row) {
    const FileIndexRow & wanted = m_index[row];
    const std::vector<u8> content = ReadContent(wanted.id);
    u32 version;
    const bool isRight = HasHash(content.data(), content.size(), wanted.hash, &version);
    const bool isDeleted = !isRight && wanted.set == FILE_SET_DEMAND;  // it comes when it is wanted
    if (isDeleted) FileDelete(nullptr, FileOf(wanted.id));
    CritSectGuard guard(&m_lock);
    if (isDeleted) FetchSides(FileOf(wanted.id));
    m_stepMs = ExeTimeGetMs();
    Row & state = m_rows[row];
    state.state = isRight ? THERE : ABSENT;
    state.oldVersion = !isRight && wanted.set != FILE_SET_DEMAND ? version : 0;
    if (isRight) return;
    if (state.oldVersion && !state.priority) state.priority = FILE_PRIORITY_BACKGROUND;
    if (state.priority) m_queues[state.priority].push_back(row);
}

void FileClient::FetchSides(u32 fileId) {
    for (u32 stream = 1; stream < FILE_SIDE_STREAMS; ++stream) {
        const u32 row = m_index.Find(FileSideId(fileId, stream));
        if (row == FileIndex::NONE || m_rows[row].state != THERE || Exists(m_index[row].id)) continue;
        m_rows[row].state = ABSENT;
        Want(row, FILE_PRIORITY_FIRST);
    }
}

void FileClient::KeepIndex() {
    if (m_isIndexKept || !m_isCompared || !m_hasIndex) return;  // without one, others read the former
    for (const Row & row : m_rows)
        if (row.oldVersion) return;
    m_isIndexKept = true;
    const TArray<u8> & bytes = m_index.Bytes();
    m_former.Load(bytes.Count(), bytes.Data(), m_param.releaseKey);
    WriteContent(FILE_ID_OF_INDEX, {bytes.begin(), bytes.end()}, FILE_PACKING_RAW);
    m_outdated.clear();
}

// --- fetching ---------------------------------------------------------------------------------------

bool FileClient::Want(u32 row, FilePriority priority) {
    Row & state = m_rows[row];
    if (state.state == THERE || state.state == FAILED || state.priority >= priority) return false;
    state.priority = priority;
    if (state.state == ABSENT) m_queues[priority].push_back(row);
    if (state.state == UNCOMPARED) m_doubted.push_back(row);
    return true;
}

// Another version that is there stays known: the index is not kept, and the next start asks again.
void FileClient::GiveUp(u32 row) {
    LogMsg(LOG_ERROR, "File %u cannot be had", u32{m_index[row].id});
    m_rows[row] = {.state = FAILED, .oldVersion = m_rows[row].oldVersion};
}

u32 FileClient::NextWanted(FilePriority priority) {
    std::deque<u32> & queue = m_queues[priority];
    while (!queue.empty()) {
        const u32 row = queue.front();
        queue.pop_front();
        if (m_rows[row].state == ABSENT && m_rows[row].priority == priority) return row;
    }
    return FileIndex::NONE;
}

// Some are always on their way; not so many that one which is wanted now has to wait for long.
void FileClient::SendRequests() {
    constexpr u64 MOST_BYTES = 4 << 20;
    constexpr u32 MOST_FILES = 256;
    if (!m_isLineReady) return;
    CritSectGuard guard(&m_lock);
    for (u32 priority = FILE_PRIORITY_FIRST; priority > FILE_PRIORITY_NONE; --priority) {
        const bool isSlow = priority == FILE_PRIORITY_BACKGROUND && !m_isFast;
        const u32 most = isSlow ? 1 : MOST_FILES;
        while (m_flight.size() < most && m_flightBytes < MOST_BYTES) {
            const u32 row = NextWanted(static_cast<FilePriority>(priority));
            if (row == FileIndex::NONE) break;
            const FileIndexRow & file = m_index[row];
            const u32 version = m_rows[row].tries ? 0 : m_rows[row].oldVersion;
            m_rows[row].state = ASKED;
            m_flight.push_back(row);
            m_flightBytes += file.bytes;
            m_line->Request(file.id, version, file.bytes);
        }
    }
}

static bool Unpack(const FileArrival & arrival, u32 fileId, std::vector<u8> * data) {
    const FileMsgHeader & header = arrival.header;
    if (header.packing == FILE_PACKING_RAW)
        return *data = arrival.data, header.storedBytes == header.fullBytes;
    const std::vector<u8> older =
        header.packing == FILE_PACKING_DELTA ? ReadContent(fileId) : std::vector<u8>();
    data->resize(header.fullBytes);
    return CmpDecompress(data->data(), header.fullBytes, arrival.data.data(), header.storedBytes,
                         older.empty() ? nullptr : older.data(), static_cast<u32>(older.size()));
}

void FileClient::OnFile(const FileArrival & arrival) {
    constexpr u32 MOST_TRIES = 2;
    std::vector<u8> data;
    const u32 row = m_flight.front();
    m_flight.pop_front();
    const bool isUnpacked = arrival.kind == FileArrival::FILE && Unpack(arrival, arrival.header.id, &data);
    if (row == PROGRAM) return OnProgram(isUnpacked ? data : std::vector<u8>());
    const FileIndexRow & file = m_index[row];
    m_flightBytes -= file.bytes;
    const bool isGood = isUnpacked && data.size() == file.bytes &&
                        HasHash(data.data(), data.size(), file.hash) &&
                        WriteContent(file.id, data, static_cast<FilePacking>(arrival.header.packing));

    CritSectGuard guard(&m_lock);
    Row & state = m_rows[row];
    m_gathered += data.size();
    if (isGood) {
        m_failures = 0;
        state = {.state = THERE};
        FetchSides(file.id);
    } else if (arrival.kind == FileArrival::FILE && ++state.tries < MOST_TRIES) {
        state.state = ABSENT;
        m_queues[state.priority].push_front(row);
    } else {
        GiveUp(row);
    }
}

void FileClient::OnProgram(const std::vector<u8> & data) {
    const FileIndexHeader & wanted = m_index.Header();
    const bool isGood =
        data.size() == wanted.programBytes && HasHash(data.data(), data.size(), wanted.programHash);
    if (!isGood) LogMsg(LOG_ERROR, "The newer program is damaged: this one goes on");
    CritSectGuard guard(&m_lock);
    m_programState = isGood ? Program::THERE : Program::NONE;
    if (!isGood) return;
    m_failures = 0;
    m_program = std::make_shared<const std::vector<u8>>(data);
}

// --- for the others ---------------------------------------------------------------------------------

void FileClient::Request(u32 count, const u32 * fileIds, FilePriority priority) {
    bool isNew = false;
    {
        CritSectGuard guard(&m_lock);
        for (u32 i = 0; i < count; ++i) {
            if (!m_hasIndex) {
                if (!fileIds[i] || FileExists(nullptr, fileIds[i])) continue;
                FilePriority & known = m_early[fileIds[i]];
                isNew |= known < priority;
                known = std::max(known, priority);
                continue;
            }
            const u32 row = m_index.Find(fileIds[i]);
            isNew |= row != FileIndex::NONE && Want(row, priority);
        }
    }
    if (!isNew) return;
    if (priority == FILE_PRIORITY_FIRST) m_isAwaited = true;
    m_wake.Set();
}

void FileClient::RequestSet(FileSet set, FilePriority priority) {
    {
        CritSectGuard guard(&m_lock);
        m_sets[set] = std::max(m_sets[set], priority);
        for (u32 i = 0; i < m_rows.size(); ++i)
            if (m_index[i].set == set) Want(i, priority);
    }
    m_wake.Set();
}

void FileClient::Cancel() {
    CritSectGuard guard(&m_lock);
    std::erase_if(m_early, [](const auto & early) { return early.second < FILE_PRIORITY_FIRST; });
    for (FilePriority & priority : m_sets)
        if (priority < FILE_PRIORITY_FIRST) priority = FILE_PRIORITY_NONE;
    for (Row & row : m_rows)
        if (row.priority < FILE_PRIORITY_FIRST && row.state != ASKED && !row.oldVersion)
            row.priority = FILE_PRIORITY_NONE;
}

FileStatus FileClient::GetStatus(u32 fileId) {
    CritSectGuard guard(&m_lock);
    if (!fileId) return FileStatus::THERE;
    const u32 row = m_index.Find(fileId);
    if (row != FileIndex::NONE && m_hasIndex)
        return m_rows[row].state == THERE    ? FileStatus::THERE
               : m_rows[row].state == FAILED ? FileStatus::NOT_TO_BE_HAD
                                             : FileStatus::COMING;
    return FileExists(nullptr, fileId) ? FileStatus::THERE
           : m_hasIndex                ? FileStatus::NOT_TO_BE_HAD
                                       : FileStatus::COMING;
}

FileClientProgress FileClient::GetProgress() {
    CritSectGuard guard(&m_lock);
    FileClientProgress progress = {0, 0, m_bytesReceived};
    if (m_programState == Program::COMING) progress.bytesLeft = m_index.Header().programBytes;
    for (u32 i = 0; i < m_rows.size(); ++i) {
        if (!m_rows[i].priority || (m_rows[i].state != ABSENT && m_rows[i].state != ASKED)) continue;
        ++progress.filesLeft;
        progress.bytesLeft += m_index[i].bytes;
    }
    progress.bytesLeft -= std::min<u64>(progress.bytesLeft, m_partBytes);
    return progress;
}

bool FileClient::MayBring() { return GetProgress().filesLeft || (!HasIndex() && !IsSilent(m_startMs)); }

bool FileClient::HasIndex() {
    CritSectGuard guard(&m_lock);
    return m_hasIndex && !m_isStale;
}

bool FileClient::IsSetThere(FileSet set) const {
    for (u32 i = 0; i < m_rows.size(); ++i)
        if (m_index[i].set == set && m_rows[i].state != THERE && m_rows[i].state != FAILED) return false;
    return true;
}

// What lies beside them harms nobody when it is missing.
bool FileClient::HasStartFiles() const {
    const FileIndex & index = m_hasIndex ? m_index : m_former;
    if (!index.Count()) return Exists(m_param.startFile);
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
    const bool hasIndex = m_hasIndex && !m_isStale;
    if (hasIndex && m_programState != Program::COMING && IsSetThere(FILE_SET_START))
        return HasStartFiles() ? FileReadiness::READY : FileReadiness::HOPELESS;
    const bool isSlow = !hasIndex && (m_failures || ExeTimeDiff(ExeTimeGetMs(), m_startMs) >= INDEX_MS);
    if ((isSilent || isSlow) && HasStartFiles()) return FileReadiness::SILENT;
    return isSilent ? FileReadiness::HOPELESS : FileReadiness::COMING;
}

bool FileClient::IsSilent(u32 sinceMs) {
    constexpr i32 PATIENCE_MS = 30000;
    const u32 nowMs = ExeTimeGetMs();
    CritSectGuard guard(&m_lock);
    return std::min(ExeTimeDiff(nowMs, m_stepMs), ExeTimeDiff(nowMs, sinceMs)) >= PATIENCE_MS;
}

bool FileClient::HasSet(FileSet set) {
    CritSectGuard guard(&m_lock);
    if (m_hasIndex) return IsSetThere(set);
    for (u32 i = 0; i < m_former.Count(); ++i)
        if (m_former[i].set == set && !Exists(m_former[i].id)) return false;
    return m_former.Count() != 0;
}

std::shared_ptr<const std::vector<u8>> FileClient::GetProgram(bool * isComing) {
    CritSectGuard guard(&m_lock);
    *isComing = m_programState == Program::COMING;
    return m_programState == Program::THERE ? m_program : nullptr;
}
