// uicardselect.h - a few large cards to choose from, on a bent track that can be scrolled.
//
// Cards count from 0 in the order in which they came. A click or an arrow key chooses one; the mouse makes the one below
// it larger.
#pragma once
#include "engine/frame/frame.h"

struct UiCardSelectParams {  // createParam; sizes in units of a view that is at least 2 wide
    Coord2f card;
    f32 trackNear;     // how far away the ends of the track are,
    f32 trackFar;      // and its middle
    u32 visibleCards;  // places, at least 2
};
void UiCardSelectProc(const FrameMsg & msg);

struct CardHovered {  // the pointer came onto it, or left it
    u32 card;
    bool isOver;
};
struct CardChosen {
    u32 card;
    bool isDouble;  // by a double click
};
struct CardRefused {  // a disabled card was clicked
    u32 card;
};

constexpr u32 UI_CARD_NONE = ~0u;
void UiCardSelectAdd(FrameId cards, bool isEnabled, HGrMaterial material, const FrameUvRect & texels = {});
void UiCardSelectAddImage(FrameId cards, bool isEnabled, u32 file);  // pale when it is disabled
void UiCardSelectClear(FrameId cards);
// Another one is chosen for a chosen one that goes.
void UiCardSelectEnable(FrameId cards, u32 card, bool isEnabled);
void UiCardSelectSetMaterial(FrameId cards, u32 card, HGrMaterial material);
void UiCardSelectSetLabel(FrameId cards, u32 card, const CodedChar * text, bool isUpright = false);
void UiCardSelectSelect(FrameId cards, u32 card);  // and scrolls it into view; tells nobody
u32 UiCardSelectGetSelected(FrameId cards);        // or none
bool UiCardSelectIsVisible(FrameId cards, u32 card);
void UiCardSelectFadeIn(FrameId cards);  // all cards come anew
