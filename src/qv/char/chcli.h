// chcli.h - who is there: the characters of the instance, who plays them, and how they look.
//
// The server tells of classes, players and agents; a character is known as long as its agent is there. Names
// come as they are shown: of the hero, the creature's kind, or the player.
#pragma once
#include "qv/state/topictypes.h"

void CharCliStart();  // from the first screen on: hears of agents that are characters

enum CharAllegiance : u32 {  // to the player
    CHAR_SELF = 1,           // or his team
    CHAR_ANIMAL,
    CHAR_ENEMY,
    CHAR_ALLY,
    CHAR_MINION,
    CHAR_NEUTRAL,
};

enum CharStatus : u32 {  // what has befallen him, a bit each
    CHAR_STATUS_POISONED = 0x1,
    CHAR_STATUS_AILMENT = 0x2,  // any of them
    CHAR_STATUS_TINTED = 0x4,
    CHAR_STATUS_LIMPING = 0x8,
    CHAR_STATUS_DEAD = 0x10,
    CHAR_STATUS_WOUNDED = 0x20,  // he cannot have all of his health
    CHAR_STATUS_BLEEDING = 0x40,
    CHAR_STATUS_VOW = 0x80,
    CHAR_STATUS_MARKED = 0x200,
    CHAR_STATUS_WITHERING = 0x400,
    CHAR_STATUS_BANE = 0x800,
    CHAR_STATUS_BURROWED = 0x1000,
    CHAR_STATUS_SITTING = 0x2000,
    CHAR_STATUS_KNEELING = 0x4000,
    CHAR_STATUS_EDGE = 0x8000,  // on his weapon
    CHAR_STATUS_CARRIED_MASK =
        0x7FFF0000,  // what scenes and quests put into his hands: eight bits, and seven
};

constexpr u32 CHAR_CLASS_TARGET_WHEN_DEAD = 0x8;
constexpr u32 CHAR_CLASS_HENCHMAN = 0x10;
constexpr u32 CHAR_CLASS_HERO = 0x20;
constexpr u32 CHAR_CLASS_MINION = 0x100;   // these two: of the player's team
constexpr u32 CHAR_CLASS_NEUTRAL = 0x200;  // ... and nobody's ally; has idle habits of its own
constexpr u32 CHAR_CLASS_RESTLESS = 0x8000;
constexpr u32 CHAR_CLASS_NEVER_ENUMERATED = 0x10000;
struct CharClass {  // a kind of creature, or what a player is
    u32 id;
    u32 appearance;  // CharAppearance
    u32 flags;
    u32 profession;
    u32 secondary;
    u8 level;
    u32 modelFile;   // 0: it is a person of that appearance
    u32 dyeTexture;  // in place of the model's own; 0: none
    f32 scale;       // 0 is 1
};
struct CharModelOverride {  // dresses an agent as another one
    u32 look;
    u32 items[5];
    u32 dyes[5];
};

u32 CharCliAgentGetControlled();  // the player's own; 0: not there yet
const CodedChar * CharCliAgentGetName(u32 agent);
CharAllegiance CharCliAgentGetAllegiance(u32 agent);
const CharClass * CharCliAgentGetClassData(u32 agent);  // null: unknown
const CharClass * CharCliClassGetData(u32 classId);
u32 CharCliAgentGetProfessionPrimary(u32 agent);
u32 CharCliAgentGetProfessionSecondary(u32 agent);  // 0 or 11: none
u32 CharCliAgentGetHandItem(u32 agent, u32 hand);
bool CharCliIsItemEquipped(u32 item);  // by anybody who is there
const CharModelOverride * CharCliAgentGetModelOverride(u32 agent);
u32 CharCliAgentGetOverrideItem(u32 agent, u32 slot);  // below 5
u32 CharCliAgentGetOverrideDye(u32 agent, u32 slot);
u32 CharCliAgentGetBundle(u32 agent);  // the bundle in his hands
bool CharCliAgentIsMinion(u32 agent);  // its record is kept while its view is away
bool CharCliAgentIsDead(u32 agent);    // as the server says; what is shown comes later
bool CharCliIsAlive();                 // the player's own character is there, and not dead
bool TeamTokenIsNonTeam(u32 teamToken);

// Players by their numbers in the instance.
u32 CharCliPlayerGetAgent(PlayerId player);
const char16_t * CharCliPlayerGetName(PlayerId player);  // null: unknown
const char16_t * CharCliPlayerGetCharName(PlayerId player);
PlayerId CharCliPlayerFindByName(const char16_t * name);
const CharClass * CharCliPlayerGetClassData(PlayerId player);
u32 CharCliPlayerGetPartySize(PlayerId player);  // of the party that he leads; 0: he leads none
bool CharCliPlayerIsPvp();                       // the player's own
bool CharCliGetOwnTagHidden();

// Orders. False: there is no server, or he is dead.
bool CharCliAttack(u32 agent, bool calls);  // calls: and tells the team
bool CharCliFollow(u32 agent);
bool CharCliTalkTo(u32 agent, bool calls);
bool CharCliPickUp(u32 agent, bool calls);
bool CharCliUseGadget(u32 agent, bool calls);
bool CharCliCancelAction();
bool CharCliBundleDrop();
bool CharCliFocusAgent(u32 agent);  // these two: observers, and the dead
bool CharCliFocusPlayer(PlayerId player);
bool CharSendPrefs(u32 bytes, const void * record);  // at most 256 bytes; false: he is not in the world

// --- Events

struct PlayerControlGained {};  // the player's character is there: the game view is made
struct ControlledPlayerChanged {
    PlayerId player;
};
struct BundlePickedUp {
    u32 agent;
};
struct BundleDropped {
    u32 agent;
};
struct PlayerPartyChanged {  // the party that others see him in
    PlayerId player;
};
struct SecondaryChoicesChanged {  // a bit each; goes with ProfessionsChanged
    u32 agent, professions;
};
struct ProfessionsChanged {
    u32 agent, primary, secondary;
};
