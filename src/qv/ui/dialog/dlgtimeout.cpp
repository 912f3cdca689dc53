#include "qv/ui/dialog/dlgtimeout.h"
#include "qv/ui/controls/uictlinstance.h"
#include "qv/ui/uimessage.h"
#include <algorithm>
#include <cmath>

namespace {

class CTimeout : public UiCtlInstance {  // subclasses a message box
public:
    void OnTimer(const FrameMsgTimer & timer) override {
        const u32 elapsedSeconds = std::min(static_cast<u32>(std::lround(timer.seconds)), timer.code);
        ShowRemaining(timer.code - elapsedSeconds);
        SkipBase();
    }
    void Begin(const CodedChar * question, u32 seconds) {
        TextBufferSet(&m_question, question);
        ShowRemaining(seconds);
    }

private:
    void ShowRemaining(u32 seconds) {  // timer code: the remaining seconds
        constexpr TextId TEXT_COUNTDOWN{1416};
        if (!seconds) {
            const FrameId frame = Id();
            Notify(DlgNo{});
            if (FrameIsValid(frame)) FrameDestroy(frame);
            return;
        }
        DlgMsgSetText(Id(),
                      TextEncode(TEXT_COUNTDOWN, {{TEXT_CODED1, m_question.Data()}, {TEXT_NUM1, seconds}}));
        FrameSetTimer(Id(), seconds, 1);
    }

    TextBuffer m_question;
};

}  // namespace

FrameId DlgTimeoutCreate(FrameId parent, u32 childCode, const CodedChar * question, u32 seconds) {
    const FrameId box = UiMessageCreate(parent, childCode,
                                        DLGMSG_STYLE_YES | DLGMSG_STYLE_NO | DLGMSG_STYLE_QUESTION, question);
    if (!box) return FRAME_NONE;
    FrameSubclass(box, UiCtlInstanceProc<CTimeout>);
    CtlCall(box, &CTimeout::Begin, question, seconds);
    return box;
}
