// agenttext.h - what is written over agents: names, speech, floating numbers. None of it lies over another.
//
// The game view has one frame for them all. It makes another one for each text (attexts.h); together they are placed once a
// frame, after the camera has moved.
#pragma once
#include "engine/frame/frame.h"

void AgentTextsProc(const FrameMsg & msg);
void AgentTextUpdate();
