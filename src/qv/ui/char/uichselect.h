// uichselect.h - the character selection, where the player also creates, deletes and renames characters.
//
// It is a child of the pre-game scene, which shows the selected character. By notifications, it provides the scene
// with the list of characters.
#pragma once
#include "engine/controls/ctlnotify.h"
#include "qv/net/cli/gc.h"
#include "qv/ui/char/uichmodel.h"

// No createParam. Notifies: the structs below and those in uipregame.h.
void UiCharSelectProc(const FrameMsg & msg);

struct UiCharSlotListed {                // once per slot, in order
    const CharacterSummary * character;  // null: empty slot
    UiCharModelRef charModel;            // the scene sets its appearance, equipment and position
};
struct UiCharSlotsCleared {};  // all slots will be listed again
struct UiCharSlotChosen {
    u32 slot;  // or UI_CARD_NONE
};
struct UiCharCreateRequested {
    u32 slot;
};
u32 UiCharSelectGetSlot(FrameId screen);  // the selected one, or UI_CARD_NONE
