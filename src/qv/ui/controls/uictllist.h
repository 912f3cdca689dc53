// uictllist.h - lists and drop lists in the game's skin. ctllist.h and ctldroplist.h have their functions.
#pragma once
#include "engine/controls/list/ctldroplist.h"
#include "engine/controls/list/ctllist.h"

void UiCtlListProc(const FrameMsg & msg);
void UiCtlDropListProc(const FrameMsg & msg);
void UiCtlDropListPopupProc(const FrameMsg & msg);  // the list that a drop list opens
