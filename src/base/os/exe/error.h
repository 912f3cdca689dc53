// error.h - crash reports and fatal errors.
//
// A failed ASSERT, a CPU exception or exhausted memory leads to a crash report. The report is appended to a log file
// in the data folder, and shown to the user, who can send it by e-mail. Crash.dmp is written for debuggers. Then the
// process ends with exit code 1, whatever state it is in: only the first thread that fails runs these steps; others
// that fail meanwhile stop. If a step fails itself or blocks on a lock, it is skipped. No atexit procedures and
// destructors run: register an exit step for data that must be saved.
//
// Registered procedures run on the failing thread. The heap may be corrupt, and any lock may be held: do not allocate
// memory, and only try to enter locks.
#pragma once
#include "base/rtl/str.h"

struct HostCpuState;
struct HostFault;
struct SystemInfoRecord;

struct ErrorLocation {
    const char * title;  // "Assertion", "Exception"
    const char * file;   // null: the text is a plain message, not a report
    u32 line;
};
// Shows a complete text to the user, in a new process (crashsend.h).
using ErrorSendProc = void (*)(const ErrorLocation & location, const char * text, u32 bytes);

// Makes failed ASSERTs and CPU exceptions create a crash report. `system` comes from OsGetSystemInfo. Without `send`,
// the report is only written to files.
void ErrorInstall(const SystemInfoRecord & system, ErrorSendProc send);
// Handler for AssertSetHook.
[[noreturn]] void ErrorAssert(const char * expression, const char * file, u32 line);

// Add a section to all later reports, with constant text, or with text that `proc` writes for each report.
using ErrorSectionProc = u32 (*)(char * dest, u32 bytes);  // returns the length written
void ErrorReportSection(const char * title, const char * text);
void ErrorAddSection(const char * title, ErrorSectionProc proc);

// Registers a step that runs before the process ends after a crash, in the order of registration. Messages that these
// steps log are appended to the report's file.
using ErrorExitProc = void (*)();
void ErrorAddExitStep(ErrorExitProc proc);

// Decide how to handle a CPU exception. Code with its own exception handler calls ErrorSkipBreakpoint first, then
// ErrorExceptionFilter.
enum ErrorFilterResult : i32 {
    ERROR_CONTINUE = -1,  // continue after the faulting instruction
    ERROR_UNHANDLED = 1   // not handled by this filter
};
ErrorFilterResult ErrorSkipBreakpoint(const HostFault & fault, const HostCpuState & state);
ErrorFilterResult ErrorExceptionFilter(const HostFault & fault, const HostCpuState & state);

void ErrorShowMessage(const char * title, const char * text);  // shows a message, and returns

// For errors after which the program cannot continue: creates a crash report with this text.
[[noreturn]] void ErrorFatalText(const char * text);
template <class... Args>
[[noreturn]] void ExeFatalPrintf(StrFormatA<Args...> format, Args... args) {
    char text[256];
    StrPrintfRawA(text, sizeof(text), format.text, args...);
    ErrorFatalText(text);
}

// Texts of the crash report dialog, in the user's language.
enum ErrorText : u32 {
    ERROR_TEXT_SEND,
    ERROR_TEXT_DONT_SEND,
    ERROR_TEXT_EXPLANATION,
    ERROR_TEXT_THANKS,
    ERROR_TEXT_NOTES,
    ERROR_TEXT_INCLUDE_ADDRESS,
    ERROR_TEXT_SENT,
    ERROR_TEXT_NOT_SENT,
    ERROR_TEXT_CANCEL,  // "%u" is replaced by the remaining seconds
    ERROR_TEXT_DETAILS,
    ERROR_TEXTS
};
const char * ErrorGetText(u32 index);

void ErrorDeadlockReport();  // logs the stacks of all threads, and returns
