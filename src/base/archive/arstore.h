// arstore.h - the data archive: one file that holds all content, and survives a power cut at any instant.
//
// The store decides what lies where and when it is written; it moves no bytes itself. Its owner, the archive
// manager, gives it the callbacks below, calls everything under one lock, and reports finished flushes and
// markers back. Requests must be performed in the order in which they were issued.
//
// A commit:  1. streams, directory and entry table are written to space that the last commit does not use
//            2. flush
//            3. one write of 16 bytes in the header names the new table
//            4. flush, then a marker
//            5. what only the previous commit used becomes free
// So the file always holds one whole committed state: the previous until step 4, the new one after it. Changes
// made meanwhile gather and go with the next commit.
//
// Every commit writes both tables whole, which is a lot for one small stream in a large archive. So a large
// archive rests for a while after the begin of a commit, unless the changes outweigh the tables.
//
// A write or a flush that fails ends all that: the header is not touched again, nothing becomes free, and
// every further change is refused. What was committed stays readable, now and after the next open. When the disk takes
// something again, the store goes back to the last commit, and on from there; what came later is gone.
//
// Opening checks the entry table and the directory. When they are damaged, the newest sound table that is
// left in the file takes their place, or what is left of the damaged one when that is much more; every stream
// is then read, and files that differ from their checksum are dropped, to be downloaded again. Nothing is
// judged by bytes that could not be read, and nothing overwritten before the repair is on disk.
#pragma once
#include "base/archive/ardir.h"
#include "base/archive/arspace.h"

constexpr u64 ARCHIVE_KEEP_SIZE = ~u64{0};

struct ArchiveCallbacks {
    // Asynchronous; null in an archive that is only read. The data of a write is copied or stays.
    void (*flush)(void * user);   // then ArchiveOnIoComplete(ARCHIVE_IO_FLUSH)
    void (*marker)(void * user);  // then ArchiveOnIoComplete(ARCHIVE_IO_MARKER)
    void (*write)(void * user, u64 offset, const void * data, u32 bytes);
    void (*rest)(void * user);  // then ArchiveOnCommitDelayEnd, within about a second

    // At once, while opening. False: the disk failed.
    bool (*readNow)(void * user, u64 offset, void * data, u32 bytes);
    bool (*writeNow)(void * user, u64 offset, const void * data, u32 bytes);
    // Also when the store goes back. size: what the file is cut to; ARCHIVE_KEEP_SIZE: it is not.
    bool (*flushNow)(void * user, u64 size);

    void (*progress)(u32 numerator, u32 denominator);  // of a repair; may be null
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
    void * user = nullptr;
    u64 fileSize = 0;                  // while opening
    bool unreadable = false;           // while opening: a read failed
    bool failed = false;               // a write or a flush failed
    bool dirty = false;                // there are changes that no commit holds
    bool autoCommit = true;            //
    ArchiveState state = STATE_READY;  // of the commit in flight
    u32 flushes = 0;                   // issued and not yet reported
    bool marker = false;               // the same
    bool commitDelayed = false;        // until ArchiveOnCommitDelayEnd
    u64 changedBytes = 0;              // of content, that no commit holds
    u32 commitCounter = 0;             // of the newest table in the file, be it damaged
    u32 durable = 0;                   // commits that are on disk

    ArchiveHeader header = {};
    TArray<MftEntry> entries;
    TArray<u32> freeEntries;
    ArchiveDirectory directory;
    ArchiveSpace space;
};

struct ArchiveStreamInfo {
    u64 offset;
    u32 bytes;  // trailer included
    u32 extraBytes;
    u32 crc;
    bool operator==(const ArchiveStreamInfo &) const = default;
};

struct ArchiveListRecord {
    u64 offset;
    u32 size;  // for progress: the stored bytes, and the trailer's once more
    u16 extraBytes;
    u16 stream;
    u32 lowestId;
    u32 highestId;
};

// Null: no archive, or unreadable. With writable, a file that is no archive becomes an empty one.
ArchiveStore * ArchiveStoreOpen(u64 fileSize, bool writable, const ArchiveCallbacks & io, void * user);
u64 ArchiveStoreClose(ArchiveStore * store);  // the length that the file needs

