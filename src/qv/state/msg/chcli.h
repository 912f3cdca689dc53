// chcli.h - characters: their appearance, their actions, and the player's orders.
//
// The owner data of an agent identifies its character: CHAR_OWNER_PLAYER plus the player's number, or
// CHAR_OWNER_CLASS plus the class's. The server sends the player or class before it creates the agent.
#pragma once
#include "net/msg/msgrecord.h"
#include "qv/char/chcli.h"
#include "qv/state/topics.h"
#include "qv/state/topictypes.h"

constexpr u32 CHAR_OWNER_CLASS = 0x20000000;
constexpr u32 CHAR_OWNER_PLAYER = 0x30000000;
constexpr u32 CHAR_NAME_CHARS = 128;  // coded
constexpr u32 CHAR_PLAYER_NAME_CHARS = 40;

struct CharClassMsg {  // see CharClass in qv/char/chcli.h
    MSG_ID(TopicMsgId(TOPIC_CHCLI, 0));
    MSG_U32(classId);
    MSG_U32(appearance);
    MSG_U32(flags);
    MSG_U8(profession);
    MSG_U8(secondary);
    MSG_U8(level);
    MSG_U32(modelFile);
    MSG_U32(dyeTexture);
    MSG_F32(scale);
    MSG_TEXT(name, CHAR_NAME_CHARS);
};
struct CharPlayerMsg {  // for every player in this instance, however far away, and again after each change
    MSG_ID(TopicMsgId(TOPIC_CHCLI, 1));
    MSG_ENUM(PlayerId, player, 2);
    MSG_U32(appearance);
    MSG_U8(profession);
    MSG_U8(secondary);
    MSG_U8(level);
    MSG_U8(isPvp);
    MSG_U8(isTagHidden);                     // the guild tag
    MSG_TEXT(name, CHAR_PLAYER_NAME_CHARS);  // with the guild tag
};
struct CharPlayerRemovedMsg {
    MSG_ID(TopicMsgId(TOPIC_CHCLI, 2));
    MSG_ENUM(PlayerId, player, 2);
};
struct CharNameMsg {  // a name of the agent's own, instead of its class's
    MSG_ID(TopicMsgId(TOPIC_CHCLI, 3));
    MSG_U32(agent);
    MSG_TEXT(name, CHAR_NAME_CHARS);
};

