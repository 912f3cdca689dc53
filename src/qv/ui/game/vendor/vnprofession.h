// vnprofession.h - buttons with the emblems of professions: a list shows what belongs to the one that is chosen.
//
// They are named "profBtn0" and so on in the forms; all of a window are one group. Each notifies as a button does.
#pragma once
#include "qv/ui/controls/uictlinstance.h"
#include <vector>

constexpr u32 VN_PROFESSION_BTNS = 11;  // child codes from `first` on
void          VnProfessionBtnsAdd(std::vector<UiChild> * children, u32 first);
u32           VnProfessionBtnGet(u32 btn);  // the profession of button 0 to 10; 0: of none
void          VnProfessionBtnCheck(FrameId window, u32 first, u32 profession);
