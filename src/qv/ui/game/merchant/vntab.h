// vntab.h - what all tabs of a merchant's window have in common.
//
// The window makes a tab for each service that is offered, with the ServiceOffer as its createParam. A tab hears of its own
// service alone. It counts what it has asked for: each refusal is told to the player, each deal that is done has a sound.
//
//     class CBuy final : public VnTab {
//         CBuy() : VnTab(SERVICE_BUY, VN_SOUND_BUY) {}
//         void OnBuy() { Ask(CharCliTransact(...)); }
//         void OnAnswer() override { ShowButtons(); }
//     };
#pragma once
#include "qv/char/chclivendor.h"
#include "qv/ui/controls/uictlinstance.h"

struct VnTabExits {};  // to the window: it closes, and the tab is gone

class VnTab : public UiCtlInstance {
public:
    void Leave() { OnLeft(); }  // the player has gone to another tab

protected:
    static constexpr u32 CHILD_ERROR = 0x10000;  // the others are the tab's own

    explicit VnTab(CharService service, u32 doneSound = 0) : m_service(service), m_sound(doneSound) {}
    void OnCreate(FrameParam) override;

    void Ask(bool wasSent) { m_asked += wasSent; }
    void Answered() { m_asked -= m_asked != 0; }  // otherwise than by these two events
    bool IsWaiting() const { return m_asked != 0; }
    void ShowError(const CodedChar * text);
    // isFree: it is about something, and the server has answered. whyNot: what is missing for it, its tip; or null.
    void SetButtonState(u32 button, bool isFree, const CodedChar * whyNot);
    static const CodedChar * GetTooExpensiveText(const CodedChar * name,
                                                 u32 price);  // null: he has enough gold
    void Exit() { Notify(VnTabExits{}); }

    virtual const CodedChar * GetErrorText(u32 error);
    virtual bool HandlesRefusals() const { return IsWaiting(); }
    virtual void OnDone() {}                  // one that was asked for
    virtual void OnRefused(u32 /*error*/) {}  // before the player reads why
    virtual void OnAnswer() {}                // after either
    virtual void OnLeft() {}

private:
    void OnServiceDone(const ServiceDone & done);
    void OnServiceRefused(const ServiceRefused & refused);

    CharService m_service;
    u32 m_sound;
    u32 m_asked = 0;
};

// The tabs. createParam: a const ServiceOffer *
void VnBuyProc(const FrameMsg & msg);
void VnSellProc(const FrameMsg & msg);
void VnCraftProc(const FrameMsg & msg);
void VnCollectProc(const FrameMsg & msg);
void VnCustomizeProc(const FrameMsg & msg);
void VnTradeBuyProc(const FrameMsg & msg);
void VnTradeSellProc(const FrameMsg & msg);
