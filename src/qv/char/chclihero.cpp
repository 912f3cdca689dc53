#include "qv/char/chclihero.h"
#include "qv/state/topic.h"

const TopicMessages CHCLIHERO_MESSAGES = {};

const HeroEntry * CharCliHeroEnum(u32 *) { return nullptr; }
u32               CharCliHeroGetCount() { return 0; }
const HeroEntry * CharCliHeroGetByAgent(u32) { return nullptr; }
const HeroData *  CharCliHeroDataGet(u32) { return nullptr; }
const PetData *   CharCliPetEnum(u32 *) { return nullptr; }
const PetData *   CharCliPetGet(u32) { return nullptr; }
bool              CharCliHeroToggleSkill(u32, u32) { return false; }
bool              CharCliHeroUseSkill(u32, u32, u32) { return false; }
bool              CharCliHeroCancelSkill(u32, u32) { return false; }
u32               CharCliHeroLimit() { return 0; }
const HeroData *  CharCliHeroPoolEnum(u32 *) { return nullptr; }
bool              CharCliHeroIsDisabled(u32) { return false; }
bool              CharCliHeroAddToParty(u32) { return false; }
bool              CharCliHeroKickFromParty(u32) { return false; }
bool              CharCliHeroSetAiMode(u32, u32) { return false; }
bool              CharCliHeroLockTarget(u32, u32) { return false; }
bool              CharCliHeroDropBundle(u32) { return false; }
bool              CharCliSetAppearance(u32) { return false; }
bool              CharCliMercenaryCreate(u32, u32) { return false; }
bool              CharCliMercenaryRelease(u32) { return false; }
