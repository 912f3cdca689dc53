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

u32 UiCharCountRemainingRenames() {
    constexpr u32 FEATURE_RENAMES = 89;
    const u32 boughtRenames = GcGetAccountFeatureCount(FEATURE_RENAMES), usedRenames = GcGetRenamesUsed();
    return boughtRenames > usedRenames ? boughtRenames - usedRenames : 0;
}

namespace {

// --- common base class --------------------------------------------------------------------------------

class CRenameBase : public UiCtlLayoutPanelOn<UiRequestWindow> {
protected:
    enum ChildCode : u32 {
        CHILD_CANCEL,
        CHILD_RENAME,
        CHILD_NEW_NAME,
        CHILD_TEXT,
        // Only in the paid dialog
        CHILD_CURRENT_TEXT,
        CHILD_CURRENT_NAME,
        CHILD_NEW_TEXT,
        CHILD_RENAMES_LEFT,
        CHILD_NAME_MATCH,
        CHILD_CONFIRM,
    };
    static constexpr f32 WIDTH = 400;

    void OnCreate(FrameParam createParam) override;
    void OnEnable(const FrameMsgEnable & msg) override {
        if (Child(CHILD_NEW_NAME)) FrameEnable(Child(CHILD_NEW_NAME), msg.isEnabled);
        UpdateButtons();
    }
    void OnNotify(const FrameNotifyMsg & notify) override {
        if (!notify.Is<DlgCancel>()) UiRequestWindow::OnNotify(notify);  // a sent rename cannot be canceled
    }
    void OnAppEvent(const FrameMsgAppEvent & msg) override;
    void OnGranted(const FrameMsgAppEvent &) override {}
    void OnResume() override {}
    void OnRetry() override { SendRename(); }

    virtual void CreateTexts() = 0;
    virtual void AddTextsToLayout() = 0;
    virtual bool CanRename() const { return true; }
    virtual u32 GetAnswerEvent() const { return GC_EVENT_RENAME; }
    virtual void ConfirmRename() { SendRename(); }

    void UpdateButtons();
    void SendRename();
    void AddTextToLayout(u32 code, f32 width = WIDTH) {
        m_layout.AddFrame(code, CTLLAYOUT_LEFT, CTLLAYOUT_TOP).SetExactSize({.x = width});
        m_layout.AddSpace(FrameGetFontHeight(Id()));
    }

