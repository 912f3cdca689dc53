// gmskillprogress.h - a skill in use: its icon, and a bar that runs until it works.
#pragma once
#include "engine/controls/ctlprogress.h"

constexpr u32 GM_SKILL_PROGRESS_NO_ICON = FRAME_STYLE_EX;  // a style

// Tells ProgressDone when its bar has come to the end, and MousePressed.
void GmSkillProgressProc(const FrameMsg & msg);  // createParam: const u32 *, the skill
void GmSkillProgressRun(FrameId progress, f32 seconds);
void GmSkillProgressExecuted(FrameId progress);  // he has done it
void GmSkillProgressAtOnce(FrameId progress);    // it needed no time
void GmSkillProgressInterrupted(FrameId progress);
