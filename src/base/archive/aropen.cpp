// Opening an archive: its header, its two tables, or a new start.
#include "base/archive/arstore.h"
#include "base/rtl/crc.h"
#include "base/rtl/log.h"
#include "base/rtl/product.h"
#include <bit>

bool ArchiveReadNow(ArchiveStore * store, u64 offset, void * data, u32 bytes) {
    if (!store->unreadable && !store->io.readNow(store->user, offset, data, bytes)) store->unreadable = true;
    return !store->unreadable;
}

// --- the entry table ---

static bool IsFixedEntry(const MftEntry & entry) {
    return !entry.extraBytes && (entry.flags & FLAGS_FIRST) == FLAGS_FIRST && !entry.stream &&
           !entry.nextStream;
}

bool ArchiveReservedAreSound(const ArchiveStore * store, u64 offset, u32 bytes) {
    const TArray<MftEntry> & entries = store->entries;
    const auto descriptor = MemLoad<MftDescriptor>(&entries[INDEX_DESCRIPTOR]);
    const MftEntry & header = entries[INDEX_HEADER];
    const MftEntry & mft = entries[INDEX_MFT];
    return descriptor.signature == MFT_SIGNATURE && !descriptor.reserved &&
           descriptor.entryCount == bytes / sizeof(MftEntry) && IsFixedEntry(header) &&
           IsFixedEntry(entries[INDEX_DIRECTORY]) && IsFixedEntry(mft) && header.offset == 0 &&
           header.size == HEADER_SIZE && mft.offset == offset && mft.size == bytes;
}

// Each stream but the first is reached from exactly one other, and no chain runs in a circle: deleting a file
// could otherwise free an extent twice, and give it to two files.
static bool ChainsAreSound(ArchiveStore * store) {
    TArray<MftEntry> & entries = store->entries;
    const u32 count = entries.Count();
    TArray<u8> reached;
    u32 used = 0;
    u32 linked = 0;
    reached.SetCountZero(count);
    for (u32 i = INDEX_FIRST_FILE; i < count; ++i) {
        if (!(entries[i].flags & FLAG_ENTRY_USED)) {
            entries[i] = {};
            store->freeEntries.Add(i);
            continue;
        }
        ++used;
        const u32 next = entries[i].nextStream;
        if (!next) continue;
        if (next < INDEX_FIRST_FILE || next >= count || reached[next]) return false;
        if ((entries[next].flags & FLAGS_FIRST) != FLAG_ENTRY_USED) return false;
        reached[next] = true;
        ++linked;
    }
    if (!linked) return true;
    for (u32 i = INDEX_FIRST_FILE; i < count; ++i) {
        if (!(entries[i].flags & FLAG_ENTRY_USED) || reached[i]) continue;
        for (u32 index = i; index; index = entries[index].nextStream) --used;
    }
    return !used;
}

// Entry indexes by their first blocks, a digit a pass, between the list and as much room behind it. Gives where
// they end up.
static const u32 * SortByOffset(const ArchiveStore * store, u32 * indexes, u32 count) {
    constexpr u32 DIGIT_BITS = 12;
    constexpr u32 DIGITS = 1 << DIGIT_BITS;
    const MftEntry * entries = store->entries.Data();
    u32 * from = indexes;
    u32 * to = indexes + count;
    for (u32 shift = std::countr_zero(store->header.blockSize); shift < 64 && store->fileSize >> shift;
         shift += DIGIT_BITS) {
        const auto digit = [&](u32 i) { return (entries[from[i]].offset >> shift) % DIGITS; };
        u32 starts[DIGITS + 1] = {};
        for (u32 i = 0; i < count; ++i) ++starts[digit(i) + 1];
        for (u32 i = 1; i < DIGITS; ++i) starts[i] += starts[i - 1];
        for (u32 i = 0; i < count; ++i) to[starts[digit(i)]++] = from[i];
        std::swap(from, to);
    }
    return from;
}

static bool RebuildSpace(ArchiveStore * store) {
    const MftEntry * entries = store->entries.Data();
    const u64 unaligned = store->header.blockSize - 1;
    u32 count = 0;
    TArray<u32> indexes;  // of the entries that have an extent
    ArchiveReserveFilled(&indexes, store->entries.Count() * 2);
    indexes.SetCount(store->entries.Count() * 2);
    for (u32 i = INDEX_HEADER; i < store->entries.Count(); ++i) {
        const MftEntry & entry = entries[i];
        if (!entry.size) continue;
        if ((entry.offset & unaligned) || !ArchiveIsInFile(store, entry.offset, entry.size)) return false;
        indexes[count++] = i;
    }

    ArchiveSpaceInit(&store->space, store->header.blockSize);
    const u32 * const sorted = SortByOffset(store, indexes.Data(), count);
    for (u32 i = 0; i < count; ++i) {
        const MftEntry & entry = entries[sorted[i]];
        if (!ArchiveSpaceAddUsed(&store->space, entry.offset, entry.size)) return false;
    }
    return true;
}

