// uictlhideui.h - the switch that hides the whole interface while the player does nothing.
//
// While it is on, ten seconds without a key or the mouse hide everything, the pointer too; the next input brings it
// back. Its caption counts the seconds. There is one at a time: a new one takes the place of the previous.
#pragma once
#include "engine/controls/ctlbtn.h"

void UiCtlHideUiProc(const FrameMsg & msg);
void UiCtlHideUiArm(FrameId btn, bool isArmed);  // as if the player had switched it, but for its mark
