#include "qv/ui/game/merchant/vnitem.h"
#include "engine/controls/ctltext.h"
#include "engine/controls/view/ctltextml.h"
#include "engine/gr/fnt/grfont.h"
#include "qv/const/consttext.h"
#include "qv/item/itcli.h"
#include "qv/item/itcliinv.h"
#include "qv/item/itcliset.h"
#include "qv/ui/controls/uicolor.h"
#include "qv/ui/controls/uictlview.h"
#include "qv/ui/game/controls/gmhud.h"
#include "qv/ui/game/controls/gmitemimage.h"
#include "qv/ui/game/controls/gmselection.h"
#include "qv/ui/game/inventory/gmgold.h"
#include "qv/ui/game/merchant/vnmaterials.h"
#include "qv/ui/game/merchant/vnquantity.h"
#include "qv/ui/game/panels/gmtipitem.h"
#include <algorithm>
#include <vector>

namespace {

class CVnItem final : public GmRow {
public:
    void SetGoods(const VnGoods & goods);
    u32 GetQuantity() const { return Child(CHILD_QUANTITY) ? VnQuantityGet(Child(CHILD_QUANTITY)) : 1; }
    void SetQuantity(u32 quantity) {
        if (Child(CHILD_QUANTITY)) VnQuantitySet(Child(CHILD_QUANTITY), quantity);
    }

private:
    enum : u32 {
        CHILD_IMAGE,
        CHILD_NAME,
        CHILD_TEXT,
        CHILD_GOLD,
        CHILD_GOLD_LABEL,
        CHILD_GOLD_UNKNOWN,
        CHILD_COUNT,
        CHILD_QUANTITY,
        CHILD_FORMULA,
        CHILD_CUSTOMIZED,
        CHILD_UNLOCKED,
    };

    void OnCreate(FrameParam param) override;
    void OnMouseDown(const FrameMsgMouseDown & mouse) override {
        if (!IsDetailsPane()) GmRow::OnMouseDown(mouse);
    }
    void OnMouseFocus(const FrameMsgMouseFocus & focus) override {
        if (!IsDetailsPane()) GmRow::OnMouseFocus(focus);
    }
    void OnMoved(const FrameMsgMoved &) override {
        if (!IsDetailsPane()) GmTipPlaceBeside(Id());
    }

    bool IsDetailsPane() const { return FrameTestStyles(Id(), VN_ITEM_PANE) != 0; }
    void OnQuantityChanged(const VnQuantityChanged & changed) { Notify(changed); }
    void OnItemChanged(const ItemChanged & changed) {
        if (changed.item == m_goods.item) ShowItem();
    }
    void ApplyCraftForm();
    void ShowItem();
    void ShowPrice();
    void SetChildShown(u32 child, bool isShown) {
        if (Child(child)) FrameShow(Child(child), isShown);
    }

