// Dialogs for an account whose e-mail address could not be validated: the player can have the mail sent again, change
// the address, or continue.
#include "base/rtl/str.h"
#include "engine/controls/ctldef.h"
#include "engine/controls/view/ctltextml.h"
#include "net/gamelib/gmmail.h"
#include "qv/ui/account/actform.h"
#include "qv/ui/account/actsteps.h"
#include "qv/ui/controls/edit/uictledit.h"
#include "qv/ui/controls/uicolor.h"
#include "qv/ui/controls/uictlbtn.h"
#include "qv/ui/controls/uictllayoutpanel.h"
#include "qv/ui/controls/uictltext.h"
#include "qv/ui/shared/uirequestwindow.h"

// --- choice

namespace {

// Lets the player deal with an unvalidated address through two dialogs built on UiRequestWindow.
// The first offers links: changing the address and continuing are only reported to the owner,
// while sending the mail again is a request made here. The second collects a new address and the
// password, checks them locally and then sends the change. For a request, both call WaitForAnswer
// first and the Gc function second, so that the window is already waiting when the answer arrives.
// The outcome comes back through OnGranted, OnRetry or OnResume.
class CMailProblem final : public UiCtlLayoutPanelOn<UiRequestWindow> {
private:
    enum ChildCode : u32 {
        CHILD_TEXT,
        CHILD_CHANGE_ADDRESS,
        CHILD_RESEND,
        CHILD_CONTINUE,
        CHILD_CANCEL,
    };
    void OnCreate(FrameParam param) override;

    void RequestAddressChange() { Notify(MailChangeRequested{}); }
    // Also serves as the retry, since the request needs no input from the dialog and can be
    // repeated unchanged.
    void ResendMail() {
        WaitForAnswer(GC_EVENT_MAIL_SENT, GC_REQUEST_MAIL);
        GcResendValidationMail();
    }
    void Continue() { Notify(LoginStepDone{}); }
    void Cancel() { Notify(DlgCancel{}); }

    void OnGranted(const FrameMsgAppEvent &) override { Notify(MailSent{}); }
    // There are no entry fields to clear or refill, so the links can be used again as they are.
    void OnResume() override {}
    void OnRetry() override { ResendMail(); }
};

}  // namespace

void CMailProblem::OnCreate(FrameParam param) {
    constexpr u32 HOVER_COLOR = 0xFFFFF5DF;
    // The param must be an ActMailProblem, because its reply is read right below. With any other
    // type the dialog is left without children.
    if (!VERIFY(param.Is<ActMailProblem>())) return;
    // The reply is needed only while the text is being encoded. No pointer to it is kept in the
    // dialog.
    const LoginReply & reply = *param.As<ActMailProblem>()->reply;
    // With the name's length, so that it is not parsed as markup.
    const CodedChar * text =
        TextEncode(TextId{334}, {{TEXT_STR1, reply.accountName}, {TEXT_NUM1, StrLen(reply.accountName)}});
    const UiChild children[] = {
        {.code = CHILD_TEXT, .proc = CtlTextMlProc, .param = text},
        {CHILD_CHANGE_ADDRESS, nullptr, CtlTextMlProc, TextId{335}},
        {CHILD_RESEND, nullptr, CtlTextMlProc, TextId{336}},
        {CHILD_CONTINUE, nullptr, CtlTextMlProc, TextId{337}},
        {CHILD_CANCEL, nullptr, UiCtlBtnProc, TEXT_CANCEL, CTLBTN_STYLE_PLAIN | CTLBTN_STYLE_CANCEL},
    };
    if (!CreateChildren(children)) return;
    const f32 gap = FrameGetFontHeight(Id());
    m_layout.BeginColumn();
    // All four texts share one look, and each is followed by a gap, so Cancel is already set apart
    // when it is added after the loop.
    for (const u32 child : {CHILD_TEXT, CHILD_CHANGE_ADDRESS, CHILD_RESEND, CHILD_CONTINUE}) {
        CtlTextMlSetColor(Child(child), UI_OFF_WHITE);
        CtlTextMlSetLinkColor(Child(child), UI_CREAM);
        CtlTextMlSetLinkHoverColor(Child(child), HOVER_COLOR);
        m_layout.AddFrame(child, CTLLAYOUT_FILL_WIDTH, CTLLAYOUT_TOP);
        m_layout.AddSpace(gap);
    }
    m_layout.AddFrame(CHILD_CANCEL, CTLLAYOUT_RIGHT, CTLLAYOUT_TOP);
    m_layout.End();
    // These choices are links inside texts and not buttons, so the message type LinkClicked has to
    // be named for each of them.
    HandleChild<LinkClicked>(CHILD_CHANGE_ADDRESS, &CMailProblem::RequestAddressChange);
    HandleChild<LinkClicked>(CHILD_RESEND, &CMailProblem::ResendMail);
    HandleChild<LinkClicked>(CHILD_CONTINUE, &CMailProblem::Continue);
    HandleChild(CHILD_CANCEL, &CMailProblem::Cancel);
}

