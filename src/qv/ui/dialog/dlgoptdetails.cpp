// The advanced graphics panel: all graphics settings.
#include "engine/gr/core/grdev.h"
#include "engine/map/map.h"
#include "qv/const/consttext.h"
#include "qv/param/param.h"
#include "qv/pref/prapi.h"
#include "qv/ui/controls/uicolor.h"
#include "qv/ui/controls/uictlbtn.h"
#include "qv/ui/controls/uictllist.h"
#include "qv/ui/controls/uictlscroll.h"
#include "qv/ui/controls/uictltext.h"
#include "qv/ui/dialog/dlgpages.h"
#include "qv/ui/uisettings.h"
#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <span>
#include <utility>
#include <vector>

namespace {

enum ChildCode : u32 {
    CHILD_HEADER,
    CHILD_GAMMA_LABEL,
    CHILD_GAMMA,
    CHILD_INTERFACE,
    CHILD_AUTO_DETECT,
    CHILD_LABELS = 10,       // by index in QUALITY_LISTS
    CHILD_LISTS = 20,        // likewise
    CHILD_CHECK_BOXES = 30,  // by index in CHECK_BOXES
};

struct ListItem {
    u32 value;
    TextId text;
};
constexpr ListItem TERRAIN[] = {{1, TextId{1389}}, {2, TextId{1390}}, {3, TextId{1391}}};
constexpr ListItem REFLECTIONS[] = {
    {0, TextId{1384}}, {1, TextId{1385}}, {2, TextId{1386}}, {3, TextId{1387}}};
constexpr ListItem TEXTURES[] = {{2, TextId{1407}}, {1, TextId{1408}}, {0, TextId{1409}}};
constexpr ListItem SHADOWS[] = {
    {0, TextId{1401}}, {1, TextId{1402}}, {2, TextId{1403}}, {3, TextId{1404}}, {4, TextId{100274}}};
constexpr ListItem SHADERS[] = {{1, TextId{44169}}, {2, TextId{44170}}, {3, TextId{44171}}};
constexpr ListItem FPS[] = {{0, TextId{1360}}, {1, TextId{78866}}, {2, TextId{78867}}, {3, TextId{78868}}};

struct QualityList {
    UiSetting setting;
    const char16_t * labelName;
    TextId label;
    const char16_t * name;
    std::span<const ListItem> items;
};
constexpr QualityList QUALITY_LISTS[] = {
    {UI_SETTING_TERRAIN, u"TxtTerrainQlty", TextId{1388}, u"CboTerrainQlty", TERRAIN},
    {UI_SETTING_REFLECTIONS, u"TxtReflectQlty", TextId{1383}, u"CboReflectQlty", REFLECTIONS},
    {UI_SETTING_TEXTURES, u"TxtTextureQlty", TextId{1406}, u"CboTextureQlty", TEXTURES},
    {UI_SETTING_SHADOWS, u"TxtShadowQlty", TextId{1400}, u"CboShadowQlty", SHADOWS},
    {UI_SETTING_SHADERS, u"TxtShaderQlty", TextId{44168}, u"CboShaderQlty", SHADERS},
    {UI_SETTING_FPS_LIMIT, u"TxtFps", TextId{78865}, u"CboFpsLimit", FPS}};

struct CheckBox {
    UiSetting setting;
    const char16_t * name;
    TextId text;
};
constexpr CheckBox CHECK_BOXES[] = {{UI_SETTING_VERTICAL_SYNC, u"ChkVsync", TextId{1369}},
                                    {UI_SETTING_POST_PROCESS, u"ChkPostProcess", TextId{1365}},
                                    {UI_SETTING_FILTER, u"ChkForceFiltering", TextId{73189}},
                                    {UI_SETTING_NO_LOD, u"ChkNoLod", TextId{78869}},
                                    {UI_SETTING_PLAYER_RESOLUTION, u"ChkPlayerResolution", TextId{94122}}};

// The slider covers gamma values from 0.5 to 3.5. The device expects them as 16.16 fixed-point numbers.
constexpr f32 GAMMA_MIN = 0.5f, GAMMA_RANGE = 3, GAMMA_STEPS = 1000, GAMMA_ONE = 65536;
constexpr i32 NEUTRAL_GAMMA_POSITION = 166;  // slider position

i32 GammaToSliderPosition(u32 fixedPointGamma) {
    const f32 gamma = fixedPointGamma ? static_cast<f32>(fixedPointGamma) / GAMMA_ONE : 1;
    return static_cast<i32>(std::lround((gamma - GAMMA_MIN) / GAMMA_RANGE * GAMMA_STEPS));
}
u32 SliderPositionToGamma(i32 position) {
    return static_cast<u32>((static_cast<f32>(position) / GAMMA_STEPS * GAMMA_RANGE + GAMMA_MIN) * GAMMA_ONE);
}

class COptDetails : public COptionPage {
public:
    void OnCreate(FrameParam) override;
    void OnNotify(const FrameNotifyMsg & notify) override;
    void ShowSettings();

private:
    void BuildLayout() override;
    void ApplyDetectedSettings();

