// uictledit.h - the game's fields to type into: the engine's edit (ctledit.h, which has its functions, styles and
// notifications) in the skin.
#pragma once
#include "engine/controls/edit/ctledit.h"
#include "engine/controls/edit/ctleditcomplete.h"

void UiCtlEditProc(const FrameMsg & msg);              // no createParam
void UiCtlEditAutoCompleteProc(const FrameMsg & msg);  // with the functions of ctleditcomplete.h
void UiCtlEditBoxProc(const FrameMsg & msg);           // the skin alone, on top of an edit

// A field with its name at the left. It takes an edit's functions, and notifies as one.
struct UiLabeledEdit {  // createParam
    u32 styles;         // of the edit
    const CodedChar * label;
};
void UiCtlLabeledEditProc(const FrameMsg & msg);
Coord2f UiCtlLabeledEditGetLabelSize(FrameId edit);
void UiCtlLabeledEditSetLabelColor(FrameId edit, u32 color);  // ARGB
