// storepromo.h - the promotion page, shown before the start page.
#pragma once
#include "engine/frame/frame.h"

void StorePromoProc(const FrameMsg & msg);  // notifies with BtnClicked
