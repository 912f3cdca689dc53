// Opening an archive: loads the header and the two tables, or creates an empty archive.
#include "base/archive/arstore.h"
#include "base/rtl/crc.h"
#include "base/rtl/log.h"
#include "base/rtl/product.h"
#include <bit>

static constexpr u64 HEADER_OFFSET = 0;

bool ArchiveReadNow(ArchiveStore * store, u64 offset, void * data, u32 bytes) {
    if (!store->unreadable && !store->io.readNow(store->userData, offset, data, bytes))
        store->unreadable = true;
    return !store->unreadable;
}

// --- the entry table ---

static bool IsValidReservedEntry(const MftEntry & entry) {
    return !entry.extraBytes && (entry.flags & FLAGS_FILE_START) == FLAGS_FILE_START && !entry.stream &&
           !entry.nextStream;
}

bool ArchiveHasValidReservedEntries(const ArchiveStore * store, u64 offset, u32 bytes) {
    const TArray<MftEntry> & entries = store->entries;
    const auto descriptor = MemLoad<MftDescriptor>(&entries[INDEX_DESCRIPTOR]);
    const MftEntry & header = entries[INDEX_HEADER];
    const MftEntry & mft = entries[INDEX_MFT];
    return descriptor.signature == MFT_SIGNATURE && !descriptor.reserved &&
           descriptor.entryCount == bytes / sizeof(MftEntry) && IsValidReservedEntry(header) &&
           IsValidReservedEntry(entries[INDEX_DIRECTORY]) && IsValidReservedEntry(mft) &&
           header.offset == 0 && header.size == HEADER_SIZE && mft.offset == offset && mft.size == bytes;
}

// Each stream except a file's first one must be linked from exactly one other, and the links must not form a cycle.
// Otherwise deleting a file could free an extent twice, which would then be assigned to two files. Also collects the
// free entries.
static bool CheckLinksAndListFreeEntries(ArchiveStore * store) {
    TArray<MftEntry> & entries = store->entries;
    const u32 count = entries.Count();
    TArray<u8> hasPredecessor;
    u32 unvisitedCount = 0;
    u32 linkCount = 0;
    hasPredecessor.SetCountZero(count);
    for (u32 i = INDEX_FIRST_FILE; i < count; ++i) {
        if (!(entries[i].flags & FLAG_ENTRY_USED)) {
            entries[i] = {};
            store->freeEntries.Add(i);
            continue;
        }
        ++unvisitedCount;
        const u32 next = entries[i].nextStream;
        if (!next) continue;
        if (next < INDEX_FIRST_FILE || next >= count || hasPredecessor[next]) return false;
        if ((entries[next].flags & FLAGS_FILE_START) != FLAG_ENTRY_USED) return false;
        hasPredecessor[next] = true;
        ++linkCount;
    }
    if (!linkCount) return true;
    // Follows the links from each file's first entry. Entries that are not reached form a cycle.
    for (u32 i = INDEX_FIRST_FILE; i < count; ++i) {
        if (!(entries[i].flags & FLAG_ENTRY_USED) || hasPredecessor[i]) continue;
        for (u32 index = i; index; index = entries[index].nextStream) --unvisitedCount;
    }
    return !unvisitedCount;
}

// Radix sort of entry indices by file offset. `indexes` needs space for 2 * count elements. Returns the half that
// contains the result.
static const u32 * SortByOffset(const ArchiveStore * store, u32 * indexes, u32 count) {
    // Radix sort. The second half of `indexes` is a buffer.
    constexpr u32 DIGIT_BITS = 12;
    constexpr u32 DIGIT_VALUES = 1 << DIGIT_BITS;
    const MftEntry * entries = store->entries.Data();
    u32 * source = indexes;
    u32 * sorted = indexes + count;
    for (u32 shift = std::countr_zero(store->header.blockSize); shift < 64 && store->fileSize >> shift;
         shift += DIGIT_BITS) {
        const auto getDigit = [&](u32 i) { return (entries[source[i]].offset >> shift) % DIGIT_VALUES; };
        u32 starts[DIGIT_VALUES + 1] = {};
        for (u32 i = 0; i < count; ++i) ++starts[getDigit(i) + 1];
        for (u32 i = 1; i < DIGIT_VALUES; ++i) starts[i] += starts[i - 1];
        for (u32 i = 0; i < count; ++i) sorted[starts[getDigit(i)]++] = source[i];
        std::swap(source, sorted);
    }
    return source;
}

