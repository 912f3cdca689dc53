/*
 * Keeps the files of an archive in step with a signed index that a file server publishes. A thread
 * started by the constructor repeats Update, which connects, accepts an index, verifies stored
 * files by hash, requests what is missing, stores replies and finally saves the index as the base
 * for the next start. Other threads queue requests and ask for status or progress; m_lock guards
 * the queue, the program state and the counters they share with the thread, and m_wake cuts its
 * sleep short. Replies carry no id of their request, so they are matched by order, and a lost
 * connection puts the requests in flight back into the queue.
 */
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

// A published id packs a file id and a side stream into one number. With a stride of S, the id 2 *
// S + 7 is stream 2 of file 7, and ids below S are the files themselves, stream 0.
static u32 ToFileId(u32 publishedId) { return publishedId % FILE_SIDE_ID_STRIDE; }
static u32 ToStream(u32 publishedId) { return publishedId / FILE_SIDE_ID_STRIDE; }
static bool IsStored(u32 publishedId) {
    return FileExists(DEFAULT_ARCHIVE, ToFileId(publishedId), ToStream(publishedId));
}

constexpr u32 FILE_ID_OF_INDEX_NUMBER = 11;  // not stored with the index, which its successor replaces

// Files that belong to the player or to this client. Downloads never write to them.
static bool IsLocalFile(u32 publishedId) {
    constexpr u32 PREFERENCES_FILE_ID = 3;
    const u32 fileId = ToFileId(publishedId);
    // The test uses the id without its stream, so the side streams of a local file are local, too.
    return !fileId || fileId == PREFERENCES_FILE_ID || fileId == FILE_ID_OF_INDEX_NUMBER ||
           fileId == FILE_ID_OF_INDEX || (publishedId & FILE_ID_RESERVED_BIT);
}

// If asked, hands out the first four bytes of the digest as the version of the content. It is set
// on a mismatch as well, because VerifyFile tells the queue which old version is stored.
static bool MatchesHash(const void * data, usize bytes, const u8 (&hash)[FILE_HASH_BYTES],
                        u32 * version = nullptr) {
    u8 digest[SHA256_DIGEST_BYTES];
    Sha256Info sha;
    Sha256Init(&sha);
    Sha256Update(&sha, static_cast<u32>(bytes), data);
    Sha256Final(&sha, digest);
    if (version) *version = MemLoad<u32>(digest);
    // Reads as many bytes of the expected hash as the digest has, so FILE_HASH_BYTES must not be
    // smaller than SHA256_DIGEST_BYTES.
    return std::equal(std::begin(digest), std::end(digest), std::begin(hash));
}

// A missing file, a failed open and an empty file all give an empty vector; callers tell them
// apart, where it matters, with IsStored or the hash.
static std::vector<u8> ReadContent(u32 publishedId) {
    if (!IsStored(publishedId)) return {};  // opening a missing file would request its download
    const HandleOwner<HFile> file(
        FileOpenArchiveId(DEFAULT_ARCHIVE, ToFileId(publishedId), ToStream(publishedId), FILE_OPEN_READ));
    u32 bytes = 0;
    const auto * data = file ? static_cast<const u8 *>(FileLock(file, &bytes)) : nullptr;
    std::vector<u8> content(data, data + (data ? bytes : 0));
    if (data) FileUnlock(file, data);
    return content;
}

// Files that the server sends unpacked are stored unpacked: packing would take ten times as long as all other steps.
static bool WriteStream(u32 publishedId, const std::vector<u8> & data, FilePacking packing) {
    // The data is unpacked in either case. The packing that the server used merely decides whether
    // the archive gets the raw flag.
    const u32 flags = FILE_OPEN_WRITE | (packing == FILE_PACKING_RAW ? FILE_OPEN_RAW : 0);
    const HandleOwner<HFile> file(
        FileOpenArchiveId(DEFAULT_ARCHIVE, ToFileId(publishedId), ToStream(publishedId), flags));
    return file && FileWrite(file, data.data(), static_cast<u32>(data.size()));
}

// In the archive that is installed with the program, duplicates share their streams. A file that gets a side stream
// of its own no longer shares them.
static bool SeparateFromDuplicates(u32 fileId) {
    u32 lowestId, highestId;
    if (!FileGetIdRange(DEFAULT_ARCHIVE, fileId, &lowestId, &highestId) || lowestId == highestId) return true;
    std::map<u32, std::vector<u8>> streams;
    for (u32 stream = 0; stream < FILE_SIDE_STREAMS; ++stream)
        if (const u32 id = FileSideStreamId(fileId, stream); IsStored(id)) streams[id] = ReadContent(id);
    FileDelete(DEFAULT_ARCHIVE, fileId);
    return std::ranges::all_of(streams, [](const auto & stream) {
        const auto & [publishedId, content] = stream;
        return WriteStream(publishedId, content, FILE_PACKING_RAW);
    });
}

// Writing a main stream first deletes the old file and with it the side streams, so after a
// download or a copy the caller uses RestoreSideStreams to have them fetched again. Writing a side
// stream keeps the rest of the file but must first end the sharing with duplicates.
static bool WriteContent(u32 publishedId, const std::vector<u8> & data, FilePacking packing) {
    if (ToStream(publishedId) && !SeparateFromDuplicates(ToFileId(publishedId))) return false;
    if (!ToStream(publishedId) && IsStored(publishedId))
        FileDelete(DEFAULT_ARCHIVE, publishedId);  // with its side streams
    return WriteStream(publishedId, data, packing);
}

