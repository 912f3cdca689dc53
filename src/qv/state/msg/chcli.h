// chcli.h - who is there, how he looks, what he does, and what the player wants him to do.
//
// An agent's owner data names what it is: CHAR_OWNER_PLAYER and the player's number, or CHAR_OWNER_CLASS and the class's. Both
// are told of before the agent comes.
#pragma once
#include "net/msg/msgrecord.h"
#include "qv/char/chcli.h"
#include "qv/state/topics.h"
#include "qv/state/topictypes.h"

constexpr u32 CHAR_OWNER_CLASS = 0x20000000;
constexpr u32 CHAR_OWNER_PLAYER = 0x30000000;
constexpr u32 CHAR_NAME_CHARS = 128;  // coded
constexpr u32 CHAR_PLAYER_NAME_CHARS = 40;

struct CharClassMsg {  // CharClass of qv/char/chcli.h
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
struct CharPlayerMsg {  // of all in this instance, also who is too far away to be seen; or he has changed
    MSG_ID(TopicMsgId(TOPIC_CHCLI, 1));
    MSG_ENUM(PlayerId, player, 2);
    MSG_U32(appearance);
    MSG_U8(profession);
    MSG_U8(secondary);
    MSG_U8(level);
    MSG_U8(isPvp);
    MSG_U8(isTagHidden);                     // his guild's
    MSG_TEXT(name, CHAR_PLAYER_NAME_CHARS);  // with a guild's tag behind it
};
struct CharPlayerRemovedMsg {
    MSG_ID(TopicMsgId(TOPIC_CHCLI, 2));
    MSG_ENUM(PlayerId, player, 2);
};
struct CharNameMsg {  // of one agent, in place of its class's
    MSG_ID(TopicMsgId(TOPIC_CHCLI, 3));
    MSG_U32(agent);
    MSG_TEXT(name, CHAR_NAME_CHARS);
};

// Everything that happens to a character has a number: those of CharUpdateKind.
struct CharUpdateMsg {
    MSG_ID(TopicMsgId(TOPIC_CHCLI, 4));
    MSG_U8(kind);
    MSG_U32(agent);
    MSG_U32(other);  // who caused it, or 0
    MSG_U32(value);
};
struct CharUpdateFloatMsg {
    MSG_ID(TopicMsgId(TOPIC_CHCLI, 5));
    MSG_U8(kind);
    MSG_U32(agent);
    MSG_U32(other);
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
    CHAR_UPDATE_APPEARANCE = 0,   // his class has changed
    CHAR_UPDATE_IMPACT = 1,       // the blow lands
    CHAR_UPDATE_REACTION = 2,     // he shrinks
    CHAR_UPDATE_ACTION_STOP = 3,  // his attack or skill ends early
    CHAR_UPDATE_ATTACK = 4,       // other: whom
    CHAR_UPDATE_AURA = 6,
    CHAR_UPDATE_AURA_END = 7,
    CHAR_UPDATE_PULSE = 9,                 // the camera shakes near him
    CHAR_UPDATE_DAMAGE_SOURCE_SKILL = 10,  // the next damage comes from this skill
    CHAR_UPDATE_MARKER = 11,               // over his head
    CHAR_UPDATE_MARKER_END = 12,
    CHAR_UPDATE_BIND_COMPOSITE = 13,  // what he wears is his own
    CHAR_UPDATE_CLOTHES = 14,
    CHAR_UPDATE_DYES = 15,
    CHAR_UPDATE_PENDING_ATTACK = 19,  // his next one
    CHAR_UPDATE_BEAM_EFFECT = 20,     // other: a second body, which it joins him with
    CHAR_UPDATE_EFFECT = 21,
    CHAR_UPDATE_EMOTE = 22,
    CHAR_UPDATE_EMOTE_FLAGS = 23,          // these five say how the next emote is: AV_EMOTE_...,
    CHAR_UPDATE_EMOTE_VARIANT = 24,        // one of several,
    CHAR_UPDATE_EMOTE_OF_PROFESSION = 25,  // one of his profession,
    CHAR_UPDATE_EMOTE_MODEL = 26,          // or one with a light of that rank
    CHAR_UPDATE_EMOTE_MODEL_2 = 27,
    CHAR_UPDATE_EMOTE_LOOPED = 28,
    CHAR_UPDATE_GLOW = 29,
    CHAR_UPDATE_GUILD = 30,
    CHAR_UPDATE_GUILD_TABARD = 31,  // the same guild has a new one
    CHAR_UPDATE_RATE_END = 32,      // value: 0 energy, 1 health
    CHAR_UPDATE_STAGGER = 35,
    CHAR_UPDATE_LEVEL = 36,
    CHAR_UPDATE_LEVEL_UP = 37,
    CHAR_UPDATE_DEFENCE_RESULT = 38,  // nothing comes of it: CharDefenceResult
    CHAR_UPDATE_PICK_UP = 39,
    CHAR_UPDATE_MAX_ENERGY = 41,
    CHAR_UPDATE_MAX_HEALTH = 42,
    CHAR_UPDATE_ATTACK_SKILL_IMPACT = 46,
    CHAR_UPDATE_SKILL_REACTION = 47,
    CHAR_UPDATE_SKILL_CANCEL = 48,
    CHAR_UPDATE_ATTACK_SKILL_STOP = 49,
    CHAR_UPDATE_ATTACK_SKILL_BEGIN = 50,  // other: whom
    CHAR_UPDATE_INSTANT_SKILL = 51,       // without an activation
    CHAR_UPDATE_NUMBER = 54,              // is seen over him
    CHAR_UPDATE_SKILL_IMPACT = 58,
    CHAR_UPDATE_SKILL_STOP = 59,
    CHAR_UPDATE_SKILL_BEGIN = 60,  // other: whom
    CHAR_UPDATE_TEAM_COLOR = 65,
    CHAR_UPDATE_STANCE = 66,
    CHAR_UPDATE_TRANSFORM = 70,  // value: a class
    CHAR_UPDATE_TRANSFORM_END = 71,
    CHAR_UPDATE_COMBO = 72,   // 0 to 3
    CHAR_UPDATE_COLORS = 73,  // whether guild and team are seen on him
    // These with a float.
    CHAR_UPDATE_DAMAGE = 16,  // a part of his health, negative
    CHAR_UPDATE_CRITICAL_DAMAGE = 17,
    CHAR_UPDATE_DAMAGE_SILENT = 18,  // without a number
    CHAR_UPDATE_CURRENT_ENERGY = 33,
    CHAR_UPDATE_CURRENT_HEALTH = 34,
    CHAR_UPDATE_ENERGY_RATE = 43,
    CHAR_UPDATE_HEALTH_RATE = 44,
    CHAR_UPDATE_ENERGY_GAIN = 52,
    CHAR_UPDATE_ENERGY_GAIN_SILENT = 53,
    CHAR_UPDATE_HEALING = 55,  // healing
    CHAR_UPDATE_HEALING_SILENT = 56,
    CHAR_UPDATE_SKILL_DURATION = 61,  // seconds, of the next skill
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
    MSG_F32(seconds);
};
struct CharEquippedMsg {  // in a slot of CpsSlot
    MSG_ID(TopicMsgId(TOPIC_CHCLI, 9));
    MSG_U32(agent);
    MSG_U8(slot);
    MSG_U32(item);  // 0: nothing
};
struct CharProjectileMsg {
    MSG_ID(TopicMsgId(TOPIC_CHCLI, 10));
    MSG_U32(agent);
    MSG_U32(projectileId);
    MSG_F32(seconds);  // of its flight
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
struct CharPrefsMsg {  // the character's preferences, as PrefLoadCharacterRecord takes them
    MSG_ID(TopicMsgId(TOPIC_CHCLI, 13));
    MSG_BYTES(record, 256);
};
struct CharProfessionsMsg {  // in place of his class's
    MSG_ID(TopicMsgId(TOPIC_CHCLI, 15));
    MSG_U32(agent);
    MSG_U8(primary);
    MSG_U8(secondary);
    MSG_U16(choices);  // for the second one; a bit each
};
struct CharBundleMsg {  // what he carries in both hands
    MSG_ID(TopicMsgId(TOPIC_CHCLI, 16));
    MSG_U32(agent);
    MSG_U32(value);  // 0: he has put it down
};
struct CharPartySizeMsg {  // the party that others see a player lead
    MSG_ID(TopicMsgId(TOPIC_CHCLI, 17));
    MSG_ENUM(PlayerId, player, 2);
    MSG_U8(size);  // 0: he leads none
};
struct CharDisguiseMsg {  // he is dressed as somebody else; look 0: no more
    static constexpr u32 PIECES = 5;
    MSG_ID(TopicMsgId(TOPIC_CHCLI, 18));
    MSG_U32(agent);
    MSG_U32(look);
    MSG_ARRAY(u32, items, PIECES);
    MSG_ARRAY(u32, dyes, PIECES);
};
struct CharControlMsg {  // of the player's own character
    MSG_ID(TopicMsgId(TOPIC_CHCLI, 19));
    MSG_U8(isLocked);  // he can neither walk nor turn
};
struct CharStatueMsg {  // of somebody, larger than life; without clothes it is taken away
    static constexpr u32 PIECES = 9;
    MSG_ID(TopicMsgId(TOPIC_CHCLI, 20));
    MSG_U8(statue);
    MSG_U32(appearance);
    MSG_POINT(position);
    MSG_POINT(facing);
    MSG_U32(dye);                   // of all that he wears
    MSG_ARRAY(u32, items, PIECES);  // composites
};
enum CharNumberKind : u32 {  // its colour
    CHAR_NUMBER_BLUE,
    CHAR_NUMBER_RED,
    CHAR_NUMBER_GOLD,
    CHAR_NUMBER_GRAY,
    CHAR_NUMBER_WHITE,
    CHAR_NUMBER_GAIN,  // green, with a plus
};
struct CharNumberMsg {  // that rises over an agent, with the blow that it comes of
    MSG_ID(TopicMsgId(TOPIC_CHCLI, 21));
    MSG_U32(agent);
    MSG_U8(kind);
    MSG_U32(number);
};

// --- orders. isCalled: his team hears of it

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
struct CharWatchAgent {  // these two: of observers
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
