// uimapthumb.h - the picture of a map, square and in a frame. It is downloaded if need be.
#pragma once
#include "engine/frame/frame.h"

constexpr u32 UI_MAP_THUMB_NO_FRAME = FRAME_STYLE_EX;
constexpr u32 UI_MAP_THUMB_NO_TEXT = FRAME_STYLE_EX << 1;  // says nothing while the picture is on its way

void UiCtlMapThumbProc(const FrameMsg & msg);  // createParam: a map's id, a u32 *
void UiCtlMapThumbSetMap(FrameId thumb, u32 map);
