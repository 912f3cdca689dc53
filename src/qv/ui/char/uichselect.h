// uichselect.h - the select screen: the player chooses the character that he plays, and looks after all of them.
//
// It lies over the scene before the game, which shows who is chosen, and hears from it who there is.
#pragma once
#include "engine/controls/ctlnotify.h"
#include "qv/net/cli/gc.h"
#include "qv/ui/char/uichmodel.h"

void UiCharSelectProc(const FrameMsg & msg);  // no createParam. Tells also what uipregame.h has

struct UiCharListed {                    // told once for each place, in their order
    const CharacterSummary * character;  // null: the place is empty
    UiCharModelRef figure;               // to be made up and placed
};
struct UiCharCleared {};  // all places will be listed anew
struct UiCharChosen {
    u32 place;  // or UI_CARD_NONE
};
struct UiCharCreateRequested {  // a new one
    u32 place;
};
u32 UiCharSelectGetPlace(FrameId screen);  // the chosen one
