// What somebody says by himself: his face, his name and the words, for as long as one reads them.
#include "base/rtl/owner.h"
#include "base/rtl/time.h"
#include "engine/controls/view/ctltextml.h"
#include "qv/agentview/avchar.h"
#include "qv/char/chcli.h"
#include "qv/char/chclidialog.h"
#include "qv/comm/comm.h"
#include "qv/const/consttext.h"
#include "qv/ui/controls/uictlinstance.h"
#include "qv/ui/controls/uictlpanel.h"
#include "qv/ui/controls/uictltip.h"
#include "qv/ui/game/controls/gmplace.h"
#include "qv/ui/game/hero/gmdress.h"
#include "qv/ui/game/social/socialwindows.h"
#include "qv/ui/game/view/gmcontext.h"
#include "qv/ui/shared/uiframequeue.h"
#include "qv/ui/uiapi.h"
#include <algorithm>
#include <tuple>

namespace {

constexpr u32 SPEECH_RIGHT = FRAME_STYLE_EX;  // a style: the face is at the right
constexpr f32 FADE = 1;

class CSpeech final : public GmDockPanel {  // createParam: an AgentSpoke
public:
    static void OnClass(FrameMsgClassQuery & query) {
        query.baseProc = UiCtlTipProc;
        query.baseFlags = UI_TIP_CLOSE;
    }

private:
    enum ChildCode : u32 {
        CHILD_NAME,
        CHILD_TEXT,
        CHILD_FACE,
    };
    static constexpr f32 LEAST = 4;  // seconds, when others wait

    void OnCreate(FrameParam param) override;
    void CreateFace();
    void OnDecoded();
    void OnStart();
    void OnDismiss(UiFrameQueueMsgDismiss & msg) {
        msg.isHidden = false;
        FadeAway();
    }
    void OnBehind();
    void OnTimer(const FrameMsgTimer &) override {
        FadeAway();
        Notify(QueueLeave{.staysShown = true});
    }
    void OnMouseDown(const FrameMsgMouseDown & mouse) override {
        if (mouse.isDouble && mouse.button == FRAME_BUTTON_LEFT) FrameDestroy(Id());
    }
    void OnTime(const FrameMsgTime &) override {
        if (const FrameId face = Child(CHILD_FACE)) GmDollSetAlpha(face, FrameGetOpacity(Id()));
    }
    void FadeAway() {
        FrameKillTimer(Id(), 0);
        FrameFadeOpacity(Id(), 1, 0, FADE, FRAME_FADE_DESTROY);
    }
    template <class Question>
    Question Ask() {
        Question question;
        Notify(question);
        return question;
    }

    void Place(GmDockLayout & place) override {
        constexpr Coord2f FACE = {70, 70};
        constexpr f32 BETWEEN = 4;
        const bool isRight = FrameTestStyles(Id(), SPEECH_RIGHT) != 0;
        if (const FrameId face = Child(CHILD_FACE)) {
            place.Add(face, isRight ? GM_DOCK_RIGHT_TOP : GM_DOCK_LEFT_TOP, FACE);
            place.AddSpace(BETWEEN, isRight ? FRAME_MARGIN_RIGHT : FRAME_MARGIN_LEFT);
        }
        place.Add(Child(CHILD_NAME), GM_DOCK_TOP_ROW);
        place.AddSpace(FrameGetFontHeight(Id()), FRAME_MARGIN_TOP);
        place.Add(Child(CHILD_TEXT), GM_DOCK_TOP_ROW);
    }

