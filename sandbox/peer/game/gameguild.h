// gameguild.h - what others ask of the sandbox's guilds.
#pragma once
#include "net/const/loginmsg.h"

u32 GameGuildFindHall(const NetKey & key);  // its map, or MISSIONS
