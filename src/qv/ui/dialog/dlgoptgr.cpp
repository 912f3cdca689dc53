// The window or the full screen, and how good everything looks as a whole. Each detail lies in the panel below.
//
// A change of the full screen holds only when the player says within some seconds that he can see it.
#include "base/os/dialog/osdialog.h"
#include "base/rtl/str.h"
#include "engine/event/event.h"
#include "engine/gr/core/grdev.h"
#include "engine/map/map.h"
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
#include <vector>

namespace {

enum ChildCode : u32 {
    CHILD_DETAILS,
    CHILD_DISPLAY_LABEL,
    CHILD_SAMPLES_LABEL,
    CHILD_QUALITY_LABEL,
    CHILD_LOW,
    CHILD_HIGH,
    CHILD_SCALE_LABEL,
    CHILD_CONFIRM,
    CHILD_FAILED,
    CHILD_HEADER,
    CHILD_DISPLAY,
    CHILD_SAMPLES,
    CHILD_QUALITY,
    CHILD_SCALE,
};

struct Display {
    GrMode mode = GR_MODE_WINDOWED;
    u32 borderless = 0;  // of the window
    u32 width = 0;       // of the full screen
    u32 height = 0;

    bool IsFull() const { return mode == GR_MODE_FULL_SCREEN; }
};

struct Choice {       // all that a change of the display may have to take back
    u32 display = 0;  // its place in the list
    u32 samples = 0;
    Coord2u full = {0, 0};    // the full screen, also while there is a window,
    Coord2u stored = {0, 0};  // ... and as the next start will know it
};

// How good everything looks as a whole, from poor to fine.
constexpr u32 QUALITIES = 4;
constexpr struct {
    UiSetting setting;
    u32 values[QUALITIES];
} QUALITY[] = {{UI_SETTING_TERRAIN, {1, 2, 3, 3}},     {UI_SETTING_REFLECTIONS, {0, 1, 2, 3}},
               {UI_SETTING_SHADERS, {1, 2, 3, 3}},     {UI_SETTING_FILTER, {0, 0, 0, 1}},
               {UI_SETTING_SHADOWS, {1, 2, 3, 4}},     {UI_SETTING_TEXTURES, {1, 0, 0, 0}},
               {UI_SETTING_POST_PROCESS, {0, 0, 1, 1}}};

// The windows, then what the screen can do.
std::vector<Display> ListDisplays() {
    constexpr u32 LEAST_BITS = 24, LEAST_WIDTH = 800, LEAST_HEIGHT = 600, WINDOWS = 3;
    std::vector<Display> list, full;
    u32 width, height, bits, rate;
    for (u32 i = 0; i < WINDOWS; ++i) list.push_back({.borderless = i});
    for (u32 i = 0; GrDeviceGetDisplayMode(GR_INTERFACE_BEST, 0, i, &width, &height, &bits, &rate); ++i) {
        if (bits < LEAST_BITS || width < LEAST_WIDTH || height < LEAST_HEIGHT) continue;
        const bool isKnown = std::any_of(full.begin(), full.end(), [&](const Display & each) {
            return each.width == width && each.height == height;
        });
        if (!isKnown) full.push_back({.mode = GR_MODE_FULL_SCREEN, .width = width, .height = height});
    }
    std::sort(full.begin(), full.end(), [](const Display & a, const Display & b) {
        return a.width != b.width ? a.width < b.width : a.height < b.height;
    });
    list.insert(list.end(), full.begin(), full.end());
    return list;
}

class COptGraphics : public COptionPage {
public:
    void OnCreate(FrameParam) override;
    void OnDestroy() override {
        if (m_isAsking) GoBack();
    }
    void OnSize(const FrameMsgSize & msg) override;
    void OnNotify(const FrameNotifyMsg & notify) override;
    void OnLanguage(const FrameMsgLanguage &) override { FrameInvalidateLayout(Id()); }

private:
    void Describe() override;
    void FillLists();

    void ShowCurrent();
    void ShowQuality();
    void ShowScale();

    enum Outcome {
        WORKS,
        CHANGES_SCREEN,  // works, as far as the device can tell
        FAILS,
    };
    Choice Chosen() const;
    void Choose(const Choice & choice);
    Outcome Apply(const Choice & choice);
    void Try();
    void Accept();
    void RollBack();
    Outcome GoBack();

    void SetQuality(u32 quality);
    void SetScale(u32 index);

