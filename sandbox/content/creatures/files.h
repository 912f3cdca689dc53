// files.h - the beasts of the sandbox. Those on a man's bones are made beside people (people/monsters.h).
#pragma once
#include "host/types.h"

enum CreatureFile : u32 {
    CREATURE_WOLF = 3110000,
    CREATURE_SPIDER = 3110010,
    CREATURE_HOUND = 3110020
};