// CharUpdateMsg and CharUpdateFloatMsg send all that happens to a character, identified by a CharUpdateKind.
struct CharUpdateMsg {
    MSG_ID(TopicMsgId(TOPIC_CHCLI, 4));
    MSG_U8(kind);
    MSG_U32(agent);
    MSG_U32(otherAgent);  // the agent that caused it, or 0; see CharUpdateKind for exceptions
    MSG_U32(value);
};
struct CharUpdateFloatMsg {
    MSG_ID(TopicMsgId(TOPIC_CHCLI, 5));
    MSG_U8(kind);
    MSG_U32(agent);
    MSG_U32(otherAgent);
    MSG_F32(value);
};
enum CharDefenceResult : u32 {
    CHAR_DEFENCE_BLOCKED,
    CHAR_DEFENCE_EVADED,
    CHAR_DEFENCE_MISSED,
    CHAR_DEFENCE_OUT_OF_SIGHT,
    CHAR_DEFENCE_NO_EFFECT,
    CHAR_DEFENCE_FAILED,
};
enum CharUpdateKind : u32 {
    CHAR_UPDATE_APPEARANCE = 0,   // the class has changed
    CHAR_UPDATE_IMPACT = 1,       // the attack hits
    CHAR_UPDATE_REACTION = 2,     // flinches
    CHAR_UPDATE_ACTION_STOP = 3,  // an attack or a skill ends early
    CHAR_UPDATE_ATTACK = 4,       // other: the target
    CHAR_UPDATE_AURA = 6,
    CHAR_UPDATE_AURA_END = 7,
    CHAR_UPDATE_PULSE = 9,                 // shakes the camera when it is near
    CHAR_UPDATE_DAMAGE_SOURCE_SKILL = 10,  // value: the skill that deals the next damage
    CHAR_UPDATE_MARKER = 11,               // above the head
    CHAR_UPDATE_MARKER_END = 12,
    CHAR_UPDATE_BIND_COMPOSITE = 13,  // the character uses equipment of its own
    CHAR_UPDATE_CLOTHES = 14,
    CHAR_UPDATE_DYES = 15,
    CHAR_UPDATE_PENDING_ATTACK = 19,  // the next attack is a slow one
    CHAR_UPDATE_BEAM_EFFECT = 20,     // other: the agent at the second end of the beam
    CHAR_UPDATE_EFFECT = 21,
    CHAR_UPDATE_EMOTE = 22,
    CHAR_UPDATE_EMOTE_FLAGS = 23,       // value: AV_EMOTE_... for the next emote
    CHAR_UPDATE_EMOTE_VARIANT = 24,     // value: the variant of the next emote
    CHAR_UPDATE_PROFESSION_EMOTE = 25,  // the next emote is the profession's own
    CHAR_UPDATE_EMOTE_MODEL = 26,       // value: the rank that the next emote displays
    CHAR_UPDATE_EMOTE_MODEL_2 = 27,
    CHAR_UPDATE_EMOTE_LOOPED = 28,
    CHAR_UPDATE_GLOW = 29,
    CHAR_UPDATE_GUILD = 30,
    CHAR_UPDATE_GUILD_TABARD = 31,  // the guild has changed its tabard
    CHAR_UPDATE_RATE_END = 32,      // value: 0 energy, 1 health
    CHAR_UPDATE_STAGGER = 35,
    CHAR_UPDATE_LEVEL = 36,
    CHAR_UPDATE_LEVEL_UP = 37,
    CHAR_UPDATE_DEFENCE_RESULT = 38,  // value: a CharDefenceResult. The attack has no effect
    CHAR_UPDATE_PICK_UP = 39,
    CHAR_UPDATE_MAX_ENERGY = 41,
    CHAR_UPDATE_MAX_HEALTH = 42,
    CHAR_UPDATE_ATTACK_SKILL_IMPACT = 46,
    CHAR_UPDATE_SKILL_REACTION = 47,
    CHAR_UPDATE_SKILL_CANCEL = 48,
    CHAR_UPDATE_ATTACK_SKILL_STOP = 49,
    CHAR_UPDATE_ATTACK_SKILL_BEGIN = 50,  // other: the target
    CHAR_UPDATE_INSTANT_SKILL = 51,       // a skill without activation time
    CHAR_UPDATE_NUMBER = 54,              // displayed above the agent
    CHAR_UPDATE_SKILL_IMPACT = 58,
    CHAR_UPDATE_SKILL_STOP = 59,
    CHAR_UPDATE_SKILL_BEGIN = 60,  // other: the target
    CHAR_UPDATE_TEAM_COLOR = 65,
    CHAR_UPDATE_STANCE = 66,
    CHAR_UPDATE_TRANSFORM = 70,  // value: the class to turn into
    CHAR_UPDATE_TRANSFORM_END = 71,
    CHAR_UPDATE_COMBO = 72,   // value: 0 to 3
    CHAR_UPDATE_COLORS = 73,  // value: whether guild and team colours are visible
    // --- sent by CharUpdateFloatMsg ---
    CHAR_UPDATE_DAMAGE = 16,  // as a negative fraction of the maximum health
    CHAR_UPDATE_CRITICAL_DAMAGE = 17,
    CHAR_UPDATE_DAMAGE_SILENT = 18,  // without a damage number
    CHAR_UPDATE_CURRENT_ENERGY = 33,
    CHAR_UPDATE_CURRENT_HEALTH = 34,
    CHAR_UPDATE_ENERGY_RATE = 43,
    CHAR_UPDATE_HEALTH_RATE = 44,
    CHAR_UPDATE_ENERGY_GAIN = 52,
    CHAR_UPDATE_ENERGY_GAIN_SILENT = 53,
    CHAR_UPDATE_HEALING = 55,
    CHAR_UPDATE_HEALING_SILENT = 56,
    CHAR_UPDATE_SKILL_DURATION = 61,  // seconds, for the next skill
    CHAR_UPDATE_ENERGY_SPENT = 62,
    CHAR_UPDATE_KNOCK_DOWN = 63,  // seconds
};

