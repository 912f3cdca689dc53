#include "qv/ui/char/uichrename.h"
#include "base/rtl/str.h"
#include "engine/controls/ctlbtn.h"
#include "engine/controls/ctltext.h"
#include "engine/controls/edit/ctledit.h"
#include "qv/net/cli/gc.h"
#include "qv/ui/controls/edit/uictledit.h"
#include "qv/ui/controls/uictlbtn.h"
#include "qv/ui/controls/uictllayoutpanel.h"
#include "qv/ui/shared/uinamecreator.h"
#include "qv/ui/shared/uirequestwindow.h"
#include "qv/ui/uiart.h"
#include "qv/ui/uimessage.h"
#include <algorithm>

u32 UiCharGetRenamesLeft() {
    constexpr u32 FEATURE_RENAMES = 89;
    const u32 bought = GcGetAccountFeatureCount(FEATURE_RENAMES), used = GcGetRenamesUsed();
    return bought > used ? bought - used : 0;
}

namespace {

// --- what both do -------------------------------------------------------------------------------------

class CRename : public UiCtlLayoutPanelOn<UiRequestWindow> {
protected:
    enum ChildCode : u32 {
        CHILD_CANCEL,
        CHILD_RENAME,
        CHILD_NEW_NAME,
        CHILD_TEXT,
        CHILD_PRESENT_TEXT,  // from here on of the paid one
        CHILD_PRESENT_NAME,
        CHILD_NEW_TEXT,
        CHILD_LEFT,
        CHILD_MATCH,
        CHILD_QUESTION,
    };
    static constexpr f32 WIDTH = 400;

    void OnCreate(FrameParam createParam) override;
    void OnEnable(const FrameMsgEnable & msg) override {
        if (Child(CHILD_NEW_NAME)) FrameEnable(Child(CHILD_NEW_NAME), msg.isEnabled);
        Refresh();
    }
    void OnNotify(const FrameNotifyMsg & notify) override {
        if (!notify.Is<DlgCancel>()) UiRequestWindow::OnNotify(notify);  // a new name is not taken back
    }
    void OnAppEvent(const FrameMsgAppEvent & msg) override;
    void OnGranted(const FrameMsgAppEvent &) override {}
    void OnBack() override {}
    void OnRetry() override { Send(); }

    virtual void CreateTexts() = 0;
    virtual void Describe() = 0;  // what stands above the buttons
    virtual bool MayRename() const { return true; }
    virtual u32 Event() const { return GC_EVENT_RENAME; }
    virtual void Confirm() { Send(); }

    void Refresh();
    void Send();
    void AddText(u32 code, f32 width = WIDTH) {
        m_layout.AddFrame(code, CTLLAYOUT_LEFT, CTLLAYOUT_TOP).SetExactSize({width, 0});
        m_layout.AddSpace(FrameGetFontHeight(Id()));
    }

