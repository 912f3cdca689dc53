#include "net/filecli/downloadqueue.h"
#include "base/rtl/log.h"
#include <algorithm>
#include <utility>

// --- the index ----------------------------------------------------------------------------------------

// Who waits still waits, and what could not be had under the same hash is not asked for at once.
void DownloadQueue::SetIndex(FileIndex && index, const std::vector<FileState> & found, u32 nowMs) {
    std::vector<Row> rows(index.Count());
    for (u32 i = 0; i < rows.size(); ++i) rows[i].state = found[i];
    for (u32 i = 0; i < m_rows.size(); ++i) {
        const Row & previous = m_rows[i];
        if (previous.priority) m_early[u32{m_index[i].id}] = static_cast<FilePriority>(previous.priority);
        const u32 row = previous.state == FileState::FAILED ? index.Find(m_index[i].id) : NONE;
        if (row != NONE && rows[row].state != FileState::THERE &&
            std::ranges::equal(index[row].hash, m_index[i].hash))
            rows[row] = previous;
    }
    m_index = std::move(index);
    m_rows = std::move(rows);
    for (auto & queue : m_queues) queue.clear();
    m_doubted.clear();
    m_nextCompared = 0;
    m_hasIndex = true;
    for (u32 set = 0; set < FILE_SETS; ++set) WantSet(static_cast<FileSet>(set), m_sets[set], nowMs);
    for (const auto & [id, priority] : std::exchange(m_early, {})) Want(id, priority, nowMs);
}

bool DownloadQueue::HasOldVersions() const {
    return std::ranges::any_of(m_rows, [](const Row & row) { return row.oldVersion != 0; });
}

// --- what is wanted -----------------------------------------------------------------------------------

bool DownloadQueue::Want(u32 fileId, FilePriority priority, u32 nowMs) {
    if (m_hasIndex) {
        const u32 row = m_index.Find(fileId);
        return row != NONE && WantRow(row, priority, nowMs);
    }
    FilePriority & known = m_early[fileId];
    return std::exchange(known, std::max(known, priority)) < priority;
}

bool DownloadQueue::WantRow(u32 row, FilePriority priority, u32 nowMs) {
    constexpr u32 AGAIN_MS = 30000, AGAIN_FIRST_MS = 2000;
    Row & wanted = m_rows[row];
    if (!priority) return false;
    if (wanted.state == FileState::FAILED &&
        nowMs - wanted.failedMs >= (priority == FILE_PRIORITY_URGENT ? AGAIN_FIRST_MS : AGAIN_MS))
        wanted = {.oldVersion = wanted.oldVersion};
    if (wanted.state == FileState::OURS || wanted.state == FileState::THERE ||
        wanted.state == FileState::FAILED || wanted.priority >= priority)
        return false;
    wanted.priority = priority;
    if (wanted.state == FileState::ABSENT) m_queues[priority].push_back(row);
    if (wanted.state == FileState::UNCOMPARED) m_doubted.push_back(row);
    return true;
}

// The small ones first: soon most of them are there.
void DownloadQueue::WantSet(FileSet set, FilePriority priority, u32 nowMs) {
    std::vector<u32> rows;
    m_sets[set] = std::max(m_sets[set], priority);
    for (u32 i = 0; i < m_rows.size(); ++i)
        if (m_index[i].set == set && m_rows[i].state != FileState::THERE && m_rows[i].priority < priority)
            rows.push_back(i);
    std::ranges::stable_sort(rows, {}, [&](u32 row) { return u32{m_index[row].bytes}; });
    for (const u32 row : rows) WantRow(row, priority, nowMs);
}

void DownloadQueue::Cancel() {
    std::erase_if(m_early, [](const auto & early) { return early.second < FILE_PRIORITY_URGENT; });
    for (FilePriority & priority : m_sets)
        if (priority < FILE_PRIORITY_URGENT) priority = FILE_PRIORITY_NONE;
    for (Row & row : m_rows)
        if (row.priority < FILE_PRIORITY_URGENT && row.state != FileState::ASKED && !row.oldVersion)
            row.priority = FILE_PRIORITY_NONE;
}

