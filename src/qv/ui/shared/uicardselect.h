// uicardselect.h - a carousel of large cards on a curved track, from which the player selects one.
//
// Cards are numbered from 0 in the order in which they were added. A click or an arrow key selects a card; the
// hovered card is enlarged.
#pragma once
#include "engine/frame/frame.h"

struct UiCardSelectParams {  // createParam; lengths in units of the view, which is at least 2 wide
    Coord2f cardSize;
    f32 trackEndZ;     // z of the track's ends
    f32 trackCentreZ;  // z of its centre
    u32 visibleCards;  // at least 2
};
void UiCardSelectProc(const FrameMsg & msg);

struct CardHovered {
    u32 card;
    bool isHovered;
};
struct CardChosen {
    u32 card;
    bool isDoubleClick;  // by a double click
};
struct CardRefused {  // a disabled card was clicked
    u32 card;
};

constexpr u32 UI_CARD_NONE = ~0u;
void UiCardSelectAdd(FrameId cards, HGrMaterial material, bool isEnabled = true,
                     const FrameUvRect & uvRect = {});
void UiCardSelectAddImage(FrameId cards, bool isEnabled, u32 file);  // dimmed if it is disabled
void UiCardSelectClear(FrameId cards);
// If the selected card is disabled, the next enabled one is selected.
void UiCardSelectEnable(FrameId cards, u32 card, bool isEnabled);
void UiCardSelectSetMaterial(FrameId cards, u32 card, HGrMaterial material);
void UiCardSelectSetLabel(FrameId cards, u32 card, const CodedChar * text, bool isLabelVertical = false);
void UiCardSelectSelect(FrameId cards, u32 card);  // also scrolls it into view; does not notify
u32 UiCardSelectGetSelected(FrameId cards);        // may return UI_CARD_NONE
bool UiCardSelectIsVisible(FrameId cards, u32 card);
void UiCardSelectFadeIn(FrameId cards);  // restarts the animation in which the cards appear
