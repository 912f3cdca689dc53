#include "qv/ui/uigraphics.h"
#include "engine/gr/core/grdev.h"
#include "engine/map/map.h"
#include "engine/model/post/postproc.h"
#include "host/window/window.h"
#include "qv/agentview/avapi.h"
#include "qv/pref/prapi.h"
#include "qv/ui/uiapi.h"

void UiGraphicsSetMetric(GrMetric metric, u32 value) {
    for (const GrMode mode : {GR_MODE_WINDOWED, GR_MODE_FULL_SCREEN})
        GrDeviceSetParam(nullptr, mode, metric, value);
}

// A renderer without a display of its own does not wait for one, and would take the whole machine. The cap counts in whole
// milliseconds: just at the display's rate, frames would miss their turn.
static void SetVerticalSync(u32 isOn) {
    constexpr u32 USUAL_REFRESH = 60;
    const u32 reported = HostMonitorOf(GrDeviceGetWindow(nullptr)).refreshRate;
    const u32 refresh = reported ? reported : USUAL_REFRESH;
    UiGraphicsSetMetric(GR_METRIC_VERTICAL_SYNC, isOn);
    UiGraphicsSetMetric(GR_METRIC_FRAME_RATE_CAP, isOn ? refresh + refresh / 8 : 0);
}

// --- the table

namespace {

struct Row {
    void (*apply)(u32 value);
    u32 (*get)() = nullptr;  // null: its preference says it
    // One of them
    PrefEnum option = PREF_ENUMS;
    PrefValue value = PREF_VALUES;
    PrefFlag flag = PREF_FLAGS;

    void Keep(u32 chosen) const {
        if (option < PREF_ENUMS) PrefSetEnum(option, static_cast<i32>(chosen));
        if (value < PREF_VALUES) PrefSetValue(value, chosen);
        if (flag < PREF_FLAGS) PrefSetFlag(flag, chosen);
    }
    u32 Kept() const {
        return option < PREF_ENUMS   ? static_cast<u32>(PrefGetEnum(option))
               : value < PREF_VALUES ? PrefGetValue(value)
                                     : PrefGetFlag(flag);
    }
};

template <GrMetric METRIC>
void SetMetric(u32 value) {
    UiGraphicsSetMetric(METRIC, value);
}
template <GrMetric METRIC>
u32 GetMetric() {
    return GrDeviceGetMetric(nullptr, METRIC);
}
template <MapPref PREF>
void SetMap(u32 value) {
    MapSetPref(PREF, value);
}
template <MapPref PREF>
u32 GetMap() {
    return MapGetPref(PREF);
}

const Row & RowOf(UiGraphics setting) {
    static constexpr Row ROWS[UI_GRAPHICS_TERM] = {
        {.apply = SetMap<MAP_PREF_TEX_QUALITY>,
         .get = GetMap<MAP_PREF_TEX_QUALITY>,
         .option = PREF_ENUM_TERRAIN_QUALITY},
        {.apply = SetMap<MAP_PREF_REFLECTIONS>,
         .get = GetMap<MAP_PREF_REFLECTIONS>,
         .option = PREF_ENUM_REFLECTIONS},
        {.apply = SetMetric<GR_METRIC_TEXTURE_DETAIL>,
         .get = GetMetric<GR_METRIC_TEXTURE_DETAIL>,
         .value = PREF_VALUE_TEXTURE_LOD},
        {.apply = [](u32 value) { AvPrefSet(AV_PREF_SHADOWS, value); },
         .get = [] { return AvPrefGet(AV_PREF_SHADOWS); },
         .option = PREF_ENUM_SHADOW_QUALITY},
        {.apply = SetMetric<GR_METRIC_SHADER_LEVEL>,
         .get = GetMetric<GR_METRIC_SHADER_LEVEL>,
         .option = PREF_ENUM_SHADER_QUALITY},
        {.apply = [](u32) { UiSetFrameRateLimit(0); }, .option = PREF_ENUM_FPS_LIMIT},
        {.apply = SetMetric<GR_METRIC_MULTISAMPLE>,
         .get = GetMetric<GR_METRIC_MULTISAMPLE>,
         .option = PREF_ENUM_MULTI_SAMPLE},
        {.apply = SetMetric<GR_METRIC_GAMMA>,
         .get = GetMetric<GR_METRIC_GAMMA>,
         .value = PREF_VALUE_FULLSCREEN_GAMMA},
        {.apply = SetVerticalSync,
         .get = GetMetric<GR_METRIC_VERTICAL_SYNC>,
         .flag = PREF_FLAG_VERTICAL_SYNC},
        {.apply = [](u32 isOn) { isOn ? PostProcEnable() : PostProcDisable(); },
         .get = [] { return u32{PostProcIsInitialized()}; },
         .flag = PREF_FLAG_POST_PROCESS},
        {.apply = SetMetric<GR_METRIC_ANISOTROPIC>,
         .get = GetMetric<GR_METRIC_ANISOTROPIC>,
         .value = PREF_VALUE_TEX_FILTER_MODE},
        {.apply = SetMap<MAP_PREF_HIGH_DETAIL>,
         .get = GetMap<MAP_PREF_HIGH_DETAIL>,
         .flag = PREF_FLAG_NO_LOD},
    };
    return ROWS[VERIFY(setting < UI_GRAPHICS_TERM) ? setting : 0];
}

}  // namespace

u32 UiGraphicsGet(UiGraphics setting) {
    const Row & row = RowOf(setting);
    return row.get ? row.get() : row.Kept();
}
void UiGraphicsSet(UiGraphics setting, u32 value) {
    const Row & row = RowOf(setting);
    row.Keep(value);
    row.apply(value);
}
void UiGraphicsRestore(UiGraphics setting) { UiGraphicsApply(setting, RowOf(setting).Kept()); }
void UiGraphicsApply(UiGraphics setting, u32 value) { RowOf(setting).apply(value); }
