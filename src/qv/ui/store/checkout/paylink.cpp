// An account to pay with: is there one already?
#include "qv/ui/controls/edit/uictledit.h"
#include "qv/ui/controls/uictlbtn.h"
#include "qv/ui/store/checkout/checkout.h"
#include "qv/ui/store/checkout/payform.h"
#include "qv/ui/store/storeheadart.h"

namespace {

class CLink final : public PayForm {
public:
    void ForgetPassword() { Forget({CHILD_PASSWORD}); }

private:
    enum ChildCode : u32 {
        CHILD_HAS_ONE = 1,
        CHILD_NEW,
        CHILD_LOGIN,
        CHILD_PASSWORD,
        CHILD_PICTURE,
        CHILD_TEXT,
    };
    void OnCreate(FrameParam) override;
    void OnInput(u32 child) override {
        if (child == CHILD_LOGIN || child == CHILD_PASSWORD) Check();
    }
    void OnChoice(u32 child, const BtnChecked &) { Choose(child == CHILD_HAS_ONE); }
    void Choose(bool hasOne);
    void Show();  // the choice as it is
    void EnableFields(bool isEnabled) {
        for (const u32 field : {CHILD_LOGIN, CHILD_PASSWORD}) FrameEnable(Child(field), isEnabled);
    }
    void Check() { Notify(FormChanged{Has(CHILD_LOGIN) && Has(CHILD_PASSWORD)}); }
    void Write(const PayAsk<GcShopLogin> & ask) {
        Read(CHILD_LOGIN, ask.record.login);
        Read(CHILD_PASSWORD, ask.record.password);
    }
};

}  // namespace

void CLink::OnCreate(FrameParam) {
    constexpr TextId TEXT_EXPLAIN{34850}, TEXT_HAS_ONE{34852}, TEXT_NEW{34851};
    AddText(CHILD_TEXT, TEXT_EXPLAIN);
    // One behind the other, or they are no group.
    FrameCreate(Id(), CTLBTN_STYLE_RADIO | CTLBTN_STYLE_GROUP, CHILD_HAS_ONE, UiCtlBtnProc,
                TextEncode(TEXT_HAS_ONE), u"HasOne");
    FrameCreate(Id(), CTLBTN_STYLE_RADIO, CHILD_NEW, UiCtlBtnProc, TextEncode(TEXT_NEW), u"New");
    AddField({CHILD_LOGIN, u"EditLogin", TextId{34877}, 35});
    AddField({CHILD_PASSWORD, u"EditPassword", TextId{172}, 15, CTL_EDIT_STYLE_PASSWORD});
    PutBefore(CHILD_LOGIN, CHILD_HAS_ONE);
    PutBefore(CHILD_PASSWORD, CHILD_NEW);
    AddImage(CHILD_PICTURE, STORE_ART_ACCOUNT, STORE_ART_ACCOUNT.dims);
    EnableFields(false);
    for (const u32 choice : {CHILD_HAS_ONE, CHILD_NEW}) HandleChild(choice, &CLink::OnChoice);
    Handle<PayAsk<GcShopLogin>>(&CLink::Write);
    Listen<StoreLinkShown>(&CLink::Show);
}

void CLink::Choose(bool hasOne) {
    Notify(PayLinkChosen{hasOne});
    if (IsDestroyed()) return;
    EnableFields(hasOne);
    FrameSetFocus(hasOne ? Child(CHILD_LOGIN) : FRAME_NONE);
    if (hasOne) Check();
}

void CLink::Show() {
    if (CtlBtnIsChecked(Child(CHILD_NEW))) return EnableFields(false);
    if (!CtlBtnIsChecked(Child(CHILD_HAS_ONE))) return;
    EnableFields(true);
    Check();
}

void PayLinkProc(const FrameMsg & msg) { UiCtlInstanceProc<CLink>(msg); }
void PayLinkReset(FrameId page) { CtlCall(page, &CLink::ForgetPassword); }
