// uichselect.h - the select screen: the player chooses the character that he plays, and looks after all of them.
//
// It lies over the scene before the game, which shows who is chosen, and hears from it who there is.
#pragma once
#include "engine/frame/frame.h"
#include "qv/net/cli/gc.h"
#include "qv/ui/char/uichmodel.h"

void UiCharSelectProc(const FrameMsg & msg);  // no createParam

struct UiCharListed {
    const CharacterSummary * character;  // null: the place is empty
    UiCharModelRef figure;               // to be made up and placed
};
enum UiCharSelectNotify : u32 {
    UI_CHAR_SELECT_EDIT_ACCOUNT = FRAME_NOTIFY_EX,
    UI_CHAR_SELECT_LISTED,   // param1: const UiCharListed *, once for each place, in their order
    UI_CHAR_SELECT_CREATE,   // param1: the place
    UI_CHAR_SELECT_CLEARED,  // all places will be listed anew
    UI_CHAR_SELECT_CHOSEN,   // param1: the place; UI_CARD_NONE
    UI_CHAR_SELECT_LOG_OUT,
    UI_CHAR_SELECT_PLAY,  // param1: const UiPlayRecord *
};
u32 UiCharSelectGetPlace(FrameId screen);  // the chosen one
