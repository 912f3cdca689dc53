// chclihero.h - heroes, pets and mercenaries, and the stylist who changes looks.
//
// The pool holds all heroes of the character; those in his party are activated, in an order of their own.
#pragma once
#include "qv/state/topictypes.h"

struct ActiveHero {  // an activated one
    u32 hero;
    u32 agent;
    u32 inventory;
    u32 mode;    // 0 fight, 1 guard, 2 avoid
    u32 target;  // locked on it; 0: none
};
struct HeroData {
    u32 hero;
    u32 agent;  // 0: not activated
    u32 level;
    u32 primary;
    u32 secondary;
    u32 model[2];
    u32 flags;
    bool hasName;
    char16_t name[20];
    u32 items[5];  // these two: what a mercenary wears, as CharModelOverride has it
    u32 dyes[5];
};
struct PetData {
    u32 agent;
    u32 owner;
    const CodedChar * name;
    u32 mode;
    u32 model[2];
    u32 target;
};

// A walk begins with a cursor of 0; null ends it.
const ActiveHero * CharCliHeroEnum(u32 * cursor);
u32 CharCliHeroGetCount();
u32 CharCliHeroLimit();  // the most of them in a party here
const ActiveHero * CharCliHeroGetByAgent(u32 agent);
const HeroData * CharCliHeroPoolEnum(u32 * cursor);
const HeroData * CharCliHeroDataGet(u32 hero);
bool CharCliHeroIsDisabled(u32 hero);  // he cannot come along now
const PetData * CharCliPetEnum(u32 * cursor);
const PetData * CharCliPetGet(u32 agent);  // null: it is not one of his

// Requests. False: nothing was sent. A hero in the party is named by his agent.
constexpr u32 CHAR_AI_MODES = 3;
bool CharCliHeroAddToParty(u32 hero);     // these two in towns alone
bool CharCliHeroKickFromParty(u32 hero);  // HEROES: all
bool CharCliHeroSetAiMode(u32 agent, u32 mode);
bool CharCliHeroLockTarget(u32 agent, u32 target);  // 0: he chooses himself
bool CharCliHeroDropBundle(u32 agent);
bool CharCliHeroToggleSkill(u32 agent, u32 slot);           // whether he may use it by himself
bool CharCliHeroUseSkill(u32 agent, u32 slot, u32 target);  // these two not in towns
bool CharCliHeroCancelSkill(u32 agent, u32 slot);

bool CharCliSetAppearance(u32 appearance);  // of the player's own; the stylist has been paid
// A copy of the player's character becomes one of his heroes, and goes again.
bool CharCliMercenaryCreate(u32 hero, u32 voice);
bool CharCliMercenaryRelease(u32 hero);

// --- Events

struct HeroActivated {
    const ActiveHero * hero;
};
struct HeroAddedToPool {
    const HeroData * hero;
};
struct HeroModeChanged {
    u32 hero, agent, mode;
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
    u32 pet, mode;
};
struct PetTargetLocked {
    u32 pet, target;
};
struct PetChanged {
    u32 pet;
};