void ActDlgMailProc(const FrameMsg & msg) { UiCtlInstanceProc<CMailProblem>(msg); }

// --- change of the address

namespace {

// Submit reads the fields afresh each time, so the dialog keeps no copy of the address or the
// password in members.
class CChangeMail final : public UiRequestWindow {
private:
    // OnNotify tests for the text fields by range, so CHILD_ADDRESS, CHILD_REPEATED_ADDRESS and
    // CHILD_PASSWORD (1 to 3) must stay next to each other, in this order at the ends. A label
    // placed between them would count as a text field.
    enum ChildCode : u32 {
        CHILD_TITLE,
        CHILD_ADDRESS,
        CHILD_REPEATED_ADDRESS,
        CHILD_PASSWORD,
        CHILD_ADDRESS_LABEL,
        CHILD_REPEATED_ADDRESS_LABEL,
        CHILD_PASSWORD_LABEL,
        CHILD_SUBMIT,
        CHILD_CANCEL,
    };
    void OnCreate(FrameParam) override;

    // Tests only that something has been entered in all three fields. Whether the addresses are
    // valid and equal is decided in Submit, where a message can explain the problem.
    bool IsComplete() const {
        return CtlEditGetTextLength(Child(CHILD_ADDRESS)) &&
               CtlEditGetTextLength(Child(CHILD_REPEATED_ADDRESS)) &&
               CtlEditGetTextLength(Child(CHILD_PASSWORD));
    }
    void UpdateSubmitButton() { FrameEnable(Child(CHILD_SUBMIT), IsComplete()); }
    // Handles typing and Enter for the three fields in one place. Everything else goes on to
    // UiRequestWindow, including Enter while a field is still empty.
    void OnNotify(const FrameNotifyMsg & notify) override {
        const bool isTextField = notify.childCode >= CHILD_ADDRESS && notify.childCode <= CHILD_PASSWORD;
        if (isTextField && notify.Is<EditChanged>()) return UpdateSubmitButton();
        if (isTextField && notify.Is<EditEnter>() && IsComplete()) return Submit();
        UiRequestWindow::OnNotify(notify);
    }
    void Submit();
    void Cancel() { Notify(DlgCancel{}); }

    // The cast relies on Submit, which waits for GC_EVENT_EMAIL_CHANGED. If another event is
    // awaited there, the type here has to change with it.
    void OnGranted(const FrameMsgAppEvent & answer) override {
        Notify(*static_cast<const GcEmailChanged *>(answer.data));
    }
    // Repeats all the checks and takes the password from its field again, which works because the
    // field is not cleared when the request is sent.
    void OnRetry() override { Submit(); }
    // Keeps both addresses but asks for the password again. The field is emptied before the
    // update, so the submit button becomes disabled until something is typed.
    void OnResume() override {
        CtlEditSetText(Child(CHILD_PASSWORD), u"");
        UpdateSubmitButton();
        FrameSetFocus(Child(CHILD_PASSWORD));
    }
};

}  // namespace

