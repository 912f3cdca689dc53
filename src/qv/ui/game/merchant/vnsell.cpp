// The "Sell" tab: the player sells items to the merchant. Valuable items need a confirmation.
#include "qv/item/itcli.h"
#include "qv/item/itcliinv.h"
#include "qv/item/itcliset.h"
#include "qv/ui/game/merchant/vnart.h"
#include "qv/ui/game/merchant/vngoods.h"
#include "qv/ui/uimessage.h"

namespace {

constexpr VnItemKind ITEM = {u"VnSell-Item", u"VnSell-Item-Detail",
                             VN_ITEM_PRICE | VN_ITEM_COUNT | VN_ITEM_PANE_QUANTITY};
constexpr VnGoodsLayout LAYOUT = {.form = u"VnSell",
                                  .help = {u"TxtHelp", TextId{1046}},
                                  .gold = {nullptr},
                                  .goldLabel = {nullptr},
                                  .listName = nullptr,
                                  .inventoryName = u"PlayerInventory",
                                  .paneName = u"ItemDetail",
                                  .transactButton = {u"BtnSell", TextId{1045}},
                                  .itemKind = &ITEM};

class CSell final : public VnGoodsTab {
public:
    CSell() : VnGoodsTab(SERVICE_SELL, VN_SOUND_SELL, LAYOUT) {}

private:
    static constexpr u32 CHILD_CONFIRM = CHILD_EX;

    void OnCreate(FrameParam param) override {
        VnGoodsTab::OnCreate(param);
        HandleChild<DlgYes>(CHILD_CONFIRM, &CSell::SendSale);
    }

    static u32 GetPrice(u32 item, u32 quantity) {
        const u64 price = u64{ItemCliGetData(item).value} * quantity;
        return price < VN_NO_PRICE ? static_cast<u32>(price) : VN_NO_PRICE;
    }
    u32 GetInitialQuantity(u32 item) override { return ItemCliGetQuantity(item); }
    VnGoods GetGoods(u32 item, u32 quantity) override {
        const u32 ownedQuantity = ItemCliGetQuantity(item);
        return {.item = item,
                .price = GetPrice(item, quantity),
                .count = ownedQuantity,
                .maxQuantity = ownedQuantity};
    }
    const CodedChar * GetRefusalText(u32 item, u32 quantity) override {
        const u32 price = GetPrice(item, quantity);
        return price && price != VN_NO_PRICE ? nullptr : TextEncode(TEXT_NOT_FOR_SALE);
    }

    void RequestTransaction(u32 item, u32) override {
        constexpr TextId TEXT_CONFIRM{36303};
        if (IsWaiting() && item == m_lastSoldItem) return;  // a second click would sell it twice
        if (!ItemCliNeedsConfirmation(item)) return SendSale();
        const FrameId confirmDialog =
            UiMessageCreate(Id(), CHILD_CONFIRM, DLGMSG_STYLE_YES | DLGMSG_STYLE_NO | DLGMSG_STYLE_QUESTION,
                            TextEncode(TEXT_CONFIRM, {{TEXT_CODED1, ItemCliGetName(item)}}));
        DlgMsgSetBtnText(confirmDialog, DLGMSG_BTN_YES, TextEncode(TEXT_YES));
        DlgMsgSetBtnText(confirmDialog, DLGMSG_BTN_NO, TextEncode(TEXT_NO));
    }
    void SendSale() {
        const u32 item = GetSelectedItem(), quantity = VnItemGetQuantity(Child(CHILD_DETAILS_PANE));
        if (!item || GetRefusalText(item, quantity)) return;
        TransactSide give;
        give.Add(item, quantity);
        m_lastSoldItem = item;
        TrackRequestIfSent(CharCliTransact(SERVICE_SELL, give, {.gold = GetPrice(item, quantity)}));
    }
    void OnSelectionChanged() override { DestroyChild(CHILD_CONFIRM); }

    u32 m_lastSoldItem = 0;
};

}  // namespace

void VnSellProc(const FrameMsg & msg) { UiCtlInstanceProc<CSell>(msg); }
