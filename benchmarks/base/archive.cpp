// Compares the data archive with ordinary files and with SQLite.
#include "base/archive/exearchive.h"
#include "base/compress/cmp.h"
#include "base/os/exe/ops.h"
#include "bench.h"
#include "host/system/file.h"
#include <atomic>
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <fcntl.h>
#include <filesystem>
#include <libdeflate.h>
#include <sqlite3.h>
#include <string>
#include <thread>
#include <unistd.h>
#include <vector>

constexpr u32 FLAGS = FILE_OPEN_READ | FILE_OPEN_WRITE;

class BenchFolder {
public:
    // mkdtemp replaces the six X in place, so the path must sit in writable memory, and File and
    // Path use the finished name afterwards.
    BenchFolder() : m_path("/var/tmp/bench-archive-XXXXXX") {  // on a disk: /tmp may be in memory
        if (!mkdtemp(m_path.data())) std::abort();
    }
    // Each benchmark declares its folder first, so this runs last, after the archive and the plain
    // files in it were closed.
    ~BenchFolder() { std::filesystem::remove_all(m_path); }
    std::string File(const char * name) const { return m_path + "/" + name; }
    // Gives the same path as File, but in the UTF-16 form that FileOpenArchive and FileDeletePath
    // take. Callers use c_str() on the returned temporary, which lives until the end of that
    // statement.
    std::u16string Path(const char * name) const {
        char16_t path[HOST_PATH_CHARS];
        HostPathFromSystem(path, HOST_PATH_CHARS, File(name).c_str());
        return path;
    }

private:
    std::string m_path;
};

// A xorshift generator with a fixed start value, so each run gets the same bytes. They have no
// pattern that a compressor could use. The start value must not be 0, because the three shifts
// would then give 0 forever.
static std::vector<u8> MakeNoise(u32 bytes) {
    std::vector<u8> data(bytes);
    u64 state = 88172645463325252u;
    for (u8 & byte : data) {
        state ^= state << 13, state ^= state >> 7, state ^= state << 17;
        byte = static_cast<u8>(state >> 32);
    }
    return data;
}

// Each noise byte picks one word, so the result compresses like simple text and is the same in
// each run. The shortest word has two characters, so 100,000 bytes need at most 50,000 words, and
// the index stays inside the noise.
static std::vector<u8> MakeText(u32 bytes) {
    static const char * const WORDS[] = {"the ",   "river ", "of ",    "stone ", "and ",
                                         "light ", "runs ",  "under ", "a ",     "gate "};
    std::vector<u8> data = MakeNoise(bytes), text;
    for (usize i = 0; text.size() < bytes; ++i)
        for (const char * c = WORDS[data[i] % 10]; *c; ++c) text.push_back(static_cast<u8>(*c));
    // The last word may go past the wanted size, and is cut here.
    text.resize(bytes);
    return text;
}

// Stores one whole file and closes the stream that the archive hands back. ArchiveReaders passes a
// temporary as content, so those bytes exist only until the calling statement ends.
static void WriteFile(ExeArchive * archive, u32 fileId, const std::vector<u8> & content, u32 flags) {
    ExeStream * opened = nullptr;
    if (!ExeArchiveWrite(archive, fileId, 0, content.data(), static_cast<u32>(content.size()), flags,
                         &opened))
        std::abort();
    ExeArchiveCloseStream(&opened);
}

static void ReadFile(HArchive archive, u32 fileId) {
    const HFile file = FileOpenArchiveId(archive, fileId, 0, FILE_OPEN_READ);
    u32 bytes;
    const void * content = FileLock(file, &bytes);
    // FileLock reports the size through bytes. A size of 0 ends the program, so the benchmarks
    // must store files with at least one byte.
    if (!bytes) std::abort();
    FileUnlock(file, content);
    HandleClose(file);
}

// The file id is also the size: 65536 for the first file and 1048576 for the second. The ordinary
// file is overwritten from offset 0 for the second size, so one descriptor serves both rounds.
BENCH(ArchiveRead) {
    const BenchFolder folder;
    const HArchive archive = FileOpenArchive(folder.Path("a.dat").c_str(), FLAGS);
    const int plain = open(folder.File("plain").c_str(), O_RDWR | O_CREAT, 0600);
    for (const auto & [name, bytes] :
         {std::pair{"archive_read_64k", 1u << 16}, {"archive_read_1m", 1u << 20}}) {
        const std::vector<u8> content = MakeNoise(bytes);
        WriteFile(FileGetObject(archive), bytes, content, EXE_WRITE_RAW);
        ExeArchiveCommit(FileGetObject(archive));
        if (pwrite(plain, content.data(), bytes, 0) != bytes) std::abort();
        BenchCompare(
            name, 0.8, [&] { ReadFile(archive, bytes); },
            [&] {
                // The buffer is allocated anew in each round and a CRC-32 is computed over it, so
                // the reference does more than the bare system call. DoNotOptimize keeps the
                // compiler from dropping the checksum.
                void * data = std::malloc(bytes);
                if (pread(plain, data, bytes, 0) != bytes) std::abort();
                DoNotOptimize(libdeflate_crc32(0, data, bytes));
                std::free(data);
            });
    }
    close(plain);
    HandleClose(archive);
}

