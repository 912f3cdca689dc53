// vnbag.h - which of the player's bags merchants show.
#pragma once
#include "host/types.h"

u32 VnBagPrefFlag(u32 bag);  // the preference that says so; ~0: it is no bag of his
