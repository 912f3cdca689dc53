// Items: what each one is. Every item in sight has a number of its own, also those that others wear.
#pragma once
#include "net/msg/msgrecord.h"
#include "qv/state/topics.h"

constexpr u32 ITEM_NAME_CHARS = 64;  // coded, with the terminator
constexpr u32 ITEM_MODIFIERS = 16;

struct ItemModifier {  // a line of its description
    u16 kind;          // ItemModifierKind
    u16 value;
};

struct ItemMsg {  // also when it has changed
    MSG_ID(TopicMsgId(TOPIC_ITCLI, 0));
    MSG_U32(item);
    MSG_U32(file);  // a model's, or a composite's id
    MSG_U8(type);   // ItemType
    MSG_U8(material);
    MSG_U16(color);
    MSG_U32(value);  // in gold
    MSG_U32(flags);  // ITEM_... of qv/item/itcli.h
    MSG_U16(quantity);
    MSG_U8(profession);  // that can use it
    MSG_U16(def);        // alike ones have the same
    MSG_U16(formula);
    MSG_U8(element);  // the material that it is
    MSG_U8(usage);    // ItemUsage, of tools
    MSG_U8(target);   // ItemType, of upgrades
    MSG_TEXT(name, ITEM_NAME_CHARS);
    MSG_ARRAY(ItemModifier, modifiers, ITEM_MODIFIERS);
};
struct ItemQuantityMsg {
    MSG_ID(TopicMsgId(TOPIC_ITCLI, 1));
    MSG_U32(item);
    MSG_U16(quantity);
};
struct ItemRemovedMsg {
    MSG_ID(TopicMsgId(TOPIC_ITCLI, 2));
    MSG_U32(item);
};

// Of an item on the ground: before its agent comes, and when it belongs to somebody else.
struct ItemOnGroundMsg {
    MSG_ID(TopicMsgId(TOPIC_ITCLI, 3));
    MSG_U32(agent);
    MSG_U32(maker);  // an agent who drops it when he falls, or opens; 0: it lies there already
    MSG_U32(owner);  // the agent who alone may take it; 0: anybody
};
struct ItemPickedUpMsg {  // before its agent goes: somebody bends down for it
    MSG_ID(TopicMsgId(TOPIC_ITCLI, 4));
    MSG_U32(agent);
    MSG_U32(taker);
};

struct ItemDrop {  // onto the ground
    MSG_ID(50);
    MSG_U32(item);
    MSG_U16(quantity);
};
struct ItemDropGold {
    MSG_ID(53);
    MSG_U32(gold);
};
struct ItemDropOnAgent {
    MSG_ID(88);
    MSG_U32(agent);
    MSG_U32(value);
};
