// locationtag.h - a location on the world map: its icons, and its name below them.
//
// The icons receive mouse input, the name does not.
#pragma once
#include "engine/frame/frame.h"

// createParam: const u32 *, the map's ID. Notifies its parent with BtnClicked.
void LocationTagProc(const FrameMsg & msg);

// While the complete world is visible, most locations show only a seal, and names are hidden.
void LocationTagSetZoomedOut(FrameId tag, bool isZoomedOut);