// Returns calls per second by several threads. Each call gets a different number.
template <class T>
static f64 Rate(u32 threads, const T & call) {
    // All threads add to this counter, so it must be atomic. The call object is shared by them
    // too, and must allow parallel calls.
    std::atomic<u32> done = 0;
    std::vector<std::thread> readers;
    const auto begin = std::chrono::steady_clock::now();
    const f64 seconds = BenchMaxSeconds();
    const auto taken = [&] {
        return std::chrono::duration<f64>(std::chrono::steady_clock::now() - begin).count();
    };
    for (u32 i = 0; i < threads; ++i)
        readers.emplace_back([&, i] {
            // Thread i takes the numbers i, i + threads, i + 2 * threads and so on. With four
            // threads, thread 1 takes 1, 5, 9, so no two threads get the same number.
            for (u32 at = i; taken() < seconds; at += threads, ++done) call(at);
        });
    for (std::thread & reader : readers) reader.join();
    // The time is read again after the joins. Threads check the limit just before a call, so the
    // last calls can run past it, and this time includes them.
    return done / taken();
}

// Stores 64 files of 100,001 to 100,064 bytes in a single commit, then reads them from one thread
// and from four. These files are written without EXE_WRITE_RAW, unlike those of the other
// benchmarks here.
BENCH(ArchiveReaders) {
    constexpr u32 FILES = 64;
    const BenchFolder folder;
    const HArchive archive = FileOpenArchive(folder.Path("a.dat").c_str(), FLAGS);
    FileSetAutoCommit(archive, false);
    for (u32 i = 1; i <= FILES; ++i) WriteFile(FileGetObject(archive), i, MakeText(100000 + i), 0);
    ExeArchiveCommit(FileGetObject(archive));
    // Maps a call number to an id from 1 to 64: 63 gives 64, and 64 starts again at 1.
    const auto read = [&](u32 at) { ReadFile(archive, 1 + at % FILES); };
    const f64 one = Rate(1, read);
    BenchReport("archive_4_readers", Rate(4, read), one, 3);

    // Compares with four threads that only decompress, since a busy machine also limits these.
    const std::vector<u8> content = MakeText(100000);
    std::vector<u8> packed(content.size());
    u32 bytes = static_cast<u32>(packed.size());
    // The source size is passed by value before the call changes the variable, so the same name
    // can serve for both. Afterwards it holds the packed size, which the decompression below
    // needs.
    CmpCompress(packed.data(), &bytes, content.data(), bytes);
    // Ignores its number. Each call has its own output buffer, so the threads share just the
    // packed bytes, which nobody changes.
    const auto unpack = [&](u32) {
        void * out = std::malloc(content.size());
        if (!CmpDecompress(out, static_cast<u32>(content.size()), packed.data(), bytes)) std::abort();
        std::free(out);
    };
    BenchReport("archive_4_readers_unpack", Rate(4, read), Rate(4, unpack), 0.75);
    HandleClose(archive);
}

// --- filling ---

constexpr u32 FILL_FILES = 2000;
// One round writes 2000 * 20,000 = 40,000,000 bytes.
constexpr u32 FILL_BYTES = 20000;

enum class Keep {
    TOGETHER,  // all files in one commit
    EACH,      // as for downloads: a power failure costs only the last files
};

// Builds a new archive in each round and deletes it at the end. Without the deletion, the next
// round would open an archive that already has these files.
static void FillArchive(const BenchFolder & folder, const std::vector<u8> & content, Keep keep) {
    const HArchive archive = FileOpenArchive(folder.Path("fill.dat").c_str(), FLAGS);
    FileSetAutoCommit(archive, keep == Keep::EACH);
    for (u32 i = 1; i <= FILL_FILES; ++i) WriteFile(FileGetObject(archive), i, content, EXE_WRITE_RAW);
    if (!ExeArchiveCommit(FileGetObject(archive))) std::abort();
    HandleClose(archive);
    while (!FileDeletePath(folder.Path("fill.dat").c_str()))
        std::this_thread::yield();  // fails until a worker has closed it
}

static void WriteSequentially(const BenchFolder & folder, const std::vector<u8> & content) {  // like dd
    const int file = open(folder.File("dd").c_str(), O_RDWR | O_CREAT | O_TRUNC, 0600);
    for (u32 i = 0; i < FILL_FILES; ++i)
        if (write(file, content.data(), FILL_BYTES) != FILL_BYTES) std::abort();
    // Without this, the round could end with the data still in the page cache.
    fdatasync(file);
    close(file);
    std::filesystem::remove(folder.File("dd"));
}

