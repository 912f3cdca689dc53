// Manages templates: rename, delete, and browse folders.
#include "engine/controls/ctltext.h"
#include "engine/controls/view/ctlpage.h"
#include "qv/comm/comm.h"
#include "qv/ui/controls/edit/uictledit.h"
#include "qv/ui/controls/uictlbtn.h"
#include "qv/ui/controls/uictldlg.h"
#include "qv/ui/controls/uictllayoutpanel.h"
#include "qv/ui/controls/uictlview.h"
#include "qv/ui/game/controls/gmdocklayout.h"
#include "qv/ui/game/controls/gmtext.h"
#include "qv/ui/game/templates/tmplbrowser.h"
#include "qv/ui/game/templates/tmplrules.h"
#include "qv/ui/game/view/gmwindows.h"
#include "qv/ui/uievents.h"
#include "qv/ui/uimessage.h"
#include <string>

constexpr TextId TEXT_RENAME{63266};

namespace {

// --- rename dialog

struct RenameParam {
    u32 id;
    const char16_t * folder;
};

class CRename final : public UiCtlLayoutPanel {
    enum : u32 {
        CHILD_CANCEL,
        CHILD_RENAME,
        CHILD_NAME,
        CHILD_LABEL,
    };
    static constexpr u32 NAME_CHARS = 260;

    void OnCreate(FrameParam param) override {
        constexpr TextId TEXT_NAME{63267}, TEXT_TITLE{63268};
        if (!VERIFY(param.Is<RenameParam>())) return;
        const auto & params = *param.As<RenameParam>();
        m_id = params.id;
        m_folder = params.folder;
        const UiChild children[] = {
            // child, name in the form, proc, text, styles
            {CHILD_CANCEL, u"BtnCancel", UiCtlBtnProc, TEXT_CANCEL, CTLBTN_STYLE_PLAIN | CTLBTN_STYLE_CANCEL},
            {CHILD_RENAME, u"BtnRename", UiCtlBtnProc, TEXT_RENAME,
             CTLBTN_STYLE_PLAIN | FRAME_STYLE_DISABLED},
            {CHILD_NAME, u"EdtName", UiCtlEditProc, TEXT_EMPTY,
             CTL_STYLE_TAB_STOP | CTL_EDIT_STYLE_ENABLE_IME},
            {CHILD_LABEL, u"TxtName", CtlTextProc, TEXT_NAME, CTLTEXT_STYLE_SINGLE_LINE},
        };
        if (!CreateChildren(children)) return;
        FrameSetTitle(Id(), TextEncode(TEXT_TITLE, {{TEXT_STR1, AcctCliTemplateGetName(m_id)}}));
        CtlEditSetMaxChars(Child(CHILD_NAME), NAME_CHARS);
        FrameSetFocus(Child(CHILD_NAME));
        m_layout.BeginColumn();
        m_layout.BeginRow(CTLLAYOUT_FILL_WIDTH, CTLLAYOUT_TOP).SetMargins({0, 0, 0, 8});
        m_layout.AddFrame(CHILD_LABEL, CTLLAYOUT_LEFT, CTLLAYOUT_MIDDLE).SetMargins({0, 0, 6, 0});
        m_layout.AddFrame(CHILD_NAME, CTLLAYOUT_FILL_WIDTH, CTLLAYOUT_MIDDLE).SetMinSize({200, 0});
        m_layout.End();
        m_layout.BeginRow(CTLLAYOUT_RIGHT, CTLLAYOUT_TOP);
        m_layout.AddFrame(CHILD_RENAME, CTLLAYOUT_LEFT, CTLLAYOUT_MIDDLE).SetMinSize({100, 0});
        m_layout.AddFrame(CHILD_CANCEL, CTLLAYOUT_LEFT, CTLLAYOUT_MIDDLE).SetMinSize({100, 0});
        m_layout.End();
        m_layout.End();
        HandleChild(CHILD_CANCEL, &CRename::DestroyWindow);
        HandleChild(CHILD_RENAME, &CRename::RenameTemplate);
        HandleChild<EditChanged>(CHILD_NAME, &CRename::OnTyped);
        HandleChild<EditEnter>(CHILD_NAME, &CRename::RenameTemplate);
    }

    void DestroyWindow() { FrameDestroy(Id()); }
    void OnTyped() { FrameEnable(Child(CHILD_RENAME), CtlEditGetTextLength(Child(CHILD_NAME)) > 0); }
    void RenameTemplate() {
        constexpr TextId TEXT_SUCCESS{63269}, TEXT_FAILED{63270};
        char16_t name[NAME_CHARS];
        CtlEditGetText(Child(CHILD_NAME), name, NAME_CHARS);
        if (!name[0]) return;
        const std::u16string previousName = AcctCliTemplateGetName(m_id);
        const TemplateType type = AcctCliTemplateGetType(m_id);
        const TemplateResult result = AcctCliTemplateRename(m_id, m_folder.c_str(), name);
        CommPostCodedText(CHAT_NOTICE, TextEncode(result == TEMPLATE_DONE ? TEXT_SUCCESS : TEXT_FAILED,
                                                  {{TEXT_CODED1, TmplGetTypeName(type)},
                                                   {TEXT_CODED2, GmEscapeMarkup(previousName.c_str())},
                                                   {TEXT_CODED3, TmplFormatPath(m_folder + name)}}));
        DestroyWindow();
    }

