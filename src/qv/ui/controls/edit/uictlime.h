// uictlime.h - the windows of input methods (engine/controls/edit/ctlime.h) in the game's skin.
#pragma once
#include "engine/controls/edit/ctlime.h"

void UiCtlImeCandProc(const FrameMsg & msg);
void UiCtlImeReadingProc(const FrameMsg & msg);
