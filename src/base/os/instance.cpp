#include "base/os/instance.h"
#include "base/os/namedlock.h"
#include "base/os/path.h"
#include "base/rtl/log.h"
#include "base/rtl/str.h"
#include "host/file.h"
#include "host/instance.h"

static HNamedLock s_instance;  // held until the process ends

bool OsSingleInstance(const char16_t * name, bool * timedOut) {
    constexpr u32 PATIENCE_MS = 60000;
    constexpr u32 STEP_MS = 250;
    char16_t      lockName[MAX_PATH];
    char16_t      socket[MAX_PATH];
    StrPrintf(lockName, MAX_PATH, u"VL-Mutex-Window-%s", name);
    NamedLockGetPath(lockName, u".socket", socket);

    *timedOut = false;
    for (u32 waited = 0; waited < PATIENCE_MS; waited += STEP_MS) {
        s_instance = NamedLockEnter(lockName, waited ? STEP_MS : 0);
        if (s_instance) {
            HostInstanceAnswer(socket, name);
            return false;
        }
        if (HostError() != HOST_ERROR_SHARED) {  // no place for locks: better two programs than none
            LogMsg(LOG_ERROR, "OsSingleInstance: no lock, error %u", HostError());
            return false;
        }
        if (HostInstanceAsk(socket)) return true;
    }
    *timedOut = true;
    return true;
}
