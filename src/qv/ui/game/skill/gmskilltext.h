// gmskilltext.h - what is said about a skill, and what a character can do with it.
//
// A description has its type ("Elite bane."), what it does, and the attribute that it grows with. Numbers that grow are
// green; between two ranks they show both ends. Coded text: good until the frame ends.
#pragma once
#include "engine/text/text.h"

constexpr u32 SKILL_RANK_MOST = 15;

const CodedChar * GmSkillGetDescription(u32 skill, u32 lowRank, u32 highRank, bool isConcise);
const CodedChar * GmSkillGetDescriptionFullConcise(u32 skill, bool isConcise);  // of no character
const CodedChar * GmSkillGetDescriptionFull(u32 skill);              // short, if the player likes it so
const CodedChar * GmSkillGetDescriptionAtRank(u32 skill, u32 rank);  // likewise

TextId GmSkillGetTypeText(u32 skill, bool isOfGroup);  // SKILL_TEXT_NONE: it has none
const CodedChar * GmSkillGetAttributeText(u32 skill);
const CodedChar * GmSkillFormatSeconds(f32 seconds);  // in quarters
constexpr TextId SKILL_TEXT_NONE{1};

u32 GmSkillGetRank(u32 skill, u32 agent);      // with which he uses it
bool GmSkillIsAvailable(u32 skill);            // on this map, to this character
bool GmSkillUseHotKey(u32 agent, u32 hotKey);  // on whom he means: his target, himself, or the nearest foe
