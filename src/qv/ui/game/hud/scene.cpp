// What lies over the picture while a scene runs: black bars, what is said, titles, a colour that it fades from and to, and
// the button by which the players may skip it.
#include "engine/controls/ctltext.h"
#include "engine/controls/view/ctltextml.h"
#include "engine/gr/fnt/grfont.h"
#include "qv/cinematic/cicli.h"
#include "qv/const/consttext.h"
#include "qv/mission/mscli.h"
#include "qv/ui/controls/uictlbtn.h"
#include "qv/ui/controls/uictlinstance.h"
#include "qv/ui/game/hud/gmlabel.h"
#include "qv/ui/game/hud/gmscene.h"
#include "qv/ui/game/hud/hudparts.h"
#include <algorithm>
#include <cmath>

// Returns the height of one bar. Both bars together take what the screen has beyond the film's
// shape, but at least an eighth and at most half of its height. A screen of 1600 x 960 has 960 -
// 1600 / 1.85 = 95 to spare, which is less than 960 / 8 = 120, so each bar is 60 high. One of 1280
// x 1024 has 332 to spare, and each bar is 166 high.
static f32 BarThickness() {
    constexpr f32 SHAPE = 1.85f;  // of films: as wide as high
    const Coord2f screen = FrameGetGeometry(FRAME_ROOT).size;
    return std::max(std::min(screen.y - screen.x / SHAPE, screen.y / 2), screen.y / 8) / 2;
}

Rect2f CinematicBarMargins() { return {0, BarThickness(), 0, BarThickness()}; }

namespace {

// A plane of one colour, createParam: u32 *, ARGB.
void ColorProc(const FrameMsg & msg) {
    // The colour is copied into the frame's param word, so the pointer given at creation need not
    // stay valid. ShowColor relies on this and passes the address of its own argument. Without a
    // parameter the colour is 0, which has no opacity.
    switch (msg.id) {
    case FrameMsgCreate::ID:
        *msg.param = msg.Data<FrameMsgCreate>().param.Or(0u);
        FrameIgnoreMouse(msg.frame);
        break;
    case FrameMsgDraw::ID:
        if (msg.Data<FrameMsgDraw>().Has(FRAME_LAYER_BACKGROUND))
            FrameContentAddColor(msg.frame, msg.Data<FrameMsgDraw>().client, static_cast<u32>(*msg.param),
                                 FRAME_LAYER_BACKGROUND);
        break;
    }
    FrameCallBaseProc(msg);
}

constexpr u32 BLACK = 0xFF000000, WHITE = 0xFFFFFFFF;
// Set by the creator if the screen has to be black from the start, before CinematicBegan arrives.
constexpr u32 STYLE_STARTS_BLACK = FRAME_STYLE_EX;

// Has no fields: its state is which children exist. The events create and destroy them, and OnSize
// places the bars, the button, the votes and the spoken text.
class CScene final : public UiCtlInstance {
    enum : u32 {
        CHILD_SKIP,
        CHILD_BAR_BOTTOM,
        CHILD_BAR_TOP,
        CHILD_COLOR,
        CHILD_TITLE,
        CHILD_VOTES,
        CHILD_TEXT,
    };

    void OnCreate(FrameParam) override;
    void OnMeasure(FrameMsgMeasure & measure) override { measure.size = measure.limit; }
    void OnSize(const FrameMsgSize & layout) override;
    // The only timer here is number 0, which OnSpoken sets to end the spoken text.
    void OnTimer(const FrameMsgTimer &) override { DestroyChild(CHILD_TEXT); }
    void OnKeyDown(const FrameMsgKeyDown & key) override;

    void OnBegan();
    void OnEnded();
    void OnSpoken(const CinematicText & text);
    void OnTitle(const CinematicTitle & title) {
        constexpr f32 MS = 1000;
        ShowTitle(title.title, title.subtitle, static_cast<f32>(title.ms) / MS);
    }
    void OnBars(const CinematicBars & bars) { ShowBars(bars.isOn); }
    void OnVotes(const CinematicSkipVotes & votes);
    void OnSkipAsked() {
        if (Child(CHILD_SKIP)) FrameEnable(Child(CHILD_SKIP), false);
    }
    void OnFadeIn(const CinematicFadeIn & fade) { FadeColorAway(fade.seconds); }
    void OnFadeOut(const CinematicFadeOut & fade) { ShowColor(fade.color, fade.seconds); }
    void OnSkip() {
        // Disabled before the request is sent, so a second click does not ask again. The button
        // stays so until OnEnded destroys it, because OnBegan keeps a button that exists.
        FrameEnable(Child(CHILD_SKIP), false);
        CinematicCliRequestSkip();
    }
    void RegisterKeys();

