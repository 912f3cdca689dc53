// What comes next, and what becomes of a file that does not come: refusals, breaks, damage, a full disk and another index
// at any moment. When all that is over, everybody has what he wanted.
#include "net/filecli/downloadqueue.h"
#include "sandbox/peer/server/peerfiles.h"
#include "testlib/test.h"
#include <algorithm>

using Bytes = std::vector<u8>;

class Downloads {
public:
    explicit Downloads(u64 seed) : m_random(seed) {
        EXPECT_TRUE(RsaKeyFromText(&m_releaseKey, Key().PublicKeyText().c_str()));
        for (u32 id = FIRST; id < END; ++id) Publish(id);
        TellIndex();
    }

    void Disturb() {
        const u32 id = FIRST + m_random.Below(END - FIRST);
        switch (m_random.Below(14)) {
        case 0: Publish(id); break;
        case 1: TellIndex(); break;
        case 2:
            m_rows.OnConnectionBroken(m_random.Below(3) << 20, m_nowMs);
            m_rows.RequeueInFlight();
            m_flight.clear();
            break;
        case 3: m_isFull = m_random.OneIn(2); break;
        case 4: m_rows.Cancel(); break;
        case 5: m_rows.WantSet(FILE_SET_BASE, FILE_PRIORITY_BACKGROUND, m_nowMs); break;
        case 6: m_rows.SetBackground(m_random.OneIn(2)); break;
        case 7:
        case 8: m_rows.Want(id, static_cast<FilePriority>(1 + m_random.Below(3)), m_nowMs); break;
        default: Work(static_cast<FileOutcome>(m_random.OneIn(4) ? m_random.Below(3) : 0));
        }
    }

    // No more than a damaged file disturbs, and soon not even that. Who still wants something asks now and then.
    void Settle() {
        constexpr u32 MOST_STEPS = 2000, AGAIN_MS = 3000;
        m_isFull = false;
        m_rows.SetBackground(true);
        TellIndex();
        m_fetched.clear();
        const auto isThere = [&](u32 row) { return m_rows.GetState(row) == FileState::THERE; };
        for (u32 step = 0; step < MOST_STEPS; ++step) {
            if (step % 100 == 0) {
                m_nowMs += AGAIN_MS;
                for (u32 id = FIRST; id < END; ++id) m_rows.Want(id, FILE_PRIORITY_URGENT, m_nowMs);
            }
            Work(step < MOST_STEPS / 4 && m_random.OneIn(4) ? FileOutcome::DAMAGED : FileOutcome::GOOD);
        }
        for (u32 row = 0; row < m_rows.Index().Count(); ++row)
            ASSERT_EQ(isThere(row), IdOf(row) != FILE_ID_OF_INDEX) << IdOf(row);
        for (const auto & [hash, times] : m_fetched)
            ASSERT_LE(times, 1) << "files with the same hash are one";
        ASSERT_FALSE(m_rows.GetRemaining().files || m_rows.GetRemaining().bytes || m_rows.IsAwaited());
    }

    void Check() const {
        for (u32 row = 0; row < m_rows.Index().Count(); ++row)
            if (m_rows.GetState(row) == FileState::THERE) ASSERT_TRUE(IsRight(row)) << IdOf(row);
    }

private:
    static constexpr u32 FIRST = 100, END = 130;

    static const PeerKey & Key() {
        static const PeerKey key;
        return key;
    }
    u32 IdOf(u32 row) const { return m_rows.Index()[row].id; }
    Bytes HashOf(u32 row) const {
        const FileIndexEntry & wanted = m_rows.Index()[row];
        return {std::begin(wanted.hash), std::end(wanted.hash)};
    }
    bool IsRight(u32 row) const {
        const auto file = m_disk.find(IdOf(row));
        return file != m_disk.end() && file->second == HashOf(row);
    }
    void Publish(u32 id) {  // many are alike
        m_files.Put(id, Bytes(1 + 9000 * m_random.Below(20), static_cast<u8>(m_random.Below(2))),
                    static_cast<FileSet>(id % FILE_SETS));
    }
    void TellIndex() {
        FileIndex index;
        const Bytes data = m_files.GetIndex();
        ASSERT_TRUE(index.Load(static_cast<u32>(data.size()), data.data(), m_releaseKey));
        std::vector<FileState> found(index.Count());
        for (u32 row = 0; row < index.Count(); ++row)
            if (const u32 id = index[row].id; id != FILE_ID_OF_INDEX)
                found[row] = m_disk.contains(id) ? FileState::UNCOMPARED : FileState::ABSENT;
        m_rows.RequeueInFlight();
        m_flight.clear();
        m_rows.SetIndex(std::move(index), found, m_nowMs);
    }

    void Compare() {
        const u32 row = m_rows.NextUncompared();
        if (row == DownloadQueue::NONE) return;
        const bool isDeleted = !IsRight(row) && m_rows.Index()[row].set == FILE_SET_ON_DEMAND;
        m_rows.OnCompared(row, IsRight(row), isDeleted ? 0 : 1);
        if (isDeleted) m_disk.erase(IdOf(row));
    }
    void Work(FileOutcome trouble) {
        DownloadTask order;
        m_nowMs += 100;
        Compare();
        while (!m_isFull && m_rows.TakeNext(&order)) {
            if (order.twin == DownloadQueue::NONE) {
                m_flight.push_back(order.row);
                ++m_fetched[HashOf(order.row)];
                continue;
            }
            ASSERT_EQ(HashOf(order.twin), HashOf(order.row));
            ASSERT_TRUE(IsRight(order.twin));
            Write(order.row, m_random.OneIn(8) ? FileOutcome::COPY_FAILED : FileOutcome::GOOD);
        }
        if (m_flight.empty()) return;
        const u32 row = m_rows.TakeAnswered();
        ASSERT_EQ(row, m_flight.front());
        m_flight.pop_front();
        m_rows.CountReceived(m_rows.Index()[row].bytes, m_nowMs);
        const bool isOther = m_files.GetHash(IdOf(row)) != HashOf(row);
        Write(row, isOther ? FileOutcome::DAMAGED : trouble);
    }
    void Write(u32 row, FileOutcome outcome) {
        if (outcome == FileOutcome::GOOD && m_isFull) outcome = FileOutcome::DISK_FULL;
        if (outcome == FileOutcome::GOOD)
            m_disk[IdOf(row)] = HashOf(row);
        else
            --m_fetched[HashOf(row)];
        m_rows.OnOutcome(row, outcome, m_nowMs);
    }

    TestRandom m_random;
    RsaKey m_releaseKey;
    PeerFiles m_files{&Key(), "", ""};
    DownloadQueue m_rows;
    std::map<u32, Bytes> m_disk;  // hashes
    std::deque<u32> m_flight;
    std::map<Bytes, i32> m_fetched;  // but for what was not right
    u32 m_nowMs = 0;
    bool m_isFull = false;
};

TEST(DownloadQueue, WhateverHappensAllComesInTheEnd) {
    for (u32 seed = 0; seed < 40; ++seed) {
        SCOPED_TRACE(seed);
        Downloads downloads(seed);
        for (u32 step = 0; step < 300 && !testing::Test::HasFatalFailure(); ++step) {
            downloads.Disturb();
            downloads.Check();
        }
        if (!testing::Test::HasFatalFailure()) downloads.Settle();
        if (testing::Test::HasFatalFailure()) return;
    }
}
