/*
 * Exercises asynchronous file requests, the translation of host errors, idle procedures, worker
 * threads and the timer thread. The fixture FileIoTest opens files in a test folder; a test posts
 * requests, keeps their ids and passes them to IoWait to learn when they are done. Callbacks may
 * run on other threads, so many report through atomics, which are static or reached through a user
 * pointer because these lambdas capture nothing. Two tests fork a child, since they change limits
 * or mounts that must not reach the test process, and return the verdict as its exit code.
 */
#include "base/os/exe/fileio.h"
#include "base/os/exe/error.h"
#include "base/os/exe/exethread.h"
#include "base/os/exe/exetimer.h"
#include "base/os/exe/ops.h"
#include "base/os/exe/worker.h"
#include "base/os/system/sysinfo.h"
#include "base/rtl/log.h"
#include "base/rtl/mem.h"
#include "host/system/file.h"
#include "testlib/path.h"
#include "testlib/test.h"
#include <algorithm>
#include <csignal>
#include <cstring>
#include <sched.h>
#include <sys/mount.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <thread>
#include <unistd.h>

// Fills the callback parameter in tests that learn the outcome from IoWait or the open itself.
static void Ignore(IoFile *, u32, IoFileRequest *, void **) {}

struct FileIoTest : testing::Test {
    TestFolder folder;

    std::u16string Path(const char * name) const { return ToProgramPath(folder.File(name)); }
    IoFile * Open(const char * name, u32 flags, u32 * error, IoFileNotifyProc proc = Ignore,
                  void * user = nullptr) {
        // The converted path is a temporary that lives until this call returns. A callback that
        // needs the path later must have its own string, as Turn has below.
        return IoFileOpen(Path(name).c_str(), proc, error, flags, user, nullptr, nullptr);
    }
    IoFile * Open(const char * name) {
        u32 error;
        IoFile * const file = Open(name, IO_OPEN_WRITE, &error);
        // EXPECT_TRUE records a failure but does not end the test, so a caller can still receive
        // null.
        EXPECT_TRUE(file);
        return file;
    }
};

TEST_F(FileIoTest, OpenReportsWhyFileIsMissingOrReadOnly) {
    TestWriteFile(folder.File("there"), "1234", 4);
    TestWriteFile(folder.File("read-only"), "1234", 4);
    // The mode changes after the content is written, because the other order would deny the write
    // to an ordinary user.
    chmod(folder.File("read-only").c_str(), 0444);
    mkfifo(folder.File("pipe").c_str(), 0644);
    // The comma operator creates the file before it is opened. This handle lets others read but
    // not write, and it must stay open until the cases are done: "read elsewhere" gets its sharing
    // errors from it.
    HostFile * const reader =
        (TestWriteFile(folder.File("read elsewhere"), "", 0),
         HostFileOpen(Path("read elsewhere").c_str(), HOST_FILE_READ | HOST_FILE_SHARE_READ));
    // Success and error are separate columns because an open can succeed and still report an
    // error: "read-only" with flags 0 opens, yet gives IO_ERROR_ACCESS to tell that writing would
    // be denied.
    struct {
        const char * name;
        u32 flags;
        bool opens;
        u32 error;
    } const cases[] = {
        {"there", 0, true, IO_SUCCESS},
        {"there", IO_OPEN_SHARED_READ, true, IO_ERROR_SHARING},
        {"missing", 0, false, IO_ERROR_NOT_FOUND},
        {"missing", IO_OPEN_WRITE | IO_OPEN_EXISTING, false, IO_ERROR_NOT_FOUND},
        {"missing", IO_OPEN_WRITE, true, IO_SUCCESS},
        {"no/folder", IO_OPEN_WRITE, false, IO_ERROR_BAD_PATH},
        {"read-only", 0, true, IO_ERROR_ACCESS},
        {"read-only", IO_OPEN_WRITE, false, IO_ERROR_ACCESS},
        {"read elsewhere", 0, true, IO_ERROR_SHARING},
        {"read elsewhere", IO_OPEN_WRITE, false, IO_ERROR_SHARING},
        {"pipe", 0, false, IO_ERROR_NOT_FOUND},
    };
    for (const auto & test : cases) {
        // Preset, so that the comparison below reads a known value even if the open leaves it
        // unset.
        u32 error = 99;
        IoFile * const file = Open(test.name, test.flags, &error);
        EXPECT_EQ(file != nullptr, test.opens) << test.name << test.flags;
        EXPECT_EQ(error, test.error) << test.name << test.flags;
        if (file) IoFileClose(file);
    }
    HostFileClose(reader);
    u32 error;
    // Contradictory flags count as a mistake of the caller: they trigger an assertion instead of
    // an error code.
    EXPECT_ASSERT(Open("there", IO_OPEN_WRITE | IO_OPEN_SHARED_READ, &error));
    // One path lacks a drive, one contains a parent step, and one lacks the backslash after the
    // drive.
    for (const char16_t * path :
         {u"file", u"C:\\folder\\..\\file", u"C:folder"})  // not normalized full paths
        EXPECT_ASSERT(IoFileOpen(path, Ignore, &error, 0, nullptr, nullptr, nullptr));
}

