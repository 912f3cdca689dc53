#include "qv/ui/uisettings.h"
#include "engine/gr/core/grdev.h"
#include "engine/map/map.h"
#include "engine/model/post/postproc.h"
#include "engine/sound/sound.h"
#include "host/window/window.h"
#include "qv/agentview/avapi.h"
#include "qv/pref/prapi.h"
#include "qv/ui/game/camera/gmcam.h"
#include "qv/ui/uiapi.h"
#include <cmath>

void UiSetDeviceMetric(GrMetric metric, u32 value) {
    for (const GrMode mode : {GR_MODE_WINDOWED, GR_MODE_FULL_SCREEN})
        GrDeviceSetParam(GR_DEFAULT_DEVICE, mode, metric, value);
}

// With vertical sync, caps the frame rate as well, because a software renderer does not wait for the display and
// would use the CPU completely.
static void UpdateFrameRateCap(bool hasVerticalSync) {
    constexpr u32 DEFAULT_REFRESH_RATE = 60;
    const u32 reportedRate = HostMonitorFromWindow(GrDeviceGetWindow(GR_DEFAULT_DEVICE)).refreshRate;
    // Above the refresh rate, because the cap counts in whole milliseconds, and frames must not miss a refresh.
    const u32 refreshRate = reportedRate ? reportedRate : DEFAULT_REFRESH_RATE,
              cap = hasVerticalSync ? refreshRate + refreshRate / 8 : 0;
    if (GrDeviceGetParam(GR_DEFAULT_DEVICE, GR_MODE_WINDOWED, GR_METRIC_FRAME_RATE_CAP) != cap)
        UiSetDeviceMetric(GR_METRIC_FRAME_RATE_CAP, cap);
}

void UiUpdateFrameRateCap() {
    UpdateFrameRateCap(GrDeviceGetParam(GR_DEFAULT_DEVICE, GR_MODE_WINDOWED, GR_METRIC_VERTICAL_SYNC));
}

static void SetVerticalSync(u32 isOn) {
    UpdateFrameRateCap(isOn);
    UiSetDeviceMetric(GR_METRIC_VERTICAL_SYNC, isOn);
}

// --- the table

namespace {

struct SettingInfo {
    void (*apply)(u32 value);
    u32 (*get)() = nullptr;  // null: the preference is the current value
    // The preference: one of three kinds
    PrefEnum enumPref = PREF_ENUMS;
    PrefValue valuePref = PREF_VALUES;
    PrefFlag flagPref = PREF_FLAGS;

