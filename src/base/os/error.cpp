/*
 * Turns the first failed assertion or fault into a saved report, then ends the process.
 * ErrorInstall hooks both kinds; each goes through EnterOnce, BeginReport and Finish, which saves
 * the report before it runs the exit steps, sends and writes the dump. Sections and exit steps
 * have to be added beforehand. ErrorFatalExit skips report and dump, while ErrorDeadlockReport
 * saves a report of its own and lets the process continue.
 */
#include "base/os/error.h"
#include "base/os/appinfo.h"
#include "base/os/crashreport.h"
#include "base/os/lock.h"
#include "base/os/path.h"
#include "base/rtl/array.h"
#include "host/minidump.h"
#include "host/process.h"
#include "host/thread.h"
#include <atomic>

// The limit of each table on its own; a 33rd entry trips the ASSERT.
static constexpr u32 ERROR_PROCS = 32;
static constexpr u32 LAST_DEADLINE_MS = 4500;  // however the rest of the process stands, this is its end

struct ErrorSection {
    const char *     title;
    ErrorSectionProc proc;
};

static CritSect         s_lock;       // over the rest; a reporter only tries to enter
static TArray<char>     s_fixedText;  // sections as they stand in the report
static ErrorSection     s_sections[ERROR_PROCS];
static u32              s_sectionCount;
static ErrorExitProc    s_exitSteps[ERROR_PROCS];
static u32              s_exitStepCount;
static ErrorSendProc    s_send;
static std::atomic<u32> s_failedThread;  // the first one that fails; 0: all is well
static CrashReport      s_lastReport;  // its place is taken early: the failure may be that no memory is left
static CrashReport *    s_report;      // the one being written

// --- the dialog's texts ---

static constexpr char EXPLANATION[] =
    "A serious error has occurred that prevents the program from continuing to run; however, your help can "
    "help prevent this error from occurring in the future by reporting the error to Velloran. Please press "
    "the "
    "send button to report this error.";
static constexpr char THANKS[] =
    "Your assistance in tracking this error is greatly appreciated, and your email address will not be used "
    "for any purpose other than in relation to this error report.";

static const char * s_texts[ERROR_TEXTS] = {
    "&Send report to Velloran",
    "Don't send",
    EXPLANATION,
    THANKS,
    "&Please enter any notes you think might be helpful to solving this problem.",
    "&Include email reply address",
    "Your error log has been sent to Velloran. Your help is appreciated!",
    "An error prevented your email from being sent to Velloran!",
    "Cancel send:%u",
    "Sho&w details >>",
};

// Keeps the pointer, not a copy, so the text must stay valid as long as it can be asked for. A bad
// index is ignored here, but ErrorGetText does not check.
void ErrorSetText(u32 index, const char * text) {
    if (index < ERROR_TEXTS) s_texts[index] = text;
}
const char * ErrorGetText(u32 index) { return s_texts[index]; }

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

static void WriteSections(CrashReport * report) {
    // Waiting could hang, as the owner may be asleep in EnterOnce. Without the lock the fixed text
    // is left out, since its array may be in the middle of growing; the section table never moves
    // and is still read.
    const bool isOurs = CritSectTryEnter(&s_lock);
    if (isOurs && !s_fixedText.IsEmpty())
        CrashAppend(report, s_fixedText.Data(), StrLenA(s_fixedText.Data()));
    for (u32 i = 0; i < s_sectionCount; ++i) {
        CrashPrint(report, "*--> %s <--*\r\n", s_sections[i].title);
        // The procedure gets the free space including the terminator's byte, and returns the bytes
        // it wrote without the terminator: with 1000 used, a return of 200 makes 1200.
        report->used +=
            s_sections[i].proc(report->text + report->used, CrashReport::CAPACITY + 1 - report->used);
        CrashPrint(report, "\r\n");
    }
    if (isOurs) CritSectLeave(&s_lock);
}

// --- the end ---

static void EndNow() {  // with what the report holds so far
    if (s_report) CrashReportSave(s_report);
    HostProcessEnd(1);
}