// Copies the packed bytes.
static bool CopyContent(u32 publishedId, u32 sourcePublishedId) {
    if (ToStream(publishedId) && !SeparateFromDuplicates(ToFileId(publishedId))) return false;
    if (!ToStream(publishedId) && IsStored(publishedId)) FileDelete(DEFAULT_ARCHIVE, publishedId);
    return ExeArchiveCopyStream(FileGetObject(DEFAULT_ARCHIVE), ToFileId(publishedId), ToStream(publishedId),
                                ToFileId(sourcePublishedId), ToStream(sourcePublishedId));
}

// deleted with the index when another one is saved
static u32 GetUntrustedFilesId() { return FileSideStreamId(FILE_ID_OF_INDEX, 1); }

static std::set<u32> ReadUntrustedFiles() {
    std::set<u32> fileIds;
    const std::vector<u8> data = ReadContent(GetUntrustedFilesId());
    // The bound drops an incomplete id at the end: 10 bytes give the two ids at offsets 0 and 4. A
    // missing list gives an empty set.
    for (usize offset = 0; offset + sizeof(u32) <= data.size(); offset += sizeof(u32))
        fileIds.insert(MemLoad<u32>(&data[offset]));
    return fileIds;
}

// Stores four bytes per id, so three ids take 12 bytes. The list is a side stream of the saved
// index, which stays in place while the list grows.
static void WriteUntrustedFiles(const std::set<u32> & fileIds) {
    std::vector<u8> data(fileIds.size() * sizeof(u32));
    u8 * cursor = data.data();
    for (const u32 id : fileIds) MemStore(std::exchange(cursor, cursor + sizeof(id)), id);
    WriteStream(GetUntrustedFilesId(), data, FILE_PACKING_RAW);
}

// Written to and read from the archive as raw bytes. Its size is the sole format check, so a
// change of the fields must take old content of the same size into account.
struct SavedIndexNumber {
    u64 key;  // identifies the release key, because each publisher numbers its indexes separately
    u64 number;
};

// Shortens the SHA-256 digest of the key's memory to its first eight bytes. This works as long as
// RsaKey is plain data without pointers.
static u64 HashKey(const RsaKey & key) {
    u8 digest[SHA256_DIGEST_BYTES];
    CryptHash(CRYPT_SHA256, digest, sizeof(key), &key);
    return MemLoad<u64>(digest);
}

// Gives 0 if nothing is saved, the size differs or the number belongs to another release key.
// OnIndex then accepts an index with any number.
static u64 ReadIndexNumber(const RsaKey & key) {
    SavedIndexNumber saved = {};
    const std::vector<u8> data = ReadContent(FILE_ID_OF_INDEX_NUMBER);
    if (data.size() == sizeof(saved)) MemCopy(&saved, data.data(), sizeof(saved));
    return saved.key == HashKey(key) ? saved.number : 0;
}

// --- the client's thread ----------------------------------------------------------------------------

FileClient::FileClient(const FileClientParam & param)
    : m_param(param), m_startMs(ExeTimeGetMs()), m_lastProgressMs(m_startMs) {
    if (param.host) StrCopy(m_host, param.host, ArrayLength(m_host));
    // Taken before the index is read, so a rollback that happens after this line shows up as a
    // changed count in UpdateDiskState.
    m_rollbackCount = FileGetRollbackCount(DEFAULT_ARCHIVE);
    ReadPreviousIndex();
    // The queue has no index yet, so HasStartFiles checks the saved one. Without entries it would
    // look at the start file alone, which is why the count is tested first.
    m_hadStartFiles = m_previousIndex.Count() && HasStartFiles();
    // True on the first starts after a program update: the saved index offered build 100, say, and
    // build 101 is running. GetReadiness then does not fall back to the old files merely because
    // the new index is late.
    m_isProgramUpdated =
        m_previousIndex.Header().programBytes && m_previousIndex.Header().build < ProductGetBuild();
    m_retryAtMs = m_startMs;
    // Comes last, because Run uses the fields above at once.
    m_thread = ThreadCreate(Run, this, u"Downloads");
}

void FileClient::ReadPreviousIndex() {
    const std::vector<u8> data = ReadContent(FILE_ID_OF_INDEX);
    FileIndex index;
    index.Load(static_cast<u32>(data.size()), data.data(), m_param.releaseKey);
    m_untrustedFiles = ReadUntrustedFiles();
    // The maximum keeps the number from falling when this runs again after a rollback that also
    // undid the saved number.
    m_highestIndexNumber = std::max(m_highestIndexNumber, ReadIndexNumber(m_param.releaseKey));
    // The index is loaded outside the lock and moved in under it, because HasSet and HasStartFiles
    // read it on other threads.
    CritSectGuard guard(&m_lock);
    m_previousIndex = std::move(index);
}

FileClient::~FileClient() { Stop(); }

void FileClient::Stop() {
    if (!m_thread) return;
    // The flag is set before the wake, so that the thread sees it when its wait ends. The batch
    // and the session are touched after the thread has ended, and the connection stays open until
    // then because Run still takes a finished program from it. A second call finds no thread and
    // returns.
    m_isStopping = true;
    m_wake.Set();
    ExeThreadWaitAndClose(std::exchange(m_thread, nullptr));
    m_commitBatch.Commit();
    if (m_session) m_session->connection->Close();
    m_session.reset();
}

void FileClient::OnGameStarted() {
    m_isGameRunning = true;
    // Makes the thread look at UpdateProgramRequest again, which may now put the game's files
    // before the program.
    m_wake.Set();
}

