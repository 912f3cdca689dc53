/*
 * Shows a text once its turn has come and its display time is known, in whichever order that
 * happens: OnStart and OnDecoded each check for the other's half, and the later one calls
 * StartDisplay.
 */
#include "qv/ui/game/controls/gmqueuedtext.h"
#include "qv/ui/game/view/gmcontext.h"
#include "qv/ui/shared/uiframequeue.h"
#include <algorithm>

static constexpr f32 FADE_SECONDS = 1;
static constexpr u32 TIMER_END = 0;

void GmQueuedText::OnCreate(FrameParam) {
    FrameSetOpacity(Id(), 0);
    Handle<UiFrameQueueMsgStart>(&GmQueuedText::OnStart);
    Handle<UiFrameQueueMsgDismiss>(&GmQueuedText::OnDismiss);
}

void GmQueuedText::OnTimer(const FrameMsgTimer &) {
    FadeOut();
    Notify(QueueLeave{.staysShown = true});
}

void GmQueuedText::OnDecoded(const char16_t * text) {
    // A duration that is already set wins, so decoding again doesn't restart the display.
    if (m_displaySeconds > 0) return;
    m_displaySeconds = std::max(GmTextDisplaySeconds(text), m_minSeconds);
    QueueItemActiveQuery query;
    Notify(query);
    if (query.isActive) StartDisplay();
}

void GmQueuedText::OnStart() {
    if (m_displaySeconds > 0)
        StartDisplay();
    else if (!m_hasText)  // would never be shown
        FrameDestroy(Id());
}

void GmQueuedText::OnDismiss(UiFrameQueueMsgDismiss & msg) {
    msg.isHidden = false;
    FadeOut();
}

void GmQueuedText::StartDisplay() {
    // The fade-in is added to the reading time: 5 seconds of reading pass 6 to OnShown.
    FrameFadeOpacity(Id(), 0, 1, FADE_SECONDS);
    // OnShown may change the display time.
    const f32 seconds = OnShown(m_displaySeconds + FADE_SECONDS);
    if (!IsDestroyed()) FrameSetTimer(Id(), TIMER_END, seconds);
}

void GmQueuedText::FadeOut() {
    // If dismissed early, the timer would otherwise still fire and start the fade again.
    FrameKillTimer(Id(), TIMER_END);
    FrameFadeOpacity(Id(), 1, 0, FADE_SECONDS, FRAME_FADE_DESTROY);
}
