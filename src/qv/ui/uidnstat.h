// uidnstat.h - a small icon for the quality of the connection, with its figures in a tip, and one for downloads.
#pragma once
#include "engine/frame/frame.h"

void DnStatProc(const FrameMsg & msg);

// Whether downloads are shown: false while the loading screen shows them.
void DnStatSetAllowed(bool isAllowed);