// Handles a program that is complete when the client stops: otherwise the next start would download it again.
u32 FileClient::Run(void * client) {
    auto * self = static_cast<FileClient *>(client);
    FileServerEvent event;
    while (!self->m_isStopping)
        self->m_wake.Wait(self->Update());  // Update returns the milliseconds until its next call
    const std::optional<Session> & session = self->m_session;
    // Each event taken here must pop one request, even if its file is discarded, or the program's
    // reply would be matched to the wrong request. The loop ends once OnProgram clears
    // isProgramRequested or no event is waiting.
    while (session && session->isProgramRequested && session->connection->TakeEvent(&event) &&
           event.kind != FileServerEvent::DISCONNECTED)
        if (self->m_queue.PopInFlight() == DownloadQueue::PROGRAM) self->OnProgram(event);
    return 0;
}

u32 FileClient::Update() {
    constexpr u32 NOW_MS = 0, IDLE_MS = 250;
    constexpr i32 TIMEOUT_MS = 15000;  // a connection that was cut on the way reports no error
    FileServerEvent event;
    bool isBusy = false;
    // While writes are blocked, replies are still handled, but no further files are requested.
    const bool canWrite = UpdateDiskState();
    if (m_isIndexStale) DropIndex();
    if (!m_session && m_hasUrgentRequests) LimitRetryDelay();
    if (!m_session && ExeTimeDiff(ExeTimeGetMs(), m_retryAtMs) >= 0) Connect();
    // At most 64 events per pass, so that verification and commits get their turn under a steady
    // stream. The session is tested each time, because a rejected index or a lost connection
    // resets it.
    for (u32 i = 0; i < 64 && !m_isStopping && m_session && m_session->connection->TakeEvent(&event); ++i) {
        isBusy = true;
        switch (event.kind) {
        case FileServerEvent::INDEX: OnIndex(event.data); break;
        case FileServerEvent::DISCONNECTED: OnDisconnected(); break;
        default:
            OnReply(event);
            if (canWrite) RequestNextFiles();  // keep requests in flight while replies are handled
        }
    }
    // Must precede the test for silence: parts of a large file that is still arriving count as a
    // sign of life, although they raise no event yet.
    UpdateReceivedBytes();
    // The replies may have waited while this thread waited for the disk: that is no silence of the server.
    if (m_session && (isBusy || m_session->connection->TryNextAddr()))
        m_session->lastReceiveMs = ExeTimeGetMs();
    else if (m_session && ExeTimeDiff(ExeTimeGetMs(), m_session->lastReceiveMs) > TIMEOUT_MS)
        OnDisconnected();
    // Also runs without a session, so that a batch left open by a lost connection is committed.
    m_commitBatch.Update(isBusy, m_queue.HasInFlight());
    if (!m_session) return IDLE_MS;
    isBusy |= VerifyNextFiles();
    // May close the session to interrupt the program, so the steps after it have to check for a
    // session themselves.
    UpdateProgramRequest();
    if (canWrite) RequestNextFiles();
    TrySaveIndex();
    if (!isBusy && HasSessionIndex() && !m_queue.HasInFlight())
        m_failedConnections = 0;  // idle, and connected
    return isBusy ? NOW_MS : IDLE_MS;
}

// After a full disk, the archive may have rolled back the last writes: verify its files again.
bool FileClient::UpdateDiskState() {
    const bool isWriteBlocked = FileIsWriteBlocked(DEFAULT_ARCHIVE);
    const u32 rollbackCount = FileGetRollbackCount(DEFAULT_ARCHIVE);
    // Any change of the count means that writes were undone. The saved state is read again, and
    // the stale index is dropped later in the same pass, so the next OnIndex works out the state
    // of every entry anew.
    if (std::exchange(m_rollbackCount, rollbackCount) != rollbackCount) {
        ReadPreviousIndex();
        m_isIndexStale = true;
    }
    return !isWriteBlocked;
}

void FileClient::UpdateReceivedBytes() {
    if (!m_session) return;
    // Takes the bytes that arrived since the last call and resets the counter, so that no byte is
    // counted twice.
    const u64 newBytes = m_session->connection->receivedBytes.exchange(0);
    // Silence counts against the server while an index or a reply is due. An idle client keeps
    // renewing the time and does not run into the timeout.
    const bool isReplyDue = !HasSessionIndex() || m_queue.HasInFlight();
    if (newBytes || !isReplyDue) m_session->lastReceiveMs = ExeTimeGetMs();
    CritSectGuard guard(&m_lock);
    m_queue.AddReceivedBytes(newBytes, ExeTimeGetMs());
    m_partialFileBytes = m_session->connection->partialFileBytes;
    m_bytesReceived += newBytes;
    // Bytes of a rejected index are no progress. Otherwise each new attempt would restart the
    // clock of IsStalled, and the client would keep looking alive.
    if (newBytes && !m_isIndexRejected) m_lastProgressMs = ExeTimeGetMs();
}

// Suspends the archive's automatic commits while files arrive, so that many writes share one
// commit. The batch ends above 64 MB, after 15 s, or after 200 ms without work or requests in
// flight: if the last busy pass was at 5000 ms, an idle pass at 5250 ms commits. The unsigned
// differences stay right when the clock wraps around.
void DownloadCommitBatch::Update(bool isBusy, bool hasInFlight) {
    constexpr u64 MAX_BYTES = 64 << 20;
    constexpr u32 MAX_DELAY_MS = 15000, IDLE_MS = 200;
    const u32 nowMs = ExeTimeGetMs();
    if (isBusy && !m_isOpen) {
        FileSetAutoCommit(DEFAULT_ARCHIVE, false);
        m_isOpen = true;
        m_startMs = nowMs;
    }
    if (isBusy || hasInFlight) m_lastBusyMs = nowMs;
    if (m_bytes > MAX_BYTES || nowMs - m_startMs >= MAX_DELAY_MS || nowMs - m_lastBusyMs >= IDLE_MS) Commit();
}

