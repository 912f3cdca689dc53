// windowqueries.h - reads the game's state like the windows do, including the built-in data that its ids refer to.
#pragma once
#include "host/types.h"

void ReadAsWindows(u32 id);  // id: of an agent, an item, a player, a quest, and so on
