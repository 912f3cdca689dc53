// files.h - models of animal monsters. Human-like monsters are made in the people topic.
#pragma once
#include "host/types.h"

enum CreatureFile : u32 {
    CREATURE_WOLF = 3110000,
    CREATURE_SPIDER = 3110010,
    CREATURE_HOUND = 3110020,
    CREATURE_DARK_WOLF = 3110030,
    CREATURE_RED_WOLF = 3110040,
    CREATURE_BLUE_SPIDER = 3110050,
    CREATURE_PALE_SPIDER = 3110060,
    CREATURE_BOAR = 3110070
};