// An entry's index names its stream until the stream is deleted; 0 stands for none.
u32 ArchiveFindStream(const ArchiveStore * store, u32 fileId, u32 stream);
ArchiveStreamInfo ArchiveGetStreamInfo(const ArchiveStore * store, u32 entry);
bool ArchiveGetFileIdRange(const ArchiveStore * store, u32 fileId, u32 * lowest, u32 * highest);
void ArchiveListFiles(const ArchiveStore * store, TArray<ArchiveListRecord> * records);
void ArchiveListIds(const ArchiveStore * store, TArray<DirRecord> * ids);  // alike: one file

// Changes; 0 and false also when the archive has failed. A link is a second name, and a file goes with its last
// one. The entries that this frees are added to `freed`, so that the owner forgets what it knows by them.
u32 ArchiveWriteStream(ArchiveStore * store, u32 fileId, u32 stream, const void * data, u32 bytes,
                       u32 extraBytes, u32 crc);
bool ArchiveLinkFile(ArchiveStore * store, u32 linkId, u32 fileId, TArray<u32> * freed);
bool ArchiveDeleteFile(ArchiveStore * store, u32 fileId, TArray<u32> * freed);

void ArchiveSetAutoCommit(ArchiveStore * store, bool on);  // and commits what is pending
void ArchiveCommitPending(ArchiveStore * store);           // at once, unless a commit is in flight
void ArchiveRequestCheck(ArchiveStore * store);            // the next open checks every stream
// ... and drops the file of this one, whose checksum is right and whose content is not.
void ArchiveCondemnStream(ArchiveStore * store, u32 entry);
void ArchiveOnIoComplete(ArchiveStore * store, ArchiveIo io, bool success);
void ArchiveOnFailure(ArchiveStore * store);  // of a write
void ArchiveOnCommitDelayEnd(ArchiveStore * store);
// It has failed, and nothing is under way. False: the disk still refuses, and all stays as it is.
bool ArchiveRollBack(ArchiveStore * store);

// --- between the files of this module ---

void ArchiveMarkDirty(ArchiveStore * store);
void ArchiveCommit(ArchiveStore * store);  // the store is dirty and ready
void ArchivePlaceEntry(ArchiveStore * store, u32 index, u32 bytes, u32 extraBytes, u32 crc);
void ArchiveFreeFile(ArchiveStore * store, u32 firstEntry, TArray<u32> * freed);  // its ids are gone already
u32 ArchiveMftCrc(const TArray<MftEntry> & entries);

bool ArchiveReadNow(ArchiveStore * store, u64 offset, void * data, u32 bytes);
bool ArchiveLoadTables(ArchiveStore * store, u64 offset, u32 bytes);  // the table there, and its directory
bool ArchiveReservedAreSound(const ArchiveStore * store, u64 offset, u32 bytes);  // of a table from there
bool ArchiveIndexEntries(ArchiveStore * store);                 // chains and free space; false: they clash
bool ArchiveReadDirectory(ArchiveStore * store, bool * whole);  // its records; whole: as they were written
void ArchiveMatchDirectory(ArchiveStore * store);               // to the entries

bool ArchiveFindTable(ArchiveStore * store);  // searches the whole file, and loads the best one
bool ArchiveSalvageTables(ArchiveStore * store, u64 offset, u32 bytes);  // what is left of damaged ones
// By entry: whether the stream differs from its checksum. `searched`: the progress goes on behind a search.
TArray<u8> ArchiveFindDamaged(const ArchiveStore * store, bool searched);
void ArchiveCheckFiles(ArchiveStore * store, bool searched);  // drops those files

constexpr u32 TABLE_BYTES_MAX = MAX_ALLOC / 2 + 1;  // of a table that we would load
constexpr u32 ARCHIVE_PAGE_BYTES = 4096;            // what disks lose at once

inline bool ArchiveIsInFile(const ArchiveStore * store, u64 offset, u64 bytes) {
    return bytes <= store->fileSize && offset <= store->fileSize - bytes;
}

inline bool ArchiveIsFile(const ArchiveStore * store, u32 index) {  // its first entry
    return index >= INDEX_FIRST_FILE && index < store->entries.Count() &&
           (store->entries[index].flags & FLAGS_FIRST) == FLAGS_FIRST;
}
