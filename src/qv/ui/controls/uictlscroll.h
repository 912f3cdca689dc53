// uictlscroll.h - the engine's slider and scroll bar (ctlslider.h, ctlscroll.h) in the game's skin.
#pragma once
#include "engine/controls/ctlscroll.h"

void UiCtlSliderProc(const FrameMsg & msg);
void UiCtlScrollProc(const FrameMsg & msg);
