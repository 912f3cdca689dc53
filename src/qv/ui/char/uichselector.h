// uichselector.h - the row of cards on the select screen: one for each place, with a living portrait of who stands
// there.
//
// The select screen adds the cards. Portraits are drawn into textures each frame; where the device cannot do that,
// cards show the land alone.
#pragma once
#include "engine/frame/frame.h"
#include "qv/net/cli/gc.h"
#include "qv/ui/char/uichmodel.h"

void UiCharSelectorProc(const FrameMsg & msg);  // no createParam. Tells CardChosen (uicardselect.h)

// Null: an empty place.
void UiCharSelectorAdd(FrameId selector, const CharacterSummary * character, const UiCharModelRef & figure);
void UiCharSelectorClear(FrameId selector);
void UiCharSelectorSelect(FrameId selector, u32 place);  // or UI_CARD_NONE; tells nobody