bool ArchiveIndexEntries(ArchiveStore * store) {
    store->freeEntries.Clear();
    return ChainsAreSound(store) && RebuildSpace(store);
}

static bool LoadMft(ArchiveStore * store, u64 offset, u32 bytes) {
    constexpr u32 RESERVED_BYTES = INDEX_FIRST_FILE * sizeof(MftEntry);
    if (bytes % sizeof(MftEntry) || bytes < RESERVED_BYTES || bytes > TABLE_BYTES_MAX) return false;
    if (!ArchiveIsInFile(store, offset, bytes)) return false;
    store->entries.SetCount(INDEX_FIRST_FILE);
    if (!ArchiveReadNow(store, offset, store->entries.Data(), RESERVED_BYTES)) return false;
    if (!ArchiveReservedAreSound(store, offset, bytes)) return false;
    if (bytes > RESERVED_BYTES) {
        ArchiveReserveFilled(&store->entries, bytes / sizeof(MftEntry));
        store->entries.SetCount(bytes / sizeof(MftEntry));
        MftEntry * files = &store->entries[INDEX_FIRST_FILE];
        if (!ArchiveReadNow(store, offset + RESERVED_BYTES, files, bytes - RESERVED_BYTES)) return false;
    }
    return ArchiveMftCrc(store->entries) == store->entries[INDEX_MFT].crc && ArchiveIndexEntries(store);
}

// --- the directory ---

// An id without a file, and a file without an id, go; the next commit takes this to the disk. The ids come first:
// the table may shrink with a file, and hide what they name.
void ArchiveMatchDirectory(ArchiveStore * store) {
    for (u32 i = INDEX_HEADER; i < store->entries.Count(); ++i) {
        if (ArchiveIsFile(store, i) || !ArchiveDirectoryHasFile(&store->directory, i)) continue;
        LogMsg(LOG_ERROR, "Entry %u exists in directory but not mft", i);
        ArchiveDirectoryRemoveFile(&store->directory, i);
    }
    for (u32 i = INDEX_FIRST_FILE; i < store->entries.Count(); ++i) {
        if (!ArchiveIsFile(store, i) || ArchiveDirectoryHasFile(&store->directory, i)) continue;
        LogMsg(LOG_ERROR, "Entry %u exists in mft but not directory", i);
        ArchiveFreeFile(store, i, nullptr);
    }
}

static bool HasFiles(const ArchiveStore * store) {
    return store->freeEntries.Count() + INDEX_FIRST_FILE < store->entries.Count();
}

bool ArchiveReadDirectory(ArchiveStore * store, bool * whole) {
    const MftEntry & entry = store->entries[INDEX_DIRECTORY];
    TArray<DirRecord> * records = &store->directory.records;
    if (!entry.size || entry.size % sizeof(DirRecord) || entry.size > TABLE_BYTES_MAX) return false;
    ArchiveReserveFilled(records, entry.size / sizeof(DirRecord));
    records->SetCount(entry.size / sizeof(DirRecord));
    if (!ArchiveReadNow(store, entry.offset, records->Data(), entry.size)) return false;
    *whole = Crc32(0, records->Data(), entry.size) == entry.crc;
    return true;
}

static bool LoadDirectory(ArchiveStore * store) {
    bool whole;
    ArchiveDirectoryClear(&store->directory);
    if (!HasFiles(store)) return true;
    if (!ArchiveReadDirectory(store, &whole) || !whole) return false;
    if (!ArchiveDirectoryIndex(&store->directory, store->entries.Count())) return false;
    ArchiveMatchDirectory(store);
    return true;
}

bool ArchiveLoadTables(ArchiveStore * store, u64 offset, u32 bytes) {
    return LoadMft(store, offset, bytes) && LoadDirectory(store);
}

// --- the header ---

static ArchiveHeader NewHeader() {
    ArchiveHeader header = {};
    header.signature = HEADER_SIGNATURE + ProductGetProgramId();
    header.headerSize = HEADER_SIZE;
    header.blockSize = ARCHIVE_BLOCK_SIZE;
    header.headerCrc = Crc32(0, &header, HEADER_CRC_BYTES);
    return header;
}

static bool IsSound(const ArchiveHeader & header) {
    return header.signature == HEADER_SIGNATURE + ProductGetProgramId() && header.headerSize >= HEADER_SIZE &&
           std::has_single_bit(header.blockSize) && header.blockSize <= ARCHIVE_BLOCK_SIZE_MAX &&
           header.headerCrc == Crc32(0, &header, HEADER_CRC_BYTES);
}

static bool WriteHeaderNow(ArchiveStore * store) {
    return store->io.writeNow(store->user, 0, &store->header, HEADER_SIZE);
}

