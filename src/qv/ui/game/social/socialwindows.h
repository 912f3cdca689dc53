// socialwindows.h - controls that the game view creates. Other windows of this folder are in gmwindows.h.
#pragma once
#include "engine/frame/frame.h"

constexpr u32 SPEECH_PORTRAIT_RIGHT = FRAME_STYLE_EX;  // style of SpeechProc: portrait at the right
constexpr u32 CREDITS_IN_WINDOW = FRAME_STYLE_EX;  // style of CreditsProc: in a window, not over the world

void SpeechProc(const FrameMsg & msg);   // speech of an NPC with a portrait. createParam: const AgentSpoke *
void NoticesProc(const FrameMsg & msg);  // notices of the server
void CreditsProc(const FrameMsg & msg);
void AnimMonitorProc(const FrameMsg & msg);  // for developers; receives AnimMonitorAdd
