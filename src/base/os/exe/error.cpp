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

static constexpr u32 MAX_PROCS = 32;
// The process ends after this time, whatever state it is in.
static constexpr u32 EXIT_DEADLINE_MS = 4300;
static constexpr u32 FINAL_SAVE_MS = 400;
// For steps that need a lock, which a failed thread may hold forever.
static constexpr u32 LOCKED_STEP_TIMEOUT_MS = 1000;

struct ErrorSection {
    const char * title;
    ErrorSectionProc proc;
};

static CritSect s_lock;           // guards the state below; crash reports only use CritSectTryEnter
static TArray<char> s_fixedText;  // formatted sections with constant text
static ErrorSection s_sections[MAX_PROCS];
static u32 s_sectionCount;
static ErrorExitProc s_exitSteps[MAX_PROCS];
static u32 s_exitStepCount;
static ErrorSendProc s_sendProc;
static std::atomic<u32> s_failedThreadId;  // the first thread that failed; 0: none
static CrashReport s_report;  // allocated statically, since the failure may be that memory has run out
static std::atomic<bool> s_isSaved;

// --- registration ---

void ErrorReportSection(const char * title, const char * text) {
    CritSectGuard guard(&s_lock);
    StrArrayPrintfA(&s_fixedText, "*--> %s <--*\r\n%s\r\n", title, text);
}

void ErrorAddSection(const char * title, ErrorSectionProc proc) {
    CritSectGuard guard(&s_lock);
    ASSERT(s_sectionCount < MAX_PROCS);
    s_sections[s_sectionCount++] = {title, proc};
}

void ErrorAddExitStep(ErrorExitProc proc) {
    CritSectGuard guard(&s_lock);
    ASSERT(s_exitStepCount < MAX_PROCS);
    s_exitSteps[s_exitStepCount++] = proc;
}

// --- crash handling ---

struct Failure {              // the first failure of the process
    const HostFault * fault;  // null: a failed assertion
    const HostCpuState * state;
    ErrorLocation location;
};
static Failure s_failure;
static bool s_isLogBlocked;
static LogReader * s_finalLogReader;  // receives the messages that are logged after the report was written

static void WriteSystem(u32) { CrashWriteSystem(&s_report); }

static void WriteThread(u32) {
    const bool includesMemory = !s_failure.fault || s_failure.fault->code != HOST_FAULT_STACK_OVERFLOW;
    CrashWriteThread(&s_report, u"", HostThreadCurrentId(), *s_failure.state, includesMemory);
}

static void WriteLog(u32) {
    s_isLogBlocked = true;  // reset only if this step completes
    CrashWriteLog(&s_report);
    s_isLogBlocked = false;
}

static void WriteFixedSections(u32) {
    if (!CritSectTryEnter(&s_lock)) return;
    if (!s_fixedText.IsEmpty()) CrashAppend(&s_report, s_fixedText.Data(), StrLenA(s_fixedText.Data()));
    CritSectLeave(&s_lock);
}

static void WriteSection(u32 index) {
    const ErrorSection & section = s_sections[index];
    CrashPrint(&s_report, "*--> %s <--*\r\n", section.title);
    CrashCommitWritten(&s_report, section.proc(s_report.text + s_report.usedBytes,
                                               CrashReport::CAPACITY + 1 - s_report.usedBytes));
    CrashPrint(&s_report, "\r\n");
}

static void SaveReport(u32 = 0) {
    if (!s_isSaved.exchange(true)) CrashReportSave(&s_report);
}

static void ShowReport(u32) {
    ExeHideTopmostPopup();
    if (s_sendProc) s_sendProc(s_failure.location, s_report.text, s_report.usedBytes);
}

static void WriteDump(u32) {
    char16_t folder[MAX_PATH];
    OsGetDataFolder(folder, MAX_PATH);
    const HostCrashFile file = HostCrashFileOpen(folder, "Crash.dmp", CRASH_FILE_REPLACE);
    if (file == HostCrashFile::NONE) return;
    HostMinidumpWrite(file, s_failure.fault, *s_failure.state);
    HostCrashFileClose(file);
}

static void OpenFinalLog(u32) {
    if (!s_isLogBlocked) s_finalLogReader = LogQueueOpen(0);
}

static void RunExitStep(u32 index) { s_exitSteps[index](); }

static void SaveFinalLog(u32) {
    if (!s_finalLogReader) return;
    s_report.usedBytes = 0;
    CrashWriteLogLines(&s_report, s_finalLogReader);
    CrashReportSave(&s_report);
}

// The steps that end the process. If a step fails again or exceeds its timeout, the thread continues with the next
// one: the fault handler and the alarm both call RunRemainingSteps.
struct Step {
    void (*run)(u32 index);
    u32 index;      // index of the section or exit step
    u32 timeoutMs;  // 0: no timeout, except the deadline of the process
};
static constexpr u32 FIXED_STEPS = 9;
static Step s_steps[FIXED_STEPS + 2 * MAX_PROCS];
static u32 s_stepCount;
static u32 s_nextStep;

static constexpr u32 NO_TIMEOUT = 0;

static void AddStep(void (*run)(u32), u32 timeoutMs = NO_TIMEOUT, u32 index = 0) {
    s_steps[s_stepCount++] = {run, index, timeoutMs};
}

static void AddReportSteps() {
    AddStep(WriteSystem);
    AddStep(WriteThread);
    AddStep(WriteLog, LOCKED_STEP_TIMEOUT_MS);
    AddStep(WriteFixedSections);
    for (u32 i = 0; i < s_sectionCount; ++i) AddStep(WriteSection, LOCKED_STEP_TIMEOUT_MS, i);
    AddStep(SaveReport);
    AddStep(ShowReport);
    AddStep(WriteDump);
}

