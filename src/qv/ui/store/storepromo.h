// storepromo.h - a page that advertises: the player looks at it, and goes on into the shop.
#pragma once
#include "engine/frame/frame.h"

enum StorePromoNotify : u32 {
    STORE_PROMO_NOTIFY_ENTER = FRAME_NOTIFY_EX,
};
void StorePromoProc(const FrameMsg & msg);
