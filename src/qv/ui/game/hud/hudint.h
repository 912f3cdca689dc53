// hudint.h - the procedures of this folder, which the game view makes by their slots.
#pragma once
#include "engine/frame/frame.h"

void StartMenuBarProc(const FrameMsg & msg);
void HudMissionStatusProc(const FrameMsg & msg);
void HudMissionProgressProc(const FrameMsg & msg);
void HudLevelProgressProc(const FrameMsg & msg);
void HudSceneProc(const FrameMsg & msg);
void HudNoticeProc(const FrameMsg & msg);
void HudHintProc(const FrameMsg & msg);
void HudFlashProc(const FrameMsg & msg);
void HudPerformanceProc(const FrameMsg & msg);
