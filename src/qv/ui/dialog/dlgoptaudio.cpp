// The audio page: volumes, and settings of the sound device.
#include "engine/sound/sound.h"
#include "qv/const/consttext.h"
#include "qv/ui/controls/uictlbtn.h"
#include "qv/ui/controls/uictlscroll.h"
#include "qv/ui/controls/uictltext.h"
#include "qv/ui/dialog/dlgpages.h"
#include "qv/ui/uiart.h"
#include "qv/ui/uisettings.h"
#include "qv/ui/uitip.h"
#include <algorithm>

namespace {

enum ChildCode : u32 {
    CHILD_HEADER,
    CHILD_VOLUMES,                  // a label and a slider per volume
    CHILD_MUTE_IN_BACKGROUND = 13,  // while another program has the focus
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

constexpr struct {
    UiSetting setting;
    TextId text;
} VOLUMES[] = {{UI_SETTING_VOLUME, TextId{78870}},           {UI_SETTING_VOLUME_MUSIC, TextId{1413}},
               {UI_SETTING_VOLUME_BACKGROUND, TextId{1411}}, {UI_SETTING_VOLUME_EFFECTS, TextId{1412}},
               {UI_SETTING_VOLUME_DIALOG, TextId{38705}},    {UI_SETTING_VOLUME_UI, TextId{38706}}};
constexpr u32 CHILDREN_PER_VOLUME = 2, MAX_VOLUME = 100;
constexpr u32 GetLabelCode(usize volumeIndex) {
    return CHILD_VOLUMES + static_cast<u32>(volumeIndex) * CHILDREN_PER_VOLUME;
}
constexpr u32 GetSliderCode(usize volumeIndex) { return GetLabelCode(volumeIndex) + 1; }
static_assert(GetLabelCode(std::size(VOLUMES)) == CHILD_MUTE_IN_BACKGROUND);

constexpr struct {
    u32 child;
    UiSetting setting;
    bool isInverted = false;
} CHECK_BOXES[] = {{CHILD_MUTE_IN_BACKGROUND, UI_SETTING_SOUND_IN_BACKGROUND, true},
                   {CHILD_STEREO, UI_SETTING_SOUND_STEREO},
                   {CHILD_HARDWARE, UI_SETTING_SOUND_HARDWARE},
                   {CHILD_EFFECTS, UI_SETTING_SOUND_REVERB}};

const CodedChar * EncodeSpeakerMode() {
    constexpr TextId TEXT_SPEAKERS{83470};
    constexpr u32 FIRST_MODE_TEXT = 83471, LAST_MODE = 4;  // one text per mode; mode 0: unknown
    const u32 mode = SndGetSpeakerMode();
    return TextEncode(TEXT_SPEAKERS,
                      {{TEXT_CODED1, TextEncode(TextId{FIRST_MODE_TEXT + (mode <= LAST_MODE ? mode : 0)})}});
}

// An icon for the state of the music plug-in; empty without one.
class CPluginIcon : public UiCtlInstance {
public:
    static void OnClassInit() { s_icons.Open(); }
    static void OnClassShutdown() { s_icons.Close(); }
    void OnCreate(FrameParam) override {
        if (!GetPluginState()) return;
        UiTipSet(Id(), TextEncode(STATES[GetPluginState()].tip));
    }
    void OnMeasure(FrameMsgMeasure & measure) override {
        if (GetPluginState()) measure.size = {ICON_SIZE, ICON_SIZE};
    }
    void OnDraw(const FrameMsgDraw & draw) override {
        if (GetPluginState())
            s_icons.Draw(Id(), draw.clientRect, STATES[GetPluginState()].iconIndex, FRAME_LAYER_FACE);
    }

private:
    static constexpr f32 ICON_SIZE = 64;
    static constexpr struct {
        u32 iconIndex;
        TextId tip;
    } STATES[] = {{0, TEXT_EMPTY}, {1, TextId{481}}, {3, TextId{482}}, {0, TextId{483}}};
    static u32 GetPluginState() { return SndGetPluginState() < std::size(STATES) ? SndGetPluginState() : 0; }

