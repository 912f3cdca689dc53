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
    u32 Get() const { return m_value; }
    void Set(u32 value) { Change(value, true); }
    void SetMax(u32 most) {
        m_most = std::max(most, 1u);
        Change(m_value, true);
    }

private:
    enum : u32 {
        CHILD_VALUE,
        CHILD_SPIN,
        CHILD_LABEL,
    };
    static constexpr TextId TEXT_LABEL{1044};
    static constexpr UiChild CHILDREN[] = {
        {CHILD_LABEL, u"TxtLabel", CtlTextProc, TEXT_LABEL, CTLTEXT_STYLE_RIGHT | CTLTEXT_STYLE_MIDDLE},
        {CHILD_VALUE, u"Edit", GmEditProc, TEXT_EMPTY, CTL_EDIT_STYLE_NUMERIC},
        {CHILD_SPIN, u"Spinner", UiCtlScrollProc, TEXT_EMPTY, CTLSCROLL_STYLE_ARROWS_ONLY}};

    void OnCreate(FrameParam) override {
        constexpr u32 DIGITS = 9;
        if (!CreateChildren(CHILDREN, u"VnQuantity")) return;
        CtlEditSetMaxChars(Child(CHILD_VALUE), DIGITS + 1);
        CtlScrollSetRange(Child(CHILD_SPIN), {0, 1});
        HandleChild<EditChanged>(CHILD_VALUE, &CQuantity::OnType);
        HandleChild(CHILD_VALUE, &CQuantity::OnFocus);
        HandleChild(CHILD_SPIN, &CQuantity::OnSpin);
        Write();
    }
    bool Change(u32 wanted, bool writes) {
        const u32 value = std::clamp(wanted, 1u, m_most);
        if (std::exchange(m_value, value) == value) return false;
        if (writes) Write();
        return true;
    }
    // What he has typed stays as it is until he is done.
    void OnType() {
        char16_t text[16];
        CtlEditGetText(Child(CHILD_VALUE), text, ArrayLength(text));
        if (Change(StrToUnsigned(text), false)) Notify(VnQuantityChanged{});
    }
    void OnFocus(const EditFocusChanged & edit) {
        if (!edit.hasFocus) Write();
    }
    void OnSpin(const ScrollStepped & spin) {
        if (Change(spin.lines > 0 ? m_value - 1 : m_value + 1, true)) Notify(VnQuantityChanged{});
    }
    void Write() {
        char16_t text[16];
        StrPrintf(text, ArrayLength(text), u"%u", m_value);
        CtlEditSetText(Child(CHILD_VALUE), text);
    }

    u32 m_value = 1;
    u32 m_most = 1;
};

}  // namespace

void VnQuantityProc(const FrameMsg & msg) { UiCtlInstanceProc<CQuantity>(msg); }
u32 VnQuantityGet(FrameId quantity) { return CtlCall(quantity, &CQuantity::Get); }
void VnQuantitySet(FrameId quantity, u32 value) { CtlCall(quantity, &CQuantity::Set, value); }
void VnQuantitySetMax(FrameId quantity, u32 most) { CtlCall(quantity, &CQuantity::SetMax, most); }
