// ardir.h - which file ids an archive holds, and the entry at which each file begins.
//
// The records lie in memory as on disk, so that a commit writes them as they are. Beside each record stand
// its links: the next record of its hash slot, and the next id of its file. Links name a record by its
// position plus one; 0 is the end.
#pragma once
#include "base/archive/arformat.h"
#include "base/rtl/array.h"
#include "host/system/memory.h"

// Room for a table that an opening is about to fill: megabytes, whose pages would else come one by one.
template <class T>
void ArchiveReserveFilled(TArray<T> * array, u32 count) {
    array->Reserve(count);
    HostMemoryPopulate(array->Data(), usize{count} * sizeof(T));
}

struct DirLinks {
    u32 nextInSlot;
    u32 nextInFile;
};

struct ArchiveDirectory {
    TArray<DirRecord> records;  // free ones too
    TArray<DirLinks> links;     // one a record
    TArray<u32> freeRecords;
    TArray<u32> slots;  // a power of two of them
    TArray<u32> files;  // by entry index: the first record that names the entry
};

void ArchiveDirectoryClear(ArchiveDirectory * directory);

// Takes over directory->records as read from the file. Records that name an entry at or past entryCount come
// to nothing. False: an id occurs twice.
bool ArchiveDirectoryIndex(ArchiveDirectory * directory, u32 entryCount);

// The index of the file's first entry, 0 when the id is absent.
u32 ArchiveDirectoryFind(const ArchiveDirectory * directory, u32 fileId);
void ArchiveDirectoryAdd(ArchiveDirectory * directory, u32 fileId, u32 mftIndex);  // the id is absent
// The index of the file's first entry when this was its last id, else 0.
u32 ArchiveDirectoryRemove(ArchiveDirectory * directory, u32 fileId);

bool ArchiveDirectoryHasFile(const ArchiveDirectory * directory, u32 mftIndex);
void ArchiveDirectoryRemoveFile(ArchiveDirectory * directory, u32 mftIndex);  // all its ids
void ArchiveDirectoryList(const ArchiveDirectory * directory, TArray<DirRecord> * ids);
void ArchiveDirectoryGetRange(const ArchiveDirectory * directory, u32 mftIndex, u32 * lowest, u32 * highest);
