// uictlhideui.h - a check box that hides the whole interface while the player is idle.
//
// While it is checked, the interface and the cursor are hidden after ten seconds without input, and shown again on
// the next input. The caption counts down the seconds. Only one exists at a time: a new one destroys the previous
// one.
#pragma once
#include "engine/controls/ctlbtn.h"

void UiCtlHideUiProc(const FrameMsg & msg);
void UiCtlHideUiSetActive(FrameId btn, bool isActive);  // also checks or unchecks the box