static bool MayCome(FileState state) {
    return state == FileState::UNCOMPARED || state == FileState::ABSENT || state == FileState::ASKED;
}

bool DownloadQueue::IsAwaited() const {
    return std::ranges::any_of(
        m_rows, [](const Row & row) { return row.priority == FILE_PRIORITY_URGENT && MayCome(row.state); });
}

bool DownloadQueue::IsSetThere(FileSet set) const {
    for (u32 i = 0; i < m_rows.size(); ++i)
        if (m_index[i].set == set && MayCome(m_rows[i].state)) return false;
    return true;
}

bool DownloadQueue::IsLeft(u32 row) const {
    const FileState state = m_rows[row].state;
    return m_rows[row].priority && (state == FileState::ABSENT || state == FileState::ASKED);
}

// What is fetched for several counts once.
FileAmount DownloadQueue::GetRemaining(FilePriority least) const {
    const auto counts = [&](u32 row) { return IsLeft(row) && m_rows[row].priority >= least; };
    FileAmount left = {};
    for (u32 row = 0; row < m_rows.size(); ++row) {
        if (!counts(row)) continue;
        ++left.files;
        u32 twin = m_index.NextTwin(row);
        while (twin > row && !counts(twin)) twin = m_index.NextTwin(twin);
        if (twin <= row) left.bytes += m_index[row].bytes;
    }
    return left;
}

// --- what is there ------------------------------------------------------------------------------------

u32 DownloadQueue::NextUncompared() {
    while (!m_doubted.empty()) {
        const u32 row = m_doubted.front();
        m_doubted.pop_front();
        if (m_rows[row].state == FileState::UNCOMPARED) return row;
    }
    for (const u32 count = m_index.Count(); m_nextCompared < 2 * count;) {
        const bool isFirstRound = m_nextCompared < count;
        const u32 row = m_nextCompared++ % count;
        if (m_rows[row].state == FileState::UNCOMPARED &&
            (!isFirstRound || m_index[row].set == FILE_SET_START))
            return row;
    }
    return NONE;
}

void DownloadQueue::OnCompared(u32 row, bool isRight, u32 oldVersion) {
    Row & compared = m_rows[row];
    compared.state = isRight ? FileState::THERE : FileState::ABSENT;
    compared.oldVersion = isRight ? 0 : oldVersion;
    if (isRight) return;
    if (compared.oldVersion && !compared.priority) compared.priority = FILE_PRIORITY_BACKGROUND;
    if (compared.priority) m_queues[compared.priority].push_back(row);
}

void DownloadQueue::OnLost(u32 row, u32 nowMs) {
    m_rows[row] = {};
    WantRow(row, FILE_PRIORITY_URGENT, nowMs);
}

// --- what comes ---------------------------------------------------------------------------------------

void DownloadQueue::CountReceived(u64 bytes, u32 nowMs) {
    constexpr u32 SECOND_MS = 1000;
    m_received += bytes;
    const u32 ms = nowMs - m_secondMs;
    if (ms < SECOND_MS) return;
    m_rate = std::exchange(m_received, 0) * SECOND_MS / ms;
    m_secondMs = nowMs;
}

// The server sends all that it was asked for, in that order. So what nobody waits for is asked for a second ahead, and
// no more: somebody may be waiting for another file by then.
bool DownloadQueue::HasRoom(u32 priority) const {
    constexpr u64 MOST_BYTES = 4 << 20, LEAST_BYTES = 64 << 10;
    constexpr u32 MOST_FILES = 256;
    if (priority == FILE_PRIORITY_BACKGROUND && !m_isFast) return m_flight.empty();
    const u64 most =
        priority == FILE_PRIORITY_URGENT ? MOST_BYTES : std::clamp(m_rate, LEAST_BYTES, MOST_BYTES);
    return m_flight.size() < MOST_FILES && m_flightBytes < most;
}

