// friendrename.h - a dialog to rename a friend in the player's list.
#pragma once
#include "engine/frame/frame.h"

void FriendRenameProc(const FrameMsg & msg);  // createParam: a FriendRecord
