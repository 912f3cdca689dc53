// Inventories: bags with slots for items, equipped items, and gold. The player has one, and so has each hero.
#pragma once
#include "net/msg/msgrecord.h"
#include "qv/state/topics.h"

struct InventoryMsg {  // for a hero, clears the equipped items, which the server sends next
    MSG_ID(TopicMsgId(TOPIC_ITCLIINV, 0));
    MSG_U16(inventory);
    MSG_U8(isPlayer);
    MSG_U32(gold);
};
struct BagMsg {  // an empty bag is now in this slot, or the bag's size has changed
    MSG_ID(TopicMsgId(TOPIC_ITCLIINV, 1));
    MSG_U16(inventory);
    MSG_U8(slot);
    MSG_U16(bag);
    MSG_U32(item);  // the item that represents the bag; 0 for bags without one
    MSG_U8(size);
};
struct BagRemovedMsg {
    MSG_ID(TopicMsgId(TOPIC_ITCLIINV, 2));
    MSG_U16(inventory);
    MSG_U8(slot);
};
struct BagSwappedMsg {
    MSG_ID(TopicMsgId(TOPIC_ITCLIINV, 3));
    MSG_U16(inventory);
    MSG_U8(slot);
    MSG_U8(otherSlot);
};
struct ItemPlacedMsg {  // also removes the item from its previous slot
    MSG_ID(TopicMsgId(TOPIC_ITCLIINV, 4));
    MSG_U16(inventory);
    MSG_U32(item);
    MSG_U8(bagSlot);
    MSG_U8(slot);
};
struct ItemEquippedMsg {  // also removes the item from its previous slot
    MSG_ID(TopicMsgId(TOPIC_ITCLIINV, 5));
    MSG_U16(inventory);
    MSG_U32(item);
    MSG_U8(slot);
    MSG_U8(isActive);  // 0: the item has no effect there
};
struct ItemRemovedFromSlotMsg {  // the item is in no slot now
    MSG_ID(TopicMsgId(TOPIC_ITCLIINV, 6));
    MSG_U32(item);
};
struct InventoryGoldMsg {
    MSG_ID(TopicMsgId(TOPIC_ITCLIINV, 7));
    MSG_U16(inventory);
    MSG_U32(gold);
};

// --- requests. bag: BagMsg::bag; slot 255: any ---

struct ItemMovePage {  // removes a page from a book
    MSG_ID(109);
    MSG_U32(item);
    MSG_U8(page);
    MSG_U16(bag);
    MSG_U8(slot);
};
struct ItemDestroy {
    MSG_ID(111);
    MSG_U32(item);
};
struct ItemEquipBag {
    MSG_ID(113);
    MSG_U32(item);
    MSG_U8(slot);
};
struct ItemApply {  // uses one item on another
    MSG_ID(114);
    MSG_U32(item);
    MSG_U32(target);
};
struct ItemMoveTo {
    MSG_ID(120);
    MSG_U32(item);
    MSG_U16(bag);
    MSG_U8(slot);
};
struct ItemAcceptAll {  // takes all items that wait in this bag
    MSG_ID(121);
    MSG_U16(bag);
};
struct ItemMoveBag {
    MSG_ID(122);
    MSG_U8(fromSlot);
    MSG_U8(toSlot);
};
struct ItemSplit {
    MSG_ID(123);
    MSG_U32(item);
    MSG_U16(quantity);
    MSG_U16(bag);
    MSG_U8(slot);
};
struct ItemMoveBagAsItem {  // puts an empty bag into another one
    MSG_ID(131);
    MSG_U32(item);
    MSG_U16(bag);
    MSG_U8(slot);
};
struct ItemUse {
    MSG_ID(132);
    MSG_U32(item);
};
struct CharEquip {
    MSG_ID(54);
    MSG_U32(item);
};
struct CharHeroEquip {
    MSG_ID(55);
    MSG_U32(agent);
    MSG_U32(item);
};
struct CharUnequip {
    MSG_ID(85);
    MSG_U8(equipSlot);
    MSG_U16(bag);
    MSG_U8(slot);
};
struct CharHeroUnequip {
    MSG_ID(86);
    MSG_U32(agent);
    MSG_U8(equipSlot);
    MSG_U16(bag);
    MSG_U8(slot);
};
