// uichkind.h - asks what kind of character will be made: one for the whole world, or one for fights between players.
#pragma once
#include "engine/controls/view/dlgmsg.h"

struct CharKindChosen {
    bool isPvp;  // for fights between players alone
};
void UiCharKindProc(const FrameMsg & msg);  // no createParam. Tells DlgCancel when he goes back
