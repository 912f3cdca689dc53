#include "qv/ui/game/social/friendrename.h"
#include "base/rtl/str.h"
#include "engine/controls/ctltext.h"
#include "net/gamelib/gmchat.h"
#include "qv/comm/comm.h"
#include "qv/friend/friend.h"
#include "qv/net/cli/gc.h"
#include "qv/ui/controls/edit/uictledit.h"
#include "qv/ui/controls/uicolor.h"
#include "qv/ui/controls/uictlbtn.h"
#include "qv/ui/controls/uictldlg.h"
#include "qv/ui/controls/uictlinstance.h"
#include "qv/ui/game/controls/gmdocklayout.h"
#include <string_view>
#include <vector>

namespace {

class CFriendRename final : public GmDockPanel {
public:
    static void OnClass(FrameMsgClassQuery & query) { query.baseProc = CtlDefDlgProc; }

private:
    enum ChildCode : u32 {
        CHILD_OK,
        CHILD_CANCEL,
        CHILD_OLD_LABEL,
        CHILD_OLD_NAME,
        CHILD_NEW_LABEL,
        CHILD_NEW_NAME,
        CHILD_ERROR,
    };
    static constexpr u32 NAME_CHARS = 20;

    void OnCreate(FrameParam param) override;
    void OnNameEdited();
    void OnOkClicked();
    void OnRenamed(const FriendRenamed & answer);
    void ShowError(const CodedChar * text) {  // null: none
        if (text) CtlTextSetCodedText(Child(CHILD_ERROR), text);
        if (FrameIsShown(Child(CHILD_ERROR)) == !text) FrameShow(Child(CHILD_ERROR), text != nullptr);
        FrameRelayout(Id());
    }
    void CloseDialog() { FrameDestroy(Id()); }

    void OnLayout(GmDockLayout & layout) override {
        constexpr f32 LABEL_SPACING = 2, FIELD_SPACING = 10;
        constexpr Coord2f BTN_SIZE = {120, 26};
        constexpr f32 WIDTH = 250;
        const auto addRow = [&](u32 childCode, f32 spaceBelow) {
            layout.Add(Child(childCode), GM_DOCK_TOP_ROW, GmDockLayout::MinWidth(WIDTH));
            if (FrameIsShown(Child(childCode))) layout.AddSpace(spaceBelow, FRAME_MARGIN_TOP);
        };
        addRow(CHILD_OLD_LABEL, LABEL_SPACING);
        addRow(CHILD_OLD_NAME, FIELD_SPACING);
        addRow(CHILD_NEW_LABEL, LABEL_SPACING);
        addRow(CHILD_NEW_NAME, FIELD_SPACING);
        addRow(CHILD_ERROR, FIELD_SPACING);
        if (layout.IsMeasuring()) return layout.AddSpace(BTN_SIZE.y, FRAME_MARGIN_TOP);
        layout.Add(Child(CHILD_OK), FRAME_MARGIN_CONSUME_WIDTH | FRAME_MARGIN_LEFT | FRAME_MARGIN_TOP,
                   BTN_SIZE);
        layout.Add(Child(CHILD_CANCEL), FRAME_MARGIN_CONSUME_WIDTH | FRAME_MARGIN_RIGHT | FRAME_MARGIN_TOP,
                   BTN_SIZE);
    }

