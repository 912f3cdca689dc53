// windows.h - asks the game's state what windows ask it, and looks up what they look up of the answers.
#pragma once
#include "host/types.h"

void ReadAsWindows(u32 id);  // of whatever has one: agents, items, players, quests
