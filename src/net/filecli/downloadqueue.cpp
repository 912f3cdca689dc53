#include "net/filecli/downloadqueue.h"
#include "base/rtl/log.h"
#include <algorithm>
#include <utility>

// --- the index ---------------------------------------------------------------------------------------

// Keeps open requests. A file that was unavailable stays so while its hash is the same: it is not requested again
// immediately.
void DownloadQueue::SetIndex(FileIndex && index, const std::vector<FileState> & initialStates, u32 nowMs) {
    std::vector<File> files(index.Count());
    for (u32 i = 0; i < files.size(); ++i) files[i].state = initialStates[i];
    for (u32 i = 0; i < m_files.size(); ++i) {
        const File & oldFile = m_files[i];
        if (oldFile.priority)
            m_earlyRequests[u32{m_index[i].id}] = static_cast<FilePriority>(oldFile.priority);
        const u32 entry = oldFile.state == FileState::FAILED ? index.Find(m_index[i].id) : NONE;
        if (entry != NONE && files[entry].state != FileState::PRESENT &&
            std::ranges::equal(index[entry].hash, m_index[i].hash))
            files[entry] = oldFile;
    }
    m_index = std::move(index);
    m_files = std::move(files);
    for (auto & queue : m_queues) queue.clear();
    m_requestedUnverified.clear();
    m_nextUnverified = 0;
    m_hasIndex = true;
    for (u32 set = 0; set < FILE_SETS; ++set)
        RequestSet(static_cast<FileSet>(set), m_setPriorities[set], nowMs);
    for (const auto & [id, priority] : std::exchange(m_earlyRequests, {})) Request(id, priority, nowMs);
}

bool DownloadQueue::HasOldVersions() const {
    return std::ranges::any_of(m_files, [](const File & file) { return file.oldVersion != 0; });
}

// --- requests by the game -------------------------------------------------------------------------------

bool DownloadQueue::Request(u32 fileId, FilePriority priority, u32 nowMs) {
    if (m_hasIndex) {
        const u32 entry = m_index.Find(fileId);
        return entry != NONE && RequestEntry(entry, priority, nowMs);
    }
    FilePriority & earlyPriority = m_earlyRequests[fileId];
    return std::exchange(earlyPriority, std::max(earlyPriority, priority)) < priority;
}

bool DownloadQueue::RequestEntry(u32 entry, FilePriority priority, u32 nowMs) {
    constexpr u32 RETRY_MS = 30000, URGENT_RETRY_MS = 2000;
    File & file = m_files[entry];
    if (!priority) return false;
    if (file.state == FileState::FAILED &&
        nowMs - file.failedMs >= (priority == FILE_PRIORITY_URGENT ? URGENT_RETRY_MS : RETRY_MS))
        file = {.oldVersion = file.oldVersion};
    if (file.state == FileState::LOCAL || file.state == FileState::PRESENT ||
        file.state == FileState::FAILED || file.priority >= priority)
        return false;
    file.priority = priority;
    if (file.state == FileState::ABSENT) m_queues[priority].push_back(entry);
    if (file.state == FileState::UNVERIFIED) m_requestedUnverified.push_back(entry);
    return true;
}

// Requests small files first, so that most files are present soon.
void DownloadQueue::RequestSet(FileSet set, FilePriority priority, u32 nowMs) {
    std::vector<u32> entries;
    m_setPriorities[set] = std::max(m_setPriorities[set], priority);
    for (u32 i = 0; i < m_files.size(); ++i)
        if (m_index[i].set == set && m_files[i].state != FileState::PRESENT && m_files[i].priority < priority)
            entries.push_back(i);
    std::ranges::stable_sort(entries, {}, [&](u32 entry) { return u32{m_index[entry].bytes}; });
    for (const u32 entry : entries) RequestEntry(entry, priority, nowMs);
}

void DownloadQueue::Cancel() {
    std::erase_if(m_earlyRequests,
                  [](const auto & request) { return request.second < FILE_PRIORITY_URGENT; });
    for (FilePriority & priority : m_setPriorities)
        if (priority < FILE_PRIORITY_URGENT) priority = FILE_PRIORITY_NONE;
    for (File & file : m_files)
        if (file.priority < FILE_PRIORITY_URGENT && file.state != FileState::REQUESTED && !file.oldVersion)
            file.priority = FILE_PRIORITY_NONE;
}

