#include "qv/ui/shared/uirequestwindow.h"
#include "engine/controls/ctldef.h"
#include "qv/ui/shared/dlgnetcancel.h"
#include "qv/ui/uierror.h"
#include "qv/ui/uimessage.h"
#include <utility>

void UiRequestWindow::OnClass(FrameMsgClassQuery & query) { query.baseProc = CtlDefDlgProc; }

// --- waiting

void UiRequestWindow::WaitForAnswer(u32 event, GcRequest request) {
    m_awaitedEvent = event;
    m_cancelableRequest = request;
    FrameEnable(Id(), false);
    if (!Child(CHILD_WAIT)) FrameCreate(Id(), FRAME_STYLE_NONE, CHILD_WAIT, DlgNetCancelProc);
    FrameSubscribe<FrameMsgAppEvent>(Id());
}

void UiRequestWindow::PauseWaiting() { DestroyChild(CHILD_WAIT); }

void UiRequestWindow::EndWaiting() {
    m_awaitedEvent = 0;
    PauseWaiting();
}

void UiRequestWindow::OnAppEvent(const FrameMsgAppEvent & msg) {
    if (!m_awaitedEvent) return;
    if (msg.code != m_awaitedEvent) return OnOtherEvent(msg);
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
    UiMessageCreate(Id(), CHILD_MESSAGE, DLGMSG_STYLE_OK | DLGMSG_STYLE_NOTICE, text);
}

void UiRequestWindow::ShowError(u32 event, const void * record) {
    m_isRetrying = false;
    UiErrorShowEvent(Id(), CHILD_ERROR, event, record);
}

void UiRequestWindow::OnNotify(const FrameNotifyMsg & notify) {
    if (notify.childCode == CHILD_WAIT && notify.Is<DlgCancel>()) {
        FrameEnable(Child(CHILD_WAIT), false);
        if (m_cancelableRequest != GC_REQUEST_NONE && GcCancel(m_cancelableRequest))
            return;  // the canceled request is answered, too
        EndWaiting();
        return EnableAndResume();
    }
    if (notify.Is<ErrorRetry>()) m_isRetrying = true;
    // The message box keeps the keyboard until it is destroyed, so the window is enabled by a timer.
    constexpr u32 TIMER_ENABLE = 0;
    const bool isMessageBox = notify.childCode == CHILD_ERROR || notify.childCode == CHILD_MESSAGE;
    if (isMessageBox && notify.Is<ChildDestroying>() && !FrameIsDestroying(Id()))
        FrameSetTimer(Id(), TIMER_ENABLE, FRAME_NEXT_TICK);
}

void UiRequestWindow::EnableAndResume() {
    FrameEnable(Id(), true);
    if (!IsDestroyed()) std::exchange(m_isRetrying, false) ? OnRetry() : OnResume();
}
