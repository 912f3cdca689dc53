// vntab.h - base class of the tabs in a merchant's window.
//
// The window creates a tab per offered service, with the ServiceOffer as createParam. A tab receives answers for its
// own service only, and counts pending requests. It shows an error if the server refuses one, and plays a sound if it
// succeeds.
//
//     class CBuy final : public VnTab {
//         CBuy() : VnTab(SERVICE_BUY, VN_SOUND_BUY) {}
//         void OnBuy() { TrackRequestIfSent(CharCliTransact(...)); }
//         void OnRequestAnswered() override { ShowButtons(); }
//     };
#pragma once
#include "qv/char/chclivendor.h"
#include "qv/ui/controls/uictlinstance.h"

struct VnCloseVendor {};  // request to the window, which destroys itself and its tabs

class VnTab : public UiCtlInstance {
public:
    virtual void OnTabLeft() {}  // the player has switched to another tab

protected:
    static constexpr u32 CHILD_ERROR = 0x10000;  // above the child codes of all tabs

    explicit VnTab(CharService service, u32 successSound = 0)
        : m_service(service), m_successSound(successSound) {}
    void OnCreate(FrameParam) override;

    void TrackRequest() { ++m_pendingRequests; }
    void TrackRequestIfSent(bool wasSent) { m_pendingRequests += wasSent; }
    void UntrackRequest() {
        m_pendingRequests -= m_pendingRequests != 0;
    }  // only for answers by other events
    bool IsWaiting() const { return m_pendingRequests != 0; }
    void ShowError(const CodedChar * text);
    // isReady: something is selected, and no request is pending. refusalText: shown as a tip on the disabled button.
    void SetButtonState(u32 button, bool isReady, const CodedChar * refusalText);
    // Null if the player has enough gold.
    static const CodedChar * GetTooExpensiveText(const CodedChar * name, u32 price);
    void CloseVendor() { Notify(VnCloseVendor{}); }

    virtual const CodedChar * GetErrorText(u32 error);
    virtual bool HandlesRefusals() const { return IsWaiting(); }
    virtual void OnSuccess() {}               // a request has succeeded
    virtual void OnRefused(u32 /*error*/) {}  // before the error is shown
    virtual void OnRequestAnswered() {}       // after OnSuccess and OnRefused

private:
    void OnServiceDone(const ServiceDone & done);
    void OnServiceRefused(const ServiceRefused & refused);

    CharService m_service;
    u32 m_successSound;
    u32 m_pendingRequests = 0;
};

// Tabs that trade in items. createParam: const ServiceOffer *
void VnBuyProc(const FrameMsg & msg);
void VnSellProc(const FrameMsg & msg);
void VnCraftProc(const FrameMsg & msg);
void VnCollectProc(const FrameMsg & msg);
void VnCustomizeProc(const FrameMsg & msg);
void VnTradeBuyProc(const FrameMsg & msg);
void VnTradeSellProc(const FrameMsg & msg);
