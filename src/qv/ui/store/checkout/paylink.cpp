// The page to link a payment account: log in to an existing one, or create a new one.
#include "qv/ui/controls/edit/uictledit.h"
#include "qv/ui/controls/uictlbtn.h"
#include "qv/ui/store/checkout/checkout.h"
#include "qv/ui/store/checkout/payform.h"
#include "qv/ui/store/storeheadart.h"

namespace {

class CLinkAccountPage final : public PayForm {
public:
    void ClearPassword() { ClearFields({CHILD_PASSWORD}); }

private:
    enum ChildCode : u32 {
        CHILD_USE_EXISTING = 1,
        CHILD_CREATE_NEW,
        CHILD_LOGIN,
        CHILD_PASSWORD,
        CHILD_IMAGE,
        CHILD_TEXT,
    };
    void OnCreate(FrameParam) override;
    void OnFieldInput(u32 child) override {
        if (child == CHILD_LOGIN || child == CHILD_PASSWORD) NotifyCompleteness();
    }
    void OnChoiceChecked(u32 child, const BtnChecked &) { ApplyAccountChoice(child == CHILD_USE_EXISTING); }
    void ApplyAccountChoice(bool hasAccount);
    void UpdateFields();
    void EnableFields(bool isEnabled) {
        for (const u32 field : {CHILD_LOGIN, CHILD_PASSWORD}) FrameEnable(Child(field), isEnabled);
    }
    void NotifyCompleteness() {
        Notify(FormChanged{.isComplete = HasText(CHILD_LOGIN) && HasText(CHILD_PASSWORD)});
    }
    void CopyInputToLogin(const PayRecordQuery<GcShopLogin> & query) {
        ReadField(CHILD_LOGIN, query.record.login);
        ReadField(CHILD_PASSWORD, query.record.password);
    }
};

}  // namespace

void CLinkAccountPage::OnCreate(FrameParam) {
    constexpr TextId TEXT_EXPLANATION{34850}, TEXT_EXISTING{34852}, TEXT_NEW{34851};
    AddText(CHILD_TEXT, TEXT_EXPLANATION);
    // A group of radio buttons must be created without other children between them.
    FrameCreate(Id(), CTLBTN_STYLE_RADIO | CTLBTN_STYLE_GROUP, CHILD_USE_EXISTING, UiCtlBtnProc,
                TextEncode(TEXT_EXISTING), u"HasOne");
    FrameCreate(Id(), CTLBTN_STYLE_RADIO, CHILD_CREATE_NEW, UiCtlBtnProc, TextEncode(TEXT_NEW), u"New");
    // child, name, label, maximum length, styles
    AddField({CHILD_LOGIN, u"EditLogin", TextId{34877}, 35});
    AddField({CHILD_PASSWORD, u"EditPassword", TextId{172}, 15, CTL_EDIT_STYLE_PASSWORD});
    PlaceBeforeLabel(CHILD_LOGIN, CHILD_USE_EXISTING);
    PlaceBeforeLabel(CHILD_PASSWORD, CHILD_CREATE_NEW);
    AddImage(CHILD_IMAGE, STORE_ART_ACCOUNT, STORE_ART_ACCOUNT.dims);
    EnableFields(false);
    for (const u32 choice : {CHILD_USE_EXISTING, CHILD_CREATE_NEW})
        HandleChild(choice, &CLinkAccountPage::OnChoiceChecked);
    Handle<PayRecordQuery<GcShopLogin>>(&CLinkAccountPage::CopyInputToLogin);
    Listen<StoreLinkShown>(&CLinkAccountPage::UpdateFields);
}

void CLinkAccountPage::ApplyAccountChoice(bool hasAccount) {
    Notify(PayLinkChosen{hasAccount});
    if (IsDestroyed()) return;
    EnableFields(hasAccount);
    FrameSetFocus(hasAccount ? Child(CHILD_LOGIN) : FRAME_NONE);
    if (hasAccount) NotifyCompleteness();
}

void CLinkAccountPage::UpdateFields() {
    if (CtlBtnIsChecked(Child(CHILD_CREATE_NEW))) return EnableFields(false);
    if (!CtlBtnIsChecked(Child(CHILD_USE_EXISTING))) return;
    EnableFields(true);
    NotifyCompleteness();
}

void PayLinkProc(const FrameMsg & msg) { UiCtlInstanceProc<CLinkAccountPage>(msg); }
void PayLinkReset(FrameId page) { CtlCall(page, &CLinkAccountPage::ClearPassword); }