// The previous content of the file stays where it is, and is free space.
static bool Create(ArchiveStore * store) {
    constexpr MftEntry FIXED = {.flags = FLAGS_FIRST};
    store->header = NewHeader();
    store->header.flags = HEADER_FLAG_MODIFICATION_IN_PROGRESS;
    store->entries.Clear();
    store->entries.SetCountZero(INDEX_FIRST_FILE);
    store->freeEntries.Clear();
    MemStore(&store->entries[INDEX_DESCRIPTOR], MftDescriptor{.signature = MFT_SIGNATURE});
    for (u32 i = INDEX_HEADER; i <= INDEX_MFT; ++i) store->entries[i] = FIXED;
    ArchiveDirectoryClear(&store->directory);
    ArchiveSpaceInit(&store->space, store->header.blockSize);
    ArchivePlaceEntry(store, INDEX_HEADER, HEADER_SIZE, 0, 0);
    if (!WriteHeaderNow(store)) return false;
    store->dirty = true;
    ArchiveCommit(store);
    return true;
}

// The header names the table that was found, and asks for a check, until the mended state is on disk. Until then
// the file keeps all that it holds: when power goes, the next repair finds the same.
static bool CommitRepair(ArchiveStore * store, bool headerIsSound) {
    ArchiveSpaceHold(&store->space, store->fileSize);
    store->header.flags = HEADER_FLAG_CHECK_REQUESTED;
    if (!headerIsSound && !WriteHeaderNow(store)) return false;
    ArchiveMarkDirty(store);
    store->header.flags &= ~HEADER_FLAG_CHECK_REQUESTED;
    ArchiveCommit(store);
    return true;
}

static bool Open(ArchiveStore * store, bool writable) {
    const bool hasHeader = store->fileSize >= HEADER_SIZE;
    if (hasHeader && !ArchiveReadNow(store, 0, &store->header, HEADER_SIZE)) return false;
    const bool headerIsSound = hasHeader && IsSound(store->header);
    if (!headerIsSound) store->header = NewHeader();
    const bool needsCheck = store->header.flags & HEADER_FLAG_CHECK_REQUESTED;
    store->header.flags = 0;

    const bool loaded =
        store->header.mftSize && ArchiveLoadTables(store, store->header.mftOffset, store->header.mftSize);
    if (store->unreadable) return false;
    if (loaded)
        store->commitCounter = MemLoad<MftDescriptor>(&store->entries[INDEX_DESCRIPTOR]).commitCounter;
    if (loaded && !needsCheck) return true;
    if (loaded || (hasHeader && ArchiveFindTable(store))) {
        ArchiveCheckFiles(store, !loaded);
        return !writable || CommitRepair(store, headerIsSound);
    }
    return writable && !store->unreadable && Create(store);
}

// --- back to the last commit ---

// Some megabytes behind the end, so that there is more room than for the next few bytes. They are not kept.
static bool HasRoom(ArchiveStore * store) {
    constexpr u32 ROOM_BYTES = 4 << 20;
    const u64 end = store->space.end;
    TArray<u8> zeros;
    zeros.SetCountZero(ROOM_BYTES);
    store->io.flushNow(store->user, end);  // it also tells, once, of the writes that have failed
    const bool isWritten = store->io.writeNow(store->user, end, zeros.Data(), ROOM_BYTES) &&
                           store->io.flushNow(store->user, ARCHIVE_KEEP_SIZE);
    return store->io.flushNow(store->user, end) && isWritten;
}

// Nobody knows whether the disk has the header that is read here. So it is written once more, before anything takes the
// place of what a previous one names.
static bool LoadCommitted(ArchiveStore * store) {
    return ArchiveReadNow(store, 0, &store->header, HEADER_SIZE) && IsSound(store->header) &&
           ArchiveLoadTables(store, store->header.mftOffset, store->header.mftSize) &&
           WriteHeaderNow(store) && store->io.flushNow(store->user, ARCHIVE_KEEP_SIZE);
}

bool ArchiveRollBack(ArchiveStore * store) {
    if (!HasRoom(store)) return false;
    ArchiveStore committed = {.io = store->io,
                              .user = store->user,
                              .fileSize = store->space.end,
                              .autoCommit = store->autoCommit,
                              .commitDelayed = store->commitDelayed,
                              .durable = store->durable};
    ArchiveSpaceInit(&committed.space, ARCHIVE_BLOCK_SIZE);
    const bool isLoaded = LoadCommitted(&committed);
    if (isLoaded) std::swap(*store, committed);
    ArchiveSpaceDestroy(&committed.space);
    if (!isLoaded) return false;
    store->commitCounter = MemLoad<MftDescriptor>(&store->entries[INDEX_DESCRIPTOR]).commitCounter;
    LogMsg(LOG_NOTICE, "The data archive goes on from its last commit");
    return true;
}

ArchiveStore * ArchiveStoreOpen(u64 fileSize, bool writable, const ArchiveCallbacks & io, void * user) {
    auto * store = new ArchiveStore;
    store->io = io;
    store->user = user;
    store->fileSize = fileSize;
    ArchiveSpaceInit(&store->space, ARCHIVE_BLOCK_SIZE);
    if (Open(store, writable)) return store;
    ArchiveStoreClose(store);
    return nullptr;
}

u64 ArchiveStoreClose(ArchiveStore * store) {
    const u64 end = store->space.end;
    ArchiveSpaceDestroy(&store->space);
    delete store;
    return end;
}
