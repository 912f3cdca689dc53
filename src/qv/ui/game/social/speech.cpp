// Speech of an NPC without a dialogue: portrait, name and text, for as long as it takes to read.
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
#include "qv/ui/game/controls/gmdocklayout.h"
#include "qv/ui/game/hero/gmoutfit.h"
#include "qv/ui/game/social/socialwindows.h"
#include "qv/ui/game/view/gmcontext.h"
#include "qv/ui/shared/uiframequeue.h"
#include "qv/ui/uiapi.h"
#include <algorithm>
#include <tuple>

namespace {

constexpr f32 FADE_SECONDS = 1;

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
        CHILD_PORTRAIT,
    };
    static constexpr u32 TIMER_HIDE = 0;
    static constexpr f32 MIN_DISPLAY_SECONDS = 4;  // if another speech is waiting

    void OnCreate(FrameParam param) override;
    void CreatePortrait();
    void OnTextDecoded();
    void OnQueueStart();
    void OnDismiss(UiFrameQueueMsgDismiss & msg) {
        msg.isHidden = false;
        FadeOut();
    }
    void OnNextWaiting();
    void OnTimer(const FrameMsgTimer &) override {
        FadeOut();
        Notify(QueueLeave{.staysShown = true});
    }
    void OnMouseDown(const FrameMsgMouseDown & mouse) override {
        if (mouse.isDoubleClick && mouse.button == FRAME_BUTTON_LEFT) FrameDestroy(Id());
    }
    void OnTime(const FrameMsgTime &) override {
        if (const FrameId portrait = Child(CHILD_PORTRAIT)) GmDollSetAlpha(portrait, FrameGetOpacity(Id()));
    }
    void FadeOut() {
        FrameKillTimer(Id(), TIMER_HIDE);
        FrameFadeOpacity(Id(), 1, 0, FADE_SECONDS, FRAME_FADE_DESTROY);
    }
    template <class Query>
    Query SendQuery() {
        Query query;
        Notify(query);
        return query;
    }

    void OnLayout(GmDockLayout & layout) override {
        constexpr Coord2f PORTRAIT_SIZE = {70, 70};
        constexpr f32 SPACING = 4;
        const bool isPortraitRight = FrameTestStyles(Id(), SPEECH_PORTRAIT_RIGHT) != 0;
        if (const FrameId portrait = Child(CHILD_PORTRAIT)) {
            layout.Add(portrait, isPortraitRight ? GM_DOCK_RIGHT_TOP : GM_DOCK_LEFT_TOP, PORTRAIT_SIZE);
            layout.AddSpace(SPACING, isPortraitRight ? FRAME_MARGIN_RIGHT : FRAME_MARGIN_LEFT);
        }
        layout.Add(Child(CHILD_NAME), GM_DOCK_TOP_ROW);
        layout.AddSpace(FrameGetFontHeight(Id()), FRAME_MARGIN_TOP);
        layout.Add(Child(CHILD_TEXT), GM_DOCK_TOP_ROW);
    }

    u32 m_agent = 0;
    f32 m_displaySeconds = 0;  // 0: unknown until the text is decoded
    u32 m_shownSinceMs = 0;
    bool m_isShown = false;
};

void CSpeech::OnCreate(FrameParam param) {
    constexpr f32 MS_PER_SECOND = 1000;
    if (!VERIFY(param.Is<AgentSpoke>())) return;
    const auto & spoke = *param.As<AgentSpoke>();
    m_agent = spoke.agent;
    m_displaySeconds = static_cast<f32>(spoke.displayMs) / MS_PER_SECOND;
    FrameSetOpacity(Id(), 0);
    HandleChild<TextDecoded>(CHILD_TEXT, &CSpeech::OnTextDecoded);
    Handle<UiFrameQueueMsgStart>(&CSpeech::OnQueueStart);
    Handle<UiFrameQueueMsgDismiss>(&CSpeech::OnDismiss);
    Handle<UiFrameQueueMsgNextWaiting>(&CSpeech::OnNextWaiting);
    for (const auto & [code, style, text] : {std::tuple{CHILD_NAME, CONST_STYLE_HEADER_2, spoke.speaker},
                                             std::tuple{CHILD_TEXT, CONST_STYLE_HEADER_1, spoke.text}}) {
        const FrameId textFrame = FrameCreate(Id(), FRAME_STYLE_SIZED, code, CtlTextMlProc);
        FrameSetTextStyle(textFrame, style);
        FrameIgnoreMouse(textFrame);
        CtlTextMlSetCodedText(textFrame, text);
        if (IsDestroyed()) return;
    }
    CreatePortrait();
}

