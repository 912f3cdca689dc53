// chclihero.h - heroes, pets and mercenaries, and the stylist, who changes the player's appearance.
//
// The pool contains all heroes of the character. Heroes in the party are active, in an order of their own.
#pragma once
#include "qv/state/topictypes.h"

struct ActiveHero {  // a hero in the party
    u32 heroId;
    u32 agent;
    u32 inventory;
    u32 aiMode;  // 0 fight, 1 guard, 2 avoid
    u32 target;  // the locked target; 0: none
};
struct HeroData {
    u32 heroId;
    u32 agent;  // 0: not active
    u32 level;
    u32 primary;
    u32 secondary;
    u32 model[2];
    u32 flags;
    bool hasName;
    char16_t name[20];
    // Items and dyes of a mercenary, in the format of CharModelOverride.
    u32 items[5];
    u32 dyes[5];
};
struct PetData {
    u32 agent;
    u32 owner;
    const CodedChar * name;
    u32 aiMode;
    u32 model[2];
    u32 target;
};

// Start with cursor 0; null at the end.
const ActiveHero * CharCliHeroEnum(u32 * cursor);
u32 CharCliHeroGetCount();
u32 CharCliHeroLimit();  // the maximum number of heroes in a party on this map
const ActiveHero * CharCliHeroGetByAgent(u32 agent);
const HeroData * CharCliHeroPoolEnum(u32 * cursor);
const HeroData * CharCliHeroDataGet(u32 hero);
bool CharCliHeroIsDisabled(u32 hero);  // cannot join the party at the moment
const PetData * CharCliPetEnum(u32 * cursor);
const PetData * CharCliPetGet(u32 agent);  // null: not a pet

// Requests return false if nothing was sent. Heroes in the party are identified by their agents.
constexpr u32 CHAR_AI_MODES = 3;
bool CharCliHeroAddToParty(u32 hero);     // only in towns
bool CharCliHeroKickFromParty(u32 hero);  // only in towns; HEROES: all heroes
bool CharCliHeroSetAiMode(u32 agent, u32 mode);
bool CharCliHeroLockTarget(u32 agent, u32 target);  // 0: the hero chooses
bool CharCliHeroDropBundle(u32 agent);
bool CharCliHeroToggleSkill(u32 agent, u32 slot);           // whether the hero may use the skill on its own
bool CharCliHeroUseSkill(u32 agent, u32 slot, u32 target);  // not in towns
bool CharCliHeroCancelSkill(u32 agent, u32 slot);           // not in towns

bool CharCliSetAppearance(u32 appearance);  // the player's own; the stylist has already been paid
// A mercenary is a hero that copies the player's character.
bool CharCliMercenaryCreate(u32 hero, u32 voice);
bool CharCliMercenaryRelease(u32 hero);

// --- events ---

struct HeroActivated {
    const ActiveHero * hero;
};
struct HeroAddedToPool {
    const HeroData * hero;
};
struct HeroModeChanged {
    u32 hero, agent, aiMode;
};
struct HeroDeactivated {
    u32 hero, agent;
};
struct HeroDisabled {
    u32 hero;
};
struct HeroEnabled {
    u32 hero;
};
struct HeroAppearanceChanged {
    u32 hero, agent;
};
struct HeroTargetLocked {
    u32 hero, agent, target;
};
struct StylistOpened {};
struct MercenariesOpened {};
struct PetAgentChanged {
    u32 agent;
};
struct PetRemoved {
    u32 pet;
};
struct PetModeChanged {
    u32 pet, aiMode;
};
struct PetTargetLocked {
    u32 pet, target;
};
struct PetChanged {
    u32 pet;
};
