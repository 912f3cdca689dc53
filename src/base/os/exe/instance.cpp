#include "base/os/exe/instance.h"
#include "base/os/exe/ops.h"
#include "base/os/system/exetime.h"
#include "base/os/system/namedlock.h"
#include "base/os/system/path.h"
#include "base/rtl/log.h"
#include "base/rtl/str.h"
#include "host/system/file.h"
#include "host/system/instance.h"

static HNamedLock s_instance;  // held until the process ends

OsInstance OsSingleInstance(const char16_t * name) {
    constexpr i32 PATIENCE_MS = 60000;
    constexpr u32 STEP_MS = 250;
    char16_t lockName[MAX_PATH];
    char16_t socket[MAX_PATH];
    StrPrintf(lockName, MAX_PATH, u"VL-Mutex-Window-%s", name);
    NamedLockGetPath(lockName, u".socket", socket);

    const u32 startMs = ExeTimeGetMs();  // a process that hangs takes its time not to answer
    for (u32 waitMs = 0; ExeTimeDiff(ExeTimeGetMs(), startMs) < PATIENCE_MS; waitMs = STEP_MS) {
        s_instance = NamedLockEnter(lockName, waitMs);
        if (s_instance) {
            HostInstanceListen(socket, name);
            return OS_INSTANCE_FIRST;
        }
        if (HostError() !=
            HOST_ERROR_SHARING_VIOLATION) {  // no place for locks: better two programs than none
            LogMsg(LOG_ERROR, "OsSingleInstance: no lock, error %u", HostError());
            return OS_INSTANCE_FIRST;
        }
        const HostInstanceResult other = HostInstanceActivate(socket);
        if (other == HOST_INSTANCE_OTHER_DESKTOP) return OS_INSTANCE_OTHER_DESKTOP;
        if (other == HOST_INSTANCE_SHOWN || ExeIsQuitRequested()) return OS_INSTANCE_SHOWN;
    }
    return OS_INSTANCE_HANGS;
}
