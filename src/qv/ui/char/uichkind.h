// uichkind.h - the choice between a PvE and a PvP character before the character creation.
#pragma once
#include "engine/controls/view/dlgmsg.h"

struct CharKindChosen {
    bool isPvp;
};
void UiCharKindProc(const FrameMsg & msg);  // no createParam. Notifies: CharKindChosen; DlgCancel for "Back"