    // Selects the nearest item, because the list does not offer all possible values.
    static void SelectNearestItem(FrameId dropList, u32 value) {
        const auto CalcDistance = [&](u32 i) {
            return std::abs(static_cast<i32>(CtlDropListGetItemData(dropList, i)) - static_cast<i32>(value));
        };
        u32 nearestIndex = 0;
        for (u32 i = 1; i < CtlDropListGetCount(dropList); ++i)
            if (CalcDistance(i) < CalcDistance(nearestIndex)) nearestIndex = i;
        CtlDropListSetSelection(dropList, nearestIndex);
    }
};

void COptDetails::OnCreate(FrameParam) {
    constexpr CtlRange GAMMA_POSITIONS = {0, static_cast<i32>(GAMMA_STEPS)};
    constexpr u32 BOX_STYLES = CHILD_STYLE | CTLBTN_STYLE_TOGGLE;
    constexpr TextId TEXT_AUTO_DETECT{1367}, TEXT_INTERFACE{1370}, TEXT_DIRECT3D{1372};
    const UiChild CHILDREN[] = {
        {CHILD_HEADER, u"TxtHeader", CtlTextProc, TextId{1366}, CHILD_STYLE},
        {CHILD_GAMMA_LABEL, u"TxtGamma", CtlTextProc, TextId{1368}, CHILD_STYLE | CTLTEXT_STYLE_MIDDLE},
        {CHILD_GAMMA, u"SliderGamma", UiCtlSliderProc, TEXT_EMPTY, CHILD_STYLE, 0, &GAMMA_POSITIONS}};
    for (u32 i = 0; i < std::size(QUALITY_LISTS); ++i) {
        const QualityList & list = QUALITY_LISTS[i];
        FrameCreate(Id(), CHILD_STYLE | CTLTEXT_STYLE_MIDDLE, CHILD_LABELS + i, CtlTextProc,
                    TextEncode(list.label), list.labelName);
        const FrameId dropList =
            FrameCreate(Id(), CHILD_STYLE, CHILD_LISTS + i, UiCtlDropListProc, nullptr, list.name);
        for (const ListItem & item : list.items)
            CtlDropListAddItem(dropList, TextEncode(item.text), item.value);
        if (list.setting == UI_SETTING_FPS_LIMIT) FrameEnable(dropList, !ParamGetValue(PARAM_VALUE_FPS));
    }
    if (!CreateChildren(CHILDREN)) return;
    for (u32 i = 0; i < std::size(CHECK_BOXES); ++i)
        FrameCreate(Id(), BOX_STYLES, CHILD_CHECK_BOXES + i, UiCtlBtnProc, TextEncode(CHECK_BOXES[i].text),
                    CHECK_BOXES[i].name);
    FrameCreate(Id(), CHILD_STYLE | CTLBTN_STYLE_PLAIN | CTLBTN_STYLE_WIDER, CHILD_AUTO_DETECT, UiCtlBtnProc,
                TextEncode(TEXT_AUTO_DETECT), u"BtnAutoDetect");
    if (GrDeviceGetInterface(GR_DEFAULT_DEVICE) == GR_INTERFACE_DX9)
        FrameCreate(Id(), CHILD_STYLE, CHILD_INTERFACE, CtlTextProc,
                    TextEncode(TEXT_INTERFACE, {{TEXT_CODED1, TextEncode(TEXT_DIRECT3D)}}), u"TxtInterface");
    CtlTextSetColor(Child(CHILD_GAMMA_LABEL), UI_CREAM);
    for (u32 i = 0; i < std::size(QUALITY_LISTS); ++i) CtlTextSetColor(Child(CHILD_LABELS + i), UI_CREAM);
    FrameSetTextStyle(Child(CHILD_HEADER), CONST_STYLE_HEADER_2);
    FrameSetTextStyle(Child(CHILD_INTERFACE), CONST_STYLE_DEEMPHASIS);
    ShowSettings();
}

void COptDetails::BuildLayout() {
    constexpr f32 SECTION_GAP = 12;
    m_layout.BeginColumn(CTLLAYOUT_FILL_WIDTH, CTLLAYOUT_TOP);
    AddLine(CHILD_HEADER);
    std::vector<Row> rows;
    for (u32 i = 0; i < std::size(QUALITY_LISTS); ++i) rows.push_back({CHILD_LABELS + i, CHILD_LISTS + i});
    rows.push_back({CHILD_GAMMA_LABEL, CHILD_GAMMA});
    AddRows(rows);
    for (u32 i = 0; i < std::size(CHECK_BOXES); ++i) AddLine(CHILD_CHECK_BOXES + i);
    AddLeftAligned(CHILD_AUTO_DETECT, SECTION_GAP);
    AddLine(CHILD_INTERFACE, SECTION_GAP);
    m_layout.End();
}

void COptDetails::ShowSettings() {
    for (u32 i = 0; i < std::size(QUALITY_LISTS); ++i)
        SelectNearestItem(Child(CHILD_LISTS + i), UiSettingGet(QUALITY_LISTS[i].setting));
    for (u32 i = 0; i < std::size(CHECK_BOXES); ++i)
        CtlBtnSetChecked(Child(CHILD_CHECK_BOXES + i), UiSettingGet(CHECK_BOXES[i].setting) != 0);
    CtlSliderSetValue(Child(CHILD_GAMMA), std::clamp(GammaToSliderPosition(UiSettingGet(UI_SETTING_GAMMA)), 0,
                                                     static_cast<i32>(GAMMA_STEPS)));
}

// Chooses settings that suit this machine.
void COptDetails::ApplyDetectedSettings() {
    PrefGraphics detected;
    PrefDetectGraphicsDefaults(PREF_FROM_DEVICE, &detected);
    const std::pair<UiSetting, u32> DETECTED_VALUES[] = {
        {UI_SETTING_SHADOWS, detected.shadowQuality},
        {UI_SETTING_TERRAIN, detected.terrainQuality},
        {UI_SETTING_REFLECTIONS, detected.reflections},
        {UI_SETTING_TEXTURES, detected.textureLod},
        {UI_SETTING_FILTER, detected.hasBestEffects},
        {UI_SETTING_POST_PROCESS, detected.postProcess},
        {UI_SETTING_VERTICAL_SYNC, 1},
        {UI_SETTING_PLAYER_RESOLUTION, 0},
        {UI_SETTING_NO_LOD, 0},
        {UI_SETTING_GAMMA, SliderPositionToGamma(NEUTRAL_GAMMA_POSITION)}};
    for (const auto & [setting, value] : DETECTED_VALUES) UiSettingSet(setting, value);
    ShowSettings();
}

void COptDetails::OnNotify(const FrameNotifyMsg & notify) {
    const u32 child = notify.childCode;
    if (child == CHILD_AUTO_DETECT && notify.Is<BtnClicked>()) {
        ApplyDetectedSettings();
    } else if (notify.Is<SliderChanged>()) {
        UiSettingSet(UI_SETTING_GAMMA, SliderPositionToGamma(CtlSliderGetValue(Child(child))));
    } else if (const auto * checkBox = notify.As<BtnChecked>()) {
        UiSettingSet(CHECK_BOXES[child - CHILD_CHECK_BOXES].setting, checkBox->isChecked);
    } else if (const auto * selection = notify.As<ListSelected>()) {
        const uptr value = CtlDropListGetItemData(Child(child), selection->item);
        UiSettingSet(QUALITY_LISTS[child - CHILD_LISTS].setting, static_cast<u32>(value));
    } else {
        return;
    }
    MapApplyTerrainPrefs();
    Notify(DetailsChanged{});
}

}  // namespace

void DlgOptDetailsProc(const FrameMsg & msg) { UiCtlInstanceProc<COptDetails>(msg); }
void DlgOptDetailsRefresh(FrameId details) { CtlCall(details, &COptDetails::ShowSettings); }