    void ShowTitle(const CodedChar * title, const CodedChar * subtitle, f32 seconds);
    void ShowBars(bool isOn);
    void ShowColor(u32 color, f32 seconds);
    void FadeColorAway(f32 seconds);
};

constexpr u32 KEY_BARS = 66;  // developers', with Ctrl and Shift

void CScene::OnCreate(FrameParam) {
    FrameIgnoreMouse(Id());
    HandleChild(CHILD_SKIP, &CScene::OnSkip);
    Listen<CinematicBegan>(&CScene::OnBegan);
    Listen<CinematicEnded>(&CScene::OnEnded);
    Listen<CinematicText>(&CScene::OnSpoken);
    Listen<CinematicTitle>(&CScene::OnTitle);
    Listen<CinematicBars>(&CScene::OnBars);
    Listen<CinematicSkipVotes>(&CScene::OnVotes);
    Listen<CinematicSkipRequested>(&CScene::OnSkipAsked);
    Listen<CinematicFadeIn>(&CScene::OnFadeIn);
    Listen<CinematicFadeOut>(&CScene::OnFadeOut);
    Listen<PlayerFlagsChanged>(&CScene::RegisterKeys);
    RegisterKeys();
    // With 0 seconds the layer is there at once, without a fade.
    if (FrameTestStyles(Id(), STYLE_STARTS_BLACK)) ShowColor(BLACK, 0);
}

void CScene::RegisterKeys() {
    // Runs again whenever the player's flags change. Old keys are removed first, so that none is
    // registered twice and a player who is no longer a developer loses the key.
    FrameUnregisterKeys(Id());
    if (MissionCliIsDeveloper())
        FrameRegisterKey(Id(), KEY_BARS, FRAME_KEY_PRIORITY | FRAME_KEY_CTRL | FRAME_KEY_SHIFT);
}

void CScene::OnKeyDown(const FrameMsgKeyDown & key) {
    // The bottom bar stands for both, since ShowBars creates and destroys them together.
    if (key.key.key == KEY_BARS) ShowBars(!Child(CHILD_BAR_BOTTOM));
}

// --- it begins and ends

void CScene::OnBegan() {
    constexpr TextId TEXT_SKIP{755}, TEXT_TITLE{47340}, TEXT_SUBTITLE{47341};
    // Seconds, about 83 minutes. The opening title is meant to stay until OnEnded removes it.
    constexpr f32 TO_ITS_END = 5000;
    constexpr i32 OVER_BARS = 2;
    // A second start without an end between finds the children in place and does not create them
    // twice.
    if (!Child(CHILD_SKIP)) {
        const FrameId skip = FrameCreate(
            Id(), CTLBTN_STYLE_PLAIN | CTLBTN_STYLE_CANCEL | CTLBTN_STYLE_WIDER | FRAME_STYLE_RELAYOUT_PARENT,
            CHILD_SKIP, UiCtlBtnProc, TextEncode(TEXT_SKIP), u"BtnSkip");
        FrameSetDepth(skip, OVER_BARS);
    }
    // Hidden at first. OnVotes shows it when there is at least one vote.
    if (!Child(CHILD_VOTES))
        FrameSetDepth(
            FrameCreate(Id(), FRAME_STYLE_RELAYOUT_PARENT | FRAME_STYLE_HIDDEN, CHILD_VOTES, CtlTextProc),
            OVER_BARS);
    ShowBars(true);
    ShowColor(BLACK, 0);
    ShowTitle(TextEncode(TEXT_TITLE), TextEncode(TEXT_SUBTITLE), TO_ITS_END);
}

void CScene::OnEnded() {
    constexpr f32 SECONDS = 0.5f;
    FrameKillTimer(Id(), 0);
    for (const u32 code : {CHILD_SKIP, CHILD_VOTES, CHILD_TEXT}) DestroyChild(code);
    while (LiveChild(CHILD_TITLE)) DestroyChild(CHILD_TITLE);  // the one before may still fade away
    ShowBars(false);
    FadeColorAway(SECONDS);
}

// --- what is said

void CScene::OnSpoken(const CinematicText & text) {
    constexpr i32 OVER_BARS = 2;
    constexpr f32 MS = 1000;
    // The old text goes together with its timer. If the timer kept running, it would remove the
    // new text too early. An event without text only clears the old one.
    DestroyChild(CHILD_TEXT);
    FrameKillTimer(Id(), 0);
    if (!text.text) return;
    const FrameId words = FrameCreate(Id(), FRAME_STYLE_RELAYOUT_PARENT, CHILD_TEXT, CtlTextMlProc);
    FrameSetTextStyle(words, CONST_STYLE_CINEMATIC);
    CtlTextMlSetTextFlags(words, GR_FONT_SHADOW);
    CtlTextMlSetCodedText(words, text.text);
    FrameSetDepth(words, OVER_BARS);
    FrameSetTimer(Id(), 0, static_cast<f32>(text.ms) / MS);
}

void CScene::ShowTitle(const CodedChar * title, const CodedChar * subtitle, f32 seconds) {
    // Depth 0 puts the title above the colour layer at -1 and below the bars at 1 and the texts at
    // 2.
    if (const FrameId label = LabelShow(Id(), CHILD_TITLE, {title, subtitle, false, seconds, WHITE}))
        FrameSetDepth(label, 0);
}

void CScene::OnVotes(const CinematicSkipVotes & votes) {
    constexpr TextId TEXT_VOTES{756};
    const FrameId text = Child(CHILD_VOTES);
    // Votes that arrive before the scene begins or after it ends have no child to show them, and
    // are ignored.
    if (!text) return;
    CtlTextSetCodedText(text, TextEncode(TEXT_VOTES, {{TEXT_NUM1, votes.count}, {TEXT_NUM2, votes.total}}));
    FrameShow(text, votes.count != 0);
}

// --- bars and colours

void CScene::ShowBars(bool isOn) {
    // Can be called repeatedly: bars that exist are kept when they are turned on again.
    for (const u32 code : {CHILD_BAR_BOTTOM, CHILD_BAR_TOP}) {
        if (!isOn) DestroyChild(code);
        if (isOn && !Child(code))
            FrameSetDepth(FrameCreate(Id(), FRAME_STYLE_RELAYOUT_PARENT, code, ColorProc, &BLACK), 1);
    }
}

void CScene::ShowColor(u32 color, f32 seconds) {
    constexpr i32 BELOW_ALL = -1;
    // Read before the old layer is destroyed, as its opacity is lost with it.
    const f32 previous = Child(CHILD_COLOR) ? FrameGetOpacity(Child(CHILD_COLOR)) : 0;
    DestroyChild(CHILD_COLOR);
    const FrameId layer = FrameCreate(Id(), FRAME_STYLE_FILL_PARENT, CHILD_COLOR, ColorProc, &color);
    if (!layer) return;
    FrameSetDepth(layer, BELOW_ALL);
    // Zero or negative seconds mean no fade, and the layer stays as it was created.
    if (!(seconds > 0)) return;
    FrameSetOpacity(layer, previous);  // where the one before stands, the picture does not shine through
    FrameFadeOpacity(layer, 0, 1, seconds);
}

void CScene::FadeColorAway(f32 seconds) {
    const FrameId layer = Child(CHILD_COLOR);
    // The style destroys the layer at the end of the fade. Negative times become 0, and without a
    // layer there is nothing to do.
    if (layer) FrameFadeOpacity(layer, 1, 0, seconds > 0 ? seconds : 0, FRAME_FADE_DESTROY);
}

void CScene::OnSize(const FrameMsgSize & layout) {
    constexpr f32 TEXT_SHARE = 0.8f;
    const Coord2f size = layout.size;
    const f32 bar = BarThickness();
    // y counts upwards, so the bottom bar starts at 0 and the top one at the height less the bar.
    if (Child(CHILD_BAR_BOTTOM)) FrameSetRect(Child(CHILD_BAR_BOTTOM), {0, 0}, {size.x, bar});
    if (Child(CHILD_BAR_TOP)) FrameSetRect(Child(CHILD_BAR_TOP), {0, size.y - bar}, {size.x, bar});
    if (const FrameId skip = Child(CHILD_SKIP)) {
        // The button is measured with the bar's height as its limit, and stands in the right
        // corner of the bottom bar.
        const Coord2f wanted = FrameCalcSize(skip, {size.x, bar});
        FrameSetRect(skip, {size.x - wanted.x, 0}, wanted);
    }
    // Centres a text across the screen and around the height `middle`. In a scene of 1600 x 960
    // the bars are 60 high. A spoken text of 400 x 40 is then placed at x = 600 and y = 30 - 20 =
    // 10, and votes of the same size at y = 930 - 20 = 910.
    const auto centre = [&](u32 code, f32 width, f32 middle) {
        const FrameId text = Child(code);
        if (!text) return;
        const Coord2f wanted = FrameCalcSize(text, {width, bar});
        FrameSetRect(text, {(size.x - wanted.x) / 2, middle - wanted.y / 2}, wanted);
    };
    centre(CHILD_VOTES, size.x, size.y - bar / 2);
    centre(CHILD_TEXT, TEXT_SHARE * size.x, bar / 2);
}

}  // namespace

void HudCinematicProc(const FrameMsg & msg) { UiCtlInstanceProc<CScene>(msg); }
