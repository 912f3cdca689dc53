// Repairing an archive: finds an intact entry table, and checks all streams.
#include "base/archive/arstore.h"
#include "base/rtl/crc.h"
#include "base/rtl/log.h"

constexpr u32 CHUNK_BYTES = 1 << 20;  // a multiple of every block size
constexpr u32 MIN_CHECK_STEPS = 10;

static u32 CountFileChunks(const ArchiveStore * store) {
    return static_cast<u32>((store->fileSize + CHUNK_BYTES - 1) / CHUNK_BYTES);
}

static TArray<u8> AllocChunk(const ArchiveStore * store) {
    TArray<u8> chunk;
    chunk.SetCount(static_cast<u32>(std::min<u64>(store->fileSize, CHUNK_BYTES)));
    return chunk;
}

struct Progress {  // counts one step per chunk of the search, and at least as many for the check
    const ArchiveStore * store;
    u32 doneSteps = 0;
    u32 checkSteps;
    u32 totalSteps;

    Progress(const ArchiveStore * store, u32 searchSteps)
        : store(store), checkSteps(std::max(CountFileChunks(store), MIN_CHECK_STEPS)),
          totalSteps(searchSteps + checkSteps) {}
    void Report(u32 step) const {
        if (store->io.progress) store->io.progress(step, totalSteps);
    }
    void ReportNextStep() { Report(doneSteps++); }
};

// --- finding a table ---

namespace {
struct TableCandidate {
    u64 offset = 0;
    u32 bytes = 0;  // 0: no table found
    u32 commitCounter = 0;

    // Counters wrap around: a newer one is ahead by less than half their range.
    bool IsNewerThan(const TableCandidate & other) const {
        return !other.bytes || static_cast<i32>(commitCounter - other.commitCounter) > 0;
    }
};

struct SearchResult {
    TableCandidate intact;  // the newest table that can be loaded
    // The table of the last commit, if the header names it; otherwise the newest damaged one.
    TableCandidate damaged;
    TableCandidate newest;  // the newest of all, intact or not
};
}  // namespace

constexpr u32 TABLE_HEAD_BYTES = (INDEX_MFT + 1) * sizeof(MftEntry);

// A table begins with its descriptor, and contains its own offset.
static TableCandidate ReadTableCandidate(const u8 * head, u64 offset) {
    const auto descriptor = MemLoad<MftDescriptor>(head);
    const auto mft = MemLoad<MftEntry>(head + INDEX_MFT * sizeof(MftEntry));
    const bool isTable = descriptor.signature == MFT_SIGNATURE && !descriptor.reserved &&
                         descriptor.entryCount >= INDEX_FIRST_FILE && mft.offset == offset &&
                         mft.size == u64{descriptor.entryCount} * sizeof(MftEntry);
    return isTable ? TableCandidate{offset, mft.size, descriptor.commitCounter} : TableCandidate{};
}

static void SearchTablesInChunk(ArchiveStore * store, u64 offset, const u8 * chunk, u32 bytes,
                                SearchResult * result) {
    for (u32 chunkOffset = 0; chunkOffset + TABLE_HEAD_BYTES <= bytes;
         chunkOffset += store->header.blockSize) {
        const TableCandidate candidate = ReadTableCandidate(chunk + chunkOffset, offset + chunkOffset);
        if (!candidate.bytes) continue;
        if (candidate.IsNewerThan(result->newest)) result->newest = candidate;
        if (!candidate.IsNewerThan(result->intact)) continue;
        // Of the damaged tables, keeps the committed one, or else the newest.
        const u64 committedOffset = store->header.mftOffset;
        if (ArchiveLoadTables(store, candidate.offset, candidate.bytes))
            result->intact = candidate;
        else if (candidate.offset == committedOffset ||
                 (result->damaged.offset != committedOffset && candidate.IsNewerThan(result->damaged)))
            result->damaged = candidate;
    }
}

// Salvaging a damaged table is worthwhile if there is no intact one, or if the intact one is so old that it lacks
// more streams than the salvage would lose with a damaged page.
static bool IsWorthSalvaging(const SearchResult & result) {
    constexpr u32 MAX_PAGE_LOSS_BYTES = 2 * ARCHIVE_PAGE_BYTES;
    if (!result.damaged.bytes || !result.damaged.IsNewerThan(result.intact)) return false;
    return !result.intact.bytes || result.damaged.bytes > u64{result.intact.bytes} + MAX_PAGE_LOSS_BYTES;
}