static bool MayStillArrive(FileState state) {
    return state == FileState::UNVERIFIED || state == FileState::ABSENT || state == FileState::REQUESTED;
}

bool DownloadQueue::HasUrgentRequests() const {
    return std::ranges::any_of(m_files, [](const File & file) {
        return file.priority == FILE_PRIORITY_URGENT && MayStillArrive(file.state);
    });
}

bool DownloadQueue::IsSetComplete(FileSet set) const {
    for (u32 i = 0; i < m_files.size(); ++i)
        if (m_index[i].set == set && MayStillArrive(m_files[i].state)) return false;
    return true;
}

bool DownloadQueue::IsPending(u32 entry) const {
    const FileState state = m_files[entry].state;
    return m_files[entry].priority && (state == FileState::ABSENT || state == FileState::REQUESTED);
}

// Counts the bytes of duplicates once: they are downloaded once.
FileAmount DownloadQueue::GetRemaining(FilePriority minPriority) const {
    const auto isCounted = [&](u32 entry) {
        return IsPending(entry) && m_files[entry].priority >= minPriority;
    };
    FileAmount remaining = {};
    for (u32 entry = 0; entry < m_files.size(); ++entry) {
        if (!isCounted(entry)) continue;
        ++remaining.files;
        u32 duplicate = m_index.NextDuplicate(entry);
        while (duplicate > entry && !isCounted(duplicate)) duplicate = m_index.NextDuplicate(duplicate);
        if (duplicate <= entry) remaining.bytes += m_index[entry].bytes;
    }
    return remaining;
}

// --- verification ------------------------------------------------------------------------------------

u32 DownloadQueue::TakeNextUnverified() {
    while (!m_requestedUnverified.empty()) {
        const u32 entry = m_requestedUnverified.front();
        m_requestedUnverified.pop_front();
        if (m_files[entry].state == FileState::UNVERIFIED) return entry;
    }
    for (const u32 count = m_index.Count(); m_nextUnverified < 2 * count;) {
        const bool isStartSetRound = m_nextUnverified < count;
        const u32 entry = m_nextUnverified++ % count;
        if (m_files[entry].state == FileState::UNVERIFIED &&
            (!isStartSetRound || m_index[entry].set == FILE_SET_START))
            return entry;
    }
    return NONE;
}

void DownloadQueue::OnVerified(u32 entry, bool isValid, u32 oldVersion) {
    File & file = m_files[entry];
    file.state = isValid ? FileState::PRESENT : FileState::ABSENT;
    file.oldVersion = isValid ? 0 : oldVersion;
    if (isValid) return;
    if (file.oldVersion && !file.priority) file.priority = FILE_PRIORITY_BACKGROUND;
    if (file.priority) m_queues[file.priority].push_back(entry);
}

void DownloadQueue::OnLost(u32 entry, u32 nowMs) {
    m_files[entry] = {};
    RequestEntry(entry, FILE_PRIORITY_URGENT, nowMs);
}

// --- downloads ---------------------------------------------------------------------------------------

void DownloadQueue::AddReceivedBytes(u64 bytes, u32 nowMs) {
    constexpr u32 SECOND_MS = 1000;
    m_bytesThisSecond += bytes;
    const u32 elapsedMs = nowMs - m_secondStartMs;
    if (elapsedMs < SECOND_MS) return;
    m_bytesPerSecond = std::exchange(m_bytesThisSecond, 0) * SECOND_MS / elapsedMs;
    m_secondStartMs = nowMs;
}

// The server sends all requested files, in that order. So background files are requested only about one second ahead:
// an urgent request may follow.
bool DownloadQueue::CanRequestMore(u32 priority) const {
    constexpr u64 MAX_BYTES = 4 << 20, MIN_BYTES = 64 << 10;
    constexpr u32 MAX_FILES = 256;
    if (priority == FILE_PRIORITY_BACKGROUND && !m_isBackgroundFast) return m_inFlight.empty();
    const u64 maxBytes =
        priority == FILE_PRIORITY_URGENT ? MAX_BYTES : std::clamp(m_bytesPerSecond, MIN_BYTES, MAX_BYTES);
    return m_inFlight.size() < MAX_FILES && m_inFlightBytes < maxBytes;
}

u32 DownloadQueue::PopQueuedEntry(u32 priority) {
    std::deque<u32> & queue = m_queues[priority];
    while (!queue.empty()) {
        const u32 entry = queue.front();
        queue.pop_front();
        if (m_files[entry].state == FileState::ABSENT && m_files[entry].priority == priority) return entry;
    }
    return NONE;
}

