// chcliservice.h - skill trainers, unlocks, guild officials, and the account's public name.
#pragma once
#include "net/msg/msgrecord.h"
#include "qv/char/chcliservice.h"
#include "qv/guild/gldcli.h"
#include "qv/state/topics.h"

constexpr u32 SERVICE_HEROES = 64;
constexpr u32 SERVICE_SKILLS = 512;

struct ServiceHeroesMsg {
    MSG_ID(TopicMsgId(TOPIC_CHCLISERVICE, 0));
    MSG_ARRAY(HeroOffer, heroes, SERVICE_HEROES);
};
struct ServiceItemsMsg {  // upgrades of one kind
    MSG_ID(TopicMsgId(TOPIC_CHCLISERVICE, 1));
    MSG_ARRAY(u32, items, SERVICE_SKILLS);
};
struct ServiceSkillsMsg {
    MSG_ID(TopicMsgId(TOPIC_CHCLISERVICE, 2));
    MSG_ARRAY(u32, unlocked, SERVICE_SKILLS);
    MSG_ARRAY(u32, locked, SERVICE_SKILLS);
};
struct ServiceItemReplacedMsg {  // the item was unlocked; newItem 0: without a replacement
    MSG_ID(TopicMsgId(TOPIC_CHCLISERVICE, 3));
    MSG_U32(item);
    MSG_U32(newItem);
};
struct AccountNameMsg {
    MSG_ID(TopicMsgId(TOPIC_CHCLISERVICE, 4));
    MSG_TEXT(name, PUBLIC_NAME_CHARS);  // empty: none yet
    MSG_ARRAY(u32, values, ACCOUNT_VALUES);
};

// --- requests ---

struct GuildBuyService {
    MSG_ID(58);
    MSG_U8(service);
    MSG_U32(gold);
    MSG_ARRAY(u32, priceItems, 16);  // the price in items; always empty so far
};
struct GuildDonateFaction {
    MSG_ID(59);
    MSG_U32(reserved);
    MSG_U8(faction);
    MSG_U32(amount);
};
struct GuildRegister {
    MSG_ID(60);
    MSG_U32(gold);
    MSG_TEXT(name, 32);
    MSG_TEXT(tag, 6);
};
struct GuildSetTabard {
    MSG_ID(62);
    MSG_U32(gold);
    MSG_STRUCT(GuildTabard, tabard);
};
struct AccountSetName {
    MSG_ID(84);
    MSG_U32(reserved);
    MSG_TEXT(name, PUBLIC_NAME_CHARS);
};
