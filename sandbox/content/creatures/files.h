// files.h - models of animal monsters. Human-like monsters are made in the people topic.
#pragma once
#include "host/types.h"

enum CreatureFile : u32 {
    CREATURE_WOLF = 3110000,
    CREATURE_SPIDER = 3110010,
    CREATURE_HOUND = 3110020
};
