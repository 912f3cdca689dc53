/*
 * Applies changes to the tables in memory, writes stream data to newly allocated extents, and
 * makes both durable with commits. A commit writes the directory and the entry table, flushes,
 * writes the header that points to them, flushes again, and waits for older reads before it
 * releases the replaced space. ArchiveOnIoComplete drives these steps through `state`, and only
 * one commit runs at a time. Changes made meanwhile set `dirty` again and are left to a later
 * commit. Once `failed` is set, no further change or commit is accepted.
 */
#include "base/archive/arstore.h"
#include "base/rtl/crc.h"
#include "base/rtl/log.h"

// --- commits ---

static void WriteHeaderTail(ArchiveStore * store) {
    const u8 * header = reinterpret_cast<const u8 *>(&store->header);
    store->io.write(store->userData, HEADER_TAIL, header + HEADER_TAIL, HEADER_SIZE - HEADER_TAIL);
}

// Comes before each change. The header must not be written here during a commit: in memory it
// already points to the new entry table, which may not be on disk yet.
void ArchiveMarkDirty(ArchiveStore * store) {
    if (store->dirty) return;
    store->dirty = true;
    // A commit is in flight: it has set the flag, and will write the header.
    if (store->state != STATE_READY) return;
    store->header.flags |= HEADER_FLAG_MODIFICATION_IN_PROGRESS;
    WriteHeaderTail(store);
}

// Allocates a new extent for the entry. The previous one is freed by the next commit.
void ArchiveReplaceExtent(ArchiveStore * store, u32 index, u32 bytes, u32 crc, u32 extraBytes) {
    ASSERT(extraBytes <= bytes);
    MftEntry * entry = &store->entries[index];
    if (entry->size) ArchiveSpaceFreeAfterCommit(&store->space, entry->offset, entry->size);
    // The old extent is only listed as freed, so the new one cannot overlap it. An empty stream
    // has no extent; its offset must be 0, or salvaging would take the entry for damaged.
    entry->offset = bytes ? ArchiveSpaceAlloc(&store->space, bytes) : 0;
    entry->size = bytes;
    entry->extraBytes = static_cast<u16>(extraBytes);
    entry->crc = crc;
}

static void WriteTable(ArchiveStore * store, u32 index, const void * table, u32 bytes, u32 crc) {
    ArchiveReplaceExtent(store, index, bytes, crc);
    if (bytes) store->io.write(store->userData, store->entries[index].offset, table, bytes);
}

u32 ArchiveMftCrc(const TArray<MftEntry> & entries) {  // leaves out entry 3, which stores the result
    const u32 crc = Crc32(0, entries.Data(), INDEX_MFT * sizeof(MftEntry));
    // Continues from the first CRC, as if both parts were adjacent. With 20 entries, it covers 0
    // to 2 and 4 to 19.
    return Crc32(crc, &entries[INDEX_MFT + 1], (entries.Count() - INDEX_MFT - 1) * sizeof(MftEntry));
}

constexpr u32 SMALL_TABLE_BYTES = 128 << 10;  // small tables are written with each change, without a delay

static u64 GetTableBytes(const ArchiveStore * store) {
    return u64{store->entries.Count()} * sizeof(MftEntry) +
           u64{store->directory.records.Count()} * sizeof(DirRecord);
}

static void UpdateDescriptor(ArchiveStore * store) {
    auto descriptor = MemLoad<MftDescriptor>(&store->entries[INDEX_DESCRIPTOR]);
    // Skips 0 when the counter wraps around.
    if (!++store->commitCounter) store->commitCounter = 1;
    descriptor.commitCounter = store->commitCounter;
    descriptor.entryCount = store->entries.Count();
    MemStore(&store->entries[INDEX_DESCRIPTOR], descriptor);
}

