#include "qv/ui/uireconnect.h"
#include "base/rtl/str.h"
#include "engine/controls/ctltext.h"
#include "engine/controls/view/ctltextml.h"
#include "engine/text/text.h"
#include "qv/ui/controls/uictlbtn.h"
#include "qv/ui/controls/uictldlg.h"
#include "qv/ui/controls/uictllayoutpanel.h"
#include "qv/ui/uiart.h"
#include <cmath>

bool UiCountdown::Advance(f32 seconds) {
    const i32 previousSeconds = Seconds();
    m_seconds += seconds;
    return Seconds() != previousSeconds;  // the text has changed
}

i32 UiCountdown::Seconds() const { return static_cast<i32>(std::floor(m_seconds)); }

const CodedChar * UiCountdown::Text() const {
    constexpr TextId TEXT_CLOCK{1130};
    const i32 seconds = std::abs(Seconds());
    char16_t minutesText[16], secondsText[16];
    StrPrintf(minutesText, ArrayLength(minutesText), u"%02i", seconds / 60);
    StrPrintf(secondsText, ArrayLength(secondsText), u"%02i", seconds % 60);
    return TextEncode(TEXT_CLOCK, {{TEXT_STR1, minutesText}, {TEXT_STR2, secondsText}});
}

namespace {

class CReconnect : public UiCtlLayoutPanel {
public:
    static void OnClass(FrameMsgClassQuery & query) {
        query.baseProc = UiCtlDlgProc;
        *query.styles |= FRAME_STYLE_MODAL;
    }
    static void OnClassInit() { s_icons.Open(); }
    static void OnClassShutdown() { s_icons.Close(); }

    void OnCreate(FrameParam createParam) override {
        constexpr i32 WAIT_SECONDS = 3;
        if (!VERIFY(createParam.Is<UiReconnectParam>())) return;
        const auto & param = *createParam.As<UiReconnectParam>();
        HandleChild(CHILD_YES, &CReconnect::NotifyYes);
        HandleChild(CHILD_NO, &CReconnect::NotifyNo);
        FrameCreate(Id(), FRAME_STYLE_NONE, CHILD_ICON, UiCtlInstanceProc<CIcon>, nullptr, u"ImgIcon");
        FrameCreate(Id(), FRAME_STYLE_NONE, CHILD_MESSAGE, CtlTextMlProc, param.text, u"TxtMessage");
        FrameCreate(Id(), CTLBTN_STYLE_PLAIN | CTLBTN_STYLE_DEFAULT | CTLBTN_STYLE_WIDER, CHILD_YES,
                    UiCtlBtnProc, TextEncode(TEXT_YES), u"BtnYes");
        // Without the cancel style, so that Escape does not choose "No": the dialog may appear in the middle of a
        // fight, and after "No" the player can no longer reconnect.
        FrameCreate(Id(), CTLBTN_STYLE_PLAIN | CTLBTN_STYLE_WIDER, CHILD_NO, UiCtlBtnProc,
                    TextEncode(TEXT_NO), u"BtnNo");
        if (param.hasCountdown) {
            m_countdown.SetSeconds(-WAIT_SECONDS);  // counts up to 0
            FrameCreate(Id(), CTLTEXT_STYLE_RIGHT | CTLTEXT_STYLE_MIDDLE, CHILD_TIMER, CtlTextProc,
                        m_countdown.Text(), u"TxtTimer");
            FrameEnable(Child(CHILD_YES), false);
            FrameSubscribe<FrameMsgTime>(Id());
        }
        BuildLayout();
    }
    void OnTime(const FrameMsgTime & time) override {
        if (!m_countdown.Advance(time.rawSeconds)) return;
        if (m_countdown.Seconds() < 0) return CtlTextSetCodedText(Child(CHILD_TIMER), m_countdown.Text());
        FrameUnsubscribe<FrameMsgTime>(Id());
        DestroyChild(CHILD_TIMER);
        FrameEnable(Child(CHILD_YES), true);
    }

private:
    enum ChildCode : u32 {
        CHILD_ICON,
        CHILD_MESSAGE,
        CHILD_TIMER,
        CHILD_YES,
        CHILD_NO,
    };
    static inline UiArtList s_icons{SKIN_MESSAGE};

    class CIcon : public UiCtlInstance {
    public:
        void OnDraw(const FrameMsgDraw & draw) override {
            s_icons.Draw(Id(), draw.clientRect, SKIN_MESSAGE_QUESTION, FRAME_LAYER_FACE);
        }
    };

    void BuildLayout() {
        constexpr f32 ICON_SIZE = 64, GAP = 12, TEXT_WIDTH = 360;
        m_layout.BeginColumn().SetMargins({GAP, GAP, GAP, GAP});
        m_layout.BeginRow(CTLLAYOUT_FILL_WIDTH, CTLLAYOUT_TOP);
        m_layout.AddFrame(CHILD_ICON, CTLLAYOUT_LEFT, CTLLAYOUT_TOP).SetExactSize({ICON_SIZE, ICON_SIZE});
        m_layout.AddSpace(GAP);
        m_layout.AddFrame(CHILD_MESSAGE, CTLLAYOUT_LEFT, CTLLAYOUT_TOP).SetExactSize({.x = TEXT_WIDTH});
        m_layout.End();
        m_layout.AddSpace(GAP);
        m_layout.BeginRow(CTLLAYOUT_RIGHT, CTLLAYOUT_TOP);
        m_layout.AddFrame(CHILD_TIMER, CTLLAYOUT_LEFT, CTLLAYOUT_MIDDLE);
        m_layout.AddSpace(GAP);
        m_layout.AddFrame(CHILD_YES, CTLLAYOUT_LEFT, CTLLAYOUT_TOP);
        m_layout.AddSpace(GAP);
        m_layout.AddFrame(CHILD_NO, CTLLAYOUT_LEFT, CTLLAYOUT_TOP);
        m_layout.End();
        m_layout.End();
    }
    void NotifyYes() { Notify(DlgYes{}); }
    void NotifyNo() { Notify(DlgNo{}); }

    UiCountdown m_countdown;
};

}  // namespace

void UiReconnectProc(const FrameMsg & msg) { UiCtlInstanceProc<CReconnect>(msg); }
