// The graphics page: display mode, interface size, overall quality, and the advanced graphics panel.
//
// A new full-screen mode is reverted unless the player confirms within some seconds that the game is still visible.
#include "base/os/dialog/osdialog.h"
#include "base/rtl/str.h"
#include "engine/event/event.h"
#include "engine/gr/core/grdev.h"
#include "engine/map/map.h"
#include "host/window/window.h"
#include "qv/const/constemb.h"
#include "qv/const/consttext.h"
#include "qv/pref/prapi.h"
#include "qv/ui/controls/uictlbtn.h"
#include "qv/ui/controls/uictllist.h"
#include "qv/ui/controls/uictlscroll.h"
#include "qv/ui/controls/uictltext.h"
#include "qv/ui/dialog/dlgpages.h"
#include "qv/ui/dialog/dlgtimeout.h"
#include "qv/ui/uimessage.h"
#include "qv/ui/uisettings.h"
#include "qv/ui/uitext.h"
#include "qv/ui/uitip.h"
#include <algorithm>
#include <utility>
#include <vector>

namespace {

enum ChildCode : u32 {
    CHILD_DETAILS,
    CHILD_DISPLAY_LABEL,
    CHILD_REFRESH_LABEL,
    CHILD_SAMPLES_LABEL,
    CHILD_QUALITY_LABEL,
    CHILD_LOW,
    CHILD_HIGH,
    CHILD_SCALE_LABEL,
    CHILD_CONFIRM,
    CHILD_FAILED,
    CHILD_HEADER,
    CHILD_DISPLAY,
    CHILD_REFRESH,
    CHILD_SAMPLES,
    CHILD_QUALITY,
    CHILD_SCALE,
};

struct DisplayMode {
    GrMode mode = GR_MODE_WINDOWED;
    u32 borderlessMode = 0;               // only windowed: GR_METRIC_BORDERLESS
    u32 width = 0;                        // only full screen
    u32 height = 0;                       // likewise
    std::vector<u32> refreshRates = {0};  // 0: the desktop's

    bool IsFullScreen() const { return mode == GR_MODE_FULL_SCREEN; }
};

struct DisplaySettings {  // everything that reverting a change of the display restores
    u32 modeIndex = 0;
    u32 refreshRate = 0;
    u32 samples = 0;
    Coord2u fullScreenSize = {0, 0};  // of the device, also while it is windowed
    u32 fullScreenRate = 0;           // likewise
    Coord2u storedSize = {0, 0};      // of the preferences, for the next start
    u32 storedRate = 0;               // likewise
};

// The overall quality, from low to high.
constexpr u32 QUALITY_COUNT = 4;
constexpr struct {
    UiSetting setting;
    u32 values[QUALITY_COUNT];
} QUALITY_SETTINGS[] = {
    {UI_SETTING_TERRAIN, {1, 2, 3, 3}},           {UI_SETTING_REFLECTIONS, {0, 1, 2, 3}},
    {UI_SETTING_SHADERS, {1, 2, 3, 3}},           {UI_SETTING_FILTER, {0, 0, 0, 1}},
    {UI_SETTING_PLAYER_RESOLUTION, {0, 0, 0, 1}}, {UI_SETTING_SHADOWS, {1, 2, 3, 4}},
    {UI_SETTING_TEXTURES, {1, 0, 0, 0}},          {UI_SETTING_POST_PROCESS, {0, 0, 1, 1}}};

// The windowed modes, then the full-screen modes.
std::vector<DisplayMode> ListDisplayModes() {
    constexpr u32 MIN_BITS = 24, MIN_WIDTH = 800, MIN_HEIGHT = 600, WINDOWED_MODE_COUNT = 3,
                  FIRST_ADAPTER = 0;
    std::vector<DisplayMode> modes, fullScreenModes;
    u32 width, height, bits, rate;
    for (u32 i = 0; i < WINDOWED_MODE_COUNT; ++i) modes.push_back({.borderlessMode = i});
    for (u32 i = 0;
         GrDeviceGetDisplayMode(GR_INTERFACE_BEST, FIRST_ADAPTER, i, &width, &height, &bits, &rate); ++i) {
        if (bits < MIN_BITS || width < MIN_WIDTH || height < MIN_HEIGHT) continue;
        auto mode =
            std::find_if(fullScreenModes.begin(), fullScreenModes.end(), [&](const DisplayMode & listed) {
                return listed.width == width && listed.height == height;
            });
        if (mode == fullScreenModes.end())
            mode =
                fullScreenModes.insert(mode, {.mode = GR_MODE_FULL_SCREEN, .width = width, .height = height});
        if (rate) mode->refreshRates.push_back(rate);
    }
    for (DisplayMode & mode : fullScreenModes) std::sort(mode.refreshRates.begin(), mode.refreshRates.end());
    std::sort(fullScreenModes.begin(), fullScreenModes.end(),
              [](const DisplayMode & a, const DisplayMode & b) {
                  return a.width != b.width ? a.width < b.width : a.height < b.height;
              });
    modes.insert(modes.end(), fullScreenModes.begin(), fullScreenModes.end());
    return modes;
}

class COptGraphics : public COptionPage {
public:
    void OnCreate(FrameParam) override;
    void OnDestroy() override {
        if (m_isConfirming) RestoreAcceptedSettings();
    }
    void OnSize(const FrameMsgSize & msg) override;
    void OnNotify(const FrameNotifyMsg & notify) override;
    void OnLanguage(const FrameMsgLanguage &) override { FrameInvalidateLayout(Id()); }

private:
    void BuildLayout() override;
    void FillLists();
    void ShowRefreshRates(u32 modeIndex, u32 selectedRate);

