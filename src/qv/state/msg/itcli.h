// Items and their properties. Each visible item has an id of its own, including those that other players have
// equipped.
#pragma once
#include "net/msg/msgrecord.h"
#include "qv/state/topics.h"

constexpr u32 ITEM_NAME_CHARS = 64;  // coded, including the terminator
constexpr u32 ITEM_MODIFIERS = 16;

enum ItemModifierKind : u16 {  // what MODIFIER_TEXTS in qv/item/itcli.cpp describes to players
    ITEM_MODIFIER_ARMOUR = 1,
    ITEM_MODIFIER_DAMAGE,  // minimum in the lower byte, maximum in the upper one
    ITEM_MODIFIER_HEALTH,
    ITEM_MODIFIER_ENERGY,
    ITEM_MODIFIER_MORE_DAMAGE,  // percent
    ITEM_MODIFIER_BAG_SIZE,
    ITEM_MODIFIER_HEALS,            // points, when the item is consumed
    ITEM_MODIFIER_ATTACKS = 9,      // per minute
    ITEM_MODIFIER_CUSTOMIZED = 43,  // extra damage for the owner, percent
    // Not in that table:
    ITEM_MODIFIER_FORMULA_SCALE = 42,
    ITEM_MODIFIER_PVP_UNLOCK = 44,    // a row of the PvP upgrades
    ITEM_MODIFIER_UPGRADE_NAME = 45,  // the number of the text
    ITEM_MODIFIER_DAMAGE_KIND = 587,
    ITEM_MODIFIER_GRIP = 598,
    ITEM_MODIFIER_UNLOCK_COST = 614,
    ITEM_MODIFIER_BOOK = 647,
    ITEM_MODIFIER_PAGES = 648,  // one bit per page
    ITEM_MODIFIER_MORE_PAGES = 649,
};
struct ItemModifier {
    u16 kind;  // ItemModifierKind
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