void CChangeMail::OnCreate(FrameParam) {
    constexpr u32 EDIT_STYLES = CTL_EDIT_STYLE_NO_WHITESPACE;
    char16_t account[ACCOUNT_NAME_CHARS];
    GcGetAccountName(account, ArrayLength(account));
    const CodedChar * title = TextEncode(TextId{310}, {{TEXT_STR1, account}});
    const UiChild children[] = {
        {.code = CHILD_TITLE, .name = u"TxtTitle", .proc = CtlTextProc, .param = title},
        {CHILD_ADDRESS_LABEL, u"TxtEmail1", CtlTextProc, TextId{312}},
        {CHILD_ADDRESS, u"EditEmail1", UiCtlEditProc, {}, EDIT_STYLES},
        {CHILD_REPEATED_ADDRESS_LABEL, u"TxtEmail2", CtlTextProc, TextId{313}},
        {CHILD_REPEATED_ADDRESS, u"EditEmail2", UiCtlEditProc, {}, EDIT_STYLES},
        {CHILD_PASSWORD_LABEL, u"TxtPass", CtlTextProc, TextId{172}},
        {CHILD_PASSWORD, u"EditPass", UiCtlEditProc, {}, CTL_EDIT_STYLE_PASSWORD},
        {CHILD_SUBMIT, u"BtnSubmit", UiCtlBtnProc, TextId{33}, CTLBTN_STYLE_PLAIN | CTLBTN_STYLE_DEFAULT},
        {CHILD_CANCEL, u"BtnCancel", UiCtlBtnProc, TEXT_CANCEL, CTLBTN_STYLE_PLAIN | CTLBTN_STYLE_CANCEL},
    };
    // No positions are set in code for this dialog. The children have names and are created with
    // u"ActCtlChangeEmail", so treat these strings as identifiers and not as captions.
    if (!CreateChildren(children, u"ActCtlChangeEmail")) return;
    for (const u32 label : {CHILD_ADDRESS_LABEL, CHILD_REPEATED_ADDRESS_LABEL, CHILD_PASSWORD_LABEL})
        CtlTextSetColor(Child(label), UI_CREAM);
    // The limits use the same constants as the buffers in Submit, so a change to one must be made
    // to the other.
    CtlEditSetMaxChars(Child(CHILD_ADDRESS), ACCOUNT_NAME_CHARS);
    CtlEditSetMaxChars(Child(CHILD_REPEATED_ADDRESS), ACCOUNT_NAME_CHARS);
    CtlEditSetMaxChars(Child(CHILD_PASSWORD), ACT_PASSWORD_CHARS);
    HandleChild(CHILD_SUBMIT, &CChangeMail::Submit);
    HandleChild(CHILD_CANCEL, &CChangeMail::Cancel);
    // All fields are empty at this point, so this disables the button until the first complete
    // input.
    UpdateSubmitButton();
    FrameSetFocus(Child(CHILD_ADDRESS));
}

// Checks the form, then whether the address is new, then the repetition. The first failed check
// shows its message and ends the attempt before anything is sent.
void CChangeMail::Submit() {
    constexpr TextId TEXT_INVALID_ADDRESS{1276}, TEXT_REPETITION_DIFFERS{316}, TEXT_UNCHANGED{317};
    char16_t address[ACCOUNT_NAME_CHARS], repeatedAddress[ACCOUNT_NAME_CHARS],
        currentAddress[ACCOUNT_NAME_CHARS], normalized[ACCOUNT_NAME_CHARS];
    CtlEditGetText(Child(CHILD_ADDRESS), address, ArrayLength(address));
    CtlEditGetText(Child(CHILD_REPEATED_ADDRESS), repeatedAddress, ArrayLength(repeatedAddress));
    GcGetAccountName(currentAddress, ArrayLength(currentAddress));
    const u32 addressError = GmValidateEmail(normalized, address, ArrayLength(normalized), GM_MAIL_STRICT);
    // With the length, so that the address is not parsed as markup.
    if (addressError)
        return ShowText(
            TextEncode(TEXT_INVALID_ADDRESS, {{TEXT_STR1, address}, {TEXT_NUM1, StrLen(address)}}));
    // StrCmp gives 0 for equal strings. The account name is the current address, so a match means
    // that nothing would change. This comes before the repetition: if the current address is typed
    // first and a different one second, the player sees TEXT_UNCHANGED.
    if (!StrCmp(address, currentAddress)) return ShowText(TextEncode(TEXT_UNCHANGED));
    if (StrCmp(address, repeatedAddress)) return ShowText(TextEncode(TEXT_REPETITION_DIFFERS));
    char16_t password[ACT_PASSWORD_CHARS];
    // Read only after all the checks, so the early returns above leave no copy of the password on
    // the stack.
    CtlEditGetText(Child(CHILD_PASSWORD), password, ArrayLength(password));
    WaitForAnswer(GC_EVENT_EMAIL_CHANGED, GC_REQUEST_CHANGE_EMAIL);
    GcChangeEmail(address, password);
    MemWipe(password, sizeof password);
}

void ActDlgChangeMailProc(const FrameMsg & msg) { UiCtlInstanceProc<CChangeMail>(msg); }
