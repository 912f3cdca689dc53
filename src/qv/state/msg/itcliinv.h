// Inventories: bags with places for items, what is worn, and gold. The player has one, and each of his heroes.
#pragma once
#include "net/msg/msgrecord.h"
#include "qv/state/topics.h"

struct InventoryMsg {  // a hero wears nothing then: all that he wears follows
    MSG_ID(TopicMsgId(TOPIC_ITCLIINV, 0));
    MSG_U16(inventory);
    MSG_U8(isPlayer);
    MSG_U32(gold);
};
struct BagMsg {  // it lies in its slot now, empty
    MSG_ID(TopicMsgId(TOPIC_ITCLIINV, 1));
    MSG_U16(inventory);
    MSG_U8(slot);
    MSG_U16(bag);
    MSG_U32(item);  // that it is; 0 where it is none
    MSG_U8(size);   // or it has grown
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
    MSG_U8(other);
};
struct ItemPlacedMsg {  // it leaves where it was before
    MSG_ID(TopicMsgId(TOPIC_ITCLIINV, 4));
    MSG_U16(inventory);
    MSG_U32(item);
    MSG_U8(bag);  // its slot
    MSG_U8(place);
};
struct ItemEquippedMsg {  // likewise
    MSG_ID(TopicMsgId(TOPIC_ITCLIINV, 5));
    MSG_U16(inventory);
    MSG_U32(item);
    MSG_U8(slot);
    MSG_U8(isActive);  // else it does nothing there
};
struct ItemRemovedFromSlotMsg {  // from its place, and lies nowhere
    MSG_ID(TopicMsgId(TOPIC_ITCLIINV, 6));
    MSG_U32(item);
};
struct InventoryGoldMsg {
    MSG_ID(TopicMsgId(TOPIC_ITCLIINV, 7));
    MSG_U16(inventory);
    MSG_U32(gold);
};

// --- requests. bag: BagMsg::bag; place: 255 is any

struct ItemMovePage {  // a page out of a book
    MSG_ID(109);
    MSG_U32(item);
    MSG_U8(page);
    MSG_U16(bag);
    MSG_U8(place);
};
struct ItemDestroy {
    MSG_ID(111);
    MSG_U32(item);
};
struct ItemEquipBag {
    MSG_ID(113);
    MSG_U32(item);
    MSG_U8(slot);  // 255: any
};
struct ItemApply {  // one to the other
    MSG_ID(114);
    MSG_U32(item);
    MSG_U32(target);
};
struct ItemMoveTo {
    MSG_ID(120);
    MSG_U32(item);
    MSG_U16(bag);
    MSG_U8(place);
};
struct ItemAcceptAll {  // of what waits for the player
    MSG_ID(121);
    MSG_U16(bag);
};
struct ItemMoveBag {
    MSG_ID(122);
    MSG_U8(from);
    MSG_U8(to);
};
struct ItemSplit {
    MSG_ID(123);
    MSG_U32(item);
    MSG_U16(quantity);
    MSG_U16(bag);
    MSG_U8(place);
};
struct ItemMoveBagAsItem {  // an empty one, into another
    MSG_ID(131);
    MSG_U32(item);
    MSG_U16(bag);
    MSG_U8(place);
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
    MSG_U8(slot);
    MSG_U16(bag);
    MSG_U8(place);
};
struct CharHeroUnequip {
    MSG_ID(86);
    MSG_U32(agent);
    MSG_U8(slot);
    MSG_U16(bag);
    MSG_U8(place);
};
