// Sets the account's public name to the name of one of its characters.
#include "base/rtl/str.h"
#include "engine/controls/ctltext.h"
#include "engine/controls/edit/ctledit.h"
#include "engine/controls/list/ctlframelist.h"
#include "engine/controls/view/ctltextml.h"
#include "qv/char/chcli.h"
#include "qv/char/chcliservice.h"
#include "qv/chat/chat.h"
#include "qv/comm/comm.h"
#include "qv/const/consttext.h"
#include "qv/mission/mscli.h"
#include "qv/net/cli/gc.h"
#include "qv/ui/controls/edit/uictledit.h"
#include "qv/ui/controls/uicolor.h"
#include "qv/ui/controls/uictlbtn.h"
#include "qv/ui/controls/uictldlg.h"
#include "qv/ui/controls/uictlpanel.h"
#include "qv/ui/controls/uictlview.h"
#include "qv/ui/game/controls/gmdocklayout.h"
#include "qv/ui/game/controls/gmselection.h"
#include "qv/ui/game/controls/gmtext.h"
#include "qv/ui/game/merchant/service/vnservices.h"
#include "qv/ui/game/merchant/vntab.h"
#include <algorithm>
#include <string>
#include <vector>

namespace {

// Label of both the tab's button and the button in the confirmation.
constexpr TextId TEXT_SET{58766};

// --- confirmation: the player must type the name

class CConfirm final : public GmDockPanel {  // createParam: the name
    enum : u32 {
        CHILD_TEXT,
        CHILD_NAME,
        CHILD_SET_BUTTON,
        CHILD_CANCEL,
    };

public:
    static void OnClass(FrameMsgClassQuery & query) { query.baseProc = CtlDefDlgProc; }

private:
    void OnCreate(FrameParam param) override {
        constexpr TextId TEXT_TYPE_NAME{58768};
        constexpr u32 BTN_STYLES = CTLBTN_STYLE_PLAIN;
        // This copies the text, so the later comparisons do not depend on the caller's string,
        // which belongs to the tab's list of names.
        m_expectedName = param.As<char16_t>();
        FrameCreate(Id(), FRAME_STYLE_NONE, CHILD_TEXT, CtlTextMlProc,
                    TextEncode(TEXT_TYPE_NAME, {{TEXT_STR1, m_expectedName.c_str()}}));
        FrameCreate(Id(),
                    CTL_STYLE_TAB_STOP | CTL_EDIT_STYLE_ENABLE_IME | CTL_EDIT_STYLE_ALPHA |
                        CTL_EDIT_STYLE_NUMERIC | CTL_EDIT_STYLE_MULTIWORD | CTL_EDIT_STYLE_LOWER_CASE |
                        CTL_EDIT_STYLE_UPPER_CASE,
                    CHILD_NAME, UiCtlEditProc);
        // The button starts disabled because nothing has been typed yet. OnNameEdited enables it.
        FrameCreate(Id(), BTN_STYLES | CTLBTN_STYLE_DEFAULT | FRAME_STYLE_DISABLED, CHILD_SET_BUTTON,
                    UiCtlBtnProc, TextEncode(TEXT_SET));
        FrameCreate(Id(), BTN_STYLES | CTLBTN_STYLE_CANCEL, CHILD_CANCEL, UiCtlBtnProc,
                    TextEncode(TEXT_CANCEL));
        // The same constant sizes the buffer in OnNameEdited, so the limit and the buffer must
        // change together.
        CtlEditSetMaxChars(Child(CHILD_NAME), PUBLIC_NAME_CHARS);
        HandleChild<EditChanged>(CHILD_NAME, &CConfirm::OnNameEdited);
        HandleChild(CHILD_SET_BUTTON, &CConfirm::OnSetClicked);
        HandleChild(CHILD_CANCEL, &CConfirm::OnCancel);
        FrameSetFocus(Child(CHILD_NAME));
    }
    void OnNameEdited() {
        char16_t text[PUBLIC_NAME_CHARS];
        CtlEditGetText(Child(CHILD_NAME), text, ArrayLength(text));
        // The whole text must match, including upper and lower case. For "Ann Lee", both "ann lee"
        // and "Ann Le" leave the button disabled. The test runs again on each edit, so removing a
        // letter from a matching name disables the button again.
        FrameEnable(Child(CHILD_SET_BUTTON), m_expectedName == text);
    }
    // The dialog changes nothing itself. It reports the choice to the tab, which destroys the
    // dialog in OnConfirmed or OnCanceled.
    void OnSetClicked() { Notify(DlgYes{}); }
    void OnCancel() { Notify(DlgCancel{}); }

