// storebanner.h - the large advertising banner on the store's start page.
#pragma once
#include "engine/frame/frame.h"

// createParam: u32, index below STORE_BANNERS. Notifies with BtnClicked.
void StoreBannerProc(const FrameMsg & msg);
