// ctleditcomplete.h - an edit (ctledit.h) that knows what the player may want to write.
//
// Below the field hangs a list of the candidates that begin with what he has typed; the first of them stands in the
// field, with the part that he has not typed selected. Up, Down and a click choose another.
#pragma once
#include "engine/controls/edit/ctledit.h"

// The list is there with the focus, also without a text.
constexpr u32 CTL_EDITAUTOCOMPLETE_STYLE_SHOW_ALL = 0x4000000;

void CtlEditAutoCompleteProc(const FrameMsg & msg);

struct EditCandidateSelected {};  // he has chosen a line of the list: told after the change

// Coded texts; those that are there already stay as they are.
void CtlEditAutoCompleteSetCandidates(FrameId edit, u32 count, const CodedChar * const * texts);

// --- for skins

struct CtlEditAutoCompleteMsgList {  // what does the list look like?
    static constexpr u32 ID = 83;
    FrameProc item;
    FrameProc list;
    f32 left = 0;   // from the field's edge
    f32 width = 0;  // more than the field's
    f32 above = 0;  // from the field, when the list stands above it
    f32 below = 0;
    f32 maxHeight = 100;
};
