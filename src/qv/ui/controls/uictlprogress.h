// uictlprogress.h - the game's progress bars in four skins. ctlprogress.h has the functions for their values and
// texts.
//
// Colours and skins change smoothly. Functions that set the current value again do nothing.
#pragma once
#include "engine/controls/ctlprogress.h"

// --- actions: casting, loading

enum UiActionSkin : u32 {
    UI_ACTION_INTERRUPTED,
    UI_ACTION_LOADING,
    UI_ACTION_DONE,
    UI_ACTION_RUNNING,
    UI_ACTION_PLAIN,  // without a skin, the default
};
void UiCtlProgressActionProc(const FrameMsg & msg);
void UiCtlProgressActionSetSkin(FrameId bar, UiActionSkin skin);
enum UiActionEnd : u32 {
    UI_ACTION_WAS_INTERRUPTED,
    UI_ACTION_WAS_DONE
};
void UiCtlProgressActionFlash(FrameId bar, UiActionEnd actionEnd);

// --- progress of a mission

void UiCtlProgressMarkerProc(const FrameMsg & msg);
void UiCtlProgressMarkerSetBorderColor(FrameId bar, u32 color);  // ARGB
void UiCtlProgressMarkerSetFillColor(FrameId bar, u32 color);
void UiCtlProgressMarkerSetArrows(FrameId bar, i32 arrowCount);  // negative: they point to the left

// --- remaining duration of an effect: a thin bar

void UiCtlProgressSmoothProc(const FrameMsg & msg);
void UiCtlProgressSmoothSetColor(FrameId bar, u32 color);
void UiCtlProgressSmoothFlash(FrameId bar);

// --- health, energy, experience

constexpr u32 UI_STAT_TEXT_ALWAYS = 0x8000;  // shows the text even if it does not fit into the bar
constexpr u32 UI_STAT_WIDE = 0x10000;        // with ornaments at both ends
constexpr u32 UI_STAT_TRANSPARENT = 0x20000;

enum UiStatSkin : u32 {
    UI_STAT_HEALTH_POISONED,
    UI_STAT_HEALTH_WITHERED,
    UI_STAT_DISABLED,
    UI_STAT_ENERGY,
    UI_STAT_EXPERIENCE,
    UI_STAT_HEALTH,
    UI_STAT_TITLE,
    UI_STAT_HEALTH_BLEEDING,
    UI_STAT_UNKNOWN,
    UI_STAT_PLAIN,  // without a skin, the default
};
constexpr u32 UI_STAT_NO_TEAM = 8;

void UiCtlProgressStatProc(const FrameMsg & msg);
void UiCtlProgressStatSetSkin(FrameId bar, UiStatSkin skin);
void UiCtlProgressStatSetTeam(FrameId bar, u32 team);        // only for health; UI_STAT_NO_TEAM: none
void UiCtlProgressStatSetAvailable(FrameId bar, u32 value);  // the part above it is marked as unavailable
void UiCtlProgressStatSetRate(FrameId bar, i32 rate);
void UiCtlProgressStatSetHovered(FrameId bar, bool isHovered);
void UiCtlProgressStatSetSelected(FrameId bar, bool isSelected);