// The first thread that fails goes through. Another one stops here; the same one has failed at reporting.
static void EnterOnce() {
    const u32 self = HostThreadCurrentId();
    u32       none = 0;
    // On failure the exchange puts the owner's id into `none`. If thread 7 fails first, it stores
    // 7 and goes on; thread 9 then reads 7 and sleeps, while a second failure in thread 7 finds
    // its own id and ends the process.
    if (s_failedThread.compare_exchange_strong(none, self)) {
        HostDeadlineSet(LAST_DEADLINE_MS, EndNow);
        return;
    }
    if (none == self) EndNow();
    for (;;) HostSleep(HOST_FOREVER);
}

// Runs the steps in the order of adding. A step that asserts gets into EnterOnce again on the same
// thread and ends the process, so the later steps are lost.
static void TakeExitSteps() {
    for (u32 i = 0; i < s_exitStepCount; ++i) s_exitSteps[i]();
}

static void WriteDump(const HostFault * fault, const HostCpuState & state) {
    char16_t folder[MAX_PATH];
    OsGetDataFolder(folder, MAX_PATH);
    const HostCrashFile file = HostCrashFileOpen(folder, "Crash.dmp", false);
    if (file == HostCrashFile::NONE) return;
    HostMinidumpWrite(file, fault, state);
    HostCrashFileClose(file);
}

[[noreturn]] static void Finish(CrashReport * report, const HostFault * fault, const HostCpuState & state,
                                const ErrorPlace & place) {
    // Only HOST_FAULT_STACK drops the memory around the registers; an assertion has no fault and
    // gets it.
    const bool withMemory = !fault || fault->code != HOST_FAULT_STACK;
    CrashWriteSystem(report);
    CrashWriteThread(report, u"", HostThreadCurrentId(), state, withMemory);
    CrashWriteLog(report);
    WriteSections(report);
    CrashReportSave(report);
    // The report file is appended to, so EndNow would store the report twice if a later step
    // failed.
    s_report = nullptr;
    TakeExitSteps();
    if (s_send) s_send(place, report->text, report->used);
    WriteDump(fault, state);
    HostProcessEnd(1);
}

static CrashReport * BeginReport() {
    CrashPrint(&s_lastReport, "*--> %s <--*\r\n", "Crash");
    s_report = &s_lastReport;
    return s_report;
}

void ErrorAssert(const char * expression, const char * file, u32 line) {
    HostCpuStorage storage;
    HostCpuState   state;
    // Taken before anything else runs, so that the trace starts close to the failed expression.
    HostCpuStateGet(&state, &storage);
    EnterOnce();
    const ErrorPlace    place = {"Assertion", file ? file : __FILE__, line};
    CrashReport * const report = BeginReport();
    CrashPrint(report, "%s: %s\r\n%s(%d)\r\n", place.title, expression, place.file, line);
    Finish(report, nullptr, state, place);
}

static void OnFault(const HostFault & fault, const HostCpuState & state) {
    EnterOnce();
    const ErrorPlace    place = {"Exception", __FILE__, __LINE__};
    CrashReport * const report = BeginReport();
    CrashPrint(report, "%s: %08x %s\r\n", place.title, fault.code, "");
    if (fault.code == HOST_FAULT_ACCESS)
        CrashPrint(report, "Memory at address %p could not be %s\r\n",
                   reinterpret_cast<void *>(fault.address), fault.isWrite ? "written" : "read");
    Finish(report, &fault, state, place);
}

void ErrorInstall(const SystemInfoRecord & system, ErrorSendProc send) {
    s_send = send;
    // Comes before the hooks, as a failure right after them already needs the system data.
    CrashReportPrepare(system);
    AssertSetHook(ErrorAssert);
    HostFaultInstall(OnFault);
}

void ErrorFatalText(const char * text) { AssertFail(text, nullptr, 0); }

void ErrorFatalExit(const char * title, const char * text) {
    // s_report stays null on this path, so if the deadline passes, EndNow only ends the process.
    EnterOnce();
    TakeExitSteps();
    if (s_send) s_send({title, nullptr, 0}, text, StrLenA(text));
    HostProcessEnd(1);
}

// Leaves s_lastReport and s_failedThread alone, so a later failure can still be reported. Without
// memory for the report nothing is written.
void ErrorDeadlockReport() {
    CrashReport * const report = CrashReportCreate();
    if (!report) return;
    CrashWriteDeadlock(report);
    CrashReportSave(report);
    CrashReportDestroy(report);
}
