// storepromo.h - a page that advertises: the player looks at it, and goes on into the shop.
#pragma once
#include "engine/frame/frame.h"

void StorePromoProc(const FrameMsg & msg);  // tells BtnClicked
