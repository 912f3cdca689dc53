#include "qv/ui/game/observe/observe.h"
#include "qv/ui/game/view/gmwindows.h"

void ObserveBindWindows() {
    GmBind(GM_SLOT_OBSERVE, ObSelectProc);
    GmBind(GM_SLOT_OBSERVE_AUTO, ObOptionsProc);
    GmHooksGet().observe = {ObForgetSeen, ObForgetSeen, ObForgetSeen};
}
