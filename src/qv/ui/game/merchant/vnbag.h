// vnbag.h - which of the player's bags merchants show.
#pragma once
#include "qv/pref/prlist.h"

PrefFlag VnBagGetPrefFlag(u32 bag);  // set if the bag is shown. PREF_FLAGS: invalid bag
