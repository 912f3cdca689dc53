// error.h - what the program leaves behind when it fails.
//
// A failed ASSERT, a fault of the processor or a full heap ends in one report: it is added to a log
// in the data folder, shown to the user, who may mail it, and followed by Crash.dmp for a debugger. Then the
// process ends with exit code 1, whatever thread failed and whatever the others hold: the first failing
// thread goes through, others that fail meanwhile stop where they are. When it fails again on this way, or
// finds a lock held for good, only that step is left out. No at-exit procedure and no destructor runs; what must
// be saved is a last step.
//
// Procedures registered here run on the failing thread, with the heap and any lock in any state. They read
// what they find, only try to enter locks, and allocate nothing.
#pragma once
#include "base/rtl/str.h"

struct HostCpuState;
struct HostFault;
struct SystemInfoRecord;

struct ErrorLocation {
    const char * title;  // "Assertion", "Exception"
    const char * file;   // null: the text is a plain message
    u32 line;
};
// Shows a finished text to the user, by a process that is well: crashsend.h.
using ErrorSendProc = void (*)(const ErrorLocation & place, const char * text, u32 bytes);

// From now on ASSERT and the processor's faults end in a report, which describes the machine as OsGetSystemInfo
// does. Without a procedure nobody sees more than the files.
void ErrorInstall(const SystemInfoRecord & system, ErrorSendProc send);
[[noreturn]] void ErrorAssert(const char * expression, const char * file, u32 line);  // the hook of ASSERT

// A section of every later report: fixed text, or text made when the report is.
using ErrorSectionProc = u32 (*)(char * dest, u32 bytes);  // gives the length written
void ErrorReportSection(const char * title, const char * text);
void ErrorAddSection(const char * title, ErrorSectionProc proc);

// The last steps before the process is gone, in the order of their registration. What they log follows the
// report in its file.
using ErrorExitProc = void (*)();
void ErrorAddExitStep(ErrorExitProc proc);

// What becomes of the processor's faults. Who guards a step of his own asks the first one, then the second.
enum ErrorFilterResult : i32 {
    ERROR_GO_ON = -1,   // behind the fault
    ERROR_NOT_OURS = 1  // the first filter leaves it to the second
};
ErrorFilterResult ErrorSkipBreakpoint(const HostFault & fault, const HostCpuState & state);
ErrorFilterResult ErrorExceptionFilter(const HostFault & fault, const HostCpuState & state);

void ErrorShowMessage(const char * title, const char * text);  // shows the text, and the program goes on

// For what the layer cannot go on from: a report that shows this text in place of an expression.
[[noreturn]] void ErrorFatalText(const char * text);
template <class... Args>
[[noreturn]] void ExeFatalPrintf(StrFormatA<Args...> format, Args... args) {
    char text[256];
    StrPrintfRawA(text, sizeof(text), format.text, args...);
    ErrorFatalText(text);
}

// The texts of the report dialog, in the user's language.
enum ErrorText : u32 {
    ERROR_TEXT_SEND,
    ERROR_TEXT_DONT_SEND,
    ERROR_TEXT_EXPLANATION,
    ERROR_TEXT_THANKS,
    ERROR_TEXT_NOTES,
    ERROR_TEXT_INCLUDE_ADDRESS,
    ERROR_TEXT_SENT,
    ERROR_TEXT_NOT_SENT,
    ERROR_TEXT_CANCEL,  // with "%u" for the seconds left
    ERROR_TEXT_DETAILS,
    ERROR_TEXTS
};
const char * ErrorGetText(u32 index);

void ErrorDeadlockReport();  // every thread's stack, to the log alone; the program goes on