void DownloadCommitBatch::Commit() {
    // Resets all fields in the same step, so the next busy pass opens a new batch. Without an open
    // batch, nothing is switched.
    if (std::exchange(*this, {}).m_isOpen) FileSetAutoCommit(DEFAULT_ARCHIVE, true);
}

void FileClient::LimitRetryDelay() {
    constexpr u32 MAX_DELAY_MS = 2000;
    const u32 latestMs = ExeTimeGetMs() + MAX_DELAY_MS;
    // Moves the next attempt forward, not back. An attempt due in 20 s becomes due in 2 s, and
    // later passes leave it there because their own limit lies further ahead.
    if (ExeTimeDiff(m_retryAtMs, latestMs) > 0) m_retryAtMs = latestMs;
}

void FileClient::Connect() {
    // The version of the last index goes along, so that the server can answer with an empty index
    // if that one is still current; see OnIndex.
    FileConnection * const connection = FileConnection::Open(
        m_host[0] ? m_host : nullptr, m_param.addr, ProductGetBuild(), &m_wake, GetLastIndex().Version());
    m_session = Session{.connection = connection, .lastReceiveMs = ExeTimeGetMs()};
}

void FileClient::OnDisconnected() {
    constexpr u32 FIRST_RETRY_MS = 500, MAX_DOUBLINGS = 6;
    // The delay doubles with each failure in a row: 500 ms, 1 s, 2 s and so on, up to 500 << 6 =
    // 32 s.
    m_retryAtMs = ExeTimeGetMs() + (FIRST_RETRY_MS << std::min<u32>(m_failedConnections, MAX_DOUBLINGS));
    ++m_failedConnections;
    {
        CritSectGuard guard(&m_lock);
        // Must run before Disconnect, which discards the session whose partial bytes are passed
        // here. FAILED outlasts the reconnection: OnIndex does not turn it back into PENDING.
        if (m_queue.OnConnectionBroken(m_session->connection->partialFileBytes, ExeTimeGetMs()))
            m_programState = ProgramState::FAILED;
    }
    Disconnect();
}

// Needs a session. It sets no time for the next attempt; callers that want a certain delay set
// m_retryAtMs themselves.
void FileClient::Disconnect() {
    // Counts the last bytes while the connection still exists, and before the guard below, because
    // it takes the lock itself.
    UpdateReceivedBytes();
    m_session->connection->Close();
    m_session.reset();
    CritSectGuard guard(&m_lock);
    m_queue.RequeueInFlight();
    m_partialFileBytes = 0;
    // Clients without urgent requests reconnect later: many lose their connection at the same time, and the servers
    // need time to restart.
    if (m_queue.HasIndex()) m_hasUrgentRequests = m_queue.HasUrgentRequests();
}

// A server sends its index once per connection, so this reconnects.
void FileClient::DropIndex() {
    if (m_session) Disconnect();
    // The disconnection is deliberate, so it neither counts as a failure nor delays the next
    // attempt.
    m_failedConnections = 0;
    m_retryAtMs = ExeTimeGetMs();
    CritSectGuard guard(&m_lock);
    m_queue.DropIndex();
    // Cleared under the same lock that drops the queue's index, so no other thread can take the
    // old index for a current one in between.
    m_isIndexStale = false;
}
void FileClient::RefreshIndex() {
    // Sets a flag instead of dropping the index here, because the session belongs to the client's
    // thread.
    m_isIndexStale = true;
    m_wake.Set();
}

// Compares the hash, too: if a publisher offers this very program under a higher build number, it would be downloaded
// forever.
static bool IsNewProgram(const FileIndexHeader & offered) {
    char16_t path[MAX_PATH];
    TArray<u8> runningProgram;
    if (!offered.programBytes || offered.build <= ProductGetBuild()) return false;
    PathGetModuleFile(path, ArrayLength(path));
    // The running program is read only if the build number is higher. If it cannot be read, no
    // update is offered.
    return OsPatchRead(path, &runningProgram) &&
           !MatchesHash(runningProgram.Data(), runningProgram.Count(), offered.programHash);
}

// --- verification -----------------------------------------------------------------------------------

// Files that changed since the saved index may be replaced from now on, so its hashes no longer vouch for them, even
// if the publisher reverts the change before all downloads are complete.
std::vector<FileState> FileClient::GetInitialStates(const FileIndex & index) {
    std::vector<FileState> states(index.Count());
    const usize oldUntrustedCount = m_untrustedFiles.size();
    for (u32 i = 0; i < index.Count(); ++i) {
        const u32 id = index[i].id, previousEntry = m_previousIndex.Find(id);
        if (IsLocalFile(id)) continue;
        const bool isUnchanged = previousEntry != FileIndex::NONE &&
                                 std::ranges::equal(index[i].hash, m_previousIndex[previousEntry].hash);
        // Example: the saved index has hash A, a new one has B, and the publisher then returns to
        // A. The file equals the saved entry again, but it may already have been replaced by B, so
        // its place in this set sends it to verification.
        if (previousEntry != FileIndex::NONE && !isUnchanged) m_untrustedFiles.insert(id);
        // A trusted file is taken as present without reading it. The start file is hashed with
        // each index, whatever the saved one says.
        const bool isTrusted = isUnchanged && !m_param.verifiesAll && !m_untrustedFiles.contains(id) &&
                               id != m_param.startFileId;
        states[i] = !IsStored(id) ? FileState::ABSENT
                    : isTrusted   ? FileState::PRESENT
                                  : FileState::UNVERIFIED;
    }
    // Written before the first download can replace a file, so that a client that stops halfway
    // still knows at the next start which files to hash.
    if (m_untrustedFiles.size() != oldUntrustedCount) WriteUntrustedFiles(m_untrustedFiles);
    return states;
}

