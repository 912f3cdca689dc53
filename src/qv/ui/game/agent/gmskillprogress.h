// gmskillprogress.h - a skill in use: its icon, and a bar that runs until it works.
#pragma once
#include "engine/frame/frame.h"

constexpr u32 GM_SKILL_PROGRESS_NO_ICON = FRAME_STYLE_EX;  // a style

enum GmSkillProgressNotify : u32 {
    GM_SKILL_PROGRESS_NOTIFY_DONE = FRAME_NOTIFY_EX,  // its bar has come to the end
    GM_SKILL_PROGRESS_NOTIFY_PRESSED,                 // param1: a const FrameMouse *
};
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