TEST(ExeErrorFromWin32, LogsOnlyUnknownErrors) {
    static u32 s_lines;
    // Several host errors share a result: 53 and 87 both become 3, but 53 is a known error and
    // logs nothing, while 87 falls into the default and logs one line.
    struct {
        u32 error;
        u32 result;
        u32 lines;
    } const cases[] = {{0, 0, 0},   {2, 2, 0},    {3, 3, 0},    {53, 3, 0},   {67, 3, 0},
                       {123, 3, 0}, {1231, 3, 0}, {1232, 3, 0}, {1351, 3, 0}, {5, 4, 0},
                       {80, 4, 0},  {183, 4, 0},  {32, 5, 0},   {87, 3, 1}};
    const auto handler = [](u32, const char16_t *) { ++s_lines; };
    // The lambda has a name so that the same handler can be removed at the end. Left installed, it
    // would go on counting the log lines of later tests.
    LogAddHandler(handler);
    for (const auto & test : cases) {
        s_lines = 0;
        HostSetError(test.error);
        EXPECT_EQ(ExeErrorFromWin32(), test.result) << test.error;
        EXPECT_EQ(s_lines, test.lines) << test.error;
    }
    LogRemoveHandler(handler);
}

// Eight threads post requests to three files. Each request is completed once, in the order of its file, even if the
// waiting thread performs it itself.
TEST_F(FileIoTest, ConcurrentRequestsCompleteOnceInOrder) {
    static constexpr u32 THREADS = 8;
    static constexpr u32 FILES = 3;
#if defined(__has_feature) && __has_feature(thread_sanitizer)
    static constexpr u32 REQUESTS = 20000;  // for each thread
#else
    static constexpr u32 REQUESTS = 125000;
#endif
    struct Answers {
        std::atomic<u32> count;
        std::atomic<u32> lastId;  // atomic, but only ever touched by one notification at a time
        std::atomic<u32> wrong;
    };
    // One mark for each request, 8 * 125000 = 1000000 in the larger setting. Static storage starts
    // at zero and keeps this array off the stack.
    static std::atomic<u8> s_answered[THREADS][REQUESTS];
    // Each read has a target byte of its own, so reads that run at the same time do not write to
    // the same memory.
    static u8 s_read[THREADS][REQUESTS];
    Answers answers[FILES] = {};
    IoFile * files[FILES];
    const auto notify = [](IoFile *, u32, IoFileRequest * request, void ** fileUser) {
        Answers * const answer = static_cast<Answers *>(*fileUser);
        std::atomic<u8> * mark = static_cast<std::atomic<u8> *>(request->userData);
        // Adds 1 if the id does not exceed the last one of this file, or if the request was
        // answered before. After id 9, a request with id 7 gives 7 <= 9 and counts as wrong. The
        // || then skips the exchange, so the mark stays 0 and the check after the wait fails too.
        // As lastId starts at 0, ids must be above 0.
        answer->wrong += request->id <= answer->lastId || mark->exchange(1);
        answer->lastId = request->id;
        ++answer->count;
    };
    for (u32 i = 0; i < FILES; ++i) {
        u32 error;
        files[i] = Open(std::to_string(i).c_str(), IO_OPEN_WRITE, &error, notify, &answers[i]);
        ASSERT_TRUE(files[i]);
    }
    std::vector<std::thread> threads;
    for (u32 thread = 0; thread < THREADS; ++thread)
        threads.emplace_back([&, thread] {
            // A generator for each thread avoids a data race, and the thread number gives each one
            // a different sequence.
            TestRandom random(TestSeed() + thread);
            for (u32 i = 0; i < REQUESTS; ++i) {
                IoFile * const file = files[random.Below(FILES)];
                void * const user = &s_answered[thread][i];
                // Of 16 values, 0 writes, 1 to 7 read, and 8 to 15 post a plain notification, so
                // about half of the requests do no file access.
                const u32 kind = random.Below(16);
                const u32 id = kind == 0  ? IoFileWrite(file, "x", random.Below(100), 1, IO_NOTIFY, user)
                               : kind < 8 ? IoFileRead(file, &s_read[thread][i], 0, 1, IO_NOTIFY, user)
                                          : IoFileNotify(file, true, user);
                // Frequent waiting keeps the queues short, so that the own request is often the next one.
                if (!random.OneIn(i % 5000 < 100 ? 2 : 500)) continue;
                // Half of the waits have no limit. The others give up after 0 or 1 ms and are
                // repeated, which also tests that a wait that timed out does not disturb the
                // request.
                while (!IoWait(file, id, random.OneIn(2) ? EXE_FOREVER : random.Below(2))) {
                }
                // A successful wait promises that the notification has already run, not just that
                // the data was transferred.
                EXPECT_EQ(s_answered[thread][i], 1u);
            }
        });
    for (std::thread & thread : threads) thread.join();
    u32 answered = 0;
    for (u32 i = 0; i < FILES; ++i) {
        // Waits behind the last request of the file before its counters are read. This request
        // passes false to get no notification: notify would count it and dereference its null user
        // data.
        EXPECT_TRUE(IoWait(files[i], IoFileNotify(files[i], false, nullptr), EXE_FOREVER));
        EXPECT_EQ(answers[i].wrong, 0u);
        answered += answers[i].count;
        IoFileClose(files[i]);
    }
    // A lost request makes the sum too small, and one answered twice makes it too large, even if
    // the marks missed it.
    EXPECT_EQ(answered, THREADS * REQUESTS);
}