    static inline UiArtList s_icons{SkinCells(153578, {128, 128}, {64, 64}, 4)};
};

class COptAudio : public COptionPage {
public:
    void OnCreate(FrameParam) override;
    void OnNotify(const FrameNotifyMsg & notify) override;

private:
    void BuildLayout() override;
    void ShowSettings();
    void UpdateDeviceCheckBoxes();
    void RestoreDefaults();
};

void COptAudio::OnCreate(FrameParam) {
    constexpr CtlRange PERCENT_RANGE = {0, 100}, QUALITY_RANGE = {0, SND_NUM_QUALITIES - 1};
    constexpr u32 BOX_STYLES = CHILD_STYLE | CTLBTN_STYLE_TOGGLE;
    const UiChild CHILDREN[] = {
        {CHILD_HEADER, nullptr, CtlTextProc, TextId{1410}, CHILD_STYLE},
        {CHILD_MUTE_IN_BACKGROUND, nullptr, UiCtlBtnProc, TextId{50543}, BOX_STYLES},
        {CHILD_DEVICE_HEADER, nullptr, CtlTextProc, TextId{1414}, CHILD_STYLE},
        {CHILD_DEVICE_NOTE, nullptr, CtlTextProc, TextId{50541}, CHILD_STYLE},
        {CHILD_QUALITY_LABEL, nullptr, CtlTextProc, TextId{50542}, CHILD_STYLE},
        {.code = CHILD_QUALITY, .proc = UiCtlSliderProc, .styles = CHILD_STYLE, .param = &QUALITY_RANGE},
        {CHILD_STEREO, nullptr, UiCtlBtnProc, TextId{83476}, BOX_STYLES},
        {.code = CHILD_SPEAKERS, .proc = CtlTextProc, .styles = CHILD_STYLE, .param = EncodeSpeakerMode()},
        {CHILD_HARDWARE, nullptr, UiCtlBtnProc, TextId{38707}, BOX_STYLES},
        {CHILD_EFFECTS, nullptr, UiCtlBtnProc, TextId{38708}, BOX_STYLES},
        {CHILD_DEFAULTS, nullptr, UiCtlBtnProc, TextId{22},
         CHILD_STYLE | CTLBTN_STYLE_PLAIN | CTLBTN_STYLE_WIDER},
        {CHILD_PLUGIN, u"LiveScoreStatus", UiCtlInstanceProc<CPluginIcon>, TEXT_EMPTY, CHILD_STYLE}};
    if (!CreateChildren(CHILDREN)) return;
    for (usize i = 0; i < std::size(VOLUMES); ++i) {
        FrameCreate(Id(), CHILD_STYLE, GetLabelCode(i), CtlTextProc, TextEncode(VOLUMES[i].text));
        FrameCreate(Id(), CHILD_STYLE, GetSliderCode(i), UiCtlSliderProc, &PERCENT_RANGE);
    }
    for (const u32 header : {CHILD_HEADER, CHILD_DEVICE_HEADER})
        FrameSetTextStyle(Child(header), CONST_STYLE_HEADER_2);
    FrameSetTextStyle(Child(CHILD_DEVICE_NOTE), CONST_STYLE_DEEMPHASIS);
    ShowSettings();
}

void COptAudio::BuildLayout() {
    constexpr f32 SECTION_GAP = 18, INDENT = 20;
    m_layout.BeginColumn(CTLLAYOUT_FILL_WIDTH, CTLLAYOUT_TOP);
    AddLine(CHILD_HEADER);
    for (usize i = 0; i < std::size(VOLUMES); ++i) {
        AddLine(GetLabelCode(i), FrameGetFontHeight(Id()) / 2);
        AddLine(GetSliderCode(i), 0);
    }
    AddLine(CHILD_MUTE_IN_BACKGROUND);
    AddLine(CHILD_DEVICE_HEADER, SECTION_GAP);
    AddLine(CHILD_DEVICE_NOTE);
    AddLine(CHILD_QUALITY_LABEL);
    AddLine(CHILD_QUALITY, 0);
    AddLine(CHILD_HARDWARE);
    m_layout.AddFrame(CHILD_EFFECTS, CTLLAYOUT_FILL_WIDTH, CTLLAYOUT_TOP)
        .SetMargins({.left = INDENT, .top = GAP});
    AddLine(CHILD_STEREO);
    AddLine(CHILD_SPEAKERS);
    AddLeftAligned(CHILD_DEFAULTS, SECTION_GAP);
    AddLeftAligned(CHILD_PLUGIN);
    m_layout.End();
}

void COptAudio::ShowSettings() {
    for (usize i = 0; i < std::size(VOLUMES); ++i)
        CtlSliderSetValue(Child(GetSliderCode(i)),
                          static_cast<i32>(std::min(UiSettingGet(VOLUMES[i].setting), MAX_VOLUME)));
    CtlSliderSetValue(Child(CHILD_QUALITY), static_cast<i32>(UiSettingGet(UI_SETTING_SOUND_QUALITY)));
    for (const auto & checkBox : CHECK_BOXES)
        CtlBtnSetChecked(Child(checkBox.child), (UiSettingGet(checkBox.setting) != 0) != checkBox.isInverted);
    UpdateDeviceCheckBoxes();
}

void COptAudio::UpdateDeviceCheckBoxes() {
    const bool hasHardware = SndIsHardware3dSupported(), usesHardware = hasHardware && SndGetHardware3d();
    const bool hasEffects = usesHardware && SndIsEnvironmentSupported();
    FrameEnable(Child(CHILD_HARDWARE), hasHardware);
    CtlBtnSetChecked(Child(CHILD_HARDWARE), usesHardware);
    FrameEnable(Child(CHILD_EFFECTS), hasEffects);
    CtlBtnSetChecked(Child(CHILD_EFFECTS), hasEffects && SndGetEnvironmentEnabled());
}

void COptAudio::OnNotify(const FrameNotifyMsg & notify) {
    const u32 child = notify.childCode;
    if (child == CHILD_DEFAULTS && notify.Is<BtnClicked>()) return RestoreDefaults();
    if (notify.Is<SliderChanged>() || notify.Is<SliderReleased>())
        UiSettingSet(child == CHILD_QUALITY ? UI_SETTING_SOUND_QUALITY
                                            : VOLUMES[(child - CHILD_VOLUMES) / CHILDREN_PER_VOLUME].setting,
                     static_cast<u32>(CtlSliderGetValue(notify.frame)));
    const auto * checked = notify.As<BtnChecked>();
    if (!checked) return;
    for (const auto & checkBox : CHECK_BOXES)
        if (checkBox.child == child)
            UiSettingSet(checkBox.setting, checked->isChecked != checkBox.isInverted);
    UpdateDeviceCheckBoxes();
}

void COptAudio::RestoreDefaults() {
    SndResetOptions();
    // The sound engine has the defaults now. This stores them as the player's settings.
    for (const auto & volume : VOLUMES) UiSettingSet(volume.setting, UiSettingGet(volume.setting));
    for (const auto & checkBox : CHECK_BOXES) UiSettingSet(checkBox.setting, UiSettingGet(checkBox.setting));
    UiSettingSet(UI_SETTING_VOLUME, MAX_VOLUME);
    UiSettingSet(UI_SETTING_SOUND_QUALITY, SndGetQuality());
    ShowSettings();
}

}  // namespace

void DlgOptAudioProc(const FrameMsg & msg) { UiCtlInstanceProc<COptAudio>(msg); }