static void FillSqlite(const BenchFolder & folder, const std::vector<u8> & content, Keep keep) {
    sqlite3 * database;
    sqlite3_stmt * insert;
    sqlite3_open(folder.File("sql").c_str(), &database);
    const auto run = [&](const char * text) {
        if (sqlite3_exec(database, text, nullptr, nullptr, nullptr)) std::abort();
    };
    // In this mode SQLite syncs at checkpoints and not at each commit, so a power failure can cost
    // the last inserts but does not damage the database. The journal mode cannot change inside a
    // transaction, so this comes before any begin.
    if (keep == Keep::EACH) run("pragma journal_mode = wal; pragma synchronous = normal");
    // The table must exist before the insert is prepared, since SQLite checks the statement
    // against the schema.
    run("create table files (id integer primary key, content blob)");
    if (keep == Keep::TOGETHER) run("begin");
    sqlite3_prepare_v2(database, "insert into files values (?, ?)", -1, &insert, nullptr);
    for (u32 i = 1; i <= FILL_FILES; ++i) {
        sqlite3_bind_int64(insert, 1, i);
        // SQLITE_STATIC makes SQLite use the caller's buffer without a copy. The content outlives
        // the statement, so that is allowed.
        sqlite3_bind_blob(insert, 2, content.data(), FILL_BYTES, SQLITE_STATIC);
        sqlite3_step(insert);
        // A statement that has run must be reset before new values can be bound to it.
        sqlite3_reset(insert);
    }
    // sqlite3_close refuses to close a database that still has an open statement, so this must
    // come first.
    sqlite3_finalize(insert);
    if (keep == Keep::TOGETHER) run("commit");
    sqlite3_close(database);
    std::filesystem::remove(folder.File("sql"));
}

static std::atomic<u64> s_written;
// The functions in use before counting began. The hook is a plain function pointer and cannot
// capture anything, so it finds them in this static.
static ExeOps s_originalOps;

// Copies the current functions and replaces fileWrite with one that adds up the sizes and passes
// the call on. If the copied table were already the counting one, the hook would call itself
// without end, so ReportTrickle calls ExeOpsSet(nullptr) before the next use.
static const ExeOps * CountingOps() {
    static ExeOps counting;
    counting = s_originalOps = ExeOpsGet();
    counting.fileWrite = [](IoFile * file, u64 offset, const void * buffer, u32 bytes, u32 flags,
                            void * user) {
        s_written += bytes;
        return s_originalOps.fileWrite(file, offset, buffer, bytes, flags, user);
    };
    return &counting;
}

// Adds files one by one, each with its own commit, to an archive that has `files` files. Compares their size with all bytes written.
static void ReportTrickle(const char * name, const BenchFolder & folder, u32 files) {
    constexpr u32 COUNT = 100;
    const std::vector<u8> content = MakeNoise(FILL_BYTES);
    ExeOpsSet(CountingOps());
    const HArchive archive = FileOpenArchive(folder.Path("trickle.dat").c_str(), FLAGS);
    FileSetAutoCommit(archive, false);
    // The braces make a vector with one element, so the starting files have one byte each, and
    // even 250,000 of them are quick to build.
    for (u32 i = 1; i <= files; ++i) WriteFile(FileGetObject(archive), i, {1}, EXE_WRITE_RAW);
    ExeArchiveCommit(FileGetObject(archive));
    FileSetAutoCommit(archive, true);
    // Drops what was counted while the starting files were stored.
    s_written = 0;
    for (u32 i = 1; i <= COUNT; ++i) {
        WriteFile(FileGetObject(archive), files + i, content, EXE_WRITE_RAW);
        // Spreads the 100 files over at least 300 ms.
        std::this_thread::sleep_for(std::chrono::milliseconds(3));
    }
    ExeArchiveCommit(FileGetObject(archive));
    // The files hold 100 * 20,000 = 2,000,000 bytes. If 8,000,000 bytes were written for them, the
    // ratio would be 0.25.
    BenchReport(name, f64{COUNT} * FILL_BYTES, static_cast<f64>(s_written), 0.1);
    HandleClose(archive);
    ExeOpsSet(nullptr);
}

BENCH(ArchiveTrickle) {
    const BenchFolder folder;
    ReportTrickle("archive_trickle_2k", folder, 2000);
    // Both calls use the same file name, so without this the second would start with the files of
    // the first.
    std::filesystem::remove(folder.File("trickle.dat"));
    ReportTrickle("archive_trickle_250k", folder, 250000);
}

BENCH(ArchiveFill) {
    const BenchFolder folder;
    const std::vector<u8> content = MakeNoise(FILL_BYTES);
    BenchCompare(
        "archive_fill_dd", 0.6, [&] { FillArchive(folder, content, Keep::TOGETHER); },
        [&] { WriteSequentially(folder, content); });
    // The first pair names the type for the whole list. Each lambda then copies keep into a
    // variable of its own.
    for (const auto & [name, keep] :
         {std::pair{"archive_fill_sqlite", Keep::TOGETHER}, {"archive_fill_sqlite_each", Keep::EACH}})
        BenchCompare(
            name, 3, [&, keep = keep] { FillArchive(folder, content, keep); },
            [&, keep = keep] { FillSqlite(folder, content, keep); });
}
