// chcli.h - the characters of the instance: their players, their classes, and their appearance.
//
// The server sends classes, players and agents. A character is known as long as its agent exists. Names are ready for
// display: a hero's own, the name of the monster's class, or the player's.
#pragma once
#include "qv/state/topictypes.h"

void CharCliStart();  // at start-up: creates characters for agents of this type

enum CharAllegiance : u32 {  // relative to the player
    CHAR_SELF = 1,           // the player's own character or team
    CHAR_ANIMAL,
    CHAR_ENEMY,
    CHAR_ALLY,
    CHAR_MINION,
    CHAR_NEUTRAL,
};

enum CharStatus : u32 {  // conditions of a character, one bit each
    CHAR_STATUS_POISONED = 0x1,
    CHAR_STATUS_AILMENT = 0x2,  // any ailment
    CHAR_STATUS_TINTED = 0x4,
    CHAR_STATUS_LIMPING = 0x8,
    CHAR_STATUS_DEAD = 0x10,
    CHAR_STATUS_WOUNDED = 0x20,  // the maximum health is reduced
    CHAR_STATUS_BLEEDING = 0x40,
    CHAR_STATUS_VOW = 0x80,
    CHAR_STATUS_MARKED = 0x200,
    CHAR_STATUS_WITHERING = 0x400,
    CHAR_STATUS_BANE = 0x800,
    CHAR_STATUS_BURROWED = 0x1000,
    CHAR_STATUS_SITTING = 0x2000,
    CHAR_STATUS_KNEELING = 0x4000,
    CHAR_STATUS_EDGE = 0x8000,  // the weapon has a special edge
    // Items that cinematics and quests put into the character's hands: eight bits for one, seven for the other.
    CHAR_STATUS_CARRIED_MASK = 0x7FFF0000,
};

constexpr u32 CHAR_CLASS_TARGET_WHEN_DEAD = 0x8;
constexpr u32 CHAR_CLASS_HENCHMAN = 0x10;
constexpr u32 CHAR_CLASS_HERO = 0x20;
constexpr u32 CHAR_CLASS_MINION = 0x100;  // in the player's team
// In the player's team, but nobody's ally; has idle animations of its own.
constexpr u32 CHAR_CLASS_NEUTRAL = 0x200;
constexpr u32 CHAR_CLASS_RESTLESS = 0x8000;
constexpr u32 CHAR_CLASS_NEVER_ENUMERATED = 0x10000;
struct CharClass {  // a kind of monster or NPC, or a player's attributes
    u32 id;
    u32 appearance;  // CharAppearance
    u32 flags;
    u32 profession;
    u32 secondary;
    u8 level;
    u32 modelFile;   // 0: a human of this appearance
    u32 dyeTexture;  // replaces the model's own texture; 0: none
    f32 scale;       // 0 means 1
};
struct CharModelOverride {  // makes an agent look like another character
    u32 appearance;
    u32 items[5];
    u32 dyes[5];
};

u32 CharCliAgentGetControlled();  // the player's own agent; 0: none yet
const CodedChar * CharCliAgentGetName(u32 agent);
CharAllegiance CharCliAgentGetAllegiance(u32 agent);
const CharClass * CharCliAgentGetClassData(u32 agent);  // null: unknown
const CharClass * CharCliClassGetData(u32 classId);
u32 CharCliAgentGetProfessionPrimary(u32 agent);
u32 CharCliAgentGetProfessionSecondary(u32 agent);  // 0 or 11: none
u32 CharCliAgentGetHandItem(u32 agent, u32 hand);
bool CharCliIsItemEquipped(u32 item);  // by any visible character
const CharModelOverride * CharCliAgentGetModelOverride(u32 agent);
u32 CharCliAgentGetOverrideItem(u32 agent, u32 slot);  // below 5
u32 CharCliAgentGetOverrideDye(u32 agent, u32 slot);
u32 CharCliAgentGetBundle(u32 agent);  // the item that the agent carries in both hands
bool CharCliAgentIsMinion(u32 agent);  // also while the agent has no view
bool CharCliAgentIsDead(u32 agent);    // as sent by the server; the death may not be visible yet
bool CharCliIsPlayerAlive();           // true if the player's own character exists and is not dead
bool TeamTokenIsNonTeam(u32 teamToken);

// --- players, by their numbers in the instance ---
u32 CharCliPlayerGetAgent(PlayerId player);
const char16_t * CharCliPlayerGetName(PlayerId player);  // null: unknown
const char16_t * CharCliPlayerGetCharName(PlayerId player);
PlayerId CharCliPlayerFindByName(const char16_t * name);
const CharClass * CharCliPlayerGetClassData(PlayerId player);
u32 CharCliPlayerGetPartySize(PlayerId player);  // 0: not a party leader
bool CharCliPlayerIsPvp();                       // the player's own character
bool CharCliGetOwnTagHidden();

// --- orders. They return false if there is no server, or the character is dead ---
bool CharCliAttack(u32 agent, bool isCalled);  // isCalled: also announces the target to the team
bool CharCliFollow(u32 agent);
bool CharCliTalkTo(u32 agent, bool isCalled);
bool CharCliPickUp(u32 agent, bool isCalled);
bool CharCliUseGadget(u32 agent, bool isCalled);
bool CharCliCancelAction();
bool CharCliBundleDrop();
bool CharCliFocusAgent(u32 agent);         // for observers and dead players
bool CharCliFocusPlayer(PlayerId player);  // for observers and dead players
// At most 256 bytes; false: the character is not in the world.
bool CharSendPrefs(u32 bytes, const void * record);

// --- events ---

struct PlayerControlGained {};  // the player's character has arrived; creates the game view
struct ControlledPlayerChanged {
    PlayerId player;
};
struct BundlePickedUp {
    u32 agent;
};
struct BundleDropped {
    u32 agent;
};
struct PlayerPartyChanged {  // the party that others see this player lead
    PlayerId player;
};
struct SecondaryChoicesChanged {  // one bit per profession; sent with ProfessionsChanged
    u32 agent, professions;
};
struct ProfessionsChanged {
    u32 agent, primary, secondary;
};
