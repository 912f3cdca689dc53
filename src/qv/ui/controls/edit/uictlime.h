// uictlime.h - the input method's windows (engine/controls/edit/ctlime.h) in the game's skin.
#pragma once
#include "engine/controls/edit/ctlime.h"

void UiCtlImeCandProc(const FrameMsg & msg);
void UiCtlImeReadingProc(const FrameMsg & msg);
