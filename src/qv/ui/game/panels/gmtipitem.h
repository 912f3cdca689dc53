// gmtipitem.h - the tips of items: name and description, beside whatever shows one. They follow the item while it is
// read. A picture of an item (gmitemimage.h) has its tip already.
//
//     const GmTipItem tip = {item};
//     FrameSetTip(Id(), 0, GmTipItemProc, &tip, sizeof tip);
#pragma once
#include "engine/frame/frame.h"

struct GmTipItem {  // createParam of the first three
    u32 id;         // an item, a row of ConstItemPvpGetItem, or one of ConstItemPvpGetUnlock
};
void GmTipItemProc(const FrameMsg & msg);
void GmTipItemPvpProc(const FrameMsg & msg);
void GmTipItemUnlockProc(const FrameMsg & msg);

struct GmTipItemValue {  // createParam of these two: an item, and its price, or how many make a stack
    u32 item;
    u32 value;
};
void GmTipItemValueProc(const FrameMsg & msg);
void GmTipItemStackProc(const FrameMsg & msg);

struct GmTipItemPair {
    u32 items[2];
};
void GmTipItemPairProc(const FrameMsg & msg);

void GmTipItemElementProc(const FrameMsg & msg);  // createParam: const u32 *, a material of the storage
