// acctcliunlock.h - what the account has unlocked for all its characters: heroes, items, skills, maps. Of heroes and maps
// there are events alone: the topics of heroes and of places know which there are.
#pragma once
#include "qv/state/topictypes.h"

bool AcctCliIsSkillUnlocked(u32 skill);
bool AcctCliIsPvpUnlocked(u32 unlock);  // a row of ConstItemPvpGetUnlock
bool AcctCliPvpUnlocksReady();          // false: the server has not told yet; PvpUnlocksReady will

u32 AcctCliGetHeroClass(u32 hero);  // how an unlocked one looks (chcli.h); 0: it is not known

bool AcctCliGetUnlockDescription(u32 unlock, const CodedChar ** title, const CodedChar ** text);

// --- Events

struct HeroUnlocked {
    u32 hero;
};
struct ItemUnlocked {
    u32 unlock;
};
struct MissionUnlocked {
    u32 feature;
    bool isNew;
};
struct SkillUnlocked {
    u32 skill;
};
struct SkillUnlocksReplaced {};
struct UnlocksReplaced {};
struct PvpUnlocksReady {};
