// storehead.h - header and footer of all pages: the logo, a bar, and the notice about prices.
#pragma once
#include "engine/frame/frame.h"

void StoreLogoProc(const FrameMsg & msg);  // notifies with BtnClicked
void StoreTopBarProc(const FrameMsg & msg);
void StorePriceNoticeProc(const FrameMsg & msg);
