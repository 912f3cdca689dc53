// uimapthumb.h - the picture of a map, square, in a frame and with a caption.
#pragma once
#include "engine/frame/frame.h"

constexpr u32 UI_MAP_THUMB_NO_FRAME = FRAME_STYLE_EX;
constexpr u32 UI_MAP_THUMB_NO_CAPTION = FRAME_STYLE_EX << 1;

void UiCtlMapThumbProc(const FrameMsg & msg);  // createParam: a map's id, a u32 *
void UiCtlMapThumbSetMap(FrameId thumb, u32 map);
