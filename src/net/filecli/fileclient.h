// fileclient.h - keeps the data archive in line with the publisher's signed index, on a thread of its own.
//
// Once the server has sent the index, the client verifies the files in the archive: files whose hash has not changed
// since the last saved index are taken as valid, all others are hashed. Outdated files are downloaded again, and
// files that are no longer published are deleted. From then on files are downloaded on request. Each must have the
// size and hash that the index names. A new version of a file deletes the side streams of the old one; those that are
// published are downloaded again. downloadqueue.h decides which file is next, and what happens after a failure.
//
// The index is saved in the archive once all files are verified: the next start then only compares two indexes. Its
// number is saved immediately, and an index with a lower number is rejected, whichever server sends it.
//
// At start-up, a newer program is downloaded before all files. While the game runs, it is downloaded before
// background files only, and its download is interrupted when a file is requested.
//
// While the disk is full, nothing is downloaded. The archive then rolls back to its last commit, and the client
// verifies it against a new index.
#pragma once
#include "base/os/system/lock.h"
#include "net/filecli/downloadqueue.h"
#include "net/filecli/fileconnection.h"
#include <memory>
#include <optional>
#include <set>

enum class FileStatus : u8 {
    PRESENT,
    PENDING,
    UNAVAILABLE,
};
enum class FileReadiness : u8 {  // state of the files that the first screen needs
    PENDING,
    READY,          // as published, including the newest program
    READY_OFFLINE,  // The servers do not answer, or too slowly, but the files of the last start are complete.
    FAILED,         // Files are missing and cannot be downloaded.
};
struct FileClientParam {
    const char16_t * host = nullptr;  // null: connect to addr
    NetAddr addr = {};
    RsaKey releaseKey = {};
    bool verifiesAll = false;  // hash all files, also those that have not changed since the last index
    bool downloadsAll = false;
    // This file is hashed at every start. If it exists without a saved index, the start files came with the program.
    u32 startFileId = 0;
};
struct FileClientProgress {
    u32 filesLeft;      // requested and not downloaded yet
    u64 bytesLeft;      // with the newer program
    u64 bytesReceived;  // since the client was created
};

// Combines writes into one commit of the archive: each commit writes the archive's tables completely, and waits for
// the disk. Commits when downloads pause, and at regular intervals while they continue.
class DownloadCommitBatch {
public:
    void AddBytes(u64 bytes) { m_bytes += bytes; }
    void Update(bool isBusy, bool hasInFlight);
    void Commit();

private:
    bool m_isOpen = false;
    u64 m_bytes = 0;
    u32 m_startMs = 0;
    u32 m_lastBusyMs = 0;
};

class FileClient {
public:
    explicit FileClient(const FileClientParam & param);
    ~FileClient();
    void OnGameStarted();
    void Stop();  // ends all downloads; the status of files can still be queried
    FileClient(const FileClient &) = delete;

    // --- any thread
    void Request(u32 count, const u32 * fileIds, FilePriority priority);
    void ReplaceDamaged(u32 fileId);
    void RequestSet(FileSet set, FilePriority priority);
    void Cancel();  // all requests except FILE_PRIORITY_URGENT
    void SetBackgroundFast(bool isFast);
    void
    RefreshIndex();  // the publisher has released new files: HasIndex is false until the new index is here
    FileStatus GetStatus(u32 fileId);
    FileClientProgress GetProgress(FilePriority minPriority = FILE_PRIORITY_BACKGROUND);
    bool MayDownloadMore();  // false: no file that is missing now will still be downloaded

    FileReadiness GetReadiness();
    // True if no byte was received and no file verified for 30 s, counted from sinceMs at the earliest.
    bool IsStalled(u32 sinceMs);
    bool HasIndex();
    // All files of the set are verified and present, except unavailable ones. Without an index, the last saved one
    // counts.
    bool HasSet(FileSet set);

