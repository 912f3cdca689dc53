/*
 * Checks that a failing process still writes a complete report, whichever thread fails and however
 * it does so. Most tests fork a child, which sets up the error handling, calls one function to
 * choose the thread and lets another cause the fault there. The parent waits for the exit code and
 * then examines the log, the dump and a file written by the last exit step, all in a temporary
 * folder. Other tests cover deadlock reports, threads that do not end, and the limit of the report
 * text.
 */
#include "base/os/exe/error.h"
#include "base/os/exe/crashreport.h"
#include "base/os/exe/dnslookup.h"
#include "base/os/exe/exethread.h"
#include "base/os/exe/exetimer.h"
#include "base/os/exe/ops.h"
#include "base/os/system/appinfo.h"
#include "base/os/system/sysinfo.h"
#include "base/rtl/log.h"
#include "host/system/file.h"
#include "host/system/process.h"
#include "testlib/path.h"
#include "testlib/screen.h"
#include "testlib/test.h"
#include <algorithm>
#include <csignal>
#include <cstdlib>
#include <fcntl.h>
#include <sys/wait.h>
#include <thread>
#include <unistd.h>

// --- faults ---

// Disables the sanitizers, which would report these faults first.
#define UNCHECKED __attribute__((noinline, no_sanitize("address", "undefined", "thread")))

static void FailAssert() { ASSERT(1 + 1 == 3); }
// Reads the absolute address 16, hence the address 0000000000000010 in the expected message.
// Assembly keeps the compiler from removing the access or treating it as undefined.
UNCHECKED static void FailRead() {
    u32 value;
    asm volatile("movl 16, %0" : "=r"(value));
}
UNCHECKED static void FailWrite() { asm volatile("movl $1, 16" : : : "memory"); }

// Never ends, since the byte passed down is always 0. The addition after the call prevents a tail
// call, which would reuse the frame, and the volatile array makes each frame at least 1000 bytes
// large.
UNCHECKED static u32 FailStack(volatile u8 * above) {
    volatile u8 space[1000];
    space[0] = above[0];
    return space[0] ? 0 : FailStack(space) + space[0];
}
static void FailDeep() {
    u8 start = 0;
    FailStack(&start);
}

// The C library's own heap functions, which the sanitizer does not replace.
extern "C" void * __libc_malloc(usize bytes);
extern "C" void __libc_free(void * block);

// Freeing a block twice makes the C library abort the process. The pointer is volatile so that the
// compiler does not see that both calls get the same block.
static void FailHeap() {
    void * const volatile block = __libc_malloc(5000);
    __libc_free(block);
    __libc_free(block);
}

// The fault usually occurs while this thread holds the lock that the address sanitizer needs to end the process.
static void FailInLock() {
    // The other thread sends the signal after a short delay, while this one is busy in the loop
    // below. It is detached because this function never returns to join it.
    std::thread([thread = pthread_self()] {
        HostSleep(20);
        pthread_kill(thread, SIGSEGV);
    }).detach();
    for (pthread_attr_t attributes;; pthread_attr_destroy(&attributes))
        pthread_getattr_np(pthread_self(), &attributes);
}

static void FailInstruction() { asm volatile("ud2"); }
// Either thread may be first, but only one report must be written.
static void FailTwice() {  // a second thread fails while the first one reports
    HostThreadCreate(
        [](void *) {
            FailRead();
            return 0u;
        },
        nullptr, "other");
    FailAssert();
}

// --- threads on which the faults occur ---

using FailProc = void (*)();
// Set in the child before any other thread needs it. The callbacks below cannot capture anything,
// as they are passed as plain function pointers, so they find the fault here.
static FailProc s_fail;
static int s_savedFile;  // the last step of the report writes to this file

// Keeps the calling thread from returning to RunChild, which would end the process before the
// other thread has failed.
static void Wait() { HostSleep(600000); }

