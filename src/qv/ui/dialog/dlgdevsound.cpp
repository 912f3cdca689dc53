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
enum SettingId : u32 {  // in percent, but for the last
    FALL_OFF,
    LEAST,
    MOST,
    DISTANCE,  // feet
    SETTINGS,
};
Setting s_settings[SETTINGS] = {{u"FallOff", {0, 1000}, 100},
                                {u"MinDist", {0, 100}, 30},
                                {u"MaxDist", {1, 10000}, 1200},
                                {u"DefDist", {1, 500}, 90}};

constexpr const char16_t * CATEGORIES[] = {
    u"default", u"fires",  u"watfall", u"shrine",  u"skillb",  u"skills",  u"skillw", u"axehit",
    u"hamhit",  u"swohit", u"arrhit",  u"maghit",  u"woosh",   u"plyvoc",  u"monvoc", u"ambloop",
    u"ambone",  u"feet",   u"chamhit", u"caxehit", u"cmaghit", u"carrhit", u"speech"};
i32 s_gains[std::size(CATEGORIES)];  // hundredths of a decibel

constexpr u32 CHILD_LEAST = 12, CHILD_MOST = 13, CHILD_SETTINGS = 0, CHILD_GAINS = 14, PARTS = 3;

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
        Describe();
        m_layout.Measure(Id(), &msg);
    }
    void OnNotify(const FrameNotifyMsg & notify) override;

private:
    static inline u32 s_count;

    void Describe() override;
    void AddSlider(u32 child, const char16_t * name, const CtlRange & range, i32 value);
    void ShowSettings();
    template <class... Args>
    void Show(u32 child, StrFormat<Args...> format, Args... args) {
        char16_t text[64];
        StrPrintf(text, ArrayLength(text), format, args...);
        CtlTextSetText(Child(child), text);
    }
};

void CDevSound::OnCreate(FrameParam) {
    constexpr CtlRange GAIN = {-4000, 0};
    VERIFY(!s_count++);
    FrameSetTitle(Id(), TextEncode(TEXT_PLAIN, {{TEXT_STR1, u"DlgDevSound"}}));
    for (u32 i = 0; i < SETTINGS; ++i)
        AddSlider(CHILD_SETTINGS + i * PARTS, s_settings[i].name, s_settings[i].range, s_settings[i].value);
    for (const u32 child : {CHILD_LEAST, CHILD_MOST}) FrameCreate(Id(), PART, child, CtlTextProc);
    for (u32 i = 0; i < std::size(CATEGORIES); ++i) {
        AddSlider(CHILD_GAINS + i * PARTS, CATEGORIES[i], GAIN, s_gains[i]);
        Show(CHILD_GAINS + i * PARTS + 2, u"%d", s_gains[i]);
    }
    ShowSettings();
}

void CDevSound::AddSlider(u32 child, const char16_t * name, const CtlRange & range, i32 value) {
    FrameCreate(Id(), PART | CTLTEXT_STYLE_MIDDLE, child, CtlTextProc);
    CtlTextSetText(Child(child), name);
    CtlSliderSetValue(FrameCreate(Id(), PART, child + 1, UiCtlSliderProc, &range), value);
    FrameCreate(Id(), PART | CTLTEXT_STYLE_MIDDLE, child + 2, CtlTextProc);
}

void CDevSound::Describe() {
    constexpr f32 NAME = 64, SLIDER = 256, VALUE = 64, ROW = 20;
    const auto Add = [&](u32 child) {
        m_layout.BeginRow(CTLLAYOUT_FILL_WIDTH, CTLLAYOUT_TOP).SetExactSize({0, ROW});
        m_layout.AddFrame(child, CTLLAYOUT_LEFT, CTLLAYOUT_MIDDLE).SetExactSize({NAME, 0});
        m_layout.AddFrame(child + 1, CTLLAYOUT_LEFT, CTLLAYOUT_MIDDLE).SetExactSize({SLIDER, 0});
        m_layout.AddFrame(child + 2, CTLLAYOUT_LEFT, CTLLAYOUT_MIDDLE)
            .SetExactSize({VALUE, 0})
            .SetMargins({GAP, 0, 0, 0});
        m_layout.End();
    };
    m_layout.BeginColumn(CTLLAYOUT_FILL_WIDTH, CTLLAYOUT_TOP).SetMargins({GAP, GAP, GAP, GAP});
    for (u32 i = 0; i < SETTINGS; ++i) Add(CHILD_SETTINGS + i * PARTS);
    AddLine(CHILD_LEAST);
    AddLine(CHILD_MOST);
    for (u32 i = 0; i < std::size(CATEGORIES); ++i) Add(CHILD_GAINS + i * PARTS);
    m_layout.End();
}

void CDevSound::ShowSettings() {
    constexpr f32 INCHES = 12;
    const auto Share = [](u32 setting) { return static_cast<f32>(s_settings[setting].value) / 100; };
    const f32 distance = static_cast<f32>(s_settings[DISTANCE].value);
    Show(CHILD_SETTINGS + FALL_OFF * PARTS + 2, u"%.2f", static_cast<f64>(Share(FALL_OFF)));
    Show(CHILD_SETTINGS + LEAST * PARTS + 2, u"%d%%", s_settings[LEAST].value);
    Show(CHILD_SETTINGS + MOST * PARTS + 2, u"%d%%", s_settings[MOST].value);
    Show(CHILD_SETTINGS + DISTANCE * PARTS + 2, u"%d'", s_settings[DISTANCE].value);
    Show(CHILD_LEAST, u"DefMinDist: %.2f'", static_cast<f64>(distance * Share(LEAST)));
    Show(CHILD_MOST, u"DefMaxDist: %.2f'", static_cast<f64>(distance * Share(MOST)));
    SndSet3dSettings(Share(FALL_OFF), Share(LEAST), Share(MOST), distance * INCHES);
}

void CDevSound::OnNotify(const FrameNotifyMsg & notify) {
    const auto * slider = notify.As<SliderChanged>();
    if (!slider) return;
    const i32 value = slider->value;
    if (notify.childCode < CHILD_LEAST) {
        s_settings[notify.childCode / PARTS].value = value;
        return ShowSettings();
    }
    s_gains[(notify.childCode - CHILD_GAINS) / PARTS] = value;
    Show(notify.childCode + 1, u"%d", value);
}

}  // namespace

void DlgDevSoundProc(const FrameMsg & msg) { UiCtlInstanceProc<CDevSound>(msg); }
