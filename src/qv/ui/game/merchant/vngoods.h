// vngoods.h - a tab that deals in things: something to choose from, the chosen one in a pane, and a button.
//
// What can be chosen are the merchant's goods, or what the player carries (vninventory.h). The tab says what a thing costs
// and what is missing for the deal; it is asked again whenever the player's gold, things or skill points change.
#pragma once
#include "qv/item/itcliinv.h"
#include "qv/ui/game/merchant/vnitem.h"
#include "qv/ui/game/merchant/vntab.h"

struct VnGoodsChild {
    const char16_t * name;
    TextId text = TEXT_EMPTY;
};
struct VnGoodsNames {  // by which the tab's form places its parts; those without a name are not there
    const char16_t * form;
    VnGoodsChild help;
    VnGoodsChild gold;
    VnGoodsChild goldLabel;
    const char16_t * list;
    const char16_t * inventory;
    const char16_t * pane;
    VnGoodsChild deal;
    const VnItemKind * kind;
    bool showsEquipment = false;  // of the inventory, at first
};

class VnGoodsTab : public VnTab {
protected:
    enum : u32 {
        CHILD_DEAL,
        CHILD_EXIT,
        CHILD_SOURCE,  // the list, or the inventory
        CHILD_PANE,
        CHILD_HELP,
        CHILD_GOLD,
        CHILD_GOLD_LABEL,
        CHILD_EX,
    };

    VnGoodsTab(CharService service, u32 doneSound, const VnGoodsNames & names)
        : VnTab(service, doneSound), m_names(names) {}
    void OnCreate(FrameParam offer) override;  // without goods: AddGoods

    // What the tab says. An item of 0 in the answer: it is not shown.
    virtual VnGoods Describe(u32 item, u32 quantity) = 0;
    virtual VnGoods DescribeInPane(u32 item, u32 quantity) { return Describe(item, quantity); }
    virtual const CodedChar * GetRefusalText(u32 item, u32 quantity) = 0;  // null: the deal is possible
    virtual void Deal(u32 item, u32 quantity) = 0;
    virtual u32 FirstQuantity(u32 /*item*/) { return 1; }
    static constexpr TextId TEXT_MISSING{1088}, TEXT_NOT_FOR_SALE{1089};

    virtual void OnChosen() {}            // another one, or none
    virtual void OnRefresh() {}           // what the player has is no longer the same
    virtual void Forget(u32 /*item*/) {}  // it has gone from where it was, and another may get its number

    void AddGoods(u32 count, const u32 * items);
    u32 Chosen() const { return m_chosen; }
    void Refresh();  // rows, pane and button
    void ShowChosen();

    void OnAnswer() override { ShowChosen(); }
    void OnTimer(const FrameMsgTimer & timer) override;
    void OnShow(const FrameMsgShow & show) override;
    void OnNotify(const FrameNotifyMsg & notify) override;

private:
    void RefreshSoon();
    void OnGone(const ItemRemoved & gone) {
        Forget(gone.item);
        RefreshSoon();
    }
    void OnSource(const FrameNotifyMsg & notify);
    void Choose(u32 item);
    void OnDeal();

    const VnGoodsNames & m_names;
    u32 m_chosen = 0;
};