    void OnLayout(GmDockLayout & layout) override {
        constexpr f32 GAP = 8;
        layout.Add(Child(CHILD_TEXT), GM_DOCK_TOP_ROW);
        layout.AddSpace(GAP, FRAME_MARGIN_TOP);
        layout.Add(Child(CHILD_NAME), GM_DOCK_TOP_ROW);
        layout.AddSpace(GAP, FRAME_MARGIN_TOP);
        // Both buttons dock to the right, so the order of these two calls decides which one is
        // outermost.
        layout.Add(Child(CHILD_CANCEL), GM_DOCK_RIGHT_TOP);
        layout.Add(Child(CHILD_SET_BUTTON), GM_DOCK_RIGHT_TOP);
    }
    void OnMeasure(FrameMsgMeasure & msg) override {
        constexpr f32 WIDTH = 300;
        // The base class measures the children within this width, and only its height is kept: a
        // result of 240 x 90 becomes 300 x 90.
        msg.limit = {WIDTH, 0};
        GmDockPanel::OnMeasure(msg);
        msg.size.x = WIDTH;
    }

    std::u16string m_expectedName;
};

// --- row with a name

class CNameRow final : public GmRow {  // createParam: the coded name
    enum : u32 {
        CHILD_NAME,
        CHILD_CURRENT_LABEL,
    };

public:
    static constexpr u32 STYLE_CURRENT = FRAME_STYLE_EX;  // the account's name now

private:
    void OnCreate(FrameParam name) override {
        constexpr TextId TEXT_CURRENT{63278};
        constexpr u32 STYLES = CTLTEXT_STYLE_MIDDLE | CTLTEXT_STYLE_SINGLE_LINE;
        GmRow::OnCreate(name);
        FrameCreate(Id(), STYLES, CHILD_NAME, CtlTextProc, name.As<CodedChar>());
        // The label exists only in the row of the current name, so code that uses it must test for
        // the child, as OnSize does.
        if (FrameTestStyles(Id(), STYLE_CURRENT))
            FrameSetTextStyle(FrameCreate(Id(), STYLES | CTLTEXT_STYLE_RIGHT, CHILD_CURRENT_LABEL,
                                          CtlTextProc, TextEncode(TEXT_CURRENT)),
                              CONST_STYLE_DEEMPHASIS);
        // Gives the new row its unselected color. The name child must exist by now, because
        // OnSelected colors it.
        OnSelected(false);
    }
    void OnSelected(bool isSelected) override {
        CtlTextSetColor(Child(CHILD_NAME), isSelected ? UI_CREAM : UI_OFF_WHITE);
    }
    void OnMeasure(FrameMsgMeasure & msg) override { msg.size = {msg.limit.x, 32}; }
    void OnSize(const FrameMsgSize & msg) override {
        constexpr f32 PADDING = 6;
        // Leaves 6 on each side: a row 376 wide gives 364. Below a width of 13 the difference
        // would drop under 1 or become negative, so it is held at 1.
        const Coord2f size = {std::max(msg.size.x - 2 * PADDING, 1.0f), msg.size.y};
        // Both texts get the same rectangle. They share the line because the label is aligned to
        // the right.
        for (const u32 text : {CHILD_NAME, CHILD_CURRENT_LABEL})
            if (Child(text)) FrameSetRect(Child(text), {PADDING, 0}, size);
    }
};

// --- the tab

class CAccountName final : public VnTab {
    // A click on CHILD_SET_BUTTON opens CHILD_CONFIRM, and its DlgYes sends the request.
    // CHILD_CONFIRM exists only while the player is being asked, and its existence is the only
    // record of that state: UpdateSetButton and OnSetClicked both test for it.
    enum : u32 {
        CHILD_HELP,
        CHILD_NAMES,
        CHILD_EXIT,
        CHILD_SET_BUTTON,
        CHILD_CONFIRM,
    };

public:
    CAccountName() : VnTab(SERVICE_ACCOUNT_NAME) {}

private:
    void OnCreate(FrameParam param) override;
    void FillList();
    void UpdateSetButton();
    void OnNameActivated(const ListActivated & name) {
        // A double-click is passed on as a click on the button, so both ways lead through
        // OnSetClicked.
        if (name.isDoubleClick) CtlBtnClick(Child(CHILD_SET_BUTTON));
    }
    void OnSetClicked();
    void OnConfirmed();
    void OnCanceled() {
        // The dialog must be gone before the update, because UpdateSetButton keeps the button
        // disabled as long as this child exists.
        DestroyChild(CHILD_CONFIRM);
        UpdateSetButton();
    }
    void OnSuccess() override {
        constexpr TextId TEXT_SUCCESS{58769};
        // Uses the name that was sent, not the selected one, because the selection may have
        // changed since the request.
        CommPostCodedText(CHAT_NOTICE, TextEncode(TEXT_SUCCESS, {{TEXT_STR1, m_requestedName.c_str()}}));
        CloseVendor();
    }
    void OnRequestAnswered() override { UpdateSetButton(); }

