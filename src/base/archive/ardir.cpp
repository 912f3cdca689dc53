#include "base/archive/ardir.h"
#include "base/rtl/log.h"
#include <bit>

constexpr u32 MIN_HASH_SLOTS = 512;

static bool RefersToFile(const DirRecord & record) {
    return record.fileId && static_cast<i32>(record.mftIndex) > 0;
}

static u32 * FindHashSlot(ArchiveDirectory * directory, u32 fileId) {
    return directory->hashSlots.Data() + (fileId & (directory->hashSlots.Count() - 1));
}

static void LinkIntoHashSlot(ArchiveDirectory * directory, u32 recordIndex) {
    u32 * slot = FindHashSlot(directory, directory->records[recordIndex].fileId);
    directory->links[recordIndex].nextInHashSlot = *slot;
    *slot = recordIndex + 1;  // a link is the index plus one, so that 0 can end the list
}

static void LinkToOtherIdsOfFile(ArchiveDirectory * directory, u32 recordIndex) {
    const u32 mftIndex = directory->records[recordIndex].mftIndex;
    if (directory->fileLinks.Count() <= mftIndex) directory->fileLinks.SetCountZero(mftIndex + 1);
    directory->links[recordIndex].nextInFile = std::exchange(directory->fileLinks[mftIndex], recordIndex + 1);
}

// Enlarges the hash table if there are more records than slots, and adds all records again.
static void GrowHashSlots(ArchiveDirectory * directory) {
    const u32 count = directory->records.Count();
    if (count < directory->hashSlots.Count()) return;
    directory->hashSlots.Clear();
    directory->hashSlots.SetCountZero(std::bit_ceil(count + MIN_HASH_SLOTS));
    for (u32 i = 0; i < count; ++i)
        if (RefersToFile(directory->records[i])) LinkIntoHashSlot(directory, i);
}

// Returns the record's index + 1; 0: none.
static u32 FindRecordLink(const ArchiveDirectory * directory, u32 fileId) {
    if (directory->hashSlots.IsEmpty()) return 0;
    // A link is the record's index plus one; 0 ends the list.
    u32 link = directory->hashSlots[fileId & (directory->hashSlots.Count() - 1)];
    while (link && directory->records[link - 1].fileId != fileId)
        link = directory->links[link - 1].nextInHashSlot;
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
    directory->hashSlots.Clear();
    directory->fileLinks.Clear();
}

bool ArchiveDirectoryBuildIndex(ArchiveDirectory * directory, u32 entryCount) {
    const u32 count = directory->records.Count();
    directory->links.Clear();
    directory->freeRecords.Clear();
    directory->hashSlots.Clear();
    directory->fileLinks.Clear();
    const u32 hashSlotCount = std::bit_ceil(count + MIN_HASH_SLOTS);
    ArchiveReserveAndPrefault(&directory->links, count);
    ArchiveReserveAndPrefault(&directory->hashSlots, hashSlotCount);
    ArchiveReserveAndPrefault(&directory->fileLinks, entryCount);
    directory->links.SetCountZero(count);
    directory->hashSlots.SetCountZero(hashSlotCount);
    directory->fileLinks.SetCountZero(entryCount);
    for (u32 i = 0; i < count; ++i) {
        DirRecord & record = directory->records[i];
        if (RefersToFile(record) && record.mftIndex >= entryCount) {
            LogMsg(LOG_ERROR, "Entry %u exists in directory but not mft", record.mftIndex);
            record = {};
        }
        if (!record.fileId) directory->freeRecords.Add(i);
        if (!RefersToFile(record)) continue;
        if (FindRecordLink(directory, record.fileId)) return false;  // two records have the same id
        LinkIntoHashSlot(directory, i);
        LinkToOtherIdsOfFile(directory, i);
    }
    return true;
}

u32 ArchiveDirectoryFindEntry(const ArchiveDirectory * directory, u32 fileId) {
    const u32 link = FindRecordLink(directory, fileId);
    return link ? directory->records[link - 1].mftIndex : 0;
}

void ArchiveDirectoryAdd(ArchiveDirectory * directory, u32 fileId, u32 mftIndex) {
    ASSERT(fileId && mftIndex);
    ASSERT(!FindRecordLink(directory, fileId));
    u32 recordIndex = directory->records.Count();
    if (!directory->freeRecords.IsEmpty()) {
        recordIndex = directory->freeRecords.Pop();
    } else {
        directory->records.Add({});
        directory->links.Add({});
        GrowHashSlots(directory);
    }
    directory->records[recordIndex] = {fileId, mftIndex};
    LinkIntoHashSlot(directory, recordIndex);
    LinkToOtherIdsOfFile(directory, recordIndex);
}

u32 ArchiveDirectoryRemove(ArchiveDirectory * directory, u32 fileId) {
    const u32 removedLink = FindRecordLink(directory, fileId);  // the record's index plus one
    if (!removedLink) return 0;
    const u32 mftIndex = directory->records[removedLink - 1].mftIndex;
    const DirLinks links = directory->links[removedLink - 1];

    u32 * link = FindHashSlot(directory, fileId);
    while (*link != removedLink) link = &directory->links[*link - 1].nextInHashSlot;
    *link = links.nextInHashSlot;

    link = &directory->fileLinks[mftIndex];
    while (*link != removedLink) link = &directory->links[*link - 1].nextInFile;
    *link = links.nextInFile;

    FreeRecord(directory, removedLink - 1);
    return directory->fileLinks[mftIndex] ? 0 : mftIndex;  // 0: the file has other ids
}

bool ArchiveDirectoryHasFile(const ArchiveDirectory * directory, u32 mftIndex) {
    return mftIndex < directory->fileLinks.Count() && directory->fileLinks[mftIndex];
}

void ArchiveDirectoryRemoveFile(ArchiveDirectory * directory, u32 mftIndex) {
    while (ArchiveDirectoryHasFile(directory, mftIndex))
        ArchiveDirectoryRemove(directory, directory->records[directory->fileLinks[mftIndex] - 1].fileId);
}

void ArchiveDirectoryList(const ArchiveDirectory * directory, TArray<DirRecord> * ids) {
    for (const DirRecord & record : directory->records)
        if (RefersToFile(record)) ids->Add(record);
}

void ArchiveDirectoryGetIdRange(const ArchiveDirectory * directory, u32 mftIndex, u32 * lowestId,
                                u32 * highestId) {
    *lowestId = ~0u;
    *highestId = 0;
    // A link is the record's index plus one; 0 ends the list.
    for (u32 link = directory->fileLinks[mftIndex]; link; link = directory->links[link - 1].nextInFile) {
        const u32 fileId = directory->records[link - 1].fileId;
        *lowestId = std::min(*lowestId, fileId);
        *highestId = std::max(*highestId, fileId);
    }
}
