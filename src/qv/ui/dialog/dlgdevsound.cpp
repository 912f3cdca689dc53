#include "base/rtl/str.h"
#include "engine/sound/sound.h"
#include "qv/ui/controls/uictldlg.h"
#include "qv/ui/controls/uictlscroll.h"
#include "qv/ui/controls/uictltext.h"
#include "qv/ui/dialog/dlgdev.h"
#include "qv/ui/dialog/dlgpages.h"
#include <cmath>

namespace {

struct Setting {
    const char16_t * name;
    CtlRange range;
    i32 value;
};
enum SettingId : u32 {  // in percent, except SETTING_DISTANCE
    SETTING_FALL_OFF,
    SETTING_MIN_DISTANCE,  // of SETTING_DISTANCE
    SETTING_MAX_DISTANCE,  // likewise
    SETTING_DISTANCE,      // feet
    SETTING_COUNT,
};
Setting s_settings[SETTING_COUNT] = {{u"FallOff", {0, 1000}, 100},
                                     {u"MinDist", {0, 100}, 30},
                                     {u"MaxDist", {1, 10000}, 1200},
                                     {u"DefDist", {1, 500}, 90}};

constexpr const char16_t * CATEGORIES[] = {
    u"default", u"fires",  u"watfall", u"shrine",  u"skillb",  u"skills",  u"skillw", u"axehit",
    u"hamhit",  u"swohit", u"arrhit",  u"maghit",  u"woosh",   u"plyvoc",  u"monvoc", u"ambloop",
    u"ambone",  u"feet",   u"chamhit", u"caxehit", u"cmaghit", u"carrhit", u"speech"};
i32 s_gains[std::size(CATEGORIES)];  // hundredths of a decibel

// A setting or gain has three children: name, slider, value.
constexpr u32 CHILD_MIN_DISTANCE = 12, CHILD_MAX_DISTANCE = 13, CHILD_SETTINGS = 0, CHILD_GAINS = 14,
              CHILDREN_PER_SLIDER = 3;
constexpr u32 SLIDER_OFFSET = 1, VALUE_OFFSET = 2;  // offsets from the child code of the name

class CDevSound : public COptionPage {
public:
    static void OnClass(FrameMsgClassQuery & query) {
        query.baseProc = UiCtlDlgProc;
        query.baseFlags = UI_DLG_TITLE | UI_DLG_CLOSE;
        *query.styles |= FRAME_STYLE_POPUP;
    }
    void OnCreate(FrameParam) override;
    void OnDestroy() override { VERIFY(!--s_count); }
    void OnMeasure(FrameMsgMeasure & msg) override {
        m_layout.Clear();
        BuildLayout();
        m_layout.Measure(Id(), &msg);
    }
    void OnNotify(const FrameNotifyMsg & notify) override;

private:
    static inline u32 s_count;

