// downloadqueue.h - the files of the index: which are there, which are wanted, and which comes next.
//
// All rules of the downloads stand here, without a thread, a line or a disk: the client (fileclient.h) says what has
// happened, and does what comes next. Times are its milliseconds.
//
//     UNCOMPARED -> THERE, ABSENT          somebody has looked at what the archive has
//     ABSENT     -> ASKED                  the server was asked for it
//     ASKED      -> THERE, ABSENT, FAILED  it has come; the line broke, or it was damaged; it cannot be had
//     FAILED     -> ABSENT                 somebody wants it some seconds later: the maker may have put it right
//
// Files with the same hash are one file: the first one is fetched, and the others are copied from it.
#pragma once
#include "net/filecli/fileindex.h"
#include <deque>
#include <map>
#include <vector>

enum FilePriority : u8 {
    FILE_PRIORITY_NONE,
    FILE_PRIORITY_BACKGROUND,
    FILE_PRIORITY_DEFAULT,
    FILE_PRIORITY_URGENT,
    FILE_PRIORITIES,
};
enum class FileState : u8 {
    OURS,  // the player's, or this client's: never fetched
    UNCOMPARED,
    THERE,
    ABSENT,
    ASKED,
    FAILED,
};
enum class FileOutcome : u8 {  // of what the server was asked for, or of a copy
    GOOD,
    DAMAGED,      // or another one
    MISSING,      // the server does not have it
    DISK_FULL,    // the disk has no room for it
    COPY_FAILED,  // what is there cannot be read
};
struct DownloadTask {
    u32 row;
    u32 twin;     // not NONE: this row is there, and the same; nobody is asked
    u32 version;  // of what is there: FileMsgRequest
};
struct FileAmount {
    u32 files;
    u64 bytes;
};

class DownloadQueue {
public:
    static constexpr u32 NONE = FileIndex::NONE;
    static constexpr u32 PROGRAM = ~1u;  // in the place of a row

    // --- the index; without one, who wants a file waits for it
    void SetIndex(FileIndex && index, const std::vector<FileState> & found, u32 nowMs);
    void DropIndex() { m_hasIndex = false; }
    bool HasIndex() const { return m_hasIndex; }
    const FileIndex & Index() const { return m_index; }  // the last one
    FileState GetState(u32 row) const { return m_rows[row].state; }
    bool HasOldVersion(u32 row) const { return m_rows[row].oldVersion; }  // another version of it is there
    bool HasOldVersions() const;                                          // of any

    // --- what is wanted; false: that is nothing new
    bool Want(u32 fileId, FilePriority priority, u32 nowMs);
    void WantSet(FileSet set, FilePriority priority, u32 nowMs);
    void Cancel();  // but for FILE_PRIORITY_URGENT
    bool IsAwaited() const;
    bool IsSetThere(FileSet set) const;  // but for what cannot be had
    FileAmount
    GetRemaining(FilePriority least = FILE_PRIORITY_BACKGROUND) const;  // of what is wanted so much

    // --- what is there
    u32 NextUncompared();  // what somebody waits for, then the start set; NONE: all is compared
    void OnCompared(u32 row, bool isRight, u32 oldVersion);
    void OnLost(u32 row, u32 nowMs);  // it was there, and has to come again

    // --- what comes; the server answers in the order of the requests
    void SetBackground(bool isFast) { m_isFast = isFast; }
    void CountReceived(u64 bytes, u32 nowMs);
    void AskProgram() { m_flight.push_back(PROGRAM); }
    bool TakeNext(DownloadTask * order);  // false: enough is on its way, or nothing is wanted
    u32 TakeAnswered();                   // whose answer has come: the first that was asked for
    void OnOutcome(u32 row, FileOutcome outcome, u32 nowMs);
    bool IsFlying() const { return !m_flight.empty(); }
    // The line broke, so many bytes into the first that was asked for. A bad line breaks now here, now there; a file that
    // the server cannot send ends it each time at the same place, and is given up. True: that was the program.
    bool OnConnectionBroken(u32 partBytes, u32 nowMs);
    void RequeueInFlight();  // what was asked for does not come; the next line brings it

private:
    struct Row {
        FileState state = FileState::ABSENT;
        u8 priority = FILE_PRIORITY_NONE;
        u8 tries = 0;
        bool isAlone = false;  // a copy did not work: it is fetched
        u32 oldVersion = 0;    // not 0: of another one that is there
        u32 failedMs = 0;
    };
    struct Break {      // the last one of a line in the middle of a file
        u32 place = 0;  // in it
        u32 times = 0;  // there, one after the other
    };

    bool WantRow(u32 row, FilePriority priority, u32 nowMs);
    bool IsLeft(u32 row) const;
    bool HasRoom(u32 priority) const;
    u32 TakeWanted(u32 priority);
    u32 FindTwin(u32 row, FileState state) const;  // NONE: it has none
    void End(u32 row, const Row & next);           // of ASKED

    FileIndex m_index;
    std::vector<Row> m_rows;
    std::deque<u32> m_queues[FILE_PRIORITIES];
    std::deque<u32> m_doubted;  // wanted, and there; but who knows
    u32 m_nextCompared = 0;
    bool m_hasIndex = false;
    bool m_isFast = true;

    std::map<u32, FilePriority> m_early;  // files that were asked for before there was an index
    FilePriority m_sets[FILE_SETS] = {FILE_PRIORITY_URGENT};

    std::deque<u32> m_flight;  // rows, as they were asked for
    u64 m_flightBytes = 0;
    std::map<u32, Break> m_breaks;  // by the file's id
    u64 m_received = 0;             // bytes of this second
    u64 m_rate = 0;                 // and of the last
    u32 m_secondMs = 0;             // when this one began
};