static void AwaitThreads(u32 minCount) {  // waits until this many threads are running
    ExeThreadInfo threads[8];
    for (u32 count = 0; count < minCount; HostSleep(1)) ExeThreadList(threads, ArrayLength(threads), &count);
}
static void OnMain() { s_fail(); }
// The inner thread inherits the signal mask and so starts with everything blocked. On Linux, a
// fault whose signal is blocked ends the process without calling a handler, unless the mask is
// changed first.
static void OnDriver() {  // a library's thread, with all signals blocked
    std::thread([] {
        sigset_t all;
        sigfillset(&all);
        pthread_sigmask(SIG_SETMASK, &all, nullptr);
        std::thread(s_fail).join();
    }).join();
}
// The fault occurs in an idle procedure, on the thread that runs the event loop.
static void OnPump() {
    ExeIdleProcAdd([](u32, u32) {
        s_fail();
        return 0u;
    });
    ExeRun();
}
// The callback of the file fails when the requested notification arrives, while this thread waits
// for it.
static void OnNotify() {
    u32 error;
    char16_t path[HOST_PATH_CHARS];
    OsGetDataFolder(path, HOST_PATH_CHARS);
    IoFile * const file = IoFileOpen((std::u16string(path) + u"\\file").c_str(),
                                     [](IoFile *, u32, IoFileRequest *, void **) { s_fail(); }, &error,
                                     IO_OPEN_WRITE, nullptr, nullptr, nullptr);
    IoWait(file, IoFileNotify(file, true, nullptr), EXE_FOREVER);
}
static void OnTimer() {
    ExeTimer * timer;
    ExeTimerCreate(
        &timer,
        [](void *) {
            s_fail();
            return 0;
        },
        0, nullptr, nullptr);
    Wait();
}
// No server is needed: the callback fails at its first call, whatever the connection attempt
// results in.
static void OnSocket() {
    u32 id;
    IoSocketConnect(
        &id, {NET_ADDR_IPV4, 1, 0xFFFFFFFF, {}},
        [](IoSocket *, u32, IoSocketBlock *, uptr *) {
            s_fail();
            return false;
        },
        0, nullptr, 0, 0, 0);
    Wait();
}
static void OnLookup() {
    u32 id;
    ExeLookupStart(
        &id, [](void *, const char16_t *, u32, const NetAddr *) { s_fail(); }, u"localhost", 1, nullptr);
    Wait();
}

// --- the tests ---

#if __has_feature(thread_sanitizer)
#define NEEDS_SIGNALS GTEST_SKIP() << "the thread sanitizer holds back signals to sleeping threads"
static constexpr FailProc FAIL_AGAIN = FailAssert;  // and signals to a thread that is handling one
#else
#define NEEDS_SIGNALS
static constexpr FailProc FAIL_AGAIN = FailRead;
#endif

struct ErrorReportTest : testing::Test {
    TestFolder folder;

