#include "qv/ui/game/inventory/gmsplit.h"
#include "base/rtl/str.h"
#include "engine/controls/ctlbtn.h"
#include "engine/controls/ctldef.h"
#include "engine/controls/ctlscroll.h"
#include "engine/controls/edit/ctledit.h"
#include "engine/controls/view/ctltextml.h"
#include "qv/item/itcli.h"
#include "qv/item/itcliinv.h"
#include "qv/ui/controls/edit/uictledit.h"
#include "qv/ui/controls/uictlbtn.h"
#include "qv/ui/controls/uictlinstance.h"
#include "qv/ui/controls/uictlscroll.h"
#include "qv/ui/game/inventory/gmgold.h"
#include "qv/ui/game/view/gmwindows.h"

namespace {

constexpr TextId TEXT_ALL{962}, TEXT_MAX{963};

// --- quantity of a stack

class CItemSplit final : public UiCtlInstance {
public:
    static void OnClass(FrameMsgClassQuery & query) { query.baseProc = CtlDefDlgProc; }
    void SetTarget(const GmSplitTarget & target) { m_target = target; }
    GmSplitTarget GetTarget() const { return m_target; }

private:
    enum ChildCode : u32 {
        CHILD_PROMPT,
        CHILD_FIELD,
        CHILD_ARROWS,
        CHILD_OK,
        CHILD_MAX,
        CHILD_CANCEL,
    };
    static constexpr UiChild CHILDREN[] = {
        {CHILD_PROMPT, u"TxtPrompt", CtlTextMlProc},
        {CHILD_FIELD, u"EditValue", UiCtlEditProc, TEXT_EMPTY, CTL_STYLE_TAB_STOP | CTL_EDIT_STYLE_NUMERIC},
        {CHILD_ARROWS, u"Spinner", UiCtlScrollProc, TEXT_EMPTY, CTLSCROLL_STYLE_ARROWS_ONLY},
        {CHILD_OK, u"BtnOk", UiCtlBtnProc, TEXT_EMPTY, CTLBTN_STYLE_PLAIN | CTLBTN_STYLE_DEFAULT},
        {CHILD_MAX, u"BtnMax", UiCtlBtnProc, TEXT_EMPTY, CTLBTN_STYLE_PLAIN},
        {CHILD_CANCEL, u"BtnCancel", UiCtlBtnProc, TEXT_CANCEL, CTLBTN_STYLE_PLAIN | CTLBTN_STYLE_CANCEL},
    };

    void OnCreate(FrameParam param) override;
    void OnTyped();
    void OnArrowClicked(const ScrollStepped & step) {
        const u32 quantity = step.lines > 0 ? m_quantity - 1 : m_quantity + 1;
        if (quantity && quantity <= m_maxQuantity) SetQuantity(quantity);
    }
    void ConfirmInput();
    void SetToMax() {
        SetQuantity(m_maxQuantity);
        FrameSetFocus(Child(CHILD_FIELD));
    }
    void Destroy() { FrameDestroy(Id()); }

    void OnItemRemoved(const ItemRemoved & removed) {
        if (removed.item == m_item) Destroy();
    }
    void OnItemChanged(const ItemChanged & changed) {
        if (changed.item == m_item) UpdateMaxQuantity();
    }
    void SetQuantity(u32 quantity);
    void UpdateMaxQuantity();

    u32 m_item = 0;
    u32 m_quantity = 1;
    u32 m_maxQuantity = 0;
    GmSplitTarget m_target;
};

void CItemSplit::OnCreate(FrameParam param) {
    constexpr u32 MAX_DIGITS = 7, TERMINATOR_CHARS = 1;
    if (!VERIFY(param.Is<GmSplit>())) return;
    const auto & split = *param.As<GmSplit>();
    m_item = split.item;
    if (!CreateChildren(CHILDREN, u"GmItemSplit")) return;
    CtlTextMlSetCodedText(Child(CHILD_PROMPT), split.title);
    CtlBtnSetCodedText(Child(CHILD_OK), split.button);
    CtlEditSetMaxChars(Child(CHILD_FIELD), MAX_DIGITS + TERMINATOR_CHARS);
    CtlScrollSetRange(Child(CHILD_ARROWS), {0, 1});  // any range: only the arrows are used
    Listen<ItemRemoved>(&CItemSplit::OnItemRemoved);
    Listen<ItemChanged>(&CItemSplit::OnItemChanged);
    HandleChild<EditChanged>(CHILD_FIELD, &CItemSplit::OnTyped);
    HandleChild<EditEnter>(CHILD_FIELD, &CItemSplit::ConfirmInput);
    HandleChild(CHILD_ARROWS, &CItemSplit::OnArrowClicked);
    HandleChild(CHILD_OK, &CItemSplit::ConfirmInput);
    HandleChild(CHILD_MAX, &CItemSplit::SetToMax);
    HandleChild(CHILD_CANCEL, &CItemSplit::Destroy);
    UpdateMaxQuantity();
    SetQuantity(1);
    FrameSetFocus(Child(CHILD_FIELD));
}

void CItemSplit::UpdateMaxQuantity() {
    const u32 maxQuantity = ItemCliGetQuantity(m_item);
    if (maxQuantity == m_maxQuantity) return;
    m_maxQuantity = maxQuantity;
    CtlBtnSetCodedText(Child(CHILD_MAX), TextEncode(TEXT_ALL, {{TEXT_NUM1, maxQuantity}}));
    if (m_quantity > maxQuantity) SetQuantity(maxQuantity);
}

void CItemSplit::SetQuantity(u32 quantity) {
    char16_t text[16];
    m_quantity = quantity;
    CtlEditGetText(Child(CHILD_FIELD), text, ArrayLength(text));
    // Writing the same text would move the caret.
    if (StrToUnsigned(text) != quantity || (!quantity && *text)) {
        text[0] = 0;
        if (quantity) StrPrintf(text, ArrayLength(text), u"%u", quantity);
        CtlEditSetText(Child(CHILD_FIELD), text);
    }
    FrameEnable(Child(CHILD_OK), quantity != 0);
}

void CItemSplit::OnTyped() {
    char16_t text[16];
    CtlEditGetText(Child(CHILD_FIELD), text, ArrayLength(text));
    const u32 typedQuantity = StrToUnsigned(text);
    SetQuantity(typedQuantity > m_maxQuantity ? m_quantity : typedQuantity);
}

void CItemSplit::ConfirmInput() {
    if (!m_quantity) return;
    Notify(SplitDone{m_quantity, m_item});
    if (!IsDestroyed()) Destroy();
}

// --- amount of gold

class CGoldSplit final : public UiCtlInstance {
public:
    static void OnClass(FrameMsgClassQuery & query) { query.baseProc = CtlDefDlgProc; }

private:
    enum ChildCode : u32 {
        CHILD_PROMPT,
        CHILD_GOLD,
        CHILD_MAX,
        CHILD_OK,
        CHILD_CANCEL,
    };

