// tmplrules.h - whether a template fits a character, why not, and what becomes of him when it is loaded.
//
// A character is the player's own or one of his heroes.
#pragma once
#include "engine/text/text.h"
#include "qv/account/acctclitemplate.h"
#include <string>

enum TmplFault : u32 {  // bits
    TMPL_FITS = 0,
    TMPL_NOT_HERE = 0x1,             // in towns alone
    TMPL_SECONDARY_LOCKED = 0x2,     // he has not learned the second profession
    TMPL_CHAPTER_MISSING = 0x4,      // it belongs to a chapter that the account lacks,
    TMPL_CHAPTER_MISSING_PVP = 0x8,  // or lacks for fights between players
    TMPL_OTHER_PROFESSION = 0x10,
    TMPL_NOT_FOR_HIM = 0x20,  // equipment, which is for characters who fight players, and for heroes
};
struct TmplFit {
    u32 faults = TMPL_FITS;  // TmplFault
    u32 primary = 0;         // professions that the template is for; 0: any
    u32 secondary = 0;
};
TmplFit TmplCheck(u32 agent, const TemplateBuild & build);
const CodedChar * TmplGetFaultText(u32 agent, const TmplFit & fit);  // null: nothing is to be said
const CodedChar * TmplGetTypeName(TemplateType type);
const CodedChar * TmplGetShownPath(std::u16string path);  // for notices: below the folder of all templates

// Requests the record of the player's own PvP equipment if it is missing or lacks an item that is equipped now.
// TmplApply needs it for templates that only change upgrades.
void TmplNeedWorn(u32 agent);
// False: nothing was asked for, since it does not fit, or he wears only what he has found or bought himself.
bool TmplApply(u32 agent, const TemplateBuild & build);
TemplateBuild TmplCaptureSkills(u32 agent);  // as he has them now

// Of the equipment that has come for him, without costumes. False: it is still on its way.
bool TmplCaptureEquipment(u32 agent, TemplateBuild * build);

u32 TmplSkillToMapVersion(u32 skill);  // as this map has it
u32 TmplSkillStored(u32 skill);        // as templates keep it