    char16_t m_currentName[CHARACTER_NAME_CHARS] = {};

private:
    void OnRename() { ConfirmRename(); }
    void OnCancel() { FrameDestroy(Id()); }
};

void CRenameBase::OnCreate(FrameParam createParam) {
    static constexpr GmNameKind KIND = NAME_KIND_CHARACTER;
    constexpr f32 PADDING = 12, GAP = 8, BTN_WIDTH = 100;
    constexpr TextId TEXT_CANCEL_RENAME{444}, TEXT_RENAME{445};
    if (!VERIFY(createParam.Is<char16_t>())) return;
    StrCopy(m_currentName, createParam.As<char16_t>(), CHARACTER_NAME_CHARS);
    CreateTexts();
    FrameCreate(Id(), FRAME_STYLE_SIZED, CHILD_NEW_NAME, UiNameCreatorProc, &KIND, u"NewName");
    constexpr u32 BTN_STYLES = FRAME_STYLE_SIZED | CTLBTN_STYLE_PLAIN;
    FrameCreate(Id(), BTN_STYLES | CTLBTN_STYLE_CANCEL, CHILD_CANCEL, UiCtlBtnProc,
                TextEncode(TEXT_CANCEL_RENAME), u"BtnCancel");
    FrameCreate(Id(), BTN_STYLES | CTLBTN_STYLE_DEFAULT, CHILD_RENAME, UiCtlBtnProc, TextEncode(TEXT_RENAME),
                u"BtnRename");

    m_layout.BeginColumn().SetMargins({PADDING, PADDING, PADDING, PADDING});
    AddTextsToLayout();
    m_layout.AddFrame(CHILD_NEW_NAME, CTLLAYOUT_LEFT, CTLLAYOUT_TOP);
    m_layout.AddButtons({CHILD_RENAME, CHILD_CANCEL}, BTN_WIDTH, GAP, CTLLAYOUT_RIGHT, CTLLAYOUT_TOP);
    m_layout.End();

    HandleChild(CHILD_CANCEL, &CRenameBase::OnCancel);
    HandleChild(CHILD_RENAME, &CRenameBase::OnRename);
    HandleChild<NameChecked>(CHILD_NEW_NAME, &CRenameBase::UpdateButtons);
    UpdateButtons();
}

void CRenameBase::UpdateButtons() {
    if (!Child(CHILD_RENAME)) return;
    const bool isEnabled = FrameIsEnabled(Id());
    char16_t newName[CHARACTER_NAME_CHARS] = {};
    UiNameCreatorGetText(Child(CHILD_NEW_NAME), newName, CHARACTER_NAME_CHARS);
    FrameEnable(Child(CHILD_CANCEL), isEnabled);
    FrameEnable(Child(CHILD_RENAME), isEnabled && UiNameCreatorIsValid(Child(CHILD_NEW_NAME)) &&
                                         StrCmp(newName, m_currentName) && CanRename());
}

void CRenameBase::SendRename() {
    char16_t newName[CHARACTER_NAME_CHARS] = {};
    UiNameCreatorGetText(Child(CHILD_NEW_NAME), newName, CHARACTER_NAME_CHARS);
    WaitForAnswer(GetAnswerEvent(), GC_REQUEST_RENAME);
    if (GetAnswerEvent() == GC_EVENT_RENAME)
        GcRenameCharacter(m_currentName, newName);
    else
        GcPaidRenameCharacter(m_currentName, newName);
}

// Closes the dialog when the character is renamed, even if the answer to the request was lost: a retry with the old
// name would fail.
void CRenameBase::OnAppEvent(const FrameMsgAppEvent & msg) {
    if (msg.code != GC_EVENT_CHARACTER_CHANGED) return UiRequestWindow::OnAppEvent(msg);
    if (!StrCmp(static_cast<const GcCharacterChanged *>(msg.data)->oldName, m_currentName))
        FrameDestroy(Id());
}

// --- required rename ----------------------------------------------------------------------------------

class CForcedRename final : public CRenameBase {
    void CreateTexts() override {
        constexpr TextId TEXT_REQUIRED{446};
        FrameCreate(Id(), FRAME_STYLE_SIZED, CHILD_TEXT, CtlTextProc,
                    TextEncode(TEXT_REQUIRED, {{TEXT_STR1, m_currentName}}));
    }
    void AddTextsToLayout() override {
        AddTextToLayout(CHILD_TEXT);
        FrameSetFocus(Child(CHILD_NEW_NAME));
    }
};

// --- paid rename --------------------------------------------------------------------------------------

// A text with an icon that shows whether a condition is fulfilled.
class CRenameCondition final : public UiCtlInstance {
public:
    static void OnClassInit() { s_icons.Open(); }
    static void OnClassShutdown() { s_icons.Close(); }

    void SetCondition(bool isFulfilled, TextId text) {
        m_isFulfilled = isFulfilled;
        CtlTextSetCodedText(Child(CHILD_TEXT), TextEncode(text));
        FrameContentClear(Id());  // causes a redraw
    }

private:
    enum ChildCode : u32 {
        CHILD_TEXT,
    };
    static constexpr f32 ICON_SIZE = 20, GAP = 6;
    static inline UiArtList s_icons{SKIN_MARK};

    void OnCreate(FrameParam) override {
        FrameCreate(Id(), FRAME_STYLE_SIZED | CTLTEXT_STYLE_MIDDLE, CHILD_TEXT, CtlTextProc);
    }
    void OnSize(const FrameMsgSize & msg) override {
        FrameSetRect(Child(CHILD_TEXT), {ICON_SIZE + GAP, 0}, {msg.size.x - ICON_SIZE - GAP, msg.size.y});
    }
    void OnMeasure(FrameMsgMeasure & msg) override {
        const Coord2f textSize = FrameCalcSize(Child(CHILD_TEXT), {});
        msg.size = {ICON_SIZE + GAP + textSize.x, std::max(ICON_SIZE, textSize.y)};
    }
    void OnDraw(const FrameMsgDraw & draw) override {
        if (draw.Has(FRAME_LAYER_FACE))
            s_icons.Draw(Id(), {0, (draw.size.y - ICON_SIZE) / 2, ICON_SIZE, (draw.size.y + ICON_SIZE) / 2},
                         m_isFulfilled ? SKIN_MARK_TICK : SKIN_MARK_CROSS, FRAME_LAYER_FACE);
    }

