// gmskilltext.h - descriptions of skills, and queries about a character's use of them.
//
// A description consists of the type ("Elite bane."), the effect, and the attribute that the skill depends on.
// Numbers that depend on the rank are green; for a range of ranks they are ranges too. Returned coded texts are valid
// until the end of the frame.
#pragma once
#include "engine/text/text.h"

constexpr u32 SKILL_MAX_RANK = 15;

const CodedChar * GmSkillGetDescription(u32 skill, u32 lowRank, u32 highRank, bool isConcise);
// for all ranks that can be reached
const CodedChar * GmSkillGetDescriptionFullConcise(u32 skill, bool isConcise);
const CodedChar * GmSkillGetDescriptionFull(u32 skill);  // for all ranks; concise if the player prefers it
const CodedChar * GmSkillGetDescriptionAtRank(u32 skill, u32 rank);  // concise if the player prefers it

enum GmSkillTypeUse : u32 {
    GM_SKILL_TYPE_FOR_DESCRIPTION,
    GM_SKILL_TYPE_FOR_GROUP
};
TextId GmSkillGetTypeText(u32 skill, GmSkillTypeUse use);  // may be SKILL_TEXT_NONE
const CodedChar * GmSkillGetAttributeText(u32 skill);
const CodedChar * GmSkillFormatSeconds(f32 seconds);  // to a quarter of a second
constexpr TextId SKILL_TEXT_NONE{1};

u32 GmSkillGetRank(u32 skill, u32 agent);  // the rank at which the agent uses the skill
bool GmSkillIsAvailable(u32 skill);        // on this map, for the player's character
// picks the target: the selected one, the agent itself, or the nearest foe
bool GmSkillUseHotKey(u32 agent, u32 hotKey);
