// avselect.h - whom the one key means that talks, opens, picks up and attacks.
//
// Skills go to the target (avapi.h), and that may be a foe far away. Who stands before a chest means the chest, as long as
// that foe has nothing to do with him.
#pragma once
#include "host/types.h"

u32 AvSelectGetInteracted();  // an agent; 0: nobody
