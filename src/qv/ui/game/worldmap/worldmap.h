// worldmap.h - the world map, which covers the whole screen. The rest of the interface is hidden while it is open.
#pragma once
#include "engine/frame/frame.h"

// createParam: const u32 *, the world. Notifies its parent with BtnClicked when the player closes it.
void WorldMapProc(const FrameMsg & msg);
