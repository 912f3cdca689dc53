// ctleditcomplete.h - an edit control (ctledit.h) with auto-completion.
//
// A list below the field contains the candidates that begin with the typed text. The first one is completed in the
// field, with the added part selected. Up, Down and clicks select another candidate.
#pragma once
#include "engine/controls/edit/ctledit.h"

// Always shows the list while the field has the focus, even without a text.
constexpr u32 CTL_EDITAUTOCOMPLETE_STYLE_SHOW_ALL = 0x4000000;

void CtlEditAutoCompleteProc(const FrameMsg & msg);

struct EditCandidateSelected {};  // the player clicked on a candidate; sent after EditChanged

// Coded texts. Candidates that already exist are kept.
void CtlEditAutoCompleteSetCandidates(FrameId edit, u32 count, const CodedChar * const * texts);

// --- for skins

struct CtlEditAutoCompleteMsgList {  // appearance of the list
    static constexpr u32 ID = 83;
    FrameProc item;
    FrameProc list;
    f32 left = 0;   // from the field's left edge
    f32 width = 0;  // in addition to the field's width
    f32 above = 0;  // distance to the field if the list is above it
    f32 below = 0;  // distance to the field if the list is below it
    f32 maxHeight = 100;
};
