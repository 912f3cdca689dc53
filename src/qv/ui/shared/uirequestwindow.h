// uirequestwindow.h - base class of windows that send requests to the login server.
//
//     void CChangeMail::Submit() {
//         WaitForAnswer(GC_EVENT_EMAIL_CHANGED, GC_REQUEST_CHANGE_EMAIL);
//         GcChangeEmail(address, password);
//     }
//
// While the window waits for the answer, it is disabled, but the player can cancel. Then OnGranted is called if the
// server has accepted the request; OnResume if the player has canceled it, or has closed the error message.
#pragma once
#include "qv/net/cli/gc.h"
#include "qv/ui/controls/uictlinstance.h"

class UiRequestWindow : public UiCtlInstance {
public:
    static void OnClass(FrameMsgClassQuery & query);

protected:
    // event: GC_EVENT_..., the answer. request: canceled by the player's "Cancel"; GC_REQUEST_NONE: none to cancel
    void WaitForAnswer(u32 event, GcRequest request);
    void WaitForGameServer() { WaitForAnswer(~0u, GC_REQUEST_NONE); }  // until the window calls EndWaiting
    void EndWaiting();
    bool IsWaiting() const { return m_awaitedEvent != 0; }
    void PauseWaiting();                    // closes the wait dialog while the server needs further input
    void ShowText(const CodedChar * text);  // calls OnResume when the player closes it
    void ShowError(u32 event, const void * record);

    virtual void OnGranted(const FrameMsgAppEvent & answer) = 0;
    virtual void OnRefused(const FrameMsgAppEvent & answer) { ShowError(answer.code, answer.data); }
    virtual void OnResume() = 0;  // the window has been enabled again
    // Sends the request again: the player has chosen to retry, or has logged in again.
    virtual void OnRetry() = 0;
    virtual void OnOtherEvent(const FrameMsgAppEvent &) {}  // received while waiting

    void OnNotify(const FrameNotifyMsg & notify) override;
    void OnAppEvent(const FrameMsgAppEvent & msg) override;
    void OnTimer(const FrameMsgTimer &) override { EnableAndResume(); }

private:
    enum OwnChild : u32 {  // above the codes of the derived window's children
        CHILD_WAIT = 0x10000,
        CHILD_MESSAGE,
        CHILD_ERROR,
    };
    void EnableAndResume();

    u32 m_awaitedEvent = 0;  // 0: not waiting
    GcRequest m_cancelableRequest = GC_REQUEST_NONE;
    bool m_isRetrying = false;
};
