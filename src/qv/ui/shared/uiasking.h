// uiasking.h - what windows are written on that ask the login server.
//
//     void CChangeMail::Submit() {
//         Ask(GC_EVENT_EMAIL_CHANGED, GC_REQUEST_CHANGE_EMAIL);
//         GcChangeEmail(address, password);
//     }
//
// While it waits, nothing in the window can be used, but the player can give up. Every end leads somewhere: OnGranted when
// the server agrees, OnBack when he has given up, or has read why not.
#pragma once
#include "qv/net/cli/gc.h"
#include "qv/ui/controls/uictlinstance.h"

class UiRequestWindow : public UiCtlInstance {
public:
    static void OnClass(FrameMsgClassQuery & query);

protected:
    void Ask(u32 event, GcRequest request);  // GC_REQUEST_NONE: when he gives up, it is over at once
    void WaitForGameServer() {
        Ask(~0u, GC_REQUEST_NONE);
    }  // a map's server: its answer is no such event, and EndWaiting
    void EndWaiting();
    bool IsWaiting() const { return m_event != 0; }
    void PauseWaiting();                    // the server wants to know something more
    void ShowText(const CodedChar * text);  // then OnBack, too
    void ShowError(u32 event, const void * record);

    virtual void OnGranted(const FrameMsgAppEvent & answer) = 0;
    virtual void OnRefused(const FrameMsgAppEvent & answer) { ShowError(answer.code, answer.data); }
    virtual void OnBack() = 0;   // everything in the window is enabled
    virtual void OnRetry() = 0;  // he has logged in again, or says "all the same": asks once more
    virtual void OnOtherEvent(const FrameMsgAppEvent &) {}  // while it waits

    void OnNotify(const FrameNotifyMsg & notify) override;
    void OnAppEvent(const FrameMsgAppEvent & msg) override;
    void OnTimer(const FrameMsgTimer &) override { ComeBack(); }

private:
    enum OwnChild : u32 {  // beside those of the window
        CHILD_WAIT = 0x10000,
        CHILD_TEXT,
        CHILD_ERROR,
    };
    void ComeBack();

    u32 m_event = 0;  // 0: it asks for nothing
    GcRequest m_request = GC_REQUEST_NONE;
    bool m_isRetrying = false;
};
