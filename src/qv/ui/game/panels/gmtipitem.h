// gmtipitem.h - tooltips for items: name and description. They are updated while the item changes. Item icons
// (gmitemimage.h) set their tooltip themselves.
//
//     const GmTipItem tip = {item};
//     FrameSetTip(Id(), FRAME_STYLE_NONE, GmTipItemProc, &tip, sizeof tip);
#pragma once
#include "engine/frame/frame.h"

struct GmTipItem {  // createParam
    u32 id;
};
void GmTipItemProc(const FrameMsg & msg);        // id: an item
void GmTipItemPvpProc(const FrameMsg & msg);     // id: a row of ConstItemPvpGetItem
void GmTipItemUnlockProc(const FrameMsg & msg);  // id: a row of ConstItemPvpGetUnlock

struct GmTipItemValue {  // createParam
    u32 item;
    u32 value;
};
void GmTipItemValueProc(const FrameMsg & msg);  // value: price
void GmTipItemStackProc(const FrameMsg & msg);  // value: number of items that are traded as a lot

struct GmTipItemPair {  // createParam
    u32 items[2];
};
void GmTipItemPairProc(const FrameMsg & msg);

void GmTipItemElementProc(const FrameMsg & msg);  // createParam: const u32 *, a crafting material
