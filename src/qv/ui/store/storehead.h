// storehead.h - what frames the shop's pages: its name, a bar above them, and a word of warning below.
#pragma once
#include "engine/frame/frame.h"

void StoreLogoProc(const FrameMsg & msg);  // tells BtnClicked
void StoreTopBarProc(const FrameMsg & msg);
void StoreWarningProc(const FrameMsg & msg);
