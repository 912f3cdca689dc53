// uireauth.h - stands in the place of the list of friends while the player must log in anew to see it.
#pragma once
#include "engine/frame/frame.h"

void UiReauthPanelProc(const FrameMsg & msg);  // no createParam
