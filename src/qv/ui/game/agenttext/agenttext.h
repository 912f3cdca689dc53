// agenttext.h - texts over agents: names, speech bubbles, floating numbers. They avoid overlapping each other.
//
// The game view has one frame for all of them, which creates a child for each text (attexts.h). Call AgentTextUpdate
// once per frame, after the camera has moved.
#pragma once
#include "engine/frame/frame.h"

void AgentTextsProc(const FrameMsg & msg);
void AgentTextUpdate();
