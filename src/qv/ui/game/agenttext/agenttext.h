// agenttext.h - what is written over agents: names, speech, floating numbers. None of it lies over another.
//
// The game view makes a frame for each text (the slots GM_SLOT_FLOAT_TEXT to GM_SLOT_PARTY_TEXT); all of them together are
// placed once a frame, after the camera has moved.
#pragma once
#include "host/types.h"

void AgentTextUpdate();
