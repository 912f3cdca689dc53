// uictllist.h - the engine's lists (ctllist.h, ctldroplist.h, which have their functions) in the game's skin.
#pragma once
#include "engine/controls/list/ctldroplist.h"
#include "engine/controls/list/ctllist.h"

void UiCtlListProc(const FrameMsg & msg);
void UiCtlDropListProc(const FrameMsg & msg);
void UiCtlDropListPopupProc(const FrameMsg & msg);  // the list that it opens
