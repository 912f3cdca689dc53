// Repairing an archive: the search for a sound entry table, and the check of every stream.
#include "base/archive/arstore.h"
#include "base/rtl/crc.h"
#include "base/rtl/log.h"

constexpr u32 CHUNK_BYTES = 1 << 20;  // a multiple of every block size
constexpr u32 CHECK_STEPS_MIN = 10;

static u32 FileChunks(const ArchiveStore * store) {
    return static_cast<u32>((store->fileSize + CHUNK_BYTES - 1) / CHUNK_BYTES);
}

static TArray<u8> NewChunk(const ArchiveStore * store) {
    TArray<u8> chunk;
    chunk.SetCount(static_cast<u32>(std::min<u64>(store->fileSize, CHUNK_BYTES)));
    return chunk;
}

struct Progress {  // one step a chunk of the search, and as many for the check
    const ArchiveStore * store;
    u32 done;
    u32 checkSteps;
    u32 all;

    Progress(const ArchiveStore * store, bool searched, bool searching)
        : store(store), done(searched && !searching ? FileChunks(store) : 0),
          checkSteps(std::max(FileChunks(store), CHECK_STEPS_MIN)),
          all(checkSteps + (searched ? FileChunks(store) : 0)) {}
    void Report(u32 step) const {
        if (store->io.progress) store->io.progress(step, all);
    }
    void Step() { Report(done++); }
};

// --- the search ---

namespace {
struct Candidate {
    u64 offset = 0;
    u32 bytes = 0;  // 0: none
    u32 commitCounter = 0;

    // Counters wrap: newer is what lies less than half their range ahead.
    bool IsNewerThan(const Candidate & other) const {
        return !other.bytes || static_cast<i32>(commitCounter - other.commitCounter) > 0;
    }
};

struct Search {
    Candidate sound;    // the newest that loads
    Candidate damaged;  // the one that was committed last; when that cannot be told, the newest
    Candidate newest;   // of all
};
}  // namespace

constexpr u32 TABLE_HEAD_BYTES = (INDEX_MFT + 1) * sizeof(MftEntry);

// A table begins with its descriptor, and its own entry names the place where it lies.
static Candidate ReadCandidate(const u8 * head, u64 offset) {
    const auto descriptor = MemLoad<MftDescriptor>(head);
    const auto mft = MemLoad<MftEntry>(head + INDEX_MFT * sizeof(MftEntry));
    const bool sound = descriptor.signature == MFT_SIGNATURE && !descriptor.reserved &&
                       descriptor.entryCount >= INDEX_FIRST_FILE && mft.offset == offset &&
                       mft.size == u64{descriptor.entryCount} * sizeof(MftEntry);
    return sound ? Candidate{offset, mft.size, descriptor.commitCounter} : Candidate{};
}

static void SearchChunk(ArchiveStore * store, u64 offset, const u8 * chunk, u32 bytes, Search * search) {
    for (u32 at = 0; at + TABLE_HEAD_BYTES <= bytes; at += store->header.blockSize) {
        const Candidate found = ReadCandidate(chunk + at, offset + at);
        if (!found.bytes) continue;
        if (found.IsNewerThan(search->newest)) search->newest = found;
        if (!found.IsNewerThan(search->sound)) continue;
        const u64 committed = store->header.mftOffset;
        if (ArchiveLoadTables(store, found.offset, found.bytes))
            search->sound = found;
        else if (found.offset == committed ||
                 (search->damaged.offset != committed && found.IsNewerThan(search->damaged)))
            search->damaged = found;
    }
}

// A damaged table is worth a salvage when no other is left, or one so old that it lacks more streams than a
// damaged page takes along.
static bool IsWorthSalvage(const Search & search) {
    constexpr u32 LOSS_BYTES = 2 * ARCHIVE_PAGE_BYTES;
    if (!search.damaged.bytes || !search.damaged.IsNewerThan(search.sound)) return false;
    return !search.sound.bytes || search.damaged.bytes > u64{search.sound.bytes} + LOSS_BYTES;
}

