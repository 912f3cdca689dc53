// uimapthumb.h - the picture of a map, square and in a frame. It is downloaded if need be.
#pragma once
#include "engine/frame/frame.h"

void UiCtlMapThumbProc(const FrameMsg & msg);  // createParam: a map's id, a u32 *
void UiCtlMapThumbSetMap(FrameId thumb, u32 map);
