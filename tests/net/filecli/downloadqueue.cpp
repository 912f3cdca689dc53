// Random requests, failures, lost connections, full disks and new indexes. Once they stop, all requested files must
// be complete.
#include "net/filecli/downloadqueue.h"
#include "sandbox/peer/server/peerfiles.h"
#include "testlib/test.h"
#include <algorithm>

using Bytes = std::vector<u8>;

// Runs a DownloadQueue against a simulated server, disk and clock. m_files supplies the index,
// m_disk holds the hash last written for each id, and m_flight mirrors the queue's order of
// downloads under way. PublishIndex hands a new index to the queue, ProcessDownloads takes tasks
// from it, and Write reports how each one ended. Entry numbers belong to one index, so m_flight is
// emptied whenever the index changes.
class Downloads {
public:
    explicit Downloads(u64 seed) : m_random(seed) {
        EXPECT_TRUE(RsaKeyFromText(&m_releaseKey, Key().GetPublicKeyText().c_str()));
        for (u32 id = FIRST; id < END; ++id) Publish(id);
        PublishIndex();
    }

    void CauseRandomEvent() {
        const u32 id = FIRST + m_random.Below(END - FIRST);
        switch (m_random.Below(14)) {
        case 0: Publish(id); break;
        case 1: PublishIndex(); break;
        case 2:
            // RequeueInFlight gives the downloads under way back to the queue, so the mirror must
            // be emptied with it. Otherwise the next PopInFlight would be compared with a stale
            // entry.
            m_queue.OnConnectionBroken(m_random.Below(3) << 20, m_nowMs);
            m_queue.RequeueInFlight();
            m_flight.clear();
            break;
        case 3: m_isFull = m_random.OneIn(2); break;
        case 4: m_queue.CancelNonUrgent(); break;
        case 5: m_queue.RequestSet(FILE_SET_BASE, FILE_PRIORITY_BACKGROUND, m_nowMs); break;
        case 6: m_queue.SetBackgroundFast(m_random.OneIn(2)); break;
        case 7:
        case 8: m_queue.Request(id, static_cast<FilePriority>(1 + m_random.Below(3)), m_nowMs); break;
        // Values 9 to 13 end here. Three of four calls pass outcome 0, and the fourth draws 0, 1
        // or 2.
        default: ProcessDownloads(static_cast<FileOutcome>(m_random.OneIn(4) ? m_random.Below(3) : 0));
        }
    }

    // Only damaged downloads still occur, and soon not even those. Requests are repeated regularly.
    void FinishDownloads() {
        constexpr u32 MAX_STEPS = 2000, RETRY_MS = 3000;
        m_isFull = false;
        m_queue.SetBackgroundFast(true);
        // The new index matches what the server holds now, so no later download is outdated. It
        // also empties m_flight, so no download counted before the clear can end after it.
        PublishIndex();
        m_downloadCounts.clear();
        const auto isPresent = [&](u32 entry) { return m_queue.GetState(entry) == FileState::PRESENT; };
        for (u32 step = 0; step < MAX_STEPS; ++step) {
            if (step % 100 == 0) {
                m_nowMs += RETRY_MS;
                for (u32 id = FIRST; id < END; ++id) m_queue.Request(id, FILE_PRIORITY_URGENT, m_nowMs);
            }
            ProcessDownloads(step < MAX_STEPS / 4 && m_random.OneIn(4) ? FileOutcome::DAMAGED
                                                                       : FileOutcome::STORED);
        }
        // The index is itself an entry, and the only one that must not be PRESENT.
        for (u32 entry = 0; entry < m_queue.Index().Count(); ++entry)
            ASSERT_EQ(isPresent(entry), IdOf(entry) != FILE_ID_OF_INDEX) << IdOf(entry);
        for (const auto & [hash, times] : m_downloadCounts)
            ASSERT_LE(times, 1) << "files with the same hash are one";
        ASSERT_FALSE(m_queue.GetRemaining().files || m_queue.GetRemaining().bytes ||
                     m_queue.HasUrgentRequests());
    }

    void CheckPresentFileCount() const {
        // Checks one direction only: a valid file on disk may still be unverified.
        for (u32 entry = 0; entry < m_queue.Index().Count(); ++entry)
            if (m_queue.GetState(entry) == FileState::PRESENT) ASSERT_TRUE(IsValid(entry)) << IdOf(entry);
    }

private:
    static constexpr u32 FIRST = 100, END = 130;