    // The code of a row is its index in m_names. With three names, code 2 gives the last one, and
    // a code of 3 would give null, as does a list without a selection. The pointer refers into
    // m_names and is valid only while that vector is unchanged.
    const std::u16string * GetSelectedName() const {
        u32 code = 0;
        return CtlFrameListGetSelection(Child(CHILD_NAMES), &code) && code < m_names.size() ? &m_names[code]
                                                                                            : nullptr;
    }
    // Copes with missing account data, so callers need no null test. The result is a copy.
    static std::u16string GetCurrentName() {
        const AccountData * account = CharCliGetAccountNameData();
        return account ? account->name : u"";
    }

    // FillList gives each row its index here as its code, so the order must not change once the
    // rows exist.
    std::vector<std::u16string> m_names;  // sorted
    // The name in the latest request, kept for the message in OnSuccess.
    std::u16string m_requestedName;
};

void CAccountName::OnCreate(FrameParam param) {
    constexpr FrameFormBits TOP_FULL_WIDTH = FRAME_FORM_LEFT | FRAME_FORM_TOP | FRAME_FORM_RIGHT;
    constexpr FrameFormBits BOTTOM_RIGHT = FRAME_FORM_RIGHT | FRAME_FORM_BOTTOM;
    constexpr Coord2u FORM_SIZE = {376, 456};
    // The list is anchored at all four edges and takes up any change in the tab's size, while the
    // buttons keep their distance from the bottom right corner.
    static constexpr FrameFormControl FORM[] = {
        // child, x, y, width, height, anchored edges
        {CHILD_HELP, 4, 2, 368, 50, TOP_FULL_WIDTH},
        {CHILD_NAMES, 0, 56, 376, 364, TOP_FULL_WIDTH | FRAME_FORM_BOTTOM},
        {CHILD_SET_BUTTON, 150, 426, 124, 28, BOTTOM_RIGHT},
        {CHILD_EXIT, 280, 426, 94, 28, BOTTOM_RIGHT}};
    // This must be static: CHILDREN is constexpr and holds the address of ROWS, which is a
    // constant only for an object with static storage.
    static constexpr CtlViewPage ROWS = {CTLFRAMELIST_STYLE_KEEP_SELECTION, CtlFrameListSelProc};
    static constexpr UiChild CHILDREN[] = {
        // child, name in the form, proc, text, styles
        {CHILD_HELP, nullptr, CtlTextMlProc, TextId{58767}},
        {CHILD_SET_BUTTON, nullptr, UiCtlBtnProc, TEXT_SET, CTLBTN_STYLE_PLAIN},
        {CHILD_EXIT, nullptr, UiCtlBtnProc, TextId{967}, CTLBTN_STYLE_PLAIN},
        {.code = CHILD_NAMES,
         .name = nullptr,
         .proc = UiCtlViewProc,
         .styles = CTLVIEW_STYLE_SCROLL_RIGHT,
         .param = &ROWS}};
    VnTab::OnCreate(param);
    if (!CreateChildren(CHILDREN)) return;
    FrameSetFormFromTable(Id(), u"VnAccountName", FORM_SIZE, static_cast<u32>(std::size(FORM)), FORM);
    FrameSubclass(Child(CHILD_NAMES), UiCtlPanelSkinProc);
    HandleChild<ListSelected>(CHILD_NAMES, &CAccountName::UpdateSetButton);
    HandleChild(CHILD_NAMES, &CAccountName::OnNameActivated);
    HandleChild(CHILD_SET_BUTTON, &CAccountName::OnSetClicked);
    HandleChild(CHILD_EXIT, &CAccountName::CloseVendor);
    // Handlers are registered by child code, so these two can be set before any confirmation
    // exists, and they serve each one that OnSetClicked creates later.
    HandleChild<DlgYes>(CHILD_CONFIRM, &CAccountName::OnConfirmed);
    HandleChild<DlgCancel>(CHILD_CONFIRM, &CAccountName::OnCanceled);
    FillList();
}

void CAccountName::FillList() {
    // Starts out empty and stays so if the character's name is not available. The test of *ownName
    // below relies on this.
    char16_t ownName[PUBLIC_NAME_CHARS] = {};
    CharacterSummary summary;
    const char16_t * characterName = CharCliPlayerGetCharName(MissionCliGetPlayerId());
    if (characterName) ChatCopyWithoutSuffix(ownName, characterName, ArrayLength(ownName));
    // Stops at the first index for which GcGetCharacter fails. Characters with deletion set are
    // not offered.
    for (u32 i = 0; GcGetCharacter(i, &summary); ++i)
        if (!summary.deletion) m_names.push_back(summary.name);
    // Adds the character being played if the loop did not find it, without listing it twice. With
    // "Cora" and "Abel" from the loop and "Bryn" as the own name, the sorted rows are Abel 0, Bryn
    // 1 and Cora 2.
    if (*ownName && std::ranges::find(m_names, ownName) == m_names.end()) m_names.push_back(ownName);
    // Sorting must come before the rows are added, because the index becomes the code of the row.
    std::ranges::sort(m_names);
    for (u32 i = 0; i < m_names.size(); ++i) {
        const u32 styles = m_names[i] == GetCurrentName() ? CNameRow::STYLE_CURRENT : 0;
        CtlFrameListAddItem(Child(CHILD_NAMES), styles, i, UiCtlInstanceProc<CNameRow>,
                            TextEncode(TEXT_PLAIN, {{TEXT_STR1, m_names[i].c_str()}}));
    }
    if (!m_names.empty()) CtlFrameListSetSelection(Child(CHILD_NAMES), 0);
    UpdateSetButton();
}

void CAccountName::UpdateSetButton() {
    const std::u16string * selectedName = GetSelectedName();
    // Needs a selected name that differs from the current one, no pending request and no open
    // confirmation. Whatever changes one of these has to call UpdateSetButton afterwards.
    FrameEnable(Child(CHILD_SET_BUTTON),
                selectedName && !IsWaiting() && !Child(CHILD_CONFIRM) && *selectedName != GetCurrentName());
}

void CAccountName::OnSetClicked() {
    const std::u16string * selectedName = GetSelectedName();
    // A second confirmation would use the same child code as the first, so an open one ends the
    // call.
    if (!selectedName || Child(CHILD_CONFIRM)) return;
    const FrameId confirmDialog = FrameCreate(Id(), FRAME_STYLE_POPUP | FRAME_STYLE_MODAL, CHILD_CONFIRM,
                                              UiCtlInstanceProc<CConfirm>, selectedName->c_str());
    FrameSubclass(confirmDialog, UiCtlDlgProc);
    // The confirmation now exists, so this disables the button behind it.
    UpdateSetButton();
}

// DlgYes carries no name, so the selection is read again here. The request uses the stored copy,
// which OnSuccess also needs.
void CAccountName::OnConfirmed() {
    DestroyChild(CHILD_CONFIRM);
    if (const std::u16string * selectedName = GetSelectedName()) {
        m_requestedName = *selectedName;
        TrackRequestIfSent(CharCliSetAccountName(m_requestedName.c_str()));
    }
    // Runs after the request, so that the button stays disabled while the tab waits for the
    // answer. OnRequestAnswered updates it again.
    UpdateSetButton();
}

}  // namespace

void VnAccountNameProc(const FrameMsg & msg) { UiCtlInstanceProc<CAccountName>(msg); }