u32 DownloadQueue::FindDuplicate(u32 entry, FileState state) const {
    u32 duplicate = m_index.NextDuplicate(entry);
    while (duplicate != entry && m_files[duplicate].state != state)
        duplicate = m_index.NextDuplicate(duplicate);
    return duplicate == entry ? NONE : duplicate;
}

bool DownloadQueue::TakeNextTask(DownloadTask * task) {
    for (u32 priority = FILE_PRIORITY_URGENT; priority > FILE_PRIORITY_NONE; --priority)
        while (CanRequestMore(priority)) {
            const u32 entry = PopQueuedEntry(priority);
            if (entry == NONE) break;
            File & file = m_files[entry];
            // The end of that request queues this file again.
            if (FindDuplicate(entry, FileState::REQUESTED) != NONE) continue;
            const u32 duplicate = file.hasCopyFailed ? NONE : FindDuplicate(entry, FileState::PRESENT);
            *task = {entry, duplicate, file.damagedDownloads ? 0 : file.oldVersion};
            file.state = FileState::REQUESTED;
            if (task->duplicate != NONE) return true;
            m_inFlight.push_back(entry);
            m_inFlightBytes += m_index[entry].bytes;
            return true;
        }
    return false;
}

void DownloadQueue::FinishRequest(u32 entry, const File & result) {
    m_files[entry] = result;
    if (result.state == FileState::ABSENT) m_queues[result.priority].push_front(entry);
    for (u32 duplicate = m_index.NextDuplicate(entry); duplicate != entry;
         duplicate = m_index.NextDuplicate(duplicate))
        if (IsPending(duplicate) && m_files[duplicate].state == FileState::ABSENT)
            m_queues[m_files[duplicate].priority].push_front(duplicate);
}

u32 DownloadQueue::PopInFlight() {
    const u32 entry = m_inFlight.front();
    m_inFlight.pop_front();
    if (entry != PROGRAM) m_inFlightBytes -= m_index[entry].bytes;
    return entry;
}

// An old version stays recorded: the index is then not saved, and the next start requests the file again.
void DownloadQueue::OnOutcome(u32 entry, FileOutcome outcome, u32 nowMs) {
    constexpr u8 MAX_DAMAGED_DOWNLOADS = 2;
    File result = m_files[entry];
    result.state = FileState::ABSENT;
    result.hasCopyFailed |= outcome == FileOutcome::COPY_FAILED;
    if (outcome == FileOutcome::GOOD) return FinishRequest(entry, {.state = FileState::PRESENT});
    const bool isGivenUp =
        outcome == FileOutcome::DAMAGED && ++result.damagedDownloads >= MAX_DAMAGED_DOWNLOADS;
    if (!isGivenUp && outcome != FileOutcome::MISSING) return FinishRequest(entry, result);
    LogMsg(LOG_ERROR, "File %u is unavailable", u32{m_index[entry].id});
    FinishRequest(entry, {.state = FileState::FAILED, .oldVersion = result.oldVersion, .failedMs = nowMs});
}

bool DownloadQueue::OnConnectionBroken(u32 partialBytes, u32 nowMs) {
    constexpr u32 MAX_BREAKS = 4;
    if (m_inFlight.empty()) return false;
    const u32 entry = m_inFlight.front();
    // Any repeated failure defers the program to the next start.
    const u32 position = entry == PROGRAM ? 0 : partialBytes;
    Break & lastBreak = m_breaks[entry == PROGRAM ? FILE_ID_OF_PROGRAM : u32{m_index[entry].id}];
    const u32 distance = std::max(position, lastBreak.position) - std::min(position, lastBreak.position);
    lastBreak = {position, distance <= FILE_WINDOW_BYTES ? lastBreak.count + 1 : 1};
    if (lastBreak.count < MAX_BREAKS) return false;
    PopInFlight();
    if (entry != PROGRAM) OnOutcome(entry, FileOutcome::MISSING, nowMs);
    return entry == PROGRAM;
}

void DownloadQueue::RequeueInFlight() {  // the file that was interrupted comes last
    while (HasInFlight())
        if (const u32 entry = PopInFlight(); entry != PROGRAM) {
            File result = m_files[entry];
            result.state = FileState::ABSENT;
            FinishRequest(entry, result);
        }
}