void ArchiveCommit(ArchiveStore * store) {
    ASSERT(store->dirty);
    ASSERT(store->state == STATE_READY);
    // Cleared first, so that a change made while this commit is in flight sets it again and
    // EndCommit notices it.
    store->dirty = false;
    store->changedBytes = 0;

    const TArray<DirRecord> & records = store->directory.records;
    const u32 directoryBytes = records.Count() * sizeof(DirRecord);
    // The directory and the descriptor come before the entry table, because its checksum covers
    // their entries.
    WriteTable(store, INDEX_DIRECTORY, records.Data(), directoryBytes,
               Crc32(0, records.Data(), directoryBytes));

    UpdateDescriptor(store);
    const u32 mftBytes = store->entries.Count() * sizeof(MftEntry);
    // The checksum is computed before entry 3 changes, but remains correct, since that entry is
    // left out of it.
    ArchiveReplaceExtent(store, INDEX_MFT, mftBytes, ArchiveMftCrc(store->entries));
    const MftEntry mft = store->entries[INDEX_MFT];
    store->io.write(store->userData, mft.offset, store->entries.Data(), mftBytes);
    // Changes the header only in memory. On disk it refers to the previous table until the flush
    // has completed and WriteHeader runs.
    store->header.mftOffset = mft.offset;
    store->header.mftSize = mft.size;

    // Must follow the replacement of both tables, so that their old extents are released with this
    // commit and not one later.
    ArchiveSpaceBeginCommit(&store->space);
    store->state = STATE_FLUSHING_DATA;
    store->pendingFlushes = 1;
    store->io.flush(store->userData);
    if (store->commitDelayed || GetTableBytes(store) <= SMALL_TABLE_BYTES) return;
    store->commitDelayed = true;
    store->io.delayCommits(store->userData);
}

void ArchiveCommitPending(ArchiveStore * store) {
    if (store->dirty && store->state == STATE_READY && !store->failed) ArchiveCommit(store);
}

static void StartAutoCommit(ArchiveStore * store) {
    // During a delay, a commit starts only when the changed data is at least as large as the
    // tables it would rewrite. With 1 MB of tables, 300 KB of changes wait for
    // ArchiveOnCommitDelayEnd, but 1 MB does not.
    if (store->commitDelayed && store->changedBytes < GetTableBytes(store)) return;
    if (store->autoCommit) ArchiveCommitPending(store);
}

void ArchiveOnCommitDelayEnd(ArchiveStore * store) {
    store->commitDelayed = false;
    StartAutoCommit(store);
}

static void WriteHeader(ArchiveStore * store) {
    WriteHeaderTail(store);
    store->state = STATE_FLUSHING_HEADER;
    store->pendingFlushes = 1;
    store->io.flush(store->userData);
}

// The marker completes when all reads that were issued before it have finished. Only then can the space that they
// read be reused. It is posted after the flush, since later reads already use the new state.
static void PostReadMarker(ArchiveStore * store) {
    store->isMarkerPending = true;
    store->io.marker(store->userData);
}

static void EndCommit(ArchiveStore * store) {
    ArchiveSpaceEndCommit(&store->space);
    // Must precede StartAutoCommit, which starts nothing in any other state.
    store->state = STATE_READY;
    ++store->durableCommits;
    if (store->dirty) return StartAutoCommit(store);
    // Reached only without pending changes. Otherwise the flag stays set until a later commit ends
    // with none.
    store->header.flags &= ~HEADER_FLAG_MODIFICATION_IN_PROGRESS;
    WriteHeaderTail(store);
}

void ArchiveOnFailure(ArchiveStore * store) {
    if (std::exchange(store->failed, true)) return;
    LogMsg(LOG_ERROR, "Writing the data archive failed: changes are no longer saved");
}

// The next step of a commit begins when all requests of the previous one have finished.
void ArchiveOnIoComplete(ArchiveStore * store, ArchiveIo io, bool success) {
    if (io == ARCHIVE_IO_FLUSH)
        --store->pendingFlushes;
    else
        store->isMarkerPending = false;
    if (!success) ArchiveOnFailure(store);
    // If a commit fails, it stops here for good: EndCommit is not reached, so the space that the
    // last durable commit refers to is not reused.
    if (store->failed || store->pendingFlushes || store->isMarkerPending) return;
    // The second flush and the marker both complete in STATE_FLUSHING_HEADER, so `io` tells them
    // apart: the flush posts the marker, and the marker ends the commit.
    if (store->state == STATE_FLUSHING_DATA)
        WriteHeader(store);
    else if (store->state == STATE_FLUSHING_HEADER && io == ARCHIVE_IO_FLUSH)
        PostReadMarker(store);
    else if (store->state == STATE_FLUSHING_HEADER)
        EndCommit(store);
}

