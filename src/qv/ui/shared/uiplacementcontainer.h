// uiplacementcontainer.h - a container for notices over the game. It places all of them at the same position: at the
// edge or corner of the screen that it is nearest to.
#pragma once
#include "engine/frame/frame.h"

void UiPlacementContainerProc(const FrameMsg & msg);

struct UiPlacementItem {
    u32 styles;
    u32 childCode;
    FrameProc proc;
    FrameParam param = nullptr;
};
FrameId UiPlacementContainerAddItem(FrameId container, const UiPlacementItem & item);
void UiPlacementContainerRemoveItem(FrameId container, u32 childCode);
FrameId UiPlacementContainerGetItem(FrameId container, u32 childCode);  // may return FRAME_NONE
