#include "base/archive/ardir.h"
#include "base/rtl/log.h"
#include <bit>

constexpr u32 SLOTS_MIN = 512;

static bool NamesFile(const DirRecord & record) {
    return record.fileId && static_cast<i32>(record.mftIndex) > 0;
}

static u32 * Slot(ArchiveDirectory * directory, u32 fileId) {
    return directory->slots.Data() + (fileId & (directory->slots.Count() - 1));
}

static void LinkSlot(ArchiveDirectory * directory, u32 position) {
    u32 * slot = Slot(directory, directory->records[position].fileId);
    directory->links[position].nextInSlot = *slot;
    *slot = position + 1;
}

static void LinkFile(ArchiveDirectory * directory, u32 position) {
    const u32 mftIndex = directory->records[position].mftIndex;
    if (directory->files.Count() <= mftIndex) directory->files.SetCountZero(mftIndex + 1);
    directory->links[position].nextInFile = std::exchange(directory->files[mftIndex], position + 1);
}

// Grows the table with the records; they are entered anew.
static void SizeSlots(ArchiveDirectory * directory) {
    const u32 count = directory->records.Count();
    if (count < directory->slots.Count()) return;
    directory->slots.Clear();
    directory->slots.SetCountZero(std::bit_ceil(count + SLOTS_MIN));
    for (u32 i = 0; i < count; ++i)
        if (NamesFile(directory->records[i])) LinkSlot(directory, i);
}

static u32 FindRecord(const ArchiveDirectory * directory, u32 fileId) {  // position + 1, or 0
    if (directory->slots.IsEmpty()) return 0;
    u32 at = directory->slots[fileId & (directory->slots.Count() - 1)];
    while (at && directory->records[at - 1].fileId != fileId) at = directory->links[at - 1].nextInSlot;
    return at;
}

static void FreeRecord(ArchiveDirectory * directory, u32 position) {
    directory->records[position] = {};
    if (position + 1 == directory->records.Count()) {
        directory->records.Pop();
        directory->links.Pop();
    } else {
        directory->freeRecords.Add(position);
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
    const u32 slots = std::bit_ceil(count + SLOTS_MIN);
    ArchiveReserveFilled(&directory->links, count);
    ArchiveReserveFilled(&directory->slots, slots);
    ArchiveReserveFilled(&directory->files, entryCount);
    directory->links.SetCountZero(count);
    directory->slots.SetCountZero(slots);
    directory->files.SetCountZero(entryCount);
    for (u32 i = 0; i < count; ++i) {
        DirRecord & record = directory->records[i];
        if (NamesFile(record) && record.mftIndex >= entryCount) {
            LogMsg(LOG_ERROR, "Entry %u exists in directory but not mft", record.mftIndex);
            record = {};
        }
        if (!record.fileId) directory->freeRecords.Add(i);
        if (!NamesFile(record)) continue;
        if (FindRecord(directory, record.fileId)) return false;
        LinkSlot(directory, i);
        LinkFile(directory, i);
    }
    return true;
}

u32 ArchiveDirectoryFind(const ArchiveDirectory * directory, u32 fileId) {
    const u32 at = FindRecord(directory, fileId);
    return at ? directory->records[at - 1].mftIndex : 0;
}

void ArchiveDirectoryAdd(ArchiveDirectory * directory, u32 fileId, u32 mftIndex) {
    ASSERT(fileId && mftIndex);
    ASSERT(!FindRecord(directory, fileId));
    u32 position = directory->records.Count();
    if (!directory->freeRecords.IsEmpty()) {
        position = directory->freeRecords.Pop();
    } else {
        directory->records.Add({});
        directory->links.Add({});
        SizeSlots(directory);
    }
    directory->records[position] = {fileId, mftIndex};
    LinkSlot(directory, position);
    LinkFile(directory, position);
}

u32 ArchiveDirectoryRemove(ArchiveDirectory * directory, u32 fileId) {
    const u32 at = FindRecord(directory, fileId);
    if (!at) return 0;
    const u32 mftIndex = directory->records[at - 1].mftIndex;
    const DirLinks links = directory->links[at - 1];

    u32 * link = Slot(directory, fileId);
    while (*link != at) link = &directory->links[*link - 1].nextInSlot;
    *link = links.nextInSlot;

    link = &directory->files[mftIndex];
    while (*link != at) link = &directory->links[*link - 1].nextInFile;
    *link = links.nextInFile;

    FreeRecord(directory, at - 1);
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
        if (NamesFile(record)) ids->Add(record);
}

void ArchiveDirectoryGetRange(const ArchiveDirectory * directory, u32 mftIndex, u32 * lowest, u32 * highest) {
    *lowest = ~0u;
    *highest = 0;
    for (u32 at = directory->files[mftIndex]; at; at = directory->links[at - 1].nextInFile) {
        const u32 fileId = directory->records[at - 1].fileId;
        *lowest = std::min(*lowest, fileId);
        *highest = std::max(*highest, fileId);
    }
}
