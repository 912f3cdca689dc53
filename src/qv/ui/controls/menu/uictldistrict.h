// uictldistrict.h - where the player chooses his district of a map: a drop list of those that he is likely to want, which
// opens a dialog for all others.
//
// Opening the list asks the server how many districts there are; it is locked until the answer has come.
#pragma once
#include "engine/controls/ctlnotify.h"
#include "qv/ui/controls/menu/uidistrict.h"

constexpr u32 UI_DISTRICT_FULL_WIDTH = FRAME_STYLE_EX;  // styles: as wide as the frame, not as its texts
// Asks the player and travels there (TravelToDistrict).
constexpr u32 UI_DISTRICT_TRAVELS = FRAME_STYLE_EX << 1;

struct DistrictChosen {  // without UI_DISTRICT_TRAVELS
    UiDistrict district;
};
void UiCtlDistrictProc(const FrameMsg & msg);
void UiCtlDistrictSet(FrameId control, const UiDistrict & district);  // the one that holds now

// --- the dialog: region, language, number

constexpr u32 UI_DISTRICT_DLG_TRAVELS = FRAME_STYLE_EX;  // a style: what its button says

struct DistrictShown {  // what its lists show now
    UiDistrict district;
};
void UiCtlDistrictDlgProc(const FrameMsg & msg);  // it closes with DistrictChosen or DlgCancel
void UiCtlDistrictDlgSet(FrameId dialog, const UiDistrict & district);