    void ShowDisplayMode();
    void ShowQuality();
    void ShowUiScale();

    enum Outcome {
        APPLIED,
        APPLIED_FULL_SCREEN,  // needs a confirmation: the device cannot tell whether the monitor shows anything
        FAILED,
    };
    DisplaySettings GetSelectedSettings() const;
    void SelectInLists(const DisplaySettings & settings);
    Outcome ApplySettings(const DisplaySettings & settings);
    void ApplySelectedSettings();
    void AcceptSelectedSettings();
    void RevertSettings();
    Outcome RestoreAcceptedSettings();

    void SetQuality(u32 quality);
    void SetUiScale(u32 index);

    std::vector<DisplayMode> m_displayModes;
    u32 m_listedRatesIndex = CTLDROPLIST_NONE;  // the display mode whose refresh rates are listed
    DisplaySettings m_acceptedSettings;
    bool m_isConfirming = false;  // until the player confirms the new mode
};

void COptGraphics::OnCreate(FrameParam) {
    constexpr CtlRange QUALITY_RANGE = {0, QUALITY_COUNT - 1};
    constexpr u32 LABEL_STYLES = CHILD_STYLE | CTLTEXT_STYLE_MIDDLE;
    const UiChild CHILDREN[] = {
        {CHILD_HEADER, u"TxtHeader", CtlTextProc, TextId{1349}, CHILD_STYLE},
        {CHILD_DISPLAY_LABEL, u"TxtResolution", CtlTextProc, TextId{1350}, LABEL_STYLES},
        {CHILD_DISPLAY, u"DropResolution", UiCtlDropListProc, TEXT_EMPTY, CHILD_STYLE},
        {CHILD_REFRESH_LABEL, u"TxtRefresh", CtlTextProc, TextId{1353}, LABEL_STYLES},
        {CHILD_REFRESH, u"DropRefresh", UiCtlDropListProc, TEXT_EMPTY, CHILD_STYLE},
        {CHILD_SAMPLES_LABEL, u"TxtMultiSample", CtlTextProc, TextId{1364}, LABEL_STYLES},
        {CHILD_SAMPLES, u"DropMultiSample", UiCtlDropListProc, TEXT_EMPTY, CHILD_STYLE},
        {CHILD_SCALE_LABEL, u"TxtScale", CtlTextProc, TextId{1395}, LABEL_STYLES},
        {CHILD_SCALE, u"DropScale", UiCtlDropListProc, TEXT_EMPTY, CHILD_STYLE},
        {CHILD_QUALITY_LABEL, u"TxtQualityLabel", CtlTextProc, TextId{1357}, LABEL_STYLES},
        {CHILD_LOW, u"TxtQualityLow", CtlTextProc, TextId{1358}, CHILD_STYLE},
        {CHILD_HIGH, u"TxtQualityHigh", CtlTextProc, TextId{1359}, CHILD_STYLE | CTLTEXT_STYLE_RIGHT},
        {.code = CHILD_QUALITY,
         .name = u"SliderQuality",
         .proc = UiCtlSliderProc,
         .styles = CHILD_STYLE,
         .param = &QUALITY_RANGE},
        {CHILD_DETAILS, u"Advanced", DlgOptDetailsProc, TEXT_EMPTY, CHILD_STYLE}};
    m_displayModes = ListDisplayModes();
    if (!CreateChildren(CHILDREN)) return;
    FrameSetTextStyle(Child(CHILD_HEADER), CONST_STYLE_HEADER_2);
    for (const u32 label : {CHILD_LOW, CHILD_HIGH}) FrameSetTextStyle(Child(label), CONST_STYLE_DEEMPHASIS);
    Listen<FrameMsgScreenSize>(&COptGraphics::ShowUiScale);
    FrameSubscribe<FrameMsgLanguage>(Id());
    FillLists();
    ShowDisplayMode();
    ShowUiScale();
    AcceptSelectedSettings();
}

void COptGraphics::BuildLayout() {
    constexpr f32 SECTION_GAP = 18;
    m_layout.BeginColumn(CTLLAYOUT_FILL_WIDTH, CTLLAYOUT_TOP);
    AddLine(CHILD_HEADER);
    AddRows({{CHILD_DISPLAY_LABEL, CHILD_DISPLAY},
             {CHILD_REFRESH_LABEL, CHILD_REFRESH},
             {CHILD_SCALE_LABEL, CHILD_SCALE},
             {CHILD_SAMPLES_LABEL, CHILD_SAMPLES}});
    AddLine(CHILD_QUALITY_LABEL, SECTION_GAP);
    m_layout.BeginRow(CTLLAYOUT_FILL_WIDTH, CTLLAYOUT_TOP);
    m_layout.AddFrame(CHILD_LOW, CTLLAYOUT_LEFT, CTLLAYOUT_TOP);
    m_layout.AddFrame(CHILD_HIGH, CTLLAYOUT_RIGHT, CTLLAYOUT_TOP);
    m_layout.End();
    AddLine(CHILD_QUALITY);
    AddLine(CHILD_DETAILS, SECTION_GAP);
    m_layout.End();
}

void COptGraphics::OnSize(const FrameMsgSize & msg) {
    if (!m_isConfirming) {  // the mode may have been changed outside of this page
        ShowDisplayMode();
        AcceptSelectedSettings();
    }
    COptionPage::OnSize(msg);
}

// --- options

struct SampleOption {
    u32 value;
    u32 requiredCap;  // capability of the device; 0: none
    TextId text;
};
constexpr SampleOption SAMPLE_OPTIONS[] = {{0, 0, TextId{1360}},
                                           {1, GR_CAP_MULTISAMPLE_1, TextId{1361}},
                                           {2, GR_CAP_MULTISAMPLE_2, TextId{1362}},
                                           {3, GR_CAP_MULTISAMPLE_3, TextId{1363}},
                                           {4, GR_CAP_MULTISAMPLE_4, TextId{100268}}};
struct ScaleOption {
    i32 value;
    TextId text;
};
constexpr ScaleOption SCALE_OPTIONS[] = {
    {-1, TextId{1397}}, {0, TextId{1396}}, {1, TextId{1398}}, {2, TextId{1399}}};

void COptGraphics::FillLists() {
    constexpr TextId WINDOWED_TEXTS[] = {TextId{1351}, TextId{78864}, TextId{100267}}, TEXT_SIZE{1352};
    const u32 caps = GrDeviceGetMetric(GR_DEFAULT_DEVICE, GR_METRIC_CAPS);
    for (const DisplayMode & mode : m_displayModes) {
        char16_t size[32];
        StrPrintf(size, ArrayLength(size), u"%u x %u", mode.width, mode.height);
        CtlDropListAddItem(Child(CHILD_DISPLAY), mode.IsFullScreen()
                                                     ? TextEncode(TEXT_SIZE, {{TEXT_STR1, size}})
                                                     : TextEncode(WINDOWED_TEXTS[mode.borderlessMode]));
    }
    for (const SampleOption & option : SAMPLE_OPTIONS)
        if (!option.requiredCap || (caps & option.requiredCap))
            CtlDropListAddItem(Child(CHILD_SAMPLES), TextEncode(option.text), option.value);
    for (const ScaleOption & option : SCALE_OPTIONS)
        CtlDropListAddItem(Child(CHILD_SCALE), TextEncode(option.text));
}

void COptGraphics::ShowRefreshRates(u32 modeIndex, u32 selectedRate) {
    constexpr TextId TEXT_RATE{1354}, TEXT_DEFAULT{1355};
    const std::vector<u32> & rates = m_displayModes[modeIndex].refreshRates;
    const FrameId list = Child(CHILD_REFRESH);
    if (std::exchange(m_listedRatesIndex, modeIndex) != modeIndex) {  // filling it would close an open list
        CtlDropListClear(list);
        for (const u32 rate : rates)
            CtlDropListAddItem(
                list, rate ? TextEncode(TEXT_RATE, {{TEXT_NUM1, rate}}) : TextEncode(TEXT_DEFAULT), rate);
    }
    const auto found = std::find(rates.begin(), rates.end(), selectedRate);
    CtlDropListSetSelection(list, found == rates.end() ? 0 : static_cast<u32>(found - rates.begin()));
    FrameEnable(list, m_displayModes[modeIndex].IsFullScreen());
}

// --- current settings

// Selects the item with this data, or the next lower one if the device does not support that many samples.
void SelectSampleCount(FrameId list, uptr sampleCount) {
    u32 index = 0;
    for (u32 i = 0; i < CtlDropListGetCount(list); ++i)
        if (CtlDropListGetItemData(list, i) <= sampleCount) index = i;
    CtlDropListSetSelection(list, index);
}

void COptGraphics::ShowDisplayMode() {
    const GrMode mode = GrDeviceGetMode(GR_DEFAULT_DEVICE);
    const u32 borderlessMode = GrDeviceGetParam(GR_DEFAULT_DEVICE, GR_MODE_WINDOWED, GR_METRIC_BORDERLESS);
    const u32 width = GrDeviceGetMetric(GR_DEFAULT_DEVICE, GR_METRIC_CX),
              height = GrDeviceGetMetric(GR_DEFAULT_DEVICE, GR_METRIC_CY);
    const auto found =
        std::find_if(m_displayModes.begin(), m_displayModes.end(), [&](const DisplayMode & candidate) {
            return candidate.IsFullScreen()
                       ? mode == candidate.mode && candidate.width == width && candidate.height == height
                       : mode == candidate.mode && candidate.borderlessMode == borderlessMode;
        });
    const u32 modeIndex =
        found == m_displayModes.end() ? 0 : static_cast<u32>(found - m_displayModes.begin());
    CtlDropListSetSelection(Child(CHILD_DISPLAY), modeIndex);
    ShowRefreshRates(modeIndex, GrDeviceGetMetric(GR_DEFAULT_DEVICE, GR_METRIC_REFRESH_RATE));
    SelectSampleCount(Child(CHILD_SAMPLES), GrDeviceGetMetric(GR_DEFAULT_DEVICE, GR_METRIC_MULTISAMPLE));
    ShowQuality();
}

void COptGraphics::ShowQuality() {
    constexpr u32 HIGH_QUALITY = 2, HIGHEST_QUALITY = 3, MAX_REFLECTIONS = 3, MAX_SHADOWS = 4;
    const u32 terrain = std::clamp(UiSettingGet(UI_SETTING_TERRAIN), 1u, 3u);
    u32 quality = terrain - 1;
    if (UiSettingGet(UI_SETTING_POST_PROCESS)) quality = std::max(quality, HIGH_QUALITY);
    if (UiSettingGet(UI_SETTING_REFLECTIONS) == MAX_REFLECTIONS &&
        UiSettingGet(UI_SETTING_SHADOWS) == MAX_SHADOWS)
        quality = HIGHEST_QUALITY;
    CtlSliderSetValue(Child(CHILD_QUALITY), static_cast<i32>(quality));
}

void COptGraphics::ShowUiScale() {
    constexpr TextId TEXT_SCREEN_TOO_SMALL{100288};
    const bool hasChoice = UiTextHasSizeChoice();
    u32 index = 0;
    for (u32 i = 0; hasChoice && i < std::size(SCALE_OPTIONS); ++i)
        if (SCALE_OPTIONS[i].value == PrefGetEnum(PREF_ENUM_UI_SCALE)) index = i;
    CtlDropListSetSelection(Child(CHILD_SCALE), index);
    FrameEnable(Child(CHILD_SCALE), hasChoice);
    UiTipSet(Child(CHILD_SCALE), hasChoice ? nullptr : TextEncode(TEXT_SCREEN_TOO_SMALL));
}

// --- changing the display mode

DisplaySettings COptGraphics::GetSelectedSettings() const {
    const auto getSelectedData = [&](u32 child) {
        const u32 index = CtlDropListGetSelection(Child(child));
        return index == CTLDROPLIST_NONE ? 0 : static_cast<u32>(CtlDropListGetItemData(Child(child), index));
    };
    const auto getFullScreenMetric = [](GrMetric metric) {
        return GrDeviceGetParam(GR_DEFAULT_DEVICE, GR_MODE_FULL_SCREEN, metric);
    };
    const u32 modeIndex = CtlDropListGetSelection(Child(CHILD_DISPLAY));
    return {.modeIndex = modeIndex == CTLDROPLIST_NONE ? 0 : modeIndex,
            .refreshRate = getSelectedData(CHILD_REFRESH),
            .samples = getSelectedData(CHILD_SAMPLES),
            .fullScreenSize = {getFullScreenMetric(GR_METRIC_CX), getFullScreenMetric(GR_METRIC_CY)},
            .fullScreenRate = getFullScreenMetric(GR_METRIC_REFRESH_RATE),
            .storedSize = {PrefGetValue(PREF_VALUE_SCREEN_SIZE_X), PrefGetValue(PREF_VALUE_SCREEN_SIZE_Y)},
            .storedRate = PrefGetValue(PREF_VALUE_REFRESH)};
}

void COptGraphics::SelectInLists(const DisplaySettings & settings) {
    CtlDropListSetSelection(Child(CHILD_DISPLAY), settings.modeIndex);
    ShowRefreshRates(settings.modeIndex, settings.refreshRate);
    SelectSampleCount(Child(CHILD_SAMPLES), settings.samples);
}

void COptGraphics::AcceptSelectedSettings() {
    m_acceptedSettings = GetSelectedSettings();
    m_isConfirming = false;
}

COptGraphics::Outcome COptGraphics::ApplySettings(const DisplaySettings & settings) {
    const DisplayMode & displayMode = m_displayModes[settings.modeIndex];
    bool isFullScreenChanged = false;
    const auto SetFullScreenMetric = [&](GrMetric metric, u32 value) {
        if (GrDeviceGetParam(GR_DEFAULT_DEVICE, GR_MODE_FULL_SCREEN, metric) == value) return;
        GrDeviceSetParam(GR_DEFAULT_DEVICE, GR_MODE_FULL_SCREEN, metric, value);
        isFullScreenChanged = true;
    };
    if (displayMode.IsFullScreen()) {
        SetFullScreenMetric(GR_METRIC_CX, displayMode.width);
        SetFullScreenMetric(GR_METRIC_CY, displayMode.height);
        SetFullScreenMetric(GR_METRIC_REFRESH_RATE, settings.refreshRate);
        PrefSetValue(PREF_VALUE_REFRESH, settings.refreshRate);
    } else {
        // Setting the same value again would move the window to the upper left corner.
        if (GrDeviceGetParam(GR_DEFAULT_DEVICE, GR_MODE_WINDOWED, GR_METRIC_BORDERLESS) !=
            displayMode.borderlessMode)
            GrDeviceSetParam(GR_DEFAULT_DEVICE, GR_MODE_WINDOWED, GR_METRIC_BORDERLESS,
                             displayMode.borderlessMode);
        if (!displayMode.borderlessMode) {
            GrDeviceSetParam(GR_DEFAULT_DEVICE, GR_MODE_WINDOWED, GR_METRIC_CX,
                             PrefGetValue(PREF_VALUE_WINDOW_SIZE_X));
            GrDeviceSetParam(GR_DEFAULT_DEVICE, GR_MODE_WINDOWED, GR_METRIC_CY,
                             PrefGetValue(PREF_VALUE_WINDOW_SIZE_Y));
        }
        PrefSetValue(PREF_VALUE_SCREEN_BORDERLESS, displayMode.borderlessMode);
        PrefSetFlag(PREF_FLAG_WINDOWED, 1);
    }
    if (GrDeviceGetMode(GR_DEFAULT_DEVICE) != displayMode.mode) {
        GrDeviceSetMode(GR_DEFAULT_DEVICE, displayMode.mode);
        isFullScreenChanged |= displayMode.IsFullScreen();
    }
    UiSettingSet(UI_SETTING_SAMPLES, settings.samples);
    if (!GrDeviceValidate(GR_DEFAULT_DEVICE)) return FAILED;
    return isFullScreenChanged ? APPLIED_FULL_SCREEN : APPLIED;
}

void COptGraphics::ApplySelectedSettings() {
    constexpr u32 CONFIRM_SECONDS = 15;
    constexpr TextId TEXT_QUESTION{1373}, TEXT_FAILED{1356}, TEXT_KEEP{30}, TEXT_REVERT{1374};
    const DisplaySettings settings = GetSelectedSettings();
    Outcome outcome = ApplySettings(settings);
    // The device keeps the desktop's refresh rate if the monitor refuses another one.
    if (settings.refreshRate && settings.refreshRate != m_acceptedSettings.refreshRate &&
        HostMonitorFromWindow(GrDeviceGetWindow(GR_DEFAULT_DEVICE)).refreshRate != settings.refreshRate)
        outcome = FAILED;
    switch (outcome) {
    case APPLIED: return AcceptSelectedSettings();
    case FAILED:
        RevertSettings();
        UiMessageCreate(Id(), CHILD_FAILED, DLGMSG_STYLE_OK | DLGMSG_STYLE_NOTICE, TextEncode(TEXT_FAILED));
        return;
    case APPLIED_FULL_SCREEN: {
        m_isConfirming = true;
        const FrameId question =
            DlgTimeoutCreate(Id(), CHILD_CONFIRM, TextEncode(TEXT_QUESTION), CONFIRM_SECONDS);
        DlgMsgSetBtnText(question, DLGMSG_BTN_YES, TextEncode(TEXT_KEEP));
        DlgMsgSetBtnText(question, DLGMSG_BTN_NO, TextEncode(TEXT_REVERT));
        return;
    }
    }
}

// Restores the full-screen mode even for a windowed mode, because switching to full screen later needs no
// confirmation.
COptGraphics::Outcome COptGraphics::RestoreAcceptedSettings() {
    const Outcome outcome = ApplySettings(m_acceptedSettings);
    GrDeviceSetParam(GR_DEFAULT_DEVICE, GR_MODE_FULL_SCREEN, GR_METRIC_CX,
                     m_acceptedSettings.fullScreenSize.x);
    GrDeviceSetParam(GR_DEFAULT_DEVICE, GR_MODE_FULL_SCREEN, GR_METRIC_CY,
                     m_acceptedSettings.fullScreenSize.y);
    GrDeviceSetParam(GR_DEFAULT_DEVICE, GR_MODE_FULL_SCREEN, GR_METRIC_REFRESH_RATE,
                     m_acceptedSettings.fullScreenRate);
    PrefSetValue(PREF_VALUE_SCREEN_SIZE_X, m_acceptedSettings.storedSize.x);
    PrefSetValue(PREF_VALUE_SCREEN_SIZE_Y, m_acceptedSettings.storedSize.y);
    PrefSetValue(PREF_VALUE_REFRESH, m_acceptedSettings.storedRate);
    return outcome;
}

void COptGraphics::RevertSettings() {
    SelectInLists(m_acceptedSettings);
    m_isConfirming = false;
    if (RestoreAcceptedSettings() != FAILED) return;
    OsMessageBox(ConstTextEmbGet(CONST_TEXT_PRODUCT), ConstTextEmbGet(CONST_TEXT_NO_DISPLAY_MODE));
    EventQuit();
}

// --- other settings

void COptGraphics::SetQuality(u32 quality) {
    if (!VERIFY(quality < QUALITY_COUNT)) return;
    for (const auto & [setting, values] : QUALITY_SETTINGS) UiSettingSet(setting, values[quality]);
    MapApplyTerrainPrefs();
    DlgOptDetailsRefresh(Child(CHILD_DETAILS));
}

void COptGraphics::SetUiScale(u32 index) {
    if (!VERIFY(index < std::size(SCALE_OPTIONS))) return;
    PrefSetEnum(PREF_ENUM_UI_SCALE, SCALE_OPTIONS[index].value);
    UiTextFitScreen();
}

void COptGraphics::OnNotify(const FrameNotifyMsg & notify) {
    if (notify.Is<DlgYes>()) return AcceptSelectedSettings();
    if (notify.Is<DlgNo>()) return RevertSettings();
    if (notify.Is<DetailsChanged>()) return ShowQuality();
    if (const auto * quality = notify.As<SliderChanged>())
        return SetQuality(static_cast<u32>(quality->value));
    const auto * selection = notify.As<ListSelected>();
    if (!selection) return;
    if (notify.childCode == CHILD_SCALE) return SetUiScale(selection->item);
    if (notify.childCode == CHILD_DISPLAY) ShowRefreshRates(selection->item, 0);
    ApplySelectedSettings();
}

}  // namespace

void DlgOptGraphicsProc(const FrameMsg & msg) { UiCtlInstanceProc<COptGraphics>(msg); }
