// crashreport.h - the text of a crash report.
//
// It is written while the process is broken: into memory taken straight from the system, without the heap,
// and with no lock that another thread may hold for good. What does not fit is cut, what cannot be read is
// left out.
//
// A section begins with "*--> Title <--*"; lines end in CR LF.
#pragma once
#include "base/os/system/sysinfo.h"
#include "base/rtl/str.h"
#include "host/crash/crash.h"

struct LogReader;

struct CrashReport {
    static constexpr u32 CAPACITY = 524288;

    u32 used;
    char text[CAPACITY + 1];  // always terminated
};

CrashReport * CrashReportCreate();  // null when the system has no memory left
void CrashReportDestroy(CrashReport * report);
void CrashReportPrepare(const SystemInfoRecord & system);  // at start: what is not safe to ask for later

void CrashPrintRaw(CrashReport * report, const char * format, ...);
template <class... Args>
void CrashPrint(CrashReport * report, StrFormatA<Args...> format, Args... args) {
    CrashPrintRaw(report, format.text, args...);
}
void CrashExtend(CrashReport * report, u32 bytes);  // by what was written behind the end
void CrashAppend(CrashReport * report, const char * text, u32 bytes);
// Dots for the rest; whole or not at all.
void CrashAppendPrintable(CrashReport * report, const u8 * data, u32 bytes);

void CrashWriteSystem(CrashReport * report);
void CrashWriteThread(CrashReport * report, const char16_t * name, u32 id, const HostCpuState & state,
                      bool withMemory);
void CrashWriteLog(CrashReport * report);
void CrashWriteLines(CrashReport * report, LogReader * reader);  // what it still has, and closes it
void CrashWriteDeadlock(CrashReport * report);                   // all threads; stops them meanwhile

void CrashReportSave(const CrashReport * report);  // adds it to the log file
