// friendrename.h - asks what a friend shall be called in the player's list.
#pragma once
#include "engine/frame/frame.h"

void FriendRenameProc(const FrameMsg & msg);  // createParam: a FriendRecord
