// paywait.h - a modal message while the client waits for the store's server. The caller destroys it.
#pragma once
#include "engine/frame/frame.h"

FrameId PayWaitDialogCreate(FrameId parent, u32 childCode);
