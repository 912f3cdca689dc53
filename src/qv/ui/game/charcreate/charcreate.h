// charcreate.h - the character creation screen, which leads through the steps of the creation.
#pragma once
#include "qv/ui/char/uipregame.h"

struct CharCreateParam {
    bool isPvp;
    FrameId scene;  // the pre-game scene that shows the character (qv/ui/char/uipregame.h)
};
struct CharCreateFinished {  // The character exists and can enter the world.
    const UiPlayerCharacter & player;
    u32 map;  // the map on which the character starts
};
struct CharSelectRequested {};  // The character exists, but the player has cancelled entering the world.
// createParam: CharCreateParam. Notifies its parent with DlgCancel or one of the structs above
void CharCreateProc(const FrameMsg & msg);