// Commits pending changes at once, even during a delay and even when disabling, unless a commit is
// in flight. While disabled, later changes wait for an explicit commit.
void ArchiveSetAutoCommit(ArchiveStore * store, bool isEnabled) {
    store->autoCommit = isEnabled;
    ArchiveCommitPending(store);
}

void ArchiveRequestCheck(ArchiveStore * store) {
    if (store->header.flags & HEADER_FLAG_CHECK_REQUESTED) return;
    store->header.flags |= HEADER_FLAG_CHECK_REQUESTED;
    // During a commit, the flag is only set in memory and reaches the disk with the next header
    // write.
    if (store->state == STATE_READY && !store->failed) WriteHeaderTail(store);
}

void ArchiveInvalidateStream(ArchiveStore * store, u32 entry) {
    if (store->failed) return;
    ArchiveMarkDirty(store);
    // With a wrong checksum, the stream is found damaged wherever it is checked.
    store->entries[entry].crc = ~store->entries[entry].crc;
    StartAutoCommit(store);
}

// --- entries ---

static u32 FindStreamInChain(const ArchiveStore * store, u32 firstEntry, u32 stream) {
    // Entry 0 is never part of a file, so 0 ends a chain and also means that the stream was not
    // found.
    u32 index = firstEntry;
    while (index && store->entries[index].stream != stream) index = store->entries[index].nextStream;
    return index;
}

// Without firstEntry: the first entry of a new file.
static u32 AllocEntry(ArchiveStore * store, u32 stream, u32 firstEntry = 0) {
    const u32 index = store->freeEntries.IsEmpty() ? store->entries.Add({}) : store->freeEntries.Pop();
    MftEntry * entry = &store->entries[index];
    *entry = {};
    entry->flags = firstEntry ? FLAG_ENTRY_USED : FLAGS_FILE_START;
    entry->stream = static_cast<u8>(stream);
    // Links the entry directly behind the first one, which the directory refers to and which must
    // stay in front. Adding 25 to the chain 20, 22 gives 20, 25, 22.
    if (firstEntry) entry->nextStream = std::exchange(store->entries[firstEntry].nextStream, index);
    return index;
}

static void FreeEntry(ArchiveStore * store, u32 index) {
    const MftEntry entry = store->entries[index];
    if (entry.size) ArchiveSpaceFreeAfterCommit(&store->space, entry.offset, entry.size);
    store->entries[index] = {};
    // Only the last entry shortens the table; others are kept as zeros for reuse. Indexes in
    // freeEntries thus stay below the count: of 30 entries, freeing 28 lists it, and freeing 29
    // then leaves 29 entries, with 28 still valid.
    if (index + 1 == store->entries.Count())
        store->entries.Pop();
    else
        store->freeEntries.Add(index);
}

void ArchiveFreeFile(ArchiveStore * store, u32 firstEntry, TArray<u32> * deletedEntries) {
    for (u32 index = firstEntry; index;) {
        // Read first, because FreeEntry clears the link.
        const u32 next = store->entries[index].nextStream;
        FreeEntry(store, index);
        if (deletedEntries) deletedEntries->Add(index);
        index = next;
    }
}

// --- queries ---

u32 ArchiveFindStream(const ArchiveStore * store, u32 fileId, u32 stream) {
    return FindStreamInChain(store, ArchiveDirectoryFindEntry(&store->directory, fileId), stream);
}

ArchiveStreamInfo ArchiveGetStreamInfo(const ArchiveStore * store, u32 index) {
    ASSERT(index >= INDEX_FIRST_FILE);
    const MftEntry & entry = store->entries[index];
    return {entry.offset, entry.size, entry.extraBytes, entry.crc};
}