    void BuildLayout() override;
    void AddSlider(u32 child, const char16_t * name, const CtlRange & range, i32 value);
    void ApplySettings();
    template <class... Args>
    void SetText(u32 child, StrFormat<Args...> format, Args... args) {
        char16_t text[64];
        StrPrintf(text, ArrayLength(text), format, args...);
        CtlTextSetText(Child(child), text);
    }
};

void CDevSound::OnCreate(FrameParam) {
    constexpr CtlRange GAIN_RANGE = {-4000, 0};
    VERIFY(!s_count++);
    FrameSetTitle(Id(), TextEncode(TEXT_PLAIN, {{TEXT_STR1, u"DlgDevSound"}}));
    for (u32 i = 0; i < SETTING_COUNT; ++i)
        AddSlider(CHILD_SETTINGS + i * CHILDREN_PER_SLIDER, s_settings[i].name, s_settings[i].range,
                  s_settings[i].value);
    for (const u32 child : {CHILD_MIN_DISTANCE, CHILD_MAX_DISTANCE})
        FrameCreate(Id(), CHILD_STYLE, child, CtlTextProc);
    for (u32 i = 0; i < std::size(CATEGORIES); ++i) {
        AddSlider(CHILD_GAINS + i * CHILDREN_PER_SLIDER, CATEGORIES[i], GAIN_RANGE, s_gains[i]);
        SetText(CHILD_GAINS + i * CHILDREN_PER_SLIDER + VALUE_OFFSET, u"%d", s_gains[i]);
    }
    ApplySettings();
}

void CDevSound::AddSlider(u32 child, const char16_t * name, const CtlRange & range, i32 value) {
    FrameCreate(Id(), CHILD_STYLE | CTLTEXT_STYLE_MIDDLE, child, CtlTextProc);
    CtlTextSetText(Child(child), name);
    CtlSliderSetValue(FrameCreate(Id(), CHILD_STYLE, child + SLIDER_OFFSET, UiCtlSliderProc, &range), value);
    FrameCreate(Id(), CHILD_STYLE | CTLTEXT_STYLE_MIDDLE, child + VALUE_OFFSET, CtlTextProc);
}

void CDevSound::BuildLayout() {
    constexpr f32 NAME_WIDTH = 64, SLIDER_WIDTH = 256, VALUE_WIDTH = 64, ROW_HEIGHT = 20;
    const auto AddRow = [&](u32 child) {
        m_layout.BeginRow(CTLLAYOUT_FILL_WIDTH, CTLLAYOUT_TOP).SetExactSize({.y = ROW_HEIGHT});
        m_layout.AddFrame(child, CTLLAYOUT_LEFT, CTLLAYOUT_MIDDLE).SetExactSize({.x = NAME_WIDTH});
        m_layout.AddFrame(child + SLIDER_OFFSET, CTLLAYOUT_LEFT, CTLLAYOUT_MIDDLE)
            .SetExactSize({.x = SLIDER_WIDTH});
        m_layout.AddFrame(child + VALUE_OFFSET, CTLLAYOUT_LEFT, CTLLAYOUT_MIDDLE)
            .SetExactSize({.x = VALUE_WIDTH})
            .SetMargins({.left = GAP});
        m_layout.End();
    };
    m_layout.BeginColumn(CTLLAYOUT_FILL_WIDTH, CTLLAYOUT_TOP).SetMargins({GAP, GAP, GAP, GAP});
    for (u32 i = 0; i < SETTING_COUNT; ++i) AddRow(CHILD_SETTINGS + i * CHILDREN_PER_SLIDER);
    AddLine(CHILD_MIN_DISTANCE);
    AddLine(CHILD_MAX_DISTANCE);
    for (u32 i = 0; i < std::size(CATEGORIES); ++i) AddRow(CHILD_GAINS + i * CHILDREN_PER_SLIDER);
    m_layout.End();
}

void CDevSound::ApplySettings() {
    constexpr f32 INCHES_PER_FOOT = 12;
    const auto GetFraction = [](u32 setting) { return static_cast<f32>(s_settings[setting].value) / 100; };
    const f32 distance = static_cast<f32>(s_settings[SETTING_DISTANCE].value);
    SetText(CHILD_SETTINGS + SETTING_FALL_OFF * CHILDREN_PER_SLIDER + VALUE_OFFSET, u"%.2f",
            static_cast<f64>(GetFraction(SETTING_FALL_OFF)));
    SetText(CHILD_SETTINGS + SETTING_MIN_DISTANCE * CHILDREN_PER_SLIDER + VALUE_OFFSET, u"%d%%",
            s_settings[SETTING_MIN_DISTANCE].value);
    SetText(CHILD_SETTINGS + SETTING_MAX_DISTANCE * CHILDREN_PER_SLIDER + VALUE_OFFSET, u"%d%%",
            s_settings[SETTING_MAX_DISTANCE].value);
    SetText(CHILD_SETTINGS + SETTING_DISTANCE * CHILDREN_PER_SLIDER + VALUE_OFFSET, u"%d'",
            s_settings[SETTING_DISTANCE].value);
    SetText(CHILD_MIN_DISTANCE, u"DefMinDist: %.2f'",
            static_cast<f64>(distance * GetFraction(SETTING_MIN_DISTANCE)));
    SetText(CHILD_MAX_DISTANCE, u"DefMaxDist: %.2f'",
            static_cast<f64>(distance * GetFraction(SETTING_MAX_DISTANCE)));
    SndSet3dSettings(GetFraction(SETTING_FALL_OFF), GetFraction(SETTING_MIN_DISTANCE),
                     GetFraction(SETTING_MAX_DISTANCE), distance * INCHES_PER_FOOT);
}

void CDevSound::OnNotify(const FrameNotifyMsg & notify) {
    const auto * slider = notify.As<SliderChanged>();
    if (!slider) return;
    const i32 value = slider->value;
    if (notify.childCode < CHILD_MIN_DISTANCE) {
        s_settings[notify.childCode / CHILDREN_PER_SLIDER].value = value;
        return ApplySettings();
    }
    s_gains[(notify.childCode - CHILD_GAINS) / CHILDREN_PER_SLIDER] = value;
    SetText(notify.childCode - SLIDER_OFFSET + VALUE_OFFSET, u"%d", value);
}

}  // namespace

void DlgDevSoundProc(const FrameMsg & msg) { UiCtlInstanceProc<CDevSound>(msg); }
