// tmplrules.h - whether a template fits a character, and how it is applied. The character is the player's own or one
// of their heroes.
#pragma once
#include "engine/text/text.h"
#include "qv/account/acctclitemplate.h"
#include <string>

enum TmplProblem : u32 {  // bit flags
    TMPL_NO_PROBLEM = 0,
    TMPL_NOT_ON_THIS_MAP = 0x1,      // only in outposts
    TMPL_SECONDARY_LOCKED = 0x2,     // the character has not learned the secondary profession
    TMPL_CHAPTER_MISSING = 0x4,      // of the secondary profession, for PvE
    TMPL_CHAPTER_MISSING_PVP = 0x8,  // the same for PvP
    TMPL_OTHER_PROFESSION = 0x10,
    TMPL_WRONG_CHARACTER = 0x20,  // equipment, which is only for PvP characters and heroes
};
struct TmplCheckResult {
    u32 problemFlags = TMPL_NO_PROBLEM;  // TmplProblem
    u32 primary = 0;                     // professions of the template; 0: any
    u32 secondary = 0;
};
TmplCheckResult TmplCheckBuild(u32 agent, const TemplateBuild & build);
const CodedChar * TmplGetProblemText(u32 agent, const TmplCheckResult & result);  // null: no explanation
const CodedChar * TmplGetTypeName(TemplateType type);
// for notices: relative to the templates' root folder, with slashes
const CodedChar * TmplFormatPath(std::u16string path);

// False: nothing was changed, because the template does not fit, or all equipped items are the character's own finds.
bool TmplApplyBuild(u32 agent, const TemplateBuild & build);
TemplateBuild TmplGetCurrentSkills(u32 agent);  // the character's current skills

// Reads the character's PvP equipment, without costumes. False: the server has not sent it yet.
bool TmplGetCurrentEquipment(u32 agent, TemplateBuild * build);

u32 TmplToMapSkill(u32 skill);     // the version of the skill on this map
u32 TmplToStoredSkill(u32 skill);  // the version of the skill that templates store