    VnGoods m_goods;
    const VnItemKind * m_kind = nullptr;
};

void CVnItem::OnCreate(FrameParam param) {
    constexpr u32 RIGHT_ALIGNED = CTLTEXT_STYLE_RIGHT | CTLTEXT_STYLE_MIDDLE;
    if (!VERIFY(param.Is<VnItemKind>())) return;
    m_kind = param.As<VnItemKind>();
    const VnItemKind & kind = *m_kind;
    static constexpr CtlViewPage TEXT = {FRAME_STYLE_NONE, CtlTextMlProc};
    std::vector<UiChild> children = {{CHILD_IMAGE, u"ImgItem", GmItemImageProc},
                                     {CHILD_NAME, u"TxtName", CtlTextMlProc}};
    const auto addIf = [&](bool isNeeded, const UiChild & child) {
        if (isNeeded) children.push_back(child);
    };
    const auto hasPart = [&](u32 part) { return (kind.parts & part) != 0; };
    if (!IsDetailsPane()) GmRow::OnCreate(param);
    addIf(IsDetailsPane(), {.code = CHILD_TEXT,
                            .name = u"TxtDesc",
                            .proc = UiCtlViewProc,
                            .styles = CTLVIEW_STYLE_SCROLL_RIGHT,
                            .param = &TEXT});
    const bool isPaidByPlayer = hasPart(VN_ITEM_BOUGHT) && (IsDetailsPane() || !hasPart(VN_ITEM_LAST_PRICE));
    addIf(hasPart(VN_ITEM_PRICE) || (IsDetailsPane() && hasPart(VN_ITEM_PANE_PRICE)),
          {CHILD_GOLD, u"Gold", GmGoldProc, TEXT_EMPTY,
           GM_GOLD_NO_DRAG | (isPaidByPlayer ? GM_GOLD_AFFORDABLE : 0)});
    addIf(IsDetailsPane() && hasPart(VN_ITEM_PANE_QUANTITY),
          {CHILD_QUANTITY, u"QuantityEdit", VnQuantityProc});
    addIf(hasPart(VN_ITEM_FORMULA), {CHILD_FORMULA, u"Formula", VnFormulaProc});
    addIf(!IsDetailsPane() && hasPart(VN_ITEM_COUNT), {CHILD_COUNT, u"TxtQuantity", CtlTextProc});
    addIf(!IsDetailsPane() && hasPart(VN_ITEM_LAST_PRICE),
          {CHILD_GOLD_LABEL, u"TxtGoldLabel", CtlTextProc, kind.priceLabel, RIGHT_ALIGNED});
    addIf(!IsDetailsPane() && hasPart(VN_ITEM_LAST_PRICE),
          {CHILD_GOLD_UNKNOWN, u"TxtGoldUnknown", CtlTextProc, kind.priceUnknown, RIGHT_ALIGNED});
    addIf(!IsDetailsPane() && hasPart(VN_ITEM_CUSTOMIZED),
          {CHILD_CUSTOMIZED, u"TxtCustomized", CtlTextProc, TextId{979}, RIGHT_ALIGNED});
    addIf(hasPart(VN_ITEM_UNLOCKED), {CHILD_UNLOCKED, u"TxtTag", CtlTextProc, TextId{1076}, RIGHT_ALIGNED});
    if (!CreateChildren(children.data(), children.size(), IsDetailsPane() ? kind.paneForm : kind.form))
        return;
    if (hasPart(VN_ITEM_FORMULA)) ApplyCraftForm();

    FrameIgnoreMouse(Child(CHILD_NAME));
    if (IsDetailsPane()) FrameSetTextStyle(Child(CHILD_NAME), CONST_STYLE_HEADER_1);
    if (!IsDetailsPane()) FrameIgnoreMouse(Child(CHILD_IMAGE));
    if (!IsDetailsPane() && Child(CHILD_GOLD))
        for (const FrameId coin : FrameGetChildren(Child(CHILD_GOLD))) FrameIgnoreMouse(coin);
    if (Child(CHILD_CUSTOMIZED)) FrameSetTextStyle(Child(CHILD_CUSTOMIZED), CONST_STYLE_DEEMPHASIS);
    if (Child(CHILD_GOLD_LABEL)) CtlTextSetColor(Child(CHILD_GOLD_LABEL), UI_GREY);
    if (Child(CHILD_COUNT)) CtlTextSetColor(Child(CHILD_COUNT), UI_CREAM);
    HandleChild(CHILD_QUANTITY, &CVnItem::OnQuantityChanged);
    Listen<ItemChanged>(&CVnItem::OnItemChanged);
    if (IsDetailsPane()) FrameShow(Id(), false);
}

// The content has no forms for crafted items.
void CVnItem::ApplyCraftForm() {
    constexpr FrameFormBits TOP_LEFT = FRAME_FORM_LEFT | FRAME_FORM_TOP,
                            TOP_FULL_WIDTH = TOP_LEFT | FRAME_FORM_RIGHT;
    constexpr FrameFormBits TOP_RIGHT = FRAME_FORM_RIGHT | FRAME_FORM_TOP;
    static constexpr FrameFormControl ROW_FORM[] = {// child, x, y, width, height, anchored edges
                                                    {CHILD_IMAGE, 4, 2, 39, 48, TOP_LEFT},
                                                    {CHILD_NAME, 50, 6, 220, 20, TOP_FULL_WIDTH},
                                                    {CHILD_GOLD, 270, 4, 98, 24, TOP_RIGHT},
                                                    {CHILD_FORMULA, 50, 28, 318, 20, TOP_FULL_WIDTH}};
    static constexpr FrameFormControl PANE_FORM[] = {
        // child, x, y, width, height, anchored edges
        {CHILD_IMAGE, 4, 4, 52, 64, TOP_LEFT},         {CHILD_NAME, 64, 4, 304, 22, TOP_FULL_WIDTH},
        {CHILD_TEXT, 64, 28, 304, 70, TOP_FULL_WIDTH}, {CHILD_FORMULA, 64, 98, 304, 20, TOP_FULL_WIDTH},
        {CHILD_QUANTITY, 4, 124, 220, 26, TOP_LEFT},   {CHILD_GOLD, 230, 125, 138, 24, TOP_RIGHT}};
    if (IsDetailsPane())
        FrameSetFormFromTable(Id(), u"VnCraft-Item-Detail", {372, 155},
                              static_cast<u32>(std::size(PANE_FORM)), PANE_FORM);
    else
        FrameSetFormFromTable(Id(), u"VnCraft-Item", {372, 52}, static_cast<u32>(std::size(ROW_FORM)),
                              ROW_FORM);
}

void CVnItem::SetGoods(const VnGoods & goods) {
    const bool hasItemChanged = goods.item != m_goods.item || goods.lotSize != m_goods.lotSize;
    m_goods = goods;
    if (IsDetailsPane()) FrameShow(Id(), m_goods.item != 0);
    if (!m_goods.item) return;
    if (hasItemChanged) ShowItem();
    ShowPrice();
}

void CVnItem::ShowItem() {
    const bool isInUse =
        ItemCliGetEquippedSlot(m_goods.item) < ITEM_EQUIP_SLOTS || ItemCliGetEquipSetMask(m_goods.item);
    const CodedChar *name = nullptr, *text = nullptr;
    if (m_kind->getForm) FrameSetForm(Id(), m_kind->getForm(m_goods.item, IsDetailsPane()));
    ItemCliGetDescription(m_goods.item, &name, &text);
    name = ItemCliFormatQuantity(name, m_goods.lotSize);
    GmItemImageSetItem(Child(CHILD_IMAGE), m_goods.item);
    GmItemImageSetFlags(Child(CHILD_IMAGE),
                        GM_ITEM_IMAGE_NO_BACKGROUND | (isInUse ? GM_ITEM_IMAGE_BADGE : GM_ITEM_IMAGE_PLAIN));
    CtlTextMlSetCodedText(Child(CHILD_NAME), name);
    if (Child(CHILD_TEXT)) UiCtlViewSetText(Child(CHILD_TEXT), text);
    if (m_kind->parts & VN_ITEM_CUSTOMIZED) {
        CtlTextMlSetColor(Child(CHILD_NAME), ItemCliIsCustomized(m_goods.item) ? UI_GREY : UI_OFF_WHITE);
        SetChildShown(CHILD_CUSTOMIZED, ItemCliIsCustomized(m_goods.item));
    }
    SetChildShown(CHILD_UNLOCKED, !ItemCliGetUnlockCost(m_goods.item));
    if (IsDetailsPane()) return;
    const GmTipItem itemTip = {m_goods.item};
    const GmTipItemValue lotTip = {.item = m_goods.item, .value = m_goods.lotSize};
    if (m_goods.lotSize > 1 && Child(CHILD_COUNT))
        FrameSetTip(Id(), FRAME_STYLE_NONE, GmTipItemStackProc, &lotTip, sizeof lotTip);
    else
        FrameSetTip(Id(), FRAME_STYLE_NONE, GmTipItemProc, &itemTip, sizeof itemTip);
    GmTipPlaceBeside(Id());
}

void CVnItem::ShowPrice() {
    constexpr TextId TEXT_COUNT{1044};
    const bool isKnown = m_goods.price != VN_NO_PRICE;
    if (Child(CHILD_GOLD)) {
        SetChildShown(CHILD_GOLD, isKnown);
        GmGoldSetAmount(Child(CHILD_GOLD), isKnown ? m_goods.price : 0);
    }
    SetChildShown(CHILD_GOLD_UNKNOWN, !isKnown);
    if (Child(CHILD_COUNT)) {
        SetChildShown(CHILD_COUNT, m_goods.count > 1 || m_goods.lotSize > 1 || m_goods.isInsufficient);
        CtlTextSetCodedText(Child(CHILD_COUNT), TextEncode(TEXT_COUNT, {{TEXT_NUM1, m_goods.count}}));
        CtlTextSetColor(Child(CHILD_COUNT), m_goods.isInsufficient ? UI_RED : UI_CREAM);
    }
    if (Child(CHILD_QUANTITY)) {
        VnQuantitySetMax(Child(CHILD_QUANTITY), m_goods.maxQuantity);
        SetChildShown(CHILD_QUANTITY, m_goods.maxQuantity > 1);
    }
    if (Child(CHILD_FORMULA)) VnFormulaShow(Child(CHILD_FORMULA), m_goods.item, m_goods.craftQuantity);
}

}  // namespace

void VnItemProc(const FrameMsg & msg) { UiCtlInstanceProc<CVnItem>(msg); }
void VnItemSetGoods(FrameId frame, const VnGoods & goods) { CtlCall(frame, &CVnItem::SetGoods, goods); }
u32 VnItemGetQuantity(FrameId pane) { return CtlCallOr(1u, pane, &CVnItem::GetQuantity); }
void VnItemSetQuantity(FrameId pane, u32 quantity) { CtlCall(pane, &CVnItem::SetQuantity, quantity); }
