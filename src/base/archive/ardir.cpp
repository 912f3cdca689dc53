#include "base/archive/ardir.h"
#include "base/rtl/log.h"
#include <bit>

constexpr u32 MIN_SLOTS = 512;

static bool RefersToFile(const DirRecord & record) {
    return record.fileId && static_cast<i32>(record.mftIndex) > 0;
}

static u32 * FindSlot(ArchiveDirectory * directory, u32 fileId) {
    return directory->slots.Data() + (fileId & (directory->slots.Count() - 1));
}

static void LinkSlot(ArchiveDirectory * directory, u32 recordIndex) {
    u32 * slot = FindSlot(directory, directory->records[recordIndex].fileId);
    directory->links[recordIndex].nextInSlot = *slot;
    *slot = recordIndex + 1;
}

static void LinkFile(ArchiveDirectory * directory, u32 recordIndex) {
    const u32 mftIndex = directory->records[recordIndex].mftIndex;
    if (directory->files.Count() <= mftIndex) directory->files.SetCountZero(mftIndex + 1);
    directory->links[recordIndex].nextInFile = std::exchange(directory->files[mftIndex], recordIndex + 1);
}

// Enlarges the hash table if there are more records than slots, and adds all records again.
static void GrowSlots(ArchiveDirectory * directory) {
    const u32 count = directory->records.Count();
    if (count < directory->slots.Count()) return;
    directory->slots.Clear();
    directory->slots.SetCountZero(std::bit_ceil(count + MIN_SLOTS));
    for (u32 i = 0; i < count; ++i)
        if (RefersToFile(directory->records[i])) LinkSlot(directory, i);
}

// Returns the record's index + 1; 0: none.
static u32 FindRecord(const ArchiveDirectory * directory, u32 fileId) {
    if (directory->slots.IsEmpty()) return 0;
    u32 link = directory->slots[fileId & (directory->slots.Count() - 1)];
    while (link && directory->records[link - 1].fileId != fileId)
        link = directory->links[link - 1].nextInSlot;
    return link;
}

static void FreeRecord(ArchiveDirectory * directory, u32 recordIndex) {
    directory->records[recordIndex] = {};
    if (recordIndex + 1 == directory->records.Count()) {
        directory->records.Pop();
        directory->links.Pop();
    } else {
        directory->freeRecords.Add(recordIndex);
    }
}

void ArchiveDirectoryClear(ArchiveDirectory * directory) {
    directory->records.Clear();
    directory->links.Clear();
    directory->freeRecords.Clear();
    directory->slots.Clear();
    directory->files.Clear();
}

bool ArchiveDirectoryIndex(ArchiveDirectory * directory, u32 entryCount) {
    const u32 count = directory->records.Count();
    directory->links.Clear();
    directory->freeRecords.Clear();
    directory->slots.Clear();
    directory->files.Clear();
    const u32 slots = std::bit_ceil(count + MIN_SLOTS);
    ArchiveReserveAndPrefault(&directory->links, count);
    ArchiveReserveAndPrefault(&directory->slots, slots);
    ArchiveReserveAndPrefault(&directory->files, entryCount);
    directory->links.SetCountZero(count);
    directory->slots.SetCountZero(slots);
    directory->files.SetCountZero(entryCount);
    for (u32 i = 0; i < count; ++i) {
        DirRecord & record = directory->records[i];
        if (RefersToFile(record) && record.mftIndex >= entryCount) {
            LogMsg(LOG_ERROR, "Entry %u exists in directory but not mft", record.mftIndex);
            record = {};
        }
        if (!record.fileId) directory->freeRecords.Add(i);
        if (!RefersToFile(record)) continue;
        if (FindRecord(directory, record.fileId)) return false;
        LinkSlot(directory, i);
        LinkFile(directory, i);
    }
    return true;
}

u32 ArchiveDirectoryFind(const ArchiveDirectory * directory, u32 fileId) {
    const u32 link = FindRecord(directory, fileId);
    return link ? directory->records[link - 1].mftIndex : 0;
}

void ArchiveDirectoryAdd(ArchiveDirectory * directory, u32 fileId, u32 mftIndex) {
    ASSERT(fileId && mftIndex);
    ASSERT(!FindRecord(directory, fileId));
    u32 recordIndex = directory->records.Count();
    if (!directory->freeRecords.IsEmpty()) {
        recordIndex = directory->freeRecords.Pop();
    } else {
        directory->records.Add({});
        directory->links.Add({});
        GrowSlots(directory);
    }
    directory->records[recordIndex] = {fileId, mftIndex};
    LinkSlot(directory, recordIndex);
    LinkFile(directory, recordIndex);
}

u32 ArchiveDirectoryRemove(ArchiveDirectory * directory, u32 fileId) {
    const u32 removedLink = FindRecord(directory, fileId);
    if (!removedLink) return 0;
    const u32 mftIndex = directory->records[removedLink - 1].mftIndex;
    const DirLinks links = directory->links[removedLink - 1];

    u32 * link = FindSlot(directory, fileId);
    while (*link != removedLink) link = &directory->links[*link - 1].nextInSlot;
    *link = links.nextInSlot;

    link = &directory->files[mftIndex];
    while (*link != removedLink) link = &directory->links[*link - 1].nextInFile;
    *link = links.nextInFile;

    FreeRecord(directory, removedLink - 1);
    return directory->files[mftIndex] ? 0 : mftIndex;
}

bool ArchiveDirectoryHasFile(const ArchiveDirectory * directory, u32 mftIndex) {
    return mftIndex < directory->files.Count() && directory->files[mftIndex];
}

void ArchiveDirectoryRemoveFile(ArchiveDirectory * directory, u32 mftIndex) {
    while (ArchiveDirectoryHasFile(directory, mftIndex))
        ArchiveDirectoryRemove(directory, directory->records[directory->files[mftIndex] - 1].fileId);
}

void ArchiveDirectoryList(const ArchiveDirectory * directory, TArray<DirRecord> * ids) {
    for (const DirRecord & record : directory->records)
        if (RefersToFile(record)) ids->Add(record);
}

void ArchiveDirectoryGetRange(const ArchiveDirectory * directory, u32 mftIndex, u32 * lowest, u32 * highest) {
    *lowest = ~0u;
    *highest = 0;
    for (u32 link = directory->files[mftIndex]; link; link = directory->links[link - 1].nextInFile) {
        const u32 fileId = directory->records[link - 1].fileId;
        *lowest = std::min(*lowest, fileId);
        *highest = std::max(*highest, fileId);
    }
}
