// charaction.h - a small button beside a player's name, with a menu of actions such as "whisper" or "ignore".
//
// The player can click twice, or press, drag to an entry and release. The parent performs the action.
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
    u32 actions;          // bit n: CharAction n
    const char16_t * name;
};
struct CharActionChosen {
    u32 action;
};
void CharActionProc(const FrameMsg & msg);
