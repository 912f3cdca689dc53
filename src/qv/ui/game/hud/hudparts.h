// hudparts.h - the parts of the display in this folder, as the game view makes them.
#pragma once
#include "engine/frame/frame.h"

void StartMenuBarProc(const FrameMsg & msg);      // startmenu.h
void HudMissionStatusProc(const FrameMsg & msg);  // in a container
void HudMissionProgressProc(const FrameMsg & msg);
void HudLevelProgressProc(const FrameMsg & msg);  // BtnClicked: the player wants to spend his points
void HudCinematicProc(const FrameMsg & msg);      // bars, words and colours of scenes; always there
void HudNoticeProc(const FrameMsg & msg);         // createParam: const NotifyText *
void HudHintProc(const FrameMsg & msg);           // const HintShow *
void HudFlashProc(const FrameMsg & msg);          // const ScreenFlash *
void HudPerformanceProc(const FrameMsg & msg);
