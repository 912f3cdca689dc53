// hudparts.h - the HUD elements of this folder, which the game view creates.
#pragma once
#include "engine/frame/frame.h"

void StartMenuBarProc(const FrameMsg & msg);      // startmenu.h
void HudMissionStatusProc(const FrameMsg & msg);  // the panels at the top of the screen
void HudMissionProgressProc(const FrameMsg & msg);
// notifies its parent with BtnClicked when the player wants to spend attribute points
void HudLevelProgressProc(const FrameMsg & msg);
void HudCinematicProc(const FrameMsg & msg);
void HudNoticeProc(const FrameMsg & msg);  // createParam: const NotifyText *
void HudHintProc(const FrameMsg & msg);    // createParam: const HintShow *
void HudFlashProc(const FrameMsg & msg);   // createParam: const ScreenFlash *
void HudPerformanceProc(const FrameMsg & msg);