void FileClient::RejectIndex(const char * reason) {
    constexpr u32 RETRY_MS = 60000;
    LogMsg(LOG_ERROR, "The file server's index is %s", reason);
    Disconnect();
    // Replaces the retry time with a long one, since the server would most likely send the same
    // index again. Urgent requests still shorten it through LimitRetryDelay.
    m_retryAtMs = ExeTimeGetMs() + RETRY_MS;
    m_isIndexRejected = true;
    ++m_failedConnections;
}

// Called as soon as an index is accepted, long before the index itself is saved. A client that is
// restarted during its downloads thus still refuses an older index.
void FileClient::SaveIndexNumber(u64 number) {
    m_highestIndexNumber = number;
    if (number == ReadIndexNumber(m_param.releaseKey)) return;
    const SavedIndexNumber saved = {HashKey(m_param.releaseKey), number};
    const auto * data = reinterpret_cast<const u8 *>(&saved);
    WriteStream(FILE_ID_OF_INDEX_NUMBER, {data, data + sizeof(saved)}, FILE_PACKING_RAW);
}

void FileClient::DeleteUnpublished(const FileIndex & index) {
    for (u32 i = 0; i < m_previousIndex.Count(); ++i) {
        const u32 publishedId = m_previousIndex[i].id;
        // FileDelete removes a file with all its streams, so it must be absent from the new index
        // under both ids. If stream 2 of file 7 is withdrawn but file 7 is not, nothing is
        // deleted.
        if (index.Find(publishedId) == FileIndex::NONE &&
            index.Find(ToFileId(publishedId)) == FileIndex::NONE && !IsLocalFile(publishedId) &&
            IsStored(publishedId))
            FileDelete(DEFAULT_ARCHIVE, ToFileId(publishedId));
    }
}

void FileClient::OnIndex(const std::vector<u8> & data) {
    const TArray<u8> & lastIndex = GetLastIndex().Bytes();
    // Empty data means that the client's last index is still current. It is loaded and its
    // signature checked like a new one.
    const bool isLastIndex = data.empty();
    FileIndex index;
    if (!index.Load(isLastIndex ? lastIndex.Count() : static_cast<u32>(data.size()),
                    isLastIndex ? lastIndex.Data() : data.data(), m_param.releaseKey))
        return RejectIndex("not signed by the publisher");
    // An equal number passes, because the same index arrives again after each reconnection.
    if (index.Number() < m_highestIndexNumber) return RejectIndex("older than the last one");
    SaveIndexNumber(index.Number());
    DeleteUnpublished(index);
    // States and program checks read files, so they are done before the lock is taken. They also
    // need the index before it is moved into the queue.
    const std::vector<FileState> states = GetInitialStates(index);
    const bool offersNewProgram = IsNewProgram(index.Header());
    const bool hasNewProgram =
        m_program && MatchesHash(m_program->data(), m_program->size(), index.Header().programHash);
    m_hasUrgentRequests = false;
    m_isIndexRejected = false;
    m_session->stage = Session::VERIFYING;
    const u32 nowMs = m_session->indexReceivedMs = ExeTimeGetMs();

    CritSectGuard guard(&m_lock);
    m_queue.SetIndex(std::move(index), states, nowMs);
    if (m_param.downloadsAll)
        for (const FileSet set : {FILE_SET_START, FILE_SET_BASE, FILE_SET_ON_DEMAND})
            m_queue.RequestSet(set, FILE_PRIORITY_URGENT, nowMs);
    // A program that is already in memory is ready whatever happened before. After FAILED, a new
    // index does not start another download of it.
    if (hasNewProgram)
        m_programState = ProgramState::READY;
    else if (m_programState != ProgramState::FAILED)
        m_programState = offersNewProgram ? ProgramState::PENDING : ProgramState::NONE;
}

bool FileClient::VerifyNextFiles() {
    // Limits how long one pass keeps Update from the connection. The size is added after the test,
    // so the last file may exceed the limit: with files of 2 MB each, a slice takes three.
    // Returning true makes Update run again without a pause.
    constexpr u32 SLICE_BYTES = 4 << 20;
    if (m_session->stage != Session::VERIFYING) return false;
    for (u64 bytes = 0; bytes <= SLICE_BYTES;) {
        u32 entryIndex;
        {
            CritSectGuard guard(&m_lock);
            entryIndex = m_queue.TakeNextUnverified();
        }
        if (entryIndex == DownloadQueue::NONE) {
            m_session->stage = Session::DOWNLOADING;
            return false;
        }
        // The index is read without the lock because only this thread sets or drops it. States do
        // change on other threads and need the lock.
        bytes += m_queue.Index()[entryIndex].bytes;
        VerifyFile(entryIndex);
    }
    return true;
}

void FileClient::VerifyFile(u32 entryIndex) {
    const FileIndexEntry & expected = m_queue.Index()[entryIndex];
    const std::vector<u8> content = ReadContent(expected.id);
    u32 version;
    const bool isValid = MatchesHash(content.data(), content.size(), expected.hash, &version);
    // A wrong file of the other sets stays stored, because the game can use it until the download
    // arrives and the server may send a delta against it.
    const bool isDeleted = !isValid && expected.set == FILE_SET_ON_DEMAND;  // downloaded again on request
    if (isDeleted) FileDelete(DEFAULT_ARCHIVE, ToFileId(expected.id));
    CritSectGuard guard(&m_lock);
    if (isDeleted) RestoreSideStreams(ToFileId(expected.id));
    m_lastProgressMs = ExeTimeGetMs();
    // A deleted file reports version 0, since no old content is left that a delta could build on.
    m_queue.OnVerified(entryIndex, isValid, isDeleted ? 0 : version);
}

