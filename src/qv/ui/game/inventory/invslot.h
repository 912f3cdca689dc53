// invslot.h - one place for an item: in a bag, on the character, among the bags.
//
// It shows its item (gmitemimage.h, whose notifications and tip it has), lets the player drag it, and judges what is
// dropped on it. What needs no more than two items, such as dyeing one with the other, it asks for itself; where an item
// is to lie, only its parent knows.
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
    INV_SLOT_NO_DRAG = 0x100,           // what lies here stays
    INV_SLOT_REFUSES_EQUIPPED = 0x200,  // items, while it is not empty
    INV_SLOT_HIGHLIGHT = 0x400,
    INV_SLOT_COUNT = 0x800,
};
FRAME_BITS(InvSlotFlags)

enum InvSlotKind : u32 {  // what an empty one shows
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
    INV_SLOT_OPEN_BAG,  // a full one too
    INV_SLOT_COSTUME,
    INV_SLOT_BARE,      // a place like any other
    INV_SLOT_EQUIPPED,  // a full one on the character
    INV_SLOT_NO_CAPE,
    INV_SLOT_CAPE,
    INV_SLOT_KINDS = 20,
};

struct InvSlotHeldOver {};  // something that is dragged
struct InvSlotDrop {
    u32 item;
    bool isSplit;  // the player wants to say how many
};
struct InvSlotEquip {  // dropped where it is worn
    u32 item;
};
// Tells these, BtnClicked, DragEnded of a drag that began here, and a GmDragPage of a book that was dropped.
void InvSlotProc(const FrameMsg & msg);  // no createParam
void InvSlotSetItem(FrameId slot, u32 item);
u32 InvSlotGetItem(FrameId slot);
void InvSlotSetFlags(FrameId slot, InvSlotFlags flags);
void InvSlotSetKind(FrameId slot, InvSlotKind kind);
void InvSlotSetEquipMask(FrameId slot, u32 mask);  // a bit for each slot of the character that it stands for
void InvSlotSetKey(FrameId slot, u32 key);         // that opens what lies here; 0: none
void InvSlotSetTaken(FrameId slot, bool isTaken);  // it lies in an offer
// The player chooses on which other item he uses this one. texture: hangs at the pointer; or null.
void InvSlotBeginUse(FrameId slot, GmDrag drag, HGrTexture texture);
