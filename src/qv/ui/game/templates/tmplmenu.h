// tmplmenu.h - a small button beside skills or equipment: saves them as a template, loads one, and manages all of them.
#pragma once
#include "qv/account/acctclitemplate.h"
#include "qv/ui/game/view/gmwindows.h"

void TmplMenuProc(const FrameMsg & msg);  // no createParam; offers only to manage them until it has a type
void TmplMenuSetAgent(FrameId menu, u32 agent);  // whose; 0: nobody's
void TmplMenuSetType(FrameId menu, TemplateType type);
