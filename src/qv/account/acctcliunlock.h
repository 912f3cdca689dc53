// acctcliunlock.h - what the account has unlocked for all its characters: heroes, items, skills and maps. For heroes
// and maps there are only events, because other topics store which ones are available.
#pragma once
#include "qv/state/topictypes.h"

bool AcctCliIsSkillUnlocked(u32 skill);
bool AcctCliIsPvpUnlocked(u32 unlock);  // a row of ConstItemPvpGetUnlock
bool AcctCliPvpUnlocksReady();          // false: not received yet; PvpUnlocksReady follows

u32 AcctCliGetHeroClass(u32 hero);  // the class with the hero's appearance (chcli.h); 0: unknown

bool AcctCliGetUnlockDescription(u32 unlock, const CodedChar ** title, const CodedChar ** text);

// --- events ---

struct HeroUnlocked {
    u32 hero;
};
struct ItemUnlocked {
    u32 unlock;
};
struct MissionUnlocked {
    u32 map;
    bool isNew;
};
struct SkillUnlocked {
    u32 skill;
};
struct SkillUnlocksReplaced {};
struct UnlocksReplaced {};
struct PvpUnlocksReady {};
