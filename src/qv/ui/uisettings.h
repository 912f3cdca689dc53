// uisettings.h - settings of graphics, sound and camera: applies each to its subsystem, and stores it as a
// preference.
//
// MapApplyTerrainPrefs makes changed terrain settings visible on a map that is already loaded.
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
    UI_SETTING_PLAYER_RESOLUTION,
    // Volumes in percent
    UI_SETTING_VOLUME,  // master volume
    UI_SETTING_VOLUME_MUSIC,
    UI_SETTING_VOLUME_BACKGROUND,
    UI_SETTING_VOLUME_EFFECTS,
    UI_SETTING_VOLUME_DIALOG,
    UI_SETTING_VOLUME_UI,
    UI_SETTING_SOUND_QUALITY,
    UI_SETTING_SOUND_IN_BACKGROUND,  // sound while another program has the focus
    UI_SETTING_SOUND_STEREO,
    UI_SETTING_SOUND_HARDWARE,
    UI_SETTING_SOUND_REVERB,
    UI_SETTING_CAMERA_FOV,      // degrees
    UI_SETTING_CAMERA_TURNING,  // percent of the default speed
    UI_SETTING_TERM,
};

u32 UiSettingGet(UiSetting setting);                // the current value
void UiSettingSet(UiSetting setting, u32 value);    // applies and stores it
void UiSettingRestore(UiSetting setting);           // applies the stored value
void UiSettingApply(UiSetting setting, u32 value);  // without storing it
void UiUpdateFrameRateCap();  // for the refresh rate of the monitor that shows the window

void UiSetDeviceMetric(GrMetric metric, u32 value);  // for both windowed and full-screen mode
