// vnprofession.h - icon buttons that filter a list by profession, or by the item type that upgrades fit.
//
// They form a group of radio buttons. Their names in forms are "profBtn0" to "profBtn10".
#pragma once
#include "qv/ui/controls/uictlinstance.h"
#include <vector>

constexpr u32 VN_PROFESSION_BTNS = 11;
void VnProfessionBtnsAdd(std::vector<UiChild> * children, u32 firstChildCode, u32 count = VN_PROFESSION_BTNS);
u32 VnProfessionBtnGetProfession(u32 btn);  // btn: 0 to 10. Returns the profession; 0: items for all
void VnProfessionBtnSelect(FrameId window, u32 firstChildCode, u32 profession);

constexpr u32 VN_UPGRADE_BTNS = 12;
void VnUpgradeBtnsAdd(std::vector<UiChild> * children, u32 firstChildCode);
u32 VnUpgradeBtnGetItemType(u32 btn);  // btn: 0 to 11. Returns the item type; 0: armour