    u32 m_id = 0;
    std::u16string m_folder;
};

// --- page with the templates of one type

class CPage final : public CTmplBrowser {
    enum : u32 {
        CHILD_RENAME = CHILD_FIRST_DERIVED,
        CHILD_RENAME_DLG,
        CHILD_CONFIRM_DELETE,
    };

    void OnCreate(FrameParam param) override {
        constexpr TextId TEXT_DELETE{54202}, TEXT_CLOSE{40};
        if (!VERIFY(param.Is<TemplateType>())) return;
        m_type = *param.As<TemplateType>();
        CreateBrowser(m_type, TEXT_DELETE);
        CtlBtnSetCodedText(Child(CHILD_CLOSE), TextEncode(TEXT_CLOSE));
        FrameCreate(Id(), CTLBTN_STYLE_PLAIN, CHILD_RENAME, UiCtlBtnProc, TextEncode(TEXT_RENAME));
        HandleChild(CHILD_RENAME, &CPage::OpenRenameDialog);
        HandleChild(CHILD_CLOSE, &CPage::NotifyClose);
        HandleChild<DlgYes>(CHILD_CONFIRM_DELETE, &CPage::DeleteTemplate);
        RefreshButtons();
    }
    void OnSelectionChanged(const TmplSelection & selection) override {
        FrameEnable(Child(CHILD_RENAME), !selection.IsFolder());
        DestroyChild(CHILD_CONFIRM_DELETE);  // The question was about the previous selection.
    }
    bool ValidateInput() override { return TmplListGetSelection(GetList()).kind == TmplSelection::TEMPLATE; }
    void RunAction() override {  // Cannot be undone, so the player must confirm it.
        constexpr TextId TEXT_CONFIRM{27131};
        if (Child(CHILD_CONFIRM_DELETE)) return;
        const char16_t * const name = AcctCliTemplateGetName(TmplListGetSelection(GetList()).id);
        UiMessageCreate(Id(), CHILD_CONFIRM_DELETE,
                        DLGMSG_STYLE_YES | DLGMSG_STYLE_NO | DLGMSG_STYLE_QUESTION,
                        TextEncode(TEXT_CONFIRM, {{TEXT_CODED1, GmEscapeMarkup(name)}}));
    }
    void DeleteTemplate() {
        constexpr TextId TEXT_SUCCESS{54102}, TEXT_FAILED{54100};
        const u32 id = TmplListGetSelection(GetList()).id;
        const std::u16string name = AcctCliTemplateGetName(id);
        const TemplateResult result = AcctCliTemplateDelete(id);
        CommPostCodedText(CHAT_NOTICE, TextEncode(result == TEMPLATE_DONE ? TEXT_SUCCESS : TEXT_FAILED,
                                                  {{TEXT_CODED1, TmplGetTypeName(m_type)},
                                                   {TEXT_CODED2, GmEscapeMarkup(name.c_str())}}));
    }
    void NotifyClose() { Notify(BtnClicked{}); }
    void OpenRenameDialog() {
        const TmplSelection selection = TmplListGetSelection(GetList());
        if (selection.kind != TmplSelection::TEMPLATE || Child(CHILD_RENAME_DLG)) return;
        const RenameParam params = {selection.id, TmplListGetFolder(GetList())};
        const FrameId dialog = FrameCreate(Id(), FRAME_STYLE_POPUP | FRAME_STYLE_MODAL, CHILD_RENAME_DLG,
                                           UiCtlInstanceProc<CRename>, &params);
        FrameSubclass(dialog, UiCtlDlgProc, UI_DLG_CLOSE | UI_DLG_TITLE);
    }
    void OnSize(const FrameMsgSize & msg) override {
        GmDockLayout layout(msg);
        LayOutButtons(layout, {CHILD_CLOSE, CHILD_ACTION, CHILD_OPEN_FOLDER}, FRAME_MARGIN_TOP);
        LayOutButtons(layout, {CHILD_REFRESH, CHILD_RENAME}, FRAME_MARGIN_TOP);
        layout.Add(GetList(), GM_DOCK_FILL);
    }

    TemplateType m_type = TEMPLATE_NONE;
};

// --- window

class CManage final : public UiCtlInstance {
    void OnCreate(FrameParam param) override {
        constexpr TextId TEXT_SKILLS{54206}, TEXT_EQUIPMENT{54205};
        constexpr u32 CHILD_PAGES = 0;
        const FrameId pages = FrameCreate(Id(), FRAME_STYLE_FILL_PARENT, CHILD_PAGES, UiCtlPageProc);
        for (const TemplateType type : {TEMPLATE_SKILLS, TEMPLATE_EQUIPMENT})
            CtlPageAddPage(pages, TextEncode(type == TEMPLATE_SKILLS ? TEXT_SKILLS : TEXT_EQUIPMENT),
                           FRAME_STYLE_NONE, static_cast<i32>(type), UiCtlInstanceProc<CPage>, &type);
        const auto * manage = param.As<TemplateManage>();
        const u32 initialType = manage ? manage->type : u32{TEMPLATE_SKILLS};
        CtlPageSelectPage(pages,
                          initialType < TEMPLATE_NONE ? static_cast<i32>(initialType) : TEMPLATE_SKILLS);
        HandleChild<PageNotified>(CHILD_PAGES, &CManage::DestroyWindow);  // a page's "Close" button
        constexpr Coord2f MIN_SIZE = {370, 200};
        FrameSetMinSize(Id(), MIN_SIZE);
    }
    void DestroyWindow() { FrameDestroy(Id()); }
};

}  // namespace

void TmplManageProc(const FrameMsg & msg) { UiCtlInstanceProc<CManage>(msg); }