    char16_t m_name[CHARACTER_NAME_CHARS] = {};  // the present one

private:
    void OnRename() { Confirm(); }
    void OnCancel() { FrameDestroy(Id()); }
};

void CRename::OnCreate(FrameParam createParam) {
    static constexpr GmNameKind KIND = NAME_KIND_CHARACTER;
    constexpr f32 AIR = 12, GAP = 8, BTN_WIDTH = 100;
    constexpr TextId TEXT_RENAME{445};
    if (!VERIFY(createParam.Is<char16_t>())) return;
    StrCopy(m_name, createParam.As<char16_t>(), CHARACTER_NAME_CHARS);
    CreateTexts();
    FrameCreate(Id(), FRAME_STYLE_SIZED, CHILD_NEW_NAME, UiNameCreatorProc, &KIND, u"NewName");
    constexpr u32 BTN = FRAME_STYLE_SIZED | CTLBTN_STYLE_PLAIN;
    FrameCreate(Id(), BTN | CTLBTN_STYLE_CANCEL, CHILD_CANCEL, UiCtlBtnProc, TextEncode(TextId{444}),
                u"BtnCancel");
    FrameCreate(Id(), BTN | CTLBTN_STYLE_DEFAULT, CHILD_RENAME, UiCtlBtnProc, TextEncode(TEXT_RENAME),
                u"BtnRename");

    m_layout.BeginColumn().SetMargins({AIR, AIR, AIR, AIR});
    Describe();
    m_layout.AddFrame(CHILD_NEW_NAME, CTLLAYOUT_LEFT, CTLLAYOUT_TOP);
    m_layout.AddButtons({CHILD_RENAME, CHILD_CANCEL}, BTN_WIDTH, GAP, CTLLAYOUT_RIGHT, CTLLAYOUT_TOP);
    m_layout.End();

    HandleChild(CHILD_CANCEL, &CRename::OnCancel);
    HandleChild(CHILD_RENAME, &CRename::OnRename);
    HandleChild<NameChecked>(CHILD_NEW_NAME, &CRename::Refresh);
    Refresh();
}

void CRename::Refresh() {
    if (!Child(CHILD_RENAME)) return;
    const bool isEnabled = FrameIsEnabled(Id());
    char16_t name[CHARACTER_NAME_CHARS] = {};
    UiNameCreatorGetText(Child(CHILD_NEW_NAME), name, CHARACTER_NAME_CHARS);
    FrameEnable(Child(CHILD_CANCEL), isEnabled);
    FrameEnable(Child(CHILD_RENAME), isEnabled && UiNameCreatorIsValid(Child(CHILD_NEW_NAME)) &&
                                         StrCmp(name, m_name) && MayRename());
}

void CRename::Send() {
    char16_t name[CHARACTER_NAME_CHARS] = {};
    UiNameCreatorGetText(Child(CHILD_NEW_NAME), name, CHARACTER_NAME_CHARS);
    WaitForAnswer(Event(), GC_REQUEST_RENAME);
    if (Event() == GC_EVENT_RENAME)
        GcRenameCharacter(m_name, name);
    else
        GcPaidRenameCharacter(m_name, name);
}

// The answer itself may have been lost: with that name there is nobody any more for whom he could ask again.
void CRename::OnAppEvent(const FrameMsgAppEvent & msg) {
    if (msg.code != GC_EVENT_CHARACTER_CHANGED) return UiRequestWindow::OnAppEvent(msg);
    if (!StrCmp(static_cast<const GcCharacterChanged *>(msg.data)->oldName, m_name)) FrameDestroy(Id());
}

// --- who must -----------------------------------------------------------------------------------------

class CForcedRename final : public CRename {
    void CreateTexts() override {
        constexpr TextId TEXT_MUST{446};
        FrameCreate(Id(), FRAME_STYLE_SIZED, CHILD_TEXT, CtlTextProc,
                    TextEncode(TEXT_MUST, {{TEXT_STR1, m_name}}));
    }
    void Describe() override {
        AddText(CHILD_TEXT);
        FrameSetFocus(Child(CHILD_NEW_NAME));
    }
};

// --- who pays -----------------------------------------------------------------------------------------

// A mark and a sentence, of a condition that holds or not.
class CCondition final : public UiCtlInstance {
public:
    static void OnClassInit() { s_marks.Open(); }
    static void OnClassShutdown() { s_marks.Close(); }

    void Set(bool holds, TextId text) {
        m_holds = holds;
        CtlTextSetCodedText(Child(CHILD_TEXT), TextEncode(text));
        FrameContentClear(Id());
    }

private:
    enum ChildCode : u32 {
        CHILD_TEXT,
    };
    static constexpr f32 MARK = 20, GAP = 6;
    static inline UiArtList s_marks{SKIN_MARK};

    void OnCreate(FrameParam) override {
        FrameCreate(Id(), FRAME_STYLE_SIZED | CTLTEXT_STYLE_MIDDLE, CHILD_TEXT, CtlTextProc);
    }
    void OnSize(const FrameMsgSize & msg) override {
        FrameSetRect(Child(CHILD_TEXT), {MARK + GAP, 0}, {msg.size.x - MARK - GAP, msg.size.y});
    }
    void OnMeasure(FrameMsgMeasure & msg) override {
        const Coord2f text = FrameCalcSize(Child(CHILD_TEXT), {0, 0});
        msg.size = {MARK + GAP + text.x, std::max(MARK, text.y)};
    }
    void OnDraw(const FrameMsgDraw & draw) override {
        if (draw.Has(FRAME_LAYER_FACE))
            s_marks.Draw(Id(), {0, (draw.size.y - MARK) / 2, MARK, (draw.size.y + MARK) / 2},
                         m_holds ? SKIN_MARK_TICK : SKIN_MARK_CROSS, FRAME_LAYER_FACE);
    }

