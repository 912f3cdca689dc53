// vnprofession.h - buttons with emblems, of professions or of what upgrades are for: a list shows what belongs to the
// one that is chosen.
//
// All of a window are one group. Each notifies as a button does. In forms they are "profBtn0" and so on.
#pragma once
#include "qv/ui/controls/uictlinstance.h"
#include <vector>

constexpr u32 VN_PROFESSION_BTNS = 11;  // child codes from `first` on
void VnProfessionBtnsAdd(std::vector<UiChild> * children, u32 first, u32 count = VN_PROFESSION_BTNS);
u32 VnProfessionBtnGet(u32 btn);  // the profession of button 0 to 10; 0: of none
void VnProfessionBtnCheck(FrameId window, u32 first, u32 profession);

constexpr u32 VN_UPGRADE_BTNS = 12;
void VnUpgradeBtnsAdd(std::vector<UiChild> * children, u32 first);
u32 VnUpgradeBtnGet(u32 btn);  // an item type; 0: what is worn
