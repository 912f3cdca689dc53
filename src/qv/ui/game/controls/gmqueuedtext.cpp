#include "qv/ui/game/controls/gmqueuedtext.h"
#include "qv/ui/game/view/gmcontext.h"
#include "qv/ui/shared/uiframequeue.h"
#include <algorithm>

static constexpr f32 FADE = 1;

void GmQueuedText::OnCreate(FrameParam) {
    FrameSetOpacity(Id(), 0);
    Handle<UiFrameQueueMsgStart>(&GmQueuedText::OnStart);
    Handle<UiFrameQueueMsgDismiss>(&GmQueuedText::OnDismiss);
}

void GmQueuedText::OnTimer(const FrameMsgTimer &) {
    FadeAway();
    Notify(QueueLeave{.staysShown = true});
}

void GmQueuedText::OnDecoded(const char16_t * text) {
    if (m_seconds > 0) return;
    m_seconds = std::max(GmTextDisplaySeconds(text), m_minSeconds);
    QueueIsActive ask;
    Notify(ask);
    if (ask.isActive) Show();
}

void GmQueuedText::OnStart() {
    if (m_seconds > 0)
        Show();
    else if (!m_hasText)  // it would stay forever
        FrameDestroy(Id());
}

void GmQueuedText::OnDismiss(UiFrameQueueMsgDismiss & msg) {
    msg.isHidden = false;
    FadeAway();
}

void GmQueuedText::Show() {
    FrameFadeOpacity(Id(), 0, 1, FADE);
    const f32 seconds = OnShown(m_seconds + FADE);
    if (!IsDestroyed()) FrameSetTimer(Id(), 0, seconds);
}

void GmQueuedText::FadeAway() {
    FrameKillTimer(Id(), 0);
    FrameFadeOpacity(Id(), 1, 0, FADE, FRAME_FADE_DESTROY);
}