// Finds side streams that the queue believes present but that vanished when their file was deleted
// or replaced, and has them downloaded again. The caller must hold m_lock.
void FileClient::RestoreSideStreams(u32 fileId) {
    for (u32 stream = 1; stream < FILE_SIDE_STREAMS; ++stream) {
        const u32 id = FileSideStreamId(fileId, stream), entryIndex = m_queue.Index().Find(id);
        if (entryIndex != FileIndex::NONE && m_queue.GetState(entryIndex) == FileState::PRESENT &&
            !IsStored(id))
            m_queue.OnLost(entryIndex, ExeTimeGetMs());
    }
}

void FileClient::TrySaveIndex() {
    if (!m_session || m_session->stage != Session::DOWNLOADING || m_queue.HasOldVersions()) return;
    // Repeats the test of UpdateDiskState, because a rollback may have happened since the start of
    // this pass. An index saved now would vouch for files that are gone.
    if (FileIsWriteBlocked(DEFAULT_ARCHIVE) || FileGetRollbackCount(DEFAULT_ARCHIVE) != m_rollbackCount)
        return;  // files may have been rolled back
    // The game can still start with the previous index.
    if ((m_hadStartFiles || m_isGameRunning) && !HasStartFiles()) return;
    // Set before the next test, so an unchanged index also ends the attempts for this session.
    m_session->stage = Session::INDEX_SAVED;
    // With untrusted files left, even an identical index is written again: replacing it deletes
    // their list, which is no longer needed once no old versions remain.
    if (m_untrustedFiles.empty() && m_queue.Index().Version() == m_previousIndex.Version()) return;
    const TArray<u8> & bytes = m_queue.Index().Bytes();
    m_previousIndex.Load(bytes.Count(), bytes.Data(), m_param.releaseKey);
    WriteContent(FILE_ID_OF_INDEX, {bytes.begin(), bytes.end()}, FILE_PACKING_RAW);
    m_untrustedFiles.clear();
}

// --- downloads --------------------------------------------------------------------------------------

void FileClient::RequestNextFiles() {
    if (!HasSessionIndex()) return;
    for (;;) {
        DownloadTask task;
        FileIndexEntry file, duplicate;
        {
            CritSectGuard guard(&m_lock);
            if (!m_queue.TakeNextTask(&task)) return;
            file = m_queue.Index()[task.entryIndex];
            if (task.duplicateIndex == DownloadQueue::NONE) {
                // Replies are matched by order alone, so a task without a duplicate is requested
                // before the next one is taken.
                m_session->connection->Request(file.id, file.bytes, task.version);
                continue;
            }
            duplicate = m_queue.Index()[task.duplicateIndex];
        }
        // Another entry has the same content, so it is copied within the archive instead of
        // downloaded. That takes time, hence outside the lock and with copies of both entries.
        const bool isCopied = CopyContent(file.id, duplicate.id);
        CritSectGuard guard(&m_lock);
        m_queue.OnOutcome(task.entryIndex, isCopied ? FileOutcome::STORED : FileOutcome::COPY_FAILED,
                          ExeTimeGetMs());
        if (isCopied) RestoreSideStreams(file.id);
    }
}

static bool UnpackFile(const FileServerEvent & event, u32 fileId, std::vector<u8> * data) {
    const FileMsgHeader & header = event.header;
    if (header.packing == FILE_PACKING_RAW)
        return *data = event.data, header.storedBytes == header.unpackedBytes;
    // A delta builds on the content that is stored now. If that is missing or is not the version
    // the server assumed, the result fails the hash check of the caller.
    const std::vector<u8> oldVersion =
        header.packing == FILE_PACKING_DELTA ? ReadContent(fileId) : std::vector<u8>();
    data->resize(header.unpackedBytes);
    return CmpDecompress(data->data(), header.unpackedBytes, event.data.data(), header.storedBytes,
                         oldVersion.empty() ? nullptr : oldVersion.data(),
                         static_cast<u32>(oldVersion.size()));
}

// Nothing is written until the size and the hash match the index, so a damaged reply leaves the
// old version untouched. Any failed write is reported as a full disk.
FileOutcome FileClient::StoreFile(u32 entryIndex, const FileServerEvent & event) {
    std::vector<u8> data;
    if (event.kind != FileServerEvent::FILE) return FileOutcome::MISSING;
    const FileIndexEntry & file = m_queue.Index()[entryIndex];
    if (!UnpackFile(event, file.id, &data) || data.size() != file.bytes ||
        !MatchesHash(data.data(), data.size(), file.hash))
        return FileOutcome::DAMAGED;
    m_commitBatch.AddBytes(data.size());
    const auto packing = static_cast<FilePacking>(event.header.packing);
    return WriteContent(file.id, data, packing) ? FileOutcome::STORED : FileOutcome::DISK_FULL;
}

