// uictlprogress.h - the game's bars: the engine's progress bar (ctlprogress.h, which has values and texts) in four skins.
//
// All of them change smoothly. Setting what is set already costs nothing.
#pragma once
#include "engine/controls/ctlprogress.h"

// --- what somebody does: casts, loads

enum UiActionSkin : u32 {
    UI_ACTION_INTERRUPTED,
    UI_ACTION_LOADING,
    UI_ACTION_DONE,
    UI_ACTION_RUNNING,
    UI_ACTION_PLAIN,  // until another one is set
};
void UiCtlProgressActionProc(const FrameMsg & msg);
void UiCtlProgressActionSetSkin(FrameId bar, UiActionSkin skin);
void UiCtlProgressActionFlash(FrameId bar, bool isDone);  // it came to its end, or was broken off

// --- how far a mission has come

void UiCtlProgressMarkerProc(const FrameMsg & msg);
void UiCtlProgressMarkerSetBorderColor(FrameId bar, u32 color);  // ARGB
void UiCtlProgressMarkerSetFillColor(FrameId bar, u32 color);
void UiCtlProgressMarkerSetRate(FrameId bar, i32 rate);  // so many arrows; below 0 they point back

// --- how long an effect lasts: a thin bar

void UiCtlProgressSmoothProc(const FrameMsg & msg);
void UiCtlProgressSmoothSetColor(FrameId bar, u32 color);
void UiCtlProgressSmoothFlash(FrameId bar);

// --- health, energy, experience

constexpr u32 UI_STAT_TEXT_ALWAYS = 0x8000;  // styles: also where it has no room
constexpr u32 UI_STAT_WIDE = 0x10000;        // with clasps at both ends
constexpr u32 UI_STAT_GHOST = 0x20000;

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
    UI_STAT_PLAIN,  // until another one is set
};
constexpr u32 UI_STAT_NO_TEAM = 8;

void UiCtlProgressStatProc(const FrameMsg & msg);
void UiCtlProgressStatSetSkin(FrameId bar, UiStatSkin skin);
void UiCtlProgressStatSetTeam(FrameId bar, u32 team);        // health alone has one; UI_STAT_NO_TEAM
void UiCtlProgressStatSetAvailable(FrameId bar, u32 value);  // what lies above it cannot be had now
void UiCtlProgressStatSetRate(FrameId bar, i32 rate);
void UiCtlProgressStatSetHovered(FrameId bar, bool isHovered);
void UiCtlProgressStatSetSelected(FrameId bar, bool isSelected);