// Copies the agent's model from the world. Agents that are out of sight have no portrait.
void CSpeech::CreatePortrait() {
    if (Child(CHILD_PORTRAIT)) return;
    HModel modelCopy = nullptr;
    HComposite compositeCopy = nullptr;
    AvCharGetDollModels(m_agent, &modelCopy, &compositeCopy);
    const HandleOwner<HModel> model(modelCopy);
    const HandleOwner<HComposite> composite(compositeCopy);
    if (!composite) return;
    const FrameId portrait = FrameCreate(Id(), FRAME_STYLE_NONE, CHILD_PORTRAIT, GmDollProc);
    FrameSubclass(portrait, UiCtlPanelSkinProc, UI_PANEL_RIM);
    GmDollSetCamera(portrait, DOLL_FIXED, DOLL_VIEW_BODY);
    FrameIgnoreMouse(portrait);
    if (const CharModelOverride * const disguise = CharCliAgentGetModelOverride(m_agent)) {
        GmDollSetAppearance(portrait, disguise->appearance);
        GmOutfitSetDisguise(portrait, *disguise);
    } else {
        GmDollSetComposite(portrait, composite);
    }
    GmDollSetView(portrait, DOLL_VIEW_FITTED, DOLL_IMMEDIATE);
    GmDollSetAlpha(portrait, FrameGetOpacity(Id()));
    FrameSubscribe<FrameMsgTime>(Id());
}

void CSpeech::OnTextDecoded() {
    if (m_displaySeconds > 0) return;
    m_displaySeconds = GmTextDisplaySeconds(CtlTextMlGetDecodedText(Child(CHILD_TEXT)));
    if (SendQuery<QueueItemActiveQuery>().isActive) OnQueueStart();
}

void CSpeech::OnQueueStart() {
    constexpr u32 SPEECH_SOUND = 175322;
    if (m_displaySeconds <= 0 || std::exchange(m_isShown, true)) return;
    CreatePortrait();
    FrameFadeOpacity(Id(), 0, 1, FADE_SECONDS);
    const bool isNextWaiting = SendQuery<NextQueueItemWaitingQuery>().isWaiting;
    m_displaySeconds = isNextWaiting && m_displaySeconds > MIN_DISPLAY_SECONDS
                           ? MIN_DISPLAY_SECONDS
                           : m_displaySeconds + FADE_SECONDS;
    FrameSetTimer(Id(), TIMER_HIDE, m_displaySeconds);
    m_shownSinceMs = TimeGetMs();
    UiPlaySound(SPEECH_SOUND);
    const FrameId text = Child(CHILD_TEXT), name = Child(CHILD_NAME);
    FrameBroadcast(ChatAgentLine{.channel = CHAT_TEAM,
                                 .text = CtlTextMlGetCodedText(text),
                                 .sender = CtlTextMlGetCodedText(name),
                                 .agent = m_agent,
                                 .hasNoBubble = true});
}

// Another speech is waiting: reduce the time of this one to the minimum.
void CSpeech::OnNextWaiting() {
    constexpr f32 MS_PER_SECOND = 1000, MIN_TIMER_SECONDS = 0.01f;
    if (!m_isShown || m_displaySeconds <= MIN_DISPLAY_SECONDS) return;
    const f32 shownSeconds = static_cast<f32>(TimeGetMs() - m_shownSinceMs) / MS_PER_SECOND;
    m_displaySeconds = MIN_DISPLAY_SECONDS;
    FrameSetTimer(Id(), TIMER_HIDE, std::max(MIN_DISPLAY_SECONDS - shownSeconds, MIN_TIMER_SECONDS));
}

}  // namespace

void SpeechProc(const FrameMsg & msg) { UiCtlInstanceProc<CSpeech>(msg); }