    // The published program, if it is newer than the running one. Null: there is none, or its download is pending.
    std::shared_ptr<const std::vector<u8>> GetProgram(bool * isPending);

private:
    struct Session {  // state of one connection
        FileConnection * connection;
        u32 lastReceiveMs;  // last time when data was received, or when no reply was due
        enum : u8 {
            AWAITING_INDEX,
            VERIFYING,
            DOWNLOADING,
            INDEX_SAVED,  // downloads continue
        } stage = AWAITING_INDEX;
        bool isProgramRequested = false;
        u32 indexReceivedMs = 0;
    };

    static u32 Run(void * client);
    u32 Update();  // returns the milliseconds until the next call
    void Connect();
    void LimitRetryDelay();
    bool HasSessionIndex() const { return m_session && m_session->stage != Session::AWAITING_INDEX; }
    // The last index received or saved. A server does not send it again.
    const FileIndex & GetLastIndex() const {
        return m_queue.Index().Count() ? m_queue.Index() : m_previousIndex;
    }
    void OnIndex(const std::vector<u8> & data);
    void RejectIndex(const char * reason);
    void SaveIndexNumber(u64 number);
    void DeleteUnpublished(const FileIndex & index);
    std::vector<FileState> GetInitialStates(const FileIndex & index);
    void OnReply(const FileServerEvent & event);
    FileOutcome StoreFile(u32 entryIndex, const FileServerEvent & event);
    void UpdateProgramRequest();
    void OnProgram(const FileServerEvent & event);
    void OnDisconnected();
    void Disconnect();
    void DropIndex();
    void ReadPreviousIndex();
    bool UpdateDiskState();  // returns whether the archive can be written
    void UpdateReceivedBytes();
    bool VerifyNextFiles();  // false: all files are verified
    void VerifyFile(u32 entryIndex);
    void RestoreSideStreams(u32 fileId);  // m_lock is held
    void RequestNextFiles();
    void TrySaveIndex();
    bool HasStartFiles() const;  // in any version; the caller holds m_lock, or is the client's thread

    const FileClientParam m_param;
    const u32 m_startMs;
    char16_t m_host[256] = {};
    HostEvent m_wake;
    HostThread * m_thread;
    bool m_hadStartFiles = false;  // at start-up, all start files of the last saved index were present
    // The program is newer than the last saved index, so the files of that index may not fit it.
    bool m_isProgramUpdated = false;
    std::atomic<bool> m_isStopping{false};
    std::atomic<bool> m_isGameRunning{false};
    std::atomic<bool> m_isIndexStale{false};
    bool m_isIndexRejected = false;                // received bytes are no sign of progress then
    std::atomic<u32> m_failedConnections{0};       // in a row, without one complete file
    std::atomic<bool> m_hasUrgentRequests{false};  // reconnect soon

    CritSect m_lock;  // protects the members from here to m_programState
    DownloadQueue m_queue;
    std::set<u32> m_replacedFiles;  // each file is replaced once per run: the disk may be bad
    u64 m_bytesReceived = 0;
    u32 m_partialFileBytes = 0;  // received bytes of the incomplete file, included in m_bytesReceived
    u32 m_lastProgressMs;        // when the last byte was received, or the last file verified
    enum class ProgramState : u8 {
        NONE,
        PENDING,
        READY,
        FAILED
    };
    std::shared_ptr<const std::vector<u8>> m_program;  // readers keep theirs when a later program replaces it
    ProgramState m_programState = ProgramState::NONE;

    // --- the client's thread
    // The last saved one; other threads read it under m_lock while there is no newer one.
    FileIndex m_previousIndex;
    std::set<u32> m_untrustedFiles;  // may differ from m_previousIndex
    u64 m_highestIndexNumber = 0;
    u32 m_rollbackCount = 0;  // FileGetRollbackCount
    std::optional<Session> m_session;
    u32 m_retryAtMs = 0;
    DownloadCommitBatch m_commitBatch;
};
