// vnbag.h - which of the player's bags merchants show.
#pragma once
#include "qv/pref/prlist.h"

PrefFlag VnBagPrefFlag(u32 bag);  // the preference that says so; PREF_FLAGS: it is no bag of his
