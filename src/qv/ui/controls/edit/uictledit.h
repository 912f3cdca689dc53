// uictledit.h - text fields in the game's skin. ctledit.h has their functions, styles and notifications.
#pragma once
#include "engine/controls/edit/ctledit.h"
#include "engine/controls/edit/ctleditcomplete.h"

void UiCtlEditProc(const FrameMsg & msg);  // no createParam
void UiCtlEditAutoCompleteProc(
    const FrameMsg & msg);                    // suggests completions; ctleditcomplete.h has its functions
void UiCtlEditBoxProc(const FrameMsg & msg);  // only the skin: subclasses an edit

// A text field with a label to its left. It has the functions and notifications of an edit.
struct UiLabeledEdit {  // createParam
    u32 styles;         // for the edit
    const CodedChar * label;
};
void UiCtlLabeledEditProc(const FrameMsg & msg);
Coord2f UiCtlLabeledEditGetLabelSize(FrameId edit);
void UiCtlLabeledEditSetLabelColor(FrameId edit, u32 color);  // ARGB
