// invslot.h - a slot for an item, equipment or a bag.
//
// The slot shows its item (based on gmitemimage.h), and handles drag and drop. If an item is used on another one,
// such as a dye, the slot sends the request itself. If an item is moved into the slot, it notifies its parent.
#pragma once
#include "engine/controls/ctlnotify.h"
#include "qv/ui/game/controls/gmdrag.h"

constexpr Coord2f INV_SLOT_SIZE = {39, 48};

enum InvSlotFlags : u32 {
    INV_SLOT_PLAIN = 0,
    INV_SLOT_TAKES_EMPTY_BAGS = 0x1,
    INV_SLOT_TAKES_FULL_BAGS = 0x2,
    INV_SLOT_TAKES_ITEMS = 0x4,
    INV_SLOT_INACTIVE = 0x8,
    INV_SLOT_BADGE = 0x20,
    INV_SLOT_LARGE_BADGE = 0x40,
    INV_SLOT_TIP_BESIDE = 0x80,
    INV_SLOT_NO_DRAG = 0x100,
    INV_SLOT_REFUSES_EQUIPPED = 0x200,  // equipped items cannot be swapped with this slot's item
    INV_SLOT_HIGHLIGHT = 0x400,
    INV_SLOT_SHOWS_COUNT = 0x800,
};
FRAME_BITS(InvSlotFlags)

enum InvSlotKind : u32 {  // background of the empty slot; cells of INV_ART_SLOTS
    INV_SLOT_HEAD,
    INV_SLOT_CHEST,
    INV_SLOT_HANDS,
    INV_SLOT_LEGS,
    INV_SLOT_FEET = 5,
    INV_SLOT_MAIN_HAND,
    INV_SLOT_OFF_HAND,
    INV_SLOT_COSTUME_HEAD = 9,
    INV_SLOT_BACKPACK,
    INV_SLOT_BAG,
    INV_SLOT_POUCH,
    INV_SLOT_OPEN_BAG,  // also behind an item
    INV_SLOT_COSTUME,
    INV_SLOT_BARE,      // default
    INV_SLOT_EQUIPPED,  // also behind an item
    INV_SLOT_NO_CAPE,
    INV_SLOT_CAPE,
    INV_SLOT_KINDS = 20,
};

struct InvSlotHeldOver {};  // something is dragged over the slot for a while
struct InvSlotDrop {
    u32 item;
    bool isSplit;  // the player wants to enter a quantity
};
struct InvSlotEquip {  // an item was dropped on its equipment slot
    u32 item;
};
// Notifies with the structs above, BtnClicked, DragEnded for drags from this slot, and GmDragPage for dropped book
// pages.
void InvSlotProc(const FrameMsg & msg);  // no createParam
void InvSlotSetItem(FrameId slot, u32 item);
u32 InvSlotGetItem(FrameId slot);
void InvSlotSetFlags(FrameId slot, InvSlotFlags flags);
void InvSlotSetKind(FrameId slot, InvSlotKind kind);
void InvSlotSetEquipMask(FrameId slot, u32 mask);      // bit n: accepts items for ItemEquipSlot n
void InvSlotSetKey(FrameId slot, u32 key);             // shown as a label; 0: none
void InvSlotSetOffered(FrameId slot, bool isOffered);  // dimmed while the item is offered in a trade
// The player selects another item to use this one on. texture: shown at the pointer, or null.
void InvSlotStartUseDrag(FrameId slot, GmDrag dragType, HGrTexture cursorTexture);
