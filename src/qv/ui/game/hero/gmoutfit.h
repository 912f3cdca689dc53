// gmoutfit.h - sets appearance and equipment of dolls (gmdoll.h), fades them in, and shows rows of portraits.
#pragma once
#include "qv/ui/controls/uictlinstance.h"
#include "qv/ui/game/panels/gmdoll.h"

u32 GmOutfitGetOwnAppearance();  // of the player's character, without a disguise
// Shows the items that are equipped in this inventory. slotMask: bit flags; all others are shown empty.
void GmOutfitSetItems(FrameId doll, u32 inventory, u32 slotMask);
void GmOutfitSetDisguise(FrameId doll, const struct CharModelOverride & disguise);  // only its clothes
// Hides what the player has chosen to hide on this type of map. isPlayer false: shows everything.
void GmOutfitApplyVisibility(FrameId doll, bool isPlayer = true);

constexpr u32 ALL_DOLL_PARTS = ~0u;  // for GmDollSetHiddenParts
constexpr u32 PORTRAIT_COLOR_SELECTED = 0xFFF0D050, PORTRAIT_COLOR = 0xFF100060;

// Fades dolls in after a change. The owner passes a timer, and its events.
class GmOutfitFade {
public:
    void Start(FrameId owner, u32 timer);
    bool OnTimer(FrameId owner, u32 timer, f32 seconds);  // true: Alpha() has changed
    f32 Alpha() const { return m_alpha; }

private:
    f32 m_alpha = 1;
};

// --- row of selectable portraits

struct GmPortraits {  // createParam
    u32 count;
    void (*setAppearance)(FrameId doll, u32 index, uptr data);
    uptr data;
};
void GmPortraitsProc(const FrameMsg & msg);  // notifies with ListSelected
void GmPortraitsSet(FrameId row, const GmPortraits & portraits);
void GmPortraitsSelect(FrameId row, u32 index, bool scrollsIntoView = false);
