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
            m_requestsBeforeIndex[u32{m_index[i].id}] = static_cast<FilePriority>(oldFile.priority);
        const u32 entryIndex = oldFile.state == FileState::FAILED ? index.Find(m_index[i].id) : NONE;
        if (entryIndex != NONE && files[entryIndex].state != FileState::PRESENT &&
            std::ranges::equal(index[entryIndex].hash, m_index[i].hash))
            files[entryIndex] = oldFile;
    }
    m_index = std::move(index);
    m_files = std::move(files);
    for (auto & queue : m_queues) queue.clear();
    m_requestedUnverified.clear();
    m_nextUnverified = 0;
    m_hasIndex = true;
    for (u32 set = 0; set < FILE_SETS; ++set)
        RequestSet(static_cast<FileSet>(set), m_setPriorities[set], nowMs);
    for (const auto & [id, priority] : std::exchange(m_requestsBeforeIndex, {})) Request(id, priority, nowMs);
}

bool DownloadQueue::HasOldVersions() const {
    return std::ranges::any_of(m_files, [](const File & file) { return file.oldVersion != 0; });
}

// --- requests by the game -------------------------------------------------------------------------------

bool DownloadQueue::Request(u32 fileId, FilePriority priority, u32 nowMs) {
    if (m_hasIndex) {
        const u32 entryIndex = m_index.Find(fileId);
        return entryIndex != NONE && RequestEntry(entryIndex, priority, nowMs);
    }
    // Returns true if the request is new, or more urgent than before.
    FilePriority & requestedPriority = m_requestsBeforeIndex[fileId];
    return std::exchange(requestedPriority, std::max(requestedPriority, priority)) < priority;
}

bool DownloadQueue::RequestEntry(u32 entryIndex, FilePriority priority, u32 nowMs) {
    constexpr u32 RETRY_MS = 30000, URGENT_RETRY_MS = 2000;
    File & file = m_files[entryIndex];
    if (!priority) return false;
    if (file.state == FileState::FAILED &&
        nowMs - file.failedMs >= (priority == FILE_PRIORITY_URGENT ? URGENT_RETRY_MS : RETRY_MS))
        file = {.oldVersion = file.oldVersion};
    if (file.state == FileState::LOCAL || file.state == FileState::PRESENT ||
        file.state == FileState::FAILED || file.priority >= priority)
        return false;
    file.priority = priority;
    if (file.state == FileState::ABSENT) m_queues[priority].push_back(entryIndex);
    if (file.state == FileState::UNVERIFIED) m_requestedUnverified.push_back(entryIndex);
    return true;
}

// Requests small files first, so that most files are present soon.
void DownloadQueue::RequestSet(FileSet set, FilePriority priority, u32 nowMs) {
    std::vector<u32> entries;
    m_setPriorities[set] = std::max(m_setPriorities[set], priority);
    for (u32 i = 0; i < m_files.size(); ++i)
        if (m_index[i].set == set && m_files[i].state != FileState::PRESENT && m_files[i].priority < priority)
            entries.push_back(i);
    std::ranges::stable_sort(entries, {}, [&](u32 entryIndex) { return u32{m_index[entryIndex].bytes}; });
    for (const u32 entryIndex : entries) RequestEntry(entryIndex, priority, nowMs);
}

void DownloadQueue::CancelNonUrgent() {
    std::erase_if(m_requestsBeforeIndex, [](const auto & request) {
        const auto & [fileId, priority] = request;
        return priority < FILE_PRIORITY_URGENT;
    });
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

bool DownloadQueue::IsPending(u32 entryIndex) const {
    const FileState state = m_files[entryIndex].state;
    return m_files[entryIndex].priority && (state == FileState::ABSENT || state == FileState::REQUESTED);
}

FileAmount DownloadQueue::GetRemaining(FilePriority minPriority) const {
    // Counts the bytes of duplicates once: they are downloaded once.
    const auto isCounted = [&](u32 entryIndex) {
        return IsPending(entryIndex) && m_files[entryIndex].priority >= minPriority;
    };
    FileAmount remaining = {};
    for (u32 entryIndex = 0; entryIndex < m_files.size(); ++entryIndex) {
        if (!isCounted(entryIndex)) continue;
        ++remaining.files;
        u32 duplicateIndex = m_index.NextDuplicate(entryIndex);
        while (duplicateIndex > entryIndex && !isCounted(duplicateIndex))
            duplicateIndex = m_index.NextDuplicate(duplicateIndex);
        if (duplicateIndex <= entryIndex) remaining.bytes += m_index[entryIndex].bytes;
    }
    return remaining;
}

// --- verification ------------------------------------------------------------------------------------

u32 DownloadQueue::TakeNextUnverified() {
    while (!m_requestedUnverified.empty()) {
        const u32 entryIndex = m_requestedUnverified.front();
        m_requestedUnverified.pop_front();
        if (m_files[entryIndex].state == FileState::UNVERIFIED) return entryIndex;
    }
    // Two rounds over all files: the first one only takes those of the start set.
    for (const u32 count = m_index.Count(); m_nextUnverified < 2 * count;) {
        const bool isStartSetRound = m_nextUnverified < count;
        const u32 entryIndex = m_nextUnverified++ % count;
        if (m_files[entryIndex].state == FileState::UNVERIFIED &&
            (!isStartSetRound || m_index[entryIndex].set == FILE_SET_START))
            return entryIndex;
    }
    return NONE;
}

void DownloadQueue::OnVerified(u32 entryIndex, bool isValid, u32 oldVersion) {
    File & file = m_files[entryIndex];
    file.state = isValid ? FileState::PRESENT : FileState::ABSENT;
    file.oldVersion = isValid ? 0 : oldVersion;
    if (isValid) return;
    if (file.oldVersion && !file.priority) file.priority = FILE_PRIORITY_BACKGROUND;
    if (file.priority) m_queues[file.priority].push_back(entryIndex);
}

void DownloadQueue::OnLost(u32 entryIndex, u32 nowMs) {
    m_files[entryIndex] = {};
    RequestEntry(entryIndex, FILE_PRIORITY_URGENT, nowMs);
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
        const u32 entryIndex = queue.front();
        queue.pop_front();
        if (m_files[entryIndex].state == FileState::ABSENT && m_files[entryIndex].priority == priority)
            return entryIndex;
    }
    return NONE;
}