// Reads run concurrently, but are never reordered with writes.
TEST_F(FileIoTest, RandomRequestsMatchBuffer) {
    static constexpr u32 BYTES = 20000;
    // Mirrors the file as if each request took effect the moment it was posted. The file may lag
    // behind, but a read must return what the model held when the read was posted.
    std::vector<u8> model;
    IoFile * const file = Open("random");
    TestRandom random;
    // Allocated singly, so that a pending read keeps its buffer address while the vector of reads
    // grows or loses elements.
    struct Read {
        std::vector<u8> expected;
        std::vector<u8> buffer;
        u32 id;
    };
    std::vector<std::unique_ptr<Read>> reads;
    // No step waits for its write, so the source bytes must outlive the step. They are kept until
    // the test ends.
    std::vector<std::unique_ptr<std::vector<u8>>> written;
    for (u32 step = 0; step < 3000; ++step) {
        // Ranges may pass the end of the file: the largest write starts at 19999 with 3000 bytes
        // and ends at 22999, beyond BYTES.
        const u32 offset = random.Below(BYTES);
        const u32 bytes = 1 + random.Below(3000);
        switch (random.Below(8)) {
        case 0: {
            const u32 size = random.Below(BYTES);
            // One time in four this flush already sets the size and the next one repeats it.
            // Otherwise the first leaves the size alone.
            IoFileFlush(file, false, random.OneIn(4) ? size : IO_FILE_DONT_TRUNCATE, nullptr);
            IoFileFlush(file, false, size, nullptr);
            // A larger size extends the file with zeros: going from 5000 to 8000 bytes, the bytes
            // 5000 to 7999 must read as 0.
            model.resize(size);
            break;
        }
        case 1:
        case 2:
        case 3: {
            written.push_back(std::make_unique<std::vector<u8>>(bytes));
            random.Fill(written.back()->data(), bytes);
            IoFileWrite(file, written.back()->data(), offset, bytes, 0, nullptr);
            // A write never shortens the file, and one behind its end leaves a gap of zeros. With
            // 100 bytes in the model, 50 bytes at offset 500 give a size of 550, with zeros from
            // 100 to 499.
            model.resize(std::max<usize>(model.size(), offset + bytes));
            std::copy(written.back()->begin(), written.back()->end(), model.begin() + offset);
            break;
        }
        default: {
            auto read = std::make_unique<Read>();
            read->expected.resize(bytes);  // zeros after the end of the file
            // The check keeps begin() + offset inside the model. With 1000 bytes in it, a read of
            // 300 at offset 900 copies 100 and expects 200 zeros.
            if (offset < model.size())
                std::copy_n(model.begin() + offset, std::min<usize>(bytes, model.size() - offset),
                            read->expected.begin());
            // Differs from the expected zeros, so a read that leaves the part behind the end of
            // the file untouched is noticed.
            read->buffer.assign(bytes, 0xCC);
            read->id = IoFileRead(file, read->buffer.data(), offset, bytes, 0, nullptr);
            reads.push_back(std::move(read));
        }
        }
        if (reads.empty() || !random.OneIn(3)) continue;
        // Picks a random pending read, so that waits also hit requests that are not the oldest.
        const auto read = reads.begin() + random.Below(static_cast<u32>(reads.size()));
        ASSERT_TRUE(IoWait(file, (*read)->id, EXE_FOREVER));
        ASSERT_EQ((*read)->buffer, (*read)->expected) << "step " << step;
        // Frees the buffer, which is allowed only because the wait has ended.
        reads.erase(read);
    }
    for (const auto & read : reads) {
        ASSERT_TRUE(IoWait(file, read->id, EXE_FOREVER));
        ASSERT_EQ(read->buffer, read->expected);
    }
    // A flush waits for all earlier requests, and no request continues after the file is closed.
    EXPECT_TRUE(IoWait(file, IoFileFlush(file, 0, IO_FILE_DONT_TRUNCATE, nullptr), EXE_FOREVER));
    model.resize(12345);
    // The size given here becomes the final one, whether that cuts or extends the file, as the
    // model was just resized.
    IoFileClose(file, 12345);
    EXPECT_EQ(TestReadFile(folder.File("random")), model);
}

