// gmskilltext.h - what is said about a skill.
#pragma once
#include "engine/text/text.h"

const CodedChar * GmSkillGetDescriptionFullConcise(u32 skill, bool isConcise);  // of no character
