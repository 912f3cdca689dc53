#include "qv/ui/char/uiconfirmname.h"
#include "base/rtl/str.h"
#include "engine/controls/ctlbtn.h"
#include "engine/controls/ctldef.h"
#include "engine/controls/ctltext.h"
#include "engine/controls/edit/ctledit.h"
#include "net/gamelib/gmname.h"
#include "qv/const/consttext.h"
#include "qv/ui/controls/edit/uictledit.h"
#include "qv/ui/controls/uictlbtn.h"
#include "qv/ui/controls/uictllayoutpanel.h"

namespace {

constexpr u32 NAME_CHARS = 64;

class CConfirmName : public UiCtlLayoutPanel {
public:
    static void OnClass(FrameMsgClassQuery & query) { query.baseProc = CtlDefDlgProc; }

private:
    enum ChildCode : u32 {
        CHILD_TEXT,
        CHILD_NAME,
        CHILD_YES,
        CHILD_NO,
    };

    void OnCreate(FrameParam createParam) override;

    void BuildLayout();
    void UpdateYesButton();
    void OnYes() {
        Notify(NameConfirmed{m_expectedName});
        if (!IsDestroyed()) OnNo();
    }
    void OnNo() { FrameDestroy(Id()); }

    char16_t m_expectedName[NAME_CHARS] = {};  // normalized
};

void CConfirmName::OnCreate(FrameParam createParam) {
    if (!VERIFY(createParam.Is<UiConfirmName>())) return;
    const auto & param = *createParam.As<UiConfirmName>();
    StrCopy(m_expectedName, param.name, NAME_CHARS);
    GmNameNormalize(m_expectedName);
    constexpr u32 BTN_STYLES = FRAME_STYLE_SIZED | CTLBTN_STYLE_PLAIN;
    constexpr u32 NAME_STYLES =
        FRAME_STYLE_SIZED | CTL_EDIT_STYLE_ENABLE_IME | CTL_EDIT_STYLE_LOWER_CASE | CTL_EDIT_STYLE_UPPER_CASE;
    FrameSetTextStyle(Id(), CONST_STYLE_HEADER_2);
    FrameCreate(Id(), FRAME_STYLE_SIZED, CHILD_TEXT, CtlTextProc, param.text);
    FrameCreate(Id(), NAME_STYLES, CHILD_NAME, UiCtlEditProc, nullptr, u"EdtName");
    FrameCreate(Id(), BTN_STYLES | CTLBTN_STYLE_DEFAULT | FRAME_STYLE_DISABLED, CHILD_YES, UiCtlBtnProc,
                TextEncode(param.buttonText), u"BtnYes");
    FrameCreate(Id(), BTN_STYLES | CTLBTN_STYLE_CANCEL, CHILD_NO, UiCtlBtnProc, TextEncode(TEXT_CANCEL),
                u"BtnNo");
    CtlEditSetMaxChars(Child(CHILD_NAME), NAME_CHARS);
    BuildLayout();
    HandleChild<EditChanged>(CHILD_NAME, &CConfirmName::UpdateYesButton);
    HandleChild(CHILD_YES, &CConfirmName::OnYes);
    HandleChild(CHILD_NO, &CConfirmName::OnNo);
    FrameSetFocus(Child(CHILD_NAME));
}

void CConfirmName::BuildLayout() {
    constexpr f32 WIDTH = 300, BTN_WIDTH = 120, PADDING = 12, GAP = 8;
    const f32 lineHeight = FrameGetFontHeight(Id());
    m_layout.BeginColumn().SetMargins({PADDING, PADDING, PADDING, PADDING});
    m_layout.AddFrame(CHILD_TEXT, CTLLAYOUT_LEFT, CTLLAYOUT_TOP).SetExactSize({.x = WIDTH});
    m_layout.AddSpace(lineHeight);
    m_layout.AddFrame(CHILD_NAME, CTLLAYOUT_LEFT, CTLLAYOUT_TOP).SetExactSize({.x = WIDTH});
    m_layout.AddSpace(lineHeight);
    m_layout.AddButtons({CHILD_YES, CHILD_NO}, BTN_WIDTH, GAP, CTLLAYOUT_RIGHT, CTLLAYOUT_TOP);
    m_layout.End();
}

void CConfirmName::UpdateYesButton() {
    char16_t typedName[NAME_CHARS];
    CtlEditGetText(Child(CHILD_NAME), typedName, NAME_CHARS);
    const bool isValid = !GmNameNormalize(typedName);  // 0: no error
    FrameEnable(Child(CHILD_YES), isValid && !StrCmp(typedName, m_expectedName));
}

}  // namespace

void UiConfirmNameProc(const FrameMsg & msg) { UiCtlInstanceProc<CConfirmName>(msg); }