    void OnCreate(FrameParam param) override;
    void OnGoldTyped(const GoldTyped & gold) { FrameEnable(Child(CHILD_OK), gold.amount != 0); }
    void ShowMax() {
        constexpr u32 FORMAT_FLAGS = 1;  // has no effect yet
        const u32 maxGold = GmGoldEditGetMax(Child(CHILD_GOLD));
        CtlBtnSetCodedText(Child(CHILD_MAX),
                           TextEncode(TEXT_MAX, {{TEXT_CODED1, ItemCliFormatGold(maxGold, FORMAT_FLAGS)}}));
    }
    void SetToMax() {
        GmGoldEditSetToMax(Child(CHILD_GOLD));
        FrameEnable(Child(CHILD_OK), GmGoldEditGetAmount(Child(CHILD_GOLD)) != 0);
    }
    void ConfirmInput() {
        const u32 amount = GmGoldEditGetAmount(Child(CHILD_GOLD));
        if (!amount) return;
        Notify(SplitDone{amount});
        if (!IsDestroyed()) Destroy();
    }
    void Destroy() { FrameDestroy(Id()); }
};

void CGoldSplit::OnCreate(FrameParam param) {
    if (!VERIFY(param.Is<GmSplit>())) return;
    const auto & split = *param.As<GmSplit>();
    const u32 styles = FrameTestStyles(Id(), GM_GOLD_SPLIT_DEPOSIT | GM_GOLD_SPLIT_WITHDRAW);
    const UiChild children[] = {
        // child, name in the form, proc, text, styles
        {CHILD_PROMPT, u"TxtPrompt", CtlTextMlProc},
        {CHILD_GOLD, u"GoldEdit", GmGoldEditProc, TEXT_EMPTY,
         styles & GM_GOLD_SPLIT_DEPOSIT    ? GM_GOLD_EDIT_DEPOSIT
         : styles & GM_GOLD_SPLIT_WITHDRAW ? GM_GOLD_EDIT_WITHDRAW
                                           : GM_GOLD_EDIT_PURSE},
        {CHILD_MAX, u"BtnMax", UiCtlBtnProc, TEXT_EMPTY, CTLBTN_STYLE_PLAIN},
        {CHILD_OK, u"BtnOk", UiCtlBtnProc, TEXT_EMPTY,
         CTLBTN_STYLE_PLAIN | CTLBTN_STYLE_DEFAULT | FRAME_STYLE_DISABLED},
        {CHILD_CANCEL, u"BtnCancel", UiCtlBtnProc, TEXT_CANCEL, CTLBTN_STYLE_PLAIN | CTLBTN_STYLE_CANCEL},
    };
    if (!CreateChildren(children, u"GmGoldSplit")) return;
    HandleChild(CHILD_GOLD, &CGoldSplit::OnGoldTyped);
    HandleChild<GoldMaxChanged>(CHILD_GOLD, &CGoldSplit::ShowMax);
    HandleChild<GoldBelowMin>(CHILD_GOLD, &CGoldSplit::Destroy);
    HandleChild<EditEnter>(CHILD_GOLD, &CGoldSplit::ConfirmInput);
    HandleChild<EditEscape>(CHILD_GOLD, &CGoldSplit::Destroy);
    HandleChild(CHILD_MAX, &CGoldSplit::SetToMax);
    HandleChild(CHILD_OK, &CGoldSplit::ConfirmInput);
    HandleChild(CHILD_CANCEL, &CGoldSplit::Destroy);
    CtlTextMlSetCodedText(Child(CHILD_PROMPT), split.title);
    CtlBtnSetCodedText(Child(CHILD_OK), split.button);
    ShowMax();
    GmGoldEditFocus(Child(CHILD_GOLD));
}

}  // namespace

void GmItemSplitProc(const FrameMsg & msg) { UiCtlInstanceProc<CItemSplit>(msg); }
void GmSplitSetTarget(FrameId dialog, const GmSplitTarget & target) {
    CtlCall(dialog, &CItemSplit::SetTarget, target);
}
GmSplitTarget GmSplitGetTarget(FrameId dialog) { return CtlCall(dialog, &CItemSplit::GetTarget); }
void GmGoldSplitProc(const FrameMsg & msg) { UiCtlInstanceProc<CGoldSplit>(msg); }
