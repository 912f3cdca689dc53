// storebtn.h - the buttons that lead through the pages of the shop, and of the account's wizards. Each knows its caption.
#pragma once
#include "qv/ui/controls/uictlbtn.h"

void StoreCancelBtnProc(const FrameMsg & msg);
void StoreNextBtnProc(const FrameMsg & msg);
void StoreBackBtnProc(const FrameMsg & msg);
void StorePurchaseBtnProc(const FrameMsg & msg);
