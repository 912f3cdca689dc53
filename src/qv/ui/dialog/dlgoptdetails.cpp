// Each setting of the picture by itself.
#include "engine/gr/core/grdev.h"
#include "engine/map/map.h"
#include "engine/model/post/postproc.h"
#include "qv/agentview/avapi.h"
#include "qv/const/consttext.h"
#include "qv/param/param.h"
#include "qv/pref/prapi.h"
#include "qv/ui/controls/uictlbtn.h"
#include "qv/ui/controls/uictllist.h"
#include "qv/ui/controls/uictlscroll.h"
#include "qv/ui/controls/uictltext.h"
#include "qv/ui/dialog/dlgpages.h"
#include "qv/ui/uiapi.h"
#include <algorithm>
#include <cmath>
#include <cstdlib>

namespace {

enum ChildCode : u32 {
    CHILD_HEADER,
    CHILD_LABELS,  // one a list, then that of the gamma
    CHILD_GAMMA_LABEL = 7,
    CHILD_FILTERING,
    CHILD_POST_PROCESS,
    CHILD_VSYNC,
    CHILD_BEST_PLAYER,
    CHILD_NO_LOD,
    CHILD_INTERFACE,
    CHILD_AUTO_DETECT,
    CHILD_TERRAIN,
    CHILD_REFLECTIONS,
    CHILD_TEXTURES,
    CHILD_SHADOWS,
    CHILD_SHADER,
    CHILD_FPS,
    CHILD_GAMMA,
};

struct Item {
    u32 value;
    TextId text;
};
constexpr Item TERRAIN[] = {{1, TextId{1389}}, {2, TextId{1390}}, {3, TextId{1391}}};
constexpr Item REFLECTIONS[] = {{0, TextId{1384}}, {1, TextId{1385}}, {2, TextId{1386}}, {3, TextId{1387}}};
constexpr Item TEXTURES[] = {{2, TextId{1407}}, {1, TextId{1408}}, {0, TextId{1409}}};
constexpr Item SHADOWS[] = {
    {0, TextId{1401}}, {1, TextId{1402}}, {2, TextId{1403}}, {3, TextId{1404}}, {4, TextId{100274}}};
constexpr Item SHADERS[] = {{1, TextId{44169}}, {2, TextId{44170}}, {3, TextId{44171}}};
constexpr Item FPS[] = {{0, TextId{1360}}, {1, TextId{78866}}, {2, TextId{78867}}, {3, TextId{78868}}};

struct List {
    u32 child;
    const char16_t * labelName;
    TextId label;
    const char16_t * name;
    const Item * items;
    usize count;
};
constexpr List LISTS[] = {
    {CHILD_TERRAIN, u"TxtTerrainQlty", TextId{1388}, u"CboTerrainQlty", TERRAIN, std::size(TERRAIN)},
    {CHILD_REFLECTIONS, u"TxtReflectQlty", TextId{1383}, u"CboReflectQlty", REFLECTIONS,
     std::size(REFLECTIONS)},
    {CHILD_TEXTURES, u"TxtTextureQlty", TextId{1406}, u"CboTextureQlty", TEXTURES, std::size(TEXTURES)},
    {CHILD_SHADOWS, u"TxtShadowQlty", TextId{1400}, u"CboShadowQlty", SHADOWS, std::size(SHADOWS)},
    {CHILD_SHADER, u"TxtShaderQlty", TextId{44168}, u"CboShaderQlty", SHADERS, std::size(SHADERS)},
    {CHILD_FPS, u"TxtFps", TextId{78865}, u"CboFpsLimit", FPS, std::size(FPS)}};

// The gamma lies from 0.5 to 3.5; the device takes it as 16.16.
constexpr f32 GAMMA_LEAST = 0.5f, GAMMA_RANGE = 3, GAMMA_STEPS = 1000, GAMMA_ONE = 65536;
constexpr i32 GAMMA_NEUTRAL = 166;

i32 GammaToPosition(u32 value) {
    const f32 gamma = value ? static_cast<f32>(value) / GAMMA_ONE : 1;
    return static_cast<i32>(std::lround((gamma - GAMMA_LEAST) / GAMMA_RANGE * GAMMA_STEPS));
}
u32 PositionToGamma(i32 position) {
    return static_cast<u32>((static_cast<f32>(position) / GAMMA_STEPS * GAMMA_RANGE + GAMMA_LEAST) *
                            GAMMA_ONE);
}

void SetInBoth(u32 metric, u32 value) {
    for (const u32 mode : {GR_MODE_WINDOWED, GR_MODE_FULL_SCREEN})
        GrDeviceSetParam(nullptr, mode, metric, value);
}

class COptDetails : public COptionPage {
public:
    void OnCreate(const void *) override;
    void OnNotify(const FrameNotifyMsg & notify) override;

private:
    void Describe() override;
    void Refresh();
    void Detect();
    void Apply(u32 child);  // what this one sets