void FileClient::OnReply(const FileServerEvent & event) {
    constexpr u32 MIN_INDEX_AGE_MS = 60000;
    // Every reply pops one request, including one that says the file is missing; otherwise all
    // later replies would be assigned to the wrong files.
    const u32 entryIndex = m_queue.PopInFlight();
    if (entryIndex == DownloadQueue::PROGRAM) return OnProgram(event);
    const FileOutcome outcome = StoreFile(entryIndex, event);
    if (outcome == FileOutcome::STORED) m_failedConnections = 0;
    const u32 nowMs = ExeTimeGetMs();
    CritSectGuard guard(&m_lock);
    m_queue.OnOutcome(entryIndex, outcome, nowMs);
    if (outcome == FileOutcome::STORED) RestoreSideStreams(m_queue.Index()[entryIndex].id);
    // Usually the file is newer than the index, because the publisher has released another version meanwhile.
    const bool isOtherVersion =
        m_queue.GetState(entryIndex) == FileState::FAILED && outcome == FileOutcome::DAMAGED;
    // The minimum age prevents a loop: if the file does not even match an index that has just
    // arrived, fetching the index again at once would hardly help.
    if (isOtherVersion && nowMs - m_session->indexReceivedMs > MIN_INDEX_AGE_MS) m_isIndexStale = true;
}

// Requests the newer program, unless the running game needs other files first. The server replies in the order of
// requests, so interrupting the download of the program takes a new connection.
void FileClient::UpdateProgramRequest() {
    bool mustWait;
    {
        CritSectGuard guard(&m_lock);
        if (!HasSessionIndex() || m_programState != ProgramState::PENDING) return;
        const bool isVerifying = m_session->stage == Session::VERIFYING;
        // While files are being verified, the number of missing ones is not final, so a running
        // game makes the program wait for that as well.
        mustWait = m_isGameRunning && (isVerifying || m_queue.GetRemaining(FILE_PRIORITY_DEFAULT).files);
        if (!mustWait && !m_session->isProgramRequested) {
            m_session->connection->Request(FILE_ID_OF_PROGRAM, m_queue.Index().Header().programBytes);
            // Enters the program in the list of requests in flight, so that OnReply and Run
            // recognize its reply by its position.
            m_queue.AddProgramRequest();
            m_session->isProgramRequested = true;
        }
    }
    if (!mustWait || !m_session->isProgramRequested) return;
    Disconnect();
    // Connects again without delay and without counting a failure. Once the game's files are done,
    // the program is requested again.
    m_retryAtMs = ExeTimeGetMs();
    m_wake.Set();
}

void FileClient::OnProgram(const FileServerEvent & event) {
    m_session->isProgramRequested = false;
    const FileIndexHeader & expected = m_queue.Index().Header();
    std::vector<u8> data;
    const bool isValid =
        event.kind == FileServerEvent::FILE && UnpackFile(event, FILE_ID_OF_PROGRAM, &data) &&
        data.size() == expected.programBytes && MatchesHash(data.data(), data.size(), expected.programHash);
    if (!isValid) LogMsg(LOG_ERROR, "The download of the newer program is damaged");
    CritSectGuard guard(&m_lock);
    // A damaged program gives NONE rather than FAILED, so the next index can offer it again.
    m_programState = isValid ? ProgramState::READY : ProgramState::NONE;
    if (!isValid) return;
    m_failedConnections = 0;
    // Set under the same lock as READY, so GetProgram cannot see one without the other. Callers
    // share ownership and keep their copy valid if a later download replaces it.
    m_program = std::make_shared<const std::vector<u8>>(std::move(data));
}

// --- any thread -------------------------------------------------------------------------------------

void FileClient::Request(u32 count, const u32 * fileIds, FilePriority priority) {
    bool hasNewRequest = false;
    {
        CritSectGuard guard(&m_lock);
        for (u32 i = 0; i < count; ++i) {
            // Id 0 means no file. Before an index arrives, a stored file is taken as it is;
            // afterwards the queue decides, because it knows whether the content is outdated.
            const bool isPresent =
                !fileIds[i] || (!m_queue.HasIndex() && FileExists(DEFAULT_ARCHIVE, fileIds[i]));
            hasNewRequest |= !isPresent && m_queue.Request(fileIds[i], priority, ExeTimeGetMs());
        }
    }
    if (!hasNewRequest) return;
    // Lets Update shorten a long retry delay to two seconds.
    if (priority == FILE_PRIORITY_URGENT) m_hasUrgentRequests = true;
    m_wake.Set();
}

void FileClient::ReplaceDamaged(u32 fileId) {
    {
        CritSectGuard guard(&m_lock);
        const u32 entryIndex = m_queue.HasIndex() ? m_queue.Index().Find(fileId) : DownloadQueue::NONE;
        // The insertion comes last in the condition, so a report about a file that is not present
        // does not use up its one replacement. A second report of the same file is ignored, which
        // prevents endless downloads of a file that the caller cannot read.
        if (entryIndex == DownloadQueue::NONE || m_queue.GetState(entryIndex) != FileState::PRESENT ||
            !m_replacedFiles.insert(fileId).second)
            return;
        m_queue.OnLost(entryIndex, ExeTimeGetMs());
    }
    m_wake.Set();
}

void FileClient::RequestSet(FileSet set, FilePriority priority) {
    {
        CritSectGuard guard(&m_lock);
        m_queue.RequestSet(set, priority, ExeTimeGetMs());
    }
    m_wake.Set();
}

void FileClient::Cancel() {
    CritSectGuard guard(&m_lock);
    m_queue.CancelNonUrgent();
}

void FileClient::SetBackgroundFast(bool isFast) {
    CritSectGuard guard(&m_lock);
    m_queue.SetBackgroundFast(isFast);
}

