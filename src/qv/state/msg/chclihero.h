// chclihero.h - heroes, pets and mercenaries; the stylist.
#pragma once
#include "net/msg/msgrecord.h"
#include "qv/state/topics.h"

struct HeroPoolMsg {  // a hero has joined the character's pool, or has changed
    static constexpr u32 PIECES = 5;
    MSG_ID(TopicMsgId(TOPIC_CHCLIHERO, 0));
    MSG_U8(hero);
    MSG_U8(level);
    MSG_U8(primary);
    MSG_U8(secondary);
    MSG_U32(modelFile);  // 0: a human of this appearance
    MSG_U32(appearance);
    MSG_U32(flags);
    MSG_U8(isDisabled);  // cannot join the party
    MSG_TEXT(name, 20);  // empty: the default name
    // items and dyes: a mercenary's appearance, in the format of CharDisguiseMsg
    MSG_ARRAY(u32, items, PIECES);
    MSG_ARRAY(u32, dyes, PIECES);
};
struct HeroActiveMsg {  // a hero has joined the party
    MSG_ID(TopicMsgId(TOPIC_CHCLIHERO, 1));
    MSG_U8(hero);
    MSG_U16(agent);
    MSG_U32(inventory);
    MSG_U8(aiMode);
};
struct HeroInactiveMsg {
    MSG_ID(TopicMsgId(TOPIC_CHCLIHERO, 2));
    MSG_U8(hero);
};
// For heroes and pets. Not sent while a pet has a target: HeroTargetMsg with target 0 comes first, and restores the
// pet's previous mode.
struct HeroModeMsg {
    MSG_ID(TopicMsgId(TOPIC_CHCLIHERO, 3));
    MSG_U16(agent);
    MSG_U8(aiMode);
};
struct HeroTargetMsg {
    MSG_ID(TopicMsgId(TOPIC_CHCLIHERO, 4));
    MSG_U16(agent);
    MSG_U16(target);
};
struct HeroLimitMsg {  // the maximum number of heroes in a party on this map
    MSG_ID(TopicMsgId(TOPIC_CHCLIHERO, 5));
    MSG_U8(limit);
};
struct PetMsg {
    MSG_ID(TopicMsgId(TOPIC_CHCLIHERO, 6));
    MSG_U16(agent);
    MSG_U16(owner);  // the player's character, or a hero
    MSG_U8(aiMode);
    MSG_U32(modelFile);
    MSG_TEXT(name, 64);  // coded
};
struct PetRemovedMsg {
    MSG_ID(TopicMsgId(TOPIC_CHCLIHERO, 7));
    MSG_U16(agent);
};
struct HeroPoolRemovedMsg {  // only for mercenaries
    MSG_ID(TopicMsgId(TOPIC_CHCLIHERO, 8));
    MSG_U8(hero);
};
// The player has talked to an NPC who offers this service.
struct HeroStylistOpenedMsg {
    MSG_ID(TopicMsgId(TOPIC_CHCLIHERO, 9));
};
struct HeroRegisterOpenedMsg {
    MSG_ID(TopicMsgId(TOPIC_CHCLIHERO, 10));
};

// --- requests ---

struct HeroSetMode {
    MSG_ID(23);
    MSG_U16(agent);
    MSG_U8(aiMode);
};
struct HeroLockTarget {
    MSG_ID(24);
    MSG_U16(agent);
    MSG_U16(target);
};
struct HeroDropBundle {
    MSG_ID(25);
    MSG_U16(agent);
};
struct HeroToggleSkill {
    MSG_ID(28);
    MSG_U16(agent);
    MSG_U8(slot);
};
struct HeroUseSkill {
    MSG_ID(32);
    MSG_U16(agent);
    MSG_U32(skill);
    MSG_U32(copyIndex);
    MSG_U16(target);
};
struct HeroCancelSkill {
    MSG_ID(33);
    MSG_U16(agent);
    MSG_U32(skill);
    MSG_U32(copyIndex);
};
struct HeroAdd {
    MSG_ID(35);
    MSG_U8(hero);
};
struct HeroKick {
    MSG_ID(36);
    MSG_U8(hero);  // HEROES: all heroes
};
struct CharSetAppearance {
    MSG_ID(91);
    MSG_U32(appearance);
};
struct HeroSetMercenary {
    MSG_ID(92);
    MSG_U8(hero);
    MSG_U8(voice);  // 1 or above; 0: dismisses the mercenary
};
