/*
 * Creates the error dialogs: a frame that holds one box under CHILD_BOX, turns the box's answer
 * into ErrorDismissed or ErrorRetry for the parent, and then destroys itself. The UiErrorShow
 * functions each fetch the text for their kind of failure and hand it to CreateDialogForCode,
 * which chooses the dialog by the error code. Callers with a finished text, or who just need a new
 * login, create their dialog directly.
 */
#include "qv/ui/uierror.h"
#include "base/rtl/str.h"
#include "base/services/url.h"
#include "qv/ui/account/account.h"
#include "qv/ui/controls/uictldlg.h"
#include "qv/ui/controls/uictlinstance.h"
#include "qv/ui/uiapi.h"
#include "qv/ui/uimessage.h"

static constexpr u32 DIALOG_STYLES = FRAME_STYLE_FILL_PARENT | FRAME_STYLE_POPUP;
static constexpr u32 CHILD_BOX = 0;

namespace {

// Covers its parent, notifies it of the player's answer in the message box, and closes with this box.
class CErrorFrame : public UiCtlInstance {
protected:
    template <class Notification>
    void NotifyAndClose() {
        // The parent may destroy this frame while it handles the notification. The id is therefore
        // copied first, and no member is touched afterwards.
        const FrameId frame = Id();
        Notify(Notification{});
        if (FrameIsValid(frame)) FrameDestroy(frame);
    }
    void CloseAsDismissed() { NotifyAndClose<ErrorDismissed>(); }
    void CloseForRetry() { NotifyAndClose<ErrorRetry>(); }
    void ActivateBox(FrameMsgActivate & msg) {
        // The box may not exist yet, or no longer, when this frame is activated.
        if (msg.isActive && Child(CHILD_BOX)) FrameActivate(Child(CHILD_BOX));
    }
};

class CErrorDialog : public CErrorFrame {
public:
    void OnCreate(FrameParam text) override {
        u32 styles = DLGMSG_STYLE_OK | DLGMSG_STYLE_KEEP_OPEN | DLGMSG_STYLE_NOTICE;
        // The caller's choice arrives as a style bit of this frame, because the parameter is taken
        // up by the text.
        if (FrameTestStyles(Id(), UI_ERROR_IS_WIDE)) styles |= DLGMSG_STYLE_WIDE;
        // The handlers are in place before the box is created, so none of its notifications can
        // come too early.
        HandleChild(CHILD_BOX, &CErrorDialog::OpenLink);
        HandleChild<DlgOk>(CHILD_BOX, &CErrorDialog::CloseAsDismissed);
        Handle<FrameMsgActivate>(&CErrorDialog::ActivateBox);
        UiMessageCreate(Id(), CHILD_BOX, styles, text.As<CodedChar>());
    }

private:
    void OpenLink(const LinkClicked & clicked) {
        // By link number, from 1: help, network status, publisher account, closed region, bought gold, open proxy,
        // lost password, password reset, password change.
        constexpr u32 LINK_URL_IDS[] = {URL_ID_NONE, 17, 8, 37, 13, 14, 16, 18, 11, 12};
        // Link 2 opens URL id 8. Link 0 and numbers from 10 on have no page and are ignored.
        if (clicked.linkId < ArrayLength(LINK_URL_IDS) && LINK_URL_IDS[clicked.linkId] != URL_ID_NONE)
            UiOpenUrlId(LINK_URL_IDS[clicked.linkId]);
    }
};

class CErrorQuestion : public CErrorFrame {
public:
    void OnCreate(FrameParam text) override {
        HandleChild<DlgOk>(CHILD_BOX, &CErrorQuestion::CloseForRetry);
        HandleChild<DlgCancel>(CHILD_BOX, &CErrorQuestion::CloseAsDismissed);
        Handle<FrameMsgActivate>(&CErrorQuestion::ActivateBox);
        UiMessageCreate(Id(), CHILD_BOX, DLGMSG_STYLE_OK | DLGMSG_STYLE_CANCEL | DLGMSG_STYLE_QUESTION,
                        text.As<CodedChar>());
    }
};

class CAuthFrame : public CErrorFrame {
public:
    void OnCreate(FrameParam) override {
        // A completed login counts as a retry, so the parent can repeat what the expired session
        // prevented.
        HandleChild<AccountScreenDone>(CHILD_BOX, &CAuthFrame::CloseForRetry);
        HandleChild<DlgCancel>(CHILD_BOX, &CAuthFrame::CloseAsDismissed);
        const FrameId box =
            FrameCreate(Id(), FRAME_STYLE_MODAL | FRAME_STYLE_POPUP, CHILD_BOX, ActDlgAuthProc);
        // Creation can fail; only an existing box gets UiCtlDlgProc in addition to its own
        // procedure.
        if (box) FrameSubclass(box, UiCtlDlgProc);
    }
};

}  // namespace