bool ArchiveRecoverTable(ArchiveStore * store) {
    LogMsg(LOG_NOTICE, "Repairing corrupt archive");
    Progress progress(store, CountFileChunks(store));
    SearchResult result;
    TArray<u8> chunk = AllocChunk(store);
    for (u64 offset = 0; offset < store->fileSize; offset += CHUNK_BYTES) {
        progress.ReportNextStep();
        const u32 bytes = static_cast<u32>(std::min<u64>(store->fileSize - offset, CHUNK_BYTES));
        if (!ArchiveReadNow(store, offset, chunk.Data(), bytes)) return false;
        SearchTablesInChunk(store, offset, chunk.Data(), bytes, &result);
    }
    store->commitCounter = result.newest.commitCounter;
    const TableCandidate & intact = result.intact;
    const TableCandidate & damaged = result.damaged;
    if (IsWorthSalvaging(result) && ArchiveSalvageTables(store, damaged.offset, damaged.bytes)) {
        store->header.mftOffset = damaged.offset;
        store->header.mftSize = damaged.bytes;
        return true;
    }
    if (!intact.bytes || store->unreadable) return false;
    store->header.mftOffset = intact.offset;
    store->header.mftSize = intact.bytes;
    return ArchiveLoadTables(store, intact.offset, intact.bytes);
}

// --- the check ---

enum class StreamState {
    INTACT,
    DAMAGED,
    UNREADABLE,
};

static StreamState CheckStream(const ArchiveStore * store, const MftEntry & entry, u8 * chunk) {
    if (!ArchiveIsInFile(store, entry.offset, entry.size)) return StreamState::DAMAGED;
    u32 crc = 0;
    for (u32 checkedBytes = 0; checkedBytes < entry.size;) {
        const u32 bytes = std::min(entry.size - checkedBytes, CHUNK_BYTES);
        if (!store->io.readNow(store->userData, entry.offset + checkedBytes, chunk, bytes))
            return StreamState::UNREADABLE;
        crc = Crc32(crc, chunk, bytes);
        checkedBytes += bytes;
    }
    return crc == entry.crc ? StreamState::INTACT : StreamState::DAMAGED;
}

static TArray<u32> FindPredecessors(const ArchiveStore * store) {
    TArray<u32> predecessors;
    predecessors.SetCountZero(store->entries.Count());
    for (u32 i = INDEX_FIRST_FILE; i < store->entries.Count(); ++i)
        if (store->entries[i].nextStream) predecessors[store->entries[i].nextStream] = i;
    return predecessors;
}

static void RemoveFile(ArchiveStore * store, u32 index, const TArray<u32> & predecessors) {
    while (predecessors[index]) index = predecessors[index];
    ArchiveDirectoryRemoveFile(&store->directory, index);
    ArchiveFreeFile(store, index);
}

static TArray<u32> SortStreamsByOffset(const ArchiveStore * store) {  // in disk order, for hard disks
    TArray<u32> streams;
    for (u32 i = INDEX_FIRST_FILE; i < store->entries.Count(); ++i)
        if (store->entries[i].flags & FLAG_ENTRY_USED) streams.Add(i);
    const MftEntry * entries = store->entries.Data();
    std::sort(streams.begin(), streams.end(),
              [&](u32 a, u32 b) { return entries[a].offset < entries[b].offset; });
    return streams;
}

// Unreadable streams count as intact: the data may still be there.
TArray<u8> ArchiveFindDamagedStreams(const ArchiveStore * store, ArchiveCheck check) {
    const u32 searchSteps = check == CHECK_AFTER_SEARCH ? CountFileChunks(store) : 0;
    Progress progress(store, searchSteps);
    progress.doneSteps = searchSteps;
    const TArray<u32> streams = SortStreamsByOffset(store);
    const u64 count = streams.Count();
    TArray<u8> chunk = AllocChunk(store);
    TArray<u8> isDamaged;
    u32 steps = 0;
    isDamaged.SetCountZero(store->entries.Count());
    for (u32 i = 0; i < count; ++i) {
        // Reports the steps that correspond to the checked fraction of the streams.
        for (; (u64{i} << 16) / count >= (u64{steps} << 16) / progress.checkSteps &&
               steps < progress.checkSteps;
             ++steps)
            progress.ReportNextStep();
        const MftEntry & entry = store->entries[streams[i]];
        isDamaged[streams[i]] = CheckStream(store, entry, chunk.Data()) == StreamState::DAMAGED;
    }
    progress.Report(progress.totalSteps);
    return isDamaged;
}

void ArchiveRemoveDamagedFiles(ArchiveStore * store, ArchiveCheck check) {
    if (check == CHECK_ONLY) LogMsg(LOG_NOTICE, "Repairing corrupt archive");
    const TArray<u32> predecessors = FindPredecessors(store);
    const TArray<u8> isDamaged = ArchiveFindDamagedStreams(store, check);
    for (u32 i = INDEX_FIRST_FILE; i < store->entries.Count(); ++i)
        if (isDamaged[i] && (store->entries[i].flags & FLAG_ENTRY_USED)) RemoveFile(store, i, predecessors);
}
