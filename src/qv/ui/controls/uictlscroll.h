// uictlscroll.h - the engine's slider and scroll bar (ctlslider.h, ctlscroll.h) in the game's skin.
#pragma once
#include "engine/controls/ctlscroll.h"
#include "qv/ui/uiart.h"

void UiCtlSliderProc(const FrameMsg & msg);
void UiCtlScrollProc(const FrameMsg & msg);

// A scroll bar of other looks stands on UiCtlScrollProc, and draws its parts with pictures of its own.
struct UiScrollArt {
    const UiArtList & arrows;  // a cell for each SkinArrow
    const SkinArt & track;
    const SkinArt & thumb;
};
bool UiCtlScrollDraw(const FrameMsg & msg, const UiScrollArt & art);  // false: it is no such part