bool ArchiveGetFileIdRange(const ArchiveStore * store, u32 fileId, u32 * lowest, u32 * highest) {
    const u32 firstEntry = ArchiveDirectoryFindEntry(&store->directory, fileId);
    if (firstEntry) ArchiveDirectoryGetIdRange(&store->directory, firstEntry, lowest, highest);
    return firstEntry;
}

void ArchiveListFiles(const ArchiveStore * store, TArray<ArchiveListRecord> * records) {
    for (u32 firstEntry = INDEX_FIRST_FILE; firstEntry < store->entries.Count(); ++firstEntry) {
        // Starts only at entries that the directory knows as files. The inner loop adds one record
        // for each stream in the chain, all with the same id range.
        if (!ArchiveDirectoryHasFile(&store->directory, firstEntry)) continue;
        ArchiveListRecord record = {};
        ArchiveDirectoryGetIdRange(&store->directory, firstEntry, &record.lowestId, &record.highestId);
        for (u32 index = firstEntry; index; index = store->entries[index].nextStream) {
            const MftEntry & entry = store->entries[index];
            record.offset = entry.offset;
            record.size = entry.size + entry.extraBytes;
            record.extraBytes = entry.extraBytes;
            record.stream = entry.stream;
            records->Add(record);
        }
    }
}

void ArchiveListIds(const ArchiveStore * store, TArray<DirRecord> * ids) {
    ArchiveDirectoryList(&store->directory, ids);
}

// --- changes ---

u32 ArchiveWriteStream(ArchiveStore * store, u32 fileId, u32 stream, const void * data, u32 bytes,
                       u32 extraBytes, u32 crc) {
    ASSERT(fileId && stream < ARCHIVE_MAX_STREAMS);
    if (store->failed) return 0;
    ArchiveMarkDirty(store);
    u32 firstEntry = ArchiveDirectoryFindEntry(&store->directory, fileId);
    if (!firstEntry) {
        firstEntry = AllocEntry(store, stream);
        ArchiveDirectoryAdd(&store->directory, fileId, firstEntry);
    }
    // For a new file, this finds the entry just allocated, which already has the stream number. A
    // second entry is allocated only if an existing file lacks the stream.
    u32 index = FindStreamInChain(store, firstEntry, stream);
    if (!index) index = AllocEntry(store, stream, firstEntry);
    ArchiveReplaceExtent(store, index, bytes, crc, extraBytes);
    if (bytes) store->io.write(store->userData, store->entries[index].offset, data, bytes);
    store->changedBytes += bytes;
    // Must follow the write, so that the first flush of the commit covers the data too.
    StartAutoCommit(store);
    return index;
}

static void RemoveId(ArchiveStore * store, u32 fileId, TArray<u32> * deletedEntries) {
    // The streams are freed only if the directory returns their first entry; with 0 they are kept.
    if (const u32 firstEntry = ArchiveDirectoryRemove(&store->directory, fileId))
        ArchiveFreeFile(store, firstEntry, deletedEntries);
}

bool ArchiveLinkFile(ArchiveStore * store, u32 linkId, u32 fileId, TArray<u32> * deletedEntries) {
    ASSERT(linkId && fileId);
    const u32 firstEntry = ArchiveDirectoryFindEntry(&store->directory, fileId);
    if (!firstEntry || store->failed) return false;
    // Must return before RemoveId, which would take away the very id that the file is to be linked
    // by.
    if (linkId == fileId) return true;
    ArchiveMarkDirty(store);
    // The link id loses its previous file. Afterwards both ids lead to the same first entry,
    // without a copy of the streams, so writing through one id changes what the other sees.
    RemoveId(store, linkId, deletedEntries);
    ArchiveDirectoryAdd(&store->directory, linkId, firstEntry);
    StartAutoCommit(store);
    return true;
}

bool ArchiveDeleteFile(ArchiveStore * store, u32 fileId, TArray<u32> * deletedEntries) {
    // Checked before ArchiveMarkDirty, so that an unknown id causes no commit.
    if (!ArchiveDirectoryFindEntry(&store->directory, fileId) || store->failed) return false;
    ArchiveMarkDirty(store);
    RemoveId(store, fileId, deletedEntries);
    StartAutoCommit(store);
    return true;
}