    bool m_isFulfilled = false;
};

class CPaidRename final : public CRenameBase {
    void CreateTexts() override;
    void AddTextsToLayout() override;
    bool CanRename() const override;
    u32 GetAnswerEvent() const override { return GC_EVENT_PAID_RENAME; }
    void ConfirmRename() override;
    bool IsCurrentNameTyped() const;
    void ShowNameMatch();
};

void CPaidRename::CreateTexts() {
    constexpr TextId TEXT_INFO{87530}, TEXT_CURRENT_NAME{87531}, TEXT_NEW_NAME{87532},
        TEXT_HAS_RENAMES{87734}, TEXT_NO_RENAMES{87733};
    const u32 remainingRenames = UiCharCountRemainingRenames();
    FrameCreate(Id(), FRAME_STYLE_SIZED, CHILD_TEXT, CtlTextProc,
                TextEncode(TEXT_INFO, {{TEXT_STR1, m_currentName}, {TEXT_NUM1, remainingRenames}}));
    FrameCreate(Id(), FRAME_STYLE_SIZED, CHILD_RENAMES_LEFT, UiCtlInstanceProc<CRenameCondition>);
    FrameCreate(Id(), FRAME_STYLE_SIZED, CHILD_CURRENT_TEXT, CtlTextProc, TextEncode(TEXT_CURRENT_NAME));
    constexpr u32 NAME_STYLES =
        FRAME_STYLE_SIZED | CTL_EDIT_STYLE_ENABLE_IME | CTL_EDIT_STYLE_LOWER_CASE | CTL_EDIT_STYLE_UPPER_CASE;
    FrameCreate(Id(), NAME_STYLES, CHILD_CURRENT_NAME, UiCtlEditProc, nullptr, u"PresentName");
    FrameCreate(Id(), FRAME_STYLE_SIZED, CHILD_NAME_MATCH, UiCtlInstanceProc<CRenameCondition>);
    FrameCreate(Id(), FRAME_STYLE_SIZED, CHILD_NEW_TEXT, CtlTextProc, TextEncode(TEXT_NEW_NAME));
    CtlEditSetMaxChars(Child(CHILD_CURRENT_NAME), CHARACTER_NAME_CHARS);
    CtlCall(Child(CHILD_RENAMES_LEFT), &CRenameCondition::SetCondition, remainingRenames != 0,
            remainingRenames ? TEXT_HAS_RENAMES : TEXT_NO_RENAMES);
    ShowNameMatch();
    HandleChild<EditChanged>(CHILD_CURRENT_NAME, &CPaidRename::ShowNameMatch);
    HandleChild<DlgYes>(CHILD_CONFIRM, &CPaidRename::SendRename);
    FrameSetFocus(Child(CHILD_CURRENT_NAME));
}

void CPaidRename::AddTextsToLayout() {
    constexpr f32 NAME_WIDTH = 250;
    for (const u32 code : {CHILD_TEXT, CHILD_RENAMES_LEFT, CHILD_CURRENT_TEXT}) AddTextToLayout(code);
    AddTextToLayout(CHILD_CURRENT_NAME, NAME_WIDTH);
    for (const u32 code : {CHILD_NAME_MATCH, CHILD_NEW_TEXT}) AddTextToLayout(code);
}

bool CPaidRename::IsCurrentNameTyped() const {
    char16_t typedName[CHARACTER_NAME_CHARS], currentName[CHARACTER_NAME_CHARS];
    CtlEditGetText(Child(CHILD_CURRENT_NAME), typedName, CHARACTER_NAME_CHARS);
    StrCopy(currentName, m_currentName, CHARACTER_NAME_CHARS);
    GmNameNormalize(currentName);
    const bool isValid = !GmNameNormalize(typedName);  // 0: no error
    return isValid && !StrCmp(typedName, currentName);
}

bool CPaidRename::CanRename() const { return IsCurrentNameTyped() && UiCharCountRemainingRenames(); }

void CPaidRename::ShowNameMatch() {
    constexpr TextId TEXT_NAME_MATCHES{87736}, TEXT_NAME_DIFFERS{87735};
    const bool matches = IsCurrentNameTyped();
    CtlCall(Child(CHILD_NAME_MATCH), &CRenameCondition::SetCondition, matches,
            matches ? TEXT_NAME_MATCHES : TEXT_NAME_DIFFERS);
    UpdateButtons();
}

void CPaidRename::ConfirmRename() {
    constexpr TextId TEXT_CONFIRM{87755};
    UiMessageCreate(Id(), CHILD_CONFIRM, DLGMSG_STYLE_YES | DLGMSG_STYLE_NO | DLGMSG_STYLE_QUESTION,
                    TextEncode(TEXT_CONFIRM));
}

}  // namespace

void UiCharRenameProc(const FrameMsg & msg) { UiCtlInstanceProc<CForcedRename>(msg); }
void UiCharPaidRenameProc(const FrameMsg & msg) { UiCtlInstanceProc<CPaidRename>(msg); }
