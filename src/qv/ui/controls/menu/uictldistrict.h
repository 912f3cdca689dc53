// uictldistrict.h - selects a district of a map: a drop list with the most likely ones, which opens a dialog for all
// others.
//
// When the list is opened, it requests the number of districts from the server, and is disabled until the answer
// arrives.
#pragma once
#include "engine/controls/ctlnotify.h"
#include "qv/ui/controls/menu/uidistrict.h"

constexpr u32 UI_DISTRICT_FULL_WIDTH = FRAME_STYLE_EX;    // as wide as the frame instead of its texts
constexpr u32 UI_DISTRICT_TRAVELS = FRAME_STYLE_EX << 1;  // travels to the district after a confirmation

struct DistrictChosen {  // not with UI_DISTRICT_TRAVELS
    UiDistrict district;
};
void UiCtlDistrictProc(const FrameMsg & msg);
void UiCtlDistrictSet(FrameId control, const UiDistrict & district);  // the current one

// --- the dialog: region, language, number

constexpr u32 UI_DISTRICT_DLG_TRAVELS = FRAME_STYLE_EX;  // the button's text is "Travel" instead of "Accept"

struct DistrictShown {  // the selection in the dialog has changed
    UiDistrict district;
};
void UiCtlDistrictDlgProc(const FrameMsg & msg);  // closes with DistrictChosen or DlgCancel
void UiCtlDistrictDlgSet(FrameId dialog, const UiDistrict & district);
