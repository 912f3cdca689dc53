// uimapthumb.h - the thumbnail of a map, square and with a frame. It is downloaded if necessary.
#pragma once
#include "engine/frame/frame.h"

void UiCtlMapThumbProc(const FrameMsg & msg);  // createParam: const u32 *, the map's id
void UiCtlMapThumbSetMap(FrameId thumb, u32 map);
