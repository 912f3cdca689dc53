#include "qv/ui/shared/uirequestwindow.h"
#include "engine/controls/ctldef.h"
#include "qv/ui/shared/dlgnetcancel.h"
#include "qv/ui/uierror.h"
#include "qv/ui/uimessage.h"
#include <utility>

void UiRequestWindow::OnClass(FrameMsgClassQuery & query) { query.baseProc = CtlDefDlgProc; }

// --- waiting

void UiRequestWindow::WaitForAnswer(u32 event, GcRequest request) {
    m_event = event;
    m_request = request;
    FrameEnable(Id(), false);
    if (!Child(CHILD_WAIT)) FrameCreate(Id(), 0, CHILD_WAIT, DlgNetCancelProc);
    FrameSubscribe<FrameMsgAppEvent>(Id());
}

void UiRequestWindow::PauseWaiting() { DestroyChild(CHILD_WAIT); }

void UiRequestWindow::EndWaiting() {
    m_event = 0;
    PauseWaiting();
}

void UiRequestWindow::OnAppEvent(const FrameMsgAppEvent & msg) {
    if (!m_event) return;
    if (msg.code != m_event) return OnOtherEvent(msg);
    EndWaiting();
    switch (static_cast<const GcResult *>(msg.data)->result) {
    case NET_SUCCESS: FrameEnable(Id(), true); return OnGranted(msg);
    case NET_CANCELLED: return EnableAndResume();
    default: return OnRefused(msg);
    }
}

// --- errors

void UiRequestWindow::ShowText(const CodedChar * text) {
    FrameEnable(Id(), false);
    UiMessageCreate(Id(), CHILD_TEXT, DLGMSG_STYLE_OK | DLGMSG_STYLE_NOTICE, text);
}

void UiRequestWindow::ShowError(u32 event, const void * record) {
    m_isRetrying = false;
    UiErrorShowEvent(Id(), CHILD_ERROR, event, record);
}

void UiRequestWindow::OnNotify(const FrameNotifyMsg & notify) {
    if (notify.childCode == CHILD_WAIT && notify.Is<DlgCancel>()) {
        FrameEnable(Child(CHILD_WAIT), false);
        if (m_request != GC_REQUEST_NONE && GcCancel(m_request))
            return;  // the canceled request is answered, too
        EndWaiting();
        return EnableAndResume();
    }
    if (notify.Is<ErrorRetry>()) m_isRetrying = true;
    // The message box keeps the keyboard until it is destroyed, so the window is enabled by a timer.
    const bool isBox = notify.childCode == CHILD_ERROR || notify.childCode == CHILD_TEXT;
    if (isBox && notify.Is<ChildDestroying>() && !FrameIsDestroying(Id())) FrameSetTimer(Id(), 0, 0);
}

void UiRequestWindow::EnableAndResume() {
    FrameEnable(Id(), true);
    if (!IsDestroyed()) std::exchange(m_isRetrying, false) ? OnRetry() : OnBack();
}
