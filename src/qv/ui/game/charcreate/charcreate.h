// charcreate.h - the screen that leads through the making of a character.
#pragma once
#include "qv/ui/char/uipregame.h"

struct CharCreateParam {
    bool isPvp;
    FrameId scene;  // which shows the figure: qv/ui/char/uipregame.h
};
struct CharCreateFinished {  // and can enter the world
    const UiPlayerCharacter & player;
    u32 map;  // the first one
};
struct CharSelectRequested {};              // he is made, and is not to be played now
void CharCreateProc(const FrameMsg & msg);  // createParam: CharCreateParam. Tells DlgCancel, or one of those
