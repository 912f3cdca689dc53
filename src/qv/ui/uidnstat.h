// uidnstat.h - a small sign of how good the connection is, with its figures in a tip, and of what is being downloaded.
#pragma once
#include "engine/frame/frame.h"

void DnStatProc(const FrameMsg & msg);

void DnStatSetAllowed(bool isAllowed);  // whether downloads are shown: not while the loading screen does it
