// How loud everything is, and how the sound device works.
#include "engine/sound/sound.h"
#include "qv/const/consttext.h"
#include "qv/pref/prapi.h"
#include "qv/ui/controls/uictlbtn.h"
#include "qv/ui/controls/uictlscroll.h"
#include "qv/ui/controls/uictltext.h"
#include "qv/ui/dialog/dlgpages.h"
#include "qv/ui/uiart.h"
#include "qv/ui/uitip.h"
#include <algorithm>
#include <cmath>

namespace {

enum ChildCode : u32 {
    CHILD_HEADER,
    CHILD_MASTER_LABEL,
    CHILD_MASTER,
    CHILD_VOLUMES,      // a label and a slider each
    CHILD_SILENT = 13,  // while another program has the focus
    CHILD_DEVICE_HEADER,
    CHILD_DEVICE_NOTE,
    CHILD_QUALITY_LABEL,
    CHILD_QUALITY,
    CHILD_STEREO,
    CHILD_SPEAKERS,
    CHILD_HARDWARE,
    CHILD_EFFECTS,
    CHILD_DEFAULTS,
    CHILD_PLUGIN,
};

struct Volume {
    SndType type;
    PrefValue pref;
    TextId text;
};
constexpr Volume VOLUMES[] = {{SND_TYPE_MUSIC, PREF_VALUE_VOL_MUSIC, TextId{1413}},
                              {SND_TYPE_BACKGROUND, PREF_VALUE_VOL_BACKGROUND, TextId{1411}},
                              {SND_TYPE_EFFECT, PREF_VALUE_VOL_EFFECT, TextId{1412}},
                              {SND_TYPE_DIALOG, PREF_VALUE_VOL_DIALOG, TextId{38705}},
                              {SND_TYPE_UI, PREF_VALUE_VOL_UI, TextId{38706}}};
constexpr u32 LabelOf(usize volume) { return CHILD_VOLUMES + static_cast<u32>(volume) * 2; }
constexpr u32 SliderOf(usize volume) { return LabelOf(volume) + 1; }
u32 Percent(f32 share) { return static_cast<u32>(std::lround(share * 100)); }

const CodedChar * SpeakerText() {
    constexpr TextId TEXT_SPEAKERS{83470};
    constexpr u32 TEXT_FIRST = 83471, LAST = 4;  // unknown, then one a mode
    const u32 mode = SndGetSpeakerMode();
    return TextEncode(TEXT_SPEAKERS,
                      {{TEXT_CODED1, TextEncode(TextId{TEXT_FIRST + (mode <= LAST ? mode : 0)})}});
}

// Whether the music comes from a plug-in; nothing without one.
class CPluginState : public UiCtlInstance {
public:
    static void OnClassInit() { s_signs.Open(); }
    static void OnClassShutdown() { s_signs.Close(); }
    void OnCreate(FrameParam) override {
        if (!State()) return;
        UiTipSet(Id(), TextEncode(STATES[State()].tip));
    }
    void OnMeasure(FrameMsgMeasure & measure) override {
        if (State()) measure.size = {64, 64};
    }
    void OnDraw(const FrameMsgDraw & draw) override {
        if (State()) s_signs.Draw(Id(), draw.client, STATES[State()].image, FRAME_LAYER_FACE);
    }

private:
    static constexpr struct {
        u32 image;
        TextId tip;
    } STATES[] = {{0, TEXT_EMPTY}, {1, TextId{481}}, {3, TextId{482}}, {0, TextId{483}}};
    static u32 State() { return SndGetPluginState() < std::size(STATES) ? SndGetPluginState() : 0; }

