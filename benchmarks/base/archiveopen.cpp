// Compares opening an archive of 250,000 files with only reading its two tables.
#include "base/archive/arstore.h"
#include "bench.h"
#include <cstdio>
#include <cstdlib>
#include <malloc.h>
#include <unistd.h>

constexpr u32 FILES = 250000;
constexpr u32 FILE_BYTES = 20000;

struct StoreFile {  // stream contents are not written, to save time
    int file;
};

// Succeeds only if all bytes arrive. A read that reaches past the end of the file is short and
// counts as a failure.
static bool Read(void * user, u64 offset, void * data, u32 bytes) {
    return pread(static_cast<StoreFile *>(user)->file, data, bytes, static_cast<off_t>(offset)) == bytes;
}
static bool WriteNow(void * user, u64 offset, const void * data, u32 bytes) {
    return pwrite(static_cast<StoreFile *>(user)->file, data, bytes, static_cast<off_t>(offset)) == bytes;
}
// Recognises stream contents by their size alone: a block of exactly 20,000 bytes is dropped, and
// one of another size is written at once.
static void Write(void * user, u64 offset, const void * data, u32 bytes) {
    if (bytes != FILE_BYTES) WriteNow(user, offset, data, bytes);
}

static const ArchiveCallbacks IO = {.flush = [](void *) {},
                                    .marker = [](void *) {},
                                    .write = Write,
                                    .delayCommits = [](void *) {},
                                    .readNow = Read,
                                    .writeNow = WriteNow};

// Plays the part of the I/O layer. The flush and marker callbacks do nothing, so the store learns
// of their completion from here: two flushes, then the marker.
static void FinishCommit(ArchiveStore * store) {
    ArchiveOnIoComplete(store, ARCHIVE_IO_FLUSH, true);
    ArchiveOnIoComplete(store, ARCHIVE_IO_FLUSH, true);
    ArchiveOnIoComplete(store, ARCHIVE_IO_MARKER, true);
}

BENCH(ArchiveOpen) {
    // The client opens its archive once, shortly after its start. So large blocks come from mmap here, and both sides pay for new
    // pages in each round.
    constexpr int MIN_MMAP_BYTES = 128 << 10;
    // Setting the threshold by hand also stops glibc from raising it when a large block is freed.
    mallopt(M_MMAP_THRESHOLD, MIN_MMAP_BYTES);
    char path[] = "/tmp/bench-archive-XXXXXX";
    StoreFile storeFile = {mkstemp(path)};
    // The file has no name from here on, but stays usable until its descriptor is closed, so
    // nothing is left behind even after an abort.
    unlink(path);
    ArchiveStore * store = ArchiveStoreOpen(0, true, IO, &storeFile);
    FinishCommit(store);
    ArchiveSetAutoCommit(store, false);
    static const u8 content[FILE_BYTES] = {};
    for (u32 i = 0; i < FILES; ++i) {
        // 7919 and 250,000 have no common factor, so each id from 1 to 250,000 comes exactly once:
        // 1, 7920, 15839 and so on. The largest product is below 2^32 and does not overflow.
        const u32 id = 1 + i * 7919 % FILES;  // in random order, like downloads
        ArchiveWriteStream(store, id, 0, content, FILE_BYTES, 0, 0);
        // Replaces 25,000 of the streams with ones of 19,400 bytes.
        if (i % 10 == 0) ArchiveWriteStream(store, id, 0, content, FILE_BYTES - 600, 0, 0);
    }
    ArchiveSetAutoCommit(store, false);
    FinishCommit(store);
    // Copied before the store is closed, since the reference below needs the places and sizes of
    // both tables.
    const MftEntry tables[] = {store->entries[INDEX_MFT], store->entries[INDEX_DIRECTORY]};
    const u64 end = ArchiveStoreClose(store);
    // Stream contents were skipped, so the file can be shorter than the store believes. This gives
    // it the full length, and the gaps read as zeros.
    if (ftruncate(storeFile.file, static_cast<off_t>(end))) std::abort();

    BenchCompare(
        "archive_open_250k", 0.33,
        [&] {
            ArchiveStore * opened = ArchiveStoreOpen(end, false, IO, &storeFile);
            // FILES is the highest id that was stored, so a correctly opened archive must have it.
            if (!opened || !ArchiveFindStream(opened, FILES, 0)) std::abort();
            ArchiveStoreClose(opened);
        },
        [&] {
            // Keeps both tables in memory at the same time and frees them afterwards.
            void * data[ArrayLength(tables)];
            for (u32 i = 0; i < ArrayLength(tables); ++i) {
                data[i] = MemAlloc(tables[i].size);
                if (!Read(&storeFile, tables[i].offset, data[i], tables[i].size)) std::abort();
            }
            for (void * table : data) MemFree(table);
        });
    close(storeFile.file);
}
