// gmskillprogress.h - a skill in use: its icon, and a bar that runs until it works.
#pragma once
#include "engine/controls/ctlprogress.h"

constexpr u32 GM_SKILL_PROGRESS_NO_ICON = FRAME_STYLE_EX;  // a style

// Tells ProgressDone when its bar has come to the end, and MousePressed.
void GmSkillProgressProc(const FrameMsg & msg);  // createParam: const u32 *, the skill

struct GmSkillProgressExecuted {  // he has done it
    static constexpr u32 ID = 70;
};
struct GmSkillProgressAtOnce {  // it needed no time
    static constexpr u32 ID = 71;
};
struct GmSkillProgressInterrupted {
    static constexpr u32 ID = 72;
};
struct GmSkillProgressRun {
    static constexpr u32 ID = 73;
    f32 seconds;
};
