/*
 * Hides the interface in two stages while the box is checked. Each input event restarts a timer of
 * one second; when it expires, a countdown of ten seconds begins, and at its end the interface and
 * the cursor disappear. Input at any stage cancels the countdown and shows everything again. The
 * event handlers are static and find the object through s_instance, so they may be registered only
 * while it is set.
 */
#include "qv/ui/controls/uictlhideui.h"
#include "base/rtl/str.h"
#include "engine/event/event.h"
#include "qv/ui/controls/uictlbtn.h"
#include "qv/ui/controls/uictlinstance.h"
#include <algorithm>
#include <cmath>
#include <utility>

constexpr TextId TEXT_HIDE_INTERFACE{50513};
constexpr TextId TEXT_CLOCK{1130};  // minutes, seconds

// Handled before any frame receives them, so that the interface is visible again when the player clicks on it.
static constexpr u32 INPUT_EVENTS[] = {EVENT_KEY_DOWN, EVENT_MOUSE_DOWN, EVENT_MOUSE_MOVE};

namespace {

class CHideUi final : public UiCtlInstance {
public:
    static void OnClass(FrameMsgClassQuery & query) {
        *query.styles |= CTLBTN_STYLE_TOGGLE;
        query.baseProc = UiCtlBtnProc;
    }
    void SetAutoHide(bool isAutoHiding);

private:
    void OnCreate(FrameParam) override;
    void OnDestroy() override;
    void OnTimer(const FrameMsgTimer & timer) override;
    void OnTime(const FrameMsgTime & time) override;
    void OnNotifyParent(FrameMsgNotify & msg) override;

    void ShowUiAndRestartIdleTimer();  // on any input
    void SetUiHidden(bool isHidden);
    void UpdateCaption();
    static void OnInput(const EventHdr *, const void *) {
        if (VERIFY(s_instance)) s_instance->ShowUiAndRestartIdleTimer();
    }

    static constexpr u32 TIMER_IDLE = 1;
    static constexpr f32 IDLE_SECONDS = 1, COUNTDOWN_SECONDS = 10;

    static inline CHideUi * s_instance;

    f32 m_countdownSeconds = 0;  // until the interface is hidden; 0: no countdown
    bool m_isAutoHiding = false;
    bool m_isHidden = false;
};

}  // namespace

void UiCtlHideUiProc(const FrameMsg & msg) { UiCtlInstanceProc<CHideUi>(msg); }
void UiCtlHideUiSetActive(FrameId btn, bool isActive) {
    // Sets the box and the behaviour separately. If the box also reports the change, the second
    // call of SetAutoHide does nothing, because the state is already the same.
    CtlBtnSetChecked(btn, isActive);
    CtlCall(btn, &CHideUi::SetAutoHide, isActive);
}

void CHideUi::OnCreate(FrameParam) {
    // The previous box has to go before s_instance changes: its OnDestroy expects to find itself
    // there, and then clears the pointer.
    if (s_instance) FrameDestroy(s_instance->Id());
    s_instance = this;
    UpdateCaption();
}

void CHideUi::OnDestroy() {
    // Comes first, because it removes the input handlers that use s_instance. It also brings back
    // a hidden interface, which nothing else would do once the box is gone.
    SetAutoHide(false);
    if (VERIFY(s_instance == this)) s_instance = nullptr;
}

void CHideUi::OnNotifyParent(FrameMsgNotify & msg) {
    if (const auto * box = msg.notify.As<BtnChecked>()) SetAutoHide(box->isChecked);
}

void CHideUi::SetAutoHide(bool isAutoHiding) {
    constexpr i32 PRIORITY_BEFORE_FRAMES = 1;
    // An unchanged state ends here, so that the handlers are registered and removed in pairs.
    if (std::exchange(m_isAutoHiding, isAutoHiding) == isAutoHiding) return;
    for (const u32 event : INPUT_EVENTS)
        if (isAutoHiding)
            EventSetHandler(event, OnInput, PRIORITY_BEFORE_FRAMES);
        else
            EventRemoveHandler(event, OnInput);
    if (isAutoHiding) return FrameSetTimer(Id(), TIMER_IDLE, IDLE_SECONDS);
    FrameKillTimer(Id(), TIMER_IDLE);
    SetUiHidden(false);
    // A value other than 0 means that the caption still shows the clock.
    if (std::exchange(m_countdownSeconds, 0.0f)) UpdateCaption();
}

void CHideUi::ShowUiAndRestartIdleTimer() {
    // Runs on every mouse move, so the caption is rebuilt only if a countdown was in progress.
    if (std::exchange(m_countdownSeconds, 0.0f)) UpdateCaption();
    SetUiHidden(false);
    FrameSetTimer(Id(), TIMER_IDLE, IDLE_SECONDS);
}

void CHideUi::SetUiHidden(bool isHidden) {
    // Passes on only real changes, so that each hiding is matched by one showing.
    if (std::exchange(m_isHidden, isHidden) == isHidden) return;
    FrameShowUi(!isHidden);
    FrameShowCursor(!isHidden);
}

void CHideUi::OnTimer(const FrameMsgTimer & timer) {
    if (timer.code != TIMER_IDLE || !CtlBtnIsChecked(Id())) return;
    m_countdownSeconds = COUNTDOWN_SECONDS;
    UpdateCaption();
    FrameSubscribe<FrameMsgTime>(Id());
}

void CHideUi::OnTime(const FrameMsgTime & time) {
    // The subscription to the time stays after a countdown has ended or was cancelled, so most of
    // these messages have nothing to do.
    if (m_countdownSeconds <= 0) return;
    const f32 previousSeconds = std::ceil(m_countdownSeconds);
    m_countdownSeconds = std::max(0.0f, m_countdownSeconds - time.seconds);
    // The caption shows whole seconds and changes only with them: from 9.3 to 9.1 both round up to
    // 10 and nothing happens, from 9.1 to 8.9 the 10 becomes a 9.
    if (std::ceil(m_countdownSeconds) != previousSeconds) UpdateCaption();
    // The comparison is exact because std::max above stops the countdown at 0.
    if (m_countdownSeconds == 0) SetUiHidden(true);
}

void CHideUi::UpdateCaption() {
    const CodedChar * caption = TextEncode(TEXT_HIDE_INTERFACE);
    if (m_countdownSeconds > 0) {
        // Rounded up like in OnTime, so the countdown starts with 00 and 10, and 00 and 01 stay
        // until it ends.
        const u32 remainingSeconds = static_cast<u32>(std::ceil(m_countdownSeconds));
        char16_t minutes[12], seconds[12];
        StrPrintf(minutes, ArrayLength(minutes), u"%02u", remainingSeconds / 60);
        StrPrintf(seconds, ArrayLength(seconds), u"%02u", remainingSeconds % 60);
        caption = TextConcat(TextAppend(caption, TEXT_PLAIN, {{TEXT_STR1, u" "}}),
                             TextEncode(TEXT_CLOCK, {{TEXT_STR1, minutes}, {TEXT_STR2, seconds}}));
    }
    CtlBtnSetCodedText(Id(), caption);
}
