// gameskills.h - what the sandbox's skills have to do with its other topics.
#pragma once
#include "sandbox/peer/game/gameworld.h"

void GamePutSkill(GamePlayer & player, u32 slot, u32 skill);  // on his bar
void GameOpenTome(GamePlayer & player, u32 item);             // offers what it can teach