// The exit steps run last, because they may access a corrupt heap.
static void AddExitSteps() {
    AddStep(OpenFinalLog, LOCKED_STEP_TIMEOUT_MS);
    for (u32 i = 0; i < s_exitStepCount; ++i) AddStep(RunExitStep, NO_TIMEOUT, i);
    AddStep(SaveFinalLog);
}

[[noreturn]] HOST_WITHOUT_ASAN static void RunRemainingSteps() {
    while (s_nextStep < s_stepCount) {
        const Step & step = s_steps[s_nextStep];
        HostAlarmSet(step.timeoutMs, RunRemainingSteps);
        ++s_nextStep;
        step.run(step.index);
    }
    HostProcessEnd(1);
}

HOST_WITHOUT_ASAN static void ExitWithoutSaving() { HostProcessEnd(1); }

HOST_WITHOUT_ASAN static void SaveAndExit() {  // saves the report as far as it is complete
    HostDeadlineSet(FINAL_SAVE_MS, ExitWithoutSaving);
    if (s_report.usedBytes) SaveReport();
    HostProcessEnd(1);
}

// Returns only on the first thread that fails. Other threads stop here forever.
HOST_WITHOUT_ASAN static void EnterFailure() {
    const u32 currentThreadId = HostThreadCurrentId();
    u32 failedThreadId = 0;
    HostDefer(nullptr, nullptr);  // the report waits at times; deferred work must not run during those waits
    if (s_failedThreadId.compare_exchange_strong(failedThreadId, currentThreadId)) {
        HostDeadlineSet(EXIT_DEADLINE_MS, SaveAndExit);
        return;
    }
    if (failedThreadId == currentThreadId) RunRemainingSteps();  // a step of the report has failed
    for (;;) HostSleep(HOST_INFINITE);                           // another thread ends the process
}

static void BeginReport(const Failure & failure) {
    EnterFailure();
    s_failure = failure;
    AddReportSteps();
    AddExitSteps();
    CrashPrint(&s_report, "*--> %s <--*\r\n", "Crash");
}

HOST_WITHOUT_ASAN void ErrorAssert(const char * expression, const char * file, u32 line) {
    HostCpuStorage storage;
    HostCpuState state;
    HostCpuStateGet(&state, &storage);
    const ErrorLocation location = {"Assertion", file ? file : __FILE__, line};
    BeginReport({.fault = nullptr, .state = &state, .location = location});
    CrashPrint(&s_report, "%s: %s\r\n%s(%d)\r\n", location.title, expression, location.file, line);
    RunRemainingSteps();
}

// A breakpoint followed by a return or another breakpoint is a deliberate call to a break function, and is left to
// the caller's own handler. Others are skipped.
ErrorFilterResult ErrorSkipBreakpoint(const HostFault & fault, const HostCpuState & state) {
    static constexpr u8 RETURN_OPCODE = 0xC3;
    static constexpr u8 BREAKPOINT_OPCODE = 0xCC;
    u8 nextOpcode = 0;
    if (fault.code != HOST_FAULT_BREAKPOINT) return ERROR_UNHANDLED;
    HostMemoryRead(reinterpret_cast<const void *>(state.registers[HOST_REG_IP]), &nextOpcode,
                   sizeof(nextOpcode));
    return nextOpcode == RETURN_OPCODE || nextOpcode == BREAKPOINT_OPCODE ? ERROR_UNHANDLED : ERROR_CONTINUE;
}

HOST_WITHOUT_ASAN ErrorFilterResult ErrorExceptionFilter(const HostFault & fault,
                                                         const HostCpuState & state) {
    if (fault.code == HOST_FAULT_BREAKPOINT) return ERROR_CONTINUE;
    const ErrorLocation location = {"Exception", __FILE__, __LINE__};
    BeginReport({.fault = &fault, .state = &state, .location = location});
    constexpr char NO_DESCRIPTION[] = "";
    CrashPrint(&s_report, "%s: %08x %s\r\n", location.title, fault.code, NO_DESCRIPTION);
    if (fault.code == HOST_FAULT_ACCESS_VIOLATION)
        CrashPrint(&s_report, "Memory at address %p could not be %s\r\n",
                   reinterpret_cast<void *>(fault.address), fault.isWrite ? "written" : "read");
    RunRemainingSteps();
}

static void OnFault(const HostFault & fault, const HostCpuState & state) {
    if (ErrorSkipBreakpoint(fault, state) != ERROR_CONTINUE) ErrorExceptionFilter(fault, state);
}

void ErrorInstall(const SystemInfoRecord & system, ErrorSendProc send) {
    s_sendProc = send;
    CrashReportPrepare(system);
    AssertSetHook(ErrorAssert);
    HostFaultSetHandler(OnFault);
}

void ErrorFatalText(const char * text) { AssertFail(text, nullptr, 0); }

void ErrorShowMessage(const char * title, const char * text) {
    if (s_sendProc) s_sendProc({title, nullptr, 0}, text, StrLenA(text));
}

void ErrorDeadlockReport() {
    if (s_failedThreadId) return;  // a deadlock report would replace the deadline of the ending process
    CrashReport * const report = CrashReportCreate();
    if (!report) return;
    CrashWriteDeadlock(report);
    CrashReportSave(report);
    CrashReportDestroy(report);
}