// Lets one write fail in a child with a small file size limit, and checks that the next flush
// reports the failure and the flush after it does not.
TEST_F(FileIoTest, FlushReportsFailedWrite) {
    const pid_t child = fork();
    if (!child) {
        // The callback fills this through the file's user pointer. There is room for two flushes,
        // so no third one may ask for a notification.
        struct Results {
            u32 write;
            u32 flush[2];
            u32 flushes;
        } results = {};
        // The default action of this signal would kill the child. When it is ignored, a write
        // beyond the limit returns an error instead.
        signal(SIGXFSZ, SIG_IGN);
        const rlimit limit = {1000, 1000};
        setrlimit(RLIMIT_FSIZE, &limit);
        u32 error;
        IoFile * const file = Open(
            "small", IO_OPEN_WRITE, &error,
            [](IoFile *, u32 operation, IoFileRequest * request, void ** fileUser) {
                Results * const results = static_cast<Results *>(*fileUser);
                (operation == IO_FILE_FLUSH ? results->flush[results->flushes++] : results->write) =
                    request->result;
            },
            &results);
        const u8 data[100] = {};
        // Ends at 950 + 100 = 1050, but just 50 bytes fit below the limit of 1000. A partial write
        // must count as failed.
        IoFileWrite(file, data, 950, sizeof(data), IO_NOTIFY, nullptr);
        IoFileWrite(file, data, 0, sizeof(data), 0, nullptr);  // a later success does not hide it
        IoFileFlush(file, true, IO_FILE_DONT_TRUNCATE, nullptr);
        // The notifications of the write and of both flushes precede the end of this wait, so
        // results can be read without a lock.
        IoWait(file, IoFileFlush(file, true, IO_FILE_DONT_TRUNCATE, nullptr), EXE_FOREVER);
        // Leaves without running the destructors and exit handlers that the child inherited from
        // the test process.
        _exit(results.write && results.flush[0] && !results.flush[1] ? 0 : 1);
    }
    // Differs from 0, so the test also fails if waitpid does not deliver a status.
    int status = -1;
    waitpid(child, &status, 0);
    EXPECT_EQ(status, 0);
}

