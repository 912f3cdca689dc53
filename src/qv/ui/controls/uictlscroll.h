// uictlscroll.h - slider and scroll bar in the game's skin. ctlslider.h and ctlscroll.h have their functions.
#pragma once
#include "engine/controls/ctlscroll.h"
#include "qv/ui/uiart.h"

void UiCtlSliderProc(const FrameMsg & msg);
void UiCtlScrollProc(const FrameMsg & msg);

// A scroll bar with another skin uses UiCtlScrollProc as its base class, and draws its parts by UiCtlScrollDraw.
struct UiScrollArt {
    const UiArtList & arrows;  // a cell for each SkinArrow
    const SkinArt & track;
    const SkinArt & thumb;
};
bool UiCtlScrollDraw(const FrameMsg & msg, const UiScrollArt & art);  // false: not one of these parts
