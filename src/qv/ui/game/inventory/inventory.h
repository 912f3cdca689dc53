// inventory.h - the parts of the inventory: what the player carries, and what he and his heroes wear.
#pragma once
#include "engine/frame/frame.h"

enum InvBagsNotify : u32 {  // param1 of both: the bag's slot
    INV_BAGS_NOTIFY_CHOSEN = FRAME_NOTIFY_EX,
    INV_BAGS_NOTIFY_HELD_OVER,  // something that is dragged: show what is in it
};
void InvBagsProc(
    const FrameMsg & msg);  // the five bags that the player carries, and where he throws things away
struct InvBagsSetOpen {
    static constexpr u32 ID = 70;
    u32 bag;  // ITEM_BAGS: none
};

enum InvEquipmentNotify : u32 {
    INV_EQUIPMENT_NOTIFY_WEAPON_SETS = FRAME_NOTIFY_EX,
    INV_EQUIPMENT_NOTIFY_PVP_ITEMS,
};
void InvEquipmentProc(const FrameMsg & msg);
struct InvEquipmentSetAgent {
    static constexpr u32 ID = 70;
    u32 agent;
};

void InvDisplayProc(const FrameMsg & msg);  // where a piece is seen. createParam: const u32 *, a DisplayPiece
