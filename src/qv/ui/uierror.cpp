#include "qv/ui/uierror.h"
#include "base/rtl/str.h"
#include "base/services/url.h"
#include "qv/ui/account/account.h"
#include "qv/ui/controls/uictldlg.h"
#include "qv/ui/controls/uictlinstance.h"
#include "qv/ui/uiapi.h"
#include "qv/ui/uimessage.h"

static constexpr u32 DIALOG = FRAME_STYLE_FILL_PARENT | FRAME_STYLE_POPUP;
static constexpr u32 DIALOG_HAS_LINKS = FRAME_STYLE_EX, DIALOG_WIDE = FRAME_STYLE_EX << 1;
static constexpr u32 CHILD_BOX = 0;

namespace {

// Stands over its parent, tells it how its box has ended, and ends with it.
class CErrorFrame : public UiCtlInstance {
protected:
    template <class How>
    void End() {
        const FrameId frame = Id();
        Notify(How{});
        if (FrameIsValid(frame)) FrameDestroy(frame);
    }
    void EndDone() { End<ErrorDone>(); }
    void EndRetry() { End<ErrorRetry>(); }
    void KeepInFront(FrameMsgActivate & msg) {
        if (msg.isActive && Child(CHILD_BOX)) FrameActivate(Child(CHILD_BOX));
    }
};

class CErrorDialog : public CErrorFrame {
public:
    void OnCreate(FrameParam text) override {
        u32 styles = DLGMSG_STYLE_OK | DLGMSG_STYLE_KEEP_OPEN;
        if (!FrameTestStyles(Id(), DIALOG_HAS_LINKS)) styles |= DLGMSG_STYLE_NOTICE;
        if (FrameTestStyles(Id(), DIALOG_WIDE)) styles |= DLGMSG_STYLE_WIDE;
        When(CHILD_BOX, &CErrorDialog::OpenLink);
        When<DlgOk>(CHILD_BOX, &CErrorDialog::EndDone);
        Handle<FrameMsgActivate>(&CErrorDialog::KeepInFront);
        UiMessageCreate(Id(), CHILD_BOX, styles, text.As<CodedChar>());
    }

private:
    void OpenLink(const LinkClicked & clicked) {
        // Help, news of the network, the publisher's account, a closed region, bought gold, an open proxy, a lost
        // password, its reset, its change.
        constexpr u32 PAGES[] = {URL_ID_NONE, 17, 8, 37, 13, 14, 16, 18, 11, 12};
        if (clicked.link < ArrayLength(PAGES) && PAGES[clicked.link] != URL_ID_NONE)
            UiOpenUrlId(PAGES[clicked.link]);
    }
};

class CErrorQuestion : public CErrorFrame {
public:
    void OnCreate(FrameParam text) override {
        When<DlgOk>(CHILD_BOX, &CErrorQuestion::EndRetry);
        When<DlgCancel>(CHILD_BOX, &CErrorQuestion::EndDone);
        Handle<FrameMsgActivate>(&CErrorQuestion::KeepInFront);
        UiMessageCreate(Id(), CHILD_BOX, DLGMSG_STYLE_OK | DLGMSG_STYLE_CANCEL | DLGMSG_STYLE_QUESTION,
                        text.As<CodedChar>());
    }
};

class CAuthFrame : public CErrorFrame {
public:
    void OnCreate(FrameParam) override {
        When<AccountScreenDone>(CHILD_BOX, &CAuthFrame::EndRetry);
        When<DlgCancel>(CHILD_BOX, &CAuthFrame::EndDone);
        const FrameId box =
            FrameCreate(Id(), FRAME_STYLE_MODAL | FRAME_STYLE_POPUP, CHILD_BOX, ActDlgAuthProc);
        if (box) FrameSubclass(box, UiCtlDlgProc);
    }
};

}  // namespace

FrameId UiErrorCreateDialog(FrameId parent, u32 childCode, const CodedChar * text, bool hasLinks,
                            bool isWide) {
    const u32 styles = DIALOG | (hasLinks ? DIALOG_HAS_LINKS : 0) | (isWide ? DIALOG_WIDE : 0);
    if (const FrameId previous = FrameGetChild(parent, childCode)) FrameDestroy(previous);
    return FrameCreate(parent, styles, childCode, UiCtlInstanceProc<CErrorDialog>, text);
}

FrameId UiAuthDialogCreate(FrameId parent, u32 childCode) {
    return FrameCreate(parent, FRAME_STYLE_FILL_PARENT, childCode, UiCtlInstanceProc<CAuthFrame>);
}

// What can be done about it: log in again, try again, or read it.
static FrameId CreateCodeDialog(FrameId parent, u32 childCode, const CodedChar * text, u32 code) {
    constexpr u32 LONG_STORY = 227;
    constexpr TextId TEXT_WITH_CODE{1240};
    char16_t number[16];
    if (code == NET_SESSION_EXPIRED) return UiAuthDialogCreate(parent, childCode);
    if (code == NET_ACCOUNT_IN_USE)
        return FrameCreate(parent, DIALOG, childCode, UiCtlInstanceProc<CErrorQuestion>, text);
    StrPrintf(number, ArrayLength(number), u"%03u", code);
    return UiErrorCreateDialog(parent, childCode,
                               TextEncode(TEXT_WITH_CODE, {{TEXT_CODED1, text}, {TEXT_STR2, number}}), false,
                               code == LONG_STORY);
}

FrameId UiErrorShowCode(FrameId parent, u32 childCode, u32 code) {
    return CreateCodeDialog(parent, childCode, UiErrorGetCodeText(code), code);
}

FrameId UiErrorShowName(FrameId parent, u32 childCode, u32 code, const char16_t * name) {
    return CreateCodeDialog(parent, childCode, UiErrorGetNameText(code, name), code);
}

FrameId UiErrorShowTravel(FrameId parent, u32 childCode, const TravelFailed & failed) {
    return CreateCodeDialog(parent, childCode, UiErrorGetTravelText(failed), failed.code);
}

FrameId UiErrorShowEvent(FrameId parent, u32 childCode, u32 event, const void * record) {
    u32 code = 0;
    const CodedChar * text = UiErrorGetEventText(event, record, &code);
    return CreateCodeDialog(parent, childCode, text, code);
}
