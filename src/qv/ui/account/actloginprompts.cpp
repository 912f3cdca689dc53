// Dialogs for further input during the login: the choice between several game accounts, and the security code.
#include "base/os/system/ansi.h"
#include "base/rtl/str.h"
#include "base/services/url.h"
#include "engine/controls/ctldef.h"
#include "engine/controls/list/ctlframelist.h"
#include "engine/controls/view/ctltextml.h"
#include "qv/const/consttext.h"
#include "qv/mission/mscli.h"
#include "qv/net/cli/gc.h"
#include "qv/ui/account/actsteps.h"
#include "qv/ui/controls/edit/uictledit.h"
#include "qv/ui/controls/uictlbtn.h"
#include "qv/ui/controls/uictllayoutpanel.h"
#include "qv/ui/controls/uictltext.h"
#include "qv/ui/controls/uictlview.h"
#include "qv/ui/uiapi.h"

// Runs two dialogs that need an answer from the player before the login can go on. The first fills
// a list from GcGetGameAccounts and uses the index of the selected line to fetch the name again,
// which it reports with AccountChosen. The second sends the typed code directly with
// GcSendSecurityCode, then stays open with its input disabled. Both create their children first,
// then connect handlers, set states and build the layout, because the later steps look the
// children up by code. If the children cannot be created, none of those steps run.
static constexpr u32 URL_ACCOUNTS = 10;
static constexpr TextId TEXT_LOG_IN{173};
static constexpr u32 OK_STYLES = CTLBTN_STYLE_PLAIN | CTLBTN_STYLE_DEFAULT,
                     CANCEL_STYLES = CTLBTN_STYLE_PLAIN | CTLBTN_STYLE_CANCEL;
static constexpr f32 BTN_WIDTH = 100;

// --- choice of the account

static void AccountLineProc(const FrameMsg & msg) {
    constexpr f32 HEIGHT = 30;  // without the insets
    // FrameCallBaseProc below depends on the base named here, so this query is answered at once
    // and not passed on.
    if (msg.id == FrameMsgClassQuery::ID) {
        msg.Data<FrameMsgClassQuery>().baseProc = UiCtlTextSelectableProc;
        return;
    }
    // The base handles the message first and fills in its own size. Only the height is then
    // replaced, so the width remains the one the base measured. In the other order the base could
    // overwrite the 30.
    FrameCallBaseProc(msg);
    if (msg.id == FrameMsgMeasure::ID) msg.Data<FrameMsgMeasure>().size.y = HEIGHT;
}

namespace {

// The owner learns the result only from notifications: AccountChosen with a name, or DlgCancel.
class CChooseAccount final : public UiCtlLayoutPanel {
public:
    static void OnClass(FrameMsgClassQuery & query) { query.baseProc = CtlDefDlgProc; }

private:
    enum ChildCode : u32 {
        CHILD_TEXT,
        CHILD_LIST,
        CHILD_CANCEL,
        CHILD_OK,
    };
    void OnCreate(FrameParam) override;

    // CHILD_LIST is the scrolling view, and the list itself is the page inside it. List functions
    // need this frame, not the view, and it exists only after CreateChildren has succeeded.
    FrameId GetList() const { return CtlViewGetPage(Child(CHILD_LIST)); }
    // Shared by the button and the double click. Without a selection, or if the index no longer
    // yields an account, nothing is sent and the dialog stays as it is.
    void ChooseSelectedAccount() {
        u32 selectedIndex;
        if (!CtlFrameListGetSelection(GetList(), &selectedIndex)) return;
        char16_t name[ACCOUNT_NAME_CHARS];
        if (GcGetGameAccounts(selectedIndex, name)) Notify(AccountChosen{name});
    }
    // A single activation only moves the selection, so the player can still change it before
    // pressing the button.
    void OnListActivated(const ListActivated & activated) {
        if (activated.isDoubleClick) ChooseSelectedAccount();
    }
    void Cancel() { Notify(DlgCancel{}); }
    void OpenAccountPage() { UiOpenUrlId(URL_ACCOUNTS); }
};

}  // namespace