u32 DownloadQueue::FindDuplicate(u32 entryIndex, FileState state) const {
    u32 duplicateIndex = m_index.NextDuplicate(entryIndex);
    while (duplicateIndex != entryIndex && m_files[duplicateIndex].state != state)
        duplicateIndex = m_index.NextDuplicate(duplicateIndex);
    return duplicateIndex == entryIndex ? NONE : duplicateIndex;
}

bool DownloadQueue::TakeNextTask(DownloadTask * task) {
    for (u32 priority = FILE_PRIORITY_URGENT; priority > FILE_PRIORITY_NONE; --priority)
        while (CanRequestMore(priority)) {
            const u32 entryIndex = PopQueuedEntry(priority);
            if (entryIndex == NONE) break;
            File & file = m_files[entryIndex];
            // The end of that request queues this file again.
            if (FindDuplicate(entryIndex, FileState::REQUESTED) != NONE) continue;
            const u32 duplicateIndex =
                file.hasCopyFailed ? NONE : FindDuplicate(entryIndex, FileState::PRESENT);
            *task = {entryIndex, duplicateIndex, file.damagedDownloads ? 0 : file.oldVersion};
            file.state = FileState::REQUESTED;
            if (task->duplicateIndex != NONE) return true;
            m_inFlight.push_back(entryIndex);
            m_inFlightBytes += m_index[entryIndex].bytes;
            return true;
        }
    return false;
}

void DownloadQueue::FinishRequest(u32 entryIndex, const File & result) {
    m_files[entryIndex] = result;
    if (result.state == FileState::ABSENT) m_queues[result.priority].push_front(entryIndex);
    for (u32 duplicateIndex = m_index.NextDuplicate(entryIndex); duplicateIndex != entryIndex;
         duplicateIndex = m_index.NextDuplicate(duplicateIndex))
        if (IsPending(duplicateIndex) && m_files[duplicateIndex].state == FileState::ABSENT)
            m_queues[m_files[duplicateIndex].priority].push_front(duplicateIndex);
}

u32 DownloadQueue::PopInFlight() {
    const u32 entryIndex = m_inFlight.front();
    m_inFlight.pop_front();
    if (entryIndex != PROGRAM) m_inFlightBytes -= m_index[entryIndex].bytes;
    return entryIndex;
}

// An old version stays recorded: the index is then not saved, and the next start requests the file again.
void DownloadQueue::OnOutcome(u32 entryIndex, FileOutcome outcome, u32 nowMs) {
    constexpr u8 MAX_DAMAGED_DOWNLOADS = 2;
    File result = m_files[entryIndex];
    result.state = FileState::ABSENT;
    result.hasCopyFailed |= outcome == FileOutcome::COPY_FAILED;
    if (outcome == FileOutcome::STORED) return FinishRequest(entryIndex, {.state = FileState::PRESENT});
    const bool isGivenUp =
        outcome == FileOutcome::DAMAGED && ++result.damagedDownloads >= MAX_DAMAGED_DOWNLOADS;
    if (!isGivenUp && outcome != FileOutcome::MISSING) return FinishRequest(entryIndex, result);
    // A file that differs from the index is usually newer, and arrives after the next index.
    LogMsg(isGivenUp ? LOG_NOTICE : LOG_ERROR, "File %u is unavailable", u32{m_index[entryIndex].id});
    FinishRequest(entryIndex,
                  {.state = FileState::FAILED, .oldVersion = result.oldVersion, .failedMs = nowMs});
}

bool DownloadQueue::OnConnectionBroken(u32 partialBytes, u32 nowMs) {
    constexpr u32 MAX_INTERRUPTIONS = 4;
    if (m_inFlight.empty()) return false;
    const u32 entryIndex = m_inFlight.front();
    // Any repeated failure defers the program to the next start.
    const u32 position = entryIndex == PROGRAM ? 0 : partialBytes;
    Interruption & lastInterruption =
        m_interruptions[entryIndex == PROGRAM ? FILE_ID_OF_PROGRAM : u32{m_index[entryIndex].id}];
    const u32 distance =
        std::max(position, lastInterruption.position) - std::min(position, lastInterruption.position);
    lastInterruption = {position, distance <= FILE_WINDOW_BYTES ? lastInterruption.count + 1 : 1};
    if (lastInterruption.count < MAX_INTERRUPTIONS) return false;
    PopInFlight();
    if (entryIndex != PROGRAM) OnOutcome(entryIndex, FileOutcome::MISSING, nowMs);
    return entryIndex == PROGRAM;  // true: the download of the program was given up
}

void DownloadQueue::RequeueInFlight() {  // the file that was interrupted comes last
    while (HasInFlight())
        if (const u32 entryIndex = PopInFlight(); entryIndex != PROGRAM) {
            File result = m_files[entryIndex];
            result.state = FileState::ABSENT;
            FinishRequest(entryIndex, result);
        }
}
