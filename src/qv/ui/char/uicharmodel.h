// uicharmodel.h - common functions for character models that screens and windows show outside of the world: their
// light, their weapons, and the matching stance.
//
// All of them share the lights. Add a reference while you show models, and assign the light zone to them in each
// frame.
#pragma once
#include "qv/composite/cps.h"

void UiCharModelAddLightRef();
void UiCharModelReleaseLightRef();
void UiCharModelSetLightZone(u32 count, const HGrModel * models);

enum UiCharModelFlag : u32 {
    UI_CHAR_MODEL_NO_HEAD = 0x1,   // hides this item, as the flags below do
    UI_CHAR_MODEL_NO_BLEND = 0x2,  // changes the stance without a transition
    UI_CHAR_MODEL_NO_COSTUME = 0x4,
    UI_CHAR_MODEL_NO_COSTUME_HEAD = 0x8,
};

// Updates one slot, given the items of all slots, because a two-handed weapon hides the off-hand item. colors: one
// per slot, or null.
void UiCharModelSetSlot(HComposite composite, HModel model, const u32 (&items)[CPS_SLOTS], const u32 * colors,
                        u32 slot, u32 flags = 0);
// item = 0: unarmed. skipsBlend: without a transition.
void UiCharModelPlayStance(HModel model, u32 item, bool skipsBlend);