bool ArchiveFindTable(ArchiveStore * store) {
    LogMsg(LOG_NOTICE, "Repairing corrupt archive");
    Progress progress(store, true, true);
    Search search;
    TArray<u8> chunk = NewChunk(store);
    for (u64 offset = 0; offset < store->fileSize; offset += CHUNK_BYTES) {
        progress.Step();
        const u32 bytes = static_cast<u32>(std::min<u64>(store->fileSize - offset, CHUNK_BYTES));
        if (!ArchiveReadNow(store, offset, chunk.Data(), bytes)) return false;
        SearchChunk(store, offset, chunk.Data(), bytes, &search);
    }
    store->commitCounter = search.newest.commitCounter;
    const Candidate & sound = search.sound;
    const Candidate & damaged = search.damaged;
    if (IsWorthSalvage(search) && ArchiveSalvageTables(store, damaged.offset, damaged.bytes)) {
        store->header.mftOffset = damaged.offset;
        store->header.mftSize = damaged.bytes;
        return true;
    }
    if (!sound.bytes || store->unreadable) return false;
    store->header.mftOffset = sound.offset;
    store->header.mftSize = sound.bytes;
    return ArchiveLoadTables(store, sound.offset, sound.bytes);
}

// --- the check ---

enum class StreamState {
    SOUND,
    DAMAGED,
    UNREADABLE,
};

static StreamState CheckStream(const ArchiveStore * store, const MftEntry & entry, u8 * chunk) {
    if (!ArchiveIsInFile(store, entry.offset, entry.size)) return StreamState::DAMAGED;
    u32 crc = 0;
    for (u32 done = 0; done < entry.size;) {
        const u32 bytes = std::min(entry.size - done, CHUNK_BYTES);
        if (!store->io.readNow(store->user, entry.offset + done, chunk, bytes))
            return StreamState::UNREADABLE;
        crc = Crc32(crc, chunk, bytes);
        done += bytes;
    }
    return crc == entry.crc ? StreamState::SOUND : StreamState::DAMAGED;
}

static TArray<u32> FindPredecessors(const ArchiveStore * store) {
    TArray<u32> previous;
    previous.SetCountZero(store->entries.Count());
    for (u32 i = INDEX_FIRST_FILE; i < store->entries.Count(); ++i)
        if (store->entries[i].nextStream) previous[store->entries[i].nextStream] = i;
    return previous;
}

static void DropFile(ArchiveStore * store, u32 index, const TArray<u32> & previous) {
    while (previous[index]) index = previous[index];
    ArchiveDirectoryRemoveFile(&store->directory, index);
    ArchiveFreeFile(store, index, nullptr);
}

static TArray<u32> StreamsFromFrontToBack(const ArchiveStore * store) {  // a disk may seek slowly
    TArray<u32> streams;
    for (u32 i = INDEX_FIRST_FILE; i < store->entries.Count(); ++i)
        if (store->entries[i].flags & FLAG_ENTRY_USED) streams.Add(i);
    const MftEntry * entries = store->entries.Data();
    std::sort(streams.begin(), streams.end(),
              [&](u32 a, u32 b) { return entries[a].offset < entries[b].offset; });
    return streams;
}

// What the disk will not give is kept: it is not known to be damaged.
TArray<u8> ArchiveFindDamaged(const ArchiveStore * store, bool searched) {
    Progress progress(store, searched, false);
    const TArray<u32> streams = StreamsFromFrontToBack(store);
    const u64 count = streams.Count();
    TArray<u8> chunk = NewChunk(store);
    TArray<u8> damaged;
    u32 steps = 0;
    damaged.SetCountZero(store->entries.Count());
    for (u32 i = 0; i < count; ++i) {
        for (; (u64{i} << 16) / count >= (u64{steps} << 16) / progress.checkSteps &&
               steps < progress.checkSteps;
             ++steps)
            progress.Step();
        const MftEntry & entry = store->entries[streams[i]];
        damaged[streams[i]] = CheckStream(store, entry, chunk.Data()) == StreamState::DAMAGED;
    }
    progress.Report(progress.all);
    return damaged;
}

void ArchiveCheckFiles(ArchiveStore * store, bool searched) {
    if (!searched) LogMsg(LOG_NOTICE, "Repairing corrupt archive");
    const TArray<u32> previous = FindPredecessors(store);
    const TArray<u8> damaged = ArchiveFindDamaged(store, searched);
    for (u32 i = INDEX_FIRST_FILE; i < store->entries.Count(); ++i)
        if (damaged[i] && (store->entries[i].flags & FLAG_ENTRY_USED)) DropFile(store, i, previous);
}
