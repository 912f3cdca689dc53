// crashreport.h - writes the text of a crash report.
//
// It must work in a corrupt process: it uses memory allocated directly from the system, does not use the heap, and
// does not wait for locks that another thread may hold forever. Text that does not fit is cut off; unreadable memory
// is left out.
//
// A section begins with "*--> Title <--*". Lines end with CR LF.
#pragma once
#include "base/os/system/sysinfo.h"
#include "base/rtl/str.h"
#include "host/crash/crash.h"

struct LogReader;

struct CrashReport {
    static constexpr u32 CAPACITY = 524288;

    u32 usedBytes;
    char text[CAPACITY + 1];  // always terminated
};

CrashReport * CrashReportCreate();  // null: out of memory
void CrashReportDestroy(CrashReport * report);
// Call it at start-up: collects data that cannot be queried safely after a crash.
void CrashReportPrepare(const SystemInfoRecord & system);

void CrashPrintRaw(CrashReport * report, const char * format, ...);
template <class... Args>
void CrashPrint(CrashReport * report, StrFormatA<Args...> format, Args... args) {
    CrashPrintRaw(report, format.text, args...);
}
// Adds bytes that the caller has written after the end.
void CrashCommitWritten(CrashReport * report, u32 bytes);
void CrashAppend(CrashReport * report, const char * text, u32 bytes);
// Replaces unprintable characters with dots. Appends nothing if it does not fit.
void CrashAppendPrintable(CrashReport * report, const u8 * data, u32 bytes);

void CrashWriteSystem(CrashReport * report);
void CrashWriteThread(CrashReport * report, const char16_t * name, u32 id, const HostCpuState & state,
                      bool includeMemory = true);
void CrashWriteLog(CrashReport * report);
// Writes the reader's remaining lines, and closes it.
void CrashWriteLogLines(CrashReport * report, LogReader * reader);
// Writes the state of all threads, which are suspended meanwhile.
void CrashWriteDeadlock(CrashReport * report);

void CrashReportSave(const CrashReport * report);  // appends the report to the log file
