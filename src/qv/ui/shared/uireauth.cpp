#include "qv/ui/shared/uireauth.h"
#include "engine/controls/ctltext.h"
#include "qv/ui/controls/uictlbtn.h"
#include "qv/ui/controls/uictlinstance.h"
#include "qv/ui/uierror.h"

namespace {

enum Child : u32 {
    CHILD_LOGIN,
    CHILD_TEXT,
    CHILD_DIALOG,
};
constexpr TextId TEXT_MUST_LOG_IN{484}, TEXT_LOG_IN{485};

constexpr UiChild CHILDREN[] = {
    {CHILD_LOGIN, nullptr, UiCtlBtnProc, TEXT_LOG_IN, CTLBTN_STYLE_PLAIN | CTLBTN_STYLE_WIDEST},
    {CHILD_TEXT, nullptr, CtlTextProc, TEXT_MUST_LOG_IN, CTLTEXT_STYLE_CENTRE | CTLTEXT_STYLE_MIDDLE},
};

class CReauthPanel final : public UiCtlInstance {
private:
    void OnCreate(FrameParam) override {
        CreateChildren(CHILDREN);
        HandleChild(CHILD_LOGIN, &CReauthPanel::OpenLoginDialog);
        HandleChild<ErrorDismissed>(CHILD_DIALOG, &CReauthPanel::OnLoginDeclined);
    }
    void OpenLoginDialog() {
        FrameEnable(Child(CHILD_LOGIN), false);
        UiAuthDialogCreate(Id(), CHILD_DIALOG);
    }
    // After a successful login, the friends list replaces this panel.
    void OnLoginDeclined() { FrameEnable(Child(CHILD_LOGIN), true); }
    void OnSize(const FrameMsgSize & msg) override {
        constexpr f32 TEXT_LEFT = 0.125f, TEXT_BOTTOM = 0.45f, BTN_BOTTOM = 0.25f;  // fractions of the panel
        constexpr f32 TEXT_WIDTH = 0.75f, TEXT_HEIGHT = 0.5f;
        const auto [width, height] = msg.size;
        const FrameId login = Child(CHILD_LOGIN);
        const Coord2f size = FrameCalcSize(login, msg.size);
        FrameSetRect(Child(CHILD_TEXT), {TEXT_LEFT * width, TEXT_BOTTOM * height},
                     {TEXT_WIDTH * width, TEXT_HEIGHT * height});
        FrameSetRect(login, {(width - size.x) / 2, BTN_BOTTOM * height}, size);
    }
};

}  // namespace

void UiReauthPanelProc(const FrameMsg & msg) { UiCtlInstanceProc<CReauthPanel>(msg); }
