// ardir.h - the archive's directory: maps file ids to the index of each file's first entry.
//
// The records have the same layout in memory as on disk, so a commit writes them unchanged. Each record has links to
// the next record in its hash slot and to the next id of the same file. A link is the record's index plus one; 0 ends
// the list.
#pragma once
#include "base/archive/arformat.h"
#include "base/rtl/array.h"
#include "host/system/memory.h"

// Reserves space for a table that is filled while opening, and maps its pages immediately: page faults would cost more.
template <class T>
void ArchiveReserveAndPrefault(TArray<T> * array, u32 count) {
    array->Reserve(count);
    HostMemoryPopulate(array->Data(), usize{count} * sizeof(T));
}

struct DirLinks {
    u32 nextInHashSlot;
    u32 nextInFile;
};

struct ArchiveDirectory {
    TArray<DirRecord> records;  // including free ones
    TArray<DirLinks> links;     // parallel to `records`
    TArray<u32> freeRecords;
    TArray<u32> hashSlots;  // hash table, with a power of two of slots; each slot links to a record
    TArray<u32> fileLinks;  // links to a file's first record, by the index of its first entry
};

void ArchiveDirectoryClear(ArchiveDirectory * directory);

// Builds the index for directory->records, which were read from the file. Clears records whose entry index is not
// below entryCount. False: an id occurs twice.
bool ArchiveDirectoryBuildIndex(ArchiveDirectory * directory, u32 entryCount);

// Returns the index of the file's first entry, or 0 if the id does not exist.
u32 ArchiveDirectoryFindEntry(const ArchiveDirectory * directory, u32 fileId);
void ArchiveDirectoryAdd(ArchiveDirectory * directory, u32 fileId, u32 mftIndex);  // the id must not exist
// Removes an id. Returns the index of the file's first entry if the file has no other id, else 0.
u32 ArchiveDirectoryRemove(ArchiveDirectory * directory, u32 fileId);

bool ArchiveDirectoryHasFile(const ArchiveDirectory * directory, u32 mftIndex);
void ArchiveDirectoryRemoveFile(ArchiveDirectory * directory, u32 mftIndex);  // removes all ids of the file
void ArchiveDirectoryList(const ArchiveDirectory * directory, TArray<DirRecord> * ids);
void ArchiveDirectoryGetIdRange(const ArchiveDirectory * directory, u32 mftIndex, u32 * lowestId,
                                u32 * highestId);
