// worldmap.h - the map of the whole world. Everything else is hidden while it is open.
#pragma once
#include "engine/frame/frame.h"

// createParam: const u32 *, the world. It tells BtnClicked to be closed.
void WorldMapProc(const FrameMsg & msg);
