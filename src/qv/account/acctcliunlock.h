// acctcliunlock.h - what the account has unlocked for all its characters: heroes, items, skills.
#pragma once
#include "qv/state/gameevents.h"

bool AcctCliIsSkillUnlocked(u32 skill);
bool AcctCliGetUnlockDescription(u32 unlock, u32 flags, const CodedChar ** title, const CodedChar ** text);
