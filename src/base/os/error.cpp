#include "base/os/error.h"
#include "base/os/lock.h"
#include "base/rtl/array.h"
#include "host/process.h"

static constexpr u32 ERROR_PROCS = 32;

static CritSect      s_lock;
static TArray<char>  s_sections;  // as they stand in the report
static ErrorExitProc s_exitSteps[ERROR_PROCS];
static u32           s_exitStepCount;

void ErrorReportSection(const char * title, const char * text) {
    CritSectGuard guard(&s_lock);
    StrArrayPrintfA(&s_sections, "*--> %s <--*\r\n%s\r\n", title, text);
}

void ErrorAddExitStep(ErrorExitProc proc) {
    CritSectGuard guard(&s_lock);
    ASSERT(s_exitStepCount < ERROR_PROCS);
    s_exitSteps[s_exitStepCount++] = proc;
}

void ErrorFatalText(const char * text) { AssertFail(text, __FILE__, __LINE__); }

void ErrorFatalExit(const char * title, const char * text) {
    for (u32 i = 0; i < s_exitStepCount; ++i) s_exitSteps[i]();
    HostProcessEnd(1);
}

void ErrorDeadlockReport() {}
