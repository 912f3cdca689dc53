// store.h - the shop of the game's maker.
#pragma once
#include "engine/frame/frame.h"

void StoreProc(
    const FrameMsg & msg);  // createParam: what it shows first. Notifies FRAME_NOTIFY_EX when it is left
