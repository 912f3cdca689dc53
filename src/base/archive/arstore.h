// arstore.h - the data archive: one file that contains all game content, and survives a power cut at any time.
//
// The store decides where data is stored and when it is written, but performs no I/O itself. Its owner, the archive
// manager, provides the callbacks below, makes all calls under one lock, and reports completed flushes and markers.
// Requests must be performed in the order in which they were issued.
//
// A commit:  1. writes streams, directory and entry table to space that the last commit does not use
//            2. flush
//            3. one write of 16 bytes in the header, which refers to the new table
//            4. flush, then a marker
//            5. frees the space that only the previous commit used
//
// So the file always contains a complete committed state: the previous one until step 4, then the new one. Changes
// made meanwhile are part of the next commit.
//
// Each commit writes both tables completely, which is too much for one small stream in a large archive. So in large
// archives the next commit is delayed, unless the changed data is larger than the tables.
//
// After a failed write or flush the header is not written any more, no space is freed, and all further changes are
// rejected. Committed data stays readable. Once the disk accepts writes again, the store rolls back to the last
// commit; later changes are lost.
//
// Opening verifies the entry table and the directory. If they are damaged, the newest intact table in the file
// replaces them, or the intact part of the damaged one if that is much more complete. Then all streams are read, and
// files with a wrong checksum are removed, so that they are downloaded again. Unreadable data does not count as
// damaged, and nothing is overwritten before the repair is on disk.
#pragma once
#include "base/archive/ardir.h"
#include "base/archive/arspace.h"

constexpr u64 ARCHIVE_KEEP_SIZE = ~u64{0};

struct ArchiveCallbacks {
    // Asynchronous; null in a read-only archive. write copies the data, or keeps its buffer alive.
    void (*flush)(void * userData);  // calls ArchiveOnIoComplete(ARCHIVE_IO_FLUSH) when done
    // Calls ArchiveOnIoComplete(ARCHIVE_IO_MARKER) after all earlier requests.
    void (*marker)(void * userData);
    void (*write)(void * userData, u64 offset, const void * data, u32 bytes);
    void (*delayCommits)(void * userData);  // calls ArchiveOnCommitDelayEnd within about a second

    // Synchronous, for opening and rolling back. False: the disk failed.
    bool (*readNow)(void * userData, u64 offset, void * data, u32 bytes);
    bool (*writeNow)(void * userData, u64 offset, const void * data, u32 bytes);
    // size: the new length of the file; ARCHIVE_KEEP_SIZE: unchanged.
    bool (*flushNow)(void * userData, u64 size);

    void (*progress)(u32 numerator, u32 denominator);  // progress of a repair; may be null
};

enum ArchiveIo : u32 {
    ARCHIVE_IO_FLUSH = 0,
    ARCHIVE_IO_MARKER = 2,
};

enum ArchiveState : u32 {
    STATE_READY,
    STATE_FLUSHING_DATA,
    STATE_FLUSHING_HEADER,
};

struct ArchiveStore {
    ArchiveCallbacks io = {};
    void * userData = nullptr;
    u64 fileSize = 0;         // used while opening
    bool unreadable = false;  // a read failed while opening
    bool failed = false;      // a write or flush failed
    bool dirty = false;       // there are uncommitted changes
    bool autoCommit = true;
    ArchiveState state = STATE_READY;  // step of the current commit
    u32 pendingFlushes = 0;
    bool isMarkerPending = false;
    bool commitDelayed = false;  // small changes wait for ArchiveOnCommitDelayEnd
    u64 changedBytes = 0;        // size of the uncommitted streams
    u32 commitCounter = 0;       // counter of the newest table in the file, even if that table is damaged
    u32 durableCommits = 0;      // number of commits that are on disk; wraps around

    ArchiveHeader header = {};
    TArray<MftEntry> entries;
    TArray<u32> freeEntries;
    ArchiveDirectory directory;
    ArchiveSpace space;
};

struct ArchiveStreamInfo {
    u64 offset;
    u32 bytes;  // including the trailer
    u32 extraBytes;
    u32 crc;
    bool operator==(const ArchiveStreamInfo &) const = default;
};

struct ArchiveListRecord {
    u64 offset;
    u32 size;  // stored size plus the trailer's size; used for progress only
    u16 extraBytes;
    u16 stream;
    u32 lowestId;
    u32 highestId;
};

// Returns null if the file is unreadable or not an archive. With `writable`, a file that is not an archive is
// replaced by an empty one.
ArchiveStore * ArchiveStoreOpen(u64 fileSize, bool writable, const ArchiveCallbacks & io, void * userData);
u64 ArchiveStoreClose(ArchiveStore * store);  // returns the length to which the file can be truncated

