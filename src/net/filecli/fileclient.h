// fileclient.h - keeps the data archive as the signed index names it, by a thread of its own.
//
// At first it compares: what the last index had alike is right, everything else is hashed. What has changed is fetched
// anew, and what nobody publishes any more is deleted. After that, files come when somebody asks for them. A file
// is taken only when it has the size and the hash of its row. The side streams of the previous one go: those that are
// published come again. What comes next, and what becomes of a file that cannot be had: downloadqueue.h.
//
// The index stays in the archive once all of it has been compared, so that the next start compares rows alone. Its number
// is kept at once: one with a lower number is not taken any more, whoever tells it.
//
// At the start, a newer program comes before all files. Once the game runs, it comes before what nobody waits for, and is
// given up for now when somebody waits for something.
//
// When the disk is full, nothing is fetched until there is room. The archive then goes on from its last commit, and the
// client compares it with a new index.
#pragma once
#include "base/os/system/lock.h"
#include "net/filecli/downloadqueue.h"
#include "net/filecli/fileconnection.h"
#include <memory>
#include <optional>
#include <set>

enum class FileStatus : u8 {
    THERE,
    COMING,
    UNAVAILABLE,
};
enum class FileReadiness : u8 {  // of what the first screen needs
    COMING,
    READY,   // as the servers have it, with the newest program
    SILENT,  // they say nothing, or too slowly; but all of it is there as it was
    FAILED,  // some of it is not there, and does not come
};
struct FileClientParam {
    const char16_t * host = nullptr;  // null: the address alone
    NetAddr addr = {};
    RsaKey releaseKey = {};
    bool checksAll = false;  // also what the last index had alike
    bool downloadsAll = false;
    // Compared at each start. Who has no index and this file has got the start set together with the program.
    u32 startFileId = 0;
};
struct FileClientProgress {
    u32 filesLeft;      // that somebody wants
    u64 bytesLeft;      // with the newer program's
    u64 bytesReceived;  // since the start
};

// A commit writes the archive's tables whole, and waits for the disk. So there is one when nothing more comes, and now
// and then.
class FileWriteGathering {
public:
    void Count(u64 bytes) { m_bytes += bytes; }
    void Update(bool isBusy, bool isFlying);
    void Commit();

private:
    bool m_isOpen = false;
    u64 m_bytes = 0;
    u32 m_sinceMs = 0;
    u32 m_lastBusyMs = 0;
};

class FileClient {
public:
    explicit FileClient(const FileClientParam & param);
    ~FileClient();
    void OnGameStarted();  // the game runs
    void Stop();           // nothing comes any more; what has come can still be asked for
    FileClient(const FileClient &) = delete;

    // --- any thread
    void Request(u32 count, const u32 * fileIds, FilePriority priority);
    void Replace(u32 fileId);  // what is there cannot be read
    void RequestSet(FileSet set, FilePriority priority);
    void Cancel();  // but for FILE_PRIORITY_URGENT
    void SetBackground(bool isFast);
    void Renew();  // something else is published now: there is no index until the new one has come
    FileStatus GetStatus(u32 fileId);
    FileClientProgress GetProgress(FilePriority least = FILE_PRIORITY_BACKGROUND);
    bool
    MayDownloadMore();  // what is not there: something is on its way, or nobody has said yet what there is

    FileReadiness GetReadiness();
    // No byte has come and no file was compared for so long that nobody waits any more.
    bool IsSilent(u32 sinceMs);
    bool HasIndex();
    // Compared and there, but for what cannot be had; without an index, by the last one.
    bool HasSet(FileSet set);

    // The newest program, when it is newer than this one and another one. Null: there is none, or not yet.
    std::shared_ptr<const std::vector<u8>> GetProgram(bool * isComing);

private:
    struct Session {  // a connection; the next one begins anew
        FileConnection * line;
        u32 heardMs;  // or nothing was owed
        enum : u8 {
            GREETS,  // until it has told its index
            COMPARES,
            FETCHES,
            KEPT,  // the index is, and it fetches on
        } stage = GREETS;
        bool isProgramAsked = false;
        u32 indexMs = 0;  // when it came
    };

    static u32 Run(void * client);
    u32 Work();  // gives the milliseconds until it wants to go on by itself
    void Connect();
    void RetrySoon();
    bool IsReady() const { return m_session && m_session->stage != Session::GREETS; }
    // The last one. The server need not tell it again.
    const FileIndex & KnownIndex() const { return m_rows.Index().Count() ? m_rows.Index() : m_previous; }
    void OnIndex(const std::vector<u8> & data);
    void RefuseIndex(const char * why);
    void KeepNumber(u64 number);
    void DeleteUnpublished(const FileIndex & index);
    std::vector<FileState> FindFiles(const FileIndex & index);
    void OnAnswer(const FileArrival & arrival);
    FileOutcome OnFile(u32 row, const FileArrival & arrival);
    void FetchProgram();
    void OnProgram(const FileArrival & arrival);
    void OnEnd();
    void Disconnect();
    void DropIndex();
    void ReadFormer();  // what the archive says of itself
    bool HasRoom();
    void CountBytes();
    bool CompareSome();  // false: all is compared
    void Compare(u32 row);
    void FetchSides(u32 fileId);  // that were deleted with it; with the lock held
    void SendRequests();
    void KeepIndex();
    bool HasStartFiles() const;  // in whatever version; another thread holds the lock

    const FileClientParam m_param;
    const u32 m_startMs;
    char16_t m_host[256] = {};
    HostEvent m_wake;
    HostThread * m_thread;
    bool m_hasPlayed = false;  // all that the previous index needs for the start was there
    bool m_isUpdated = false;  // the program: what is there was published before it, and may not fit
    std::atomic<bool> m_isEnding{false};
    std::atomic<bool> m_isRunning{false};  // the game
    std::atomic<bool> m_isStale{false};
    bool m_isRefused = false;              // the last index: what comes is no sign that it goes on
    std::atomic<u32> m_failures{0};        // connections, one after the other, that brought nothing whole
    std::atomic<bool> m_isAwaited{false};  // somebody can do nothing else until there is a connection

    CritSect m_lock;  // over the rows and all that follows
    DownloadQueue m_rows;
    std::set<u32> m_replaced;  // once in each run: the disk may be bad
    u64 m_bytesReceived = 0;
    u32 m_partBytes = 0;  // of these, the file's that is not whole yet
    u32 m_stepMs;         // when the last byte came, or a file was compared
    enum class Program : u8 {
        NONE,
        COMING,
        THERE,
        FAILED
    };
    std::shared_ptr<const std::vector<u8>> m_program;  // a later one takes its place, not its bytes
    Program m_programState = Program::NONE;

    // The thread's own
    FileIndex m_previous;      // others read it while they hold the lock and there is no newer one
    std::set<u32> m_outdated;  // files that may be others by now than it says
    u64 m_number = 0;          // the highest that an index had
    u32 m_rollbackCount = 0;   // FileGetRollbackCount
    std::optional<Session> m_session;
    u32 m_retryAtMs = 0;
    FileWriteGathering m_writes;
};
