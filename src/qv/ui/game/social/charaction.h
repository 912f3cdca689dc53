// charaction.h - a small button beside somebody's name, with a menu of what can be done about him.
//
// It can be used by clicks, or by pressing it, dragging to an entry, and letting go. Whoever made it does what was chosen.
#pragma once
#include "engine/frame/frame.h"

enum CharAction : u32 {
    CHAR_ACTION_WHISPER,
    CHAR_ACTION_ADD,
    CHAR_ACTION_REMOVE,
    CHAR_ACTION_IGNORE,
    CHAR_ACTION_REMOVE_IGNORED,
    CHAR_ACTION_RENAME,
    CHAR_ACTIONS,
};
struct CharActionParam {  // createParam
    u32 actions;          // a bit each
    const char16_t * name;
};
struct CharActionChosen {
    u32 action;
};
void CharActionProc(const FrameMsg & msg);