u32 DownloadQueue::TakeWanted(u32 priority) {
    std::deque<u32> & queue = m_queues[priority];
    while (!queue.empty()) {
        const u32 row = queue.front();
        queue.pop_front();
        if (m_rows[row].state == FileState::ABSENT && m_rows[row].priority == priority) return row;
    }
    return NONE;
}

u32 DownloadQueue::FindTwin(u32 row, FileState state) const {
    u32 twin = m_index.NextTwin(row);
    while (twin != row && m_rows[twin].state != state) twin = m_index.NextTwin(twin);
    return twin == row ? NONE : twin;
}

bool DownloadQueue::TakeNext(DownloadTask * order) {
    for (u32 priority = FILE_PRIORITY_URGENT; priority > FILE_PRIORITY_NONE; --priority)
        while (HasRoom(priority)) {
            const u32 row = TakeWanted(priority);
            if (row == NONE) break;
            Row & wanted = m_rows[row];
            if (FindTwin(row, FileState::ASKED) != NONE) continue;  // its end brings this one back
            const u32 twin = wanted.isAlone ? NONE : FindTwin(row, FileState::THERE);
            *order = {row, twin, wanted.tries ? 0 : wanted.oldVersion};
            wanted.state = FileState::ASKED;
            if (order->twin != NONE) return true;
            m_flight.push_back(row);
            m_flightBytes += m_index[row].bytes;
            return true;
        }
    return false;
}

void DownloadQueue::End(u32 row, const Row & next) {
    m_rows[row] = next;
    if (next.state == FileState::ABSENT) m_queues[next.priority].push_front(row);
    for (u32 twin = m_index.NextTwin(row); twin != row; twin = m_index.NextTwin(twin))
        if (IsLeft(twin) && m_rows[twin].state == FileState::ABSENT)
            m_queues[m_rows[twin].priority].push_front(twin);
}

u32 DownloadQueue::TakeAnswered() {
    const u32 row = m_flight.front();
    m_flight.pop_front();
    if (row != PROGRAM) m_flightBytes -= m_index[row].bytes;
    return row;
}

// Another version that is there stays known: the index is not kept, and the next start asks again.
void DownloadQueue::OnOutcome(u32 row, FileOutcome outcome, u32 nowMs) {
    constexpr u8 MOST_TRIES = 2;
    Row next = m_rows[row];
    next.state = FileState::ABSENT;
    next.isAlone |= outcome == FileOutcome::COPY_FAILED;
    if (outcome == FileOutcome::GOOD) return End(row, {.state = FileState::THERE});
    const bool isLast = outcome == FileOutcome::DAMAGED && ++next.tries >= MOST_TRIES;
    if (!isLast && outcome != FileOutcome::MISSING) return End(row, next);
    LogMsg(LOG_ERROR, "File %u cannot be had", u32{m_index[row].id});
    End(row, {.state = FileState::FAILED, .oldVersion = next.oldVersion, .failedMs = nowMs});
}

bool DownloadQueue::OnConnectionBroken(u32 partBytes, u32 nowMs) {
    constexpr u32 MOST_BREAKS = 4;
    if (m_flight.empty()) return false;
    const u32 row = m_flight.front();
    const u32 place = row == PROGRAM ? 0 : partBytes;  // it can wait for the next start, whatever the reason
    Break & last = m_breaks[row == PROGRAM ? FILE_ID_OF_PROGRAM : u32{m_index[row].id}];
    const u32 apart = std::max(place, last.place) - std::min(place, last.place);
    last = {place, apart <= FILE_WINDOW_BYTES ? last.times + 1 : 1};
    if (last.times < MOST_BREAKS) return false;
    TakeAnswered();
    if (row != PROGRAM) OnOutcome(row, FileOutcome::MISSING, nowMs);
    return row == PROGRAM;
}

void DownloadQueue::RequeueInFlight() {  // the one in which the line broke comes behind the others
    while (IsFlying())
        if (const u32 row = TakeAnswered(); row != PROGRAM) {
            Row next = m_rows[row];
            next.state = FileState::ABSENT;
            End(row, next);
        }
}
