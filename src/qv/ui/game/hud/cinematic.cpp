// The overlay of cinematics: black bars, subtitles, titles, fades from and to a colour, and the button to skip the
// cinematic.
#include "engine/controls/ctltext.h"
#include "engine/controls/view/ctltextml.h"
#include "engine/gr/fnt/grfont.h"
#include "qv/cinematic/cicli.h"
#include "qv/const/consttext.h"
#include "qv/mission/mscli.h"
#include "qv/ui/controls/uicolor.h"
#include "qv/ui/controls/uictlbtn.h"
#include "qv/ui/controls/uictlinstance.h"
#include "qv/ui/game/hud/gmcinematic.h"
#include "qv/ui/game/hud/gmlabel.h"
#include "qv/ui/game/hud/hudparts.h"
#include <algorithm>
#include <cmath>

static f32 GetBarHeight() {
    constexpr f32 ASPECT_RATIO = 1.85f;  // of a film
    const Coord2f screen = FrameGetGeometry(FRAME_ROOT).size;
    // Together, the bars cover at least an eighth and at most half of the screen.
    return std::max(std::min(screen.y - screen.x / ASPECT_RATIO, screen.y / 2), screen.y / 8) / 2;
}

Rect2f CinematicGetBarMargins() { return {0, GetBarHeight(), 0, GetBarHeight()}; }

namespace {

// A rectangle of one colour. createParam: const u32 *, ARGB.
void ColorProc(const FrameMsg & msg) {
    switch (msg.id) {
    case FrameMsgCreate::ID:
        *msg.param = msg.Data<FrameMsgCreate>().param.ValueOr(0u);
        FrameIgnoreMouse(msg.frame);
        break;
    case FrameMsgDraw::ID:
        if (msg.Data<FrameMsgDraw>().Has(FRAME_LAYER_BACKGROUND))
            FrameContentAddColor(msg.frame, msg.Data<FrameMsgDraw>().clientRect, static_cast<u32>(*msg.param),
                                 FRAME_LAYER_BACKGROUND);
        break;
    }
    FrameCallBaseProc(msg);
}

constexpr u32 BLACK = 0xFF000000;
constexpr f32 NO_FADE = 0;
constexpr u32 TIMER_SUBTITLE = 0;
constexpr u32 STYLE_STARTS_BLACK = FRAME_STYLE_EX;

class CCinematic final : public UiCtlInstance {
    enum : u32 {
        CHILD_SKIP,
        CHILD_BAR_BOTTOM,
        CHILD_BAR_TOP,
        CHILD_COLOR,
        CHILD_TITLE,
        CHILD_VOTES,
        CHILD_TEXT,
    };
    enum Depth : i32 {  // of the children
        DEPTH_COLOR = -1,
        DEPTH_TITLE,
        DEPTH_BARS,
        DEPTH_ABOVE_BARS,
    };

    void OnCreate(FrameParam) override;
    void OnMeasure(FrameMsgMeasure & measure) override { measure.size = measure.limit; }
    void OnSize(const FrameMsgSize & msg) override;
    void OnTimer(const FrameMsgTimer &) override { DestroyChild(CHILD_TEXT); }
    void OnKeyDown(const FrameMsgKeyDown & key) override;

    void OnStarted();
    void OnEnded();
    void OnSubtitle(const CinematicText & text);
    void OnTitle(const CinematicTitle & title) {
        constexpr f32 MS_PER_SECOND = 1000;
        CreateTitle(title.title, title.subtitle, static_cast<f32>(title.displayMs) / MS_PER_SECOND);
    }
    void OnBars(const CinematicBars & bars) { SetBarsVisible(bars.isOn); }
    void OnVotes(const CinematicSkipVotes & votes);
    void OnSkipRequested() {
        if (Child(CHILD_SKIP)) FrameEnable(Child(CHILD_SKIP), false);
    }
    void OnFadeIn(const CinematicFadeIn & fade) { FadeFromColor(fade.seconds); }
    void OnFadeOut(const CinematicFadeOut & fade) { FadeToColor(fade.color, fade.seconds); }
    void OnSkipClicked() {
        FrameEnable(Child(CHILD_SKIP), false);
        CinematicCliRequestSkip();
    }
    void RegisterKeys();

