// socialwindows.h - what the game view makes of this folder besides its windows.
#pragma once
#include "engine/frame/frame.h"

void SpeechProc(const FrameMsg & msg);       // what somebody says by himself. createParam: const AgentSpoke *
void NoticesProc(const FrameMsg & msg);      // of the server
void CreditsProc(const FrameMsg & msg);      // FRAME_STYLE_EX: in a window
void AnimMonitorProc(const FrameMsg & msg);  // for developers; hears AnimMonitorAdd
