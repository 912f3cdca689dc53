// storebtn.h - navigation buttons of the store's pages and of the account wizards, with their captions.
#pragma once
#include "qv/ui/controls/uictlbtn.h"

void StoreCancelBtnProc(const FrameMsg & msg);
void StoreNextBtnProc(const FrameMsg & msg);
void StoreBackBtnProc(const FrameMsg & msg);
void StorePurchaseBtnProc(const FrameMsg & msg);
