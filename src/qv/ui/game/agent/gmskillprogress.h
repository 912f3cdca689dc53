// gmskillprogress.h - a skill in use: its icon, and a bar that fills until the skill takes effect.
#pragma once
#include "engine/controls/ctlprogress.h"

constexpr u32 GM_SKILL_PROGRESS_NO_ICON = FRAME_STYLE_EX;  // a style

// Notifies its parent with ProgressDone when the bar is full, and with MousePressed.
void GmSkillProgressProc(const FrameMsg & msg);  // createParam: const u32 *, the skill
void GmSkillProgressStart(FrameId progress, f32 seconds);
void GmSkillProgressShowExecuted(FrameId progress);  // the skill has taken effect
void GmSkillProgressShowInstant(FrameId progress);   // the skill takes effect without activation time
void GmSkillProgressShowInterrupted(FrameId progress);