    NetKey m_account = {};
};

void CFriendRename::OnCreate(FrameParam param) {
    constexpr TextId TEXT_KEEP_NAME{444}, TEXT_RENAME{445}, TEXT_OLD{87531}, TEXT_NEW{87532};
    if (!VERIFY(param.Is<FriendRecord>())) return;
    const auto & record = *param.As<FriendRecord>();
    m_account = record.account;
    FrameSubclass(Id(), UiCtlDlgProc);
    const UiChild children[] = {
        // child, name in the form, proc, text, styles
        {CHILD_OLD_LABEL, nullptr, CtlTextProc, TEXT_OLD},
        {CHILD_OLD_NAME, nullptr, UiCtlEditProc},
        {CHILD_NEW_LABEL, nullptr, CtlTextProc, TEXT_NEW},
        {CHILD_NEW_NAME, nullptr, UiCtlEditProc, TEXT_EMPTY, CTL_STYLE_TAB_STOP | CTL_EDIT_STYLE_ENABLE_IME},
        {CHILD_ERROR, nullptr, CtlTextProc, TEXT_EMPTY, FRAME_STYLE_HIDDEN},
        {CHILD_OK, nullptr, UiCtlBtnProc, TEXT_RENAME,
         CTLBTN_STYLE_PLAIN | CTLBTN_STYLE_DEFAULT | FRAME_STYLE_DISABLED},
        {CHILD_CANCEL, nullptr, UiCtlBtnProc, TEXT_KEEP_NAME, CTLBTN_STYLE_PLAIN | CTLBTN_STYLE_CANCEL},
    };
    if (!CreateChildren(children)) return;
    CtlEditSetText(Child(CHILD_OLD_NAME), record.accountName);
    CtlEditSetReadOnly(Child(CHILD_OLD_NAME), true);
    CtlEditSetMaxChars(Child(CHILD_NEW_NAME), NAME_CHARS);
    CtlTextSetColor(Child(CHILD_ERROR), UI_RED);
    HandleChild<EditChanged>(CHILD_NEW_NAME, &CFriendRename::OnNameEdited);
    HandleChild(CHILD_OK, &CFriendRename::OnOkClicked);
    HandleChild(CHILD_CANCEL, &CFriendRename::CloseDialog);
    Listen<FriendRenamed>(&CFriendRename::OnRenamed);
    FrameSetFocus(Child(CHILD_NEW_NAME));
}

// Highlights invalid characters and offensive words.
void CFriendRename::OnNameEdited() {
    constexpr TextId TEXT_INVALID_CHARS{715}, TEXT_OFFENSIVE{1275};
    constexpr u32 FILTER_LEVEL = 1;
    char16_t typed[NAME_CHARS], filtered[NAME_CHARS];
    u32 failureFlags = 0;
    CtlEditGetText(Child(CHILD_NEW_NAME), typed, NAME_CHARS);
    TextId errorText = GmChatTextSanitize(filtered, typed, NAME_CHARS, GcGetTerritory(),
                                          GM_CHAT_LOCAL_SCRIPTS, &failureFlags)
                           ? TEXT_INVALID_CHARS
                           : TEXT_NONE;
    for (char16_t * character = filtered; *character; ++character) {  // '<' could start markup in lists
        if (*character != '<') continue;
        *character = ' ';
        errorText = TEXT_INVALID_CHARS;
    }
    if (errorText == TEXT_NONE) {
        ChatFilterApply(filtered, FILTER_LEVEL);
        if (StrCmp(filtered, typed)) errorText = TEXT_OFFENSIVE;
    }
    std::vector<u32> isInvalid(StrLen(typed));
    for (usize i = 0; i < isInvalid.size(); ++i) isInvalid[i] = filtered[i] != typed[i];
    CtlEditSetHighlights(Child(CHILD_NEW_NAME), static_cast<u32>(isInvalid.size()), isInvalid.data());
    ShowError(errorText == TEXT_NONE ? nullptr : TextEncode(errorText, {{TEXT_STR1, typed}}));
    const bool isEmpty = std::u16string_view(typed).find_first_not_of(u' ') == std::u16string_view::npos;
    FrameEnable(Child(CHILD_OK), !isEmpty && errorText == TEXT_NONE);
}

void CFriendRename::OnOkClicked() {
    const FriendRecord * record = FriendFindByAccount(m_account);
    if (!record) return CloseDialog();
    char16_t name[NAME_CHARS];
    CtlEditGetText(Child(CHILD_NEW_NAME), name, NAME_CHARS);
    // until the answer
    for (const u32 child : {CHILD_NEW_NAME, CHILD_OK, CHILD_CANCEL}) FrameEnable(Child(child), false);
    FriendRename(record->friendId, name);
}

void CFriendRename::OnRenamed(const FriendRenamed & answer) {
    if (!answer.error) return CloseDialog();
    for (const u32 child : {CHILD_NEW_NAME, CHILD_CANCEL}) FrameEnable(Child(child), true);
    ShowError(TextEncode(CommErrorTextId(answer.error), {{TEXT_STR1, answer.name}}));
}

}  // namespace

void FriendRenameProc(const FrameMsg & msg) { UiCtlInstanceProc<CFriendRename>(msg); }