    void StorePref(u32 newValue) const {
        // A setting has one kind of preference. The others are out of range.
        if (enumPref < PREF_ENUMS) PrefSetEnum(enumPref, static_cast<i32>(newValue));
        if (valuePref < PREF_VALUES) PrefSetValue(valuePref, newValue);
        if (flagPref < PREF_FLAGS) PrefSetFlag(flagPref, newValue);
    }
    u32 GetStoredPref() const {  // a setting has one kind of preference; the others are out of range
        return enumPref < PREF_ENUMS     ? static_cast<u32>(PrefGetEnum(enumPref))
               : valuePref < PREF_VALUES ? PrefGetValue(valuePref)
                                         : PrefGetFlag(flagPref);
    }
};

template <GrMetric METRIC>
void SetMetric(u32 value) {
    UiSetDeviceMetric(METRIC, value);
}
template <GrMetric METRIC>
u32 GetMetric() {
    return GrDeviceGetMetric(GR_DEFAULT_DEVICE, METRIC);
}
template <MapPref PREF>
void SetMapPref(u32 value) {
    MapSetPref(PREF, value);
}
template <MapPref PREF>
u32 GetMapPref() {
    return MapGetPref(PREF);
}

f32 PercentToFraction(u32 percent) { return static_cast<f32>(percent) / 100; }
template <SndType TYPE>
constexpr SettingInfo VolumeSetting(PrefValue pref) {
    return {.apply = [](u32 percent) { SndSetVolume(TYPE, PercentToFraction(percent)); },
            .get = [] { return static_cast<u32>(std::lround(SndGetVolume(TYPE) * 100)); },
            .valuePref = pref};
}
template <void (*SET)(bool), bool (*GET)()>
constexpr SettingInfo SwitchSetting(PrefFlag pref) {
    return {.apply = [](u32 isOn) { SET(isOn != 0); }, .get = [] { return u32{GET()}; }, .flagPref = pref};
}

const SettingInfo & GetSettingInfo(UiSetting setting) {
    static constexpr SettingInfo SETTING_INFOS[UI_SETTING_TERM] = {
        {.apply = SetMapPref<MAP_PREF_TEX_QUALITY>,
         .get = GetMapPref<MAP_PREF_TEX_QUALITY>,
         .enumPref = PREF_ENUM_TERRAIN_QUALITY},
        {.apply = SetMapPref<MAP_PREF_REFLECTIONS>,
         .get = GetMapPref<MAP_PREF_REFLECTIONS>,
         .enumPref = PREF_ENUM_REFLECTIONS},
        {.apply = SetMetric<GR_METRIC_TEXTURE_DETAIL>,
         .get = GetMetric<GR_METRIC_TEXTURE_DETAIL>,
         .valuePref = PREF_VALUE_TEXTURE_LOD},
        {.apply = [](u32 value) { AvSetShadowPref(value); },
         .get = [] { return AvGetShadowPref(); },
         .enumPref = PREF_ENUM_SHADOW_QUALITY},
        {.apply = SetMetric<GR_METRIC_SHADER_LEVEL>,
         .get = GetMetric<GR_METRIC_SHADER_LEVEL>,
         .enumPref = PREF_ENUM_SHADER_QUALITY},
        {.apply = [](u32) { UiSetFrameRateLimit(0); }, .enumPref = PREF_ENUM_FPS_LIMIT},
        {.apply = SetMetric<GR_METRIC_MULTISAMPLE>,
         .get = GetMetric<GR_METRIC_MULTISAMPLE>,
         .enumPref = PREF_ENUM_MULTI_SAMPLE},
        {.apply = SetMetric<GR_METRIC_GAMMA>,
         .get = GetMetric<GR_METRIC_GAMMA>,
         .valuePref = PREF_VALUE_FULLSCREEN_GAMMA},
        {.apply = SetVerticalSync,
         .get = GetMetric<GR_METRIC_VERTICAL_SYNC>,
         .flagPref = PREF_FLAG_VERTICAL_SYNC},
        {.apply = [](u32 isOn) { isOn ? PostProcEnable() : PostProcDisable(); },
         .get = [] { return u32{PostProcIsInitialized()}; },
         .flagPref = PREF_FLAG_POST_PROCESS},
        {.apply = SetMetric<GR_METRIC_ANISOTROPIC>,
         .get = GetMetric<GR_METRIC_ANISOTROPIC>,
         .valuePref = PREF_VALUE_TEX_FILTER_MODE},
        {.apply = SetMapPref<MAP_PREF_HIGH_DETAIL>,
         .get = GetMapPref<MAP_PREF_HIGH_DETAIL>,
         .flagPref = PREF_FLAG_NO_LOD},
        SwitchSetting<AvSetPlayerResolutionPref, AvGetPlayerResolutionPref>(PREF_FLAG_PLAYER_RESOLUTION),
        {.apply = [](u32 percent) { SndSetMasterVolume(PercentToFraction(percent)); },
         .valuePref = PREF_VALUE_VOL_MASTER},
        VolumeSetting<SND_TYPE_MUSIC>(PREF_VALUE_VOL_MUSIC),
        VolumeSetting<SND_TYPE_BACKGROUND>(PREF_VALUE_VOL_BACKGROUND),
        VolumeSetting<SND_TYPE_EFFECT>(PREF_VALUE_VOL_EFFECT),
        VolumeSetting<SND_TYPE_DIALOG>(PREF_VALUE_VOL_DIALOG),
        VolumeSetting<SND_TYPE_UI>(PREF_VALUE_VOL_UI),
        {.apply = SndSetQuality, .get = SndGetQuality, .valuePref = PREF_VALUE_SOUND_QUALITY},
        SwitchSetting<SndSetGlobalFocus, SndGetGlobalFocus>(PREF_FLAG_SOUND_GLOBAL_FOCUS),
        SwitchSetting<SndSetOptimizeStereo, SndGetOptimizeStereo>(PREF_FLAG_SOUND_OPTIMIZE_STEREO),
        SwitchSetting<SndSetHardware3d, SndGetHardware3d>(PREF_FLAG_SOUND_HARDWARE_3D),
        SwitchSetting<SndSetEnvironmentEnabled, SndGetEnvironmentEnabled>(PREF_FLAG_SOUND_EAX),
        {.apply = [](u32 degrees) { CamSetFov(static_cast<f32>(degrees)); },
         .valuePref = PREF_VALUE_CAMERA_FOV},
        {.apply = [](u32 percent) { CamSetRotateSpeed(PercentToFraction(percent)); },
         .valuePref = PREF_VALUE_CAMERA_ROTATION_SPEED},
    };
    return SETTING_INFOS[VERIFY(setting < UI_SETTING_TERM) ? setting : 0];
}

}  // namespace

u32 UiSettingGet(UiSetting setting) {
    const SettingInfo & info = GetSettingInfo(setting);
    return info.get ? info.get() : info.GetStoredPref();
}
void UiSettingSet(UiSetting setting, u32 value) {
    const SettingInfo & info = GetSettingInfo(setting);
    info.StorePref(value);
    info.apply(value);
}
void UiSettingRestore(UiSetting setting) { UiSettingApply(setting, GetSettingInfo(setting).GetStoredPref()); }
void UiSettingApply(UiSetting setting, u32 value) { GetSettingInfo(setting).apply(value); }