    // Returns the child's exit code; -1: it did not end in time.
    int RunChild(FailProc runOnThread, FailProc fail) const {
        // The fault must end only a child process, not the test program.
        const pid_t child = fork();
        if (!child) {
            // Opened before the fault, so that the exit step only has to write.
            s_savedFile = open(folder.File("saved").c_str(), O_WRONLY | O_CREAT | O_TRUNC, 0600);
            OsSetDataFolder(ToProgramPath(folder.Path()).c_str());
            LogQueueOpen(0);
            LogMsg(LOG_NOTICE, "The last words");
            ErrorReportSection("Open files", "none\nat all");
            ErrorAddSection("Broken", [](char *, u32) {  // a fault in a section loses only this section
                FAIL_AGAIN();
                return 0u;
            });
            ErrorAddSection("Game Context",
                            [](char * dest, u32 bytes) { return StrPrintfA(dest, bytes, "Map %u", 7u); });
            // The first exit step fails itself; the one after it must run nevertheless.
            ErrorAddExitStep(FAIL_AGAIN);
            ErrorAddExitStep([] {
                EXPECT_EQ(write(s_savedFile, "saved", 5), 5);
                LogMsg(LOG_NOTICE, "Saved");
            });
            SystemInfoRecord system;
            OsGetSystemInfo(&system);
            ErrorInstall(system, nullptr);
            // A report has to end the process with code 1 and without running exit handlers. If
            // they ran, the code would be 3.
            std::atexit([] { HostProcessEnd(3); });
            s_fail = fail;
            runOnThread();
            // Reached only if the chosen function returns, that is, if the expected fault did not
            // end the process.
            _exit(2);
        }
        int status;
        // Polls instead of blocking, so that a child that hangs can be killed. The second waitpid
        // then removes the dead process.
        if (!TestUntil([&] { return waitpid(child, &status, WNOHANG) != 0; })) {
            kill(child, SIGKILL);
            waitpid(child, &status, 0);
            return -1;
        }
        // -2 means that a signal killed the child, so the fault was not handled.
        return WIFEXITED(status) ? WEXITSTATUS(status) : -2;
    }
    // Removes the log after reading it, so that the next child starts with a new one.
    std::string TakeLog() const {
        const std::vector<u8> log = TestReadFile(folder.File("Velloran.log"));
        unlink(folder.File("Velloran.log").c_str());
        return {log.begin(), log.end()};
    }
    static u32 Count(const std::string & text, const std::string & part) {
        u32 count = 0;
        for (usize at = text.find(part); at != text.npos; at = text.find(part, at + 1)) ++count;
        return count;
    }
    // Lets the debugger open the dump without interaction and print the threads and the top eight
    // frames of the selected one. Its error messages are part of the result, too.
    std::string RunDebugger() const {
        const std::string command =
            "lldb-19 -b -o 'thread list' -o 'bt 8' -c " + folder.File("Crash.dmp") + " 2>&1";
        std::string output;
        FILE * debugger = popen(command.c_str(), "r");
        for (int c; (c = fgetc(debugger)) != EOF;) output += static_cast<char>(c);
        pclose(debugger);
        return output;
    }
    void ExpectCompleteReport(FailProc runOnThread, FailProc fail, const char * message) const {
        EXPECT_EQ(RunChild(runOnThread, fail), 1);
        const std::string log = TakeLog();
        // Only at the start of a line, since the stack dump may contain the same text, left there by this test.
        EXPECT_EQ(Count("\n" + log, "\n*--> Crash <--*"), 1u);
        EXPECT_EQ(TestReadFile(folder.File("saved")).size(), 5u);
        // A minidump begins with the letters MDMP.
        EXPECT_EQ(TestReadFile(folder.File("Crash.dmp")).at(0), 'M');
        // Otherwise the next run could pass with the dump of this one.
        unlink(folder.File("Crash.dmp").c_str());
        usize at = 0;
        // Each part is searched from the place of the previous one, so their order is checked as
        // well. Line breaks within a section appear as spaces, which turns "none\nat all" into
        // "none at all".
        for (const char * part :
             {message, "App: Qv.exe", "*--> System <--*", "*--> Thread ", "*--> Code <--*",
              "*--> Trace <--*\r\nPc:", "*--> Stack <--*", "*--> Error Logs <--*", "(1) The last words\r\n",
              "*--> Open files <--*\r\nnone at all\r\n", "*--> Game Context <--*\r\nMap 7\r\n",
              "(1) Saved\r\n"}) {
            const usize next = log.find(part, at);
            EXPECT_NE(next, log.npos) << part << "\n" << log.substr(0, 200);
            // If a part is missing, the search position goes to the end of the log, and the parts
            // after it are reported as missing, too.
            at = std::min(next, log.size());
        }
    }
};

TEST_F(ErrorReportTest, EveryFaultOnEveryThreadWritesOneReport) {
    using Named = std::pair<FailProc, const char *>;
    const Named threads[] = {{OnMain, "main"},    {OnPump, "pump"},     {OnNotify, "notification"},
                             {OnTimer, "timer"},  {OnSocket, "socket"}, {OnLookup, "lookup"},
                             {OnDriver, "driver"}};
    const Named faults[] = {
        {FailAssert, "Assertion: 1 + 1 == 3\r\n"},
        {FailRead, "Memory at address 0000000000000010 could not be read\r\n"},
        {FailDeep, "Exception: c00000fd \r\n"},
        {FailHeap, "Exception: c0000374 \r\n"},
    };
    for (const auto & [runOnThread, name] : threads)
        for (const auto & [fail, message] : faults) {
            SCOPED_TRACE(std::string(name) + ", " + message);
            ExpectCompleteReport(runOnThread, fail, message);
        }
    ExpectCompleteReport(OnMain, FailWrite, "Memory at address 0000000000000010 could not be written\r\n");
    ExpectCompleteReport(OnDriver, FailInstruction, "Exception: c000001d \r\n");
    // Only the heading is expected here, because it is not certain which of the two faults is
    // reported.
    ExpectCompleteReport(OnMain, FailTwice, "*--> Crash <--*\r\n");
    ExpectCompleteReport(OnMain, FailInLock, "Exception: c0000005 \r\n");
}