// An unavailable file counts as present if its previous version is.
FileStatus FileClient::GetStatus(u32 fileId) {
    CritSectGuard guard(&m_lock);
    if (!fileId) return FileStatus::PRESENT;
    // A stale index counts as none. A file that is not stored is then PENDING instead of
    // UNAVAILABLE, because the next index may contain it.
    const bool hasIndex = m_queue.HasIndex() && !m_isIndexStale;
    const u32 entryIndex = hasIndex ? m_queue.Index().Find(fileId) : DownloadQueue::NONE;
    if (entryIndex == DownloadQueue::NONE)
        return FileExists(DEFAULT_ARCHIVE, fileId) ? FileStatus::PRESENT
               : hasIndex                          ? FileStatus::UNAVAILABLE
                                                   : FileStatus::PENDING;
    switch (m_queue.GetState(entryIndex)) {
    case FileState::PRESENT: return FileStatus::PRESENT;
    case FileState::LOCAL: return FileStatus::UNAVAILABLE;
    case FileState::FAILED:
        return m_queue.HasOldVersion(entryIndex) ? FileStatus::PRESENT : FileStatus::UNAVAILABLE;
    default: return FileStatus::PENDING;
    }
}

FileClientProgress FileClient::GetProgress(FilePriority minPriority) {
    CritSectGuard guard(&m_lock);
    const FileAmount remaining = m_queue.GetRemaining(minPriority);
    // The program is downloaded after these files.
    const bool isProgramDeferred = m_isGameRunning && minPriority > FILE_PRIORITY_BACKGROUND;
    const u64 programBytes = m_programState == ProgramState::PENDING && !isProgramDeferred
                                 ? m_queue.Index().Header().programBytes
                                 : 0;
    const u64 bytes = remaining.bytes + programBytes;
    // Bytes of the file that is just arriving are subtracted, but no more than are left: 100 left
    // and 30 received give 70, while 120 received give 0 instead of wrapping around.
    return {remaining.files, bytes - std::min<u64>(bytes, m_partialFileBytes), m_bytesReceived};
}

bool FileClient::MayDownloadMore() {
    // Without an index, nothing is known to be missing, so the answer stays yes until the client
    // has made no progress for the time that IsStalled allows.
    return GetProgress().filesLeft || (!HasIndex() && !IsStalled(m_startMs));
}

bool FileClient::HasIndex() {
    CritSectGuard guard(&m_lock);
    return m_queue.HasIndex() && !m_isIndexStale;
}

// Missing side streams are harmless.
bool FileClient::HasStartFiles() const {
    const FileIndex & index = m_queue.HasIndex() ? m_queue.Index() : m_previousIndex;
    if (!index.Count()) return IsStored(m_param.startFileId);
    for (u32 i = 0; i < index.Count(); ++i) {
        const u32 id = index[i].id;
        if (index[i].set == FILE_SET_START && !ToStream(id) && !IsLocalFile(id) && !IsStored(id))
            return false;
    }
    return true;
}

FileReadiness FileClient::GetReadiness() {
    // If all start files are present, the game does not wait longer for a new index.
    constexpr i32 INDEX_TIMEOUT_MS = 3000;
    constexpr u32 MAX_FAILED_CONNECTIONS = 6;
    // IsStalled takes the lock itself, so it is called before the guard. With the normal delays,
    // six failures in a row need at least 0.5 + 1 + 2 + 4 + 8 = 15.5 s.
    const bool isOffline = m_failedConnections >= MAX_FAILED_CONNECTIONS || IsStalled(m_startMs);
    CritSectGuard guard(&m_lock);
    const bool hasIndex = m_queue.HasIndex() && !m_isIndexStale;
    if (hasIndex && m_programState != ProgramState::PENDING && m_queue.IsSetComplete(FILE_SET_START))
        return m_hadStartFiles || HasStartFiles() ? FileReadiness::READY : FileReadiness::FAILED;
    // One failed connection or three seconds without an index are enough to start with the stored
    // files. After a program update, the game waits until the client counts as offline.
    const bool isIndexLate =
        !hasIndex && !m_isProgramUpdated &&
        (m_failedConnections || ExeTimeDiff(ExeTimeGetMs(), m_startMs) >= INDEX_TIMEOUT_MS);
    if ((isOffline || isIndexLate) && HasStartFiles()) return FileReadiness::READY_OFFLINE;
    return isOffline ? FileReadiness::FAILED : FileReadiness::PENDING;
}

bool FileClient::IsStalled(u32 sinceMs) {
    constexpr i32 TIMEOUT_MS = 30000;
    const u32 nowMs = ExeTimeGetMs();
    CritSectGuard guard(&m_lock);
    // Both times must lie 30 s back. If the last progress was 40 s ago but sinceMs only 10 s ago,
    // the minimum is 10 s and the client is not stalled.
    return std::min(ExeTimeDiff(nowMs, m_lastProgressMs), ExeTimeDiff(nowMs, sinceMs)) >= TIMEOUT_MS;
}

bool FileClient::HasSet(FileSet set) {
    CritSectGuard guard(&m_lock);
    // Until an index arrives, the saved one answers, by presence alone. With no saved entries the
    // answer is no, since the content of the set is unknown.
    if (m_queue.HasIndex()) return m_queue.IsSetComplete(set);
    for (u32 i = 0; i < m_previousIndex.Count(); ++i)
        if (m_previousIndex[i].set == set && !IsStored(m_previousIndex[i].id)) return false;
    return m_previousIndex.Count() != 0;
}

std::shared_ptr<const std::vector<u8>> FileClient::GetProgram(bool * isPending) {
    // Covers both results, so that the flag and the pointer describe the same moment.
    CritSectGuard guard(&m_lock);
    *isPending = m_programState == ProgramState::PENDING;
    return m_programState == ProgramState::READY ? m_program : nullptr;
}
