// downloadqueue.h - the state of every file in the index, and the order of downloads.
//
// All rules of the downloads are here, without threads, connections or disk access: the client (fileclient.h) reports
// events, and carries out the next task. Times are the client's clock in milliseconds.
//
//     UNVERIFIED -> PRESENT, ABSENT            the client has compared the file in the archive with the index
//     ABSENT     -> REQUESTED                  from the server, or as a copy of a duplicate
//     REQUESTED  -> PRESENT, ABSENT, FAILED    stored; connection lost or file damaged; unavailable
//     FAILED     -> ABSENT                     requested again some seconds later: the publisher may have repaired it
//
// Files with the same hash are downloaded once: the others are copied from the first.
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
    LOCAL,  // belongs to the player or to this client, and is never downloaded
    UNVERIFIED,
    PRESENT,
    ABSENT,
    REQUESTED,
    FAILED,
};
enum class FileOutcome : u8 {  // result of a download or a copy
    STORED,
    DAMAGED,  // damaged, or not the expected version
    MISSING,  // the server does not have the file
    DISK_FULL,
    COPY_FAILED,  // the duplicate cannot be read
};
struct DownloadTask {
    u32 entryIndex;
    u32 duplicateIndex;  // a present file with the same content, to copy from; NONE: request the file from the server
    u32 version;  // version of the file in the archive, for FileMsgRequest
};
struct FileAmount {
    u32 files;
    u64 bytes;
};

class DownloadQueue {
public:
    static constexpr u32 NONE = FileIndex::NONE;
    static constexpr u32 PROGRAM = ~1u;  // stands for the program in the list of requests

    // --- the index. Requests made without one wait for it.
    void SetIndex(FileIndex && index, const std::vector<FileState> & initialStates, u32 nowMs);
    void DropIndex() { m_hasIndex = false; }
    bool HasIndex() const { return m_hasIndex; }
    const FileIndex & Index() const { return m_index; }  // the last one, also after DropIndex
    FileState GetState(u32 entryIndex) const { return m_files[entryIndex].state; }
    bool HasOldVersion(u32 entryIndex) const { return m_files[entryIndex].oldVersion; }
    bool HasOldVersions() const;  // any file is present in an old version

    // --- requests by the game
    bool Request(u32 fileId, FilePriority priority, u32 nowMs);  // false: nothing changed
    void RequestSet(FileSet set, FilePriority priority, u32 nowMs);
    void CancelNonUrgent();
    bool HasUrgentRequests() const;
    bool IsSetComplete(FileSet set) const;  // except unavailable files
    FileAmount GetRemaining(FilePriority minPriority = FILE_PRIORITY_BACKGROUND) const;

    // --- verification of the files in the archive
    u32 TakeNextUnverified();  // requested files, then the start set, then all others. NONE: all are verified
    void OnVerified(u32 entryIndex, bool isValid, u32 oldVersion);
    void OnLost(u32 entryIndex, u32 nowMs);  // a present file is gone or damaged: downloads it again

    // --- downloads. The server replies in the order of the requests.
    void SetBackgroundFast(bool isFast) { m_isBackgroundFast = isFast; }
    void AddReceivedBytes(u64 bytes, u32 nowMs);
    void AddProgramRequest() { m_inFlight.push_back(PROGRAM); }
    bool TakeNextTask(DownloadTask * task);  // false: enough requests are in flight, or none is waiting
    u32 PopInFlight();                       // the oldest request, when its reply is here
    void OnOutcome(u32 entryIndex, FileOutcome outcome, u32 nowMs);
    bool HasInFlight() const { return !m_inFlight.empty(); }
    // partialBytes: received bytes of the oldest request. A bad connection breaks at random positions. A file that
    // the server cannot send breaks it at the same position each time: such a file is given up. Returns true if that
    // was the program.
    bool OnConnectionBroken(u32 partialBytes, u32 nowMs);
    void RequeueInFlight();  // after the connection was lost

private:
    struct File {
        FileState state = FileState::ABSENT;
        u8 priority = FILE_PRIORITY_NONE;
        u8 damagedDownloads = 0;
        bool hasCopyFailed = false;  // download it, although a duplicate is present
        u32 oldVersion = 0;          // version of the outdated file in the archive; 0: none
        u32 failedMs = 0;
    };
    struct Interruption {  // the last loss of a connection within a file
        u32 position = 0;  // bytes from the start of the file
        u32 count = 0;     // in a row at about this position
    };

    bool RequestEntry(u32 entryIndex, FilePriority priority, u32 nowMs);
    bool IsPending(u32 entryIndex) const;
    bool CanRequestMore(u32 priority) const;
    u32 PopQueuedEntry(u32 priority);
    u32 FindDuplicate(u32 entryIndex, FileState state) const;  // NONE: there is none in this state
    void FinishRequest(u32 entryIndex, const File & result);

    FileIndex m_index;
    std::vector<File> m_files;  // parallel to m_index
    std::deque<u32> m_queues[FILE_PRIORITIES];
    std::deque<u32> m_requestedUnverified;
    u32 m_nextUnverified = 0;
    bool m_hasIndex = false;
    bool m_isBackgroundFast = true;

    std::map<u32, FilePriority> m_requestsBeforeIndex;  // by file id, made before there was an index
    FilePriority m_setPriorities[FILE_SETS] = {FILE_PRIORITY_URGENT};

    std::deque<u32> m_inFlight;  // entries, in the order of their requests
    u64 m_inFlightBytes = 0;
    std::map<u32, Interruption> m_interruptions;  // by file id
    u64 m_bytesThisSecond = 0;
    u64 m_bytesPerSecond = 0;
    u32 m_secondStartMs = 0;
};
