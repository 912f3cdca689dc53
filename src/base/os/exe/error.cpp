#include "base/os/exe/error.h"
#include "base/os/exe/crashreport.h"
#include "base/os/exe/ops.h"
#include "base/os/system/appinfo.h"
#include "base/os/system/lock.h"
#include "base/os/system/path.h"
#include "base/rtl/array.h"
#include "base/rtl/log.h"
#include "host/crash/minidump.h"
#include "host/system/process.h"
#include "host/system/thread.h"
#include <atomic>

static constexpr u32 ERROR_PROCS = 32;
// However the rest of the process stands, this is its end.
static constexpr u32 LAST_DEADLINE_MS = 4300;
static constexpr u32 LAST_MOMENT_MS = 400;
// For a step that only reads, but behind a lock that a failed thread may hold for good.
static constexpr u32 LOOK_PATIENCE_MS = 1000;

struct ErrorSection {
    const char * title;
    ErrorSectionProc proc;
};

static CritSect s_lock;           // over the rest; a reporter only tries to enter
static TArray<char> s_fixedText;  // sections as they stand in the report
static ErrorSection s_sections[ERROR_PROCS];
static u32 s_sectionCount;
static ErrorExitProc s_exitSteps[ERROR_PROCS];
static u32 s_exitStepCount;
static ErrorSendProc s_send;
static std::atomic<u32> s_failedThread;  // the first one that fails; 0: all is well
static CrashReport s_report;  // its place is taken early: the failure may be that no memory is left
static std::atomic<bool> s_isSaved;

// --- what others add ---

void ErrorReportSection(const char * title, const char * text) {
    CritSectGuard guard(&s_lock);
    StrArrayPrintfA(&s_fixedText, "*--> %s <--*\r\n%s\r\n", title, text);
}

void ErrorAddSection(const char * title, ErrorSectionProc proc) {
    CritSectGuard guard(&s_lock);
    ASSERT(s_sectionCount < ERROR_PROCS);
    s_sections[s_sectionCount++] = {title, proc};
}

void ErrorAddExitStep(ErrorExitProc proc) {
    CritSectGuard guard(&s_lock);
    ASSERT(s_exitStepCount < ERROR_PROCS);
    s_exitSteps[s_exitStepCount++] = proc;
}

// --- the end ---

struct Failure {              // the first one of the process
    const HostFault * fault;  // null: an assertion
    const HostCpuState * state;
    ErrorLocation place;
};
static Failure s_failure;
static bool s_isLogStuck;
static LogReader * s_lastLines;  // what is logged after the report

static void WriteSystem(u32) { CrashWriteSystem(&s_report); }

static void WriteThread(u32) {
    const bool withMemory = !s_failure.fault || s_failure.fault->code != HOST_FAULT_STACK_OVERFLOW;
    CrashWriteThread(&s_report, u"", HostThreadCurrentId(), *s_failure.state, withMemory);
}

static void WriteLog(u32) {
    s_isLogStuck = true;  // unless this step comes to its end
    CrashWriteLog(&s_report);
    s_isLogStuck = false;
}

static void WriteFixedSections(u32) {
    if (!CritSectTryEnter(&s_lock)) return;
    if (!s_fixedText.IsEmpty()) CrashAppend(&s_report, s_fixedText.Data(), StrLenA(s_fixedText.Data()));
    CritSectLeave(&s_lock);
}

static void WriteSection(u32 index) {
    const ErrorSection & section = s_sections[index];
    CrashPrint(&s_report, "*--> %s <--*\r\n", section.title);
    CrashExtend(&s_report,
                section.proc(s_report.text + s_report.used, CrashReport::CAPACITY + 1 - s_report.used));
    CrashPrint(&s_report, "\r\n");
}

static void SaveReport(u32 = 0) {
    if (!s_isSaved.exchange(true)) CrashReportSave(&s_report);
}

static void ShowReport(u32) {
    ExeHideTopmostPopup();
    if (s_send) s_send(s_failure.place, s_report.text, s_report.used);
}

static void WriteDump(u32) {
    char16_t folder[MAX_PATH];
    OsGetDataFolder(folder, MAX_PATH);
    const HostCrashFile file = HostCrashFileOpen(folder, "Crash.dmp", false);
    if (file == HostCrashFile::NONE) return;
    HostMinidumpWrite(file, s_failure.fault, *s_failure.state);
    HostCrashFileClose(file);
}

static void WatchLastLines(u32) {
    if (!s_isLogStuck) s_lastLines = LogQueueOpen(0);
}

static void TakeExitStep(u32 index) { s_exitSteps[index](); }

static void SaveLastLines(u32) {
    if (!s_lastLines) return;
    s_report.used = 0;
    CrashWriteLines(&s_report, s_lastLines);
    CrashReportSave(&s_report);
}

// The way to the end. A step that fails, or outlasts its patience, is left out: the thread comes back to GoOn,
// and takes the next one.
struct Step {
    void (*take)(u32 index);
    u32 index;       // of the section or the exit step
    u32 patienceMs;  // 0: as long as the process has
};
static constexpr u32 FIXED_STEPS = 9;
static Step s_steps[FIXED_STEPS + 2 * ERROR_PROCS];
static u32 s_stepCount;
static u32 s_nextStep;