    u32 Value(u32 list) const {
        const u32 index = CtlDropListGetSelection(Child(list));
        return index == CTLDROPLIST_NONE ? 0 : static_cast<u32>(CtlDropListGetItemData(Child(list), index));
    }
    void Select(u32 list, u32 value) {  // or what is nearest: settings may lie beyond what can be chosen here
        const FrameId frame = Child(list);
        const auto Away = [&](u32 i) {
            return std::abs(static_cast<i32>(CtlDropListGetItemData(frame, i)) - static_cast<i32>(value));
        };
        u32 best = 0;
        for (u32 i = 1; i < CtlDropListGetCount(frame); ++i)
            if (Away(i) < Away(best)) best = i;
        CtlDropListSetSelection(frame, best);
    }
    bool IsChecked(u32 box) const { return CtlBtnIsChecked(Child(box)); }
    void Check(u32 box, bool isChecked) { CtlBtnSetChecked(Child(box), isChecked); }
};

void COptDetails::OnCreate(const void *) {
    constexpr CtlRange GAMMA = {0, static_cast<i32>(GAMMA_STEPS)};
    constexpr u32 BOX = PART | CTLBTN_STYLE_TOGGLE | CTL_STYLE_TAB_STOP;
    constexpr TextId TEXT_INTERFACE{1370}, TEXT_DIRECT3D{1372};
    const UiChild CHILDREN[] = {
        {CHILD_HEADER, u"TxtHeader", CtlTextProc, TextId{1366}, PART},
        {CHILD_GAMMA_LABEL, u"TxtGamma", CtlTextProc, TextId{1368}, PART | CTLTEXT_STYLE_MIDDLE},
        {CHILD_GAMMA, u"SliderGamma", UiCtlSliderProc, TEXT_EMPTY, PART | CTL_STYLE_TAB_STOP, 0, &GAMMA},
        {CHILD_VSYNC, u"ChkVsync", UiCtlBtnProc, TextId{1369}, BOX},
        {CHILD_POST_PROCESS, u"ChkPostProcess", UiCtlBtnProc, TextId{1365}, BOX},
        {CHILD_FILTERING, u"ChkForceFiltering", UiCtlBtnProc, TextId{73189}, BOX},
        {CHILD_NO_LOD, u"ChkNoLod", UiCtlBtnProc, TextId{78869}, BOX},
        {CHILD_BEST_PLAYER, u"ChkPlayerResolution", UiCtlBtnProc, TextId{94122}, BOX},
        {CHILD_AUTO_DETECT, u"BtnAutoDetect", UiCtlBtnProc, TextId{1367},
         PART | CTLBTN_STYLE_PLAIN | CTLBTN_STYLE_WIDER | CTL_STYLE_TAB_STOP}};
    if (!CreateChildren(CHILDREN)) return;
    for (usize i = 0; i < std::size(LISTS); ++i) {
        const List & list = LISTS[i];
        FrameCreate(Id(), PART | CTLTEXT_STYLE_MIDDLE, CHILD_LABELS + static_cast<u32>(i), CtlTextProc,
                    TextEncode(list.label), list.labelName);
        const FrameId made =
            FrameCreate(Id(), PART | CTL_STYLE_TAB_STOP, list.child, UiCtlDropListProc, nullptr, list.name);
        for (usize item = 0; item < list.count; ++item)
            CtlDropListAddItem(made, TextEncode(list.items[item].text), list.items[item].value);
    }
    if (GrDeviceGetInterface(nullptr) == GR_INTERFACE_DX9)
        FrameCreate(Id(), PART, CHILD_INTERFACE, CtlTextProc,
                    TextEncode(TEXT_INTERFACE, {{TEXT_CODED1, TextEncode(TEXT_DIRECT3D)}}), u"TxtInterface");
    FrameSetTextStyle(Child(CHILD_HEADER), CONST_STYLE_HEADER_2);
    FrameSetTextStyle(Child(CHILD_INTERFACE), CONST_STYLE_DEEMPHASIS);
    FrameEnable(Child(CHILD_FPS), !ParamGetValue(PARAM_VALUE_FPS));
    Handle<DlgOptDetailsRefresh>(&COptDetails::Refresh);
    Refresh();
}

void COptDetails::Describe() {
    constexpr f32 SECTION = 12;
    m_layout.BeginColumn(CTLLAYOUT_FILL_WIDTH, CTLLAYOUT_TOP);
    AddLine(CHILD_HEADER);
    AddRows({{CHILD_LABELS, CHILD_TERRAIN},
             {CHILD_LABELS + 1, CHILD_REFLECTIONS},
             {CHILD_LABELS + 2, CHILD_TEXTURES},
             {CHILD_LABELS + 3, CHILD_SHADOWS},
             {CHILD_LABELS + 4, CHILD_SHADER},
             {CHILD_LABELS + 5, CHILD_FPS},
             {CHILD_GAMMA_LABEL, CHILD_GAMMA}});
    for (const u32 box : {CHILD_VSYNC, CHILD_POST_PROCESS, CHILD_FILTERING, CHILD_NO_LOD, CHILD_BEST_PLAYER})
        AddLine(box);
    AddLeft(CHILD_AUTO_DETECT, SECTION);
    AddLine(CHILD_INTERFACE, SECTION);
    m_layout.End();
}

void COptDetails::Refresh() {
    Select(CHILD_TERRAIN, MapGetPref(MAP_PREF_TEX_QUALITY));
    Select(CHILD_REFLECTIONS, MapGetPref(MAP_PREF_REFLECTIONS));
    Select(CHILD_TEXTURES, GrDeviceGetMetric(nullptr, GR_METRIC_TEXTURE_DETAIL));
    Select(CHILD_SHADOWS, AvPrefGet(AV_PREF_SHADOWS));
    Select(CHILD_SHADER, GrDeviceGetMetric(nullptr, GR_METRIC_SHADER_LEVEL));
    Select(CHILD_FPS, static_cast<u32>(std::clamp(PrefGetEnum(PREF_ENUM_FPS_LIMIT), 0, 3)));
    Check(CHILD_FILTERING, GrDeviceGetMetric(nullptr, GR_METRIC_ANISOTROPIC) != 0);
    Check(CHILD_POST_PROCESS, PostProcIsInitialized());
    Check(CHILD_VSYNC, GrDeviceGetMetric(nullptr, GR_METRIC_VERTICAL_SYNC) != 0);
    Check(CHILD_BEST_PLAYER, PrefGetFlag(PREF_FLAG_PLAYER_RESOLUTION) != 0);
    Check(CHILD_NO_LOD, PrefGetFlag(PREF_FLAG_NO_LOD) != 0);
    CtlSliderSetValue(
        Child(CHILD_GAMMA),
        std::clamp(GammaToPosition(GrDeviceGetParam(nullptr, GR_MODE_FULL_SCREEN, GR_METRIC_GAMMA)), 0,
                   static_cast<i32>(GAMMA_STEPS)));
}

void COptDetails::Apply(u32 child) {
    const auto Keep = [](PrefEnum pref, u32 value) { PrefSetEnum(pref, static_cast<i32>(value)); };
    const u32 value = child >= CHILD_TERRAIN && child < CHILD_GAMMA ? Value(child) : 0;
    switch (child) {
    case CHILD_TERRAIN:
        MapSetPref(MAP_PREF_TEX_QUALITY, value);
        return Keep(PREF_ENUM_TERRAIN_QUALITY, value);
    case CHILD_REFLECTIONS:
        MapSetPref(MAP_PREF_REFLECTIONS, value);
        return Keep(PREF_ENUM_REFLECTIONS, value);
    case CHILD_TEXTURES:
        SetInBoth(GR_METRIC_TEXTURE_DETAIL, value);
        return PrefSetValue(PREF_VALUE_TEXTURE_LOD, value);
    case CHILD_SHADOWS: AvPrefSet(AV_PREF_SHADOWS, value); return Keep(PREF_ENUM_SHADOW_QUALITY, value);
    case CHILD_SHADER: SetInBoth(GR_METRIC_SHADER_LEVEL, value); return Keep(PREF_ENUM_SHADER_QUALITY, value);
    case CHILD_FPS: Keep(PREF_ENUM_FPS_LIMIT, value); return UiSetFrameRateLimit(0);
    case CHILD_GAMMA: {
        const u32 gamma = PositionToGamma(CtlSliderGetValue(Child(CHILD_GAMMA)));
        SetInBoth(GR_METRIC_GAMMA, gamma);
        return PrefSetValue(PREF_VALUE_FULLSCREEN_GAMMA, gamma);
    }
    case CHILD_FILTERING:
        SetInBoth(GR_METRIC_ANISOTROPIC, IsChecked(child));
        return PrefSetValue(PREF_VALUE_TEX_FILTER_MODE, IsChecked(child));
    case CHILD_POST_PROCESS:
        IsChecked(child) ? PostProcEnable() : PostProcDisable();
        return PrefSetFlag(PREF_FLAG_POST_PROCESS, IsChecked(child));
    case CHILD_VSYNC:
        SetInBoth(GR_METRIC_VERTICAL_SYNC, IsChecked(child));
        return PrefSetFlag(PREF_FLAG_VERTICAL_SYNC, IsChecked(child));
    case CHILD_BEST_PLAYER: return PrefSetFlag(PREF_FLAG_PLAYER_RESOLUTION, IsChecked(child));
    case CHILD_NO_LOD:
        MapSetPref(MAP_PREF_HIGH_DETAIL, IsChecked(child));
        return PrefSetFlag(PREF_FLAG_NO_LOD, IsChecked(child));
    }
}

// What this machine can draw well.
void COptDetails::Detect() {
    PrefGraphics best;
    PrefDetectGraphicsDefaults(true, &best);
    Select(CHILD_SHADOWS, best.shadowQuality);
    Select(CHILD_TERRAIN, best.terrainQuality);
    Select(CHILD_REFLECTIONS, best.reflections);
    Select(CHILD_TEXTURES, best.textureLod);
    Check(CHILD_FILTERING, best.hasBestEffects != 0);
    Check(CHILD_POST_PROCESS, best.postProcess != 0);
    Check(CHILD_VSYNC, true);
    Check(CHILD_BEST_PLAYER, false);
    Check(CHILD_NO_LOD, false);
    CtlSliderSetValue(Child(CHILD_GAMMA), GAMMA_NEUTRAL);
    for (u32 child = CHILD_FILTERING; child <= CHILD_GAMMA; ++child) Apply(child);
}

void COptDetails::OnNotify(const FrameNotifyMsg & notify) {
    const u32 child = notify.childCode, id = notify.notifyId;
    if (child == CHILD_AUTO_DETECT) {
        if (id != CTLBTN_NOTIFY_PRESSED) return;
        Detect();
    } else if (child == CHILD_GAMMA) {
        if (id != CTLSLIDER_NOTIFY_CHANGED) return;
        Apply(child);
    } else if (child >= CHILD_TERRAIN) {
        if (id != CTLDROPLIST_NOTIFY_SELECTED) return;
        Apply(child);
    } else {
        if (id != CTLBTN_NOTIFY_CHECKED && id != CTLBTN_NOTIFY_UNCHECKED) return;
        Apply(child);
    }
    MapApplyTerrainPrefs();
    Notify(DLG_OPT_DETAILS_NOTIFY_CHANGED);
}

}  // namespace

void DlgOptDetailsProc(const FrameMsg & msg) { UiCtlInstanceProc<COptDetails>(msg); }
