#include "qv/ui/game/merchant/vnquantity.h"
#include "base/rtl/str.h"
#include "engine/controls/ctlscroll.h"
#include "engine/controls/edit/ctledit.h"
#include "qv/ui/controls/uictlinstance.h"
#include "qv/ui/controls/uictlscroll.h"
#include "qv/ui/controls/uictltext.h"
#include "qv/ui/game/controls/gmtext.h"
#include <algorithm>

namespace {

class CQuantity final : public UiCtlInstance {
public:
    u32 GetQuantity() const { return m_quantity; }
    void SetQuantity(u32 quantity) { ChangeQuantity(quantity, UPDATE_TEXT); }
    void SetMaxQuantity(u32 maxQuantity) {
        m_maxQuantity = std::max(maxQuantity, 1u);
        ChangeQuantity(m_quantity, UPDATE_TEXT);
    }

private:
    enum FieldUpdate : bool {
        KEEP_TEXT,
        UPDATE_TEXT
    };
    enum : u32 {
        CHILD_FIELD,
        CHILD_ARROWS,
        CHILD_LABEL,
    };
    static constexpr TextId TEXT_LABEL{1044};
    static constexpr UiChild CHILDREN[] = {
        {CHILD_LABEL, u"TxtLabel", CtlTextProc, TEXT_LABEL, CTLTEXT_STYLE_RIGHT | CTLTEXT_STYLE_MIDDLE},
        {CHILD_FIELD, u"Edit", GmEditProc, TEXT_EMPTY, CTL_EDIT_STYLE_NUMERIC},
        {CHILD_ARROWS, u"Spinner", UiCtlScrollProc, TEXT_EMPTY, CTLSCROLL_STYLE_ARROWS_ONLY}};

    void OnCreate(FrameParam) override {
        constexpr u32 MAX_DIGITS = 9, TERMINATOR_CHARS = 1;
        if (!CreateChildren(CHILDREN, u"VnQuantity")) return;
        CtlEditSetMaxChars(Child(CHILD_FIELD), MAX_DIGITS + TERMINATOR_CHARS);
        CtlScrollSetRange(Child(CHILD_ARROWS), {0, 1});  // any range: only the arrows are used
        HandleChild<EditChanged>(CHILD_FIELD, &CQuantity::OnQuantityEdited);
        HandleChild(CHILD_FIELD, &CQuantity::OnFocusChanged);
        HandleChild(CHILD_ARROWS, &CQuantity::OnArrowClicked);
        ShowQuantity();
    }
    bool ChangeQuantity(u32 requestedQuantity, FieldUpdate update) {
        const u32 quantity = std::clamp(requestedQuantity, 1u, m_maxQuantity);
        if (std::exchange(m_quantity, quantity) == quantity) return false;
        if (update == UPDATE_TEXT) ShowQuantity();
        return true;
    }
    // The typed text is not corrected before the field loses the focus.
    void OnQuantityEdited() {
        char16_t text[16];
        CtlEditGetText(Child(CHILD_FIELD), text, ArrayLength(text));
        if (ChangeQuantity(StrToUnsigned(text), KEEP_TEXT)) Notify(VnQuantityChanged{});
    }
    void OnFocusChanged(const EditFocusChanged & edit) {
        if (!edit.hasFocus) ShowQuantity();
    }
    void OnArrowClicked(const ScrollStepped & step) {
        if (ChangeQuantity(step.lines > 0 ? m_quantity - 1 : m_quantity + 1, UPDATE_TEXT))
            Notify(VnQuantityChanged{});
    }
    void ShowQuantity() {
        char16_t text[16];
        StrPrintf(text, ArrayLength(text), u"%u", m_quantity);
        CtlEditSetText(Child(CHILD_FIELD), text);
    }

    u32 m_quantity = 1;
    u32 m_maxQuantity = 1;
};

}  // namespace

void VnQuantityProc(const FrameMsg & msg) { UiCtlInstanceProc<CQuantity>(msg); }
u32 VnQuantityGet(FrameId quantity) { return CtlCall(quantity, &CQuantity::GetQuantity); }
void VnQuantitySet(FrameId quantity, u32 value) { CtlCall(quantity, &CQuantity::SetQuantity, value); }
void VnQuantitySetMax(FrameId quantity, u32 maxQuantity) {
    CtlCall(quantity, &CQuantity::SetMaxQuantity, maxQuantity);
}
