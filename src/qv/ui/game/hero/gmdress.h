// gmdress.h - puts on figures (gmdoll.h) what somebody looks like and wears, and fades them in.
#pragma once
#include "qv/ui/controls/uictlinstance.h"
#include "qv/ui/game/panels/gmdoll.h"

u32 GmOutfitGetOwnAppearance();  // the player's character's appearance, also when he is disguised
// What is worn there, in these slots; else nothing.
void GmOutfitSetItems(FrameId doll, u32 inventory, u32 slots);
void GmOutfitSetDisguise(FrameId doll, const struct CharModelOverride & disguise);  // its clothes
void GmOutfitApplyVisibility(FrameId doll, bool isPlayer);  // what the player wants to be seen where he is

constexpr u32 DRESS_COLOR_CHOSEN = 0xFFF0D050, DRESS_COLOR = 0xFF100060, DRESS_COLOR_EMPTY = 0xFF50607A;

// Figures that change come back slowly. For a window with a timer of its own.
class GmOutfitFade {
public:
    void Start(FrameId owner, u32 timer);
    bool OnTimer(FrameId owner, u32 timer, f32 seconds);  // true: `Alpha` has changed
    f32 Alpha() const { return m_alpha; }

private:
    f32 m_alpha = 1;
};

// --- A row of small figures to choose from

struct GmPortraits {  // createParam
    u32 count;
    void (*dress)(FrameId doll, u32 index, uptr data);  // what figure `index` looks like
    uptr data;
};
void GmPortraitsProc(const FrameMsg & msg);                       // tells ListSelected
void GmPortraitsSet(FrameId row, const GmPortraits & portraits);  // other figures, or as many others
void GmPortraitsChoose(FrameId row, u32 index, bool scrollsThere = false);
