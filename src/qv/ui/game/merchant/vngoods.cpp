#include "qv/ui/game/merchant/vngoods.h"
#include "engine/controls/ctltext.h"
#include "engine/controls/ctltextselectable.h"
#include "engine/controls/list/ctlframelist.h"
#include "qv/char/chclistat.h"
#include "qv/item/itcli.h"
#include "qv/item/itcliinv.h"
#include "qv/ui/controls/uicolor.h"
#include "qv/ui/controls/uictlbtn.h"
#include "qv/ui/controls/uictlpanel.h"
#include "qv/ui/controls/uictlview.h"
#include "qv/ui/game/inventory/gmgold.h"
#include "qv/ui/game/merchant/vninventory.h"
#include "qv/ui/game/merchant/vnquantity.h"
#include <vector>

static constexpr u32 LISTED_QUANTITY = 1;  // The list shows prices of single items.

void VnGoodsTab::OnCreate(FrameParam offer) {
    constexpr TextId TEXT_EXIT{967};
    static constexpr CtlViewPage ROWS = {CTLFRAMELIST_STYLE_KEEP_SELECTION | CTLFRAMELIST_STYLE_AUTO_SELECT,
                                         CtlFrameListSelProc};
    const VnInventory inventory = {m_layout.itemKind, m_layout.showsEquipment};
    std::vector<UiChild> children;
    const auto addIfNamed = [&](const char16_t * name, UiChild child) {
        child.name = name;
        if (name) children.push_back(child);
    };
    VnTab::OnCreate(offer);
    addIfNamed(m_layout.help.name, {CHILD_HELP, nullptr, CtlTextProc, m_layout.help.text});
    addIfNamed(m_layout.gold.name,
               {CHILD_GOLD, nullptr, GmGoldProc, TEXT_EMPTY, GM_GOLD_OF_CHARACTER | GM_GOLD_NO_DRAG});
    addIfNamed(m_layout.goldLabel.name, {CHILD_GOLD_LABEL, nullptr, CtlTextProc, m_layout.goldLabel.text,
                                         CTLTEXT_STYLE_RIGHT | CTLTEXT_STYLE_MIDDLE});
    addIfNamed(m_layout.paneName, {.code = CHILD_DETAILS_PANE,
                                   .name = nullptr,
                                   .proc = VnItemProc,
                                   .styles = VN_ITEM_PANE,
                                   .param = m_layout.itemKind});
    addIfNamed(m_layout.transactButton.name,
               {CHILD_TRANSACT, nullptr, UiCtlBtnProc, m_layout.transactButton.text,
                CTLBTN_STYLE_PLAIN | FRAME_STYLE_DISABLED});
    addIfNamed(u"BtnExit", {CHILD_EXIT, nullptr, UiCtlBtnProc, TEXT_EXIT, CTLBTN_STYLE_PLAIN});
    addIfNamed(m_layout.listName, {.code = CHILD_ITEMS,
                                   .name = nullptr,
                                   .proc = UiCtlViewProc,
                                   .styles = CTLVIEW_STYLE_SCROLL_RIGHT,
                                   .param = &ROWS});
    addIfNamed(m_layout.inventoryName,
               {.code = CHILD_ITEMS, .name = nullptr, .proc = VnInventoryProc, .param = &inventory});
    if (!CreateChildren(children.data(), children.size(), m_layout.form)) return;
    if (m_layout.listName) FrameSubclass(Child(CHILD_ITEMS), UiCtlPanelSkinProc);
    if (Child(CHILD_GOLD_LABEL)) CtlTextSetColor(Child(CHILD_GOLD_LABEL), UI_CREAM);
    Listen<GoldChanged>(&VnGoodsTab::ScheduleRefresh);
    Listen<ItemPlaced>(&VnGoodsTab::ScheduleRefresh);
    Listen<ItemRemoved>(&VnGoodsTab::OnItemRemoved);
    Listen<ItemChanged>(&VnGoodsTab::ScheduleRefresh);
    Listen<ItemEquipped>(&VnGoodsTab::ScheduleRefresh);
    Listen<ItemUnequipped>(&VnGoodsTab::ScheduleRefresh);
    Listen<StatChanged>(&VnGoodsTab::ScheduleRefresh);
}

void VnGoodsTab::AddGoods(u32 count, const u32 * items) {
    for (u32 i = 0; i < count; ++i) {
        if (CtlFrameListGetItemFrameId(Child(CHILD_ITEMS), items[i])) continue;
        VnItemSetGoods(CtlFrameListAddItem(Child(CHILD_ITEMS), FRAME_STYLE_NONE, items[i], VnItemProc,
                                           m_layout.itemKind),
                       GetGoods(items[i], LISTED_QUANTITY));
    }
}