// Writes more than a tiny disk can hold, twice, and checks that both requests fail while the error
// is reported to the user once.
TEST_F(FileIoTest, FullDiskIsReportedOnce) {
    constexpr int NO_DISK = 77;  // mounting a small disk needs administrator rights
    const pid_t child = fork();
    if (!child) {
        // The child gets its own mount namespace. Marking the tree private keeps the new mount
        // from spreading back to the parent, and the 64 KiB tmpfs then covers the test folder.
        if (unshare(CLONE_NEWNS) || mount("none", "/", nullptr, MS_REC | MS_PRIVATE, nullptr) ||
            mount("none", folder.Path().c_str(), "tmpfs", 0, "size=64k"))
            _exit(NO_DISK);
        // 1048576 bytes against a disk of 65536, so neither write can fit.
        static const u8 s_data[1 << 20] = {};
        static std::atomic<u32> s_reports, s_failed;
        ErrorInstall({}, [](const ErrorLocation &, const char *, u32) { ++s_reports; });
        u32 error;
        IoFile * const file =
            Open("file", IO_OPEN_WRITE, &error, [](IoFile *, u32, IoFileRequest * request, void **) {
                s_failed += request->result != IO_SUCCESS;
            });
        for (u32 i = 0; i < 2; ++i) IoFileWrite(file, s_data, 0, sizeof(s_data), IO_NOTIFY, nullptr);
        // The marker request follows both writes, so the counters are final when the wait ends.
        IoWait(file, IoFileNotify(file, false, nullptr), EXE_FOREVER);
        _exit(s_reports == 1 && s_failed == 2 ? 0 : 1);
    }
    int status = -1;
    waitpid(child, &status, 0);
    if (WEXITSTATUS(status) == NO_DISK) GTEST_SKIP() << "no disk of its own";
    EXPECT_EQ(status, 0);
}

TEST_F(FileIoTest, FileClosedInNotificationCanReopen) {
    // The callback runs on another thread and captures nothing, so it gets the path and the
    // counters through the user data of the request.
    struct Turn {
        std::u16string path;
        std::atomic<u32> opened{0};
        std::atomic<bool> isOver{false};
    } turn;
    turn.path = Path("file");
    const IoFileNotifyProc reopen = [](IoFile * file, u32, IoFileRequest * request, void **) {
        Turn * const shared = static_cast<Turn *>(request->userData);
        u32 error;
        // Closes the file from within its own notification. The open that follows asks for write
        // access to the same path, and fails if the closed file still holds it.
        IoFileClose(file);
        IoFile * const again =
            IoFileOpen(shared->path.c_str(), Ignore, &error, IO_OPEN_WRITE, nullptr, nullptr, nullptr);
        shared->opened += again != nullptr;
        if (again) IoFileClose(again);
        // Must come last: the test thread starts the next turn, or leaves the function and
        // destroys turn, as soon as it sees this.
        shared->isOver = true;
    };
    for (u32 i = 0; i < 50; ++i) {
        u32 error;
        turn.isOver = false;
        // The callback closes this file, so the test does not keep the pointer.
        IoFileNotify(Open("file", IO_OPEN_WRITE, &error, reopen), true, &turn);
        while (!turn.isOver) HostSleep(0);
    }
    EXPECT_EQ(turn.opened, 50u);
}

// ExeRun returns, no matter how ExeQuit coincides with the opening of a file.
TEST_F(FileIoTest, QuitIsNeverLost) {
    for (u32 i = 0; i < 100; ++i) {
        ExeIoInit();
        std::thread opener([&] { IoFileClose(Open("file")); });
        std::thread quitter(ExeQuit);
        ExeRun();
        opener.join();
        quitter.join();
        // Ends the library for this round. Both threads are joined first, so neither can still be
        // using it.
        ExeOpsGet().destroy(EXE_FOREVER);
    }
}

TEST_F(FileIoTest, BusyIdleProcedureDoesNotBlockFiles) {
    static std::atomic<u32> s_passes;
    static std::atomic<u32> s_inside;
    static std::atomic<u32> s_together;
    const ExeIdleProc busy = [](u32, u32) {
        // The first to enter sees 0 and adds nothing. A second one that enters meanwhile sees 1
        // and adds 1, so any overlap leaves s_together above 0.
        s_together += s_inside++ != 0;
        ++s_passes;
        --s_inside;
        return 0u;
    };
    // Added twice, so that two passes could overlap if nothing kept them apart. It must also be
    // removed twice.
    ExeIdleProcAdd(busy);
    ExeIdleProcAdd(busy);
    IoFile * const file = Open("file");
    while (s_passes < 1000) EXPECT_TRUE(IoWait(file, IoFileNotify(file, false, nullptr), EXE_FOREVER));
    ExeIdleProcRemove(busy);
    ExeIdleProcRemove(busy);
    IoFileClose(file);
    EXPECT_EQ(s_together, 0u);
}