TEST_F(ErrorReportTest, AppendsToEarlierReports) {
    // Two megabytes, so the new report must start exactly at offset 2097152 and the old text must
    // still be there.
    const std::string earlier(2 << 20, 'x');
    TestWriteFile(folder.File("Velloran.log"), earlier.data(), earlier.size());
    EXPECT_EQ(RunChild(OnMain, FailAssert), 1);
    EXPECT_EQ(TakeLog().find("*--> Crash <--*"), earlier.size());
}

// A section that waits for a lock does not prevent the others, and a last step that never ends is aborted.
TEST_F(ErrorReportTest, ContinuesAfterHangingSection) {
    NEEDS_SIGNALS;
    // Runs in the child and adds to the sections and steps from RunChild. The step that never ends
    // is added last, so the file is already written when the process is aborted.
    const auto hangs = [] {
        TestSetTimeoutFactor(3);
        ErrorAddSection("Stuck", [](char *, u32) {
            Wait();
            return 0u;
        });
        ErrorAddSection("Later", [](char * dest, u32 bytes) { return StrPrintfA(dest, bytes, "All here"); });
        ErrorAddExitStep(Wait);
        OnDriver();
    };
    EXPECT_EQ(RunChild(hangs, FailAssert), 1);
    EXPECT_EQ(Count(TakeLog(), "*--> Later <--*\r\nAll here\r\n"), 1u);
    EXPECT_EQ(TestReadFile(folder.File("Crash.dmp")).at(0), 'M');
    EXPECT_EQ(TestReadFile(folder.File("saved")).size(), 5u);
}

TEST_F(ErrorReportTest, DeadlockReportListsThreadsAndContinues) {
    NEEDS_SIGNALS;
    const auto deadlock = [] {
        ExeIoInit();
        AwaitThreads(3);  // the sleeping workers
        // The second report shows that the first one left the threads and the process in working
        // order. Three workers in two reports give the six entries expected below.
        for (u32 i = 0; i < 2; ++i) ErrorDeadlockReport();
        ExeOpsGet().destroy(EXE_FOREVER);  // the threads still respond
        _exit(0);
    };
    EXPECT_EQ(RunChild(deadlock, nullptr), 0);
    const std::string log = TakeLog();
    EXPECT_EQ(Count(log, "*--> Crash <--*\r\nCheck Deadlock\r\n"), 2u);
    EXPECT_EQ(Count(log, "*--> W9xWorkerThread "), 6u);
    EXPECT_EQ(Count(log, "*--> Trace <--*\r\nPc:"), 6u);
}

// The hotkey works even if the window's thread processes no messages.
TEST_F(ErrorReportTest, HotkeyCreatesDeadlockReport) {
    NEEDS_SIGNALS;
    const TestScreen screen;
    ASSERT_TRUE(screen.IsRunning());
    OsSetDataFolder(ToProgramPath(folder.Path()).c_str());
    ErrorInstall({}, nullptr);
    ExeIoInit();
    // Unlike the other tests, this one reports on the test process itself. The window is created
    // on this thread, which handles no messages while it waits for the log.
    ExeWatchdogStart(WATCHDOG_HOTKEY, 0);
    const HWindow window = HostWindowCreate(
        {u"Frozen", HOST_WINDOW_FRAMED, {0, 0, 300, 200}, true, true, HostWindowDefaultProc, nullptr});
    screen.WaitForActiveWindow("Frozen");
    screen.RunXdotool("keydown ctrl keydown alt keydown shift keydown d keydown l");
    while (access(folder.File("Velloran.log").c_str(), F_OK)) HostSleep(10);
    ExeIoShutdown();
    EXPECT_GE(Count(TakeLog(), "*--> W9xWorkerThread "), 1u);
    HostWindowDestroy(window);
}

