// uisettings.h - settings of picture, sound and camera: how each reaches what it changes, and its preference.
//
// Changes of the ground show on a map that is there already after MapApplyTerrainPrefs.
#pragma once
#include "host/types.h"

enum GrMetric : u32;  // engine/gr/grtypes.h

enum UiSetting : u32 {
    UI_SETTING_TERRAIN,
    UI_SETTING_REFLECTIONS,
    UI_SETTING_TEXTURES,
    UI_SETTING_SHADOWS,
    UI_SETTING_SHADERS,
    UI_SETTING_FPS_LIMIT,
    UI_SETTING_SAMPLES,
    UI_SETTING_GAMMA,
    UI_SETTING_VERTICAL_SYNC,
    UI_SETTING_POST_PROCESS,
    UI_SETTING_FILTER,
    UI_SETTING_NO_LOD,
    UI_SETTING_VOLUME,  // of all; these six in percent
    UI_SETTING_VOLUME_MUSIC,
    UI_SETTING_VOLUME_BACKGROUND,
    UI_SETTING_VOLUME_EFFECTS,
    UI_SETTING_VOLUME_DIALOG,
    UI_SETTING_VOLUME_UI,
    UI_SETTING_SOUND_QUALITY,
    UI_SETTING_SOUND_IN_BACKGROUND,  // also while another program has the focus
    UI_SETTING_SOUND_STEREO,
    UI_SETTING_SOUND_HARDWARE,
    UI_SETTING_SOUND_REVERB,
    UI_SETTING_CAMERA_FOV,      // degrees
    UI_SETTING_CAMERA_TURNING,  // percent of the usual speed
    UI_SETTING_TERM,
};

u32 UiSettingGet(UiSetting setting);                // as it is now
void UiSettingSet(UiSetting setting, u32 value);    // the player's choice, which is kept
void UiSettingRestore(UiSetting setting);           // what he has chosen earlier
void UiSettingApply(UiSetting setting, u32 value);  // for the moment
void UiFitFrameRate();                              // to the monitor that shows the window

void UiSetDeviceMetric(GrMetric metric, u32 value);  // of the device, in a window and on the full screen
