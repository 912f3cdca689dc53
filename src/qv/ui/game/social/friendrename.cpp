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
#include "qv/ui/game/controls/gmplace.h"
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
        CHILD_OLD,
        CHILD_NEW_LABEL,
        CHILD_NEW,
        CHILD_ERROR,
    };
    static constexpr u32 NAME_CHARS = 20;

    void OnCreate(FrameParam param) override;
    void OnType();
    void OnOk();
    void OnAnswer(const FriendRenamed & answer);
    void ShowError(const CodedChar * text) {  // null: none
        if (text) CtlTextSetCodedText(Child(CHILD_ERROR), text);
        if (FrameIsShown(Child(CHILD_ERROR)) == !text) FrameShow(Child(CHILD_ERROR), text != nullptr);
        FrameRelayout(Id());
    }
    void Go() { FrameDestroy(Id()); }

    void Place(GmDockLayout & place) override {
        constexpr f32 SMALL = 2, LARGE = 10;
        constexpr Coord2f BTN = {120, 26};
        constexpr f32 WIDTH = 250;
        const auto row = [&](u32 code, f32 below) {
            place.Add(Child(code), GM_DOCK_TOP_ROW, GmDockLayout::MinWidth(WIDTH));
            if (FrameIsShown(Child(code))) place.AddSpace(below, FRAME_MARGIN_TOP);
        };
        row(CHILD_OLD_LABEL, SMALL);
        row(CHILD_OLD, LARGE);
        row(CHILD_NEW_LABEL, SMALL);
        row(CHILD_NEW, LARGE);
        row(CHILD_ERROR, LARGE);
        if (place.IsMeasuring()) return place.AddSpace(BTN.y, FRAME_MARGIN_TOP);
        place.Add(Child(CHILD_OK), FRAME_MARGIN_USE_WIDTH | FRAME_MARGIN_LEFT | FRAME_MARGIN_TOP, BTN);
        place.Add(Child(CHILD_CANCEL), FRAME_MARGIN_USE_WIDTH | FRAME_MARGIN_RIGHT | FRAME_MARGIN_TOP, BTN);
    }

    NetKey m_account = {};
};

void CFriendRename::OnCreate(FrameParam param) {
    constexpr TextId TEXT_RENAME{445}, TEXT_OLD{87531}, TEXT_NEW{87532};
    if (!VERIFY(param.Is<FriendRecord>())) return;
    const auto & record = *param.As<FriendRecord>();
    m_account = record.account;
    FrameSubclass(Id(), UiCtlDlgProc);
    const UiChild children[] = {
        {CHILD_OLD_LABEL, nullptr, CtlTextProc, TEXT_OLD},
        {CHILD_OLD, nullptr, UiCtlEditProc},
        {CHILD_NEW_LABEL, nullptr, CtlTextProc, TEXT_NEW},
        {CHILD_NEW, nullptr, UiCtlEditProc, TEXT_EMPTY, CTL_STYLE_TAB_STOP | CTL_EDIT_STYLE_ENABLE_IME},
        {CHILD_ERROR, nullptr, CtlTextProc, TEXT_EMPTY, FRAME_STYLE_HIDDEN},
        {CHILD_OK, nullptr, UiCtlBtnProc, TEXT_RENAME,
         CTLBTN_STYLE_PLAIN | CTLBTN_STYLE_DEFAULT | FRAME_STYLE_DISABLED},
        {CHILD_CANCEL, nullptr, UiCtlBtnProc, TextId{444}, CTLBTN_STYLE_PLAIN | CTLBTN_STYLE_CANCEL},
    };
    if (!CreateChildren(children)) return;
    CtlEditSetText(Child(CHILD_OLD), record.accountName);
    CtlEditSetReadOnly(Child(CHILD_OLD), true);
    CtlEditSetMaxChars(Child(CHILD_NEW), NAME_CHARS);
    CtlTextSetColor(Child(CHILD_ERROR), UI_RED);
    HandleChild<EditChanged>(CHILD_NEW, &CFriendRename::OnType);
    HandleChild(CHILD_OK, &CFriendRename::OnOk);
    HandleChild(CHILD_CANCEL, &CFriendRename::Go);
    Listen<FriendRenamed>(&CFriendRename::OnAnswer);
    FrameSetFocus(Child(CHILD_NEW));
}

// What others could not read, or would not want to, is marked.
void CFriendRename::OnType() {
    constexpr TextId TEXT_UNREADABLE{715}, TEXT_UNWANTED{1275};
    char16_t typed[NAME_CHARS], clean[NAME_CHARS];
    u32 failures = 0;
    CtlEditGetText(Child(CHILD_NEW), typed, NAME_CHARS);
    TextId fault = GmChatTextSanitize(clean, typed, NAME_CHARS, GcGetTerritory(), false, &failures)
                       ? TEXT_UNREADABLE
                       : TEXT_NONE;
    for (char16_t * at = clean; *at; ++at) {  // it could begin markup: lists leave it out
        if (*at != '<') continue;
        *at = ' ';
        fault = TEXT_UNREADABLE;
    }
    if (fault == TEXT_NONE) {
        ChatFilterApply(clean, 1);
        if (StrCmp(clean, typed)) fault = TEXT_UNWANTED;
    }
    std::vector<u32> marks(StrLen(typed));
    for (usize i = 0; i < marks.size(); ++i) marks[i] = clean[i] != typed[i];
    CtlEditSetHighlights(Child(CHILD_NEW), static_cast<u32>(marks.size()), marks.data());
    ShowError(fault == TEXT_NONE ? nullptr : TextEncode(fault, {{TEXT_STR1, typed}}));
    const bool isEmpty = std::u16string_view(typed).find_first_not_of(u' ') == std::u16string_view::npos;
    FrameEnable(Child(CHILD_OK), !isEmpty && fault == TEXT_NONE);
}

void CFriendRename::OnOk() {
    const FriendRecord * record = FriendFindByAccount(m_account);
    if (!record) return Go();
    char16_t name[NAME_CHARS];
    CtlEditGetText(Child(CHILD_NEW), name, NAME_CHARS);
    for (const u32 child : {CHILD_NEW, CHILD_OK})
        FrameEnable(Child(child), false);  // he may leave before the answer
    FriendRename(record->friendId, name);
}

void CFriendRename::OnAnswer(const FriendRenamed & answer) {
    if (!answer.error) return Go();
    FrameEnable(Child(CHILD_NEW), true);
    ShowError(TextEncode(CommErrorTextId(answer.error), {{TEXT_STR1, answer.name}}));
}

}  // namespace

void FriendRenameProc(const FrameMsg & msg) { UiCtlInstanceProc<CFriendRename>(msg); }