void CChooseAccount::OnCreate(FrameParam) {
    // The view receives this page description by address through its param, so it has to exist
    // until CreateChildren has run.
    constexpr CtlViewPage LIST_PAGE = {CTLFRAMELIST_STYLE_AUTO_SELECT, CtlFrameListSelProc};
    const UiChild CHILDREN[] = {
        {CHILD_TEXT, nullptr, CtlTextMlProc, TextId{88097}},
        {.code = CHILD_LIST,
         .proc = UiCtlViewProc,
         .styles = CTLVIEW_STYLE_SCROLL_RIGHT,
         .param = &LIST_PAGE},
        {CHILD_OK, nullptr, UiCtlBtnProc, TEXT_LOG_IN, OK_STYLES},
        {CHILD_CANCEL, nullptr, UiCtlBtnProc, TEXT_CANCEL, CANCEL_STYLES},
    };
    if (!CreateChildren(CHILDREN)) return;
    HandleChild<LinkClicked>(CHILD_TEXT, &CChooseAccount::OpenAccountPage);
    HandleChild(CHILD_LIST, &CChooseAccount::OnListActivated);
    HandleChild(CHILD_OK, &CChooseAccount::ChooseSelectedAccount);
    HandleChild(CHILD_CANCEL, &CChooseAccount::Cancel);
    char16_t name[ACCOUNT_NAME_CHARS];
    // The accounts have no separate count: the loop ends at the first index that GcGetGameAccounts
    // refuses. Each line gets its account index i, which ChooseSelectedAccount later passes back
    // to the same function, so the numbering must stay the same in both places.
    for (u32 i = 0; GcGetGameAccounts(i, name); ++i)
        CtlFrameListAddItem(GetList(), FRAME_STYLE_NONE, i, AccountLineProc,
                            TextEncode(TEXT_PLAIN, {{TEXT_STR1, name}}));
    // With no accounts there is nothing to select, so only Cancel remains usable. The state is set
    // once, after the list has been filled.
    FrameEnable(Child(CHILD_OK), !CtlFrameListIsEmpty(GetList()));

    const f32 gap = FrameGetFontHeight(Id());
    m_layout.BeginColumn();
    m_layout.AddFrame(CHILD_TEXT, CTLLAYOUT_FILL_WIDTH, CTLLAYOUT_TOP).SetMargins({.bottom = gap});
    // The buttons are attached to the bottom before the list is added. Their top margin and the
    // bottom margin of the text keep one line of space on both sides of the list.
    m_layout.BeginRow(CTLLAYOUT_CENTRE, CTLLAYOUT_BOTTOM).SetMargins({.top = gap});
    m_layout.AddFrame(CHILD_OK, CTLLAYOUT_LEFT, CTLLAYOUT_MIDDLE).SetMinSize({.x = BTN_WIDTH});
    m_layout.AddSpace(gap);
    m_layout.AddFrame(CHILD_CANCEL, CTLLAYOUT_LEFT, CTLLAYOUT_MIDDLE).SetMinSize({.x = BTN_WIDTH});
    m_layout.End();
    // Added last because it fills whatever height the text and the buttons leave.
    m_layout.AddFrame(CHILD_LIST, CTLLAYOUT_FILL_WIDTH, CTLLAYOUT_FILL_HEIGHT);
    m_layout.End();
}

void ActDlgChooseProc(const FrameMsg & msg) { UiCtlInstanceProc<CChooseAccount>(msg); }

// --- security code

namespace {

// The code is not reported to the owner, as the chosen account is. SendCode passes it on itself,
// and the only notification sent from here is DlgCancel.
class CSecurityCode final : public UiCtlLayoutPanel {
public:
    static void OnClass(FrameMsgClassQuery & query) { query.baseProc = CtlDefDlgProc; }

private:
    enum ChildCode : u32 {
        CHILD_TEXT,
        CHILD_PAGE,
        CHILD_LABEL,
        CHILD_CODE,
        CHILD_REMEMBER,
        CHILD_SEND,
        CHILD_CANCEL,
    };
    // Leaves room for eight characters in the buffer of SendCode.
    static constexpr u32 CODE_CHARS = 9;  // with the terminator

    void OnCreate(FrameParam kind) override;

    // One character is enough to enable the button. The length of the code is not checked here.
    void UpdateButton() { FrameEnable(Child(CHILD_SEND), CtlEditGetTextLength(Child(CHILD_CODE)) != 0); }
    // Reached from the button and from the Enter key. The code is copied to the stack only for the
    // call and wiped as soon as it has been passed on.
    void SendCode() {
        char16_t code[CODE_CHARS];
        CtlEditGetText(Child(CHILD_CODE), code, ArrayLength(code));
        // The Enter key gets here even while the button is disabled, so an empty field has to be
        // caught again.
        if (!*code) return;
        GcSendSecurityCode(code, CtlBtnIsChecked(Child(CHILD_REMEMBER)));
        MemWipe(code, sizeof code);
        // The dialog stays open until the login has ended, but the server expects only one code.
        for (const u32 child : {CHILD_SEND, CHILD_CODE}) FrameEnable(Child(child), false);
    }
    void Cancel() { Notify(DlgCancel{}); }
    void OpenAccountPage() { UiOpenUrlId(URL_ACCOUNTS); }
};

}  // namespace

