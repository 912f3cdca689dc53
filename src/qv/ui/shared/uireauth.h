// uireauth.h - replaces the friends list when the player must log in again to see it.
#pragma once
#include "engine/frame/frame.h"

void UiReauthPanelProc(const FrameMsg & msg);  // no createParam