TEST_F(ErrorReportTest, SkipsBreakpointWithoutDebugger) {
    const auto breakpoints = [] {
        // Execution must continue behind each breakpoint until the exit with code 0, and no log
        // may be written.
        asm volatile("int3; nop; int3; int3");  // the second one resembles the end of a function
        _exit(0);
    };
    EXPECT_EQ(RunChild(breakpoints, nullptr), 0);
    EXPECT_EQ(TakeLog(), "");
}

// Process exit does not wait forever.
TEST_F(ErrorReportTest, ReportsThreadStillRunningAtExit) {
    NEEDS_SIGNALS;
    const auto stay = [] {
        ThreadCreate(
            [](void *) {
                Wait();
                return 0u;
            },
            nullptr, u"Stubborn");
        // The thread must be running before the shutdown begins, or there would be nothing to wait
        // for.
        AwaitThreads(1);
        ExeOps ops = ExeOpsGet();
        // Replaces only the sleep function of the current set, so that the shutdown's waiting
        // takes no real time.
        ops.sleep = [](u32) {};  // ten seconds pass at once
        ExeOpsSet(&ops);
        ExeIoShutdown();
        CrashReport * const report = CrashReportCreate();
        CrashWriteLog(report);
        // The result of the text search reaches the parent as the exit code: 0 if the message is
        // in the report, otherwise 3.
        _exit(StrStrA(report->text, "Deadlock on shutdown") ? 0 : 3);
    };
    EXPECT_EQ(RunChild(stay, nullptr), 0);
    EXPECT_EQ(Count(TakeLog(), "*--> StubbornThread "), 1u);
}

TEST(CrashReport, TruncatesLongText) {
    CrashReport * const report = CrashReportCreate();
    const std::string text(600000, 'x');
    // A single line break becomes a space, both in the format and in the inserted text, while CR
    // LF is kept.
    CrashPrint(report, "a\nb\r\nc\n%s", "\nd");
    EXPECT_STREQ(report->text, "a b\r\nc  d");
    CrashAppend(report, text.data(), 400000);
    // Only part of this fits. After the 9 characters above and 400000 more, 524288 - 400009 =
    // 124279 remain, and the calls that follow add nothing.
    CrashAppend(report, text.data(), 600000);
    CrashPrint(report, "more %s", text.c_str());
    CrashAppendPrintable(report, reinterpret_cast<const u8 *>(text.data()), 16);
    EXPECT_EQ(report->usedBytes, 524288u);
    // The text stays terminated even when full, so the buffer needs one byte more than the limit.
    EXPECT_EQ(StrLenA(report->text), 524288u);
    CrashReportDestroy(report);
}

TEST_F(ErrorReportTest, DebuggerOpensDump) {
    NEEDS_SIGNALS;
    // These threads block all signals and therefore cannot answer if the report asks them for
    // their state. It must be completed without them.
    const auto amongDeafThreads = [] {  // like the threads of graphics drivers
        for (u32 i = 0; i < 40; ++i)
            std::thread([] {
                sigset_t all;
                sigfillset(&all);
                pthread_sigmask(SIG_BLOCK, &all, nullptr);
                Wait();
            }).detach();
        // Gives the threads time to block their signals before the fault occurs.
        HostSleep(50);
        OnTimer();
    };
    ASSERT_EQ(RunChild(amongDeafThreads, FailWrite), 1);
    const std::string output = RunDebugger();
    EXPECT_GE(Count(output, "thread #"), 3u) << output;  // the failed thread, the main thread, workers
    EXPECT_NE(output.find("FailWrite"), output.npos) << output;
}

// The call stack must show which functions have caused the overflow.
TEST_F(ErrorReportTest, DebuggerShowsStackOverflow) {
    NEEDS_SIGNALS;
    // The main thread and a timer thread have different stacks, and the overflow must be handled
    // on both.
    for (const FailProc runOnThread : {OnMain, OnTimer}) {
        ASSERT_EQ(RunChild(runOnThread, FailDeep), 1);
        const std::string output = RunDebugger();
        // The debugger prints eight frames, and each of them must belong to the recursion rather
        // than to the error handling.
        EXPECT_GE(Count(output, "FailStack"), 8u) << output;
    }
}