// Streams are identified by the index of their entry, which is valid until the stream is deleted. 0: none.
u32 ArchiveFindStream(const ArchiveStore * store, u32 fileId, u32 stream);
ArchiveStreamInfo ArchiveGetStreamInfo(const ArchiveStore * store, u32 index);
bool ArchiveGetFileIdRange(const ArchiveStore * store, u32 fileId, u32 * lowest, u32 * highest);
void ArchiveListFiles(const ArchiveStore * store, TArray<ArchiveListRecord> * records);
// Ids with the same mftIndex refer to the same file.
void ArchiveListIds(const ArchiveStore * store, TArray<DirRecord> * ids);

// Changes. They return 0 or false if the archive has failed. A link is an additional id of a file; a file is deleted
// with its last id. The indices of deleted entries are added to `deletedEntries`, so that the owner can drop its
// references to them.
u32 ArchiveWriteStream(ArchiveStore * store, u32 fileId, u32 stream, const void * data, u32 bytes,
                       u32 extraBytes, u32 crc);
bool ArchiveLinkFile(ArchiveStore * store, u32 linkId, u32 fileId, TArray<u32> * deletedEntries);
bool ArchiveDeleteFile(ArchiveStore * store, u32 fileId, TArray<u32> * deletedEntries);

void ArchiveSetAutoCommit(ArchiveStore * store, bool isEnabled);  // enabling it commits pending changes
void ArchiveCommitPending(ArchiveStore * store);                  // immediately, unless a commit is in flight
void ArchiveRequestCheck(ArchiveStore * store);                   // the next opening checks all streams
// Makes the next check remove this stream's file. For content that is wrong although its checksum matches.
void ArchiveInvalidateStream(ArchiveStore * store, u32 entry);
void ArchiveOnIoComplete(ArchiveStore * store, ArchiveIo io, bool success);
void ArchiveOnFailure(ArchiveStore * store);  // after a failed write
void ArchiveOnCommitDelayEnd(ArchiveStore * store);
// Call it after a failure, when no request is in flight. False: the disk still fails, and nothing has changed.
bool ArchiveRollBack(ArchiveStore * store);

// --- internal functions of this module ---

void ArchiveMarkDirty(ArchiveStore * store);
void ArchiveCommit(ArchiveStore * store);  // needs uncommitted changes, and no commit in flight
void ArchiveReplaceExtent(ArchiveStore * store, u32 index, u32 bytes, u32 crc = 0, u32 extraBytes = 0);
// All ids of the file must have been removed from the directory.
void ArchiveFreeFile(ArchiveStore * store, u32 firstEntry, TArray<u32> * deletedEntries = nullptr);
u32 ArchiveMftCrc(const TArray<MftEntry> & entries);

bool ArchiveReadNow(ArchiveStore * store, u64 offset, void * data, u32 bytes);
// The entry table at `offset`, and its directory.
bool ArchiveLoadTables(ArchiveStore * store, u64 offset, u32 bytes);
// Checks the loaded reserved entries against the table's location.
bool ArchiveHasValidReservedEntries(const ArchiveStore * store, u64 offset, u32 bytes);
// Builds links and free space; false: entries contradict each other.
bool ArchiveIndexEntries(ArchiveStore * store);
bool ArchiveReadDirectory(ArchiveStore * store, bool * isIntact);  // isIntact: the checksum matches
void ArchiveRemoveOrphans(ArchiveStore * store);  // removes ids without a file and files without an id

bool ArchiveRecoverTable(ArchiveStore * store);  // searches the whole file, and loads the best entry table
// Recovers the intact parts of damaged tables.
bool ArchiveSalvageTables(ArchiveStore * store, u64 offset, u32 bytes);
enum ArchiveCheck : bool {
    CHECK_ONLY,
    CHECK_AFTER_SEARCH,  // continues the progress of ArchiveRecoverTable
};
// Returns a flag for each entry: whether its stream differs from its checksum.
TArray<u8> ArchiveFindDamagedStreams(const ArchiveStore * store, ArchiveCheck check);
void ArchiveRemoveDamagedFiles(ArchiveStore * store, ArchiveCheck check);

constexpr u32 MAX_TABLE_BYTES = MAX_ALLOC / 2 + 1;  // larger tables are considered invalid
constexpr u32 ARCHIVE_PAGE_BYTES = 4096;            // the smallest unit that disks lose

inline bool ArchiveIsInFile(const ArchiveStore * store, u64 offset, u64 bytes) {
    return bytes <= store->fileSize && offset <= store->fileSize - bytes;
}

// Whether the index is a file's first entry.
inline bool ArchiveIsFile(const ArchiveStore * store, u32 index) {
    return index >= INDEX_FIRST_FILE && index < store->entries.Count() &&
           (store->entries[index].flags & FLAGS_FILE_START) == FLAGS_FILE_START;
}
