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
    u32                  done;
    u32                  checkSteps;
    u32                  all;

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

struct Candidate {
    u64 offset = 0;
    u32 bytes = 0;  // 0: none yet
    u32 commitCounter = 0;
};

static bool IsCandidate(const MftDescriptor & descriptor) {
    return descriptor.signature == MFT_SIGNATURE && !descriptor.reserved &&
           descriptor.entryCount >= INDEX_FIRST_FILE && descriptor.entryCount <= ~0u / sizeof(MftEntry);
}

// Counters wrap: newer is what lies less than half their range ahead.
static bool IsNewer(const MftDescriptor & descriptor, const Candidate & best) {
    return !best.bytes || static_cast<i32>(descriptor.commitCounter - best.commitCounter) > 0;
}

static void SearchChunk(ArchiveStore * store, u64 offset, const u8 * chunk, u32 bytes, Candidate * best,
                        Candidate * last) {
    for (u32 at = 0; at + sizeof(MftDescriptor) <= bytes; at += store->header.blockSize) {
        const auto descriptor = MemLoad<MftDescriptor>(chunk + at);
        if (!IsCandidate(descriptor) || !IsNewer(descriptor, *best)) continue;
        *last = {offset + at, descriptor.entryCount * u32{sizeof(MftEntry)}, descriptor.commitCounter};
        if (ArchiveLoadTables(store, last->offset, last->bytes)) *best = *last;
    }
}

bool ArchiveFindTable(ArchiveStore * store) {
    LogMsg(LOG_NOTICE, "Repairing corrupt archive");
    Progress   progress(store, true, true);
    Candidate  best, last;
    TArray<u8> chunk = NewChunk(store);
    for (u64 offset = 0; offset < store->fileSize; offset += CHUNK_BYTES) {
        progress.Step();
        const u32 bytes = static_cast<u32>(std::min<u64>(store->fileSize - offset, CHUNK_BYTES));
        if (!ArchiveReadNow(store, offset, chunk.Data(), bytes)) return false;
        SearchChunk(store, offset, chunk.Data(), bytes, &best, &last);
    }
    if (!best.bytes || store->unreadable) return false;
    store->header.mftOffset = best.offset;
    store->header.mftSize = best.bytes;
    return last.offset == best.offset || ArchiveLoadTables(store, best.offset, best.bytes);
}

// --- the check ---

enum class StreamState {
    SOUND,
    DAMAGED,
    UNREADABLE,
};

static StreamState CheckStream(const ArchiveStore * store, const MftEntry & entry, u8 * chunk) {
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
    TArray<u32> former;
    former.SetCountZero(store->entries.Count());
    for (u32 i = INDEX_FIRST_FILE; i < store->entries.Count(); ++i)
        if (store->entries[i].nextStream) former[store->entries[i].nextStream] = i;
    return former;
}

static void DropFile(ArchiveStore * store, u32 index, const TArray<u32> & former) {
    while (former[index]) index = former[index];
    ArchiveDirectoryRemoveFile(&store->directory, index);
    ArchiveFreeFile(store, index, nullptr);
}

// What the disk will not give is kept: it is not known to be damaged.
void ArchiveCheckFiles(ArchiveStore * store, bool searched) {
    if (!searched) LogMsg(LOG_NOTICE, "Repairing corrupt archive");
    Progress          progress(store, searched, false);
    const TArray<u32> former = FindPredecessors(store);
    const u64         count = store->entries.Count();
    TArray<u8>        chunk = NewChunk(store);
    u32               steps = 0;
    for (u32 i = INDEX_FIRST_FILE; i < store->entries.Count(); ++i) {
        if (!(store->entries[i].flags & FLAG_ENTRY_USED)) continue;
        for (; (u64{i} << 16) / count >= (u64{steps} << 16) / progress.checkSteps &&
               steps < progress.checkSteps;
             ++steps)
            progress.Step();
        if (CheckStream(store, store->entries[i], chunk.Data()) == StreamState::DAMAGED)
            DropFile(store, i, former);
    }
    progress.Report(progress.all);
}
