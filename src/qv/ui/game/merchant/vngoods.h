// vngoods.h - base class of tabs that trade in items: a list, a pane with details of the selected item, and a button.
//
// The list contains the merchant's goods or the player's items (vninventory.h). Derived classes provide prices, and
// the reason if a transaction is impossible. Both are updated when the player's gold, items or skill points change.
#pragma once
#include "qv/item/itcliinv.h"
#include "qv/ui/game/merchant/vnitem.h"
#include "qv/ui/game/merchant/vntab.h"

struct VnGoodsChild {
    const char16_t * name;
    TextId text = TEXT_EMPTY;
};
struct VnGoodsLayout {  // names of the children in the tab's form. Children without a name are not created
    const char16_t * form;
    VnGoodsChild help;
    VnGoodsChild gold;
    VnGoodsChild goldLabel;
    const char16_t * listName;
    const char16_t * inventoryName;
    const char16_t * paneName;
    VnGoodsChild transactButton;
    const VnItemKind * itemKind;
    bool showsEquipment = false;  // initially shows equipped items in the inventory
};

class VnGoodsTab : public VnTab {
protected:
    enum : u32 {
        CHILD_TRANSACT,
        CHILD_EXIT,
        CHILD_ITEMS,  // the list of goods, or the inventory
        CHILD_DETAILS_PANE,
        CHILD_HELP,
        CHILD_GOLD,
        CHILD_GOLD_LABEL,
        CHILD_EX,
    };

    VnGoodsTab(CharService service, u32 successSound, const VnGoodsLayout & layout)
        : VnTab(service, successSound), m_layout(layout) {}
    void OnCreate(FrameParam offer) override;  // call AddGoods afterwards

    // Returns what to show for an item. With VnGoods::item 0, the item is hidden.
    virtual VnGoods GetGoods(u32 item, u32 quantity) = 0;
    virtual VnGoods GetDetailsPaneGoods(u32 item, u32 quantity) { return GetGoods(item, quantity); }
    // Null if the transaction is possible.
    virtual const CodedChar * GetRefusalText(u32 item, u32 quantity) = 0;
    virtual void RequestTransaction(u32 item, u32 quantity) = 0;  // after a click on the button
    virtual u32 GetInitialQuantity(u32 /*item*/) { return 1; }
    static constexpr TextId TEXT_MISSING{1088}, TEXT_NOT_FOR_SALE{1089};

    virtual void OnSelectionChanged() {}
    virtual void OnRefresh() {}               // after changes of the player's items or points
    virtual void ForgetItem(u32 /*item*/) {}  // the item was removed, and its id can be reused

    void AddGoods(u32 count, const u32 * items);
    u32 GetSelectedItem() const { return m_selectedItem; }
    void Refresh();  // rows, pane and button
    void RefreshDetailsPane();

    void OnRequestAnswered() override { RefreshDetailsPane(); }
    void OnTimer(const FrameMsgTimer & timer) override;
    void OnShow(const FrameMsgShow & show) override;
    void OnNotify(const FrameNotifyMsg & notify) override;

private:
    void ScheduleRefresh();
    void OnItemRemoved(const ItemRemoved & removed) {
        ForgetItem(removed.item);
        ScheduleRefresh();
    }
    void OnItemsNotified(const FrameNotifyMsg & notify);
    void SelectItem(u32 item);
    void ShowInitialQuantity();
    void OnQuantityChanged();  // by the player
    void OnTransactClicked();

    const VnGoodsLayout & m_layout;
    u32 m_selectedItem = 0;
    bool m_hasInitialQuantity = true;  // The player has not changed the selected item's quantity.
};