// A transaction sends an event per moved item. The timer combines them into one refresh.
void VnGoodsTab::ScheduleRefresh() { FrameSetTimer(Id(), 0, FRAME_NEXT_TICK); }
void VnGoodsTab::OnTimer(const FrameMsgTimer &) {
    if (FrameIsShown(Id())) Refresh();
}
void VnGoodsTab::OnShow(const FrameMsgShow & show) {
    if (show.isShown && Child(CHILD_ITEMS)) Refresh();
}

void VnGoodsTab::Refresh() {
    const FrameId itemsFrame = Child(CHILD_ITEMS);
    const CtlFrameListItem firstRow =
        m_layout.inventoryName ? CtlFrameListItem{} : CtlFrameListGetItem(itemsFrame, CTLFRAMELIST_FIRST);
    // The merchant's goods have been replaced.
    if (firstRow.frame && !ItemCliValidate(firstRow.code)) return CloseVendor();
    if (m_layout.inventoryName) {  // shows the inventory instead of a list of goods
        VnInventoryRefresh(itemsFrame);
    } else {
        for (CtlFrameListItem row = CtlFrameListGetItem(itemsFrame, CTLFRAMELIST_FIRST); row.frame;
             row = CtlFrameListGetItem(itemsFrame, CTLFRAMELIST_AFTER, row.code))
            VnItemSetGoods(row.frame, GetGoods(row.code, LISTED_QUANTITY));
    }
    OnRefresh();
    // A complete stack stays complete when a purchase enlarges it. A lower number stays, so that a second click does
    // not sell more than the first one.
    RefreshDetailsPane();
    if (m_selectedItem && m_hasInitialQuantity) ShowInitialQuantity();
}

void VnGoodsTab::RefreshDetailsPane() {
    const FrameId pane = Child(CHILD_DETAILS_PANE);
    if (!pane) return;  // during creation
    u32 quantity;
    do {
        quantity = VnItemGetQuantity(pane);
        VnItemSetGoods(pane, m_selectedItem ? GetDetailsPaneGoods(m_selectedItem, quantity) : VnGoods{});
    } while (quantity != VnItemGetQuantity(pane));  // showing a lower maximum has reduced the quantity
    SetButtonState(CHILD_TRANSACT, m_selectedItem,
                   m_selectedItem ? GetRefusalText(m_selectedItem, quantity) : nullptr);
}

void VnGoodsTab::SelectItem(u32 item) {
    if (std::exchange(m_selectedItem, item) == item) return;
    OnSelectionChanged();
    RefreshDetailsPane();
    if (item) ShowInitialQuantity();
}

void VnGoodsTab::ShowInitialQuantity() {
    if (!Child(CHILD_DETAILS_PANE)) return;  // during creation
    m_hasInitialQuantity = true;
    VnItemSetQuantity(Child(CHILD_DETAILS_PANE), GetInitialQuantity(m_selectedItem));
    RefreshDetailsPane();
}

void VnGoodsTab::OnQuantityChanged() {
    m_hasInitialQuantity =
        m_selectedItem && VnItemGetQuantity(Child(CHILD_DETAILS_PANE)) == GetInitialQuantity(m_selectedItem);
    RefreshDetailsPane();
}

void VnGoodsTab::OnTransactClicked() {
    if (m_selectedItem) RequestTransaction(m_selectedItem, VnItemGetQuantity(Child(CHILD_DETAILS_PANE)));
    if (!IsDestroyed()) RefreshDetailsPane();
}

void VnGoodsTab::OnNotify(const FrameNotifyMsg & notify) {
    if (FrameIsDestroying(Id())) return;
    switch (notify.childCode) {
    case CHILD_TRANSACT:
        if (notify.Is<BtnClicked>()) OnTransactClicked();
        return;
    case CHILD_EXIT:
        if (notify.Is<BtnClicked>()) CloseVendor();
        return;
    case CHILD_DETAILS_PANE:
        if (notify.Is<VnQuantityChanged>()) OnQuantityChanged();
        return;
    case CHILD_ITEMS: return OnItemsNotified(notify);
    }
}

void VnGoodsTab::OnItemsNotified(const FrameNotifyMsg & notify) {
    if (const auto * selected = notify.As<ListSelected>()) SelectItem(selected->item);
    if (notify.Is<ListDeselected>()) SelectItem(0);
    if (notify.Is<ListActivated>()) CtlBtnClick(Child(CHILD_TRANSACT));
    if (auto * query = notify.As<VnGoodsQuery>())
        query->goods = GetGoods(query->item, ItemCliGetQuantity(query->item));
}