    void CreateTitle(const CodedChar * title, const CodedChar * subtitle, f32 seconds);
    void SetBarsVisible(bool isVisible);
    void FadeToColor(u32 color, f32 seconds);
    void FadeFromColor(f32 seconds);
};

constexpr u32 KEY_TOGGLE_BARS = 66;  // for developers, with Ctrl and Shift

void CCinematic::OnCreate(FrameParam) {
    FrameIgnoreMouse(Id());
    HandleChild(CHILD_SKIP, &CCinematic::OnSkipClicked);
    Listen<CinematicBegan>(&CCinematic::OnStarted);
    Listen<CinematicEnded>(&CCinematic::OnEnded);
    Listen<CinematicText>(&CCinematic::OnSubtitle);
    Listen<CinematicTitle>(&CCinematic::OnTitle);
    Listen<CinematicBars>(&CCinematic::OnBars);
    Listen<CinematicSkipVotes>(&CCinematic::OnVotes);
    Listen<CinematicSkipRequested>(&CCinematic::OnSkipRequested);
    Listen<CinematicFadeIn>(&CCinematic::OnFadeIn);
    Listen<CinematicFadeOut>(&CCinematic::OnFadeOut);
    Listen<PlayerFlagsChanged>(&CCinematic::RegisterKeys);
    RegisterKeys();
    if (FrameTestStyles(Id(), STYLE_STARTS_BLACK)) FadeToColor(BLACK, NO_FADE);
}

void CCinematic::RegisterKeys() {
    FrameUnregisterKeys(Id());
    if (MissionCliIsDeveloper())
        FrameRegisterKey(Id(), KEY_TOGGLE_BARS, FRAME_KEY_PRIORITY | FRAME_KEY_CTRL | FRAME_KEY_SHIFT);
}

void CCinematic::OnKeyDown(const FrameMsgKeyDown & key) {
    if (key.key.key == KEY_TOGGLE_BARS) SetBarsVisible(!Child(CHILD_BAR_BOTTOM));
}

// --- start and end

void CCinematic::OnStarted() {
    constexpr TextId TEXT_SKIP{755}, TEXT_TITLE{47340}, TEXT_SUBTITLE{47341};
    constexpr f32 UNTIL_END_SECONDS = 5000;
    DestroyChild(CHILD_SKIP);  // That of a previous scene may still be fading out.
    const FrameId skip = FrameCreate(
        Id(), CTLBTN_STYLE_PLAIN | CTLBTN_STYLE_CANCEL | CTLBTN_STYLE_WIDER | FRAME_STYLE_RELAYOUT_PARENT,
        CHILD_SKIP, UiCtlBtnProc, TextEncode(TEXT_SKIP), u"BtnSkip");
    FrameSetDepth(skip, DEPTH_ABOVE_BARS);
    if (!Child(CHILD_VOTES))
        FrameSetDepth(
            FrameCreate(Id(), FRAME_STYLE_RELAYOUT_PARENT | FRAME_STYLE_HIDDEN, CHILD_VOTES, CtlTextProc),
            DEPTH_ABOVE_BARS);
    SetBarsVisible(true);
    FadeToColor(BLACK, NO_FADE);
    CreateTitle(TextEncode(TEXT_TITLE), TextEncode(TEXT_SUBTITLE), UNTIL_END_SECONDS);
}

void CCinematic::OnEnded() {
    constexpr f32 FADE_SECONDS = 0.5f, SKIP_FADE_SECONDS = 1;
    FrameKillTimer(Id(), TIMER_SUBTITLE);
    for (const u32 code : {CHILD_VOTES, CHILD_TEXT}) DestroyChild(code);
    // Until it has faded out, the button receives late clicks: they would select the weapon set below it.
    if (const FrameId skip = Child(CHILD_SKIP)) {
        FrameEnable(skip, false);
        FrameFadeOpacity(skip, 1, 0, SKIP_FADE_SECONDS, FRAME_FADE_DESTROY);
    }
    while (LiveChild(CHILD_TITLE)) DestroyChild(CHILD_TITLE);  // A previous title may still be fading out.
    SetBarsVisible(false);
    FadeFromColor(FADE_SECONDS);
}

// --- subtitles and titles

void CCinematic::OnSubtitle(const CinematicText & text) {
    constexpr f32 MS_PER_SECOND = 1000;
    DestroyChild(CHILD_TEXT);
    FrameKillTimer(Id(), TIMER_SUBTITLE);
    if (!text.text) return;
    const FrameId subtitleFrame = FrameCreate(Id(), FRAME_STYLE_RELAYOUT_PARENT, CHILD_TEXT, CtlTextMlProc);
    FrameSetTextStyle(subtitleFrame, CONST_STYLE_CINEMATIC);
    CtlTextMlSetTextFlags(subtitleFrame, GR_FONT_SHADOW);
    CtlTextMlSetCodedText(subtitleFrame, text.text);
    FrameSetDepth(subtitleFrame, DEPTH_ABOVE_BARS);
    FrameSetTimer(Id(), TIMER_SUBTITLE, static_cast<f32>(text.displayMs) / MS_PER_SECOND);
}

void CCinematic::CreateTitle(const CodedChar * title, const CodedChar * subtitle, f32 seconds) {
    if (const FrameId label = LabelShow(
            Id(), CHILD_TITLE, {.title = title, .subtitle = subtitle, .seconds = seconds, .color = UI_WHITE}))
        FrameSetDepth(label, DEPTH_TITLE);
}

void CCinematic::OnVotes(const CinematicSkipVotes & votes) {
    constexpr TextId TEXT_VOTES{756};
    const FrameId text = Child(CHILD_VOTES);
    if (!text) return;
    CtlTextSetCodedText(text, TextEncode(TEXT_VOTES, {{TEXT_NUM1, votes.count}, {TEXT_NUM2, votes.total}}));
    FrameShow(text, votes.count != 0);
}

// --- bars and colours

void CCinematic::SetBarsVisible(bool isVisible) {
    for (const u32 code : {CHILD_BAR_BOTTOM, CHILD_BAR_TOP}) {
        if (!isVisible) DestroyChild(code);
        if (isVisible && !Child(code))
            FrameSetDepth(FrameCreate(Id(), FRAME_STYLE_RELAYOUT_PARENT, code, ColorProc, &BLACK),
                          DEPTH_BARS);
    }
}

void CCinematic::FadeToColor(u32 color, f32 seconds) {
    const f32 previousOpacity = Child(CHILD_COLOR) ? FrameGetOpacity(Child(CHILD_COLOR)) : 0;
    DestroyChild(CHILD_COLOR);
    const FrameId layer = FrameCreate(Id(), FRAME_STYLE_FILL_PARENT, CHILD_COLOR, ColorProc, &color);
    if (!layer) return;
    FrameSetDepth(layer, DEPTH_COLOR);
    if (!(seconds > 0)) return;
    // continues from the previous layer's opacity, so that the scene does not flash through
    FrameSetOpacity(layer, previousOpacity);
    FrameFadeOpacity(layer, 0, 1, seconds);
}

void CCinematic::FadeFromColor(f32 seconds) {
    const FrameId layer = Child(CHILD_COLOR);
    if (layer) FrameFadeOpacity(layer, 1, 0, seconds > 0 ? seconds : 0, FRAME_FADE_DESTROY);
}

void CCinematic::OnSize(const FrameMsgSize & msg) {
    constexpr f32 TEXT_WIDTH_FRACTION = 0.8f;
    const Coord2f size = msg.size;
    const f32 barHeight = GetBarHeight();
    if (Child(CHILD_BAR_BOTTOM)) FrameSetRect(Child(CHILD_BAR_BOTTOM), {0, 0}, {size.x, barHeight});
    if (Child(CHILD_BAR_TOP))
        FrameSetRect(Child(CHILD_BAR_TOP), {0, size.y - barHeight}, {size.x, barHeight});
    if (const FrameId skip = Child(CHILD_SKIP)) {
        const Coord2f childSize = FrameCalcSize(skip, {size.x, barHeight});
        FrameSetRect(skip, {size.x - childSize.x, 0}, childSize);
    }
    const auto placeCentred = [&](u32 code, f32 width, f32 centreY) {
        const FrameId text = Child(code);
        if (!text) return;
        const Coord2f childSize = FrameCalcSize(text, {width, barHeight});
        FrameSetRect(text, {(size.x - childSize.x) / 2, centreY - childSize.y / 2}, childSize);
    };
    placeCentred(CHILD_VOTES, size.x, size.y - barHeight / 2);
    placeCentred(CHILD_TEXT, TEXT_WIDTH_FRACTION * size.x, barHeight / 2);
}

}  // namespace

void HudCinematicProc(const FrameMsg & msg) { UiCtlInstanceProc<CCinematic>(msg); }