// Otherwise a program whose first context is created at the wrong moment would never start.
TEST(Workers, WakeDuringIdlePassStartsAnother) {
    static std::atomic<u32> s_work;
    static std::atomic<u32> s_seenWork;
    static std::atomic<bool> s_hasReadWork;
    static std::atomic<bool> s_mayEnd;
    const ExeIdleProc proc = [](u32, u32) {
        // The value is read before s_hasReadWork is set, so the test changes s_work when this pass
        // can no longer notice it.
        const u32 work = s_work;
        s_hasReadWork = true;
        while (!s_mayEnd) HostSleep(1);
        s_seenWork = work;
        // Asks for no further pass, which leaves the wake as the reason for the second one.
        return IDLE_NEVER;
    };
    ExeIdleProcAdd(proc);
    while (!s_hasReadWork) HostSleep(1);
    // Set before the wake, so that the pass it causes finds the new value.
    s_work = 1;
    WorkerWake();
    HostSleep(50);  // the woken worker finds that an idle pass is running, and sleeps again
    s_mayEnd = true;
    // The first pass stores the 0 it read earlier. Thus s_seenWork becomes 1 only if another pass
    // follows.
    EXPECT_TRUE(TestUntil([] { return s_seenWork == 1; }));
    ExeIdleProcRemove(proc);
}

// If a worker is already awake when it is woken, its next sleep ends immediately. The other workers must still be
// woken: if the only one left runs the event loop, no thread would process file requests.
TEST_F(FileIoTest, LateWakeLeavesNoWorkerAsleep) {
    static constexpr u32 WORKERS = 3;
    static constexpr u32 TIMEOUT_MS = 240000;
    static std::atomic<bool> s_isInPass;
    static std::atomic<u32> s_arrived;
    const ExeIdleProc slow = [](u32, u32) {
        s_isInPass = true;
        HostSleep(5);
        return IDLE_NEVER;
    };
    // Holds its thread until all three callbacks have arrived, which takes three threads at once.
    // The limit is at least 2 * 240000 ms, twice that of the wait below, so a missing thread shows
    // as a timeout there.
    const IoFileNotifyProc meet = [](IoFile *, u32, IoFileRequest *, void **) {
        ++s_arrived;
        for (u32 ms = 0; ms < 2 * TIMEOUT_MS && s_arrived < WORKERS; ++ms) HostSleep(1);
    };
    for (u32 round = 0; round < 20; ++round) {
        s_isInPass = false;
        ExeIdleProcAdd(slow);
        while (!s_isInPass) HostSleep(0);
        // The procedure sleeps for 5 ms, so its worker is normally still in the pass when the next
        // line runs.
        ExeIdleProcRemove(slow);
        ExeOpsGet().destroy(EXE_FOREVER);  // wakes all workers, including the one in its idle pass
        ExeIoInit();
        HostSleep(2);

        s_arrived = 0;
        u32 ids[WORKERS];
        for (u32 i = 0; i < WORKERS; ++i) {
            u32 error;
            IoFile * const file = Open(std::to_string(i).c_str(), IO_OPEN_WRITE, &error, meet);
            ids[i] = IoFileNotify(file, true, nullptr);
            // Closing does not cancel the pending notification. The id stays valid, and is later
            // waited for without naming a file.
            IoFileClose(file);
        }
        for (const u32 id : ids) ASSERT_TRUE(IoWait(nullptr, id, TIMEOUT_MS)) << "round " << round;
    }
}

