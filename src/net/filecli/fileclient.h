// fileclient.h - keeps the data archive as the signed index names it, by a thread of its own.
//
// At first it compares: what the last index had alike is right, everything else is hashed. What has changed is fetched
// anew, and what nobody publishes any more is deleted. After that, files come when somebody asks for them. A file
// is taken only when it has the size and the hash of its row. The side streams of the former one go: those that are
// published come again.
//
// The index stays in the archive once all of it has been compared, so that the next start compares rows alone.
#pragma once
#include "base/os/system/lock.h"
#include "net/filecli/fileindex.h"
#include "net/filecli/fileline.h"
#include <deque>
#include <map>
#include <memory>
#include <set>

constexpr u32 FILE_ID_OF_INDEX = 12;

enum FilePriority : u8 {
    FILE_PRIORITY_NONE,
    FILE_PRIORITY_BACKGROUND,
    FILE_PRIORITY_USUAL,
    FILE_PRIORITY_FIRST,
    FILE_PRIORITIES,
};
enum class FileStatus : u8 {
    THERE,
    COMING,
    NOT_TO_BE_HAD,
};
enum class FileReadiness : u8 {  // of what the first screen needs
    COMING,
    READY,     // as the servers have it, with the newest program
    SILENT,    // they say nothing, or too slowly; but all of it is there as it was
    HOPELESS,  // some of it is not there, and does not come
};
struct FileClientParam {
    const char16_t * host = nullptr;  // null: the address alone
    NetAddr addr = {};
    RsaKey releaseKey = {};
    bool checksAll = false;  // also what the last index had alike
    bool wantsAll = false;
    u32 startFile = 0;  // who has no index and this file has got the start set together with the program
};
struct FileClientProgress {
    u32 filesLeft;      // that somebody wants
    u64 bytesLeft;      // with the newer program's
    u64 bytesReceived;  // since the start
};

class FileClient {
public:
    explicit FileClient(const FileClientParam & param);
    ~FileClient();
    FileClient(const FileClient &) = delete;

    // --- any thread
    void Request(u32 count, const u32 * fileIds, FilePriority priority);
    void RequestSet(FileSet set, FilePriority priority);
    void Cancel();  // but for FILE_PRIORITY_FIRST
    void SetBackground(bool isFast) { m_isFast = isFast; }
    void Renew();  // something else is published now: there is no index until the new one has come
    FileStatus GetStatus(u32 fileId);
    FileClientProgress GetProgress();
    bool MayBring();  // what is not there: something is on its way, or nobody has said yet what there is

    FileReadiness GetReadiness();
    // No byte has come and no file was compared for so long that nobody waits any more.
    bool IsSilent(u32 sinceMs);
    bool HasIndex();
    // Compared and there, but for what cannot be had; without an index, by the last one.
    bool HasSet(FileSet set);

    // The newest program, when it is newer than this one and another one. Null: there is none, or not yet.
    std::shared_ptr<const std::vector<u8>> GetProgram(bool * isComing);

private:
    enum State : u8 {
        UNCOMPARED,  // there, but who knows
        THERE,
        ABSENT,
        ASKED,
        FAILED,
    };
    struct Row {
        State state = ABSENT;
        u8 priority = FILE_PRIORITY_NONE;
        u8 tries = 0;
        u32 oldVersion = 0;  // not 0: of another one that is there
    };
    static constexpr u32 PROGRAM = ~1u;  // in the place of a row

    static u32 Run(void * client);
    u32 Work();  // gives the milliseconds until it wants to go on by itself
    void Connect();
    void RetrySoon();
    void OnIndex(const std::vector<u8> & data);
    std::vector<Row> MakeRows(const FileIndex & index);
    void OnFile(const FileArrival & arrival);
    void OnProgram(const std::vector<u8> & data);
    void OnEnd();
    bool CountBreak(u32 row);  // of the line; true: this file is why
    void Disconnect();
    void DropIndex();
    void CountBytes();
    u32 NextUncompared();  // FileIndex::NONE: all is compared
    bool CompareSome();    // false: likewise
    void Compare(u32 row);
    void FetchSides(u32 fileId);  // that were deleted with it; with the lock held
    void SendRequests();
    void KeepIndex();
    void GatherWrites(bool isBusy);
    void CommitWrites();
    bool Want(u32 row, FilePriority priority);  // with the lock held; false: that is nothing new
    void GiveUp(u32 row);                       // the same
    u32 NextWanted(FilePriority priority);      // the same; FileIndex::NONE: none
    bool IsSetThere(FileSet set) const;         // the same
    bool HasStartFiles() const;                 // the same; in whatever version

    const FileClientParam m_param;
    const u32 m_startMs;
    char16_t m_host[256] = {};
    HostEvent m_wake;
    HostThread * m_thread;
    std::atomic<bool> m_isEnding{false};
    std::atomic<bool> m_isFast{true};
    std::atomic<bool> m_isStale{false};
    std::atomic<u32> m_failures{0};        // connections, one after the other, that brought nothing whole
    std::atomic<bool> m_isAwaited{false};  // somebody can do nothing else until there is a connection

    CritSect m_lock;  // over the index, its rows and all that follows
    FileIndex m_index;
    std::vector<Row> m_rows;
    std::deque<u32> m_queues[FILE_PRIORITIES];
    std::deque<u32> m_doubted;  // wanted, and there; but who knows
    bool m_hasIndex = false;    // this server's
    bool m_isCompared = false;
    u64 m_bytesReceived = 0;
    u32 m_partBytes = 0;  // of these, the file's that is not whole yet
    u32 m_stepMs;         // when the last byte came, or a file was compared

    std::map<u32, FilePriority> m_early;  // files that were asked for before there was an index
    FilePriority m_sets[FILE_SETS] = {FILE_PRIORITY_FIRST};
    enum class Program : u8 {
        NONE,
        COMING,
        THERE,
        FAILED
    };
    std::shared_ptr<const std::vector<u8>> m_program;  // a later one takes its place, not its bytes
    Program m_programState = Program::NONE;

    // The thread's own
    FileIndex m_former;
    std::set<u32> m_outdated;  // files that may be others by now than it says
    FileLine * m_line = nullptr;
    bool m_isLineReady = false;  // it has told its index
    std::deque<u32> m_flight;    // rows, as they were asked for
    u64 m_flightBytes = 0;
    struct Break {      // the last one of a line in the middle of a file
        u32 place = 0;  // in it
        u32 times = 0;  // there, one after the other
    };
    std::map<u32, Break> m_breaks;  // by the file's id
    u32 m_nextCompared = 0;
    u32 m_retryAtMs = 0;
    u32 m_heardMs = 0;  // or nothing was owed
    bool m_isIndexKept = false;
    bool m_isGathering = false;  // what is written reaches the disk together
    u64 m_gathered = 0;
    u32 m_gatheringSinceMs = 0;
    u32 m_lastBusyMs = 0;
};