static void Plan(void (*take)(u32), u32 patienceMs = 0, u32 index = 0) {
    s_steps[s_stepCount++] = {take, index, patienceMs};
}

static void PlanReport() {
    Plan(WriteSystem);
    Plan(WriteThread);
    Plan(WriteLog, LOOK_PATIENCE_MS);
    Plan(WriteFixedSections);
    for (u32 i = 0; i < s_sectionCount; ++i) Plan(WriteSection, LOOK_PATIENCE_MS, i);
    Plan(SaveReport);
    Plan(ShowReport);
    Plan(WriteDump);
}

// These come last: they may meet a damaged heap.
static void PlanExit() {
    Plan(WatchLastLines, LOOK_PATIENCE_MS);
    for (u32 i = 0; i < s_exitStepCount; ++i) Plan(TakeExitStep, 0, i);
    Plan(SaveLastLines);
}

[[noreturn]] HOST_WITHOUT_ASAN static void GoOn() {
    while (s_nextStep < s_stepCount) {
        const Step & step = s_steps[s_nextStep];
        HostAlarmSet(step.patienceMs, GoOn);
        ++s_nextStep;
        step.take(step.index);
    }
    HostProcessEnd(1);
}

HOST_WITHOUT_ASAN static void EndProcess() { HostProcessEnd(1); }

HOST_WITHOUT_ASAN static void EndNow() {  // with what the report holds so far
    HostDeadlineSet(LAST_MOMENT_MS, EndProcess);
    if (s_report.used) SaveReport();
    HostProcessEnd(1);
}

// The first thread that fails goes through, another one stops here.
HOST_WITHOUT_ASAN static void EnterOnce() {
    const u32 self = HostThreadCurrentId();
    u32 none = 0;
    HostDefer(nullptr, nullptr);  // the report waits now and then, and nothing else may run any more
    if (s_failedThread.compare_exchange_strong(none, self)) {
        HostDeadlineSet(LAST_DEADLINE_MS, EndNow);
        return;
    }
    if (none == self) GoOn();
    for (;;) HostSleep(HOST_INFINITE);
}

static void BeginReport(const Failure & failure) {
    EnterOnce();
    s_failure = failure;
    PlanReport();
    PlanExit();
    CrashPrint(&s_report, "*--> %s <--*\r\n", "Crash");
}

HOST_WITHOUT_ASAN void ErrorAssert(const char * expression, const char * file, u32 line) {
    HostCpuStorage storage;
    HostCpuState state;
    HostCpuStateGet(&state, &storage);
    const ErrorLocation place = {"Assertion", file ? file : __FILE__, line};
    BeginReport({nullptr, &state, place});
    CrashPrint(&s_report, "%s: %s\r\n%s(%d)\r\n", place.title, expression, place.file, line);
    GoOn();
}

// One that is all there is of a routine was called on purpose, and is for whoever guards the caller.
ErrorFilterResult ErrorSkipBreakpoint(const HostFault & fault, const HostCpuState & state) {
    static constexpr u8 RETURN = 0xC3;
    static constexpr u8 BREAKPOINT = 0xCC;
    u8 next = 0;
    if (fault.code != HOST_FAULT_BREAKPOINT) return ERROR_NOT_OURS;
    HostMemoryRead(reinterpret_cast<const void *>(state.registers[HOST_REG_IP]), &next, sizeof(next));
    return next == RETURN || next == BREAKPOINT ? ERROR_NOT_OURS : ERROR_GO_ON;
}

HOST_WITHOUT_ASAN ErrorFilterResult ErrorExceptionFilter(const HostFault & fault,
                                                         const HostCpuState & state) {
    if (fault.code == HOST_FAULT_BREAKPOINT) return ERROR_GO_ON;
    const ErrorLocation place = {"Exception", __FILE__, __LINE__};
    BeginReport({&fault, &state, place});
    CrashPrint(&s_report, "%s: %08x %s\r\n", place.title, fault.code, "");
    if (fault.code == HOST_FAULT_ACCESS_VIOLATION)
        CrashPrint(&s_report, "Memory at address %p could not be %s\r\n",
                   reinterpret_cast<void *>(fault.address), fault.isWrite ? "written" : "read");
    GoOn();
}

static void OnFault(const HostFault & fault, const HostCpuState & state) {
    if (ErrorSkipBreakpoint(fault, state) != ERROR_GO_ON) ErrorExceptionFilter(fault, state);
}

void ErrorInstall(const SystemInfoRecord & system, ErrorSendProc send) {
    s_send = send;
    CrashReportPrepare(system);
    AssertSetHook(ErrorAssert);
    HostFaultSetHandler(OnFault);
}

void ErrorFatalText(const char * text) { AssertFail(text, nullptr, 0); }

void ErrorShowMessage(const char * title, const char * text) {
    if (s_send) s_send({title, nullptr, 0}, text, StrLenA(text));
}

void ErrorDeadlockReport() {
    if (s_failedThread) return;  // its deadline would take the place of the process's last one
    CrashReport * const report = CrashReportCreate();
    if (!report) return;
    CrashWriteDeadlock(report);
    CrashReportSave(report);
    CrashReportDestroy(report);
}
