/*
 * Binds two dialog procedures to their window slots.
 */
#include "qv/ui/dialog/dlgdev.h"
#include "qv/ui/game/view/gmwindows.h"

void DevBindWindows() {
    GmBind(GM_SLOT_DEV_SOUND, DlgDevSoundProc);
    GmBind(GM_SLOT_DEV_TEXT, DlgDevTextProc);
}
