// tmplmenu.h - the template button beside skills and equipment. Its menu saves and loads templates, and opens their
// management.
#pragma once
#include "qv/account/acctclitemplate.h"
#include "qv/ui/game/view/gmwindows.h"

// no createParam; until the type is set, the menu only offers the management
void TmplMenuProc(const FrameMsg & msg);
void TmplMenuSetAgent(FrameId menu, u32 agent);  // 0: no character
void TmplMenuSetType(FrameId menu, TemplateType type);
