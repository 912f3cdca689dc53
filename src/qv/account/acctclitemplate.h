// acctclitemplate.h - templates: skill bars and equipment that the player has saved, as files and as codes
// that he can pass on.
#pragma once
#include "qv/state/gameevents.h"

enum TemplateType : u32 {
    TEMPLATE_SKILLS,
    TEMPLATE_EQUIPMENT,
    TEMPLATE_NONE,
};

TemplateType AcctCliTemplateCodeGetType(const char16_t * code);
