// Items and their properties. Each visible item has an id of its own, including those that other players have
// equipped.
#pragma once
#include "net/msg/msgrecord.h"
#include "qv/state/topics.h"

constexpr u32 ITEM_NAME_CHARS = 64;  // coded, including the terminator
constexpr u32 ITEM_MODIFIERS = 16;

struct ItemModifier {  // a line of the item's description
    u16 kind;          // ItemModifierKind
    u16 value;
};

struct ItemMsg {  // a new or changed item
    MSG_ID(TopicMsgId(TOPIC_ITCLI, 0));
    MSG_U32(item);
    MSG_U32(file);  // a model's file, or a composite's id
    MSG_U8(type);   // ItemType
    MSG_U8(material);
    MSG_U16(color);
    MSG_U32(value);  // in gold
    MSG_U32(flags);  // ITEM_... of qv/item/itcli.h
    MSG_U16(quantity);
    MSG_U8(profession);  // the only one that can use it; 11: all
    MSG_U16(def);        // the same for all items of a kind
    MSG_U16(formula);
    MSG_U8(element);     // ITEM_ELEMENTS: not a material
    MSG_U8(usage);       // ItemUsage, for tools
    MSG_U8(targetType);  // ItemType, for upgrades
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

// Sent before the agent of an item on the ground is created, and when the item's owner changes.
struct ItemOnGroundMsg {
    MSG_ID(TopicMsgId(TOPIC_ITCLI, 3));
    MSG_U32(agent);
    MSG_U32(
        sourceAgent);  // the agent that drops it on its death, or when it is opened; 0: already on the ground
    MSG_U32(owner);    // the only agent that may pick it up; 0: everyone may
};
// Sent before the item's agent is destroyed, to animate the character who picks it up.
struct ItemPickedUpMsg {
    MSG_ID(TopicMsgId(TOPIC_ITCLI, 4));
    MSG_U32(agent);
    MSG_U32(pickerAgent);
};

struct ItemDrop {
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
    MSG_U32(itemId);
};
