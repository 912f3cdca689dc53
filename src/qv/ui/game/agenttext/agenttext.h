// agenttext.h - what is written over agents: names, speech, floating numbers. None of it lies over another.
//
// The game view makes a frame for each text (attexts.h); all of them together are placed once a frame, after the camera
// has moved.
#pragma once
#include "host/types.h"

void AgentTextUpdate();