    static inline UiArtList s_signs{SkinCells(153578, {128, 128}, {64, 64}, 4)};
};

class COptAudio : public COptionPage {
public:
    void OnCreate(FrameParam) override;
    void OnNotify(const FrameNotifyMsg & notify) override;

private:
    void Describe() override;
    void Refresh();
    void ShowDevice();
    void SetVolume(u32 slider, i32 position);
    void SetSwitch(u32 box, bool isOn);
    void RestoreDefaults();
};

void COptAudio::OnCreate(FrameParam) {
    constexpr CtlRange PERCENT = {0, 100}, QUALITY = {0, SND_QUALITIES - 1};
    constexpr u32 BOX = PART | CTLBTN_STYLE_TOGGLE;
    const UiChild CHILDREN[] = {
        {CHILD_HEADER, nullptr, CtlTextProc, TextId{1410}, PART},
        {CHILD_MASTER_LABEL, nullptr, CtlTextProc, TextId{78870}, PART},
        {CHILD_MASTER, nullptr, UiCtlSliderProc, TEXT_EMPTY, PART, 0, &PERCENT},
        {CHILD_SILENT, nullptr, UiCtlBtnProc, TextId{50543}, BOX},
        {CHILD_DEVICE_HEADER, nullptr, CtlTextProc, TextId{1414}, PART},
        {CHILD_DEVICE_NOTE, nullptr, CtlTextProc, TextId{50541}, PART},
        {CHILD_QUALITY_LABEL, nullptr, CtlTextProc, TextId{50542}, PART},
        {CHILD_QUALITY, nullptr, UiCtlSliderProc, TEXT_EMPTY, PART, 0, &QUALITY},
        {CHILD_STEREO, nullptr, UiCtlBtnProc, TextId{83476}, BOX},
        {CHILD_SPEAKERS, nullptr, CtlTextProc, TEXT_EMPTY, PART, 0, SpeakerText()},
        {CHILD_HARDWARE, nullptr, UiCtlBtnProc, TextId{38707}, BOX},
        {CHILD_EFFECTS, nullptr, UiCtlBtnProc, TextId{38708}, BOX},
        {CHILD_DEFAULTS, nullptr, UiCtlBtnProc, TextId{22}, PART | CTLBTN_STYLE_PLAIN | CTLBTN_STYLE_WIDER},
        {CHILD_PLUGIN, u"LiveScoreStatus", UiCtlInstanceProc<CPluginState>, TEXT_EMPTY, PART}};
    if (!CreateChildren(CHILDREN)) return;
    for (usize i = 0; i < std::size(VOLUMES); ++i) {
        FrameCreate(Id(), PART, LabelOf(i), CtlTextProc, TextEncode(VOLUMES[i].text));
        FrameCreate(Id(), PART, SliderOf(i), UiCtlSliderProc, &PERCENT);
    }
    for (const u32 header : {CHILD_HEADER, CHILD_DEVICE_HEADER})
        FrameSetTextStyle(Child(header), CONST_STYLE_HEADER_2);
    FrameSetTextStyle(Child(CHILD_DEVICE_NOTE), CONST_STYLE_DEEMPHASIS);
    Refresh();
}

void COptAudio::Describe() {
    constexpr f32 SECTION = 18;
    m_layout.BeginColumn(CTLLAYOUT_FILL_WIDTH, CTLLAYOUT_TOP);
    AddLine(CHILD_HEADER);
    AddRows({{CHILD_MASTER_LABEL, CHILD_MASTER},
             {LabelOf(0), SliderOf(0)},
             {LabelOf(1), SliderOf(1)},
             {LabelOf(2), SliderOf(2)},
             {LabelOf(3), SliderOf(3)},
             {LabelOf(4), SliderOf(4)}});
    AddLine(CHILD_SILENT);
    AddLine(CHILD_DEVICE_HEADER, SECTION);
    AddLine(CHILD_DEVICE_NOTE);
    AddRows({{CHILD_QUALITY_LABEL, CHILD_QUALITY}});
    AddLine(CHILD_HARDWARE);
    AddLine(CHILD_EFFECTS);
    AddLine(CHILD_STEREO);
    AddLine(CHILD_SPEAKERS);
    AddLeft(CHILD_DEFAULTS, SECTION);
    AddLeft(CHILD_PLUGIN);
    m_layout.End();
}

void COptAudio::Refresh() {
    CtlSliderSetValue(Child(CHILD_MASTER),
                      static_cast<i32>(std::min(PrefGetValue(PREF_VALUE_VOL_MASTER), 100u)));
    for (usize i = 0; i < std::size(VOLUMES); ++i)
        CtlSliderSetValue(Child(SliderOf(i)), static_cast<i32>(Percent(SndGetVolume(VOLUMES[i].type))));
    CtlSliderSetValue(Child(CHILD_QUALITY), static_cast<i32>(SndGetQuality()));
    CtlBtnSetChecked(Child(CHILD_SILENT), !SndGetGlobalFocus());
    CtlBtnSetChecked(Child(CHILD_STEREO), SndGetOptimizeStereo());
    ShowDevice();
}

void COptAudio::ShowDevice() {
    const bool hasHardware = SndIsHardware3dSupported(), usesHardware = hasHardware && SndGetHardware3d();
    const bool hasEffects = usesHardware && SndIsEnvironmentSupported();
    FrameEnable(Child(CHILD_HARDWARE), hasHardware);
    CtlBtnSetChecked(Child(CHILD_HARDWARE), usesHardware);
    FrameEnable(Child(CHILD_EFFECTS), hasEffects);
    CtlBtnSetChecked(Child(CHILD_EFFECTS), hasEffects && SndGetEnvironmentEnabled());
}

void COptAudio::OnNotify(const FrameNotifyMsg & notify) {
    const u32 child = notify.childCode;
    if (child == CHILD_DEFAULTS) {
        if (notify.Is<BtnClicked>()) RestoreDefaults();
        return;
    }
    if (child == CHILD_MASTER || child == CHILD_QUALITY || (child >= CHILD_VOLUMES && child < CHILD_SILENT)) {
        if (notify.Is<SliderChanged>() || notify.Is<SliderReleased>())
            SetVolume(child, CtlSliderGetValue(notify.frame));
        return;
    }
    if (const auto * box = notify.As<BtnChecked>()) SetSwitch(child, box->isChecked);
}

void COptAudio::SetVolume(u32 slider, i32 position) {
    const f32 share = static_cast<f32>(position) / 100;
    if (slider == CHILD_QUALITY) {
        SndSetQuality(static_cast<u32>(position));
        return PrefSetValue(PREF_VALUE_SOUND_QUALITY, SndGetQuality());
    }
    if (slider == CHILD_MASTER) {
        SndSetMasterVolume(share);
        return PrefSetValue(PREF_VALUE_VOL_MASTER, static_cast<u32>(position));
    }
    const Volume & volume = VOLUMES[(slider - CHILD_VOLUMES) / 2];
    SndSetVolume(volume.type, share);
    PrefSetValue(volume.pref, static_cast<u32>(position));
}

void COptAudio::SetSwitch(u32 box, bool isOn) {
    switch (box) {
    case CHILD_SILENT: SndSetGlobalFocus(!isOn); return PrefSetFlag(PREF_FLAG_SOUND_GLOBAL_FOCUS, !isOn);
    case CHILD_STEREO: SndSetOptimizeStereo(isOn); return PrefSetFlag(PREF_FLAG_SOUND_OPTIMIZE_STEREO, isOn);
    case CHILD_HARDWARE:
        SndSetHardware3d(isOn);
        PrefSetFlag(PREF_FLAG_SOUND_HARDWARE_3D, isOn);
        return ShowDevice();
    case CHILD_EFFECTS: SndSetEnvironmentEnabled(isOn); return PrefSetFlag(PREF_FLAG_SOUND_EAX, isOn);
    }
}

void COptAudio::RestoreDefaults() {
    SndResetOptions();
    PrefSetFlag(PREF_FLAG_SOUND_OPTIMIZE_STEREO, SndGetOptimizeStereo());
    PrefSetFlag(PREF_FLAG_SOUND_HARDWARE_3D, SndGetHardware3d());
    PrefSetFlag(PREF_FLAG_SOUND_EAX, SndGetEnvironmentEnabled());
    PrefSetFlag(PREF_FLAG_SOUND_GLOBAL_FOCUS, SndGetGlobalFocus());
    PrefSetValue(PREF_VALUE_VOL_MASTER, 100);
    for (const Volume & volume : VOLUMES) PrefSetValue(volume.pref, Percent(SndGetVolume(volume.type)));
    PrefSetValue(PREF_VALUE_SOUND_QUALITY, SndGetQuality());
    Refresh();
}

}  // namespace

void DlgOptAudioProc(const FrameMsg & msg) { UiCtlInstanceProc<COptAudio>(msg); }
