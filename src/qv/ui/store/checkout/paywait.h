// paywait.h - says that the server is being asked, and keeps the player from everything else until it is destroyed.
#pragma once
#include "engine/frame/frame.h"

FrameId PayWaitCreate(FrameId parent, u32 childCode);
