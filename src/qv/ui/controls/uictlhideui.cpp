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

// What a player does. The switch hears of it before any frame, so that he sees what he clicks on.
static constexpr u32 INPUTS[] = {EVENT_KEY_DOWN, EVENT_MOUSE_DOWN, EVENT_MOUSE_MOVE};

namespace {

class CHideUi final : public UiCtlInstance {
public:
    static void OnClass(FrameMsgClassQuery & query) {
        *query.styles |= CTLBTN_STYLE_TOGGLE;
        query.baseProc = UiCtlBtnProc;
    }
    void Arm(bool isArmed);

private:
    void OnCreate(FrameParam) override;
    void OnDestroy() override;
    void OnTimer(const FrameMsgTimer & timer) override;
    void OnTime(const FrameMsgTime & time) override;
    void OnNotifyParent(FrameMsgNotify & msg) override;

    void Rest();  // the player does something: it counts from the start, in a moment
    void Hide(bool isHidden);
    void ShowCaption();
    static void OnInput(const EventHdr *, const void *) {
        if (VERIFY(s_instance)) s_instance->Rest();
    }

    static constexpr u32 TIMER_REST = 1;
    static constexpr f32 MOMENT = 1, SECONDS = 10;

    static inline CHideUi * s_instance;

    f32 m_left = 0;  // seconds until it hides; 0: it does not count
    bool m_isArmed = false;
    bool m_isHidden = false;
};

}  // namespace

void UiCtlHideUiProc(const FrameMsg & msg) { UiCtlInstanceProc<CHideUi>(msg); }
void UiCtlHideUiArm(FrameId btn, bool isArmed) {
    CtlBtnSetChecked(btn, isArmed);
    CtlCall(btn, &CHideUi::Arm, isArmed);
}

void CHideUi::OnCreate(FrameParam) {
    if (s_instance) FrameDestroy(s_instance->Id());
    s_instance = this;
    ShowCaption();
}

void CHideUi::OnDestroy() {
    Arm(false);
    if (VERIFY(s_instance == this)) s_instance = nullptr;
}

void CHideUi::OnNotifyParent(FrameMsgNotify & msg) {
    if (const auto * box = msg.notify.As<BtnChecked>()) Arm(box->isChecked);
}

void CHideUi::Arm(bool isArmed) {
    if (std::exchange(m_isArmed, isArmed) == isArmed) return;
    for (const u32 input : INPUTS)
        if (isArmed)
            EventSetHandler(input, OnInput, 1);
        else
            EventRemoveHandler(input, OnInput);
    if (isArmed) return FrameSetTimer(Id(), TIMER_REST, MOMENT);
    FrameKillTimer(Id(), TIMER_REST);
    Hide(false);
    if (std::exchange(m_left, 0.0f)) ShowCaption();
}

void CHideUi::Rest() {
    if (std::exchange(m_left, 0.0f)) ShowCaption();
    Hide(false);
    FrameSetTimer(Id(), TIMER_REST, MOMENT);
}

void CHideUi::Hide(bool isHidden) {
    if (std::exchange(m_isHidden, isHidden) == isHidden) return;
    FrameShowUi(!isHidden);
    FrameShowCursor(!isHidden);
}

void CHideUi::OnTimer(const FrameMsgTimer & timer) {
    if (timer.code != TIMER_REST || !CtlBtnIsChecked(Id())) return;
    m_left = SECONDS;
    ShowCaption();
    FrameSubscribe<FrameMsgTime>(Id());
}

void CHideUi::OnTime(const FrameMsgTime & time) {
    if (m_left <= 0) return;
    const f32 before = std::ceil(m_left);
    m_left = std::max(0.0f, m_left - time.seconds);
    if (std::ceil(m_left) != before) ShowCaption();
    if (m_left == 0) Hide(true);
}

void CHideUi::ShowCaption() {
    const CodedChar * caption = TextEncode(TEXT_HIDE_INTERFACE);
    if (m_left > 0) {
        const u32 left = static_cast<u32>(std::ceil(m_left));
        char16_t minutes[12], seconds[12];
        StrPrintf(minutes, ArrayLength(minutes), u"%02u", left / 60);
        StrPrintf(seconds, ArrayLength(seconds), u"%02u", left % 60);
        caption = TextConcat(TextAppend(caption, TEXT_PLAIN, {{TEXT_STR1, u" "}}),
                             TextEncode(TEXT_CLOCK, {{TEXT_STR1, minutes}, {TEXT_STR2, seconds}}));
    }
    CtlBtnSetCodedText(Id(), caption);
}