FrameId UiErrorCreateDialog(FrameId parent, u32 childCode, const CodedChar * text, u32 errorStyles) {
    // The old dialog goes first, so that two children never share the code.
    if (const FrameId previous = FrameGetChild(parent, childCode)) FrameDestroy(previous);
    return FrameCreate(parent, DIALOG_STYLES | errorStyles, childCode, UiCtlInstanceProc<CErrorDialog>, text);
}

FrameId UiAuthDialogCreate(FrameId parent, u32 childCode) {
    return FrameCreate(parent, FRAME_STYLE_FILL_PARENT, childCode, UiCtlInstanceProc<CAuthFrame>);
}

// Depending on the error, the player can log in again, retry, or only read the message.
static FrameId CreateDialogForCode(FrameId parent, u32 childCode, const CodedChar * text, u32 errorCode) {
    constexpr u32 CODE_WITH_LONG_TEXT = 227;
    constexpr TextId TEXT_WITH_CODE{1240};
    char16_t codeText[16];
    // The text is not used here: the player gets the login prompt instead of a message.
    if (errorCode == NET_SESSION_EXPIRED) return UiAuthDialogCreate(parent, childCode);
    if (errorCode == NET_ACCOUNT_IN_USE)
        return FrameCreate(parent, DIALOG_STYLES, childCode, UiCtlInstanceProc<CErrorQuestion>, text);
    // Padded to three digits, so 7 becomes 007. Longer numbers, such as the store's 1751003, are
    // shown in full, and 16 characters hold any u32.
    StrPrintf(codeText, ArrayLength(codeText), u"%03u", errorCode);
    return UiErrorCreateDialog(parent, childCode,
                               TextEncode(TEXT_WITH_CODE, {{TEXT_CODED1, text}, {TEXT_STR2, codeText}}),
                               errorCode == CODE_WITH_LONG_TEXT ? UI_ERROR_IS_WIDE : 0);
}

FrameId UiErrorShowCode(FrameId parent, u32 childCode, u32 errorCode) {
    return CreateDialogForCode(parent, childCode, UiErrorGetCodeText(errorCode), errorCode);
}

FrameId UiErrorShowName(FrameId parent, u32 childCode, u32 errorCode, const char16_t * name) {
    return CreateDialogForCode(parent, childCode, UiErrorGetNameText(errorCode, name), errorCode);
}

FrameId UiErrorShowTravel(FrameId parent, u32 childCode, const TravelFailed & failed) {
    return CreateDialogForCode(parent, childCode, UiErrorGetTravelText(failed), failed.code);
}

FrameId UiErrorShowEvent(FrameId parent, u32 childCode, u32 event, const void * record) {
    // Stays 0 if there is no record, since UiErrorGetEventText then returns before it writes the
    // code.
    u32 errorCode = 0;
    // A separate statement, because the call also fills errorCode: as an argument beside it, the
    // order of evaluation would be open.
    const CodedChar * text = UiErrorGetEventText(event, record, &errorCode);
    return CreateDialogForCode(parent, childCode, text, errorCode);
}
