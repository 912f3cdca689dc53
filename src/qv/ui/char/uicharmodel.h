// uicharmodel.h - what all figures have in common that screens and windows show outside of the world: their light,
// what they hold, and how they stand with it.
//
// The light belongs to all of them: who shows figures takes it while he does, and puts each picture's models into it.
#pragma once
#include "qv/composite/cps.h"

void UiCharModelAddLightRef();
void UiCharModelReleaseLightRef();
void UiCharModelSetLightZone(u32 count, const HGrModel * models);

enum UiCharModelFlag : u32 {
    UI_CHAR_MODEL_NO_HEAD = 0x1,  // the slot stays empty
    UI_CHAR_MODEL_CUT = 0x2,      // he stands as he should at once
    UI_CHAR_MODEL_NO_COSTUME = 0x4,
    UI_CHAR_MODEL_NO_COSTUME_HEAD = 0x8,
};

// One slot, given what lies in all of them: who holds a thing with both hands has nothing else in them.
void UiCharModelSetSlot(HComposite composite, HModel model, const u32 (&items)[CPS_SLOTS], const u32 * colors,
                        u32 slot, u32 flags);                    // colors: one a slot, or null
void UiCharModelPlayStance(HModel model, u32 item, bool isCut);  // item 0: empty hands