struct CharStatusMsg {
    MSG_ID(TopicMsgId(TOPIC_CHCLI, 6));
    MSG_U32(agent);
    MSG_U32(status);
};
struct CharStatMsg {
    MSG_ID(TopicMsgId(TOPIC_CHCLI, 7));
    MSG_U32(agent);
    MSG_U8(stat);  // 0 energy, 1 health
    MSG_F32(value);
    MSG_F32(rate);
};
struct CharAttackIntervalMsg {
    MSG_ID(TopicMsgId(TOPIC_CHCLI, 8));
    MSG_U32(agent);
    MSG_F32(intervalSeconds);
};
struct CharEquippedMsg {  // slot: a CpsSlot
    MSG_ID(TopicMsgId(TOPIC_CHCLI, 9));
    MSG_U32(agent);
    MSG_U8(slot);
    MSG_U32(item);  // 0: nothing
};
struct CharProjectileMsg {
    MSG_ID(TopicMsgId(TOPIC_CHCLI, 10));
    MSG_U32(agent);
    MSG_U32(projectileId);
    MSG_F32(flightSeconds);  // of flight
    MSG_U32(effect);
    MSG_POINT(target);
    MSG_U16(plane);
};
struct CharProjectileHitMsg {
    MSG_ID(TopicMsgId(TOPIC_CHCLI, 11));
    MSG_U32(agent);
    MSG_U32(projectileId);
    MSG_U32(value);
};
struct CharMapEffectMsg {
    MSG_ID(TopicMsgId(TOPIC_CHCLI, 12));
    MSG_U32(effect);
    MSG_POINT(position);
    MSG_U16(plane);
};
struct CharPrefsMsg {  // in the format of PrefLoadCharacterRecord
    MSG_ID(TopicMsgId(TOPIC_CHCLI, 13));
    MSG_BYTES(record, 256);
};
struct CharProfessionsMsg {  // instead of the class's
    MSG_ID(TopicMsgId(TOPIC_CHCLI, 15));
    MSG_U32(agent);
    MSG_U8(primary);
    MSG_U8(secondary);
    MSG_U16(secondaryChoices);  // for the secondary profession, one bit each
};
struct CharBundleMsg {  // an item that is carried in both hands
    MSG_ID(TopicMsgId(TOPIC_CHCLI, 16));
    MSG_U32(agent);
    MSG_U32(item);  // 0: put down
};
struct CharPartySizeMsg {  // shown to others at the party's leader
    MSG_ID(TopicMsgId(TOPIC_CHCLI, 17));
    MSG_ENUM(PlayerId, player, 2);
    MSG_U8(partySize);  // 0: not a leader
};
struct CharDisguiseMsg {  // the character looks like another one; appearance 0: ends the disguise
    static constexpr u32 PIECES = 5;
    MSG_ID(TopicMsgId(TOPIC_CHCLI, 18));
    MSG_U32(agent);
    MSG_U32(appearance);
    MSG_ARRAY(u32, items, PIECES);
    MSG_ARRAY(u32, dyes, PIECES);
};
struct CharControlMsg {  // of the player's own character
    MSG_ID(TopicMsgId(TOPIC_CHCLI, 19));
    MSG_U8(isLocked);  // can neither move nor turn
};
struct CharStatueMsg {  // a statue of a character; without items it is removed
    static constexpr u32 PIECES = 9;
    MSG_ID(TopicMsgId(TOPIC_CHCLI, 20));
    MSG_U8(statue);
    MSG_U32(appearance);
    MSG_POINT(position);
    MSG_POINT(facing);
    MSG_U32(dye);                   // for all items
    MSG_ARRAY(u32, items, PIECES);  // composite ids
};
enum CharNumberKind : u32 {  // sets the number's colour
    CHAR_NUMBER_BLUE,
    CHAR_NUMBER_RED,
    CHAR_NUMBER_GOLD,
    CHAR_NUMBER_GRAY,
    CHAR_NUMBER_WHITE,
    CHAR_NUMBER_GAIN,  // experience: green, with a plus sign
};
struct CharNumberMsg {  // a number that rises above an agent, together with the hit that causes it
    MSG_ID(TopicMsgId(TOPIC_CHCLI, 21));
    MSG_U32(agent);
    MSG_U8(kind);
    MSG_U32(number);
};

// --- orders. isCalled: also announces the target to the team ---

struct CharAttack {
    MSG_ID(44);
    MSG_U32(agent);
    MSG_U8(isCalled);
};
struct CharFollow {
    MSG_ID(57);
    MSG_U32(agent);
};
struct CharTalk {
    MSG_ID(63);
    MSG_U32(agent);
    MSG_U8(isCalled);
};
struct CharPickUp {
    MSG_ID(69);
    MSG_U32(agent);
    MSG_U8(isCalled);
};
struct CharUseGadget {
    MSG_ID(87);
    MSG_U32(agent);
    MSG_U8(isCalled);
};
struct CharDropBundle {
    MSG_ID(52);
};
// For observers and dead players: follows another character with the camera.
struct CharWatchAgent {
    MSG_ID(72);
    MSG_U32(agent);
};
struct CharWatchPlayer {
    MSG_ID(74);
    MSG_ENUM(PlayerId, player, 2);
};
struct CharCancelAction {
    MSG_ID(TopicMsgId(TOPIC_CHCLI, 14));
};
struct CharSavePrefs {
    MSG_ID(75);
    MSG_BYTES(record, 256);
};
