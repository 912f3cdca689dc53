/*
 * Turns a yes/no message box into one that answers itself. DlgTimeoutCreate subclasses the box and
 * starts the countdown, which then keeps itself going: a step with time left writes the text and
 * sets a timer, and that timer's tick leads to the next step.
 */
#include "qv/ui/dialog/dlgtimeout.h"
#include "qv/ui/controls/uictlinstance.h"
#include "qv/ui/uimessage.h"
#include <algorithm>
#include <cmath>

namespace {

class CTimeoutDialog : public UiCtlInstance {  // subclasses a message box
public:
    // A late tick skips seconds: code 10 with 2.6 seconds elapsed continues at 7. The cap at the
    // code keeps the unsigned subtraction from wrapping after a long stall.
    void OnTimer(const FrameMsgTimer & timer) override {
        // The timer's code is the number of seconds that remained when it was set.
        const u32 elapsedSeconds = std::min(static_cast<u32>(std::lround(timer.seconds)), timer.code);
        ContinueCountdown(timer.code - elapsedSeconds);
        SkipBaseProc();
    }
    void StartCountdown(const CodedChar * question, u32 seconds) {
        TextBufferSet(&m_question, question);
        ContinueCountdown(seconds);
    }

private:
    void ContinueCountdown(u32 remainingSeconds) {
        constexpr TextId TEXT_COUNTDOWN{1416};
        if (!remainingSeconds) {
            // A handler of DlgNo may destroy the box and this object with it, so only the local id
            // is used afterwards.
            const FrameId frame = Id();
            Notify(DlgNo{});
            if (FrameIsValid(frame)) FrameDestroy(frame);
            return;
        }
        DlgMsgSetText(Id(), TextEncode(TEXT_COUNTDOWN,
                                       {{TEXT_CODED1, m_question.Data()}, {TEXT_NUM1, remainingSeconds}}));
        constexpr f32 TICK_SECONDS = 1;
        FrameSetTimer(Id(), remainingSeconds, TICK_SECONDS);  // OnTimer reads the time from the timer's code
    }

    TextBuffer m_question;
};

}  // namespace

FrameId DlgTimeoutCreate(FrameId parent, u32 childCode, const CodedChar * question, u32 seconds) {
    const FrameId messageBox = UiMessageCreate(
        parent, childCode, DLGMSG_STYLE_YES | DLGMSG_STYLE_NO | DLGMSG_STYLE_QUESTION, question);
    if (!messageBox) return FRAME_NONE;
    // The subclass must be in place before CtlCall can reach StartCountdown.
    FrameSubclass(messageBox, UiCtlInstanceProc<CTimeoutDialog>);
    CtlCall(messageBox, &CTimeoutDialog::StartCountdown, question, seconds);
    return messageBox;
}
