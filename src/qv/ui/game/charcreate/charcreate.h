// charcreate.h - the screen that leads through the making of a character.
#pragma once
#include "engine/frame/frame.h"

struct CharCreateParam {
    bool isPvp;
    FrameId scene;  // which shows the figure: qv/ui/char/uipregame.h
};
void CharCreateProc(const FrameMsg & msg);  // createParam: CharCreateParam

enum CharCreateNotify : u32 {
    CHAR_CREATE_LOG_OUT = FRAME_NOTIFY_EX,
    CHAR_CREATE_BACK,  // to the characters that there are
    CHAR_CREATE_PLAY,  // param1: const UiPlayRecord *, param2: the first map
};