static bool RebuildFreeSpace(ArchiveStore * store) {
    const MftEntry * entries = store->entries.Data();
    const u64 alignmentMask = store->header.blockSize - 1;
    u32 count = 0;
    TArray<u32> indexes;  // the entries that have an extent
    ArchiveReserveAndPrefault(&indexes, store->entries.Count() * 2);
    indexes.SetCount(store->entries.Count() * 2);
    for (u32 i = INDEX_HEADER; i < store->entries.Count(); ++i) {
        const MftEntry & entry = entries[i];
        if (!entry.size) continue;
        if ((entry.offset & alignmentMask) || !ArchiveIsInFile(store, entry.offset, entry.size)) return false;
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
    return CheckLinksAndListFreeEntries(store) && RebuildFreeSpace(store);
}

static bool LoadMft(ArchiveStore * store, u64 offset, u32 bytes) {
    constexpr u32 RESERVED_BYTES = INDEX_FIRST_FILE * sizeof(MftEntry);
    if (bytes % sizeof(MftEntry) || bytes < RESERVED_BYTES || bytes > MAX_TABLE_BYTES) return false;
    if (!ArchiveIsInFile(store, offset, bytes)) return false;
    store->entries.SetCount(INDEX_FIRST_FILE);
    if (!ArchiveReadNow(store, offset, store->entries.Data(), RESERVED_BYTES)) return false;
    if (!ArchiveHasValidReservedEntries(store, offset, bytes)) return false;
    if (bytes > RESERVED_BYTES) {
        ArchiveReserveAndPrefault(&store->entries, bytes / sizeof(MftEntry));
        store->entries.SetCount(bytes / sizeof(MftEntry));
        MftEntry * files = &store->entries[INDEX_FIRST_FILE];
        if (!ArchiveReadNow(store, offset + RESERVED_BYTES, files, bytes - RESERVED_BYTES)) return false;
    }
    return ArchiveMftCrc(store->entries) == store->entries[INDEX_MFT].crc && ArchiveIndexEntries(store);
}

// --- the directory ---

// Removes ids without a file, and files without an id, so that the next commit writes matching tables. Ids come
// first: removing a file can shorten the entry table, and its ids would then be skipped.
void ArchiveRemoveOrphans(ArchiveStore * store) {
    for (u32 i = INDEX_HEADER; i < store->entries.Count(); ++i) {
        if (ArchiveIsFile(store, i) || !ArchiveDirectoryHasFile(&store->directory, i)) continue;
        LogMsg(LOG_ERROR, "Entry %u exists in directory but not mft", i);
        ArchiveDirectoryRemoveFile(&store->directory, i);
    }
    for (u32 i = INDEX_FIRST_FILE; i < store->entries.Count(); ++i) {
        if (!ArchiveIsFile(store, i) || ArchiveDirectoryHasFile(&store->directory, i)) continue;
        LogMsg(LOG_ERROR, "Entry %u exists in mft but not directory", i);
        ArchiveFreeFile(store, i);
    }
}

static bool HasFiles(const ArchiveStore * store) {
    return store->freeEntries.Count() + INDEX_FIRST_FILE < store->entries.Count();
}

bool ArchiveReadDirectory(ArchiveStore * store, bool * isIntact) {
    const MftEntry & entry = store->entries[INDEX_DIRECTORY];
    TArray<DirRecord> * records = &store->directory.records;
    if (!entry.size || entry.size % sizeof(DirRecord) || entry.size > MAX_TABLE_BYTES) return false;
    ArchiveReserveAndPrefault(records, entry.size / sizeof(DirRecord));
    records->SetCount(entry.size / sizeof(DirRecord));
    if (!ArchiveReadNow(store, entry.offset, records->Data(), entry.size)) return false;
    *isIntact = Crc32(0, records->Data(), entry.size) == entry.crc;
    return true;
}

static bool LoadDirectory(ArchiveStore * store) {
    bool isIntact;
    ArchiveDirectoryClear(&store->directory);
    if (!HasFiles(store)) return true;
    if (!ArchiveReadDirectory(store, &isIntact) || !isIntact) return false;
    if (!ArchiveDirectoryBuildIndex(&store->directory, store->entries.Count())) return false;
    ArchiveRemoveOrphans(store);
    return true;
}

bool ArchiveLoadTables(ArchiveStore * store, u64 offset, u32 bytes) {
    return LoadMft(store, offset, bytes) && LoadDirectory(store);
}

// --- the header ---

static ArchiveHeader CreateHeader() {
    ArchiveHeader header = {};
    header.signature = HEADER_SIGNATURE + ProductGetProgramId();
    header.headerSize = HEADER_SIZE;
    header.blockSize = ARCHIVE_BLOCK_SIZE;
    header.headerCrc = Crc32(0, &header, HEADER_CRC_BYTES);
    return header;
}

static bool IsValidHeader(const ArchiveHeader & header) {
    return header.signature == HEADER_SIGNATURE + ProductGetProgramId() && header.headerSize >= HEADER_SIZE &&
           std::has_single_bit(header.blockSize) && header.blockSize <= ARCHIVE_BLOCK_SIZE_MAX &&
           header.headerCrc == Crc32(0, &header, HEADER_CRC_BYTES);
}

static bool WriteHeaderNow(ArchiveStore * store) {
    return store->io.writeNow(store->userData, HEADER_OFFSET, &store->header, HEADER_SIZE);
}

// The old content of the file is not overwritten immediately: it becomes free space.
static bool CreateEmptyArchive(ArchiveStore * store) {
    constexpr MftEntry RESERVED_ENTRY = {.flags = FLAGS_FILE_START};
    store->header = CreateHeader();
    store->header.flags = HEADER_FLAG_MODIFICATION_IN_PROGRESS;
    store->entries.Clear();
    store->entries.SetCountZero(INDEX_FIRST_FILE);
    store->freeEntries.Clear();
    MemStore(&store->entries[INDEX_DESCRIPTOR], MftDescriptor{.signature = MFT_SIGNATURE});
    for (u32 i = INDEX_HEADER; i <= INDEX_MFT; ++i) store->entries[i] = RESERVED_ENTRY;
    ArchiveDirectoryClear(&store->directory);
    ArchiveSpaceInit(&store->space, store->header.blockSize);
    ArchiveReplaceExtent(store, INDEX_HEADER, HEADER_SIZE);
    if (!WriteHeaderNow(store)) return false;
    store->dirty = true;
    ArchiveCommit(store);
    return true;
}

// Until the repaired tables are on disk, the header refers to the table that was found, and requests a check. Until
// then no existing data is overwritten, so that after a power cut the next repair finds the same data.
static bool CommitRepair(ArchiveStore * store, bool isHeaderValid) {
    ArchiveSpaceReserveFreeUntilCommit(&store->space, store->fileSize);
    store->header.flags = HEADER_FLAG_CHECK_REQUESTED;  // on disk until the commit is complete
    if (!isHeaderValid && !WriteHeaderNow(store)) return false;
    ArchiveMarkDirty(store);
    store->header.flags &= ~HEADER_FLAG_CHECK_REQUESTED;
    ArchiveCommit(store);
    return true;
}

static bool LoadOrCreateTables(ArchiveStore * store, bool writable) {
    const bool hasHeader = store->fileSize >= HEADER_SIZE;
    if (hasHeader && !ArchiveReadNow(store, HEADER_OFFSET, &store->header, HEADER_SIZE)) return false;
    const bool isHeaderValid = hasHeader && IsValidHeader(store->header);
    if (!isHeaderValid) store->header = CreateHeader();
    const bool needsCheck = store->header.flags & HEADER_FLAG_CHECK_REQUESTED;
    store->header.flags = 0;

    const bool isLoaded =
        store->header.mftSize && ArchiveLoadTables(store, store->header.mftOffset, store->header.mftSize);
    if (store->unreadable) return false;
    if (isLoaded)
        store->commitCounter = MemLoad<MftDescriptor>(&store->entries[INDEX_DESCRIPTOR]).commitCounter;
    if (isLoaded && !needsCheck) return true;
    if (isLoaded || (hasHeader && ArchiveRecoverTable(store))) {
        ArchiveRemoveDamagedFiles(store, isLoaded ? CHECK_ONLY : CHECK_AFTER_SEARCH);
        return !writable || CommitRepair(store, isHeaderValid);
    }
    return writable && !store->unreadable && CreateEmptyArchive(store);
}

// --- rolling back to the last commit ---

// Tests whether the disk has free space again, with a few megabytes after the end of the archive, which are then cut
// off: enough for more than the next few changes.
static bool ProbeFreeSpace(ArchiveStore * store) {
    constexpr u32 PROBE_BYTES = 4 << 20;
    const u64 end = store->space.end;
    TArray<u8> zeros;
    zeros.SetCountZero(PROBE_BYTES);
    store->io.flushNow(store->userData, end);  // also consumes the error of earlier failed writes
    const bool isWritten = store->io.writeNow(store->userData, end, zeros.Data(), PROBE_BYTES) &&
                           store->io.flushNow(store->userData, ARCHIVE_KEEP_SIZE);
    return store->io.flushNow(store->userData, end) && isWritten;  // cuts off the written zeros
}

// The header that is read here may only be in the system's cache. So it is written and flushed again, before new data
// overwrites what an older header on disk refers to.
static bool LoadLastCommit(ArchiveStore * store) {
    return ArchiveReadNow(store, HEADER_OFFSET, &store->header, HEADER_SIZE) &&
           IsValidHeader(store->header) &&
           ArchiveLoadTables(store, store->header.mftOffset, store->header.mftSize) &&
           WriteHeaderNow(store) && store->io.flushNow(store->userData, ARCHIVE_KEEP_SIZE);
}

bool ArchiveRollBack(ArchiveStore * store) {
    if (!ProbeFreeSpace(store)) return false;
    ArchiveStore lastCommit = {.io = store->io,
                               .userData = store->userData,
                               .fileSize = store->space.end,
                               .autoCommit = store->autoCommit,
                               .commitDelayed = store->commitDelayed,
                               .durableCommits = store->durableCommits};
    ArchiveSpaceInit(&lastCommit.space, ARCHIVE_BLOCK_SIZE);
    const bool isLoaded = LoadLastCommit(&lastCommit);
    if (isLoaded) std::swap(*store, lastCommit);
    ArchiveSpaceDestroy(&lastCommit.space);
    if (!isLoaded) return false;
    store->commitCounter = MemLoad<MftDescriptor>(&store->entries[INDEX_DESCRIPTOR]).commitCounter;
    LogMsg(LOG_NOTICE, "The data archive was rolled back to its last commit");
    return true;
}

ArchiveStore * ArchiveStoreOpen(u64 fileSize, bool writable, const ArchiveCallbacks & io, void * userData) {
    auto * store = new ArchiveStore;
    store->io = io;
    store->userData = userData;
    store->fileSize = fileSize;
    ArchiveSpaceInit(&store->space, ARCHIVE_BLOCK_SIZE);
    if (LoadOrCreateTables(store, writable)) return store;
    ArchiveStoreClose(store);
    return nullptr;
}

u64 ArchiveStoreClose(ArchiveStore * store) {
    const u64 end = store->space.end;
    ArchiveSpaceDestroy(&store->space);
    delete store;
    return end;
}