    bool m_holds = false;
};

class CPaidRename final : public CRename {
    void CreateTexts() override;
    void Describe() override;
    bool MayRename() const override;
    u32 Event() const override { return GC_EVENT_PAID_RENAME; }
    void Confirm() override;
    bool IsPresentName() const;
    void OnTyped();
};

void CPaidRename::CreateTexts() {
    constexpr TextId TEXT_ABOUT{87530}, TEXT_PRESENT{87531}, TEXT_NEW{87532}, TEXT_LEFT{87734},
        TEXT_NONE_LEFT{87733};
    const u32 left = UiCharGetRenamesLeft();
    FrameCreate(Id(), FRAME_STYLE_SIZED, CHILD_TEXT, CtlTextProc,
                TextEncode(TEXT_ABOUT, {{TEXT_STR1, m_name}, {TEXT_NUM1, left}}));
    FrameCreate(Id(), FRAME_STYLE_SIZED, CHILD_LEFT, UiCtlInstanceProc<CCondition>);
    FrameCreate(Id(), FRAME_STYLE_SIZED, CHILD_PRESENT_TEXT, CtlTextProc, TextEncode(TEXT_PRESENT));
    constexpr u32 NAME =
        FRAME_STYLE_SIZED | CTL_EDIT_STYLE_ENABLE_IME | CTL_EDIT_STYLE_LOWER_CASE | CTL_EDIT_STYLE_UPPER_CASE;
    FrameCreate(Id(), NAME, CHILD_PRESENT_NAME, UiCtlEditProc, nullptr, u"PresentName");
    FrameCreate(Id(), FRAME_STYLE_SIZED, CHILD_MATCH, UiCtlInstanceProc<CCondition>);
    FrameCreate(Id(), FRAME_STYLE_SIZED, CHILD_NEW_TEXT, CtlTextProc, TextEncode(TEXT_NEW));
    CtlEditSetMaxChars(Child(CHILD_PRESENT_NAME), CHARACTER_NAME_CHARS);
    CtlCall(Child(CHILD_LEFT), &CCondition::Set, left != 0, left ? TEXT_LEFT : TEXT_NONE_LEFT);
    OnTyped();
    HandleChild<EditChanged>(CHILD_PRESENT_NAME, &CPaidRename::OnTyped);
    HandleChild<DlgYes>(CHILD_QUESTION, &CPaidRename::Send);
    FrameSetFocus(Child(CHILD_PRESENT_NAME));
}

void CPaidRename::Describe() {
    constexpr f32 NAME_WIDTH = 250;
    for (const u32 code : {CHILD_TEXT, CHILD_LEFT, CHILD_PRESENT_TEXT}) AddText(code);
    AddText(CHILD_PRESENT_NAME, NAME_WIDTH);
    for (const u32 code : {CHILD_MATCH, CHILD_NEW_TEXT}) AddText(code);
}

bool CPaidRename::IsPresentName() const {
    char16_t typed[CHARACTER_NAME_CHARS], name[CHARACTER_NAME_CHARS];
    CtlEditGetText(Child(CHILD_PRESENT_NAME), typed, CHARACTER_NAME_CHARS);
    StrCopy(name, m_name, CHARACTER_NAME_CHARS);
    GmNameNormalize(name);
    return !GmNameNormalize(typed) && !StrCmp(typed, name);
}

bool CPaidRename::MayRename() const { return IsPresentName() && UiCharGetRenamesLeft(); }

void CPaidRename::OnTyped() {
    constexpr TextId TEXT_SAME{87736}, TEXT_OTHER{87735};
    const bool isSame = IsPresentName();
    CtlCall(Child(CHILD_MATCH), &CCondition::Set, isSame, isSame ? TEXT_SAME : TEXT_OTHER);
    Refresh();
}

void CPaidRename::Confirm() {
    constexpr TextId TEXT_SURE{87755};
    UiMessageCreate(Id(), CHILD_QUESTION, DLGMSG_STYLE_YES | DLGMSG_STYLE_NO | DLGMSG_STYLE_QUESTION,
                    TextEncode(TEXT_SURE));
}

}  // namespace

void UiCharRenameProc(const FrameMsg & msg) { UiCtlInstanceProc<CForcedRename>(msg); }
void UiCharPaidRenameProc(const FrameMsg & msg) { UiCtlInstanceProc<CPaidRename>(msg); }
