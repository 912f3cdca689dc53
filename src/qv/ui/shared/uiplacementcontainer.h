// uiplacementcontainer.h - holds what pops up over the game, all of it on one spot: at the edge of the screen that the
// container is nearest to.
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
FrameId UiPlacementContainerGetItem(FrameId container, u32 childCode);  // or none