    u32 m_agent = 0;
    f32 m_seconds = 0;  // 0: not known yet
    u32 m_sinceMs = 0;  // it is shown
    bool m_isShown = false;
};

void CSpeech::OnCreate(FrameParam param) {
    constexpr f32 MS = 1000;
    if (!VERIFY(param.Is<AgentSpoke>())) return;
    const auto & spoke = *param.As<AgentSpoke>();
    m_agent = spoke.agent;
    m_seconds = static_cast<f32>(spoke.ms) / MS;
    FrameSetOpacity(Id(), 0);
    HandleChild<TextDecoded>(CHILD_TEXT, &CSpeech::OnDecoded);
    Handle<UiFrameQueueMsgStart>(&CSpeech::OnStart);
    Handle<UiFrameQueueMsgDismiss>(&CSpeech::OnDismiss);
    Handle<UiFrameQueueMsgNextWaiting>(&CSpeech::OnBehind);
    for (const auto & [code, style, text] : {std::tuple{CHILD_NAME, CONST_STYLE_HEADER_2, spoke.speaker},
                                             std::tuple{CHILD_TEXT, CONST_STYLE_HEADER_1, spoke.text}}) {
        const FrameId made = FrameCreate(Id(), FRAME_STYLE_SIZED, code, CtlTextMlProc);
        FrameSetTextStyle(made, style);
        FrameIgnoreMouse(made);
        CtlTextMlSetCodedText(made, text);
        if (IsDestroyed()) return;
    }
    CreateFace();
}

// As he looks in the world. Whoever is far away has no face.
void CSpeech::CreateFace() {
    if (Child(CHILD_FACE)) return;
    HModel copy = nullptr;
    HComposite body = nullptr;
    AvCharGetDollModels(m_agent, &copy, &body);
    const HandleOwner<HModel> model(copy);
    const HandleOwner<HComposite> composite(body);
    if (!composite) return;
    const FrameId face = FrameCreate(Id(), DOLL_STYLE_RICH_BACKGROUND, CHILD_FACE, GmDollProc);
    FrameSubclass(face, UiCtlPanelSkinProc, UI_PANEL_RIM);
    GmDollSetCamera(face, false, false, DOLL_VIEW_BODY);
    FrameIgnoreMouse(face);
    if (const CharModelOverride * const disguise = CharCliAgentGetModelOverride(m_agent)) {
        GmDollSetAppearance(face, disguise->appearance);
        GmOutfitSetDisguise(face, *disguise);
    } else {
        GmDollSetComposite(face, composite);
    }
    GmDollSetView(face, DOLL_VIEW_FITTED, true);
    GmDollSetAlpha(face, FrameGetOpacity(Id()));
    FrameSubscribe<FrameMsgTime>(Id());
}

void CSpeech::OnDecoded() {
    if (m_seconds > 0) return;
    m_seconds = GmTextDisplaySeconds(CtlTextMlGetDecodedText(Child(CHILD_TEXT)));
    if (Ask<QueueIsActive>().isActive) OnStart();
}

void CSpeech::OnStart() {
    constexpr u32 SOUND = 175322;
    if (m_seconds <= 0 || std::exchange(m_isShown, true)) return;
    CreateFace();
    FrameFadeOpacity(Id(), 0, 1, FADE);
    const bool othersWait = Ask<QueueIsNextWaiting>().isWaiting;
    m_seconds = othersWait && m_seconds > LEAST ? LEAST : m_seconds + FADE;
    FrameSetTimer(Id(), 0, m_seconds);
    m_sinceMs = TimeGetMs();
    UiPlaySound(SOUND);
    const FrameId text = Child(CHILD_TEXT), name = Child(CHILD_NAME);
    FrameBroadcast(
        ChatAgentLine{CHAT_TEAM, CtlTextMlGetCodedText(text), CtlTextMlGetCodedText(name), m_agent, true});
}

// Another one waits: this one has had its time, or gets what is left of the least.
void CSpeech::OnBehind() {
    constexpr f32 SECOND_MS = 1000;
    if (!m_isShown || m_seconds <= LEAST) return;
    const f32 shown = static_cast<f32>(TimeGetMs() - m_sinceMs) / SECOND_MS;
    m_seconds = LEAST;
    FrameSetTimer(Id(), 0, std::max(LEAST - shown, 0.01f));
}

}  // namespace

void SpeechProc(const FrameMsg & msg) { UiCtlInstanceProc<CSpeech>(msg); }
