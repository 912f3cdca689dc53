// socialwindows.h - controls that the game view creates. Other windows of this folder are in gmwindows.h.
#pragma once
#include "engine/frame/frame.h"

void SpeechProc(const FrameMsg & msg);   // speech of an NPC with a portrait. createParam: const AgentSpoke *
void NoticesProc(const FrameMsg & msg);  // notices of the server
void CreditsProc(const FrameMsg & msg);  // style FRAME_STYLE_EX: in a window, not over the world
void AnimMonitorProc(const FrameMsg & msg);  // for developers; receives AnimMonitorAdd