    static const PeerKey & Key() {
        static const PeerKey key;
        return key;
    }
    u32 IdOf(u32 entry) const { return m_queue.Index()[entry].id; }
    Bytes HashOf(u32 entry) const {
        const FileIndexEntry & file = m_queue.Index()[entry];
        return {std::begin(file.hash), std::end(file.hash)};
    }
    bool IsValid(u32 entry) const {
        const auto file = m_disk.find(IdOf(entry));
        return file != m_disk.end() && file->second == HashOf(entry);
    }
    void Publish(u32 id) {  // many files have the same content
        // 20 sizes from 1 to 171001 bytes and 2 fill values give at most 40 different contents.
        m_files.Put(id, Bytes(1 + 9000 * m_random.Below(20), static_cast<u8>(m_random.Below(2))),
                    static_cast<FileSet>(id % FILE_SETS));
    }
    void PublishIndex() {
        FileIndex index;
        const Bytes data = m_files.GetIndex();
        ASSERT_TRUE(index.Load(static_cast<u32>(data.size()), data.data(), m_releaseKey));
        std::vector<FileState> initialStates(index.Count());
        // A file on disk may have the content of an older index, so it starts as UNVERIFIED until
        // Compare looks at it.
        for (u32 entry = 0; entry < index.Count(); ++entry)
            if (const u32 id = index[entry].id; id != FILE_ID_OF_INDEX)
                initialStates[entry] = m_disk.contains(id) ? FileState::UNVERIFIED : FileState::ABSENT;
        m_queue.RequeueInFlight();
        m_flight.clear();
        m_queue.SetIndex(std::move(index), initialStates, m_nowMs);
    }

    void Compare() {
        const u32 entry = m_queue.TakeNextUnverified();
        if (entry == DownloadQueue::NONE) return;
        // Invalid files of the on-demand set are deleted. Those of other sets stay on disk until a
        // download or copy replaces them.
        const bool isDeleted = !IsValid(entry) && m_queue.Index()[entry].set == FILE_SET_ON_DEMAND;
        m_queue.OnVerified(entry, IsValid(entry), isDeleted ? 0 : 1);
        if (isDeleted) m_disk.erase(IdOf(entry));
    }
    void ProcessDownloads(FileOutcome outcomeForNext) {
        DownloadTask task;
        m_nowMs += 100;
        Compare();
        // Downloads are only noted in m_flight here, while copies of a file that is already
        // present finish at once.
        while (!m_isFull && m_queue.TakeNextTask(&task)) {
            if (task.duplicateIndex == DownloadQueue::NONE) {
                m_flight.push_back(task.entryIndex);
                ++m_downloadCounts[HashOf(task.entryIndex)];
                continue;
            }
            ASSERT_EQ(HashOf(task.duplicateIndex), HashOf(task.entryIndex));
            ASSERT_TRUE(IsValid(task.duplicateIndex));
            Write(task.entryIndex, m_random.OneIn(8) ? FileOutcome::COPY_FAILED : FileOutcome::STORED);
        }
        if (m_flight.empty()) return;
        const u32 entry = m_queue.PopInFlight();
        ASSERT_EQ(entry, m_flight.front());
        m_flight.pop_front();
        m_queue.AddReceivedBytes(m_queue.Index()[entry].bytes, m_nowMs);
        // The server may have published new content for this id since the index was made. The data
        // then cannot match the hash in the index, whatever outcome was asked for.
        const bool isOutdated = m_files.GetHash(IdOf(entry)) != HashOf(entry);
        Write(entry, isOutdated ? FileOutcome::DAMAGED : outcomeForNext);
    }
    // A failed copy lowers the count too, although copies are never counted as downloads. A stored
    // download leaves 1, the failed copy makes it 0, and downloading that file instead brings it
    // back to 1, which FinishDownloads permits.
    void Write(u32 entry, FileOutcome outcome) {
        if (outcome == FileOutcome::STORED && m_isFull) outcome = FileOutcome::DISK_FULL;
        if (outcome == FileOutcome::STORED)
            m_disk[IdOf(entry)] = HashOf(entry);
        else
            --m_downloadCounts[HashOf(entry)];
        m_queue.OnOutcome(entry, outcome, m_nowMs);
    }

    TestRandom m_random;
    RsaKey m_releaseKey;
    PeerFiles m_files{&Key(), "", ""};
    DownloadQueue m_queue;
    std::map<u32, Bytes> m_disk;  // hashes
    std::deque<u32> m_flight;
    std::map<Bytes, i32> m_downloadCounts;  // successful downloads per hash
    u32 m_nowMs = 0;
    bool m_isFull = false;
};

TEST(DownloadQueue, AllFilesArriveAfterRandomFailures) {
    for (u32 seed = 0; seed < 40; ++seed) {
        SCOPED_TRACE(seed);
        Downloads downloads(seed);
        // ASSERT macros leave only the function they are in, so the loop has to ask for fatal
        // failures itself.
        for (u32 step = 0; step < 300 && !testing::Test::HasFatalFailure(); ++step) {
            downloads.CauseRandomEvent();
            downloads.CheckPresentFileCount();
        }
        if (!testing::Test::HasFatalFailure()) downloads.FinishDownloads();
        if (testing::Test::HasFatalFailure()) return;
    }
}