void CSecurityCode::OnCreate(FrameParam kind) {
    // Any other kind, and a missing one, which ValueOr turns into 0, selects the text about the
    // mail. For example, 4 gives TEXT_FROM_APP, while 2 gives TEXT_FROM_MAIL.
    constexpr u32 KIND_FROM_APP = 4;
    constexpr TextId TEXT_FROM_APP{26201}, TEXT_FROM_MAIL{88922}, TEXT_PAGE{100278}, TEXT_REMEMBER{100277};
    constexpr u32 EDIT_STYLES = CTL_EDIT_STYLE_NUMERIC | CTL_EDIT_STYLE_NO_WHITESPACE;
    char address[URL_CHARS];
    char16_t page[URL_CHARS];
    // The address is fetched as UTF-8 and converted to UTF-16 so that it can be inserted into
    // TEXT_PAGE. It serves for display only: a click on the link opens the page by URL_ACCOUNTS.
    UrlGet(URL_ACCOUNTS, ArrayLength(address), address);
    StrFromUtf8(page, address, ArrayLength(page));
    const bool isFromApp = kind.ValueOr(0u) == KIND_FROM_APP;
    const UiChild children[] = {
        {CHILD_TEXT, nullptr, CtlTextMlProc, isFromApp ? TEXT_FROM_APP : TEXT_FROM_MAIL},
        {CHILD_LABEL, nullptr, UiCtlLabelProc, TextId{100276}},
        {CHILD_CODE, u"EditCode", UiCtlEditProc, {}, EDIT_STYLES},
        {CHILD_REMEMBER, nullptr, UiCtlBtnProc, TEXT_REMEMBER, CTLBTN_STYLE_TOGGLE},
        {CHILD_SEND, nullptr, UiCtlBtnProc, TEXT_LOG_IN, OK_STYLES},
        {CHILD_CANCEL, nullptr, UiCtlBtnProc, TEXT_CANCEL, CANCEL_STYLES},
        {.code = CHILD_PAGE, .proc = CtlTextMlProc, .param = TextEncode(TEXT_PAGE, {{TEXT_STR1, page}})},
    };
    if (!CreateChildren(children)) return;
    HandleChild<EditChanged>(CHILD_CODE, &CSecurityCode::UpdateButton);
    HandleChild<EditEnter>(CHILD_CODE, &CSecurityCode::SendCode);
    HandleChild(CHILD_SEND, &CSecurityCode::SendCode);
    HandleChild(CHILD_CANCEL, &CSecurityCode::Cancel);
    HandleChild<LinkClicked>(CHILD_TEXT, &CSecurityCode::OpenAccountPage);
    HandleChild<LinkClicked>(CHILD_PAGE, &CSecurityCode::OpenAccountPage);
    CtlEditSetMaxChars(Child(CHILD_CODE), CODE_CHARS);
    CtlBtnSetChecked(Child(CHILD_REMEMBER), true);
    // The field starts empty and no EditChanged has arrived yet, so the state that UpdateButton
    // would give is set by hand.
    FrameEnable(Child(CHILD_SEND), false);
    FrameSetFocus(Child(CHILD_CODE));

    const f32 gap = FrameGetFontHeight(Id()) / 2;
    m_layout.BeginColumn();
    for (const u32 child : {CHILD_TEXT, CHILD_LABEL, CHILD_CODE, CHILD_REMEMBER}) {
        // The code field keeps to the left at its own width, but at least BTN_WIDTH, while the
        // texts and the check box take the full width.
        m_layout.AddFrame(child, child == CHILD_CODE ? CTLLAYOUT_LEFT : CTLLAYOUT_FILL_WIDTH, CTLLAYOUT_TOP)
            .SetMinSize({.x = BTN_WIDTH});
        m_layout.AddSpace(gap);
    }
    m_layout.AddButtons({CHILD_SEND, CHILD_CANCEL}, BTN_WIDTH, gap, CTLLAYOUT_CENTRE, CTLLAYOUT_BOTTOM);
    // The buttons already hold the bottom edge, so this text comes directly below the check box
    // although it is added after them.
    m_layout.AddFrame(CHILD_PAGE, CTLLAYOUT_FILL_WIDTH, CTLLAYOUT_TOP);
    m_layout.End();
}

void ActDlgCodeProc(const FrameMsg & msg) { UiCtlInstanceProc<CSecurityCode>(msg); }
