// tmplmenu.h - a small button beside skills or equipment: saves them as a template, loads one, and manages all of them.
#pragma once
#include "qv/account/acctclitemplate.h"
#include "qv/ui/game/view/gmwindows.h"

void TmplMenuProc(const FrameMsg & msg);  // no createParam; offers only to manage them until it has a type

struct TmplMenuSetAgent {  // whose; 0: nobody's
    static constexpr u32 ID = 70;
    u32 agent;
};
struct TmplMenuSetType {
    static constexpr u32 ID = 71;
    TemplateType type;
};
