// storebanner.h - the large picture on the shop's first page that advertises something.
#pragma once
#include "engine/frame/frame.h"

void StoreBannerProc(const FrameMsg & msg);  // createParam: its kind, a u32. Tells BtnClicked
