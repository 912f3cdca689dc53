#include "base/os/exe/instance.h"
#include "base/os/exe/ops.h"
#include "base/os/system/exetime.h"
#include "base/os/system/namedlock.h"
#include "base/os/system/path.h"
#include "base/rtl/log.h"
#include "base/rtl/str.h"
#include "host/system/file.h"
#include "host/system/instance.h"

static HNamedLock s_instanceLock;  // held until the process ends

OsInstance OsSingleInstance(const char16_t * windowTitle) {
    constexpr i32 TIMEOUT_MS = 60000;
    constexpr u32 RETRY_INTERVAL_MS = 250;
    char16_t lockName[MAX_PATH];
    char16_t socketPath[MAX_PATH];
    StrPrintf(lockName, MAX_PATH, u"VL-Mutex-Window-%s", windowTitle);
    NamedLockGetPath(lockName, u".socket", socketPath);

    // By time, not by attempts: HostInstanceActivate may block if the other process hangs.
    const u32 startMs = ExeTimeGetMs();
    for (u32 waitMs = 0; ExeTimeDiff(ExeTimeGetMs(), startMs) < TIMEOUT_MS; waitMs = RETRY_INTERVAL_MS) {
        s_instanceLock = NamedLockEnter(lockName, waitMs);
        if (s_instanceLock) {
            HostInstanceListen(socketPath, windowTitle);
            return OS_INSTANCE_FIRST;
        }
        // Without a folder for lock files, running twice is better than not at all.
        if (HostError() != HOST_ERROR_SHARING_VIOLATION) {
            LogMsg(LOG_ERROR, "OsSingleInstance: no lock, error %u", HostError());
            return OS_INSTANCE_FIRST;
        }
        const HostInstanceResult otherResult = HostInstanceActivate(socketPath);
        if (otherResult == HOST_INSTANCE_OTHER_DESKTOP) return OS_INSTANCE_OTHER_DESKTOP;
        // After a quit request, this process must end, too.
        if (otherResult == HOST_INSTANCE_SHOWN || ExeIsQuitRequested()) return OS_INSTANCE_SHOWN;
    }
    return OS_INSTANCE_HANGS;
}
