#include "qv/ui/game/templates/tmplwindows.h"
#include "qv/ui/game/view/gmwindows.h"

void TemplatesBindWindows() {
    GmBind(GM_SLOT_TEMPLATE_CODE, TmplCodeProc);
    GmBind(GM_SLOT_TEMPLATE_LOAD, TmplLoadProc);
    GmBind(GM_SLOT_TEMPLATE_MANAGE, TmplManageProc);
    GmBind(GM_SLOT_TEMPLATE_SAVE, TmplSaveProc);
}
