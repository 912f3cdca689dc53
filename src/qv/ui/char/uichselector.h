// uichselector.h - the row of cards on the character selection: one per slot, with an animated portrait of the
// character.
//
// The select screen adds the cards. Portraits are rendered into textures in each frame. If the device does not
// support that, all cards show the image for an empty slot.
#pragma once
#include "engine/frame/frame.h"
#include "qv/net/cli/gc.h"
#include "qv/ui/char/uichmodel.h"

void UiCharSelectorProc(const FrameMsg & msg);  // no createParam. Notifies: CardChosen (uicardselect.h)

// character = null: an empty slot.
void UiCharSelectorAdd(FrameId selector, const CharacterSummary * character,
                       const UiCharModelRef & charModel);
void UiCharSelectorClear(FrameId selector);
void UiCharSelectorSelect(FrameId selector, u32 slot);  // or UI_CARD_NONE; does not notify
