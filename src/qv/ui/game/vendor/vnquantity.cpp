/*
 * Keeps a number from 1 to a maximum, shown in an edit field with arrows beside it. Typing, arrows
 * and messages from outside all go through Change, which clamps the number and tells whether it is
 * a new one. Only typing and arrows notify the parent, so code that sets the number hears no echo.
 */
#include "qv/ui/game/vendor/vnquantity.h"
#include "base/rtl/str.h"
#include "engine/controls/ctlinstance.h"
#include "engine/controls/ctlscroll.h"
#include "engine/controls/edit/ctledit.h"
#include "qv/ui/controls/uictlinstance.h"
#include "qv/ui/controls/uictlscroll.h"
#include "qv/ui/controls/uictltext.h"
#include "qv/ui/game/controls/gmtext.h"
#include <algorithm>

namespace {

class CQuantity;
using GetValue = CtlMsg<CQuantity, 70, u32>;
using SetMax = CtlMsg<CQuantity, 72, u32>;
using SetValue = CtlMsg<CQuantity, 73, u32>;

class CQuantity final : public UiCtlInstance {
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
        Handle<GetValue>(&CQuantity::OnGet);
        Handle<SetMax>(&CQuantity::OnSetMax);
        Handle<SetValue>(&CQuantity::OnSet);
        When<EditChanged>(CHILD_VALUE, &CQuantity::OnType);
        When(CHILD_VALUE, &CQuantity::OnFocus);
        When(CHILD_SPIN, &CQuantity::OnSpin);
        Write();
    }
    void OnGet(GetValue & msg) { msg.value = m_value; }
    void OnSet(const SetValue & msg) { Change(msg.value, true); }
    void OnSetMax(const SetMax & msg) {
        // The maximum never falls below 1, because std::clamp needs its lower bound to be no
        // greater than the upper. Clamping again then lowers a number that has become too large: 8
        // with a new maximum of 5 becomes 5.
        m_most = std::max(msg.value, 1u);
        Change(m_value, true);
    }
    // Returns false if the clamped number is the one already held; the field is then left alone,
    // even with writes set.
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
        // With a maximum of 250, typing 500 makes the number 250 at once while the field still
        // reads 500.
        if (Change(StrToUnsigned(text), false)) Notify(VnQuantityChanged{});
    }
    void OnFocus(const EditFocused & edit) {
        // Leaving the field replaces what was typed with the number really held.
        if (!edit.hasFocus) Write();
    }
    void OnSpin(const ScrollStepped & spin) {
        // At 1, the arrow down asks for 0, which is clamped back to 1, so nothing changes and no
        // notice goes out.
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
u32 VnQuantityGet(FrameId quantity) { return FrameAsk<GetValue>(quantity).value; }
void VnQuantitySet(FrameId quantity, u32 value) { FrameSend(quantity, SetValue{value}); }
void VnQuantitySetMax(FrameId quantity, u32 most) { FrameSend(quantity, SetMax{most}); }