    std::vector<Display> m_displays;
    Choice m_accepted;
    bool m_isAsking = false;  // whether the player sees the new one
};

void COptGraphics::OnCreate(FrameParam) {
    constexpr CtlRange STEPS = {0, QUALITIES - 1};
    constexpr u32 LABEL = PART | CTLTEXT_STYLE_MIDDLE;
    const UiChild CHILDREN[] = {
        {CHILD_HEADER, u"TxtHeader", CtlTextProc, TextId{1349}, PART},
        {CHILD_DISPLAY_LABEL, u"TxtResolution", CtlTextProc, TextId{1350}, LABEL},
        {CHILD_DISPLAY, u"DropResolution", UiCtlDropListProc, TEXT_EMPTY, PART},
        {CHILD_SAMPLES_LABEL, u"TxtMultiSample", CtlTextProc, TextId{1364}, LABEL},
        {CHILD_SAMPLES, u"DropMultiSample", UiCtlDropListProc, TEXT_EMPTY, PART},
        {CHILD_SCALE_LABEL, u"TxtScale", CtlTextProc, TextId{1395}, LABEL},
        {CHILD_SCALE, u"DropScale", UiCtlDropListProc, TEXT_EMPTY, PART},
        {CHILD_QUALITY_LABEL, u"TxtQualityLabel", CtlTextProc, TextId{1357}, LABEL},
        {CHILD_LOW, u"TxtQualityLow", CtlTextProc, TextId{1358}, PART},
        {CHILD_HIGH, u"TxtQualityHigh", CtlTextProc, TextId{1359}, PART | CTLTEXT_STYLE_RIGHT},
        {CHILD_QUALITY, u"SliderQuality", UiCtlSliderProc, TEXT_EMPTY, PART, 0, &STEPS},
        {CHILD_DETAILS, u"Advanced", DlgOptDetailsProc, TEXT_EMPTY, PART}};
    m_displays = ListDisplays();
    if (!CreateChildren(CHILDREN)) return;
    FrameSetTextStyle(Child(CHILD_HEADER), CONST_STYLE_HEADER_2);
    for (const u32 label : {CHILD_LOW, CHILD_HIGH}) FrameSetTextStyle(Child(label), CONST_STYLE_DEEMPHASIS);
    Listen<FrameMsgScreenSize>(&COptGraphics::ShowScale);
    FrameSubscribe<FrameMsgLanguage>(Id());
    FillLists();
    ShowCurrent();
    ShowScale();
    Accept();
}

void COptGraphics::Describe() {
    constexpr f32 SECTION = 18;
    m_layout.BeginColumn(CTLLAYOUT_FILL_WIDTH, CTLLAYOUT_TOP);
    AddLine(CHILD_HEADER);
    AddRows({{CHILD_DISPLAY_LABEL, CHILD_DISPLAY},
             {CHILD_SCALE_LABEL, CHILD_SCALE},
             {CHILD_SAMPLES_LABEL, CHILD_SAMPLES}});
    AddLine(CHILD_QUALITY_LABEL, SECTION);
    m_layout.BeginRow(CTLLAYOUT_FILL_WIDTH, CTLLAYOUT_TOP);
    m_layout.AddFrame(CHILD_LOW, CTLLAYOUT_LEFT, CTLLAYOUT_TOP);
    m_layout.AddFrame(CHILD_HIGH, CTLLAYOUT_RIGHT, CTLLAYOUT_TOP);
    m_layout.End();
    AddLine(CHILD_QUALITY);
    AddLine(CHILD_DETAILS, SECTION);
    m_layout.End();
}

void COptGraphics::OnSize(const FrameMsgSize & msg) {
    if (!m_isAsking) {  // the window may have changed by itself
        ShowCurrent();
        Accept();
    }
    COptionPage::OnSize(msg);
}

// --- what there is

struct Samples {
    u32 value;
    u32 cap;  // of the device; 0: none is needed
    TextId text;
};
constexpr Samples SAMPLES[] = {{0, 0, TextId{1360}},
                               {1, 0x400, TextId{1361}},
                               {2, 0x800, TextId{1362}},
                               {3, 0x1000, TextId{1363}},
                               {4, 0x2000, TextId{100268}}};
struct Scale {
    i32 value;
    TextId text;
};
constexpr Scale SCALES[] = {{-1, TextId{1397}}, {0, TextId{1396}}, {1, TextId{1398}}, {2, TextId{1399}}};

void COptGraphics::FillLists() {
    constexpr TextId WINDOWS[] = {TextId{1351}, TextId{78864}, TextId{100267}}, TEXT_SIZE{1352};
    const u32 caps = GrDeviceGetMetric(nullptr, GR_METRIC_CAPS);
    for (const Display & each : m_displays) {
        char16_t size[32];
        StrPrintf(size, ArrayLength(size), u"%u x %u", each.width, each.height);
        CtlDropListAddItem(Child(CHILD_DISPLAY), each.IsFull() ? TextEncode(TEXT_SIZE, {{TEXT_STR1, size}})
                                                               : TextEncode(WINDOWS[each.borderless]));
    }
    for (const Samples & each : SAMPLES)
        if (!each.cap || (caps & each.cap))
            CtlDropListAddItem(Child(CHILD_SAMPLES), TextEncode(each.text), each.value);
    for (const Scale & each : SCALES) CtlDropListAddItem(Child(CHILD_SCALE), TextEncode(each.text));
}

// --- what holds now

void SelectData(FrameId list, uptr data) {  // the one below it where the card has no such samples
    u32 index = 0;
    for (u32 i = 0; i < CtlDropListGetCount(list); ++i)
        if (CtlDropListGetItemData(list, i) <= data) index = i;
    CtlDropListSetSelection(list, index);
}

void COptGraphics::ShowCurrent() {
    const GrMode mode = GrDeviceGetMode(nullptr);
    const u32 borderless = GrDeviceGetParam(nullptr, GR_MODE_WINDOWED, GR_METRIC_BORDERLESS);
    const u32 width = GrDeviceGetMetric(nullptr, GR_METRIC_CX),
              height = GrDeviceGetMetric(nullptr, GR_METRIC_CY);
    const auto found = std::find_if(m_displays.begin(), m_displays.end(), [&](const Display & each) {
        return each.IsFull() ? mode == each.mode && each.width == width && each.height == height
                             : mode == each.mode && each.borderless == borderless;
    });
    const u32 display = found == m_displays.end() ? 0 : static_cast<u32>(found - m_displays.begin());
    CtlDropListSetSelection(Child(CHILD_DISPLAY), display);
    SelectData(Child(CHILD_SAMPLES), GrDeviceGetMetric(nullptr, GR_METRIC_MULTISAMPLE));
    ShowQuality();
}

void COptGraphics::ShowQuality() {
    const u32 terrain = std::clamp(UiSettingGet(UI_SETTING_TERRAIN), 1u, 3u);
    u32 quality = terrain - 1;
    if (UiSettingGet(UI_SETTING_POST_PROCESS)) quality = std::max(quality, 2u);
    if (UiSettingGet(UI_SETTING_REFLECTIONS) == 3 && UiSettingGet(UI_SETTING_SHADOWS) == 4) quality = 3;
    CtlSliderSetValue(Child(CHILD_QUALITY), static_cast<i32>(quality));
}

void COptGraphics::ShowScale() {
    constexpr TextId TEXT_SMALL{100288};
    const bool hasChoice = UiTextHasSizeChoice();
    u32 index = 0;
    for (u32 i = 0; hasChoice && i < std::size(SCALES); ++i)
        if (SCALES[i].value == PrefGetEnum(PREF_ENUM_UI_SCALE)) index = i;
    CtlDropListSetSelection(Child(CHILD_SCALE), index);
    FrameEnable(Child(CHILD_SCALE), hasChoice);
    UiTipSet(Child(CHILD_SCALE), hasChoice ? nullptr : TextEncode(TEXT_SMALL));
}

// --- a change of the display

Choice COptGraphics::Chosen() const {
    const FrameId list = Child(CHILD_SAMPLES);
    const u32 display = CtlDropListGetSelection(Child(CHILD_DISPLAY)),
              samples = CtlDropListGetSelection(list);
    return {display == CTLDROPLIST_NONE ? 0 : display,
            samples == CTLDROPLIST_NONE ? 0 : static_cast<u32>(CtlDropListGetItemData(list, samples)),
            {GrDeviceGetParam(nullptr, GR_MODE_FULL_SCREEN, GR_METRIC_CX),
             GrDeviceGetParam(nullptr, GR_MODE_FULL_SCREEN, GR_METRIC_CY)},
            {PrefGetValue(PREF_VALUE_SCREEN_SIZE_X), PrefGetValue(PREF_VALUE_SCREEN_SIZE_Y)}};
}

void COptGraphics::Choose(const Choice & choice) {
    CtlDropListSetSelection(Child(CHILD_DISPLAY), choice.display);
    SelectData(Child(CHILD_SAMPLES), choice.samples);
}

void COptGraphics::Accept() {
    m_accepted = Chosen();
    m_isAsking = false;
}

COptGraphics::Outcome COptGraphics::Apply(const Choice & choice) {
    const Display & display = m_displays[choice.display];
    bool isNew = false;
    const auto SetFull = [&](GrMetric metric, u32 value) {
        if (GrDeviceGetParam(nullptr, GR_MODE_FULL_SCREEN, metric) == value) return;
        GrDeviceSetParam(nullptr, GR_MODE_FULL_SCREEN, metric, value);
        isNew = true;
    };
    if (display.IsFull()) {
        SetFull(GR_METRIC_CX, display.width);
        SetFull(GR_METRIC_CY, display.height);
    } else {
        GrDeviceSetParam(nullptr, GR_MODE_WINDOWED, GR_METRIC_BORDERLESS, display.borderless);
        if (!display.borderless) {
            GrDeviceSetParam(nullptr, GR_MODE_WINDOWED, GR_METRIC_CX, PrefGetValue(PREF_VALUE_WINDOW_SIZE_X));
            GrDeviceSetParam(nullptr, GR_MODE_WINDOWED, GR_METRIC_CY, PrefGetValue(PREF_VALUE_WINDOW_SIZE_Y));
        }
        PrefSetValue(PREF_VALUE_SCREEN_BORDERLESS, display.borderless);
        PrefSetFlag(PREF_FLAG_WINDOWED, 1);
    }
    if (GrDeviceGetMode(nullptr) != display.mode) {
        GrDeviceSetMode(nullptr, display.mode);
        isNew |= display.IsFull();
    }
    UiSettingSet(UI_SETTING_SAMPLES, choice.samples);
    if (!GrDeviceValidate(nullptr)) return FAILS;
    return isNew ? CHANGES_SCREEN : WORKS;
}

void COptGraphics::Try() {
    constexpr u32 SECONDS = 15;
    constexpr TextId TEXT_KEEP{1373}, TEXT_FAILED{1356}, TEXT_KEEP_IT{30}, TEXT_BACK{1374};
    switch (Apply(Chosen())) {
    case WORKS: return Accept();
    case FAILS:
        RollBack();
        UiMessageCreate(Id(), CHILD_FAILED, DLGMSG_STYLE_OK | DLGMSG_STYLE_NOTICE, TextEncode(TEXT_FAILED));
        return;
    case CHANGES_SCREEN: {
        m_isAsking = true;
        const FrameId question = DlgTimeoutCreate(Id(), CHILD_CONFIRM, TextEncode(TEXT_KEEP), SECONDS);
        DlgMsgSetBtnText(question, DLGMSG_BTN_YES, TextEncode(TEXT_KEEP_IT));
        DlgMsgSetBtnText(question, DLGMSG_BTN_NO, TextEncode(TEXT_BACK));
        return;
    }
    }
}

// A window's full screen is as it was, too: the next change to it asks nobody.
COptGraphics::Outcome COptGraphics::GoBack() {
    const Outcome outcome = Apply(m_accepted);
    GrDeviceSetParam(nullptr, GR_MODE_FULL_SCREEN, GR_METRIC_CX, m_accepted.full.x);
    GrDeviceSetParam(nullptr, GR_MODE_FULL_SCREEN, GR_METRIC_CY, m_accepted.full.y);
    PrefSetValue(PREF_VALUE_SCREEN_SIZE_X, m_accepted.stored.x);
    PrefSetValue(PREF_VALUE_SCREEN_SIZE_Y, m_accepted.stored.y);
    return outcome;
}

void COptGraphics::RollBack() {
    Choose(m_accepted);
    m_isAsking = false;
    if (GoBack() != FAILS) return;
    OsMessageBox(ConstTextEmbGet(CONST_TEXT_PRODUCT), ConstTextEmbGet(CONST_TEXT_NO_DISPLAY_MODE));
    EventQuit();
}

// --- the rest

void COptGraphics::SetQuality(u32 quality) {
    if (!VERIFY(quality < QUALITIES)) return;
    for (const auto & row : QUALITY) UiSettingSet(row.setting, row.values[quality]);
    MapApplyTerrainPrefs();
    DlgOptDetailsRefresh(Child(CHILD_DETAILS));
}

void COptGraphics::SetScale(u32 index) {
    if (!VERIFY(index < std::size(SCALES))) return;
    PrefSetEnum(PREF_ENUM_UI_SCALE, SCALES[index].value);
    UiTextFitScreen();
}

void COptGraphics::OnNotify(const FrameNotifyMsg & notify) {
    if (notify.Is<DlgYes>()) return Accept();
    if (notify.Is<DlgNo>()) return RollBack();
    if (notify.Is<DetailsChanged>()) return ShowQuality();
    if (const auto * quality = notify.As<SliderChanged>())
        return SetQuality(static_cast<u32>(quality->value));
    const auto * list = notify.As<ListSelected>();
    if (!list) return;
    if (notify.childCode == CHILD_SCALE) return SetScale(list->item);
    Try();
}

}  // namespace

void DlgOptGraphicsProc(const FrameMsg & msg) { UiCtlInstanceProc<COptGraphics>(msg); }