// A slow flush must not delay a wait for a write, nor the reads behind that write.
TEST(Workers, OnlyFlushWaitsForFlush) {
    struct Disk : WorkQueue {
        std::atomic<bool> isSlow{true}, isOver{false};
        std::atomic<u32> performed{0};
    } disk;
    // A slow item occupies its thread until the disk becomes fast, as a real flush would. Other
    // items finish at once.
    disk.perform = [](WorkQueue * queue, WorkItem * item) {
        auto * const self = static_cast<Disk *>(queue);
        while (item->isSlow && self->isSlow) HostSleep(1);
        ++self->performed;
    };
    disk.notify = [](WorkQueue *, WorkItem *) {};
    // The queue lives on the stack of the test, so there is nothing to free here.
    disk.destroy = [](WorkQueue * queue) { static_cast<Disk *>(queue)->isOver = true; };
    ExeIoInit();
    const auto post = [&](bool isShared, bool isSlow) {
        auto * const item = new (MemAlloc(sizeof(WorkItem))) WorkItem;
        item->isShared = isShared;
        item->isSlow = isSlow;
        return WorkPost(&disk, item);
    };
    // Posted in this order: a slow shared item that acts as the flush, an exclusive one as the
    // write, and a fast shared one as the read.
    post(true, true);
    post(false, false);
    post(true, false);
    // The write and the read are performed while the first flush is still stuck.
    EXPECT_TRUE(TestUntil([&] { return disk.performed == 2; }));
    const u32 second = post(true, true);
    // The second flush cannot end while the disk is slow, so the wait must time out.
    EXPECT_FALSE(WorkWait(second, 50));
    disk.isSlow = false;
    EXPECT_TRUE(WorkWait(second, 60000));
    WorkRelease(&disk);
    // Destruction may happen on another thread. Returning earlier would take the queue off the
    // stack while it is still in use.
    EXPECT_TRUE(TestUntil([&] { return disk.isOver.load(); }));
}

// Otherwise the shutdown would wait for workers that nobody stops.
TEST(Workers, ShutdownPreventsRestart) {
    // Waits until at most one thread is counted, so that its attempt to start the library falls
    // into the late part of the shutdown.
    const ExeThreadProc latecomer = [](void *) {
        while (ExeIoPerfGet(IOPERF_THREADS) > 1) HostSleep(1);
        ExeIoInit();
        return 0u;
    };
    ExeIoInit();
    HostThread * const thread = ThreadCreate(latecomer, nullptr, u"Latecomer");
    ExeIoShutdown();
    ExeThreadWaitAndClose(thread);
    // Had the late start succeeded, its new workers would be counted here.
    EXPECT_EQ(ExeIoPerfGet(IOPERF_THREADS), 0);
}

TEST(ExeTimerThread, DestroyWaitsForRunningProcedure) {
    struct State {
        std::atomic<u32> runs{0};
        std::atomic<bool> isInside{false};
        ExeTimer * timer;
    } state;
    // Stays inside for 1 ms, which makes it likely that the destruction below meets a running
    // procedure.
    const ExeTimerProc proc = [](void * param) {
        State * const shared = static_cast<State *>(param);
        shared->isInside = true;
        ++shared->runs;
        HostSleep(1);
        shared->isInside = false;
        return 0;
    };
    ExeTimerCreate(&state.timer, proc, 3'600'000, &state, nullptr);
    HostSleep(20);  // the timer thread now sleeps for that hour
    // Must wake the sleeping thread. If the new time were noticed only after the old one had
    // passed, the next loop would last an hour.
    ExeTimerSet(state.timer, 1);
    while (state.runs < 5) HostSleep(0);
    ExeTimerDestroy(state.timer, TIMER_WAIT);
    // If the destruction did not wait, the flag could still be true here, and the procedure would
    // use state after the test.
    EXPECT_FALSE(state.isInside);
    const u32 runs = state.runs;
    HostSleep(5);
    // The count must stand still, as a destroyed timer may not start another run.
    EXPECT_EQ(state.runs, runs);
    ExeIoShutdown();  // the thread ends, and is restarted with the next timer
    EXPECT_EQ(ExeIoPerfGet(IOPERF_THREADS), 0);
    // A timer that destroys itself must not wait for itself.
    ExeTimerCreate(
        &state.timer,
        [](void * param) {
            ExeTimerDestroy(static_cast<State *>(param)->timer, TIMER_WAIT);
            // Reached only when the destruction has returned. The test waits for this 0, as runs
            // is still at least 5 from the first timer.
            static_cast<State *>(param)->runs = 0;
            return 0;
        },
        10, &state, nullptr);
    while (state.runs) HostSleep(0);
}
